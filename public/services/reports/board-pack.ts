/*
 * Turns two months of ledger reports and a cash flow into the statements, headline figures and
 * consistency flags of a board pack. `build` insists on balanced ledgers, then runs
 * `profitAndLoss` for both months, `balanceSheet` for the current one and `cash` for the flow.
 * Ledger rows are sorted by type and by the caller's `subtype` text, and all sums are exact
 * bigints in minor units. The functions keep no state, so each can also be called alone through
 * `boardPack`.
 */
import { isOtherIncome } from '../../../packages/accounting-core/chart.ts';
import type { FinancialReport, ReportRow } from '../../../packages/database/reads/ledger-report.ts';
import { magnitude, writeDecimal } from '../../../packages/shared/decimal.ts';
import type { Minor } from '../../shared/money.ts';
import { publish } from '../../shared/publish.ts';
import { cutPercent, exactMinor } from '../values/exact-minor.ts';

/**
 * The statements of a monthly board pack. Nothing is rounded, and nothing is adjusted to look as if it added up: the
 * flags say where it doesn't.
 */
export interface BoardPackStatements {
  build(input: BoardPackInput): BoardPack;
  profitAndLoss(report: FinancialReport, subtype: Subtype): ProfitAndLoss;
  balanceSheet(report: FinancialReport, subtype: Subtype): BalanceSheet;
  cash(flow: CashFlowReport | null | undefined): CashStatement;
  /** The change in per cent with one decimal; null where there was nothing before. */
  change(now: Minor, before: Minor): number | null;
  /** Minor units as plain decimal text. */
  decimal(minor: Minor, exponent: number): string;
}

/** The chart's sub-classification of an account code, such as "Bank & Cash"; empty text for none. */
export type Subtype = (code: string) => string;

export interface BoardPackInput {
  report: FinancialReport | null | undefined;
  /** The month before. */
  previous: FinancialReport | null | undefined;
  flow: CashFlowReport | null | undefined;
  subtype?: Subtype | undefined;
}

/**
 * These names are both the keys read from the flow and the order of the bands in the result.
 */
const BANDS = ['Operating', 'Investing', 'Financing'] as const;
type Band = (typeof BANDS)[number];

/**
 * A band may be absent, which `cash` counts as no movement. Outflows are given as positive amounts
 * and subtracted there.
 */
export interface CashFlowReport extends Partial<Record<Band, { inflowMinor: Minor; outflowMinor: Minor }>> {
  openingMinor: Minor;
  closingMinor: Minor;
}

export interface ProfitAndLoss {
  sales: bigint;
  cogs: bigint;
  gross: bigint;
  opex: bigint;
  /** Other income, which counts in the net result alone. */
  other: bigint;
  net: bigint;
  /** The largest first, without cost of sales. */
  expenses: { code: string; name: string; amount: bigint }[];
  /** The statement comes to the book's own totals. */
  agrees: boolean;
}

export interface BalanceSheet {
  cash: bigint;
  receivable: bigint;
  stock: bigint;
  otherAssets: bigint;
  payable: bigint;
  otherLiabilities: bigint;
  capital: bigint;
  /** Earned and not yet closed into equity. */
  profitToDate: bigint;
  totalAssets: bigint;
  totalLiabilities: bigint;
  equity: bigint;
  balanced: boolean;
}

export interface CashStatement {
  opening: bigint;
  inflow: bigint;
  outflow: bigint;
  closing: bigint;
  bands: { name: Band; inflow: bigint; outflow: bigint }[];
  agrees: boolean;
}

export interface BoardPack {
  pl: ProfitAndLoss;
  previous: ProfitAndLoss;
  bs: BalanceSheet;
  cash: CashStatement;
  summary: {
    sales: bigint;
    salesChange: number | null;
    net: bigint;
    netChange: number | null;
    /**
     * Taken from the cash flow, not from the balance sheet; `cashMatchesBalanceSheet` tells
     * whether the two are equal.
     */
    cash: bigint;
    cashMovement: bigint;
    owedToUs: bigint;
    weOwe: bigint;
  };
  /**
   * A false flag doesn't stop the build, so whoever shows the pack has to look at them. `plAgrees`
   * covers both months, the others only the current one.
   */
  checks: {
    plAgrees: boolean;
    balanceSheetBalances: boolean;
    cashAgrees: boolean;
    cashMatchesBalanceSheet: boolean;
  };
}

declare global {
  var ZarlenBoardPack: BoardPackStatements | undefined;
}

export const boardPack: BoardPackStatements = { build, profitAndLoss, balanceSheet, cash, change, decimal };

export const installBoardPack = () => publish('ZarlenBoardPack', boardPack);

function build({ report, previous, flow, subtype = () => '' }: BoardPackInput): BoardPack {
  // A missing report fails here as well, so the statements below can rely on having both months.
  if (!report?.balanced) throw new Error('The ledger for this month is not balanced');
  if (!previous?.balanced) throw new Error('The ledger for the month before is not balanced');
  const pl = profitAndLoss(report, subtype);
  const before = profitAndLoss(previous, subtype);
  const bs = balanceSheet(report, subtype);
  const money = cash(flow);
  return {
    pl,
    previous: before,
    bs,
    cash: money,
    summary: {
      sales: pl.sales,
      salesChange: change(pl.sales, before.sales),
      net: pl.net,
      netChange: change(pl.net, before.net),
      cash: money.closing,
      cashMovement: money.closing - money.opening,
      owedToUs: bs.receivable,
      weOwe: bs.payable,
    },
    checks: {
      plAgrees: pl.agrees && before.agrees,
      balanceSheetBalances: bs.balanced,
      cashAgrees: money.agrees,
      cashMatchesBalanceSheet: money.closing === bs.cash,
    },
  };
}

/**
 * Works from the net debit of the period, in which income is negative. Sales of -50000, cost of
 * sales 30000, other expenses 12000 and other income of -1000 give gross 20000 and net 20000 -
 * 12000 + 1000 = 9000.
 */
function profitAndLoss(report: FinancialReport, subtype: Subtype): ProfitAndLoss {
  let sales = 0n;
  let cogs = 0n;
  let opex = 0n;
  let other = 0n;
  const expenses: ProfitAndLoss['expenses'] = [];
  for (const row of report.rows ?? []) {
    const amount = exactMinor(row.periodNetDebitMinor);
    const kind = kindOf(row);
    if (kind === 'income') {
      if (isOtherIncome({ code: row.code, group: subtype(row.code) })) other -= amount;
      else sales -= amount;
    }
    if (kind !== 'expense') continue;
    if (subtype(row.code) === 'Cost of Sales') {
      cogs += amount;
      // Leaves before the expense list, so the amounts in `expenses` add up to `opex` without cost
      // of sales.
      continue;
    }
    opex += amount;
    if (amount !== 0n) expenses.push({ code: row.code, name: row.name, amount });
  }
  // Compares instead of subtracting, because a sort needs a number and the amounts are bigints.
  // Equal amounts keep the order of the rows.
  expenses.sort((one, other) => Number(other.amount > one.amount) - Number(other.amount < one.amount));

  const gross = sales - cogs;
  const net = gross - opex + other;
  const [revenue, spent, earned] = [report.revenueMinor, report.expensesMinor, report.netMinor].map(exactMinor);
  // Sales are compared without other income, the net result with it.
  const agrees = sales === revenue && cogs + opex === spent && net === earned;
  return { sales, cogs, gross, opex, other, net, expenses, agrees };
}

type BalanceLine = Exclude<keyof BalanceSheet, 'totalAssets' | 'totalLiabilities' | 'equity' | 'balanced'>;

/**
 * The keys have to match the `subtype` text exactly; an asset with another text lands in
 * `otherAssets`.
 */
const ASSET_LINES: Readonly<Record<string, BalanceLine>> = {
  'Bank & Cash': 'cash',
  'Accounts Receivable': 'receivable',
  Inventory: 'stock',
};

/**
 * Uses the full debits and credits of each row, not those of the period. Debits of 900 in assets
 * and 300 in expenses against credits of 300 in liabilities, 400 in equity and 500 in income give
 * a profit of 200, and 900 = 300 + (400 + 200).
 */
function balanceSheet(report: FinancialReport, subtype: Subtype): BalanceSheet {
  const lines: Record<BalanceLine, bigint> = {
    cash: 0n,
    receivable: 0n,
    stock: 0n,
    otherAssets: 0n,
    payable: 0n,
    otherLiabilities: 0n,
    capital: 0n,
    profitToDate: 0n,
  };
  for (const row of report.rows ?? []) {
    const debit = exactMinor(row.debitMinor) - exactMinor(row.creditMinor);
    const kind = kindOf(row);
    if (kind === 'asset') lines[ASSET_LINES[subtype(row.code)] ?? 'otherAssets'] += debit;
    if (kind === 'liability') {
      lines[subtype(row.code) === 'Accounts Payable' ? 'payable' : 'otherLiabilities'] -= debit;
    }
    if (kind === 'equity') lines.capital -= debit;
    // Income and expenses share one line: a credit raises it and a debit lowers it, which leaves
    // the profit.
    if (kind === 'income' || kind === 'expense') lines.profitToDate -= debit;
  }
  const totalAssets = lines.cash + lines.receivable + lines.stock + lines.otherAssets;
  const totalLiabilities = lines.payable + lines.otherLiabilities;
  const equity = lines.capital + lines.profitToDate;
  return { ...lines, totalAssets, totalLiabilities, equity, balanced: totalAssets === totalLiabilities + equity };
}

function cash(flow: CashFlowReport | null | undefined): CashStatement {
  const bands = BANDS.map((name) => {
    const { inflowMinor, outflowMinor } = flow?.[name] ?? { inflowMinor: 0n, outflowMinor: 0n };
    return { name, inflow: exactMinor(inflowMinor), outflow: exactMinor(outflowMinor) };
  });
  const inflow = bands.reduce((total, band) => total + band.inflow, 0n);
  const outflow = bands.reduce((total, band) => total + band.outflow, 0n);
  const opening = exactMinor(flow?.openingMinor);
  const closing = exactMinor(flow?.closingMinor);
  // Opening 1000, inflow 500 and outflow 200 agree only with a closing balance of 1300.
  return { opening, inflow, outflow, closing, bands, agrees: opening + inflow - outflow === closing };
}

function change(now: Minor, before: Minor): number | null {
  const base = exactMinor(before);
  const moved = exactMinor(now) - base;
  // The base is divided by without its sign, so the result keeps the direction of the move: from
  // -200 to -100 is +100 against 200, a rise.
  return base === 0n ? null : cutPercent(moved, magnitude(base), 1);
}

function decimal(minor: Minor, exponent: number): string {
  // An exponent that is negative or not a number counts as 0.
  return writeDecimal(exactMinor(minor), Math.max(0, Number(exponent) || 0));
}

/**
 * Treats "revenue" and "income" as one kind, whatever their case. An unfamiliar type passes
 * through and is counted in no statement, so a balance on it shows up as `balanced: false`.
 */
function kindOf({ type }: ReportRow): string {
  const kind = type.toLowerCase();
  return kind === 'revenue' ? 'income' : kind;
}
