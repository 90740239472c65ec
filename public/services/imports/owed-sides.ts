import { type Side, sideColumn, sideReader } from '../../shared/ledger-sides.ts';
import { plainNumber } from '../../shared/search-text.ts';
import { inPlaceOf } from '../files/shell-csv.ts';

/** Who owes whom: other programs say so behind the amount, in a column beside it, or by a column for each side. */

export const BALANCE = 'opening_balance';
const OTHERS = ['code', 'name', 'phone', 'sub_classification'];
const MARKS: Readonly<Record<Side, string>> = { debit: 'Dr', credit: 'Cr' };
const MARK = /(?<!\p{L})(?:(dr|debit)|cr|credit)(?!\p{L})\.?/iu;

/** An amount without its mark, and the side that this named. */
export function markedAmount(text: string): { readonly amount: string; readonly side: Side | undefined } {
  const [mark = '', debit] = MARK.exec(text) ?? [];
  return { amount: text.replace(mark, '').trim(), side: mark ? (debit ? 'debit' : 'credit') : undefined };
}

const isFilled = (text = '') => /[1-9]/.test(plainNumber(text));

/** Brings what other columns say of the side to the balance itself. `written` are the headings as the list has them. */
export function sidesInBalances(rows: string[][], written: readonly string[]): string[][] {
  const [head = [], ...list] = rows;
  const column = (at: number) => list.map((row) => row[at]?.trim()).filter(Boolean);
  const balance = head.indexOf(BALANCE);
  const sides = written.map(sideOfHeading);
  const [debit, credit] = [sides.indexOf('debit'), sides.indexOf('credit')];
  const isSplit = debit >= 0 && credit >= 0 && [-1, debit, credit].includes(balance);
  if (isSplit && !list.some((row) => isFilled(row[debit]) && isFilled(row[credit]))) {
    return joined(rows, debit, credit, (row) => {
      const side = isFilled(row[debit]) ? 'debit' : 'credit';
      const text = row[side === 'debit' ? debit : credit]?.trim();
      return text ? `${text} ${MARKS[side]}` : '';
    });
  }
  const told = sideColumn(head, balance, (at, name) => (OTHERS.includes(name) ? [] : column(at)));
  if (balance < 0 || !told) return rows;
  return joined(rows, balance, told.at, (row) => {
    const [amount = '', side] = [row[balance]?.trim(), told.sideOf(row[told.at])];
    return isFilled(amount) && side && !markedAmount(amount).side ? `${amount} ${MARKS[side]}` : amount;
  });
}

function sideOfHeading(heading: string): Side | undefined {
  const word = heading.replace(/balance|amount/gi, '');
  return sideReader([word])?.(word);
}

/** The rows with one column in place of two. */
function joined([head = [], ...list]: string[][], kept: number, dropped: number, say: (row: string[]) => string) {
  const join = (row: string[], text: string) =>
    inPlaceOf(
      row,
      Array.from({ length: Math.max(row.length, kept + 1) }, (_, at) => (at === kept ? text : (row[at] ?? ''))).filter(
        (_, at) => at !== dropped,
      ),
    );
  return [join(head, BALANCE), ...list.map((row) => join(row, say(row)))];
}
