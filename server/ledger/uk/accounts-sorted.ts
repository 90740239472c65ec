/*
 * Brings together what the other checks need about a period: its statements, its ledger, the
 * caption of each account and the amounts that follow. The steps build on each other: balances are
 * taken back first, the ledger is made from the result, captions are accepted against the ledger's
 * account types, and the amounts use all of these. Without an earlier period, both comparative
 * members are undefined.
 */
import type { AccountsDraft } from '../../../public/shared/uk/accounts-data.ts';
import type { ReadCall } from '../../http/route.ts';
import { type BooksOfPeriod, readStatements } from '../statements/financial-statements.ts';
import { amountsOf } from './accounts-amounts.ts';
import {
  type Account,
  openedBetween,
  type PeriodLedger,
  periodLedger,
  tellChart,
  withBalancesTakenBack,
} from './accounts-books.ts';
import { CAPTIONS, type Caption, isCaption } from './accounts-captions.ts';
import type { DeclaredPeriod } from './preparation-kind.ts';

/** The books of a period and of the one before, sorted by what a reviewer has called each account. */
export interface SortedBooks {
  readonly current: BooksOfPeriod;
  readonly comparative: BooksOfPeriod | undefined;
  readonly ledger: PeriodLedger;
  /**
   * Undefined for an account that was never mapped, and for one whose mapping no longer fits its
   * type.
   */
  readonly captionOf: (accountId: string) => Caption | undefined;
  /** The accounts under these captions that held something when the period began or ended. */
  readonly heldUnder: (captions: readonly Caption[]) => readonly Account[];
  readonly amounts: ReturnType<typeof amountsOf>;
  readonly earlierAmounts: ReturnType<typeof amountsOf> | undefined;
}

export function sortBooks(
  call: ReadCall,
  { mappings, presentation }: AccountsDraft,
  period: DeclaredPeriod,
  earlier: DeclaredPeriod | undefined,
): SortedBooks {
  // Spreading undefined adds nothing, so without an earlier period the comparing members aren't
  // passed at all.
  const statements = readStatements(call, {
    from: period.start,
    to: period.end,
    ...(earlier && { compare_from: earlier.start, compare_to: earlier.end }),
    ...(earlier && { openedOn: openedBetween(call, earlier, period) }),
  });
  const current = withBalancesTakenBack(call, statements.current);
  const comparative = statements.comparative && withBalancesTakenBack(call, statements.comparative);
  const ledger = periodLedger(call, current);
  const captions = new Map<string, Caption>();
  for (const { account_id, caption } of mappings) {
    // An account that has changed its type since needs another caption.
    if (isCaption(caption) && CAPTIONS[caption] === ledger.account(account_id)?.type) captions.set(account_id, caption);
  }
  const captionOf = (accountId: string) => captions.get(accountId);
  const sorting = { ledger, captionOf, presentation };
  // An account that moved during the period but is at zero at both ends is left out.
  const used = tellChart(call).filter(({ id }) => ledger.opening(id) !== 0n || ledger.closing(id) !== 0n);
  return {
    current,
    comparative,
    ledger,
    captionOf,
    heldUnder: (wanted) => used.filter(({ id }) => wanted.some((caption) => caption === captionOf(id))),
    amounts: amountsOf(call, current, { ...sorting, isComparative: false }),
    earlierAmounts: comparative && amountsOf(call, comparative, { ...sorting, isComparative: true }),
  };
}
