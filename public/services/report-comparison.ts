/*
 * Sets a profit and loss answer beside the one for an earlier range and gives both amounts, the
 * change and the percentage for each metric. comparisonRange tells which earlier days belong to a
 * range; profitLossComparison derives them again from the current answer and accepts the previous
 * answer only if it covers exactly those days. Differences are taken in bigint minor units, and
 * the text for display is made from them afterwards. A mismatch throws, so there is no partly
 * filled comparison apart from unknown discounts.
 */
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { divRound, magnitude, writeDecimal } from '../../packages/shared/decimal.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { pageMoney } from '../shared/money.ts';
import { amountMinor, financialDate, summaryCurrency } from './financial-summary.ts';

/**
 * Both ends belong to the range, so a single day has the same from and to.
 */
export interface DayRange {
  from: string;
  to: string;
}

/**
 * The keys are the field names looked up in the answers, and their order is the order of the rows.
 */
const METRICS = {
  gross_sales: 'Sales revenue',
  discounts: 'Sales discounts',
  returns: 'Sales returns',
  cogs: 'Cost of Goods Sold',
  gross_profit: 'Gross Profit',
  income_total: 'Total income',
  expense: 'Total expenses',
  net: 'Net income',
} as const;

/** A profit and loss answer as it arrived. Its metrics stand at the top or in its summary. */
export interface ProfitLossAnswer extends Partial<Record<keyof typeof METRICS, unknown>> {
  source?: unknown;
  canonical?: unknown;
  currency?: unknown;
  from?: unknown;
  to?: unknown;
  summary?: unknown;
}

export interface ProfitLossComparison {
  range: DayRange;
  priorRange: DayRange;
  currency: string;
  rows: ComparisonRow[];
}

export interface ComparisonRow {
  label: string;
  /** Null for discounts that the period doesn't know. */
  current: string | null;
  previous: string | null;
  variance: string | null;
  /** The change as "-33.33%"; null where there is nothing to compare with. */
  percent: string | null;
}

const DAY_MS = 86_400_000;

/** The days with which a range is compared. */
export function comparisonRange(range: { from: unknown; to: unknown }, mode: string): DayRange | null {
  if (mode === 'none') return null;
  const { from, to } = checkedRange(range.from, range.to);
  // Comparing text is enough here, since checkedDay has made sure of four-digit years and
  // two-digit months and days.
  if (from > to) throw new Error('From date must not be after To date');
  if (mode === 'previous-year') return checkedRange(yearBefore(from), yearBefore(to));
  if (mode !== 'previous-period') throw new Error('Choose a supported comparison');
  // The + 1 counts both ends. From the 11th to the 20th is 10 days, so the previous period runs
  // from the 1st to the 10th and ends the day before the range begins. Date.parse reads a bare day
  // as UTC, so no clock change disturbs the division.
  const days = (Date.parse(to) - Date.parse(from)) / DAY_MS + 1;
  return checkedRange(calendarShift(from, -days), calendarShift(from, -1));
}

/** Compares two profit and loss answers exactly, or refuses as a whole. */
export function profitLossComparison(
  current: ProfitLossAnswer,
  previous: ProfitLossAnswer,
  mode: string,
): ProfitLossComparison {
  const priorRange = comparisonRange({ from: current.from, to: current.to }, mode);
  if (!priorRange) throw new Error('Choose a supported comparison');
  const range = checkedRange(current.from, current.to);
  const currency = summaryCurrency();
  if (!currency || !isLedgerOf(current, range, currency) || !isLedgerOf(previous, priorRange, currency)) {
    throw new Error('Comparison source does not match the selected period and currency');
  }
  const money = pageMoney();
  // Minor units can be subtracted only at one scale: 1.00 is 100 at two decimals but 1000 at
  // three. The scale is looked up at the first and last day of both ranges.
  const exponents = [range.from, range.to, priorRange.from, priorRange.to].map((day) =>
    money.currencyExponent(currency, day),
  );
  if (new Set(exponents).size > 1) throw new Error('Comparison across currency scale changes is unavailable');

  const rows = Object.entries(METRICS).map(([key, label]): ComparisonRow => {
    // Each amount is read by the last day of its own range.
    const now = metricOf(current, key, currency, range.to);
    const before = metricOf(previous, key, currency, priorRange.to);
    const texts = { label, current: now?.text ?? null, previous: before?.text ?? null };
    if (!now || !before) return { ...texts, variance: null, percent: null };
    const change = now.minor - before.minor;
    return {
      ...texts,
      variance: money.format(change, currency, range.to),
      percent: before.minor === 0n ? null : percentText(change, magnitude(before.minor)),
    };
  });
  return { range, priorRange, currency, rows };
}

function checkedRange(from: unknown, to: unknown): DayRange {
  return { from: checkedDay(from), to: checkedDay(to) };
}

function checkedDay(value: unknown): string {
  const day = typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value) ? value : '';
  // Year 0000 fits the pattern but is turned away here, which also stops a year-before comparison
  // that starts in year 0001.
  if (day < '0001-01-01') throw new Error('Choose both dates for comparison');
  financialDate(day);
  return day;
}

function yearBefore(day: string): string {
  const year = String(Number(day.slice(0, 4)) - 1).padStart(4, '0');
  // The year before a leap year is never one itself, so 29 February has to become the 28th.
  return year + day.slice(4).replace('-02-29', '-02-28');
}

function isLedgerOf(answer: ProfitLossAnswer, { from, to }: DayRange, currency: string): boolean {
  return (
    answer.source === 'ledger' &&
    answer.canonical === true &&
    answer.currency === currency &&
    answer.from === from &&
    answer.to === to
  );
}

/** The amount of a metric, or null for unknown discounts. Any other amount has to be there. */
function metricOf(answer: ProfitLossAnswer, key: string, currency: string, day: string) {
  // A metric at the top wins even when its value is null; the summary is asked only if the top
  // lacks the key.
  const holder = Object.hasOwn(answer, key) ? answer : answer.summary;
  const value = isRecord(holder) ? holder[key] : undefined;
  // Only an explicit null means unknown. Discounts that are absent go on to amountMinor like any
  // other metric.
  if (key === 'discounts' && value === null) return null;
  return { text: String(value), minor: amountMinor(value, currency, day) };
}

function percentText(change: bigint, base: bigint): string {
  // Scaling by 10,000 keeps two decimals of the percentage: from 300.00 to 200.00 is -10000 ×
  // 10000 / 30000, rounded to -3333 and written as -33.33%. The base has no sign, so a loss that
  // shrinks from -200.00 to -100.00 shows 50.00%, not a fall.
  return `${writeDecimal(divRound(change * 10_000n, base), 2)}%`;
}
