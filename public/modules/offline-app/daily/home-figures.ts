import { sum } from '../../../../packages/shared/decimal.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { cashSources, closedCashSources } from '../../../services/ledger/cash-sources.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { owedInAll, PAYABLES, RECEIVABLES } from '../../../shared/owed.ts';
import type { Shell } from '../context.ts';

/** How the business stands today, from the books on this device. Exact amounts in minor units. */
export interface HomeFigures {
  /** What was sold today. */
  readonly sales: bigint;
  /** What is left of it after the goods' cost and the expenses of the day. */
  readonly earned: bigint;
  /** How many of the goods sold today have a cost that nobody knows. */
  readonly uncosted: number;
  /** What lies in the tills alone. */
  readonly drawer: bigint;
  /** In how many drawers that is. */
  readonly drawers: number;
  /** What is in every till and bank account together. */
  readonly money: bigint;
  readonly toReceive: bigint;
  readonly toPay: bigint;
  /** Whether a download hasn't come to its end: there may be more. */
  readonly isPartial: boolean;
}

/**
 * Fails while the book isn't there, whole and readable: nobody may take a missing figure for a zero. Each figure adds up much of
 * the book, so a tap is heard between two of them. Fails, too, once `signal` says that nobody waits any more.
 */
export async function readHomeFigures(shell: Shell, signal: AbortSignal): Promise<HomeFigures> {
  const { isPartial } = readyBook(shell.canonicalRead());
  const read = async <Figure>(ask: () => Figure) => {
    await shell.platform.timers.wait(0, signal);
    return ask();
  };
  return {
    sales: await read(() => salesToday(shell)),
    earned: await read(() => earnedToday(shell)),
    uncosted: await read(() => shell.canonicalRead().soldWithoutCost(shell.isoToday())),
    drawer: await read(() => balanceOn(shell, drawers())),
    drawers: drawers().length,
    money: await read(() => sum(cashHeld(shell).map(({ balance }) => balance))),
    ...(await read(() => owed(shell))),
    isPartial,
  };
}

export const salesToday = (shell: Shell): bigint =>
  documentMoney.whole(shell.canonicalRead().salesOn(shell.isoToday()));

/** The profit or loss of today, as Profit & Loss has it. */
export const earnedToday = (shell: Shell): bigint =>
  documentMoney.whole(shell.canonicalRead().earnedOn(shell.isoToday()));

const drawers = () =>
  [...cashSources(), ...closedCashSources()].filter(({ moneyKind }) => moneyKind === 'cash').map(({ code }) => code);

export interface MoneyHeld {
  readonly code: string;
  /** The name of an account that has left the chart. */
  readonly name: string | undefined;
  readonly balance: bigint;
}

/** Every till and bank account with what is in it. One that was made inactive counts until it is empty. */
export function cashHeld(shell: Shell): MoneyHeld[] {
  const closed = new Map(closedCashSources().map(({ code, name }) => [code, name]));
  return shell
    .cashCodes()
    .map((code) => ({ code, name: closed.get(code), balance: balanceOn(shell, [code]) }))
    .filter(({ name, balance }) => name === undefined || balance !== 0n);
}

/** Whether somebody has said what lay in a drawer or at a bank when the shop began. */
export function hasMoneyOpening(shell: Shell): boolean {
  const { accountBalanceByCode: balance } = shell.canonicalRead();
  return shell.cashCodes().some((code) => balance(code) !== balance(code, { excludeOpening: true }));
}

export function owed(shell: Shell): Pick<HomeFigures, 'toReceive' | 'toPay'> {
  const positions = (codes: readonly string[]) =>
    shell.canonicalRead().partyPositions(codes, shell.isoToday()).map(documentMoney.whole);
  return {
    toReceive: owedInAll(positions(RECEIVABLES)),
    toPay: owedInAll(positions(PAYABLES).map((balance) => -balance)),
  };
}

/** The reader adds up all accounts together, once for all who ask: each by itself would take a shop of many years as long. */
function balanceOn(shell: Shell, codes: readonly string[]): bigint {
  const balances = shell.canonicalRead().accountBalances({ to: shell.isoToday() });
  return sum(
    balances.filter(({ code }) => codes.includes(code)).map(({ balanceMinor }) => documentMoney.whole(balanceMinor)),
  );
}
