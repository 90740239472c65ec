/*
 * Ties the lines of bank statements to the journal entries they stand for, whole or in part, and
 * proposes such ties. Each tie is a row in server_bank_matches with a signed amount. What is left
 * of a line is never stored: it is worked out from those rows at each read, so adding or deleting
 * a row is enough to change a line's state. Writing goes through `allocate` and `unmatch`, which
 * also record the change on the bank account; suggestions are only read and offered.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { type BankAccount, findBankAccount } from '../money/bank-accounts.ts';
import { needSame } from '../versions.ts';
import { type Clearing, clearings } from './clearing.ts';
import { needUnlocked } from './locks.ts';

export const listStatements = (call: Call, bankId: string) =>
  call.book.all(
    `SELECT id, period_start, period_end, source_name FROM server_bank_statements
     WHERE bank_account_id = ? ORDER BY period_end DESC, imported_at DESC`,
    [findBankAccount(call, bankId).bank.id],
  );

/**
 * Both amounts are cast to text so that they can be compared as they are, or turned into a bigint
 * without rounding. A line of -5000 with one match of -2000 has the amount '-5000' and '-3000'
 * remaining.
 */
const LINES = `SELECT l.*, CAST(l.amount_minor AS TEXT) AS amount,
    CAST(l.amount_minor - COALESCE((SELECT SUM(m.amount_minor) FROM server_bank_matches m WHERE m.line_id = l.id), 0) AS TEXT)
      AS remaining
  FROM server_bank_lines l`;

export const statementLines = (call: Pick<ReadCall, 'book'>, statementId: string) =>
  linesOf(call, statementId).map((line) => ({
    id: line.id,
    line_date: line.line_date,
    description: line.description,
    external_ref: line.external_ref,
    amount_minor: line.amount,
    remaining_minor: line.remaining,
    status: stateOf(line),
  }));

/**
 * Comparing text is enough, as both values are cast from integers. Zero is asked first, so a line
 * of amount 0 counts as matched.
 */
function stateOf({ amount, remaining }: SqlRow): string {
  if (remaining === '0') return 'matched';
  return remaining === amount ? 'unmatched' : 'partly matched';
}

export const findStatement = ({ book }: Pick<ReadCall, 'book'>, id: string): SqlRow =>
  book.get('SELECT * FROM server_bank_statements WHERE id = ?', [id]) ??
  refuse(404, 'STATEMENT_NOT_FOUND', 'There is no such bank statement.');

/**
 * The statement is looked up first so that an unknown id is refused, while a statement without
 * lines gives an empty list.
 */
function linesOf(call: Pick<ReadCall, 'book'>, statementId: string): SqlRow[] {
  findStatement(call, statementId);
  return call.book.all(`${LINES} WHERE l.statement_id = ? ORDER BY l.line_date, l.line_no`, [statementId]);
}

function findLine({ book }: Pick<ReadCall, 'book'>, id: string): SqlRow {
  const line = book.get(`${LINES} WHERE l.id = ?`, [id]);
  return line ?? refuse(404, 'STATEMENT_LINE_NOT_FOUND', 'There is no such line on a bank statement.');
}

/**
 * The caller brings the id, by which a repeated request is known again. The amount has the sign of
 * the line: below zero for money that went out.
 */
export interface Allocation {
  readonly id: string;
  readonly bank_account_id: string;
  readonly statement_line_id: string;
  readonly journal_entry_id: string;
  readonly amount_minor: number;
}

/** Says which entries a line of a statement stands for. Each allocation counts once, however often it comes. */
export function allocate(call: Call, reason: string, allocations: readonly Allocation[]): void {
  for (const allocation of allocations) {
    const { id, bank_account_id, statement_line_id, journal_entry_id, amount_minor } = allocation;
    const row = {
      bank_account_id,
      line_id: statement_line_id,
      entry_id: journal_entry_id,
      amount_minor,
      reason,
    };
    // An id that is stored already is compared by account, line, entry, amount and reason. The
    // same allocation sent again is passed over, with neither a second row nor a second record of
    // the change.
    const before = call.book.get('SELECT * FROM server_bank_matches WHERE id = ?', [id]);
    if (before && needSame(Object.entries(row).every(([name, value]) => before[name] === value))) continue;

    const account = findBankAccount(call, bank_account_id);
    // Read anew in each round, as an earlier allocation of the same call may have used up part of
    // the line. With 1000 on the line, 600 leaves 400, and a following 500 is refused.
    const line = findLine(call, statement_line_id);
    const entry = clearings(call, account, journal_entry_id).get(journal_entry_id);
    if (line.bank_account_id !== account.bank.id || !entry) {
      refuse(422, 'MATCH_ACCOUNT', 'The statement line and the posting belong to different accounts.');
    }
    needRoom(BigInt(String(line.remaining)), amount_minor, 'This is more than what is left of the statement line.');
    needRoom(entry.left, amount_minor, 'This is more than what is left of the posting.');
    insert(call.book, 'server_bank_matches', {
      id,
      ...row,
      matched_at: call.now.toISOString(),
      matched_by: call.session.personId,
    });
    noteMatch(call, account, line, { reason, matched: String(amount_minor), entry: entry.reference });
  }
}

/**
 * The amount must have the sign of what is left and not go beyond it. With -3000 left, -1 to -3000
 * fit, while 500, 0 and -3001 are refused. With nothing left, no amount fits.
 */
function needRoom(left: bigint, amount: number, refusal: string): void {
  const size = BigInt(amount);
  const isWithin = left > 0n ? size > 0n && size <= left : size < 0n && size >= left;
  if (!isWithin) refuse(409, 'MATCH_AMOUNT', refusal);
}

/** Takes back all that was matched with a line. */
export function unmatch(call: Call, lineId: string, reason: string): { id: string; removed: number } {
  const line = findLine(call, lineId);
  const bankId = String(line.bank_account_id);
  // Has to come before the deletion: it finds the lock through the very matches that are about to
  // go.
  needUnlocked(call, lineId);
  const removed = Number(call.book.get('SELECT COUNT(*) AS n FROM server_bank_matches WHERE line_id = ?', [lineId])?.n);
  // A line without matches is no error, and leaves no record of a change.
  if (removed === 0) return { id: lineId, removed };
  call.book.run('DELETE FROM server_bank_matches WHERE line_id = ?', [lineId]);
  noteMatch(call, findBankAccount(call, bankId), line, { reason, matched: '0' });
  return { id: lineId, removed };
}

/**
 * The change is kept under the bank account, not the line, so the line is named by its day and its
 * description, or by its reference where the description is empty.
 */
const noteMatch = (call: Call, { bank }: BankAccount, line: SqlRow, after: Readonly<Record<string, string>>) =>
  recordChange(call, {
    entity: 'bank_account',
    id: bank.id,
    action: 'update',
    after: { line: [line.line_date, line.description || line.external_ref].join(' '), ...after },
  });

/** An entry and a line of exactly the same amount. */
interface Pair {
  readonly lineId: string;
  readonly journalId: string;
  readonly reason: 'reference' | 'date';
  readonly apart: number;
}

const DAY_MS = 86_400_000;

/** What of a statement's lines and the entries of its account probably belongs together; each is offered once. */
export function suggestMatches(call: ReadCall, statementId: string, days: number): { suggestions: object[] } {
  const lines = linesOf(call, statementId);
  const [first] = lines;
  if (!first) return { suggestions: [] };
  const account = findBankAccount(call, String(first.bank_account_id));
  // Grouped by what is left, sign included, so a line finds its equals without going through all
  // entries. Entries with nothing left are skipped, so a line that is fully matched finds none.
  const open = new Map<string, [id: string, entry: Clearing][]>();
  for (const [id, entry] of clearings(call, account)) {
    // What was taken back before the bank saw it will hardly stand on a statement.
    if (entry.left === 0n || (entry.clearedOn && !entry.isPresumed)) continue;
    const amount = String(entry.left);
    const others = open.get(amount);
    if (others) others.push([id, entry]);
    else open.set(amount, [[id, entry]]);
  }

  const pairs = lines
    .flatMap((line) =>
      (open.get(String(line.remaining)) ?? []).flatMap(([journalId, entry]): Pair[] => {
        // Counts days in either direction. A shared reference lifts the limit of days, but never
        // the need for equal amounts.
        const apart = Math.abs(Date.parse(String(line.line_date)) - Date.parse(entry.date)) / DAY_MS;
        const isNamed = sharesReference(line, entry);
        if (!isNamed && apart > days) return [];
        return [{ lineId: String(line.id), journalId, reason: isNamed ? 'reference' : 'date', apart }];
      }),
    )
    .sort(
      (one, other) =>
        Number(other.reason === 'reference') - Number(one.reason === 'reference') || one.apart - other.apart,
    );
  // Pairs come with shared references first, then by the fewest days apart, and the first to claim
  // a line or an entry keeps it. If one line fits an entry on the same day and another names it
  // nine days later, the second gets it. Line and entry ids share this one set.
  const taken = new Set<string>();
  const chosen = pairs.filter(({ lineId, journalId }) => {
    if (taken.has(lineId) || taken.has(journalId)) return false;
    taken.add(lineId).add(journalId);
    return true;
  });
  // The choice was made by strength; this puts the suggestions back in the order of the statement.
  const order = new Map(lines.map(({ id }, at) => [id, at]));
  return {
    suggestions: chosen
      .sort((one, other) => (order.get(one.lineId) ?? 0) - (order.get(other.lineId) ?? 0))
      .map(({ lineId, journalId, reason }) => ({ lineId, journalId, reason })),
  };
}

/** The number of the cheque stands in the books, or the number of the document on the statement. */
function sharesReference({ external_ref, description }: SqlRow, { reference, memo }: Clearing): boolean {
  const [bank, book] = [String(external_ref), reference].map((text) => text.trim().toLowerCase()) as [string, string];
  // Looks for a whole word of at least three characters. A hyphen belongs to the word, so "104" is
  // not found in "chq-104". A reference with a space in it can agree only by being equal as a
  // whole.
  const holds = (text: string, word: string) =>
    word.length > 2 &&
    text
      .toLowerCase()
      .split(/[^\p{L}\p{N}-]+/u)
      .includes(word);
  return (bank !== '' && bank === book) || holds(memo, bank) || holds(String(description), book);
}
