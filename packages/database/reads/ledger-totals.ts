import type { SqliteLike, SqlRow } from '../sqlite-like.ts';

export interface Account {
  id: string;
  code: string;
  name: string;
  type: string;
}

/** What was posted to an account. Amounts are minor units as text, as the book adds them up. */
export interface AccountTotals extends Account {
  debit: string;
  credit: string;
  /** Debit less credit of the period that was asked for, without opening balances; 0 when none was. */
  periodNet: string;
}

/**
 * The totals of every account that was posted to through a day, by code. In a large book this way takes half as long as
 * others: the lines are read as they lie, not by an index, and their entries looked up in lists that SQLite makes once.
 */
export function accountTotals(
  db: SqliteLike,
  { to = '9999-12-31', period }: { to?: string | undefined; period?: { from?: string | undefined } } = {},
): AccountTotals[] {
  const from = period?.from;
  const rows = db.all(
    `WITH totals AS (
       SELECT l.account_id, SUM(l.debit_minor) AS debit, SUM(l.credit_minor) AS credit,
         ${period ? netOfPeriod(from) : '0'} AS net
       FROM journal_lines l NOT INDEXED
       WHERE l.journal_entry_id NOT IN (SELECT id FROM journal_entries WHERE state = 'superseded' OR entry_date > ?1)
       GROUP BY l.account_id
     )
     SELECT a.id, a.code, a.name, a.type,
       CAST(t.debit AS TEXT) AS debit, CAST(t.credit AS TEXT) AS credit, CAST(t.net AS TEXT) AS net
     FROM totals t LEFT JOIN accounts a ON a.id = t.account_id ORDER BY a.code`,
    from === undefined ? [to] : [to, from],
  );
  return rows.map((row) => {
    if (row.id === null) throw new Error('Canonical journal line has no account');
    const { debit, credit, net } = row;
    return { ...readAccount(row), debit: String(debit), credit: String(credit), periodNet: String(net) };
  });
}

/** The shorter list is the faster one: the entries of the period, or without a beginning those that never count. */
function netOfPeriod(from: string | undefined): string {
  const isIn =
    from === undefined
      ? "NOT IN (SELECT id FROM journal_entries WHERE source_type = 'opening_balance')"
      : "IN (SELECT id FROM journal_entries WHERE entry_date >= ?2 AND source_type IS NOT 'opening_balance')";
  return `SUM(CASE WHEN l.journal_entry_id ${isIn} THEN l.debit_minor - l.credit_minor ELSE 0 END)`;
}

export function chart(db: SqliteLike): Account[] {
  return db.all('SELECT id, code, name, type FROM accounts ORDER BY code').map(readAccount);
}

const readAccount = ({ id, code, name, type }: SqlRow): Account => ({
  id: String(id),
  code: String(code),
  name: String(name),
  type: String(type),
});
