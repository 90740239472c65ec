import type { SqlStatements, SqlValue } from '../sqlite-like.ts';
import { entryOf, linesOf } from './account-days.ts';
import { addSums } from './add-sums.ts';

const KEY = 'account_id, party_id';
const add = (rows: string) => addSums('party_sums', KEY, ['lines', 'net_minor'], rows);

/** `from`: the lines that come or go. */
const count = (sign: '+' | '-', line: string, from: string) =>
  add(
    `SELECT ${line}.account_id, ${line}.party_id, ${sign}1, ${sign}(${line}.debit_minor - ${line}.credit_minor) FROM ${from}`,
  );

/** The plus sign keeps SQLite to the lines of the entry. */
const namedLinesOf = (entry: string) => `${linesOf(entry)} AND +l.party_id IS NOT NULL`;

/**
 * Debit less credit of each party on an account, without the entries that the server has replaced. The lines of customers lie all
 * over the book: to read those of years took a phone three seconds. The book keeps the sums itself, as `account_days`.
 * `countPartySums` begins them.
 */
export const partySums = `
CREATE TABLE IF NOT EXISTS party_sums (
  account_id TEXT NOT NULL,
  party_id TEXT NOT NULL,
  lines INTEGER NOT NULL,
  net_minor INTEGER NOT NULL,
  PRIMARY KEY (${KEY})
) WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS party_sums_gain_line AFTER INSERT ON journal_lines WHEN NEW.party_id IS NOT NULL
BEGIN${count('+', 'NEW', entryOf('NEW'))}
END;
CREATE TRIGGER IF NOT EXISTS party_sums_lose_line AFTER DELETE ON journal_lines WHEN OLD.party_id IS NOT NULL
BEGIN${count('-', 'OLD', entryOf('OLD'))}
END;
CREATE TRIGGER IF NOT EXISTS party_sums_gain_entry AFTER INSERT ON journal_entries
BEGIN${count('+', 'l', namedLinesOf('NEW'))}
END;
CREATE TRIGGER IF NOT EXISTS party_sums_lose_entry BEFORE DELETE ON journal_entries
BEGIN${count('-', 'l', namedLinesOf('OLD'))}
END;
CREATE TRIGGER IF NOT EXISTS party_sums_change_entry AFTER UPDATE OF id, state ON journal_entries
WHEN (OLD.id, OLD.state = 'superseded') IS NOT (NEW.id, NEW.state = 'superseded')
BEGIN${count('-', 'l', namedLinesOf('OLD'))}${count('+', 'l', namedLinesOf('NEW'))}
END;
`;

const LINES_AT_ONCE = 200;

/** As the index of the parties has them. */
const PLACE = 'party_id, journal_entry_id, line_no';

const NEXT_LINES = `
  SELECT ${PLACE} FROM journal_lines WHERE party_id IS NOT NULL AND (${PLACE}) > (?, ?, ?)
  ORDER BY ${PLACE} LIMIT ${LINES_AT_ONCE}`;

/** Looks each entry up among the replaced ones, by their index: on a device that has sold for years they are half of all. */
const COUNT_LINES = add(`SELECT account_id, party_id, COUNT(*), SUM(debit_minor - credit_minor) FROM journal_lines l
  WHERE party_id IS NOT NULL AND (${PLACE}) > (?, ?, ?) AND (${PLACE}) <= (?, ?, ?) AND NOT EXISTS (
    SELECT 1 FROM journal_entries e INDEXED BY idx_je_superseded WHERE e.id = l.journal_entry_id AND e.state = 'superseded')
  GROUP BY 1, 2`);

/** Adds up the whole book anew, where it was written without the triggers. Stops between its steps; it is soon done, and tells no part. */
export function* countPartySums(db: SqlStatements): Generator<number> {
  db.exec('DELETE FROM party_sums');
  for (let from: SqlValue[] = ['', '', 0]; ; ) {
    const last = db.all(NEXT_LINES, from).at(-1);
    if (!last) return;
    const to = Object.values(last);
    db.run(COUNT_LINES, [...from, ...to]);
    from = to;
    yield 0;
  }
}
