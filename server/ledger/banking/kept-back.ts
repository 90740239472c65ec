import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';

interface Shown {
  readonly id: string;
  readonly source: string;
  readonly date: string;
  /** The day of the last line of a statement that stands for it. */
  readonly day: string | undefined;
  readonly net: bigint;
  readonly matched: bigint;
}

interface Dated<Entry> {
  readonly entry: Entry;
  readonly at: number;
}

interface Short<Entry> extends Dated<Entry> {
  readonly missing: bigint;
  readonly month: string;
}

/** Money back to customers, which a bank takes off what it pays out, as it does with its fees. It never does so with a cheque. */
const REFUNDS = ['return', 'refund'];

/**
 * What the bank kept back from what it paid out, and so stands on no statement: each fee or refund with the payments that came
 * short by it. That is one, or all of some weeks or of a month, as a bank may bill its fees together.
 */
export function keptBackFrom<Entry extends Shown>(call: Pick<ReadCall, 'book'>, entries: readonly Entry[]): Entry[][] {
  let short = entries
    .filter(({ net, matched }) => matched > 0n && matched < net)
    .map((entry): Short<Entry> => {
      const day = entry.day ?? entry.date;
      return { entry, missing: entry.net - entry.matched, month: monthOf(day), at: Date.parse(day) };
    })
    .sort(byDay);
  if (short.length === 0) return [];
  const most = missingOf(short);
  const unseen = entries
    .filter(({ net, matched }) => matched === 0n && net < 0n && -net <= most)
    .map((entry): Dated<Entry> => ({ entry, at: Date.parse(entry.date) }))
    .sort(byDay);
  const alone = unseen.map((fee) => [fee]);
  const isRefund = ({ entry }: Dated<Entry>) => REFUNDS.includes(entry.source);
  const withRefund = unseen
    .filter(isRefund)
    .flatMap((refund) => unseen.filter((fee) => !isRefund(fee) && isNear(fee, refund)).map((fee) => [fee, refund]));

  const found: Entry[][] = [];
  const taken = new Set<Entry>();
  function give(
    kept: readonly Dated<Entry>[][],
    paymentsOf: (fee: Dated<Entry>, amount: bigint) => readonly Short<Entry>[],
  ): void {
    for (const list of kept) {
      const [fee] = list;
      if (!fee || list.some(({ entry }) => taken.has(entry))) continue;
      const payments = paymentsOf(fee, -sum(list.map(({ entry }) => entry.net)));
      if (payments.length === 0 || !(isRefund(fee) || isCost(call, fee.entry.id))) continue;
      short = short.filter((payment) => !payments.includes(payment));
      const together = [...list, ...payments].map(({ entry }) => entry);
      for (const entry of together) taken.add(entry);
      found.push(together);
    }
  }

  const one = (fee: Dated<Entry>, amount: bigint) =>
    short.filter((payment) => isNear(payment, fee) && payment.missing === amount).slice(0, 1);
  // What has a fee of its own is no part of a bill.
  give(alone, one);
  give(withRefund, one);
  give(alone, ({ at, entry }, amount) => {
    const month = monthOf(entry.date);
    const before = monthOf(calendarShift(`${month}-01`, -1));
    const bills = [
      short.filter((payment) => payment.at <= at && at - payment.at <= MONTH_MS),
      short.filter((payment) => payment.month === month),
      short.filter((payment) => payment.month === before),
    ];
    return bills.find((payments) => missingOf(payments) === amount) ?? [];
  });
  return found;
}

const isCost = ({ book }: Pick<ReadCall, 'book'>, entryId: string): boolean =>
  book.get(
    `SELECT 1 FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     WHERE l.journal_entry_id = ? AND a.type = 'Expense' LIMIT 1`,
    [entryId],
  ) !== undefined;

const MONTH_MS = 31 * 86_400_000;

const monthOf = (day: string) => day.slice(0, 7);
const missingOf = (payments: readonly { missing: bigint }[]) => sum(payments.map(({ missing }) => missing));
const byDay = (one: { at: number }, other: { at: number }) => one.at - other.at;
const isNear = (one: { at: number }, other: { at: number }) => Math.abs(one.at - other.at) <= MONTH_MS;
