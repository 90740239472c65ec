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
  /** Debit less credit of the period that was asked for, without opening balances. */
  periodNet: string;
  /** How many lines were posted to it. */
  lines: number;
}

/**
 * The lines that count, read entry by entry. Left to itself SQLite would read them account by account, all over the book,
 * which takes several times as long.
 */
export const ENTRIES_WITH_LINES =
  "journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id AND e.state <> 'superseded'";

export const LAST_DAY = '9999-12-31';

interface TotalsRange {
  to?: string | undefined;
  period?: { from?: string | undefined };
  /** Leaves out what was posted before this day. */
  since?: string | undefined;
}

/** The totals of every account that was posted to through a day, by code. The book keeps what each day brought. */
export function accountTotals(
  db: SqliteLike,
  { to = LAST_DAY, period, since = '' }: TotalsRange = {},
): AccountTotals[] {
  const rows = db.all(
    `SELECT a.id, a.code, a.name, a.type, t.* FROM (
       SELECT account_id, SUM(lines) AS lines,
         CAST(SUM(debit_minor) AS TEXT) AS debit, CAST(SUM(credit_minor) AS TEXT) AS credit,
         CAST(SUM(iif(entry_date >= ?3 AND NOT is_opening, debit_minor - credit_minor, 0)) AS TEXT) AS net
       FROM account_days WHERE entry_date BETWEEN ?1 AND ?2 GROUP BY account_id
     ) t LEFT JOIN accounts a ON a.id = t.account_id WHERE t.lines > 0 ORDER BY a.code`,
    [since, to, period?.from ?? ''],
  );
  return rows.map((row) => {
    if (row.id === null) throw new Error('Canonical journal line has no account');
    const { debit, credit, net, lines } = row;
    const sums = { debit: String(debit), credit: String(credit), periodNet: String(net) };
    return { ...readAccount(row), ...sums, lines: Number(lines) };
  });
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
