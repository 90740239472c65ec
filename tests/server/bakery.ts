/*
 * Sets up a small British company with two years of books on a test server and offers what is
 * needed to prepare its annual accounts. Opening it creates accounts, posts the listed events as
 * journals and declares the company with its periods. The functions handed out share two maps,
 * from account code to id and from an event's words to its journal, which posting further events
 * extends. The complete draft is built from these maps and from what the server asks for at that
 * moment. Drafts and later steps go through one function that checks the answer and repeats the
 * request.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import type { AccountsDraft, JournalSources, MaturityRow, SourceLine } from '../../public/shared/uk/accounts-data.ts';
import type { Answer, Client, TestServer } from './harness.ts';

/** Who reviewed its year. */
export const proof = { reviewer: 'A. Baker', source_reference: 'Year-end file 2026', evidence_sha256: 'ab'.repeat(32) };

/**
 * What a test holds after opening. The functions work on the same server and the same two maps, so
 * a journal posted through post can be found by journalOf right away.
 */
export interface Bakery {
  readonly server: TestServer;
  readonly owner: Client;
  /** The declared periods. */
  readonly year: string;
  /**
   * Both period ids are made up here and sent to the server, so they are known before the company
   * is declared.
   */
  readonly yearBefore: string;
  /** The address of the year's package. */
  readonly path: string;
  /**
   * A code that the business lacks gives the text undefined instead of an error, so a misspelt
   * code shows up only when the server is asked about it.
   */
  idOf(accountCode: string): string;
  /** The journal of an event, by its words. */
  journalOf(what: string): string | undefined;
  /**
   * The amount is in pounds, as text, unlike the draft, whose amounts are in pence. The result is
   * the journal's id. Using the words of an earlier event again makes them point to the new
   * journal.
   */
  post(day: string, what: string, debit: string, credit: string, amount: string): Promise<string>;
  /**
   * Can be called again to change the reporting terms: the company itself is then left alone. What
   * is passed replaces whole entries, so new periods have to be given as a full list.
   */
  declareCompany(reporting?: object): Promise<void>;
  /** The evidence as its editor sends it, complete. */
  completeDraft(): Promise<AccountsDraft>;
  /** How a balance falls due, this year and the year before. */
  maturity(code: string, now: [string, string], then: [string, string]): MaturityRow;
  /** Saves a draft as the page does, whose own code judges the answer. */
  save(data: AccountsDraft): Promise<Answer>;
  /** Takes a step of the package in the same way. */
  write(suffix: string, data: object): Promise<Answer>;
}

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

/**
 * Accounts that the events need in addition to those a new business starts with. They have to
 * exist before the ids are read, or postings to them would carry no account.
 */
const OWN_ACCOUNTS = [
  ['2300', 'Bank Loan', 'Liability'],
  ['2400', 'Corporation Tax Payable', 'Liability'],
  ['2410', 'Deferred Tax', 'Liability'],
  ['6360', 'Loan Interest', 'Expense'],
  ['6950', 'Tax on Profit', 'Expense'],
];

/**
 * Maps each account that the events touch to its line in the accounts, and must grow with them.
 * Cost and depreciation share a caption, which therefore shows the net value: 8,400 less 2,640 is
 * 5,760. The draft also takes its list of mappings from here.
 */
const CAPTIONS: Readonly<Record<string, string>> = {
  '1010': 'cash_at_bank_and_in_hand',
  '1100': 'debtors',
  '1500': 'tangible_assets',
  '1590': 'tangible_assets',
  ...{
    '2200': 'accruals_and_deferred_income',
    '2300': 'borrowings',
    '2400': 'corporation_tax',
    '2410': 'deferred_tax',
  },
  '3000': 'called_up_share_capital',
  '3100': 'profit_and_loss_account',
  '4000': 'turnover',
  '5000': 'cost_of_sales',
  '6000': 'administrative_expenses',
  '6200': 'administrative_expenses',
  '6360': 'interest_payable',
  '6400': 'depreciation',
  '6950': 'tax_on_profit',
};

const PATH = '/compliance/uk-accounts';

/** Opens it on a new server, with its events posted and its company declared. */
export async function openBakery(server: TestServer): Promise<Bakery> {
  // Its second year has to be over.
  if (server.now() < new Date('2026-05-01')) server.pass({ days: 60 });
  // Country, currency and time zone fit the company that is declared further down, whose amounts
  // are in pounds.
  const owner = await server.signUp({ country_code: 'GB', currency: 'GBP', timezone: 'Europe/London' });
  for (const [code, name, type] of OWN_ACCOUNTS) await owner.post('/accounts', { code, name, type });
  const accounts = new Map<string, string>();
  // Read after the additional accounts were made, so the map holds those along with the ones the
  // business began with.
  for (const { id, code } of await owner.get('/accounts')) accounts.set(code, id);
  // The customer behind the one sale on credit; postings to account 1100 name it as their party.
  const customer = (await owner.post('/customers', { name: 'Harbour Hotel' })).id;
  const journals = new Map<string, string>();
  const [year, yearBefore] = [randomUUID(), randomUUID()];
  const path = `${PATH}/packages/${year}`;
  // post and declareCompany are hoisted, but the constants they use are not, so these calls have
  // to stay below the maps, the customer and the period ids. For the same reason neither function
  // may use idOf or maturity, which are set further down.
  for (const event of EVENTS) await post(...event);
  await declareCompany();

  async function post(date: string, memo: string, debit: string, credit: string, amount: string): Promise<string> {
    // Spreading false adds nothing, so a party is named on account 1100 alone. The hotel event
    // thus becomes a debit of 1500 on 1100 with the customer, and a credit of 1500 on 4000 without
    // one.
    const line = (code: string) => ({ account_id: accounts.get(code), ...(code === '1100' && { party_id: customer }) });
    const lines = [
      { ...line(debit), debit: amount },
      { ...line(credit), credit: amount },
    ];
    const { id } = await owner.post('/journal', { date, memo, lines });
    // Events are found again by their words, so those in the list all differ: the two years have
    // first depreciation and depreciation, rent and more rent.
    journals.set(memo, id);
    return id;
  }

  async function declareCompany(reporting: object = {}): Promise<void> {
    // Self-declared, so there is neither a reviewer nor a digest of evidence to name.
    const source = {
      source_type: 'company_document',
      source_reference: 'Certificate',
      source_effective_date: null,
      verification_state: 'self_declared',
      evidence_sha256: null,
      reviewer: null,
    };
    const save = async (section: string, data: object) => {
      // The revision is read afresh for each section, because saving the company raises it and the
      // reporting terms would otherwise be sent with an outdated one.
      const { revision } = await owner.get('/compliance/uk-company');
      const id = randomUUID();
      const terms = {
        id,
        expected_revision: revision,
        effective_from: '2024-04-01',
        reason: 'Declared',
        section,
        data,
      };
      // Revision 0 means that nothing is declared yet: that first save is a POST which also
      // enables the feature, and later ones are PUTs. On a new business the company goes by POST
      // and the reporting terms by PUT.
      const body = { ...terms, ...(revision === 0 && { enable: true }) };
      await owner[revision === 0 ? 'post' : 'put']('/compliance/uk-company', body, { 'idempotency-key': id });
    };
    const { configured } = await owner.get('/compliance/uk-company');
    // The company is declared once. A second call skips this and goes straight to the reporting
    // terms.
    if (!configured) {
      await save('company', {
        entity_kind: 'private_limited_company',
        legal_name: 'Harbour Lane Bakery Limited',
        trading_name: null,
        company_number: '01234567',
        incorporation_date: '2024-04-01',
        jurisdiction: 'england_wales',
        registered_office: {
          line1: '1 Harbour Lane',
          line2: null,
          city: 'Hull',
          postcode: 'HU1 1AA',
          country_code: 'GB',
        },
        sic_codes: [],
        operation_status: 'active',
        source,
      });
    }
    const period = (id: string, start: string, end: string) => ({ id, kind: 'accounts', label: end, start, end });
    // The given terms are spread last and win over the defaults at the top level. Passing
    // eligibility, for instance, replaces the whole object, reviewer and evidence included, and
    // doesn't merge into it.
    await save('reporting', {
      framework: 'FRS_102_1A',
      framework_version: null,
      framework_source_uri: null,
      accounting_reference_date: '03-31',
      periods: [period(year, '2025-04-01', '2026-03-31'), period(yearBefore, '2024-04-01', '2025-03-31')],
      current_period_id: year,
      comparative_period_id: yearBefore,
      preceding_financial_year_id: null,
      size_evidence: [],
      eligibility: { status: 'reviewed_eligible', reasons: 'Small', ...proof },
      uncertainties: {
        first_year: false,
        group_status: 'standalone',
        excluded_category: false,
        audit_exemption_uncertain: false,
        turnover_annualisation_review_required: false,
      },
      ...reporting,
    });
  }

  const idOf = (code: string) => String(accounts.get(code));

  /** The evidence as its editor sends it, complete. */
  async function completeDraft(): Promise<AccountsDraft> {
    // The draft follows the server's present state: its revision, the topics of its catalogue, the
    // gaps it sees in recognition and the ids of the journal lines. A draft made before a further
    // posting or declaration may therefore be out of date.
    const context = await owner.get(`${PATH}/context`);
    const { catalogue, recognition } = await owner.get(`${PATH}/catalogue?period_id=${year}&early_adoption=false`);
    const { entries }: JournalSources = await owner.get(`${PATH}/sources?period_id=${year}`);
    // Finds the lines of an event within the year's sources, each with debit less credit in pence.
    // For the year's depreciation that is 144000 on 6400 and -144000 on 1590. BigInt keeps the
    // sums exact. An event that isn't among the sources gives an empty list, not an error.
    const linesOf = (what: string) => {
      const entry = entries.find(({ id }) => id === journals.get(what));
      return (entry?.lines ?? []).map(({ id, account_id, debit_minor, credit_minor }) => ({
        journal_id: String(entry?.id),
        line_id: id,
        account_id,
        debit_minus_credit_minor: String(BigInt(debit_minor) - BigInt(credit_minor)),
      }));
    };
    // Narrows an event to its lines on one account and says which part of a schedule they prove.
    // The mixer on 1500 gives one line of 240000 as an addition; its other half, on the bank, is
    // left out, and so is the account's id.
    const line = (what: string, code: string, component: SourceLine['component']): SourceLine[] =>
      linesOf(what)
        .filter(({ account_id }) => account_id === idOf(code))
        .map(({ account_id: _, ...rest }) => ({ ...rest, component }));
    // Goes the way back from an account's id to its code and on to its caption. An account without
    // a caption gives an empty text.
    const captionOf = (id: string) => CAPTIONS[[...accounts].find(([, one]) => one === id)?.[0] ?? ''] ?? '';
    // States that a topic is dealt with by one journal, and lists what each of its lines does to
    // which caption. For electricity that is 30000 on administrative expenses and -30000 on
    // accruals.
    const adjusted = (measurement_kind: string, what: string) => ({
      status: 'adjusted' as const,
      measurement_kind,
      journal_ids: [String(journals.get(what))],
      effects: linesOf(what).map((one) => ({ ...one, caption: captionOf(one.account_id) })),
    });
    // Topics that need more than the standard answer. An entry is spread over a review of no
    // adjustment and so replaces its status. For deferred tax, the mixer's 240000 is claimed in
    // full and the opening pools are nil, so nothing is left for tax against a book value of
    // 5,760. At 190000 parts per million, which is 19%, that makes 1,094.40.
    const assessed: Readonly<Record<string, object>> = {
      fixed_assets: adjusted('depreciation', 'depreciation'),
      accruals_and_prepayments: adjusted('accrual', 'electricity'),
      deferred_tax: {
        ...adjusted('deferred_tax', 'deferred tax'),
        deferred_tax: {
          capital_allowances: {
            period: { start: '2025-04-01', end: '2026-03-31' },
            opening: { main_minor: '0', special_minor: '0' },
            claim_small_pools: false,
            disposals: [],
            additions: [
              { reference: 'Mixer', date: '2025-10-01', cost_minor: '240000', pool: 'main', claim: 'aia' },
            ].map((one) => ({ ...one, new_unused: true, car: false })),
          },
          losses_carried_forward_minor: '0',
          losses_recovery_probable: false,
          asset_recovery_probable: false,
          other_differences: [],
          rate_basis: 'small_profits',
          rate_ppm: '190000',
          rate_source_reference: 'Finance Act',
        },
      },
    };
    // Topics with something to tell. Being listed here makes a topic's fact true and its
    // disclosure populated; the others of the catalogue are answered as not applicable.
    const told: Readonly<Record<string, object>> = {
      accounting_policies: { narrative: 'Assets are written down over five years.', amounts: [] },
      average_employees: { average_employees: '2.5' },
      fixed_assets: { narrative: 'An oven and a mixer.', amounts: [] },
    };
    // Amounts are in pence, and each schedule has to run from opening to closing: cost 600000 +
    // 240000 = 840000, depreciation 120000 + 144000 = 264000, profits 680000 + 699820 = 1379820.
    // The source lines prove the movements, so a changed event needs changed figures here too.
    // Disclosures and reviews are made from the server's own lists, which leaves no topic
    // unanswered. The facts skip topics that have no predicate.
    return {
      period_id: year,
      comparative_period_id: yearBefore,
      foundation_revision: context.foundation_revision,
      framework: context.reporting.framework,
      early_adoption: false,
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
        topic,
        reason: 'Looked at in April',
        status: 'reviewed_no_adjustment',
        ...proof,
        ...assessed[topic],
      })),
      schedules: {
        fixed_assets: [
          {
            asset_class: 'Plant',
            cost_account_ids: [idOf('1500')],
            depreciation_account_ids: [idOf('1590')],
            opening_cost_minor: '600000',
            additions_minor: '240000',
            disposals_cost_minor: '0',
            other_cost_movements_minor: '0',
            closing_cost_minor: '840000',
            opening_depreciation_minor: '120000',
            depreciation_charge_minor: '144000',
            disposals_depreciation_minor: '0',
            other_depreciation_movements_minor: '0',
            closing_depreciation_minor: '264000',
            policy: { method: 'straight_line', useful_life_months: '60', residual_minor: '0' },
            source_lines: [
              ...line('mixer', '1500', 'additions'),
              ...line('depreciation', '1590', 'depreciation_charge'),
            ],
            ...proof,
          },
        ],
        reserves: [
          {
            name: 'Profits',
            account_ids: [idOf('3100')],
            // 8,998.20 earned and 2,000 paid out.
            opening_minor: '680000',
            movement_minor: '699820',
            closing_minor: '1379820',
            source_lines: line('dividend', '3100', 'movement'),
            ...proof,
          },
        ],
        dividends: [
          {
            reference: 'Interim',
            reserve_account_id: idOf('3100'),
            payable_account_id: null,
            cash_account_id: idOf('1010'),
            declared_minor: '200000',
            paid_minor: '200000',
            opening_payable_minor: '0',
            closing_payable_minor: '0',
            journal_ids: [String(journals.get('dividend'))],
            ...proof,
          },
        ],
        balances: [
          {
            topic: 'debtors',
            caption: 'debtors',
            account_ids: [idOf('1100')],
            opening_minor: '0',
            movement_minor: '150000',
            closing_minor: '150000',
            source_lines: line('hotel', '1100', 'movement'),
            ...proof,
          },
        ],
      },
      foreign_currency_reviews: [],
      presentation: {
        format: 'prescribed',
        company_type: 'limited_by_shares',
        ...proof,
        liability_terms: [maturity('2300', ['200000', '600000'], ['200000', '800000'])],
        asset_terms: [maturity('1100', ['150000', '0'], ['0', '0'])],
      },
      public_copy: { policy: 'omit_profit_and_loss', required_note_topics: ['average_employees'], ...proof },
      ...proof,
    };
  }

  // The two parts of each pair add up to the balance at that year's end, as positive pence even
  // for a debt. The loan is 200000 + 600000 = 800000 now, or 8,000.00, and was 200000 + 800000 =
  // 1000000 a year earlier.
  const maturity = (code: string, [within, after]: [string, string], [withinThen, afterThen]: [string, string]) => ({
    account_id: idOf(code),
    due_within_one_year_minor: within,
    due_after_one_year_minor: after,
    comparative_within_one_year_minor: withinThen,
    comparative_after_one_year_minor: afterThen,
    ...proof,
  });

  async function write(suffix: string, data: object): Promise<Answer> {
    // Read right before the write, so that the request names the revision it builds on and a test
    // can take several steps in a row.
    const { revision } = await owner.get(path);
    const body = { id: randomUUID(), expected_revision: revision, data };
    const answer = await owner.post(path + suffix, body);
    const { id: user } = await owner.get('/auth/me');
    // The page's own check gets the answer together with the request and the signed-in user, so an
    // answer that the page would not accept comes to light here.
    confirmResult(answer, { path: path + suffix, body }, () => user);
    // The same body, id included, goes out a second time and must bring the same answer, though
    // its expected revision dates from before the first write. Each step taken through here thus
    // also tests its own repetition.
    expect(await owner.post(path + suffix, body)).toEqual(answer);
    return answer;
  }

  return {
    server,
    owner,
    year,
    yearBefore,
    path,
    idOf,
    post,
    declareCompany,
    completeDraft,
    maturity,
    write,
    // Unlike idOf, this gives undefined for words that no event had.
    journalOf: (what) => journals.get(what),
    // An empty suffix means the address of the package itself, where the draft is kept; the steps
    // add theirs to it.
    save: (data) => write('', data),
  };
}
