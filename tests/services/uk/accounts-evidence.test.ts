// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { Fields } from '../../../public/services/answers/answer-reading.ts';
import { mountUKAccountsEvidence } from '../../../public/services/uk/accounts-evidence.ts';
import { type EvidenceTools, mountUKRecognitionEvidence } from '../../../public/services/uk/accounts-recognition.ts';
import { createUKFields } from '../../../public/services/uk/fields.ts';
import { preparationWords } from '../../../public/services/uk/workspace-words.ts';
import type { CurrencyLine, PostedJournal } from '../../../public/shared/uk/accounts-data.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const DIGEST = 'ab'.repeat(32);
const PROOF = { reviewer: 'A. Baker', source_reference: 'File 7', evidence_sha256: DIGEST };
const PERIOD = { start: '2025-04-01', end: '2026-03-31' };
/**
 * Thirty digits are far beyond what a JavaScript number holds exactly, so a detour through Number
 * anywhere would change the digits and fail the tests.
 */
const HUGE = '123456789012345678901234567890';

const ACCOUNTS = [
  { id: 'oven', code: '1500', name: 'Ovens', type: 'Asset' },
  { id: 'worn', code: '1590', name: 'Depreciation', type: 'Asset' },
  { id: 'bank', code: '1010', name: 'Bank', type: 'Asset' },
  { id: 'loan', code: '2300', name: 'Loan', type: 'Liability' },
  { id: 'profits', code: '3100', name: 'Profits', type: 'Equity' },
];

/**
 * Lines are numbered from 1 within their journal, so the second line of last-day is last-day-2.
 * Expectations below rely on these ids, so the order of the arguments matters.
 */
const journal = (id: string, entry_date: string, ...lines: [account: string, debit: string, credit: string][]) => ({
  id,
  entry_date,
  lines: lines.map(([account_id, debit_minor, credit_minor], at) => ({
    id: `${id}-${at + 1}`,
    account_id,
    debit_minor,
    credit_minor,
  })),
});

/**
 * Each journal stands at an edge. last-day falls on the period's final date, which still counts,
 * and day-after is one day too late. level debits and credits the same account by 100, so nothing
 * moves. undone is cancelled by undoing through reversal_of.
 */
const ENTRIES: PostedJournal[] = [
  journal('last-day', '2026-03-31', ['worn', '150', '400'], ['oven', HUGE, '0'], ['bank', '70', '70']),
  journal('day-after', '2026-04-01', ['oven', '100', '0']),
  journal('level', '2025-05-01', ['oven', '100', '100']),
  journal('undone', '2025-06-01', ['oven', '100', '0']),
  { ...journal('undoing', '2025-06-02', ['oven', '0', '100']), reversal_of: 'undone' },
];

let host: HTMLElement;
/**
 * The helpers read this flag through a function at each call, so a test can leave the business
 * after the editor has been mounted.
 */
let isActive = true;

beforeEach(() => {
  isActive = true;
  // The form is attached to the document because enter() looks controls up with
  // document.getElementById, which finds nothing in a detached tree.
  host = document.createElement('form');
  document.body.replaceChildren(host);
});

/**
 * Only oven and worn have a caption by default. A journal that moves the bank account is therefore
 * refused for lack of one, while the bank line of last-day nets to zero and needs none.
 */
const helpers = (captions: Readonly<Record<string, string>> = { oven: 'tangible_assets', worn: 'tangible_assets' }) =>
  ({
    ...createUKFields(fakePlatform(), preparationWords('accounts'), () => true),
    // The cast below silences the type checker, so a helper that the editors come to need has to
    // be added here by hand.
    active: () => isActive,
    getMappings: () => Object.entries(captions).map(([account_id, caption]) => ({ account_id, caption })),
    getCatalogue: () => [{ topic: 'debtors' }],
  }) as unknown as EvidenceTools;

/**
 * The text must match exactly. By default the last match is taken, which is the newest row when
 * several rows repeat a label; pass 0 for the first.
 */
const labelled = (label: string, at = -1) =>
  [...host.querySelectorAll('label')].filter(({ textContent }) => textContent === label).at(at);

/**
 * The type of the value picks the kind of control: a boolean ticks a box, a string sets a field or
 * list, and an array sets a multiple choice. A label that is not found leads to null and throws
 * here, so a misspelt label cannot pass unnoticed.
 */
function enter(label: string, value: string | boolean | readonly string[], at = -1): void {
  const control = document.getElementById(labelled(label, at)?.htmlFor ?? '') as HTMLInputElement | HTMLSelectElement;
  if (typeof value === 'boolean') (control as HTMLInputElement).checked = value;
  else if (typeof value === 'string') {
    // A list that is filled when it is first opened.
    control.dispatchEvent(new Event('focus'));
    // The value has to come after the focus event: a select ignores a value for which it has no
    // option yet.
    control.value = value;
  } else {
    // Options outside the array are deselected, so the array is the whole choice and not an
    // addition to it.
    for (const option of (control as HTMLSelectElement).options) option.selected = value.includes(option.value);
  }
  // The event bubbles so that listeners on the form or on a row hear it as well as those on the
  // control.
  control.dispatchEvent(new Event('change', { bubbles: true }));
}

/**
 * Unlike enter(), this does nothing when the button is missing; the failure then shows only in a
 * later expectation.
 */
const press = (label: string, at = -1) =>
  [...host.querySelectorAll('button')]
    .filter(({ textContent }) => textContent === label)
    .at(at)
    ?.click();

/**
 * Gives undefined when there is no alert element and an empty string when there is one without a
 * message. Tests for a clean read compare with the empty string.
 */
const notice = () => host.querySelector('[role="alert"]')?.textContent;

/**
 * The three fields of a review share the review's name as a prefix, so the name alone finds them.
 */
function prove(label: string): void {
  enter(`${label} reviewer`, PROOF.reviewer);
  enter(`${label} source reference`, PROOF.source_reference);
  enter(`${label} evidence SHA-256`, DIGEST);
}

// Recognition

const GAP = {
  topic: 'fixed_assets',
  standard_paragraph: '17',
  supported_measurements: ['depreciation', 'deferred_tax'],
};

/**
 * Passing undefined for the entries brings ENTRIES back, as defaults do. The test without any
 * journals therefore mounts the editor directly.
 */
const recognition = (saved: Fields = {}, entries: PostedJournal[] | undefined = ENTRIES) =>
  mountUKRecognitionEvidence(host, {
    gap: GAP,
    saved,
    helpers: helpers(),
    sources: { period: PERIOD, ...(entries && { entries }) },
  });

test('an adjustment names each line that moved an account, exactly', () => {
  const { read } = recognition();
  enter('Measurement kind', 'depreciation');
  // level stays among the journal ids though it adds no effect, since it moved nothing. last-day
  // gives two effects: 150 - 400 = -250 on worn and the whole of HUGE on oven. Its bank line, 70 -
  // 70 = 0, is left out.
  enter('Original adjustment journals', ['last-day', 'level']);
  const line = { journal_id: 'last-day', caption: 'tangible_assets' };
  expect(read()).toEqual({
    measurement_kind: 'depreciation',
    journal_ids: ['last-day', 'level'],
    effects: [
      { ...line, line_id: 'last-day-1', account_id: 'worn', debit_minus_credit_minor: '-250' },
      { ...line, line_id: 'last-day-2', account_id: 'oven', debit_minus_credit_minor: HUGE },
    ],
  });
  // The table shows the same signed amount, in pence and not turned into pounds.
  expect(host.querySelector('table')?.textContent).toContain('-250 GBP pence');
});

/**
 * A field left out keeps the default: depreciation as the kind, ENTRIES as the journals, and
 * whatever the saved draft holds as the choice. An empty ids array differs from a missing one, as
 * it clears the choice.
 */
interface Chosen {
  kind?: string;
  ids?: string[];
  saved?: Fields;
  entries?: PostedJournal[];
}

// Each row spoils one thing in an otherwise usable choice. The row for the journal gone leaves ids
// out, because enter() can select only options that exist. In rough, 1.5 is no whole number of
// pence; in new, the bank account has no caption.
test.each<[Chosen, string]>([
  [{ kind: '' }, 'Choose a supported measurement kind.'],
  [{ ids: [] }, 'Choose at least one original journal.'],
  [{ ids: ['day-after'] }, 'Choose an original journal within the accounts period: day-after'],
  [{ ids: ['undone'] }, 'Original journal has been reversed: undone'],
  [{ ids: ['level'] }, 'Choose original journals with nonzero accounting effects.'],
  [{ saved: { journal_ids: ['gone'] } }, 'Original journal unavailable: gone'],
  [{ entries: [journal('rough', '2025-05-01', ['oven', '1.5', '0'])], ids: ['rough'] }, 'Exact original journal line'],
  [{ entries: [journal('new', '2025-05-01', ['bank', '5', '0'])], ids: ['new'] }, 'Review the current caption for'],
])(
  '%j is refused, and the reason stands above the editor',
  ({ kind = 'depreciation', ids, saved, entries }, reason) => {
    const { read } = recognition(saved, entries);
    enter('Measurement kind', kind);
    if (ids) enter('Original adjustment journals', ids);
    // toThrow with a string looks for a part of the message, so the table can leave out the ends.
    // The notice is checked after read(), which is what brings up these refusals.
    expect(read).toThrow(reason);
    expect(notice()).toContain(reason);
  },
);

test('journals are chosen press by press, and stay chosen whatever is searched', () => {
  // Three hundred journals are more than the list shows at once: j299 has no option until it is
  // searched for.
  const many = Array.from({ length: 300 }, (_, at) => journal(`j${at}`, '2025-05-01', ['oven', '1', '0']));
  const { read } = recognition({ measurement_kind: 'depreciation', journal_ids: ['j250'] }, many);
  const option = (id: string) => host.querySelector<HTMLOptionElement>(`option[value="${id}"]`);
  // The choice is made on mousedown, not by click or change, so only that event is sent.
  const pressOption = (id: string) => option(id)?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  expect(option('j299')).toBeNull();
  pressOption('j7');
  const search = host.querySelector<HTMLInputElement>('input[type="search"]');
  if (search) search.value = 'j299';
  search?.dispatchEvent(new Event('input', { bubbles: true }));
  pressOption('j299');
  // A second press takes j7 out again. It matches no search for j299, yet its option is still
  // there to be pressed, because chosen journals stay listed. The saved j250 survives without
  // being touched.
  pressOption('j7');
  expect(read().journal_ids).toEqual(['j250', 'j299']);
});

test('without journals, or in another business, nothing can be read', () => {
  const { read } = mountUKRecognitionEvidence(host, { gap: GAP, sources: {}, helpers: helpers() });
  expect(notice()).toBe('Original journal sources are unavailable. Evidence cannot be saved.');
  expect(read).toThrow('Original journal sources are unavailable.');
  // The sources are still missing here, but the message changes: the check for the current
  // business comes before the one for journals.
  isActive = false;
  expect(read).toThrow('Reopen accounts preparation in the current business.');
});

test('the facts of deferred tax carry what was asked, and come back as they were saved', () => {
  const { read } = recognition({ measurement_kind: 'deferred_tax', journal_ids: ['last-day'] });
  enter('Tax written-down value of fixed assets (GBP pence)', '0');
  enter('Marginal average rate in parts per million, e.g. 235000 for 23.5%', '235000');
  // This rate is fixed: the result is 190000 parts per million, or 19%, even though 235000 stands
  // in the field for the marginal average. That figure is used only once the marginal rate is
  // chosen below.
  enter('Rate expected on reversal', 'small_profits');
  expect(read).toThrow('Name the enacted rate source.');
  enter('Enacted rate source', 'Finance Act');
  const plain = read().deferred_tax;
  // A written-down value of 0 is an answer and is kept as the text 0, not treated as empty.
  expect(plain).toMatchObject({ rate_ppm: '190000', tax_written_down_value_minor: '0', other_differences: [] });
  // Parts that nobody filled in are absent rather than empty, so a saved draft does not gain keys
  // by being opened.
  expect(plain).not.toHaveProperty('revaluations');
  expect(plain).not.toHaveProperty('capital_allowances');

  enter('Rate expected on reversal', 'marginal_average');
  enter('Compute the tax written-down value from capital allowances', true);
  expect(read).toThrow('Give the capital allowance period.');
  enter('Capital allowance period start', PERIOD.start);
  enter('Capital allowance period end', PERIOD.end);
  // Disposals and additions share one count. The disposal takes 1, so the first addition is headed
  // Addition 2.
  press('Add capital allowance disposal');
  press('Add capital allowance addition');
  expect(host.textContent).toContain('Addition 2');
  expect(read).toThrow('Name and date each capital allowance addition.');
  enter('Asset', 'Mixer');
  enter('Date bought', '2025-10-01');
  // A leading zero is refused although the number would be the same, so that each amount has one
  // spelling.
  enter('Cost (GBP pence)', '0240000');
  expect(read).toThrow('Enter an exact amount in pence for the cost of Mixer.');
  enter('Cost (GBP pence)', '240000');
  // The disposal was never filled in; once removed, it leaves an empty list in the evidence.
  press('Remove disposal');
  press('Add timing difference');
  enter('Direction', 'deductible');
  // Zero is refused for a timing difference but accepted for the tax base of a revalued asset
  // below.
  enter('Amount (GBP pence)', '0');
  expect(read).toThrow('Enter an exact nonzero amount in pence for each other timing difference.');
  enter('Amount (GBP pence)', '900');
  enter('Description', 'Accrued pensions');
  press('Add revalued asset');
  enter('Revalued asset', 'Bakery');
  // Thirty-one digits are too many for an amount. The 5000 entered afterwards is taken, so the
  // length is what was refused.
  enter('Revalued amount (GBP pence)', '1'.repeat(31));
  enter('Tax base (GBP pence)', '0');
  expect(read).toThrow('Enter an exact revalued amount in pence for Bakery.');
  enter('Revalued amount (GBP pence)', '5000');

  const evidence = read();
  expect(evidence.deferred_tax).toMatchObject({
    rate_ppm: '235000',
    capital_allowances: { additions: [{ reference: 'Mixer', pool: 'main', claim: 'aia', car: false }], disposals: [] },
    revaluations: [{ description: 'Bakery' }],
  });
  // The computed value and the typed one exclude each other: the 0 entered at the start is dropped
  // once capital allowances are used. toMatchObject ignores extra keys, so the absence needs its
  // own check.
  expect(evidence.deferred_tax).not.toHaveProperty('tax_written_down_value_minor');
  // The host is emptied before the second mounting, so the evidence is read from controls built
  // out of the saved object alone.
  host.replaceChildren();
  expect(recognition({ ...evidence }).read()).toEqual(evidence);
});

test('rows have a limit, and a number that is never used again', () => {
  // Fifty blank rows fill the list exactly, so the next press is the first one over the limit.
  recognition({ deferred_tax: { revaluations: Array.from({ length: 50 }, () => ({})) } });
  press('Add revalued asset');
  expect(notice()).toBe('At most 50 revaluations are retained.');
  // This removes the last row, number 50. The new row brings the count back to 50 but is numbered
  // 51, so a number names the same row for as long as the editor is open.
  press('Remove revalued asset');
  press('Add revalued asset');
  expect(host.textContent).toContain('Revalued asset 51');
  expect(host.textContent).not.toContain('Revalued asset 50');
});

// Schedules, presentation and currencies

const EURO: CurrencyLine = {
  journal_id: 'last-day',
  line_id: 'last-day-1',
  entry_date: '2026-03-31',
  currency: 'EUR',
  fx_rate: '0.86',
  original_debit_minor: '174',
  original_credit_minor: '465',
  functional_debit_minor: '150',
  functional_credit_minor: '400',
};

/**
 * Without metadata there are no foreign currency lines to review; tests about currencies pass
 * their own.
 */
const evidence = (saved: Fields = {}, { metadata = [] as CurrencyLine[], entries = ENTRIES } = {}) =>
  mountUKAccountsEvidence(host, {
    saved,
    context: { accounts: ACCOUNTS },
    period: PERIOD,
    helpers: helpers(),
    sources: { period: PERIOD, entries, metadata },
  });

const NO_ROWS = { fixed_assets: [], reserves: [], dividends: [], balances: [] };

/**
 * The movements add up: cost 600 + 240 - 0 - 5 = 835, and depreciation 120 + 144 - 0 + 0 = 264.
 * The -5 shows that other movements may be negative. The source line belongs to worn, which is
 * among the depreciation accounts.
 */
const ASSET = {
  asset_class: 'Ovens',
  cost_account_ids: ['oven'],
  depreciation_account_ids: ['worn'],
  opening_cost_minor: '600',
  additions_minor: '240',
  disposals_cost_minor: '0',
  other_cost_movements_minor: '-5',
  closing_cost_minor: '835',
  opening_depreciation_minor: '120',
  depreciation_charge_minor: '144',
  disposals_depreciation_minor: '0',
  other_depreciation_movements_minor: '0',
  closing_depreciation_minor: '264',
  policy: { method: 'straight_line', useful_life_months: '60', residual_minor: '0' },
  source_lines: [
    {
      journal_id: 'last-day',
      line_id: 'last-day-1',
      component: 'depreciation_charge',
      debit_minus_credit_minor: '-250',
    },
  ],
  ...PROOF,
};

/**
 * Negative balances are legitimate here: -5 opening plus 0 movement gives -5 closing.
 */
const BALANCE = {
  topic: 'related_parties',
  caption: 'borrowings',
  account_ids: ['loan'],
  opening_minor: '-5',
  movement_minor: '0',
  closing_minor: '-5',
  source_lines: [],
  ...PROOF,
};

/**
 * The reserve borrows BALANCE and sets topic and caption to undefined, which toEqual treats as
 * absent. The dividend was declared and paid in full, 5 and 5, so it has no payable account and
 * the payable stays at 0.
 */
const WHOLE = {
  schedules: {
    fixed_assets: [ASSET],
    reserves: [{ ...BALANCE, name: 'Profits', account_ids: ['profits'], topic: undefined, caption: undefined }],
    dividends: [
      {
        reference: 'Interim',
        reserve_account_id: 'profits',
        payable_account_id: null,
        cash_account_id: 'bank',
        declared_minor: '5',
        paid_minor: '5',
        opening_payable_minor: '0',
        closing_payable_minor: '0',
        journal_ids: ['last-day'],
        ...PROOF,
      },
    ],
    balances: [BALANCE],
  },
  foreign_currency_reviews: [
    { journal_id: 'last-day', line_id: 'last-day-1', currency: 'EUR', fx_rate: '0.86', ...PROOF },
  ],
  presentation: {
    format: 'prescribed',
    company_type: 'limited_by_shares',
    liability_terms: [{ account_id: 'loan', due_within_one_year_minor: '2', due_after_one_year_minor: '6', ...PROOF }],
    asset_terms: [],
    ...PROOF,
  },
  public_copy: { policy: 'omit_profit_and_loss', required_note_topics: ['debtors', 'dividends'], ...PROOF },
};

test('a draft that was saved is read again as it was; an untouched one is empty', () => {
  // An untouched editor gives neither presentation nor public copy; the empty schedules and the
  // empty list of currency reviews are always there.
  expect(evidence().read()).toEqual({ schedules: NO_ROWS, foreign_currency_reviews: [] });
  host.replaceChildren();
  expect(evidence(WHOLE, { metadata: [EURO] }).read()).toEqual(WHOLE);
  expect(notice()).toBe('');
});

/**
 * Everything but the changed fields comes from the valid ASSET, so a refusal can be put down to
 * the change.
 */
const withAsset = (changed: Fields) => ({ schedules: { fixed_assets: [{ ...ASSET, ...changed }] } });
const withLife = (useful_life_months: string) => withAsset({ policy: { ...ASSET.policy, useful_life_months } });

// The neighbours that pass mark the limits: 0 additions, -5 in other cost movements, a life of 60
// months and a digest of 64 characters are all accepted in WHOLE. With no depreciation accounts,
// the line on worn has no account to belong to. The currency case fails because this mounting has
// no metadata.
test.each<[string, Fields, string]>([
  ['negative additions', withAsset({ additions_minor: '-1' }), 'Enter a complete exact amount for Additions (GBP'],
  [
    'minus nothing',
    withAsset({ other_cost_movements_minor: '-0' }),
    'exact amount for Other cost movements (GBP pence)',
  ],
  ['a life of no months', withLife('0'), 'Complete the reviewed asset class and depreciation policy.'],
  ['a life of six digits', withLife('123456'), 'Complete the reviewed asset class and depreciation policy.'],
  ['a short digest', withAsset({ evidence_sha256: 'a'.repeat(63) }), 'evidence digest for Fixed asset review.'],
  ['a line of another account', withAsset({ depreciation_account_ids: [] }), 'belonging to the schedule’s selected'],
  ['an account that has gone', withAsset({ cost_account_ids: ['gone'] }), 'Original account unavailable for Cost'],
  [
    'a line that has gone',
    withAsset({ source_lines: [{ journal_id: 'gone', line_id: 'gone-1', component: 'additions' }] }),
    'Choose an available original journal line.',
  ],
  [
    'a caption of another topic',
    { schedules: { balances: [{ ...BALANCE, topic: 'debtors' }] } },
    'Choose a supported balance topic and caption.',
  ],
  [
    'maturities without a format',
    { presentation: { liability_terms: WHOLE.presentation.liability_terms } },
    'Choose a reviewed presentation format and company type.',
  ],
  [
    'a currency line that has gone',
    { foreign_currency_reviews: WHOLE.foreign_currency_reviews },
    'Saved foreign currency original source is unavailable.',
  ],
])('%s is refused', (_, saved, reason) => {
  const { read } = evidence(saved);
  expect(read).toThrow(reason);
  expect(notice()).toContain(reason);
});

test('a changed rate needs a new review', () => {
  const { foreign_currency_reviews } = WHOLE;
  // The review was made at 0.86 and the journal now says 0.87. The old review is dropped silently
  // instead of being carried over, and only a new tick with fresh proof records the new rate.
  const { read } = evidence({ foreign_currency_reviews }, { metadata: [{ ...EURO, fx_rate: '0.87' }] });
  expect(read().foreign_currency_reviews).toEqual([]);
  enter('Reviewed original currency and translation: last-day-1', true);
  prove('Foreign currency review last-day-1');
  expect(read().foreign_currency_reviews).toMatchObject([{ fx_rate: '0.87' }]);
});

test('one rough line keeps nobody from the others', () => {
  const entries = [...ENTRIES, journal('rough', '2025-05-01', ['oven', '1.5', '0'])];
  const { read } = evidence(withAsset({ source_lines: [] }), { entries });
  // The fixed asset's button is the first with this label, hence the 0; the default would press
  // the last.
  press('Add source line', 0);
  // The value of an option is the journal id, a space and the line id.
  enter('Original journal line', 'last-day last-day-2');
  // The notice reports the line with 1.5 pence, but the other lines stay selectable and the read
  // below succeeds.
  expect(notice()).toBe('Exact original journal line amounts are unavailable.');
  enter('Schedule movement', 'additions');
  expect(read().schedules.fixed_assets[0]?.source_lines).toMatchObject([{ debit_minus_credit_minor: HUGE }]);
});

// Account and side decide the guess. A credit on a cost account is a disposal and a debit on a
// depreciation account is its depreciation leaving; a credit there is the yearly charge. Bank
// lines are left out, as the bank is not among the asset's accounts.
test('all lines of the selected accounts come at once, each once, with what it most likely is', () => {
  const entries = [
    journal('bought', '2025-05-01', ['oven', '900', '0'], ['bank', '0', '900']),
    journal('sold', '2025-06-01', ['oven', '0', '600'], ['worn', '400', '0'], ['bank', '200', '0']),
    journal('month', '2025-06-30', ['worn', '0', '15']),
    { ...journal('brought in', '2025-04-10', ['oven', '70', '0']), source_type: 'opening_balance' },
    { ...journal('taken back', '2025-04-10', ['oven', '0', '70']), reversal_of: 'brought in' },
    journal('next year', '2026-04-30', ['worn', '0', '15']),
  ];
  // A debit on a cost account would be guessed as an addition, but this line already has a
  // component and keeps it.
  const kept = { journal_id: 'bought', line_id: 'bought-1', component: 'other_cost_movements' };
  const { read } = evidence(withAsset({ source_lines: [kept] }), { entries });
  // The second press must add nothing, as a line already in the schedule is skipped.
  for (const _ of [1, 2]) press('Add all lines of the selected accounts', 0);
  const lines = read().schedules.fixed_assets[0]?.source_lines ?? [];
  // The opening balance and its reversal are both missing, and so is the charge of 30 April 2026,
  // which lies after the period's end.
  expect(lines.map(({ line_id, component }) => `${line_id} ${component}`)).toEqual([
    'bought-1 other_cost_movements',
    'sold-1 disposals_cost',
    'sold-2 disposals_depreciation',
    'month-1 depreciation_charge',
  ]);
});
