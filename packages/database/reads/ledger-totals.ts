import type { SqliteLike, SqlRow } from '../sqlite-like.ts';
import { minorColumn } from './ledger-columns.ts';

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

const OF_SOME_DAYS = `
  totals AS (
    SELECT l.account_id, COUNT(*) AS lines, SUM(l.debit_minor) AS debit, SUM(l.credit_minor) AS credit,
      SUM(CASE WHEN e.entry_date >= ?3 AND e.source_type IS NOT 'opening_balance'
        THEN l.debit_minor - l.credit_minor ELSE 0 END) AS net
    FROM ${ENTRIES_WITH_LINES} WHERE e.entry_date BETWEEN ?2 AND ?1 GROUP BY l.account_id
  )`;

/** All entries of a book have one tenant, which leads to their indexes. */
export const TENANT = 'tenant_id IN (SELECT tenant_id FROM accounts)';

export const LAST_DAY = '9999-12-31';
const DAYS = `e.${TENANT} AND e.entry_date`;

/** The few entries that the server has replaced. */
const SUPERSEDED = `SELECT id FROM journal_entries WHERE ${TENANT} AND state = 'superseded'`;

/** Those, and what is dated after a day, which is a parameter of the question. */
export const outsideOf = (day: string) =>
  `${SUPERSEDED} UNION ALL SELECT id FROM journal_entries WHERE ${TENANT} AND entry_date > ${day}`;

/** The whole book in a fifth of the time: all lines, but for the few entries that don't count, and the few openings. */
const FROM_THE_BEGINNING = `
  openings AS MATERIALIZED (
    SELECT l.account_id AS opened, SUM(l.debit_minor - l.credit_minor) AS brought
    FROM ${ENTRIES_WITH_LINES} WHERE e.${TENANT} AND e.source_type = 'opening_balance' AND +e.entry_date <= ?1
    GROUP BY l.account_id
  ),
  sums AS (
    SELECT account_id, COUNT(*) AS lines, SUM(debit_minor) AS debit, SUM(credit_minor) AS credit FROM journal_lines
    WHERE journal_entry_id NOT IN (${outsideOf('?1')})
    GROUP BY account_id
  ),
  totals AS (
    SELECT sums.*, debit - credit - COALESCE(brought, 0) AS net FROM sums LEFT JOIN openings ON opened = account_id
  )`;

interface TotalsRange {
  to?: string | undefined;
  period?: { from?: string | undefined };
  /** Leaves out what was posted before this day, which saves most of the work where only a period is wanted. */
  since?: string | undefined;
}

/** The totals of every account that was posted to through a day, by code. */
export function accountTotals(
  db: SqliteLike,
  { to = LAST_DAY, period, since = '' }: TotalsRange = {},
): AccountTotals[] {
  const from = period?.from ?? '';
  if (since !== '') return totalsBy(db, OF_SOME_DAYS, [to, since, from]);
  const totals = totalsBy(db, FROM_THE_BEGINNING, [dayToAsk(db, to)]);
  return from === '' ? totals : ofPeriod(db, totals, { from, to });
}

/** Whoever remembers answers has one for all pages that ask for what there is now, whatever day they name. */
export const dayToAsk = (db: SqliteLike, to: string): string =>
  db.get(`SELECT 1 AS found FROM journal_entries e WHERE ${DAYS} > ? LIMIT 1`, [to]) ? to : LAST_DAY;

/** Entry by entry the whole book takes long: those of the period are added up, or those before it where they are fewer. */
function ofPeriod(db: SqliteLike, totals: AccountTotals[], { from, to }: { from: string; to: string }) {
  const [within, before] = ['BETWEEN ?1 AND ?2', 'BETWEEN ?2 AND ?1 AND e.entry_date <> ?1'] as const;
  const countOf = (days: string, given: readonly string[]) =>
    Number(db.get(`SELECT COUNT(*) AS entries FROM journal_entries e WHERE ${DAYS} ${days}`, given)?.entries);
  const isShort = countOf(within, [from, to]) <= countOf(before, [from, '']);
  const rows = db.all(
    `SELECT l.account_id AS id, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net FROM ${ENTRIES_WITH_LINES}
     WHERE ${DAYS} ${isShort ? within : before} AND e.source_type IS NOT 'opening_balance' GROUP BY l.account_id`,
    [from, isShort ? to : ''],
  );
  const nets = new Map(rows.map(({ id, net }) => [id, minorColumn(net)]));
  return totals.map((account) => {
    const net = nets.get(account.id) ?? 0n;
    return { ...account, periodNet: String(isShort ? net : minorColumn(account.periodNet) - net) };
  });
}

function totalsBy(db: SqliteLike, totals: string, days: readonly string[]): AccountTotals[] {
  const rows = db.all(
    `WITH ${totals}
     SELECT a.id, a.code, a.name, a.type, t.lines,
       CAST(t.debit AS TEXT) AS debit, CAST(t.credit AS TEXT) AS credit, CAST(t.net AS TEXT) AS net
     FROM totals t LEFT JOIN accounts a ON a.id = t.account_id ORDER BY a.code`,
    days,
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
