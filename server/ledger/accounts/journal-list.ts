/*
 * Reads journal entries in three ways: as a list to search and filter, singly with their lines,
 * and as a check of handwritten ones for likely mistakes. All three take only entries in the state
 * 'final' and turn minor units into text through `majorText`. The list and the check share the SQL
 * pieces for heading and total, while the list and the single entry share `headOf`. Nothing here
 * writes to the book.
 */
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { LONGEST_TEXT } from '../../../packages/shared/text-lengths.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { JournalRow } from '../../../public/services/journal-values.ts';
import { listOf } from '../../http/list.ts';
import { oneOf, text } from '../../http/read.ts';
import { amount, majorText, minorOf } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { ACCOUNT_TYPES } from './accounts.ts';
import { reversalOf } from './journal.ts';

/**
 * Refers to the outer query's row as `r`, so a query that uses it must give `journal_entries` that
 * alias. Debits suffice, since both sides of an entry come to the same.
 */
const TOTAL = '(SELECT SUM(debit_minor) FROM journal_lines WHERE journal_entry_id = r.id)';

/** Earlier releases took texts of any length from devices: a thousand of those would fill the memory. */
const MEMO = `substr(r.memo, 1, ${LONGEST_TEXT}) AS memo`;
const HEAD = `r.id, r.entry_date, substr(r.reference, 1, ${LONGEST_TEXT}) AS reference, ${MEMO}, r.currency, r.source_type, r.source_id`;

/** Posted entries with what they come to. */
export const JOURNAL = listOf(
  'journal_entries',
  {
    columns: `${HEAD}, CAST(${TOTAL} AS TEXT) AS total, EXISTS (SELECT 1 FROM journal_entries e
      WHERE e.tenant_id = r.tenant_id AND e.source_type = 'reversal' AND e.source_id = r.id) AS is_reversed`,
    // The plus sign keeps SQLite to the index of the days.
    where: "+r.state = 'final'",
    search: ['r.reference', 'r.memo'],
    codes: ['r.id'],
    day: 'r.entry_date',
    filters: {
      account_type: [
        oneOf(...ACCOUNT_TYPES),
        `EXISTS (SELECT 1 FROM journal_lines l JOIN accounts a ON a.id = l.account_id
        WHERE l.journal_entry_id = r.id AND a.type = ?)`,
      ],
      /** The kind of document that the entries belong to. */
      source_type: [text(40), 'r.source_type = ?'],
      min_amount: [amount, `${TOTAL} >= ?`, minorOf],
      max_amount: [amount, `${TOTAL} <= ?`, minorOf],
    },
  },
  (call) =>
    (entry): ReadAs<JournalRow> => ({
      ...headOf(entry),
      is_reversed: entry.is_reversed === 1,
      total: majorText(call, String(entry.total)),
    }),
);

/** One posted entry with its lines. */
export function readEntry(call: LedgerCall, id: string) {
  const { book, tenant } = call;
  // An entry of another tenant or in another state reads like one that doesn't exist. Unlike the
  // list, this takes the memo and reference at full length.
  const entry = book.get("SELECT * FROM journal_entries WHERE id = ? AND tenant_id = ? AND state = 'final'", [
    id,
    tenant.id,
  ]);
  if (!entry) return undefined;
  // The left join keeps lines that name no party. Amounts come as text because a JavaScript number
  // is exact only up to 2^53.
  const lines = book.all(
    `SELECT l.line_no, l.account_id, a.code, a.name, l.party_id, p.display_name AS party_name, l.memo,
       CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
     FROM journal_lines l JOIN accounts a ON a.id = l.account_id LEFT JOIN parties p ON p.id = l.party_id
     WHERE l.journal_entry_id = ? ORDER BY l.line_no`,
    [id],
  );
  return {
    ...headOf(entry),
    is_reversed: reversalOf(call, id) !== undefined,
    lines: lines.map(({ debit, credit, ...line }) => ({
      ...line,
      debit: majorText(call, String(debit)),
      credit: majorText(call, String(credit)),
    })),
  };
}

/**
 * Picks fields by name, so further columns of a `SELECT *` don't reach the answer. Day and
 * reference each go out under two names with the same value.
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

/** Shops close late, and their books are done after that. */
const AT_NIGHT = [1, 5] as const;
/**
 * Counts back from the newest row, so a duplicate is noticed only if both entries are among these.
 */
const MOST_CHECKED = 500;

/** Journals written by hand that look as if they were posted twice, or at an hour at which nobody works. */
export function findAnomalies(call: LedgerCall) {
  const { book, tenant } = call;
  // `content` is a fingerprint of the lines, sorted so that their order in the entry doesn't
  // matter: 500 from account B to account A gives "A500/0,B0/500". Reversed entries stay out, so
  // once one of a pair is taken back, the other is no longer reported as its double.
  const entries = book.all(
    `SELECT ${HEAD}, r.created_at, CAST(${TOTAL} AS TEXT) AS total,
       (SELECT GROUP_CONCAT(account_id || COALESCE(party_id, '') || debit_minor || '/' || credit_minor) FROM
         (SELECT * FROM journal_lines WHERE journal_entry_id = r.id ORDER BY account_id, party_id, debit_minor)) AS content
     FROM journal_entries r
     WHERE r.tenant_id = ? AND r.source_type = 'manual' AND r.state = 'final'
       AND NOT EXISTS (SELECT 1 FROM journal_entries e
         WHERE e.tenant_id = r.tenant_id AND e.source_type = 'reversal' AND e.source_id = r.id)
     ORDER BY r.rowid DESC LIMIT ${MOST_CHECKED}`,
    [tenant.id],
  );
  // The hour is that of the business's own time zone, and `h23` makes midnight 0 rather than 24.
  const hour = new Intl.DateTimeFormat('en', { hour: 'numeric', hourCycle: 'h23', timeZone: tenant.timezone });
  const counts = new Map<string, number>();
  // Two payments of one day that are told apart in words are two.
  const contentOf = ({ entry_date, content, memo }: SqlRow) => `${entry_date} ${content} ${memo ?? ''}`;
  // Counting comes before judging, so that each entry of a pair is marked and not just the second.
  for (const entry of entries) counts.set(contentOf(entry), (counts.get(contentOf(entry)) ?? 0) + 1);
  const anomalies = entries.flatMap((entry) => {
    const postedAt = Number(hour.format(new Date(String(entry.created_at))));
    const isTwice = (counts.get(contentOf(entry)) ?? 0) > 1;
    // The end is exclusive: 04:59 is late, 05:00 is not, and neither is 00:30.
    const isLate = postedAt >= AT_NIGHT[0] && postedAt < AT_NIGHT[1];
    if (!isTwice && !isLate) return [];
    const total = majorText(call, String(entry.total));
    return [
      {
        id: entry.id,
        entry_date: entry.entry_date,
        reference: entry.reference,
        debit: total,
        credit: total,
        reason: isTwice ? 'Possible duplicate' : 'Posted outside business hours',
        /** An hour is no error. */
        is_error: isTwice,
      },
    ];
  });
  // Counts only the likely duplicates: two equal entries and a single one posted at 03:00 give
  // three anomalies but a count of 2.
  return { count: anomalies.filter(({ is_error }) => is_error).length, anomalies };
}
