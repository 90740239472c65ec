/*
 * Turns the amounts sorted under captions into the lines of a balance sheet and a profit and loss
 * account, for a period and its comparative. Tables of lines say which captions a figure adds up
 * and, for some, whether just the part due within or after a year counts. statementsOf picks the
 * tables by format and framework, drops the lines about shares where they don't apply, and has
 * sumOf work out each figure. A line is summed afresh from the amounts, never from other lines, so
 * dropping one changes no total.
 */
import type { Presentation } from '../../../public/shared/uk/accounts-data.ts';
import { CAPTIONS, type Caption } from './accounts-captions.ts';
import type { Framework } from './accounts-catalogue.ts';

/** What stands under a caption at the end of a period, or came of it, above zero on the side on which its type grows. */
export interface CaptionAmount {
  readonly caption: Caption;
  readonly amount: bigint;
  /** How much of it falls due after more than a year. Null where nobody has reviewed that. */
  readonly later: bigint | null;
}

/** The amounts of a period. Those of a type with an unmapped account are unknown: it could belong to any of its captions. */
export interface CaptionAmounts {
  readonly amounts: readonly CaptionAmount[];
  /**
   * Types as CAPTIONS gives them, such as Liability or Expense, not captions: one entry here
   * blanks every line that uses a caption of that type.
   */
  readonly unknownTypes: ReadonlySet<string>;
}

/**
 * 'within' is worked out as the amount less its later part. A part without a term takes the whole
 * amount and needs no review of the split.
 */
type Term = 'within' | 'later';
type Part = readonly [captions: readonly Caption[], term?: Term];

/** A line in the order of its format. What reduces the total under it stands below zero, so each total is a plain sum. */
interface Line {
  readonly concept: string;
  /**
   * The captions of one part share its term. A caption named in two parts is added twice, unless
   * the parts split it by term, as Net assets does with creditors.
   */
  readonly parts: readonly Part[];
  /** Set for a line that only a company with shares has. */
  readonly shares?: true;
}

const FIXED: readonly Caption[] = ['intangible_assets', 'tangible_assets', 'fixed_asset_investments'];
const DEBTORS: readonly Caption[] = ['debtors', 'other_assets', 'current_tax_asset', 'deferred_tax_asset'];
const CASH: readonly Caption[] = ['cash_at_bank_and_in_hand'];
/**
 * Holds debtors whole, also what falls due after a year. Prepayments are not in it, so a total
 * that needs them has to add PREPAID itself.
 */
const CURRENT: readonly Caption[] = ['stocks', ...DEBTORS, ...CASH];
const UNPAID: readonly Caption[] = ['called_up_share_capital_not_paid'];
const PREPAID: readonly Caption[] = ['prepayments_and_accrued_income'];
const CREDITORS: readonly Caption[] = ['trade_creditors', 'borrowings', 'corporation_tax', 'other_liabilities'];
/**
 * The creditors without borrowings and corporation tax, which the adapted balance sheet shows on
 * lines of their own.
 */
const PAYABLES: readonly Caption[] = ['trade_creditors', 'other_liabilities'];
const PROVISIONS: readonly Caption[] = ['deferred_tax', 'provisions'];
const ACCRUALS: readonly Caption[] = ['accruals_and_deferred_income'];
const SHARES: readonly Caption[] = ['called_up_share_capital', 'share_premium'];
const RESERVES: readonly Caption[] = ['revaluation_reserve', 'other_reserves', 'profit_and_loss_account'];

/**
 * With current assets of 500, prepayments of 20 and creditors of 300, of which 100 fall due later,
 * this comes to 500 + 20 - 200 = 320. The minus comes from sumOf, not from the table.
 */
const NET_CURRENT: readonly Part[] = [[CURRENT], [PREPAID], [CREDITORS, 'within']];
const LESS_CURRENT: readonly Part[] = [[UNPAID], [FIXED], ...NET_CURRENT];

/**
 * Lets the tables give a plain list of captions where no term is needed and wraps it as a part:
 * line('Stocks', ['stocks']) gets the parts [[['stocks']]].
 */
const line = (concept: string, ...parts: readonly (Part | readonly Caption[])[]): Line => ({
  concept,
  parts: parts.map((part) => (isPart(part) ? part : [part])),
});
/**
 * The first element tells the two apart: it is a list in a part, but a single caption in a plain
 * list. This has to stand above the first call of line, which runs while the module loads, because
 * a const can't be read before its declaration has run.
 */
const isPart = (part: Part | readonly Caption[]): part is Part => Array.isArray(part[0]);

/**
 * Both frameworks share these lines. Net assets takes creditors in both terms, which add back to
 * the whole amount; still, a split that nobody reviewed leaves it null, like the lines above it
 * that use a term.
 */
const CREDITORS_ON = [
  line('Creditors: amounts falling due within one year', [CREDITORS, 'within']),
  line('Net current assets (liabilities)', ...NET_CURRENT),
  line('Total assets less current liabilities', ...LESS_CURRENT),
  line('Creditors: amounts falling due after more than one year', [CREDITORS, 'later']),
  line('Provisions for liabilities', PROVISIONS),
  line('Accruals and deferred income', ACCRUALS),
  line('Net assets', ...LESS_CURRENT, [CREDITORS, 'later'], PROVISIONS, ACCRUALS),
];
/**
 * Only the line depends on shares. LESS_CURRENT counts the caption for every company, so leaving
 * the line out doesn't move the totals.
 */
const UNPAID_CAPITAL: Line = { ...line('Called up share capital not paid', UNPAID), shares: true };

/**
 * Under Section 1A the detail lines add up to the subtotal after them, so a caption added to
 * FIXED, CURRENT, SHARES or RESERVES needs a detail line too. The line "Of these debtors" repeats
 * a part of the one before it and must not be added again.
 */
const BALANCE_SHEET: Readonly<Record<Framework, readonly Line[]>> = {
  FRS_105: [
    UNPAID_CAPITAL,
    line('Fixed assets', FIXED),
    line('Current assets', CURRENT),
    line('Prepayments and accrued income', PREPAID),
    ...CREDITORS_ON,
    line('Capital and reserves', SHARES, RESERVES),
  ],
  FRS_102_1A: [
    UNPAID_CAPITAL,
    line('Intangible assets', ['intangible_assets']),
    line('Tangible assets', ['tangible_assets']),
    line('Investments', ['fixed_asset_investments']),
    line('Fixed assets', FIXED),
    line('Stocks', ['stocks']),
    line('Debtors', DEBTORS),
    line('Of these debtors, amounts falling due after more than one year', [DEBTORS, 'later']),
    line('Cash at bank and in hand', CASH),
    line('Current assets', CURRENT),
    line('Prepayments and accrued income', PREPAID),
    ...CREDITORS_ON,
    { ...line('Called up share capital', ['called_up_share_capital']), shares: true },
    { ...line('Share premium account', ['share_premium']), shares: true },
    line('Revaluation reserve', ['revaluation_reserve']),
    line('Other reserves', ['other_reserves']),
    line('Profit and loss account', ['profit_and_loss_account']),
    line('Capital and reserves', SHARES, RESERVES),
  ],
};

/**
 * Section 1A and the adapted format show staff costs and depreciation within administrative
 * expenses. FRS 105 gives each a line of its own and takes only administrative_expenses into its
 * other charges.
 */
const ADMINISTRATIVE: readonly Caption[] = ['administrative_expenses', 'staff_costs', 'depreciation'];
const OPERATING: readonly Caption[] = [
  ...(['turnover', 'cost_of_sales', 'distribution_costs', 'other_operating_income'] as const),
  ...ADMINISTRATIVE,
];
const BEFORE_TAX: readonly Caption[] = [...OPERATING, 'interest_receivable', 'interest_payable'];

/**
 * In FRS 105 the lines above the last one name each caption of BEFORE_TAX once, and the tax, so
 * they add up to the profit or loss. A new caption has to go both into the lists above and onto a
 * line in each format.
 */
const PROFIT_AND_LOSS: Readonly<Record<Framework, readonly Line[]>> = {
  FRS_105: [
    line('Turnover', ['turnover']),
    line('Other income', ['other_operating_income', 'interest_receivable']),
    line('Cost of raw materials and consumables', ['cost_of_sales']),
    line('Staff costs', ['staff_costs']),
    line('Depreciation and other amounts written off assets', ['depreciation']),
    line('Other charges', ['distribution_costs', 'administrative_expenses', 'interest_payable']),
    line('Tax', ['tax_on_profit']),
    line('Profit or loss', BEFORE_TAX, ['tax_on_profit']),
  ],
  FRS_102_1A: [
    line('Turnover', ['turnover']),
    line('Cost of sales', ['cost_of_sales']),
    line('Gross profit or loss', ['turnover', 'cost_of_sales']),
    line('Distribution costs', ['distribution_costs']),
    line('Administrative expenses', ADMINISTRATIVE),
    line('Other operating income', ['other_operating_income']),
    line('Operating profit or loss', OPERATING),
    line('Interest receivable and similar income', ['interest_receivable']),
    line('Interest payable and similar expenses', ['interest_payable']),
    line('Profit or loss before taxation', BEFORE_TAX),
    line('Tax on profit or loss', ['tax_on_profit']),
    line('Profit or loss for the financial year', BEFORE_TAX, ['tax_on_profit']),
  ],
};

/** Statements that go by what falls due when, as international ones do. Only Section 1A leaves the choice. */
const ADAPTED = {
  'balance sheet': [
    line('Property, plant and equipment', ['tangible_assets']),
    line('Intangible assets', ['intangible_assets']),
    line('Financial assets', ['fixed_asset_investments']),
    line('Trade and other receivables due after one year', [DEBTORS, 'later']),
    line('Non-current assets', FIXED, [DEBTORS, 'later']),
    line('Inventories', ['stocks']),
    line('Trade and other receivables', [DEBTORS, 'within'], PREPAID, UNPAID),
    line('Cash and cash equivalents', CASH),
    line('Current assets', ['stocks'], [DEBTORS, 'within'], PREPAID, UNPAID, CASH),
    line('Total assets', FIXED, CURRENT, PREPAID, UNPAID),
    line('Trade and other payables', [PAYABLES, 'within'], ACCRUALS),
    line('Borrowings', [['borrowings'], 'within']),
    line('Current tax', [['corporation_tax'], 'within']),
    line('Current liabilities', [CREDITORS, 'within'], ACCRUALS),
    line('Trade and other payables due after one year', [PAYABLES, 'later']),
    line('Borrowings due after one year', [['borrowings'], 'later']),
    line('Deferred tax', ['deferred_tax']),
    line('Provisions', ['provisions']),
    line('Non-current liabilities', [CREDITORS, 'later'], PROVISIONS),
    line('Net assets', FIXED, CURRENT, PREPAID, UNPAID, CREDITORS, PROVISIONS, ACCRUALS),
    { ...line('Share capital', ['called_up_share_capital']), shares: true },
    { ...line('Share premium', ['share_premium']), shares: true },
    line('Other reserves', ['revaluation_reserve', 'other_reserves']),
    line('Retained earnings', ['profit_and_loss_account']),
    line('Total equity', SHARES, RESERVES),
  ],
  'profit and loss account': [
    line('Revenue', ['turnover']),
    line('Cost of sales', ['cost_of_sales']),
    line('Gross profit or loss', ['turnover', 'cost_of_sales']),
    line('Other income', ['other_operating_income', 'interest_receivable']),
    line('Distribution costs', ['distribution_costs']),
    line('Administrative expenses', ADMINISTRATIVE),
    line('Finance costs', ['interest_payable']),
    line('Profit or loss before tax', BEFORE_TAX),
    line('Tax expense', ['tax_on_profit']),
    line('Profit or loss', BEFORE_TAX, ['tax_on_profit']),
  ],
} as const satisfies Record<string, readonly Line[]>;

/**
 * Amounts are minor units as text, since JSON can't carry a bigint. Costs and liabilities normally
 * come out below zero. Null means not known, while "0" is a known nothing.
 */
export interface StatementLine {
  readonly concept: string;
  readonly current_minor: string | null;
  readonly comparative_minor: string | null;
}

/** The statements in the order of their format. A figure that isn't known in full stays null, with every total it belongs to. */
export function statementsOf(
  framework: Framework,
  { format, company_type }: Pick<Presentation, 'format' | 'company_type'>,
  current: CaptionAmounts,
  comparative: CaptionAmounts | undefined,
) {
  // Lines about shares go by company_type alone: another kind of company doesn't get them even if
  // its books hold an amount under those captions.
  const told = (lines: readonly Line[]) => ({
    lines: lines
      .filter(({ shares }) => !shares || company_type === 'limited_by_shares')
      .map(({ concept, parts }): StatementLine => {
        // Null comes about in two ways: there are no books, as without a comparative period, or
        // sumOf can't know the figure. A known nothing is the text "0", which ?? lets through.
        const amount = (books: CaptionAmounts | undefined) => (books && textOf(sumOf(books, parts))) ?? null;
        return { concept, current_minor: amount(current), comparative_minor: amount(comparative) };
      }),
  });
  // The adapted tables take no account of the framework, so a caller has to make sure beforehand
  // that the framework allows them.
  const isAdapted = format === 'adapted';
  return {
    'balance sheet': told(isAdapted ? ADAPTED['balance sheet'] : BALANCE_SHEET[framework]),
    'profit and loss account': told(isAdapted ? ADAPTED['profit and loss account'] : PROFIT_AND_LOSS[framework]),
  };
}

const textOf = (amount: bigint | null) => (amount === null ? null : String(amount));

/**
 * Captions without an amount count as nothing, so a line made up of them is 0 and not null. A
 * single unknown part makes the whole line null, because a sum without it would look like a
 * complete figure.
 */
function sumOf({ amounts, unknownTypes }: CaptionAmounts, parts: readonly Part[]): bigint | null {
  let total = 0n;
  for (const [captions, term] of parts) {
    // Asked before any amount is looked at, so it holds even if no caption of the part has an
    // amount. With Expense unknown, the profit or loss is null, while a line of income alone keeps
    // its figure.
    if (captions.some((caption) => unknownTypes.has(CAPTIONS[caption]))) return null;
    for (const { caption, amount, later } of amounts) {
      if (!captions.includes(caption)) continue;
      // Only an amount that is present needs its split: a caption with no entry doesn't blank the
      // line, but an entry without a review does, even one of 0.
      if (term && later === null) return null;
      // For an amount of 900 with 200 of it later, 'later' gives 200, 'within' gives 700 and no
      // term gives 900.
      const due = term === 'later' ? (later ?? 0n) : term === 'within' ? amount - (later ?? 0n) : amount;
      // Under a Liability caption, 700 goes in as -700. Equity keeps its sign, so capital and
      // reserves can be compared with net assets directly.
      total += isTakenOff(caption) ? -due : due;
    }
  }
  return total;
}

const isTakenOff = (caption: Caption) => CAPTIONS[caption] === 'Liability' || CAPTIONS[caption] === 'Expense';
