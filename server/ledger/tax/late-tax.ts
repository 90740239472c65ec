import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { COUNTS_LATER, type FiledReturn, taxDay } from '../../../public/shared/filed-returns.ts';
import { inEnglish, type Reason } from '../../../public/shared/fill-message.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';
import { wake } from '../sync/listeners.ts';
import { POSTED_TAX_ACCOUNTS } from './tax-accounts.ts';

/**
 * What is entered for days whose tax return is filed keeps its date, and its tax counts in the first return that is still open.
 * That is settled as it is posted: no later filing moves it, so it is in exactly one.
 */
export const lateTaxMigration: Migration = {
  id: '2027-01-01 late tax',
  sql: `
    CREATE TABLE server_late_tax (entry_id TEXT PRIMARY KEY, counts_on TEXT NOT NULL) WITHOUT ROWID;
    CREATE INDEX server_late_tax_days ON server_late_tax (counts_on)`,
  run(book) {
    // Earlier releases had it in no return, unless that for its day was filed once more.
    const late = book.all(
      `SELECT e.id, e.entry_date AS day FROM server_compliance_versions f JOIN journal_entries e
         ON e.entry_date BETWEEN f.data ->> '$.period_start' AND f.data ->> '$.period_end'
       WHERE f.kind = 'filing_evidence' AND f.state = 'filed' GROUP BY e.id HAVING e.created_at > MAX(f.created_at)`,
    );
    for (const { id, day } of late) keepLate(book, String(id), String(day));
  },
};

export const outlivedFilingsMigration: Migration = {
  id: '2027-01-01 filings outlived',
  sql: `
    -- What was filed by books that were cleared since, or replaced by an older backup: what is entered again was in it.
    CREATE TABLE server_outlived_filings (case_id TEXT PRIMARY KEY) WITHOUT ROWID`,
};

/** To be called once other books have taken the place of those by which these were filed. */
export function outliveFilings(book: SqliteLike, caseIds: readonly string[]): void {
  for (const id of caseIds) book.run('INSERT INTO server_outlived_filings VALUES (?) ON CONFLICT DO NOTHING', [id]);
}

/** Gives back what returns had taken that earlier releases took as filed though their days were still to come. */
export const filedDaysMigration: Migration = { id: '2027-01-02 days that can be filed', run: settleLateTax };

/**
 * The days whose return is filed, for a question. Only those count that were over when that was recorded, wherever the business is:
 * somebody may have mistyped the last one.
 */
export const FILED_RETURNS = `
  SELECT data ->> '$.period_start' AS first_day, case_id, MIN(data ->> '$.period_end', (
      SELECT date(MIN(created_at), '+14 hours', '-1 day') FROM server_compliance_versions v
      WHERE v.case_id = c.case_id AND v.state = 'filed')) AS last_day
    FROM server_compliance_cases c WHERE kind = 'filing_evidence' AND state IN ('filed', 'acknowledged')
  UNION SELECT from_day, '', to_day FROM server_uk_vat_reported`;

/** Those for whose days something can come late. */
export const filedReturns = (book: SqliteLike): FiledReturn[] =>
  book
    .all(`SELECT * FROM (${FILED_RETURNS}) WHERE case_id NOT IN (SELECT case_id FROM server_outlived_filings)`)
    .map(({ first_day, last_day }) => ({ from: String(first_day), to: String(last_day) }));

/** The ids of the entries whose tax counts in a period, `?2` to `?3`. */
export const TAXED_ENTRIES = `
  SELECT id FROM journal_entries WHERE entry_date BETWEEN ?2 AND ?3
  EXCEPT SELECT entry_id FROM server_late_tax
  UNION SELECT entry_id FROM server_late_tax WHERE counts_on BETWEEN ?2 AND ?3`;

/** Keeps where the tax of an entry counts. To be called for every one that is posted; who only tries it out reads of it. */
export function keepLateTax({ book, tenant, isRehearsal, warnings }: LedgerCall, entryId: string): void {
  const entry = book.get('SELECT entry_date AS day FROM journal_entries WHERE id = ?', [entryId]);
  const date = keepLate(book, entryId, String(entry?.day));
  // Devices read it together with the taxes.
  if (date) wake(tenant.id, 'tax');
  if (!date || !isRehearsal) return;
  const { input, output } = POSTED_TAX_ACCOUNTS;
  const hasTax = book.get(
    `SELECT 1 FROM journal_lines l WHERE l.tenant_id = ?1 AND l.journal_entry_id = ?2
       AND (l.account_id IN (${input}) OR l.account_id IN (${output}))`,
    [tenant.id, entryId],
  );
  const phrase: Reason = [COUNTS_LATER, { date }];
  if (hasTax) warnings?.push({ message: inEnglish(phrase), phrase });
}

/**
 * Lets what was posted after an entry, and would count in a return that is filed by now, count in the first one that is still open.
 * False where there is nothing.
 */
export function countLater(book: SqliteLike, { from, to }: FiledReturn, lastEntry: string): boolean {
  const filed = filedReturns(book);
  const since = book.all(
    `SELECT e.id, COALESCE(l.counts_on, e.entry_date) AS day FROM journal_entries e
     LEFT JOIN server_late_tax l ON l.entry_id = e.id
     WHERE e.rowid > (SELECT rowid FROM journal_entries WHERE id = ?) AND COALESCE(l.counts_on, e.entry_date) BETWEEN ? AND ?`,
    [lastEntry, from, to],
  );
  for (const { id, day } of since) {
    book.run('INSERT INTO server_late_tax VALUES (?, ?) ON CONFLICT DO UPDATE SET counts_on = excluded.counts_on', [
      String(id),
      taxDay(filed, String(day)),
    ]);
  }
  return since.length > 0;
}

/**
 * Settles anew where late tax counts, once a filing turns out never to have been. What a return has that is filed stays in it; what
 * was filed meanwhile lacks the rest.
 */
export function settleLateTax(book: SqliteLike): void {
  const filed = filedReturns(book);
  const late = book.all(
    'SELECT l.entry_id, l.counts_on, e.entry_date FROM server_late_tax l JOIN journal_entries e ON e.id = l.entry_id',
  );
  for (const { entry_id, counts_on, entry_date } of late) {
    if (taxDay(filed, String(counts_on)) !== counts_on) continue;
    book.run('DELETE FROM server_late_tax WHERE entry_id = ?', [String(entry_id)]);
    keepLate(book, String(entry_id), String(entry_date));
  }
}

function keepLate(book: SqliteLike, entryId: string, day: string): string | undefined {
  const countsOn = taxDay(filedReturns(book), day);
  if (countsOn === day) return undefined;
  book.run('INSERT INTO server_late_tax VALUES (?, ?) ON CONFLICT DO NOTHING', [entryId, countsOn]);
  return countsOn;
}
