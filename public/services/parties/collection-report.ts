import { sum } from '../../../packages/shared/decimal.ts';
import { decimalUnits } from '../../../packages/shared/exact-text.ts';
import { pageMoney } from '../../shared/money.ts';
import { owedInAll } from '../../shared/owed.ts';
import type { Party } from '../../shared/shell-records.ts';
import { type Fields, isIdentityText, isPresent, isText, must, readRows, refuse } from '../answers/answer-reading.ts';
import { writtenDay } from '../financial-summary.ts';
import { readPartyBalances } from './party-balance-contract.ts';

/** When money is due. A document without a due date is owed, but never late. */
const DUE_BUCKETS = ['overdue', 'due_today', 'upcoming', 'no_due_date'] as const;

/** Exact amounts as the server wrote them. */
type Dues = Readonly<Record<(typeof DUE_BUCKETS)[number] | 'total', string>>;

/** Who owes the business and since when, or whom it owes. */
export interface CollectionReport extends Dues {
  readonly as_of: string;
  readonly currency: string;
  /** What no open document explains, such as an opening balance. Below zero where somebody has paid ahead. */
  readonly unclassified: string;
  /** What the balances count and the accounts don't yet, as it bears a later day. Below zero where money is to come. */
  readonly dated_ahead: string;
  /** What each party owes in all, by its server id. There is nothing else in this record. */
  readonly balances: Readonly<Record<string, string>>;
  /** The parties with open documents. */
  readonly rows: readonly DueParty[];
}

export interface DueParty extends Dues {
  readonly id: string;
  readonly name: string | null;
  /** Null where no open document has a due date. */
  readonly oldest_due_date: string | null;
  readonly newest_due_date: string | null;
}

/** A party with all that it owes, whether an open document explains it or not. */
export interface OwingParty extends DueParty {
  readonly balance: string;
}

/**
 * Everybody of the report, so that their balances come to its total. Who owes only what was brought forward has no open
 * document, and must pay all the same; `known` are the parties on this device.
 */
export function everyBalance(
  { rows, balances, currency }: CollectionReport,
  known: readonly Pick<Party, 'uid' | 'n'>[],
): OwingParty[] {
  const names = new Map(known.map(({ uid, n }) => [uid, n]));
  const late = new Set(rows.map(({ id }) => id));
  const money = pageMoney();
  const none = money.format(0n, currency);
  const undatedOf = undatedReader(currency);
  const undated = (balance: string, dues?: Dues) => {
    const left = undatedOf(balance, dues);
    return left > 0n ? money.format(left, currency) : none;
  };
  const dues = { total: none, overdue: none, due_today: none, upcoming: none, no_due_date: none };
  const others = Object.entries(balances).filter(([id]) => !late.has(id));
  return [
    ...rows.map((row) => {
      const balance = balances[row.id] ?? row.total;
      return { ...row, balance, no_due_date: undated(balance, row) };
    }),
    ...others.map(([id, balance]) => {
      const own = { ...dues, no_due_date: undated(balance) };
      return { id, name: names.get(id) ?? null, balance, ...own, oldest_due_date: null, newest_due_date: null };
    }),
  ];
}

/** The figure above the list, as Home has it. */
export const owedTotal = ({ balances, currency }: CollectionReport): string =>
  pageMoney().format(owedInAll(Object.values(balances).map(amountReader(currency))), currency);

/** What all of them owe without a due date: the sum of what `everyBalance` says of each, without writing that down. */
export function undatedTotal({ rows, balances, currency }: CollectionReport): string {
  const undated = undatedReader(currency);
  const dues = new Map(rows.map((row) => [row.id, row]));
  const others = Object.entries(balances).filter(([id]) => !dues.has(id));
  const all = [
    ...rows.map((row) => undated(balances[row.id] ?? row.total, row)),
    ...others.map(([, balance]) => undated(balance)),
  ];
  return pageMoney().format(sum(all), currency);
}

/** Whatever of a balance has no day on which it is due: open documents without one, and what was brought forward. */
function undatedReader(currency: string): (balance: string, dues?: Dues) => bigint {
  const minor = amountReader(currency);
  return (balance, dues) => {
    const dated = dues ? sum([dues.overdue, dues.due_today, dues.upcoming].map(minor)) : 0n;
    const left = minor(balance) - dated;
    return left > 0n ? left : 0n;
  };
}

/** Reads the server's report as a whole, or refuses it with one sentence: its totals must come to the last paisa. */
export function readCollectionReport(source: unknown, currency: string, isSupplier: boolean): CollectionReport {
  const side = isSupplier ? 'supplier' : 'customer';
  const totalField = isSupplier ? 'total_payable' : 'total_receivable';
  const minor = amountReader(currency);
  const { balances, rows } = readPartyBalances(source, currency, minor, totalField);
  const report = source as Fields;
  const asOf = dayOf(report.as_of, 'The report date is unavailable');
  if (DUE_BUCKETS.some((name) => minor(report[name]) < 0n)) refuse('Report due amounts cannot be negative');

  const parties = readRows(rows, (row, isNew): DueParty => {
    const { [`${side}_id`]: id, [`${side}_name`]: name } = row;
    if (!isIdentityText(id) || !isNew(id)) return refuse('The report contains an invalid or duplicate party identity');
    const dues = duesOf(row);
    const amounts = DUE_BUCKETS.map((bucket) => minor(dues[bucket]));
    const total = minor(dues.total);
    if ([total, ...amounts].some((amount) => amount < 0n)) refuse('Party due amounts cannot be negative');
    if (sum(amounts) !== total) refuse('Party due amounts do not agree');
    return {
      id,
      name: isText(name) ? name : null,
      ...dues,
      oldest_due_date: dueDay(row.oldest_due_date),
      newest_due_date: dueDay(row.newest_due_date),
    };
  });

  const dues = duesOf({ ...report, total: report[totalField] });
  const unclassified = String(report.unclassified);
  const datedAhead = String(report.dated_ahead ?? '0');
  minor(datedAhead);
  if (sum([...DUE_BUCKETS.map((name) => minor(dues[name])), minor(unclassified)]) !== minor(dues.total)) {
    refuse('The report control total does not agree');
  }
  return { as_of: asOf, currency, ...dues, unclassified, dated_ahead: datedAhead, balances, rows: parties };
}

/** Reads thousands of amounts at once: what the currency has of decimals is asked for only once. */
function amountReader(currency: string): (value: unknown) => bigint {
  const decimals = pageMoney().currencyExponent(currency);
  return (value) => {
    const text = String(value);
    const size = decimalUnits(text.replace(/^-/, ''), decimals);
    if (size === undefined) return refuse('Collection amount is not an exact decimal string');
    return text.startsWith('-') ? -size : size;
  };
}

const amountText = must(isText, 'Party due amounts are incomplete');

const duesOf = (source: Fields): Dues => ({
  total: amountText(source.total),
  overdue: amountText(source.overdue),
  due_today: amountText(source.due_today),
  upcoming: amountText(source.upcoming),
  no_due_date: amountText(source.no_due_date),
});

const dayOf = (value: unknown, sentence: string) => writtenDay(value, sentence, sentence);
const dueDay = (value: unknown) => (isPresent(value) ? dayOf(value, 'A party due date is invalid') : null);
