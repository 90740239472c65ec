/*
 * Reads the final journal entries of one tenant: as a filtered list, singly with their lines, and
 * as a list of suspicious manual ones. The list and the search for anomalies share the TOTAL
 * subquery, which relies on the alias e, and the list and the single entry share headOf for the
 * fields they give out. Amounts are cast to text in SQL and turned into major units by majorText
 * only at the end.
 */
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { majorText } from './amounts.ts';
import type { LedgerCall } from './feed.ts';

export interface JournalFilter {
  /** In the reference, the memo or the id. */
  readonly q?: string | undefined;
  /**
   * Both dates are inclusive and are compared as text with entry_date.
   */
  readonly from?: string | undefined;
  readonly to?: string | undefined;
  /**
   * Met as soon as one line of the entry is on an account of this type.
   */
  readonly accountType?: string | undefined;
  /**
   * Compared in minor units with the sum of the entry's debits, bounds included.
   */
  readonly minMinor?: number | undefined;
  readonly maxMinor?: number | undefined;
  /** The kind of document that the entries belong to. */
  readonly sourceType?: string | undefined;
  readonly limit?: number | undefined;
}

/** The latest entries; a person who looks for older ones filters. */
export const MAX_ENTRIES = 500;

/** Posted entries with what they come to, the latest first. */
export function listJournal(call: LedgerCall, filter: JournalFilter = {}) {
  const { book, tenant } = call;
  // Each condition carries its own values, so the placeholders and the flattened values stay in
  // the same order; the limit has to come last.
  const conditions: [sql: string, ...values: SqlValue[]][] = [["e.tenant_id = ? AND e.state = 'final'", tenant.id]];
  if (filter.from) conditions.push(['e.entry_date >= ?', filter.from]);
  if (filter.to) conditions.push(['e.entry_date <= ?', filter.to]);
  if (filter.q) {
    // Escapes the wildcards of LIKE, so that they are searched for as plain characters: 10%
    // becomes %10\%%. The id is compared with the text as typed.
    const like = `%${filter.q.replace(/[\\%_]/g, '\\$&')}%`;
    conditions.push([
      `(e.reference LIKE ? ESCAPE '\\' OR e.memo LIKE ? ESCAPE '\\' OR e.id = ?)`,
      like,
      like,
      filter.q,
    ]);
  }
  if (filter.accountType) {
    const lines =
      'SELECT 1 FROM journal_lines l JOIN accounts a ON a.id = l.account_id WHERE l.journal_entry_id = e.id';
    // EXISTS rather than a join, which would list an entry once for each matching line.
    conditions.push([`EXISTS (${lines} AND a.type = ?)`, filter.accountType]);
  }
  if (filter.sourceType) conditions.push(['e.source_type = ?', filter.sourceType]);
  // Compared with undefined, unlike the text filters, because 0 is a valid bound.
  if (filter.minMinor !== undefined) conditions.push([`${TOTAL} >= ?`, filter.minMinor]);
  if (filter.maxMinor !== undefined) conditions.push([`${TOTAL} <= ?`, filter.maxMinor]);
  // Used twice: inside, it decides which entries the limit keeps; outside, it sorts the result,
  // since IN gives no order. The rowid decides between entries of the same date.
  const latest = 'ORDER BY e.entry_date DESC, e.rowid DESC';
  // Chosen first, so that only the entries of the list are added up.
  const entries = book.all(
    `SELECT e.*, CAST(${TOTAL} AS TEXT) AS total FROM journal_entries e WHERE e.rowid IN
       (SELECT e.rowid FROM journal_entries e WHERE ${conditions.map(([sql]) => sql).join(' AND ')} ${latest} LIMIT ?)
     ${latest}`,
    [...conditions.flatMap(([, ...values]) => values), filter.limit ?? MAX_ENTRIES],
  );
  return entries.map((entry) => ({ ...headOf(entry), total: majorText(call, String(entry.total)) }));
}

/**
 * Adds up the debit side alone, as both sides together would count a balanced entry twice. Any
 * query using it must call journal_entries e.
 */
const TOTAL = '(SELECT SUM(debit_minor) FROM journal_lines WHERE journal_entry_id = e.id)';

/** One posted entry with its lines. */
export function readEntry(call: LedgerCall, id: string) {
  const { book, tenant } = call;
  // An entry of another tenant or one that is not final gives undefined, just like an unknown id.
  const entry = book.get("SELECT * FROM journal_entries WHERE id = ? AND tenant_id = ? AND state = 'final'", [
    id,
    tenant.id,
  ]);
  if (!entry) return undefined;
  // Parties are joined with LEFT JOIN so that lines without one still appear.
  const lines = book.all(
    `SELECT l.line_no, l.account_id, a.code, a.name, l.party_id, p.display_name AS party_name, l.memo,
       CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
     FROM journal_lines l JOIN accounts a ON a.id = l.account_id LEFT JOIN parties p ON p.id = l.party_id
     WHERE l.journal_entry_id = ? ORDER BY l.line_no`,
    [id],
  );
  return {
    ...headOf(entry),
    lines: lines.map(({ debit, credit, ...line }) => ({
      ...line,
      debit: majorText(call, String(debit)),
      credit: majorText(call, String(credit)),
    })),
  };
}

/**
 * The date and the reference go out under two names each, with equal values.
 */
const headOf = ({ id, entry_date, reference, memo, currency, source_type, source_id }: SqlRow) => ({
  id,
  date: entry_date,
  entry_date,
  reference,
  ref: reference,
  memo,
  currency,
  source_type,
  source_id,
});

/**
 * The first hour is included, the last is not: 21:59 gives hour 21 and passes, 22:00 counts as
 * late.
 */
const OFFICE_HOURS = [6, 22] as const;

/** Journals written by hand that look as if they were posted twice, or at an hour at which nobody works. */
export function findAnomalies(call: LedgerCall) {
  const { book, tenant } = call;
  // content joins account, debit and credit of all lines in a fixed order, so two entries with the
  // same lines compare equal however their lines were numbered. Entries that have been reversed
  // are left out, so a corrected duplicate is no longer reported. Only the latest MAX_ENTRIES are
  // compared with each other.
  const entries = book.all(
    `SELECT e.id, e.entry_date, e.reference, e.created_at, CAST(${TOTAL} AS TEXT) AS total,
       (SELECT GROUP_CONCAT(account_id || debit_minor || '/' || credit_minor) FROM
         (SELECT * FROM journal_lines WHERE journal_entry_id = e.id ORDER BY account_id, debit_minor)) AS content
     FROM journal_entries e
     WHERE e.tenant_id = ? AND e.source_type = 'manual' AND e.state = 'final'
       AND NOT EXISTS (SELECT 1 FROM journal_entries r
         WHERE r.tenant_id = e.tenant_id AND r.source_type = 'reversal' AND r.source_id = e.id)
     ORDER BY e.rowid DESC LIMIT ${MAX_ENTRIES}`,
    [tenant.id],
  );
  // The hour is that of the tenant's time zone; h23 makes midnight 0 rather than 24.
  const hour = new Intl.DateTimeFormat('en', { hour: 'numeric', hourCycle: 'h23', timeZone: tenant.timezone });
  const counts = new Map<string, number>();
  // The date is part of the key: the same lines on two different days are no duplicate. Reference
  // and memo do not count.
  const contentOf = (entry: SqlRow) => `${entry.entry_date} ${entry.content}`;
  // Has to run through all entries before the next step, so that every one of a group is reported,
  // including the first.
  for (const entry of entries) counts.set(contentOf(entry), (counts.get(contentOf(entry)) ?? 0) + 1);
  const anomalies = entries.flatMap((entry) => {
    const postedAt = Number(hour.format(new Date(String(entry.created_at))));
    const isTwice = (counts.get(contentOf(entry)) ?? 0) > 1;
    const isLate = postedAt < OFFICE_HOURS[0] || postedAt >= OFFICE_HOURS[1];
    if (!isTwice && !isLate) return [];
    const total = majorText(call, String(entry.total));
    // An entry that is both repeated and late appears once, with the duplicate as its reason.
    return [
      {
        id: entry.id,
        entry_date: entry.entry_date,
        reference: entry.reference,
        debit: total,
        credit: total,
        reason: isTwice ? 'Possible duplicate' : 'Posted outside business hours',
      },
    ];
  });
  return { count: anomalies.length, anomalies };
}
