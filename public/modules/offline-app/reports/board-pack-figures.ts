/*
 * Gathers a month's board pack from the device's book and words what stands out in it.
 * `readBoardPack` asks for the month, the one to compare it with and the cash flow, has
 * `boardPack` build the pack from them, and adds who owes what on the month's last day. It waits
 * for `rest` between these steps, so a rejection there ends the reading. `remarksOn` later turns a
 * finished pack, and what the server said, into phrases.
 */
import { AccountCode } from '../../../../packages/accounting-core/chart.ts';
import { monthDays } from '../../../../packages/shared/calendar-day.ts';
import { sum } from '../../../../packages/shared/decimal.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { readyBook, UPDATING } from '../../../services/book/whole-book.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import type { BoardMonth, OwingParties } from '../../../services/papers/board-pack-paper.ts';
import { type BoardPack, boardPack } from '../../../services/reports/board-pack.ts';
import { COSTS_WAIT, costsWait } from '../../../services/reports/costs-waiting.ts';
import { settled } from '../../../services/reports/panel-read.ts';
import { isCostOfSales } from '../../../shared/expense-breakdown.ts';
import type { Shell } from '../context.ts';

const CONTROLS: Readonly<Record<string, string>> = {
  [AccountCode.AccountsReceivable]: 'Accounts Receivable',
  [AccountCode.Inventory]: 'Inventory',
  [AccountCode.AccountsPayable]: 'Accounts Payable',
};

interface Months {
  /** YYYY-MM. */
  readonly month: string;
  /**
   * The month to compare with, in the same form. It need not be the one just before, though the
   * remark on net profit words it so.
   */
  readonly before: string;
}

/** What the device's book says of a month. `rest` stands between two questions to it, and fails once nobody waits any more. */
export async function readBoardPack(
  shell: Shell,
  { month, before }: Months,
  rest: () => Promise<void>,
): Promise<BoardMonth> {
  // Half a book would give figures that look whole, so it is refused before anything is asked of
  // it.
  if (readyBook(shell.canonicalRead()).isPartial) throw new Error(UPDATING);
  const { start: from, end: to } = daysOf(month);
  const earlier = daysOf(before);
  const report = shell.canonicalRead().financialReport({ from, to });
  if (report.currency !== shell.S.cur) throw new Error('This book is in another currency');
  await rest();
  const previous = shell.canonicalRead().financialReport({ from: earlier.start, to: earlier.end });
  await rest();
  // The same codes serve the cash flow and the sub-classes, so both mean the same accounts by
  // cash.
  const cashCodes = bookCashCodes(shell.D);
  const flow = shell.canonicalRead().cashFlow({ cashCodes, from, to });
  const pack = boardPack.build({ report, previous, flow, subtype: (code) => subtypeOf(shell, code, cashCodes) });
  await rest();
  // Inside an async function an error from `readParties` becomes a rejected promise, which
  // `settled` is there to take.
  const customers = await settled(async () => readParties(shell, 'customers', to));
  await rest();
  const suppliers = await settled(async () => readParties(shell, 'suppliers', to));
  return { ...pack, customers, suppliers };
}

/** Accounts that came from the server may have no sub-class. */
function subtypeOf({ acctOf }: Shell, code: string, cashCodes: readonly string[]): string {
  // The order decides: a cash account is 'Bank & Cash' whatever its own sub-class, and cost of
  // sales comes next. Then an account's own sub-class goes before the name in `CONTROLS`, so
  // receivables without one still read 'Accounts Receivable'.
  const group = acctOf(code)?.s;
  if (cashCodes.includes(code)) return 'Bank & Cash';
  if (isCostOfSales({ code, group })) return 'Cost of Sales';
  return group || CONTROLS[code] || '';
}

/** Who owes what at the end of a day, by the same book as the balance sheet. */
function readParties({ D, canonicalRead }: Shell, side: 'customers' | 'suppliers', day: string): OwingParties {
  const names = new Map(D[side].map(({ uid, n }) => [uid, n]));
  const rows = [...canonicalRead().agingOfParties(side === 'customers', day)]
    .map(([id, bands]) => {
      // The first band isn't late, all others are: 500, 200, 0 and 100 give 300 late of 800 in
      // total. Without bands both are 0.
      const [upTo30 = 0n, ...late] = bands.map(BigInt);
      return { name: names.get(id) ?? '', late: sum(late), total: upTo30 + sum(late) };
    })
    .filter(({ total }) => total !== 0n)
    .sort((one, other) => Number(other.total - one.total) || one.name.localeCompare(other.name));
  // Summed over the rows that are left. A party whose bands cancel out, such as 500 and -500, is
  // in neither the list nor the late sum.
  return { rows, late: sum(rows.map(({ late }) => late)), total: sum(rows.map(({ total }) => total)) };
}

/** What the figures say by themselves. */
export function remarksOn({ DIRECTOR_STATE, hasScreen }: Shell, shown: BoardPack | undefined): Phrase[] {
  const said: Phrase[] = [];
  if (shown && !shown.bs.balanced) {
    said.push(
      'The balance sheet does not balance: assets differ from liabilities plus equity. Check the books before sharing.',
    );
  }
  if (shown && !shown.checks.cashMatchesBalanceSheet) {
    said.push('Cash on the cash page differs from cash on the balance sheet.');
  }
  if (costsWait()) said.push(COSTS_WAIT);
  const change = shown?.summary.netChange ?? null;
  // Null means that there is no change to tell, while 0 is told as up 0%. The direction is in the
  // words, so the number goes without its sign: -12 reads down 12%.
  if (change !== null) {
    const way = change < 0 ? 'down' : 'up';
    said.push([`Net profit ${way} {percent}% on the month before.`, { percent: String(Math.abs(change)) }]);
  }
  const srv = DIRECTOR_STATE.directorLast?.srv;
  // Each answer has its own `ok`, so one that failed doesn't silence the other.
  if (srv?.state === 'ready') {
    if (srv.reconciled.ok && hasScreen('recon')) {
      // Takes the last date as the latest, so the list must run from old to new. An empty one is
      // told as no reconciliation.
      const latest = srv.reconciled.value.at(-1);
      said.push(latest ? ['Bank last reconciled to {date}.', { date: latest }] : 'No bank reconciliation recorded.');
    }
    if (srv.budget.ok && srv.budget.value.accounts > 0) {
      said.push(['Budgets are set for {count} account(s) this month.', { count: srv.budget.value.accounts }]);
    }
  }
  return said;
}

/** The first and the last day of a month. */
export function daysOf(month: string): { readonly start: string; readonly end: string } {
  const days = monthDays(month);
  // Throws instead of giving nothing, so callers can take the days apart at once. In
  // `readBoardPack` both months pass here before the first report is asked for.
  if (!days) throw new Error(`${month} is no month`);
  return days;
}
