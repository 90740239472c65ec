import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';

/** The last day through which an account is reconciled; empty text while it never was. Nothing of those days changes any more. */
export const lockedThrough = ({ book }: Pick<ReadCall, 'book'>, bankId: string): string =>
  String(
    book.get("SELECT COALESCE(MAX(statement_date), '') AS day FROM server_reconciliations WHERE bank_account_id = ?", [
      bankId,
    ])?.day,
  );

export function needOpenDay(call: Pick<ReadCall, 'book'>, bankId: string, day: string): void {
  const locked = lockedThrough(call, bankId);
  if (day > locked) return;
  refuse(409, 'ACCOUNT_RECONCILED', [
    'This account is reconciled through {date}. Nothing of it was changed.',
    { date: locked },
  ]);
}
