import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { laterOf } from '../../../packages/shared/calendar-day.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import type { MoneyAccount } from '../money/bank-accounts.ts';
import { keptBackFrom } from './kept-back.ts';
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
  /** Whether it has cleared, or was on its way, goes by which entries fit. A line, or somebody who knows, may say otherwise. */
  readonly isPresumed?: boolean;
}

/**
 * The entries of an account with what became of them at the bank, by their ids. An entry has cleared once its matches come to all
 * of it. Some never stand on a statement as a line, and clear by themselves: the balance with which the account came into the
 * books, an entry that was taken back before the bank saw it, a reversal with the entry that was posted in place of one that the bank had
 * seen, a fee that the bank kept back from what it paid out, as it does with cards, together with what is missing there, and what
 * lies before the first statement, if that begins with the balance of the books, less what was on its way.
 */
export function clearings(
  call: Pick<ReadCall, 'book'>,
  account: MoneyAccount,
  /** One entry alone; whether it was taken back is not told then. */
  entryId?: string,
): ReadonlyMap<string, Clearing> {
  return examine(call, account, entryId).clearings;
}

/** An entry from before the first statement. */
export interface Early {
  readonly id: string;
  readonly date: string;
  readonly reference: string;
  readonly memo: string;
  readonly net: bigint;
}

/**
 * What the first statement leaves open as long as its account was never locked: by how much the books had more than the bank when
 * it began, and the entries that may have been on their way.
 */
export const openAtFirst = (call: Pick<ReadCall, 'book'>, account: MoneyAccount) => examine(call, account).open;

interface Examined {
  readonly clearings: ReadonlyMap<string, Clearing>;
  readonly open?: { readonly day: string; readonly missing: bigint; readonly entries: readonly Early[] };
}

function examine(call: Pick<ReadCall, 'book'>, account: MoneyAccount, entryId?: string): Examined {
  const { book } = call;
  const { id, bank } = account;
  const bankId = bank?.id ?? null;
  const locked = lockedThrough(call, bankId ?? '');
  // SQLite is kept to the lines of the account, and by the plus sign to those of the one entry.
  const rows = book.all(
    `SELECT e.id, e.entry_date, e.reference, e.memo, e.source_type, e.source_id, e.created_at,
       CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net, CAST(COALESCE(m.matched, 0) AS TEXT) AS matched,
       m.day, r.cleared_on, MAX(l.memo) AS line_memo,
       e.source_type = 'opening_balance' OR (e.source_type = 'manual' AND NOT EXISTS (
         SELECT 1 FROM journal_lines o JOIN accounts a ON a.id = o.account_id
         WHERE o.journal_entry_id = e.id AND o.account_id <> ?1 AND a.code <> '${AccountCode.OpeningBalanceEquity}')) AS is_opening
     FROM journal_lines l
     ${entryId ? '' : 'CROSS '}JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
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
    // A journal may have put it right, as long as no statement had confirmed it.
    isOpening: row.is_opening === 1 && (row.source_type === 'opening_balance' || !locked),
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

  const first = locked ? undefined : firstStatement(call, bankId);
  const isEarly = ({ date }: { date: string }) => first !== undefined && date < first.day;
  if (entryId && entries.some(isEarly)) return examine(call, account);

  // What a statement has shown since, the bank didn't have yet; nor, mostly, what was taken back.
  const early = first ? entries.filter((entry) => entry.matched === 0n && (entry.isOpening || isEarly(entry))) : [];
  const lasting = early.filter((entry) => !settled.has(entry.id));
  const beyond = (list: typeof entries) => sum(list.map(({ net }) => net)) - (first?.opening ?? 0n);
  const isExact = beyond(early) === 0n || beyond(lasting) === 0n;
  const moved = lasting.filter(({ isOpening }) => !isOpening);
  const missing = beyond(lasting);
  const said = isExact ? [] : saidOnTheirWay(call, bankId, moved);
  const isSaid = said.length > 0 && sum(said.map(({ net }) => net)) === missing;
  const fitting = isExact || isSaid ? said : explain(moved, missing);
  const onTheirWay = new Set(fitting);
  const brought = new Set(
    beyond(early) === 0n ? early : fitting ? lasting.filter((entry) => !onTheirWay.has(entry)) : [],
  );

  const keptBack = new Set<string>();
  const open = entries.filter(
    (entry) => !entry.lockedOn && !entry.isOpening && !settled.has(entry.id) && !brought.has(entry),
  );
  for (const together of keptBackFrom(call, open)) {
    // They clear on one day, the last on which the bank paid: a part of them alone makes up a balance that it never had.
    const date = together.map(({ day = '' }) => day).reduce(laterOf);
    for (const { id } of together) {
      settled.set(id, date);
      keptBack.add(id);
    }
  }

  const cleared = new Map(
    entries.map((entry): [string, Clearing] => {
      const { date, reference, memo, net, matched, day, lockedOn, isOpening } = entry;
      const about = { date, reference, memo, net };
      if (lockedOn) return [entry.id, { ...about, left: 0n, clearedOn: lockedOn }];
      const left = net - matched;
      // What is posted into a locked time wasn't part of it.
      if (matched === 0n && date > locked) {
        // The statement begins with it, whenever somebody entered it.
        const clearedOn = isOpening && first && !isEarly(entry) ? first.day : date;
        if (isOpening && !settled.has(entry.id)) return [entry.id, { ...about, left: 0n, clearedOn }];
        if (brought.has(entry)) {
          return [entry.id, { ...about, left: isExact ? 0n : left, clearedOn, isPresumed: !isExact }];
        }
      }
      const clearedOn = left === 0n ? (day ?? date) : settled.get(entry.id);
      return [
        entry.id,
        { ...about, left, clearedOn, isPresumed: (!isSaid && onTheirWay.has(entry)) || keptBack.has(entry.id) },
      ];
    }),
  );
  return { clearings: cleared, ...(first && !isExact && { open: { day: first.day, missing, entries: moved } }) };
}

/** What somebody said had not reached the bank when the first statement began. */
function saidOnTheirWay<Entry extends Early>(
  { book }: Pick<ReadCall, 'book'>,
  bankId: string | null,
  entries: Entry[],
) {
  const said = book.all('SELECT entry_id FROM server_bank_on_their_way WHERE bank_account_id = ?', [bankId]);
  const ids = new Set(said.map(({ entry_id }) => entry_id));
  return entries.filter(({ id }) => ids.has(id));
}

/** What is put right by its opposite and a new one, which follows soon. */
const CORRECTED = [
  'manual',
  'expense',
  'payment',
  'payroll_payment',
  'employee_advance',
  'asset_disposal',
  'sale',
  'purchase',
];
const SOON_MS = 3 * 86_400_000;

/** The first statement of an account: the day and the balance with which it begins. */
function firstStatement({ book }: Pick<ReadCall, 'book'>, bankId: string | null) {
  const first = book.get(
    `SELECT period_start, CAST(opening_minor AS TEXT) AS opening FROM server_bank_statements
     WHERE bank_account_id = ? ORDER BY period_start, imported_at LIMIT 1`,
    [bankId],
  );
  return first && { day: String(first.period_start), opening: BigInt(String(first.opening)) };
}

/** Cheques and deposits are on their way for some weeks, and seldom many at once. */
const LATEST = 40;
const MOST = 3;

/** The fewest of the latest entries that come to an amount. */
function explain<Entry extends { date: string; net: bigint }>(
  entries: readonly Entry[],
  amount: bigint,
): Entry[] | undefined {
  const latest = entries.toSorted((one, other) => (one.date < other.date ? 1 : -1)).slice(0, LATEST);
  function find(rest: readonly Entry[], left: bigint, count: number): Entry[] | undefined {
    if (count === 0) return left === 0n ? [] : undefined;
    for (const [at, entry] of rest.entries()) {
      const others = find(rest.slice(at + 1), left - entry.net, count - 1);
      if (others) return [entry, ...others];
    }
    return undefined;
  }
  for (let count = 1; count <= MOST; count += 1) {
    const found = find(latest, amount, count);
    if (found) return found;
  }
  return undefined;
}
