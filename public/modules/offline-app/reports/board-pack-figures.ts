import { monthDays } from '../../../../packages/shared/calendar-day.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { readyBook, UPDATING } from '../../../services/book/whole-book.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import {
  type CollectionReport,
  everyBalance,
  readCollectionReport,
} from '../../../services/parties/collection-report.ts';
import { type BoardPack, boardPack } from '../../../services/reports/board-pack.ts';
import { type Settled, settled } from '../../../services/reports/panel-read.ts';
import { isCostOfSales } from '../../../shared/expense-breakdown.ts';
import type { Shell } from '../context.ts';

const CONTROLS: Readonly<Record<string, string>> = {
  1100: 'Accounts Receivable',
  1200: 'Inventory',
  2000: 'Accounts Payable',
};

interface Months {
  /** YYYY-MM. */
  readonly month: string;
  readonly before: string;
}

/** What the device's book says of a month. `rest` stands between two questions to it, and fails once nobody waits any more. */
export async function readBoardPack(
  shell: Shell,
  { month, before }: Months,
  rest: () => Promise<void>,
): Promise<BoardPack> {
  if (readyBook(shell.canonicalRead()).isPartial) throw new Error(UPDATING);
  const { start: from, end: to } = daysOf(month);
  const earlier = daysOf(before);
  const report = shell.canonicalRead().financialReport({ from, to });
  if (report.currency !== shell.S.cur) throw new Error('This book is in another currency');
  await rest();
  const previous = shell.canonicalRead().financialReport({ from: earlier.start, to: earlier.end });
  await rest();
  const cashCodes = bookCashCodes(shell.D);
  const flow = shell.canonicalRead().cashFlow({ cashCodes, from, to });
  return boardPack.build({ report, previous, flow, subtype: (code) => subtypeOf(shell, code, cashCodes) });
}

/** Accounts that came from the server may have no sub-class. */
function subtypeOf({ acctOf }: Shell, code: string, cashCodes: readonly string[]): string {
  const group = acctOf(code)?.s;
  if (cashCodes.includes(code)) return 'Bank & Cash';
  if (isCostOfSales({ code, group })) return 'Cost of Sales';
  return group || CONTROLS[code] || '';
}

export interface BoardPackParties {
  readonly customers: Settled<CollectionReport>;
  readonly suppliers: Settled<CollectionReport>;
}

/** Who owes what, as only the server knows it. */
export async function readBoardPackParties(shell: Shell): Promise<BoardPackParties> {
  const [customers, suppliers] = await Promise.all([
    settled(() => readParties(shell, '/reports/collections', false)),
    settled(() => readParties(shell, '/reports/supplier-collections', true)),
  ]);
  return { customers, suppliers };
}

/** Each with its whole balance: the board sees rows that come to their total. */
async function readParties(shell: Shell, path: string, isSupplier: boolean): Promise<CollectionReport> {
  const { D, S } = shell;
  const report = readCollectionReport(await globalThis.ZarlenUploader?.get(path), S.cur, isSupplier);
  const parties = everyBalance(report, isSupplier ? D.suppliers : D.customers);
  const rows = parties.filter(({ balance }) => shell.dailySortMinor(balance) !== 0n);
  return { ...report, rows: rows.map(({ balance, ...party }) => ({ ...party, total: balance })) };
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
  const change = shown?.summary.netChange ?? null;
  if (change !== null) {
    const way = change < 0 ? 'down' : 'up';
    said.push([`Net profit ${way} {percent}% on the month before.`, { percent: String(Math.abs(change)) }]);
  }
  const srv = DIRECTOR_STATE.directorLast?.srv;
  if (srv?.state === 'ready') {
    if (srv.reconciled.ok && hasScreen('recon')) {
      const latest = srv.reconciled.value.at(-1);
      said.push(latest ? ['Bank last reconciled to {date}.', { date: latest }] : 'No bank reconciliation recorded.');
    }
    if (srv.budget.ok && srv.budget.value.accounts > 0) {
      said.push(['Budgets are set for {count} account(s) this month.', { count: srv.budget.value.accounts }]);
    }
  }
  return [...said, 'Figures from this phone’s book; sync pending work before sharing.'];
}

/** The first and the last day of a month. */
export function daysOf(month: string): { readonly start: string; readonly end: string } {
  const days = monthDays(month);
  if (!days) throw new Error(`${month} is no month`);
  return days;
}
