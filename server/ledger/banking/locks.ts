import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';

/** The last day through which an account is reconciled; empty text while it never was. What had cleared by then stays so. */
export const lockedThrough = ({ book }: Pick<ReadCall, 'book'>, bankId: string): string =>
  String(
    book.get("SELECT COALESCE(MAX(statement_date), '') AS day FROM server_reconciliations WHERE bank_account_id = ?", [
      bankId,
    ])?.day,
  );

/**
 * Refuses to take back matches by which an entry had cleared when its account was locked. What was left open then can still be
 * matched: two lines that came to nothing together were easily overlooked.
 */
export function needUnlocked({ book }: Pick<ReadCall, 'book'>, lineId: string): void {
  const locked = book.get(
    `SELECT r.statement_date AS date FROM server_bank_matches m
     JOIN server_reconciled_entries e ON e.bank_account_id = m.bank_account_id AND e.entry_id = m.entry_id
     JOIN server_reconciliations r ON r.id = e.reconciliation_id WHERE m.line_id = ? LIMIT 1`,
    [lineId],
  );
  if (!locked) return;
  refuse(409, 'ACCOUNT_RECONCILED', [
    'This account is reconciled through {date}. Nothing of it was changed.',
    { date: String(locked.date) },
  ]);
}

/**
 * What a reversal may go against, where something else takes the place of the original: what a statement has shown, or only the
 * lock of the account, as nothing can be unmatched behind it.
 */
export type Despite = 'statement' | 'lock';

/**
 * How a bank has confirmed a movement: by a statement, or also by a reconciliation that has locked its account since. What went
 * back, such as a cheque that the bank returned, is confirmed no more.
 */
export function confirmedBy(call: Pick<ReadCall, 'book'>, entryId: string): Despite | undefined {
  const seen = call.book
    .all(SEEN, [entryId])
    .filter(({ bank_id, date, net }) => !wentBack(call, String(bank_id), { date: String(date), net: Number(net) }));
  if (seen.length === 0) return undefined;
  return seen.some(({ locked }) => locked) ? 'lock' : 'statement';
}

/**
 * Refuses to take back a movement that a statement has shown: the money did move. Unless it went back, such as a cheque that the
 * bank returned, and a statement shows that, too.
 */
export function needUnseen(call: Pick<ReadCall, 'book'>, entryId: string, despite?: Despite): void {
  if (despite === 'statement') return;
  const confirmed = confirmedBy(call, entryId);
  if (confirmed === 'lock') {
    if (despite === 'lock') return;
    const source = call.book.get('SELECT source_type FROM journal_entries WHERE id = ?', [entryId])?.source_type;
    refuse(409, 'MOVEMENT_RECONCILED', FOR_ANOTHER[String(source)] ?? LOCKED);
  }
  if (confirmed) {
    refuse(
      409,
      'MOVEMENT_MATCHED',
      'This movement is matched with a bank statement. Unmatch it there before you take it back.',
    );
  }
}

const LOCKED =
  'The bank has confirmed this movement, and the account is locked. If it was for something or somebody else, move the amount there with a journal entry. If the bank has undone it, such as a returned cheque, import the statement that shows that first.';
const PAID =
  'The bank has confirmed this payment, and the account is locked. If it was for somebody else, choose them and take it back again. If the bank has sent it back, import the statement that shows that first.';

/** What is entered for the right person or thing as it is taken back. */
const FOR_ANOTHER: Readonly<Record<string, string>> = {
  payment: PAID,
  employee_advance: PAID,
  asset_disposal:
    'The bank has confirmed this money, and the account is locked. If another asset was sold, choose it and post the reversal again.',
};

/** The day on which a movement that a statement has shown went back, such as a cheque that the bank returned. */
export function returnedOn(call: Pick<ReadCall, 'book'>, entryId: string): string | undefined {
  const [seen] = call.book.all(SEEN, [entryId]);
  return seen && wentBack(call, String(seen.bank_id), { date: String(seen.date), net: Number(seen.net) });
}

/** The accounts whose statements have shown an entry. */
const SEEN = `SELECT * FROM (
    SELECT b.id AS bank_id, e.entry_date AS date, SUM(l.debit_minor - l.credit_minor) AS net,
      EXISTS (SELECT 1 FROM server_reconciled_entries r WHERE r.bank_account_id = b.id AND r.entry_id = e.id) AS locked,
      EXISTS (SELECT 1 FROM server_bank_matches m WHERE m.bank_account_id = b.id AND m.entry_id = e.id) AS matched
    FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
    JOIN server_bank_accounts b ON b.account_id = l.account_id
    WHERE e.id = ? GROUP BY b.id
  ) WHERE locked OR matched`;

/** The day on which a statement shows the opposite of a movement, where nobody has said yet what that was. */
export const wentBack = (
  { book }: Pick<ReadCall, 'book'>,
  bankId: string,
  { date, net }: { readonly date: string; readonly net: number | bigint },
): string | undefined =>
  book
    .all(
      `SELECT line_date FROM server_bank_lines s WHERE s.bank_account_id = ? AND s.line_date >= ? AND s.amount_minor = ?
         AND NOT EXISTS (SELECT 1 FROM server_bank_matches m WHERE m.line_id = s.id) ORDER BY line_date LIMIT 1`,
      [bankId, date, -Number(net)],
    )
    .map(({ line_date }) => String(line_date))[0];

/** Refuses to put another entry in the place of one that the bank has shown, unless it moves the same money. */
export function needSameMoney(call: Pick<ReadCall, 'book'>, entryId: string, replacementId: string): void {
  const [before, after] = [entryId, replacementId].map((id) => JSON.stringify(call.book.all(MOVED, [id])));
  if (before !== after) needUnseen(call, entryId);
}

const MOVED = `SELECT l.account_id, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net
  FROM journal_lines l JOIN server_bank_accounts b ON b.account_id = l.account_id
  WHERE l.journal_entry_id = ? GROUP BY l.account_id ORDER BY l.account_id`;
