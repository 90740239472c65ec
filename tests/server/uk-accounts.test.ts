import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import type { AccountsDraft, JournalSources, SourceLine } from '../../public/shared/uk/accounts-data.ts';
import { type Answer, type Client, startTestServer, type TestServer } from './harness.ts';

/**
 * Two years of a small bakery, worked out by hand. Amounts in pounds.
 *
 * | at the end of March           |    2025 |      2026 |                                                |
 * |-------------------------------|--------:|----------:|------------------------------------------------|
 * | oven, and a mixer of October  |   6,000 |     8,400 |                                                |
 * | written down over five years  |  -1,200 |    -2,640 | 1,200 a year, and 240 for half a year          |
 * | customers                     |       – |  1,500.00 |                                                |
 * | bank                          |  13,000 | 19,300.00 |                                                |
 * | accrued electricity           |       – |   -300.00 |                                                |
 * | Corporation Tax               |       – | -2,367.40 | 19% of 12,460                                  |
 * | bank loan, 2,000 a year       | -10,000 | -8,000.00 |                                                |
 * | deferred tax                  |       – | -1,094.40 | 19% of 5,760, as all was written off for tax   |
 * | **net assets**                |   7,800 | 14,798.20 | shares 1,000; profits 6,800, + 8,998.20 - 2,000 |
 */
const EVENTS: readonly (readonly [day: string, what: string, debit: string, credit: string, amount: string])[] = [
  ['2024-04-01', 'shares', '1010', '3000', '1000'],
  ['2024-04-01', 'loan', '1010', '2300', '10000'],
  ['2024-04-01', 'oven', '1500', '1010', '6000'],
  ['2024-12-31', 'sales', '1010', '4000', '20000'],
  ['2024-12-31', 'flour', '5000', '1010', '8000'],
  ['2024-12-31', 'rent', '6000', '1010', '4000'],
  ['2025-03-31', 'first depreciation', '6400', '1590', '1200'],

  ['2025-10-01', 'mixer', '1500', '1010', '2400'],
  ['2025-12-31', 'cash sales', '1010', '4000', '30000'],
  ['2025-12-31', 'more flour', '5000', '1010', '12000'],
  ['2025-12-31', 'more rent', '6000', '1010', '4800'],
  ['2026-01-31', 'dividend', '3100', '1010', '2000'],
  ['2026-02-10', 'hotel', '1100', '4000', '1500'],
  ['2026-03-31', 'repayment', '2300', '1010', '2000'],
  ['2026-03-31', 'interest', '6360', '1010', '500'],
  ['2026-03-31', 'electricity', '6200', '2200', '300'],
  ['2026-03-31', 'depreciation', '6400', '1590', '1440'],
  ['2026-03-31', 'corporation tax', '6950', '2400', '2367.40'],
  ['2026-03-31', 'deferred tax', '6950', '2410', '1094.40'],
];

const OWN_ACCOUNTS = [
  ['2300', 'Bank Loan', 'Liability'],
  ['2400', 'Corporation Tax Payable', 'Liability'],
  ['2410', 'Deferred Tax', 'Liability'],
  ['6360', 'Loan Interest', 'Expense'],
  ['6950', 'Tax on Profit', 'Expense'],
];

const CAPTIONS: Readonly<Record<string, string>> = {
  ...{ '1010': 'cash_at_bank_and_in_hand', '1100': 'debtors', '1500': 'tangible_assets', '1590': 'tangible_assets' },
  ...{
    '2200': 'accruals_and_deferred_income',
    '2300': 'borrowings',
    '2400': 'corporation_tax',
    '2410': 'deferred_tax',
  },
  ...{ '3000': 'called_up_share_capital', '3100': 'profit_and_loss_account', '4000': 'turnover' },
  ...{ '5000': 'cost_of_sales', '6000': 'administrative_expenses', '6200': 'administrative_expenses' },
  ...{ '6360': 'interest_payable', '6400': 'depreciation', '6950': 'tax_on_profit' },
};

const proof = { reviewer: 'A. Baker', source_reference: 'Year-end file 2026', evidence_sha256: 'ab'.repeat(32) };
const PATH = '/compliance/uk-accounts';

let server: TestServer;
let owner: Client;
let customer: string;
const accounts = new Map<string, string>();
const journals = new Map<string, string>();
const [year, yearBefore] = [randomUUID(), randomUUID()];

beforeAll(async () => {
  server = await startTestServer();
  server.pass({ days: 60 });
  owner = await server.signUp({ country_code: 'GB', currency: 'GBP', timezone: 'Europe/London' });
  for (const [code, name, type] of OWN_ACCOUNTS) await owner.post('/accounts', { code, name, type });
  for (const { id, code } of await owner.get('/accounts')) accounts.set(code, id);
  customer = (await owner.post('/customers', { name: 'Harbour Hotel' })).id;
  for (const event of EVENTS) await post(...event);
  await declareCompany();
});
afterAll(() => server.close());

async function post(date: string, memo: string, debit: string, credit: string, amount: string): Promise<string> {
  const line = (code: string) => ({ account_id: accounts.get(code), ...(code === '1100' && { party_id: customer }) });
  const lines = [
    { ...line(debit), debit: amount },
    { ...line(credit), credit: amount },
  ];
  const { id } = await owner.post('/journal', { date, memo, lines });
  journals.set(memo, id);
  return id;
}

async function declareCompany(reporting: object = {}) {
  const source = {
    ...{ source_type: 'company_document', source_reference: 'Certificate', source_effective_date: null },
    ...{ verification_state: 'self_declared', evidence_sha256: null, reviewer: null },
  };
  const save = async (section: string, data: object) => {
    const { revision } = await owner.get('/compliance/uk-company');
    const id = randomUUID();
    const terms = { id, expected_revision: revision, effective_from: '2024-04-01', reason: 'Declared', section, data };
    const body = { ...terms, ...(revision === 0 && { enable: true }) };
    await owner[revision === 0 ? 'post' : 'put']('/compliance/uk-company', body, { 'idempotency-key': id });
  };
  const { configured } = await owner.get('/compliance/uk-company');
  if (!configured) {
    await save('company', {
      ...{ entity_kind: 'private_limited_company', legal_name: 'Harbour Lane Bakery Limited', trading_name: null },
      ...{ company_number: '01234567', incorporation_date: '2024-04-01', jurisdiction: 'england_wales' },
      registered_office: {
        line1: '1 Harbour Lane',
        line2: null,
        city: 'Hull',
        postcode: 'HU1 1AA',
        country_code: 'GB',
      },
      ...{ sic_codes: [], operation_status: 'active', source },
    });
  }
  const period = (id: string, start: string, end: string) => ({ id, kind: 'accounts', label: end, start, end });
  await save('reporting', {
    ...{ framework: 'FRS_102_1A', framework_version: null, framework_source_uri: null },
    accounting_reference_date: '03-31',
    periods: [period(year, '2025-04-01', '2026-03-31'), period(yearBefore, '2024-04-01', '2025-03-31')],
    ...{ current_period_id: year, comparative_period_id: yearBefore, preceding_financial_year_id: null },
    size_evidence: [],
    eligibility: { status: 'reviewed_eligible', reasons: 'Small', ...proof },
    uncertainties: {
      ...{ first_year: false, group_status: 'standalone', excluded_category: false },
      ...{ audit_exemption_uncertain: false, turnover_annualisation_review_required: false },
    },
    ...reporting,
  });
}

const idOf = (code: string) => String(accounts.get(code));

/** The evidence as its editor sends it, complete. */
async function completeDraft(): Promise<AccountsDraft> {
  const context = await owner.get(`${PATH}/context`);
  const { catalogue, recognition } = await owner.get(`${PATH}/catalogue?period_id=${year}&early_adoption=false`);
  const { entries }: JournalSources = await owner.get(`${PATH}/sources?period_id=${year}`);
  const linesOf = (what: string) => {
    const entry = entries.find(({ id }) => id === journals.get(what));
    return (entry?.lines ?? []).map(({ id, account_id, debit_minor, credit_minor }) => ({
      ...{ journal_id: String(entry?.id), line_id: id, account_id },
      debit_minus_credit_minor: String(BigInt(debit_minor) - BigInt(credit_minor)),
    }));
  };
  const line = (what: string, code: string, component: SourceLine['component']): SourceLine[] =>
    linesOf(what)
      .filter(({ account_id }) => account_id === idOf(code))
      .map(({ account_id: _, ...rest }) => ({ ...rest, component }));
  const captionOf = (id: string) => CAPTIONS[[...accounts].find(([, one]) => one === id)?.[0] ?? ''] ?? '';
  const adjusted = (measurement_kind: string, what: string) => ({
    ...{ status: 'adjusted' as const, measurement_kind, journal_ids: [String(journals.get(what))] },
    effects: linesOf(what).map((one) => ({ ...one, caption: captionOf(one.account_id) })),
  });
  const assessed: Readonly<Record<string, object>> = {
    fixed_assets: adjusted('depreciation', 'depreciation'),
    accruals_and_prepayments: adjusted('accrual', 'electricity'),
    deferred_tax: {
      ...adjusted('deferred_tax', 'deferred tax'),
      deferred_tax: {
        capital_allowances: {
          ...{ period: { start: '2025-04-01', end: '2026-03-31' }, opening: { main_minor: '0', special_minor: '0' } },
          ...{ claim_small_pools: false, disposals: [] },
          additions: [{ reference: 'Mixer', date: '2025-10-01', cost_minor: '240000', pool: 'main', claim: 'aia' }].map(
            (one) => ({ ...one, new_unused: true, car: false }),
          ),
        },
        ...{ losses_carried_forward_minor: '0', losses_recovery_probable: false, asset_recovery_probable: false },
        ...{ other_differences: [], rate_basis: 'small_profits', rate_ppm: '190000' },
        rate_source_reference: 'Finance Act',
      },
    },
  };
  const told: Readonly<Record<string, object>> = {
    accounting_policies: { narrative: 'Assets are written down over five years.', amounts: [] },
    average_employees: { average_employees: '2.5' },
    fixed_assets: { narrative: 'An oven and a mixer.', amounts: [] },
  };
  return {
    ...{ period_id: year, comparative_period_id: yearBefore, foundation_revision: context.foundation_revision },
    ...{ framework: context.reporting.framework, early_adoption: false },
    facts: Object.fromEntries(
      catalogue.flatMap(({ topic, predicate }: Answer) => (predicate ? [[predicate, topic in told]] : [])),
    ),
    mappings: Object.entries(CAPTIONS).map(([code, caption]) => ({ account_id: idOf(code), caption, ...proof })),
    disclosures: catalogue.map(({ topic }: Answer) =>
      topic in told
        ? { topic, state: 'populated', data: told[topic], reason: null, ...proof }
        : { topic, state: 'not_applicable', data: null, reason: 'There is none.', ...proof },
    ),
    recognition_reviews: recognition.gaps.map(({ topic }: Answer) => ({
      ...{ topic, reason: 'Looked at in April', status: 'reviewed_no_adjustment', ...proof },
      ...assessed[topic],
    })),
    schedules: {
      fixed_assets: [
        {
          ...{ asset_class: 'Plant', cost_account_ids: [idOf('1500')], depreciation_account_ids: [idOf('1590')] },
          ...{ opening_cost_minor: '600000', additions_minor: '240000', disposals_cost_minor: '0' },
          ...{ other_cost_movements_minor: '0', closing_cost_minor: '840000' },
          ...{ opening_depreciation_minor: '120000', depreciation_charge_minor: '144000' },
          ...{ disposals_depreciation_minor: '0', other_depreciation_movements_minor: '0' },
          closing_depreciation_minor: '264000',
          policy: { method: 'straight_line', useful_life_months: '60', residual_minor: '0' },
          source_lines: [...line('mixer', '1500', 'additions'), ...line('depreciation', '1590', 'depreciation_charge')],
          ...proof,
        },
      ],
      reserves: [
        {
          ...{ name: 'Profits', account_ids: [idOf('3100')] },
          // 8,998.20 earned and 2,000 paid out.
          ...{ opening_minor: '680000', movement_minor: '699820', closing_minor: '1379820' },
          ...{ source_lines: line('dividend', '3100', 'movement'), ...proof },
        },
      ],
      dividends: [
        {
          ...{ reference: 'Interim', reserve_account_id: idOf('3100'), payable_account_id: null },
          ...{ cash_account_id: idOf('1010'), declared_minor: '200000', paid_minor: '200000' },
          ...{ opening_payable_minor: '0', closing_payable_minor: '0' },
          ...{ journal_ids: [String(journals.get('dividend'))], ...proof },
        },
      ],
      balances: [
        {
          ...{ topic: 'debtors', caption: 'debtors', account_ids: [idOf('1100')] },
          ...{ opening_minor: '0', movement_minor: '150000', closing_minor: '150000' },
          ...{ source_lines: line('hotel', '1100', 'movement'), ...proof },
        },
      ],
    },
    foreign_currency_reviews: [],
    presentation: {
      ...{ format: 'prescribed', company_type: 'limited_by_shares', ...proof },
      liability_terms: [maturity('2300', ['200000', '600000'], ['200000', '800000'])],
      asset_terms: [maturity('1100', ['150000', '0'], ['0', '0'])],
    },
    public_copy: { policy: 'omit_profit_and_loss', required_note_topics: ['average_employees'], ...proof },
    ...proof,
  };
}

const maturity = (code: string, [within, after]: [string, string], [withinThen, afterThen]: [string, string]) => ({
  ...{ account_id: idOf(code), due_within_one_year_minor: within, due_after_one_year_minor: after },
  ...{ comparative_within_one_year_minor: withinThen, comparative_after_one_year_minor: afterThen, ...proof },
});

/** Saves a draft as the page does, whose own code judges the answer. */
async function save(data: AccountsDraft): Promise<Answer> {
  const path = `${PATH}/packages/${year}`;
  const { revision } = await owner.get(path);
  const body = { id: randomUUID(), expected_revision: revision, data };
  const answer = await owner.post(path, body);
  const { id: user } = await owner.get('/auth/me');
  confirmResult(answer, { path, body }, () => user);
  return answer;
}

test('an ordinary year goes from its events to the statements that were worked out by hand', async () => {
  const { payload } = await save(await completeDraft());

  expect(payload.blockers).toEqual([]);
  expect(payload.controls.checks.filter(({ balanced }: Answer) => balanced === false)).toEqual([]);
  const { current, comparative } = payload.figures;
  expect([current.profit_and_loss.net_profit, comparative.profit_and_loss.net_profit]).toEqual(['8998.20', '6800.00']);
  expect(current.equity_changes).toMatchObject({ opening_minor: '780000', closing_minor: '1479820' });

  const { statements, notes } = payload.presentation.members;
  const told = (name: string) =>
    statements[name].lines.map((one: Answer) => [one.concept, one.current_minor, one.comparative_minor]);
  expect(told('profit and loss account')).toEqual([
    ['Turnover', '3150000', '2000000'],
    ['Cost of sales', '-1200000', '-800000'],
    ['Gross profit or loss', '1950000', '1200000'],
    ['Distribution costs', '0', '0'],
    // Rent 4,800, electricity 300 and depreciation 1,440.
    ['Administrative expenses', '-654000', '-520000'],
    ['Other operating income', '0', '0'],
    ['Operating profit or loss', '1296000', '680000'],
    ['Interest receivable and similar income', '0', '0'],
    ['Interest payable and similar expenses', '-50000', '0'],
    ['Profit or loss before taxation', '1246000', '680000'],
    ['Tax on profit or loss', '-346180', '0'],
    ['Profit or loss for the financial year', '899820', '680000'],
  ]);
  expect(told('balance sheet')).toEqual([
    ['Called up share capital not paid', '0', '0'],
    ['Intangible assets', '0', '0'],
    ['Tangible assets', '576000', '480000'],
    ['Investments', '0', '0'],
    ['Fixed assets', '576000', '480000'],
    ['Stocks', '0', '0'],
    ['Debtors', '150000', '0'],
    ['Of these debtors, amounts falling due after more than one year', '0', '0'],
    ['Cash at bank and in hand', '1930000', '1300000'],
    ['Current assets', '2080000', '1300000'],
    ['Prepayments and accrued income', '0', '0'],
    ['Creditors: amounts falling due within one year', '-436740', '-200000'],
    ['Net current assets (liabilities)', '1643260', '1100000'],
    ['Total assets less current liabilities', '2219260', '1580000'],
    ['Creditors: amounts falling due after more than one year', '-600000', '-800000'],
    ['Provisions for liabilities', '-109440', '0'],
    ['Accruals and deferred income', '-30000', '0'],
    ['Net assets', '1479820', '780000'],
    ['Called up share capital', '100000', '100000'],
    ['Share premium account', '0', '0'],
    ['Revaluation reserve', '0', '0'],
    ['Other reserves', '0', '0'],
    ['Profit and loss account', '1379820', '680000'],
    ['Capital and reserves', '1479820', '780000'],
  ]);
  expect(notes).toContainEqual({ topic: 'average_employees', text: 'Average number of employees: 2.5.' });
  // What the public may see was reviewed apart.
  expect(Object.keys(payload.presentation.public.statements)).toEqual(['balance sheet']);
  expect(payload.presentation.public.notes).toHaveLength(1);
});

type Change = (draft: AccountsDraft) => Partial<AccountsDraft>;

const asset = (draft: AccountsDraft, change: object): Partial<AccountsDraft> => ({
  schedules: { ...draft.schedules, fixed_assets: draft.schedules.fixed_assets.map((row) => ({ ...row, ...change })) },
});
const without = <Row extends { readonly topic: string }>(rows: readonly Row[], topic: string) =>
  rows.filter((row) => row.topic !== topic);
const reviewOf = (draft: AccountsDraft, topic: string, change: object) => ({
  recognition_reviews: draft.recognition_reviews.map((row) => (row.topic === topic ? { ...row, ...change } : row)),
});

test.each<[what: string, change: Change, blockers: string[]]>([
  [
    'an account that nobody has mapped',
    ({ mappings }) => ({ mappings: mappings.filter(({ account_id }) => account_id !== idOf('6000')) }),
    ['account 6000 Rent has no reviewed caption'],
  ],
  [
    'a loan whose parts do not add up',
    ({ presentation }) => {
      const liability_terms = [maturity('2300', ['200000', '500000'], ['200000', '800000'])];
      return presentation ? { presentation: { ...presentation, liability_terms } } : {};
    },
    ['maturity of account 2300 adds up to GBP 7000.00 and the balance is GBP 8000.00'],
  ],
  [
    'additions without their journal',
    (draft) => asset(draft, { source_lines: draft.schedules.fixed_assets[0]?.source_lines.slice(1) }),
    ['additions of Plant is GBP 0.00 by its journal lines and GBP 2400.00 in the schedule'],
  ],
  [
    'a schedule that closes on another balance than the ledger',
    (draft) => asset(draft, { opening_cost_minor: '500000', closing_cost_minor: '740000' }),
    [
      'opening cost of Plant is GBP 6000.00 in the ledger and GBP 5000.00 in the schedule',
      'closing cost of Plant is GBP 8400.00 in the ledger and GBP 7400.00 in the schedule',
    ],
  ],
  [
    'a measurement that nobody has assessed',
    (draft) => ({ recognition_reviews: without(draft.recognition_reviews, 'stocks') }),
    ['measurement of stocks is not assessed'],
  ],
  [
    'a deferred tax provision at another rate',
    (draft) => {
      const facts = draft.recognition_reviews.find(({ topic }) => topic === 'deferred_tax') as Answer;
      return reviewOf(draft, 'deferred_tax', {
        deferred_tax: { ...facts.deferred_tax, rate_basis: 'main', rate_ppm: '250000' },
      });
    },
    ['deferred tax is GBP 1094.40 in the ledger and measures GBP 1440.00'],
  ],
  [
    'an adjustment with a journal of the year before',
    (draft) => reviewOf(draft, 'fixed_assets', { journal_ids: [journals.get('first depreciation')] }),
    ['adjustment of fixed assets names JV-000007 of 2025-03-31 which does not stand in the period'],
  ],
  [
    'notes that were left out, or contradict the ledger',
    (draft) => ({
      facts: { ...draft.facts, has_fixed_assets: false, has_related_parties: null },
      disclosures: without(draft.disclosures, 'average_employees'),
    }),
    [
      'disclosure of average employees is not provided',
      'fixed assets is said not to apply and the ledger holds some',
      'whether related parties applies is not assessed',
    ],
  ],
  [
    'first accounts that are none',
    () => ({ comparative_period_id: null }),
    ['the comparative period is missing and these are not declared as first accounts'],
  ],
])('%s stands in the way by its name', async (_what, change, blockers) => {
  const draft = await completeDraft();
  const { payload } = await save({ ...draft, ...change(draft) });
  expect(payload.blockers.map((code: string) => code.replaceAll('_', ' '))).toEqual(blockers);
});

test('a figure that is not known in full stays unknown, and so does every total of it', async () => {
  const draft = await completeDraft();
  const mappings = draft.mappings.filter(({ account_id }) => account_id !== idOf('6000'));
  const { payload } = await save({ ...draft, mappings });
  const { lines } = payload.presentation.members.statements['profit and loss account'];
  const unknown = lines.filter((one: Answer) => one.current_minor === null).map((one: Answer) => one.concept);
  expect(unknown).toContain('Administrative expenses');
  expect(unknown).toContain('Profit or loss for the financial year');
  expect(lines[0]).toMatchObject({ concept: 'Turnover', current_minor: '3150000' });
});

test('a micro-entity has its own short format, and no deferred tax', async () => {
  await declareCompany({ framework: 'FRS_105' });
  const { payload } = await save(await completeDraft());
  await declareCompany();
  expect(payload.blockers).toEqual(['FRS_105_allows_no_deferred_tax']);
  expect(payload.disclosures).toHaveLength(4);
  const { lines } = payload.presentation.members.statements['profit and loss account'];
  expect(lines.map((one: Answer) => [one.concept, one.current_minor])).toEqual([
    ['Turnover', '3150000'],
    ['Other income', '0'],
    ['Cost of raw materials and consumables', '-1200000'],
    ['Staff costs', '0'],
    ['Depreciation and other amounts written off assets', '-144000'],
    // Rent 4,800, electricity 300 and interest 500.
    ['Other charges', '-560000'],
    ['Tax', '-346180'],
    ['Profit or loss', '899820'],
  ]);
});

test('an adapted format comes to the same totals', async () => {
  const draft = await completeDraft();
  const presentation = draft.presentation && { ...draft.presentation, format: 'adapted' as const };
  const { payload } = await save({ ...draft, ...(presentation && { presentation }) });
  const { lines } = payload.presentation.members.statements['balance sheet'];
  const told = Object.fromEntries(lines.map((one: Answer) => [one.concept, one.current_minor]));
  expect(payload.blockers).toEqual([]);
  expect(told).toMatchObject({
    ...{ 'Non-current assets': '576000', 'Current assets': '2080000', 'Total assets': '2656000' },
    ...{ 'Current liabilities': '-466740', 'Non-current liabilities': '-709440' },
    ...{ 'Net assets': '1479820', 'Total equity': '1479820' },
  });
});

test('a posting that comes later makes the package stale, and says of which days', async () => {
  await save(await completeDraft());
  expect(await owner.get(`${PATH}/packages/${year}`)).toMatchObject({ current: true });
  const late = await post('2026-03-30', 'late bill', '6200', '1010', '80');
  expect(await owner.get(`${PATH}/packages/${year}`)).toMatchObject({
    current: false,
    current_error: {
      message: 'The ledger from 2025-04-01 to 2026-03-31 changed since this working was prepared.',
    },
  });
  // What is posted for the next year changes nothing here.
  await owner.post(`/journal/${late}/reverse`, {});
  await save(await completeDraft());
  await post('2026-04-02', 'next year', '6000', '1010', '400');
  expect(await owner.get(`${PATH}/packages/${year}`)).toMatchObject({ current: true });
});

test('an overdraft and what a customer paid too much are owed, not set off', async () => {
  await post('2026-03-31', 'prepaid', '1010', '1100', '2000');
  await post('2026-03-31', 'new lease', '6000', '1010', '30000');
  const { payload } = await save(await completeDraft());
  const { lines } = payload.presentation.members.statements['balance sheet'];
  const told = Object.fromEntries(lines.map((one: Answer) => [one.concept, one.current_minor]));
  // 19,300 - 80 + 2,000 - 30,000 in the bank, and 1,500 - 2,000 of the customer.
  expect(told).toMatchObject({
    ...{ 'Cash at bank and in hand': '0', Debtors: '0' },
    'Creditors: amounts falling due within one year': String(-436740 - 878000 - 50000),
    'Net assets': String(1479820 - 8000 - 3000000),
  });
});
