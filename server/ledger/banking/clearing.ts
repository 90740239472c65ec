import { laterOf } from '../../../packages/shared/calendar-day.ts';
import type { ReadCall } from '../../http/route.ts';
import type { MoneyAccount } from '../money/bank-accounts.ts';
import { lockedThrough, wentBack } from './locks.ts';

/** How far the bank's statements have shown a journal entry. Amounts are its whole effect on the account, in minor units. */
export interface Clearing {
  readonly date: string;
  readonly reference: string;
  readonly memo: string;
  readonly net: bigint;
  /** What no line of a statement stands for yet. */
  readonly left: bigint;
  /** The day of the statement line that completed it; nothing while it is outstanding. */
  readonly clearedOn: string | undefined;
}

/**
 * The entries of an account with what became of them at the bank, by their ids. An entry has cleared once its matches come to all
 * of it. Some never stand on a statement as a line, and clear by themselves: the balance with which the account came into the
 * books, an entry that was taken back before the bank saw it, a reversal with the entry that was posted in place of one that the bank had
 * seen, and what lies before the first statement, if that begins with the very balance of the books.
 */
export function clearings(
  call: Pick<ReadCall, 'book'>,
  { id, bank }: MoneyAccount,
  /** One entry alone; whether it was taken back is not told then. */
  entryId?: string,
): ReadonlyMap<string, Clearing> {
  const { book } = call;
  const bankId = bank?.id ?? null;
  // The plus sign keeps SQLite to the lines of the one entry.
  const rows = book.all(
    `SELECT e.id, e.entry_date, e.reference, e.memo, e.source_type, e.source_id, e.created_at,
       CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net, CAST(COALESCE(m.matched, 0) AS TEXT) AS matched,
       m.day, r.cleared_on, MAX(l.memo) AS line_memo
     FROM journal_lines l
     JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
     LEFT JOIN (
       SELECT entry_id, SUM(bm.amount_minor) AS matched, MAX(bl.line_date) AS day
       FROM server_bank_matches bm JOIN server_bank_lines bl ON bl.id = bm.line_id
       WHERE bm.bank_account_id = ?2 GROUP BY entry_id
     ) m ON m.entry_id = e.id
     LEFT JOIN server_reconciled_entries r ON r.bank_account_id = ?2 AND r.entry_id = e.id
     WHERE ${entryId ? 'e.id = ?3 AND +l.account_id = ?1' : 'l.account_id = ?1'} GROUP BY e.id`,
    entryId ? [id, bankId, entryId] : [id, bankId],
  );
  const text = (value: unknown) => (value == null ? undefined : String(value));
  const entries = rows.map((row) => ({
    id: String(row.id),
    date: String(row.entry_date),
    reference: text(row.reference) ?? '',
    memo: [row.memo, row.line_memo].filter(Boolean).join(' '),
    source: String(row.source_type),
    postedAt: Date.parse(String(row.created_at)),
    isOpening: row.source_type === 'opening_balance',
    takesBack: row.source_type === 'reversal' ? text(row.source_id) : undefined,
    net: BigInt(String(row.net)),
    matched: BigInt(String(row.matched)),
    day: text(row.day),
    lockedOn: text(row.cleared_on),
  }));

  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const settled = new Map<string, string>();
  const settle = (one: { id: string; date: string }, other: { id: string; date: string }) => {
    for (const { id } of [one, other]) settled.set(id, laterOf(one.date, other.date));
  };
  const isSeen = ({ day, lockedOn }: { day?: string | undefined; lockedOn?: string | undefined }) =>
    Boolean(day || lockedOn);
  const corrections = [];
  for (const reversal of entries) {
    const original = byId.get(reversal.takesBack ?? '');
    if (!original || isSeen(reversal)) continue;
    if (!isSeen(original)) settle(original, reversal);
    // What the bank did send back stands on its statement, and so does what was paid anew.
    else if (CORRECTED.includes(original.source) && !wentBack({ book }, bankId ?? '', original)) {
      corrections.push({ original, reversal });
    }
  }
  for (const { original, reversal } of corrections) {
    const replacement = entries.find(
      (entry) =>
        entry.source === original.source &&
        entry.net === original.net &&
        Math.abs(entry.postedAt - reversal.postedAt) < SOON_MS &&
        entry.id !== original.id &&
        !isSeen(entry) &&
        !settled.has(entry.id),
    );
    if (replacement) settle(reversal, replacement);
  }

  const locked = lockedThrough(call, bankId ?? '');
  const [earliest = ''] = entries.map(({ date }) => date).sort();
  const start = locked ? '' : beginning(call, id, bankId, earliest);
  return new Map(
    entries.map((entry) => {
      const { date, reference, memo, net, matched, day, lockedOn } = entry;
      const about = { date, reference, memo, net };
      if (lockedOn) return [entry.id, { ...about, left: 0n, clearedOn: lockedOn }];
      const left = net - matched;
      // What is posted into a locked time wasn't part of it.
      const isBrought = matched === 0n && date > locked && (entry.isOpening || date < start);
      if (isBrought) return [entry.id, { ...about, left: 0n, clearedOn: date }];
      return [entry.id, { ...about, left, clearedOn: left === 0n ? (day ?? date) : settled.get(entry.id) }];
    }),
  );
}

/** What is put right by its opposite and a new one, which follows soon. */
const CORRECTED = ['manual', 'expense', 'payroll_payment'];
const SOON_MS = 3 * 86_400_000;

/**
 * The first day of the first statement, if the books had its opening balance by then. Nobody adds it up where nothing that is
 * asked about lies before that day.
 */
function beginning(
  { book }: Pick<ReadCall, 'book'>,
  accountId: string,
  bankId: string | null,
  earliest: string,
): string {
  const first = book.get(
    `WITH first AS MATERIALIZED (
       SELECT period_start, opening_minor FROM server_bank_statements
       WHERE bank_account_id = ? ORDER BY period_start, imported_at LIMIT 1
     )
     SELECT period_start, opening_minor = (
       SELECT COALESCE(SUM(l.debit_minor - l.credit_minor), 0)
       FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
       WHERE l.account_id = ? AND e.entry_date < period_start
     ) AS agrees FROM first WHERE period_start > ?`,
    [bankId, accountId, earliest],
  );
  return first?.agrees === 1 ? String(first.period_start) : '';
}
