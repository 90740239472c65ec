import { sum } from '../../shared/decimal.ts';
import { isBroughtIn } from '../brought-in.ts';
import { exactToNumber } from '../posting/exact-amounts.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { accountIdOf, LINES, OWED } from './balances.ts';

/** A posted line of an account or a party, as statements show it. Amounts are minor units. */
export interface StatementRow {
  entryId: string;
  date: string;
  reference: string | null;
  memo: string | null;
  sourceType: string | null;
  /** The notes of the sale that the line comes from or takes back, only in the statement of a customer or supplier. */
  saleNotes?: string | null;
  debitMinor: number;
  creditMinor: number;
  /** Debit less credit, up to and with this row. */
  balanceMinor: number;
}

export interface LedgerRow extends StatementRow {
  partyId: string | null;
}

/** All lines of an account, from the first day on. A long ledger of which only a part is shown: `account-postings.ts`. */
export function localAccountLedger(db: SqliteLike, accountId: string): LedgerRow[] {
  return withBalances(linesOf(db, 'account_id', accountId));
}

/** All lines of the account with this code; null when the book doesn't hold it. */
export function localAccountLedgerByCode(db: SqliteLike, code: string): LedgerRow[] | null {
  const id = accountIdOf(db, code);
  return id === null ? null : localAccountLedger(db, id);
}

/** What is owed by or to the party. An expense that names its supplier is no debt: what was not paid stands beside it. */
export function localPartyStatement(db: SqliteLike, partyId: string): StatementRow[] {
  const notes = new Map(
    db
      .all(
        `SELECT e.id, s.notes FROM ${LINES} LEFT JOIN journal_entries o ON o.id = e.source_id AND e.source_type = 'reversal'
           JOIN sales s ON s.id = COALESCE(o.source_id, e.source_id) AND COALESCE(o.source_type, e.source_type) = 'sale'
         WHERE l.party_id = ? AND s.notes IS NOT NULL`,
        [partyId],
      )
      .map(({ id, notes }) => [String(id), String(notes)]),
  );
  const lines = movingLines(
    linesOf(db, 'party_id', partyId, OWED),
    ([entryId, date, reference, , sourceType, , debit, credit]) => {
      return { entryId, date, reference, sourceType, net: debit - credit };
    },
    ([entryId, date, reference, memo, sourceType, party], debit, credit): LedgerLine => {
      return [entryId, date, reference, memo, sourceType, party, debit, credit];
    },
  );
  return withBalances(lines).map(({ partyId: _, ...row }) => {
    const saleNotes = notes.get(row.entryId);
    return saleNotes === undefined ? row : { ...row, saleNotes };
  });
}

interface ToldLine {
  readonly entryId: string;
  readonly date: string;
  readonly reference: string | null;
  readonly sourceType: string | null;
  readonly net: number;
}

/**
 * The lines of a statement without what only moves between the accounts of one party, such as an advance that is applied: nothing
 * is owed by it, and the old invoice would look as if it were charged again. A credit note, which is split when it is used, stands
 * there with what it comes to on a day, and so does what was paid of a debt that had been given up, which follows what else is owed.
 */
export function movingLines<Line>(
  lines: readonly Line[],
  told: (line: Line) => ToldLine,
  rewritten: (line: Line, debit: number, credit: number) => Line,
): Line[] {
  const isSummed = ({ reference, sourceType, net }: ToldLine) =>
    (/^credit_|^reversal$/.test(sourceType ?? '') && /^CN-\d+$/.test(reference ?? '')) ||
    (/^WO-\d+$/.test(reference ?? '') && (sourceType === 'reversal' ? net < 0 : net > 0));
  const keyOf = (line: ToldLine) => (isSummed(line) ? `${line.date} ${line.reference}` : line.entryId);
  const moved = new Map<string, number>();
  const shown = new Map<string, Line>();
  for (const line of lines) {
    const { net, sourceType } = told(line);
    const key = keyOf(told(line));
    moved.set(key, (moved.get(key) ?? 0) + net);
    // A credit stands where it was given, and what lowered a loss after the money that did.
    if (!shown.has(key) || sourceType === 'write_off') shown.set(key, line);
  }
  return lines.flatMap((line) => {
    const key = keyOf(told(line));
    const net = moved.get(key) ?? 0;
    // Goods that came back, though what they had cost was given up, are no such move.
    if (net === 0 && !/^SRN-/.test(told(line).reference ?? '')) return [];
    if (!isSummed(told(line))) return [line];
    return shown.get(key) === line ? [rewritten(line, Math.max(net, 0), Math.max(-net, 0))] : [];
  });
}

/** What a line was for. Older entries of expenses leave that to the notes of these. */
export const LINE_MEMO = `COALESCE(l.memo, e.memo,
  iif(e.source_type = 'expense', (SELECT notes FROM expenses WHERE id = e.source_id), NULL))`;

/** The columns of a line, in the order of `LedgerLine`. What takes an opening balance back is part of it. */
export const LEDGER_LINE = `e.id, e.entry_date, e.reference, ${LINE_MEMO},
  iif(${isBroughtIn('e')}, 'opening_balance', e.source_type), l.party_id,
  l.debit_minor, l.credit_minor`;

/**
 * The lines of an account or a party in the order of posting, also of entries that a download wrote in one moment. They come as
 * one text: fetched one by one, those of a year's sales would take three times as long.
 */
function linesOf(db: SqliteLike, column: 'account_id' | 'party_id', id: string, condition = 'TRUE'): LedgerLine[] {
  const found = db.get(
    `SELECT json_group_array(json_array(${LEDGER_LINE}) ORDER BY e.entry_date, e.created_at, e.rowid, l.line_no) AS lines
     FROM ${LINES} WHERE l.${column} = ? AND ${condition}`,
    [id],
  );
  return JSON.parse(String(found?.lines));
}

/** Reads lines that follow each other, each with the balance that it leaves. */
export function withBalances(lines: readonly LedgerLine[], opening = 0): LedgerRow[] {
  let balance = opening;
  return lines.map((line) => {
    const row = rowOf(line, 0);
    balance = exactSum('A running balance', balance, row.debitMinor, -row.creditMinor);
    row.balanceMinor = balance;
    return row;
  });
}

export function rowOf(line: LedgerLine, balanceMinor: number): LedgerRow {
  const [entryId, date, reference, memo, sourceType, partyId, debit, credit] = line;
  const [debitMinor, creditMinor] = [exactSum('A debit', debit), exactSum('A credit', credit)];
  return { entryId, date, reference, memo, sourceType, partyId, debitMinor, creditMinor, balanceMinor };
}

type Text = string | null;
export type LedgerLine = [
  entryId: string,
  date: string,
  reference: Text,
  memo: Text,
  sourceType: Text,
  partyId: Text,
  debit: number,
  credit: number,
];

/** The sum of some whole numbers. What a number can't hold is refused. */
export function exactSum(what: string, ...amounts: readonly number[]): number {
  const total = amounts.reduce((sum, amount) => sum + amount, 0);
  return Number.isSafeInteger(total) ? total : exactToNumber(sum(amounts.map(BigInt)), what);
}
