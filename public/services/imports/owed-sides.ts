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

/** What is due to us from a customer is due from us to a supplier, and what was paid ahead stands on the other side. */
const DUE = /^(?:due|dues|owes?|owed|outstanding|unpaid|udh?a+r|baqaya|baa?qi|ادھار|بقایا|باقی)$/i;
const AHEAD = /^(?:(?:paid )?in )?(?:advances?|prepaid|paid ahead|overpaid|peshgi|ایڈوانس|پیشگی)$/i;

/** Reads a word for a side in a list of those who are usually on the side `usual`. */
const sideWords = (usual: Side | undefined) => {
  const plain = (text = ''): string => {
    const word = text.replace(/[()]|balance|amount/gi, '').trim();
    const isDue = DUE.test(word);
    return usual && (isDue || AHEAD.test(word)) ? MARKS[isDue === (usual === 'debit') ? 'debit' : 'credit'] : word;
  };
  const sideOf = (text: string): Side | undefined => sideReader([plain(text)])?.(plain(text));
  return { plain, sideOf };
};

const isFilled = (text = '') => /[1-9]/.test(plainNumber(text));

/**
 * Brings what other columns say of the side to the balance itself. `written` are the headings as the list has them, `usual` is
 * the side of those who are in it.
 */
export function sidesInBalances(rows: string[][], written: readonly string[], usual?: Side): string[][] {
  const [head = [], ...list] = rows;
  const { plain, sideOf } = sideWords(usual);
  const balance = head.indexOf(BALANCE);
  const sides = written.map(sideOf);
  // "Balance" beside "Advance" is what is due.
  if (balance >= 0 && written.some((heading) => AHEAD.test(heading.trim()))) sides[balance] ??= usual;
  const [debit, credit] = [sides.indexOf('debit'), sides.indexOf('credit')];
  // Beside "Udhaar" and "Jama", "Baqaya" is what is left.
  const isSplit =
    sides.filter(Boolean).length === 2 && debit >= 0 && credit >= 0 && [-1, debit, credit].includes(balance);
  if (isSplit && !list.some((row) => isFilled(row[debit]) && isFilled(row[credit]))) {
    return joined(rows, debit, credit, (row) => {
      const side = isFilled(row[debit]) ? 'debit' : 'credit';
      const text = row[side === 'debit' ? debit : credit]?.trim();
      return text ? `${text} ${MARKS[side]}` : '';
    });
  }
  // "Udhaar 1000, jama 300": neither of them is what is left.
  if (isSplit && sideOf(written[balance] ?? '')) {
    return [head.map((name, at) => (at === balance ? (written[at] ?? name) : name)), ...list];
  }
  if (balance < 0) return rows;
  // Who owes nothing has no side: a dash or "Nil" stands there.
  const owing = list.filter((row) => isFilled(row[balance]));
  const told = sideColumn(head, balance, (at, name) =>
    at === balance || OTHERS.includes(name) ? [] : owing.map((row) => plain(row[at])).filter(Boolean),
  );
  return joined(rows, balance, told?.at ?? -1, (row) => {
    const [, amount = '', word = ''] = BEHIND.exec(row[balance]?.trim() ?? '') ?? ['', row[balance]?.trim()];
    const side = sideOf(word) ?? (word || !told ? undefined : told.sideOf(plain(row[told.at])));
    return isFilled(amount) && side ? `${amount} ${MARKS[side]}` : `${amount} ${word}`.trim();
  });
}

/** "1,000 (advance)" */
const BEHIND = /^(.*\d[^\s\p{L}]*)\s*(\(?\p{L}[\p{L}' ]*\)?\.?)$/u;

/** Whether a row heads a column for each side. */
export const headsBothSides = (row: readonly string[]): boolean => {
  const sides = row.map(sideWords(undefined).sideOf);
  return sides.includes('debit') && sides.includes('credit');
};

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
