/*
 * Takes a small company's ledger to its yearly accounts and checks the figures, statements and
 * blockers that a save answers with. The bakery tests complete a draft, change part of it or post
 * to the ledger, save, and read the payload. They share one server and one ledger, and what a test
 * posts stays unless it is reversed, so their order matters: a posting added early shifts the
 * totals expected further down. The last three tests start servers of their own, since they need
 * other periods or an empty book. Fields ending in _minor hold pence as text, so '899820' and
 * '8998.20' are the same profit.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AccountsDraft, SourceLine } from '../../public/shared/uk/accounts-data.ts';
import { type Bakery, openBakery, proof } from './bakery.ts';
import { type Answer, startTestServer } from './harness.ts';
import { startCompany, YEAR, YEAR_BEFORE } from './taxed-company.ts';

/** The accounts of a small company that has answered no question yet. */
const NOTHING_SAID = {
  framework: 'FRS_105',
  early_adoption: false,
  facts: {},
  disclosures: [],
  recognition_reviews: [],
  foreign_currency_reviews: [],
  ...proof,
};

let bakery: Bakery;
beforeAll(async () => {
  bakery = await openBakery(await startTestServer());
});
afterAll(() => bakery.server.close());

test('an ordinary year goes from its events to the statements that were worked out by hand', async () => {
  const { payload } = await bakery.save(await bakery.completeDraft());

  expect(payload.blockers).toEqual([]);
  // Compares with false itself, so a check that gives no verdict in balanced is not counted as a
  // failure.
  expect(payload.controls.checks.filter(({ balanced }: Answer) => balanced === false)).toEqual([]);
  const { current, comparative } = payload.figures;
  expect([current.profit_and_loss.net_profit, comparative.profit_and_loss.net_profit]).toEqual(['8998.20', '6800.00']);
  // Equity does not grow by the profit alone: 780000 plus 899820 is 1679820, and the closing
  // figure is 200000 lower. That amount left equity without passing through the profit and loss
  // account.
  expect(current.equity_changes).toMatchObject({ opening_minor: '780000', closing_minor: '1479820' });

  const { statements, notes } = payload.presentation.members;
  const told = (name: string) =>
    statements[name].lines.map((one: Answer) => [one.concept, one.current_minor, one.comparative_minor]);
  // Costs are negative, so every subtotal is a plain sum: 3150000 - 1200000 = 1950000, less 654000
  // is 1296000, less 50000 is 1246000, less 346180 is 899820. The lines are compared whole and in
  // order, those with zero included.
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
  // Both halves must meet at 1479820. From above: 2080000 - 436740 = 1643260, plus 576000 is
  // 2219260, less 600000, 109440 and 30000. From below: 100000 of share capital and 1379820 of
  // profit kept, which is 680000 + 899820 - 200000.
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

test('on paper accounts and journals go by their names', async () => {
  await bakery.save(await bakery.completeDraft());
  const { content } = await bakery.owner.get(`${bakery.path}/export?format=html&scope=members`);
  expect(content).not.toMatch(/[\da-f]{8}-[\da-f]{4}-/);
  // The s flag lets the dot run across line breaks, so the journal and the account may stand in
  // different rows of the page. The order still counts: the journal's name has to come first.
  expect(content).toMatch(/JV-\d+ of 2026-01-31.*1590 Accumulated Depreciation/s);
});

/**
 * What a change returns is spread over the complete draft, so each key it names replaces the old
 * value whole. A change to something nested has to carry the rest of that part along, as the
 * helpers below do.
 */
type Change = (draft: AccountsDraft) => Partial<AccountsDraft>;

/**
 * Puts the change into every fixed asset row and keeps the other schedules. A changed row can be
 * sound in itself and still be refused: an opening cost of 500000 and additions of 240000 do give
 * 740000, but the ledger goes from 600000 to 840000.
 */
const asset = (draft: AccountsDraft, change: object): Partial<AccountsDraft> => ({
  schedules: { ...draft.schedules, fixed_assets: draft.schedules.fixed_assets.map((row) => ({ ...row, ...change })) },
});
/**
 * Takes out the whole row of a topic, which the server reports as not assessed or not provided.
 * This differs from reviewOf, which keeps the row and alters its answers.
 */
const without = <Row extends { readonly topic: string }>(rows: readonly Row[], topic: string) =>
  rows.filter((row) => row.topic !== topic);
const reviewOf = (draft: AccountsDraft, topic: string, change: object) => ({
  recognition_reviews: draft.recognition_reviews.map((row) => (row.topic === topic ? { ...row, ...change } : row)),
});

// Each row gives a name, one change to a draft that is otherwise complete, and the full list of
// blockers in their order. Since the list is compared whole, a change that causes one more blocker
// fails its row, even if the expected one is there too.
test.each<[what: string, change: Change, blockers: string[]]>([
  [
    'an account that nobody has mapped',
    ({ mappings }) => ({ mappings: mappings.filter(({ account_id }) => account_id !== bakery.idOf('6000')) }),
    ['account 6000 Rent has no reviewed caption'],
  ],
  [
    'a loan whose parts do not add up',
    ({ presentation }) => {
      // The first pair is this year and the second the year before, each split into what is due
      // within a year and later. 200000 + 500000 is 7000.00 against a balance of 8000.00; the
      // earlier pair adds up to 10000.00 and raises nothing.
      const liability_terms = [bakery.maturity('2300', ['200000', '500000'], ['200000', '800000'])];
      return presentation ? { presentation: { ...presentation, liability_terms } } : {};
    },
    ['maturity of account 2300 adds up to GBP 7000.00 and the balance is GBP 8000.00'],
  ],
  [
    'a loan that was never drawn',
    ({ presentation }) => {
      // The two rows for 2300 are added together before they are compared: 200000 + 600000 this
      // year and 200000 + 800000 the year before, so they raise no blocker. Both blockers come
      // from the row for 2100, an account with no balance and no caption.
      const liability_terms = [
        // Two loans on one account.
        bakery.maturity('2300', ['200000', '0'], ['200000', '0']),
        bakery.maturity('2300', ['0', '600000'], ['0', '800000']),
        bakery.maturity('2100', ['500', '0'], ['0', '0']),
      ];
      return presentation ? { presentation: { ...presentation, liability_terms } } : {};
    },
    [
      'maturity of account 2100 adds up to GBP 5.00 and the balance is GBP 0.00',
      'maturity is given for an account without caption',
    ],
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
      // The rate is in parts per million, so 250000 is 25 %. The ledger's 1094.40 is 19 % of
      // 5760.00, and 25 % of the same amount is 1440.00. The other facts of the review are kept,
      // so that the rate is the one thing that differs.
      return reviewOf(draft, 'deferred_tax', {
        deferred_tax: { ...facts.deferred_tax, rate_basis: 'main', rate_ppm: '250000' },
      });
    },
    ['deferred tax is GBP 1094.40 in the ledger and measures GBP 1440.00'],
  ],
  [
    'an adjustment with a journal of the year before',
    (draft) => reviewOf(draft, 'fixed_assets', { journal_ids: [bakery.journalOf('first depreciation')] }),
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
  // Every row begins with a newly completed draft, so the change of one row does not reach the
  // next.
  const draft = await bakery.completeDraft();
  const { payload } = await bakery.save({ ...draft, ...change(draft) });
  expect(payload.blockers.map((code: string) => code.replaceAll('_', ' '))).toEqual(blockers);
});

test('a figure that is not known in full stays unknown, and so does every total of it', async () => {
  const draft = await bakery.completeDraft();
  // Rent is the one account left without a caption. Its amount is in the ledger, but no line can
  // claim it, so the line it might belong to cannot be given in full.
  const mappings = draft.mappings.filter(({ account_id }) => account_id !== bakery.idOf('6000'));
  const { payload } = await bakery.save({ ...draft, mappings });
  const { lines } = payload.presentation.members.statements['profit and loss account'];
  // Null means unknown and '0' means known to be nothing. If the sum of the other accounts were
  // shown instead, the profit would look complete and be too high by the rent.
  const unknown = lines.filter((one: Answer) => one.current_minor === null).map((one: Answer) => one.concept);
  expect(unknown).toContain('Administrative expenses');
  expect(unknown).toContain('Profit or loss for the financial year');
  expect(lines[0]).toMatchObject({ concept: 'Turnover', current_minor: '3150000' });
});

test('a first draft is kept with nothing reviewed, and shows no statement that was guessed', async () => {
  // Takes both keys out of the draft altogether, so the save is sent without any presentation
  // instead of an empty one.
  const { presentation: _, public_copy: __, ...draft } = await bakery.completeDraft();
  const { payload } = await bakery.save({
    ...draft,
    facts: {},
    mappings: [],
    disclosures: [],
    recognition_reviews: [],
    schedules: { fixed_assets: [], reserves: [], dividends: [], balances: [] },
  });
  expect(payload.presentation).toBeUndefined();
  // The profit comes from the ledger's own accounts and needs no captions, so it is known although
  // no statement can be laid out.
  expect(payload.figures.current.profit_and_loss.net_profit).toBe('8998.20');
  expect(payload.blockers).toContain('presentation_format_and_maturities_are_not_reviewed');
  // With no mapping left, the blockers name 17 accounts of the bakery. A change to the accounts
  // its books use can move this number.
  expect(payload.blockers.filter((code: string) => code.endsWith('has_no_reviewed_caption'))).toHaveLength(17);
});

test('a micro-entity has its own short format, and no deferred tax', async () => {
  await bakery.declareCompany({ framework: 'FRS_105' });
  const { payload } = await bakery.save(await bakery.completeDraft());
  // The company is shared with the tests that follow, so its usual framework is put back before
  // the first expectation. If one of them failed earlier than this, the later tests would run as a
  // micro-entity.
  await bakery.declareCompany();
  expect(payload.blockers).toEqual(['FRS_105_allows_no_deferred_tax']);
  expect(payload.disclosures).toHaveLength(4);
  const { lines } = payload.presentation.members.statements['profit and loss account'];
  // Costs are grouped by their nature here, so depreciation stands apart from rent and
  // electricity, and interest joins the other charges. The result is the same as in the long
  // format: 3150000 - 1200000 - 144000 - 560000 - 346180 = 899820.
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
  const draft = await bakery.completeDraft();
  const presentation = draft.presentation && { ...draft.presentation, format: 'adapted' as const };
  const { payload } = await bakery.save({ ...draft, ...(presentation && { presentation }) });
  const { lines } = payload.presentation.members.statements['balance sheet'];
  const told = Object.fromEntries(lines.map((one: Answer) => [one.concept, one.current_minor]));
  expect(payload.blockers).toEqual([]);
  // Lines are gathered differently, but nothing is lost: current liabilities are 436740 of
  // creditors and 30000 of accruals, non-current ones 600000 of loan and 109440 of provisions.
  // 2656000 - 466740 - 709440 is again 1479820.
  expect(told).toMatchObject({
    'Non-current assets': '576000',
    'Current assets': '2080000',
    'Total assets': '2656000',
    'Current liabilities': '-466740',
    'Non-current liabilities': '-709440',
    'Net assets': '1479820',
    'Total equity': '1479820',
  });
});

test('a posting that comes later makes the package stale, and says of which days', async () => {
  await bakery.save(await bakery.completeDraft());
  expect(await bakery.owner.get(bakery.path)).toMatchObject({ current: true });
  // Dated one day before the year ends, so it falls into the days the saved package covers. The id
  // is kept to take the bill back afterwards.
  const late = await bakery.post('2026-03-30', 'late bill', '6200', '1010', '80');
  expect(await bakery.owner.get(bakery.path)).toMatchObject({
    current: false,
    current_error: {
      message: 'The ledger from 2025-04-01 to 2026-03-31 changed since this working was prepared.',
    },
  });
  // What is posted for the next year changes nothing here.
  await bakery.owner.post(`/journal/${late}/reverse`, {});
  // Saved again with the bill taken back, so that the posting of 2026-04-02 is all that happens
  // between this save and the last check. The next test also counts on the bill being gone, as it
  // starts from 19,300 in the bank.
  await bakery.save(await bakery.completeDraft());
  await bakery.post('2026-04-02', 'next year', '6000', '1010', '400');
  expect(await bakery.owner.get(bakery.path)).toMatchObject({ current: true });
});

test('an overdraft and what a customer paid too much are owed, not set off', async () => {
  // The first account is debited and the second credited, so this is money into the bank from a
  // customer who owes 1,500. Neither this nor the lease is reversed, and both stay in the book for
  // the tests below.
  await bakery.post('2026-03-31', 'prepaid', '1010', '1100', '2000');
  await bakery.post('2026-03-31', 'new lease', '6000', '1010', '30000');
  const { payload } = await bakery.save(await bakery.completeDraft());
  const { lines } = payload.presentation.members.statements['balance sheet'];
  // The bank ends at -8,700 and the customer at -500, so both asset lines show zero and creditors
  // grow by 870000 and 50000. Net assets fall by the rent of 30,000 alone, because the customer's
  // payment adds to the bank what it takes from debtors.
  const told = Object.fromEntries(lines.map((one: Answer) => [one.concept, one.current_minor]));
  // 19,300 + 2,000 - 30,000 in the bank, and 1,500 - 2,000 of the customer.
  expect(told).toMatchObject({
    'Cash at bank and in hand': '0',
    Debtors: '0',
    'Creditors: amounts falling due within one year': String(-436740 - 870000 - 50000),
    'Net assets': String(1479820 - 3000000),
  });
});

test('an asset that was sold leaves its schedule with its cost and what was written down', async () => {
  // The oven goes for what it is still worth.
  await bakery.post('2026-02-01', 'written down oven', '1590', '1500', '1200');
  // Cost 6,000 less 1,200 written down leaves 4,800, the price paid, so there is no gain or loss.
  // The two journals together take the full 6,000 off account 1500.
  await bakery.post('2026-02-01', 'sold oven', '1010', '1500', '4800');
  const { entries } = await bakery.owner.get(`/compliance/uk-accounts/sources?period_id=${bakery.year}`);
  // Turns what a named journal posted to one account into source lines for the schedule. The sign
  // follows debit minus credit: the 1,200 becomes -120000 on account 1500 and 120000 on account
  // 1590. BigInt reads the pence from text and keeps them exact.
  const lines = (what: string, code: string, component: SourceLine['component']): SourceLine[] => {
    const { id: journal_id, lines: posted } = entries.find(({ id }: Answer) => id === bakery.journalOf(what));
    return posted
      .filter(({ account_id }: Answer) => account_id === bakery.idOf(code))
      .map(({ id: line_id, debit_minor, credit_minor }: Answer) => ({
        journal_id,
        line_id,
        component,
        debit_minus_credit_minor: String(BigInt(debit_minor) - BigInt(credit_minor)),
      }));
  };
  const draft = await bakery.completeDraft();
  // The oven leaves with its cost and its depreciation: 840000 - 600000 = 240000, and 120000 +
  // 144000 - 120000 = 144000. The difference is the 96000 expected below. The source lines already
  // in the draft are kept, as additions still need their journal.
  const sold = asset(draft, {
    disposals_cost_minor: '600000',
    closing_cost_minor: '240000',
    disposals_depreciation_minor: '120000',
    closing_depreciation_minor: '144000',
    source_lines: [
      ...(draft.schedules.fixed_assets[0]?.source_lines ?? []),
      ...lines('written down oven', '1500', 'disposals_cost'),
      ...lines('sold oven', '1500', 'disposals_cost'),
      ...lines('written down oven', '1590', 'disposals_depreciation'),
    ],
  });
  const { payload } = await bakery.save({ ...draft, ...sold });
  // Looks at blockers that name Plant alone, since the book also holds what the test before this
  // one posted.
  expect(payload.blockers.filter((code: string) => code.includes('Plant'))).toEqual([]);
  const { lines: told } = payload.presentation.members.statements['balance sheet'];
  expect(told.find(({ concept }: Answer) => concept === 'Tangible assets')).toMatchObject({ current_minor: '96000' });
});

test('goods that come with their stock later leave both years complete; a book opened late does not', async () => {
  // Account 3900 takes the other side, so each opening entry balances in itself.
  const open = (entry_date: string, code: string) => {
    const lines = [
      { account_id: bakery.idOf(code), debit: '50' },
      { account_id: bakery.idOf('3900'), credit: '50' },
    ];
    return bakery.owner.post('/opening-balances', { entry_date, lines });
  };
  // Saves a new draft on each call, because the blockers come with the answer to a save and have
  // to take in the entry that was just made.
  const blockers = async () =>
    (await bakery.save(await bakery.completeDraft())).payload.blockers.filter((code: string) => /brought/.test(code));
  await open('2026-02-10', '1000');
  expect(await blockers()).toEqual([]);
  // This day lies inside the comparative year, so that year holds trade from before the balances
  // came in. The blocker names the last day of that year as the date to use instead.
  await open('2024-05-01', '1010');
  expect(await blockers()).toEqual([
    'balances_were_brought_into_this_book_on_2024-05-01_so_the_comparative_figures_are_not_complete:_bring_them_in_on_2025-03-31_instead',
  ]);
});

test('first accounts miss no profit from before the business opened its book here', async () => {
  const server = await startTestServer();
  // Starts the company with a single period, so there is no year before to compare with, and the
  // package below names no comparative period.
  const { owner, post } = await startCompany(server, [YEAR]);
  const accounts = await owner.get('/accounts');
  const idOf = (wanted: string) => accounts.find(({ code }: Answer) => code === wanted).id;
  const lines = [
    { account_id: idOf('1010'), debit: '40000' },
    { account_id: idOf('3900'), credit: '40000' },
  ];
  await owner.post('/opening-balances', { entry_date: '2025-12-01', lines });
  const { foundation_revision, reporting } = await owner.get('/compliance/uk-accounts/context');
  const [{ id: period_id }] = reporting.periods;
  const path = `/compliance/uk-accounts/packages/${period_id}`;
  // Saves the package with account 3900 under the given caption and returns the blockers about
  // opening balances. The other questions stay unanswered and raise blockers of their own, which
  // the filter leaves out. The revision is read again each time, as the same package is saved
  // three times.
  const missing = async (caption: string) => {
    const { revision: expected_revision } = await owner.get(path);
    const data = {
      period_id,
      comparative_period_id: null,
      foundation_revision,
      ...NOTHING_SAID,
      mappings: [{ account_id: idOf('3900'), caption, ...proof }],
      schedules: { fixed_assets: [], reserves: [], dividends: [], balances: [] },
    };
    const { payload } = await owner.post(path, { id: randomUUID(), expected_revision, data });
    return payload.blockers.filter((code: string) => code.includes('opening_balances'));
  };
  // The same 40,000 is judged by its caption: as share capital it is no profit, but as profit kept
  // it was earned before 2025-12-01, inside the period, and is missing from the result.
  expect(await missing('called_up_share_capital')).toEqual([]);
  expect(await missing('profit_and_loss_account')).toEqual([
    'earlier_profits_came_in_as_opening_balances_on_2025-12-01_and_are_missing_in_the_result_of_the_period',
  ]);
  // The months before are entered as what they were.
  await post('2025-11-30', '3900', '4000', '40000');
  // The posting took 40,000 out of account 3900 and put it into income one day before the opening
  // balances. Nothing is left on 3900 to count as earlier profit, and the period now shows the
  // income itself.
  expect(await missing('profit_and_loss_account')).toEqual([]);
  await server.close();
});

test('a year begins as the one before ended, also where it takes back what was brought in wrongly then', async () => {
  const server = await startTestServer();
  const year = ['2026-04-01', '2027-03-31'] as const;
  const { owner } = await startCompany(server, [YEAR, year]);
  const accounts = await owner.get('/accounts');
  const idOf = (wanted: string) => accounts.find(({ code }: Answer) => code === wanted).id;
  const lines = [
    { account_id: idOf('1500'), debit: '60' },
    { account_id: idOf('3900'), credit: '60' },
  ];
  const { id: oven } = await owner.post('/opening-balances', { entry_date: '2025-06-01', lines });
  const closed = (await owner.get('/fiscal-periods')).find((one: Answer) => one.startDate === '2025-01-01');
  // The period is closed before the entry is reversed, so the reversal does not go back to June
  // 2025. The first year keeps the 60, and the second takes it out; in the other order the case
  // would not arise.
  await owner.post(`/fiscal-periods/${closed.id}/close`, {});
  await owner.post(`/journal/${oven}/reverse`, {});

  const { foundation_revision, reporting } = await owner.get('/compliance/uk-accounts/context');
  const periodOf = ([start]: readonly string[]) => reporting.periods.find((one: Answer) => one.start === start).id;
  const path = `/compliance/uk-accounts/packages/${periodOf(year)}`;
  const { revision: expected_revision } = await owner.get(path);
  // The schedule tells the same story in pence: it opens with the 6000 that the year before closed
  // on, moves by -6000 and ends at zero. The opening is not zero, although the entry was wrong
  // from the start.
  const roll = { account_ids: [idOf('3900')], opening_minor: '6000', movement_minor: '-6000', closing_minor: '0' };
  const data = {
    period_id: periodOf(year),
    comparative_period_id: periodOf(YEAR),
    foundation_revision,
    ...NOTHING_SAID,
    mappings: [],
    schedules: {
      fixed_assets: [],
      reserves: [{ name: 'Capital', ...roll, source_lines: [], ...proof }],
      dividends: [],
      balances: [],
    },
  };
  const { payload } = await owner.post(path, { id: randomUUID(), expected_revision, data });
  expect(payload.figures.comparative.equity_changes.closing_minor).toBe('6000');
  expect(payload.figures.current.equity_changes).toMatchObject({ opening_minor: '6000', closing_minor: '0' });
  // The draft has no mappings and no answers, so other blockers are to be expected. What counts is
  // that the opening raises none.
  expect(payload.blockers.filter((code: string) => code.startsWith('opening'))).toEqual([]);
  await server.close();
});

test('who moves here at the turn of a year finishes the accounts with the figures of the year before', async () => {
  const server = await startTestServer();
  const { owner, post } = await startCompany(server, [YEAR_BEFORE, YEAR]);
  const accounts = await owner.get('/accounts');
  const idOf = (wanted: string) => accounts.find(({ code }: Answer) => code === wanted).id;
  const open = (entry_date: string, amount: string) =>
    owner.post('/opening-balances', {
      entry_date,
      lines: [
        { account_id: idOf('1010'), debit: amount },
        { account_id: idOf('3900'), credit: amount },
      ],
    });
  // 7,800 in the bank: shares of 1,000, and 6,800 earned in the year before. Some of it is found only after the first days of trade.
  await open('2025-04-01', '1800');
  await post('2025-04-02', '1010', '4000', '500');
  await open('2025-04-05', '6000');
  const { foundation_revision, reporting } = await owner.get('/compliance/uk-accounts/context');
  // Leaves out periods kept for purposes other than accounts. Dates written as year, month and day
  // sort as text in the order of time, so the earlier year comes first.
  const [before, year] = [...reporting.periods]
    .filter(({ kind }: Answer) => !kind || kind === 'accounts')
    .sort((one: Answer, other: Answer) => (one.start < other.start ? -1 : 1))
    .map(({ id }: Answer) => id);
  const path = `/compliance/uk-accounts/packages/${year}`;
  // Saves the same draft again over the books as they stand at that moment, so the three calls
  // differ by the postings between them. The blockers are narrowed to those about balances brought
  // in and the comparative year.
  const save = async () => {
    const { revision: expected_revision } = await owner.get(path);
    const caption = (code: string, name: string) => ({ account_id: idOf(code), caption: name, ...proof });
    const data = {
      period_id: year,
      comparative_period_id: before,
      foundation_revision,
      ...NOTHING_SAID,
      mappings: [
        caption('3900', 'called_up_share_capital'),
        caption('1010', 'cash_at_bank_and_in_hand'),
        caption('4000', 'turnover'),
        caption('6000', 'administrative_expenses'),
      ],
      schedules: { fixed_assets: [], reserves: [], dividends: [], balances: [] },
      presentation: {
        format: 'prescribed',
        company_type: 'limited_by_shares',
        liability_terms: [],
        asset_terms: [],
        ...proof,
      },
    };
    const { payload } = await owner.post(path, { id: randomUUID(), expected_revision, data });
    const found = payload.blockers.map((code: string) => code.replaceAll('_', ' '));
    return { payload, blockers: found.filter((code: string) => /brought|comparative/.test(code)) };
  };
  expect((await save()).blockers).toEqual([
    'income and costs of the earlier year are missing: enter them in one journal of 2025-03-31 against the equity that was brought in',
  ]);
  // One small cost doesn't make it complete.
  await post('2025-03-20', '6000', '1010', '1');
  expect((await save()).blockers).toEqual([
    'entries from before the balances of 2025-04-01 change equity by GBP -1.00: enter them against the equity that was brought in',
  ]);
  // Takes the small cost back with the opposite posting, so that the journal below is alone in
  // making up the earlier year.
  await post('2025-03-20', '1010', '6000', '1');
  // Income of 20,000 less costs of 13,200 is the 6,800 earned, and the same 6,800 comes off
  // account 3900. Equity does not change, but its 7,800 is now told apart as 1,000 of shares and
  // 6,800 of profit.
  await owner.post('/journal', {
    date: '2025-03-31',
    lines: [
      { account_id: idOf('6000'), debit: '13200' },
      { account_id: idOf('3900'), debit: '6800' },
      { account_id: idOf('4000'), credit: '20000' },
    ],
  });
  const { payload, blockers } = await save();
  expect(blockers).toEqual([]);
  // The balances were brought in during April, yet they count as the close of the year before:
  // assets are 7800.00, and equity goes from 100000 to 780000 by the profit of 6,800.
  expect(payload.figures.comparative).toMatchObject({
    profit_and_loss: { net_profit: '6800.00' },
    balance_sheet: { total_assets: '7800.00', total_equity: '7800.00' },
    equity_changes: { opening_minor: '100000', closing_minor: '780000' },
  });
  // The year opens where the one before closed, and the 500 taken on 2025-04-02 is its whole
  // profit: 780000 + 50000 = 830000. The balances entered on 2025-04-05 are not mistaken for a
  // movement of this year.
  expect(payload.figures.current.equity_changes).toMatchObject({ opening_minor: '780000', closing_minor: '830000' });
  const { lines: told } = payload.presentation.members.statements['balance sheet'];
  expect(told.find(({ concept }: Answer) => concept === 'Capital and reserves')).toMatchObject({
    current_minor: '830000',
    comparative_minor: '780000',
  });
  await server.close();
});
