import { readyBook } from '../../../services/book/whole-book.ts';
import { dashboardExpenses } from '../../../services/reports/dashboard-expenses.ts';
import type { ExpenseBreakdown } from '../../../shared/expense-breakdown.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { cashHeld, earnedToday, type MoneyHeld, owed, salesToday } from '../daily/home-figures.ts';

/** What one question to the book gave. */
export type Read<Value> = { readonly value: Value } | { readonly failure: string };

/** What the cards of the dashboard show of the device's book. One that couldn't be read doesn't take the others with it. */
export interface Figures {
  today?: Read<bigint>;
  earned?: Read<bigint>;
  /** Of how many goods nobody knows what they cost: of those sold today, and of all that were ever sold. */
  uncosted?: Read<{ readonly today: number; readonly all: number }>;
  expenses?: Read<ExpenseBreakdown>;
  cash?: Read<readonly MoneyHeld[]>;
  owed?: Read<{ readonly toReceive: bigint; readonly toPay: bigint }>;
  isPartial?: boolean;
}

/** Asks the book for one after the other. `rest` stands between two questions, and fails once nobody waits any more. */
export async function readFigures(shell: Shell, rest: () => Promise<void>): Promise<Figures> {
  const { S } = shell;
  const state = attempt(() => readyBook(shell.canonicalRead()));
  const ask = async <Value>(question: () => Value): Promise<Read<Value>> => {
    await rest();
    return 'failure' in state ? state : attempt(question);
  };
  const groupOf = (code: string) => shell.acctOf(code)?.s;
  return {
    isPartial: 'value' in state && state.value.isPartial,
    today: await ask(() => salesToday(shell)),
    earned: await ask(() => earnedToday(shell)),
    uncosted: await ask(() => {
      const all = shell.canonicalRead().soldWithoutCost();
      return { all, today: all && shell.canonicalRead().soldWithoutCost(shell.isoToday()) };
    }),
    expenses: await ask(() => dashboardExpenses.local(shell.canonicalRead(), S.cur, shell.isoToday(), groupOf)),
    cash: await ask(() => cashHeld(shell)),
    owed: await ask(() => owed(shell)),
  };
}

function attempt<Value>(ask: () => Value): Read<Value> {
  try {
    return { value: ask() };
  } catch (error) {
    return { failure: reasonOf(error) };
  }
}

/** What a question to the book gave; undefined where it failed. */
export const known = <Value>(read: Read<Value> | undefined): Value | undefined =>
  read && 'value' in read ? read.value : undefined;
