import type { SqliteLike } from '../sqlite-like.ts';
import { accountIdOf, LINES, OWED } from './ledger.ts';
import { textColumn } from './ledger-columns.ts';

/**
 * What a ledger of any length is drawn from: all its amounts, since each balance needs those before it, and the words of a
 * line when somebody looks at it. Read whole, tens of thousands of sales take several times as long.
 */

export type LedgerOwner = { readonly account: string } | { readonly party: string };

export interface LedgerAmount {
  /** By which `localLedgerWords` finds it, until the book changes. */
  line: number;
  debitMinor: number;
  creditMinor: number;
  isOpening: boolean;
}

export interface LedgerWords {
  line: number;
  entryId: string;
  date: string;
  reference: string | null;
  memo: string | null;
}

/** In the order of the postings. Null for an account that the book doesn't hold. */
export function localLedgerAmounts(db: SqliteLike, owner: LedgerOwner): LedgerAmount[] | null {
  const isAccount = 'account' in owner;
  const id = isAccount ? accountIdOf(db, owner.account) : owner.party;
  if (id === null) return null;
  // One text is read much faster than as many rows.
  const row = db.get(
    `SELECT json_group_array(json_array(line, debit_minor, credit_minor, is_opening)) AS amounts FROM (
       SELECT l.rowid AS line, l.debit_minor, l.credit_minor, e.source_type IS 'opening_balance' AS is_opening
       FROM ${LINES} WHERE ${isAccount ? 'l.account_id = ?' : `l.party_id = ? AND ${OWED}`}
       ORDER BY e.entry_date, e.created_at, l.line_no)`,
    [id],
  );
  const amounts: [number, number, number, number][] = JSON.parse(String(row?.amounts));
  return amounts.map(([line, debitMinor, creditMinor, isOpening]) => ({
    line,
    debitMinor,
    creditMinor,
    isOpening: isOpening === 1,
  }));
}

export function localLedgerWords(db: SqliteLike, lines: readonly number[]): LedgerWords[] {
  const rows = db.all(
    `SELECT l.rowid AS line, e.id, e.entry_date, e.reference, COALESCE(NULLIF(l.memo, ''), e.memo) AS memo
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
     WHERE l.rowid IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(lines)],
  );
  return rows.map(({ line, id, entry_date, reference, memo }) => ({
    line: Number(line),
    entryId: String(id),
    date: String(entry_date),
    reference: textColumn(reference),
    memo: textColumn(memo),
  }));
}
