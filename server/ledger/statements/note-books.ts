import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { type AccountSums, earnedBy } from './account-sums.ts';
import type { BooksOfPeriod } from './financial-statements.ts';

/** The books of a period and of the one before it, as the schedules of the notes read them. */
export interface NoteBooks {
  readonly call: LedgerCall;
  readonly current: BooksOfPeriod;
  readonly comparative: BooksOfPeriod | undefined;
  money(minor: bigint): string;
  /** The accounts of the period with these codes. */
  withCodes(...codes: readonly string[]): AccountSums[];
  /** The accounts of the period with these ids. */
  withIds(ids: readonly unknown[]): AccountSums[];
  /** What an account held before the period, as credit less debit. */
  openingOf(one: AccountSums): bigint;
  /** The line of an account with its way through the period. `name` is what its first column is called. */
  movement(name: string, one: AccountSums): Readonly<Record<string, string>>;
  /** What accounts earned or cost in both periods; those with these ids where some are given. */
  compared(name: string, type: 'Income' | 'Expense', ids?: readonly unknown[]): Readonly<Record<string, string>>[];
}

export function openBooks(call: LedgerCall, current: BooksOfPeriod, comparative: BooksOfPeriod | undefined): NoteBooks {
  const money = moneyWriter(call);
  /** What was posted to each account before the period. */
  const before = new Map(current.before.map(({ account, debit, credit }) => [account.id, { debit, credit }]));
  const earlierOf = ({ account }: AccountSums) => before.get(account.id) ?? { debit: 0n, credit: 0n };
  const openingOf = (one: AccountSums) => earlierOf(one).credit - earlierOf(one).debit;
  const withIds = (ids: readonly unknown[]) => current.accounts.filter(({ account }) => ids.includes(account.id));

  return {
    call,
    current,
    comparative,
    money,
    withCodes: (...codes) => current.accounts.filter(({ account }) => codes.includes(account.code)),
    withIds,
    openingOf,
    movement: (name, one) => ({
      [name]: one.account.name,
      opening: money(openingOf(one)),
      transferred_to: money(one.credit - earlierOf(one).credit),
      transferred_from: money(one.debit - earlierOf(one).debit),
      closing: money(one.credit - one.debit),
    }),
    compared(name, type, ids) {
      const earlier = new Map(
        earnedBy(comparative?.accounts ?? [], type).map(([{ account }, amount]) => [account.id, amount]),
      );
      return earnedBy(ids ? withIds(ids) : current.accounts, type)
        .filter(([{ account }, amount]) => amount !== 0n || (earlier.get(account.id) ?? 0n) !== 0n)
        .map(([{ account }, amount]) => ({
          [name]: account.name,
          amount: money(amount),
          ...(comparative && { comparative_amount: money(earlier.get(account.id) ?? 0n) }),
        }));
    },
  };
}
