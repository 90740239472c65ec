import { isBroughtIn } from '../brought-in.ts';
import type { SqlStatements } from '../sqlite-like.ts';
import { addSums } from './add-sums.ts';

const KEY = 'account_id, entry_date, currency, is_opening';
const SUMS = ['lines', 'debit_lines', 'credit_lines', 'debit_minor', 'credit_minor'];

const keyOf = (line: string, entry: string) =>
  `${line}.account_id, ${entry}.entry_date, ${entry}.currency, ${isBroughtIn(entry)}`;
const sumsOf = (line: string) => [
  '1',
  `${line}.debit_minor <> 0`,
  `${line}.credit_minor <> 0`,
  `${line}.debit_minor`,
  `${line}.credit_minor`,
];

const add = (rows: string) => addSums('account_days', KEY, SUMS, rows);

/** `from`: the lines that come or go, each with its entry. */
const count = (sign: '+' | '-', line: string, entry: string, from: string) =>
  add(`SELECT ${keyOf(line, entry)}, ${sumsOf(line)
    .map((sum) => `${sign}(${sum})`)
    .join(', ')}
  FROM ${from}`);

export const entryOf = (line: string) =>
  `journal_entries e WHERE e.id = ${line}.journal_entry_id AND e.state <> 'superseded'`;
export const linesOf = (entry: string) =>
  `journal_lines l WHERE l.journal_entry_id = ${entry}.id AND ${entry}.state <> 'superseded'`;

const ENTRIES_AT_ONCE = 1_000;

const NEXT_ENTRIES = `
  SELECT MAX(id) AS last FROM (SELECT rowid AS id FROM journal_entries WHERE rowid > ? ORDER BY rowid LIMIT ${ENTRIES_AT_ONCE})`;

const countWhere = (condition: string) =>
  add(`SELECT ${keyOf('l', 'e')}, ${sumsOf('l')
    .map((sum) => `SUM(${sum})`)
    .join(', ')}
  FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
  WHERE e.state <> 'superseded' AND ${condition} GROUP BY 1, 2, 3, 4`);

const COUNT_ENTRIES = countWhere('e.rowid > ? AND e.rowid <= ?');

/** Adds up the whole book anew, where it was written without the triggers. Stops between its steps, and tells how far it is, up to 1. */
export function* countAccountDays(db: SqlStatements): Generator<number> {
  const newest = Number(db.get('SELECT MAX(rowid) AS newest FROM journal_entries')?.newest);
  db.exec('DELETE FROM account_days');
  for (let from = 0; ; ) {
    const last = db.get(NEXT_ENTRIES, [from])?.last ?? null;
    if (last === null) return;
    db.run(COUNT_ENTRIES, [from, last]);
    from = Number(last);
    yield from / newest;
  }
}

/**
 * What each day brought to an account, without the entries that the server has replaced. Nearly every page with figures asks for
 * sums of accounts, and those of years of sales kept a phone busy for half a second. The book itself keeps them, whatever writes
 * to it, and undoes them with what is undone. `countAccountDays` begins them.
 */
export const accountDays = `
CREATE TABLE IF NOT EXISTS account_days (
  account_id TEXT NOT NULL,
  entry_date TEXT NOT NULL,
  currency TEXT NOT NULL,
  is_opening INTEGER NOT NULL,
${SUMS.map((sum) => `  ${sum} INTEGER NOT NULL,`).join('\n')}
  PRIMARY KEY (${KEY})
) WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS account_days_gain_line AFTER INSERT ON journal_lines
BEGIN${count('+', 'NEW', 'e', entryOf('NEW'))}
END;
CREATE TRIGGER IF NOT EXISTS account_days_lose_line AFTER DELETE ON journal_lines
BEGIN${count('-', 'OLD', 'e', entryOf('OLD'))}
END;
CREATE TRIGGER IF NOT EXISTS account_days_gain_entry AFTER INSERT ON journal_entries
BEGIN${count('+', 'l', 'NEW', linesOf('NEW'))}
END;
CREATE TRIGGER IF NOT EXISTS account_days_lose_entry BEFORE DELETE ON journal_entries
BEGIN${count('-', 'l', 'OLD', linesOf('OLD'))}
END;
CREATE TRIGGER IF NOT EXISTS account_days_change_entry AFTER UPDATE OF id, entry_date, currency, source_type, source_id, state ON journal_entries
WHEN (OLD.id, OLD.entry_date, OLD.currency, OLD.source_type, OLD.source_id, OLD.state = 'superseded')
  IS NOT (NEW.id, NEW.entry_date, NEW.currency, NEW.source_type, NEW.source_id, NEW.state = 'superseded')
BEGIN${count('-', 'l', 'OLD', linesOf('OLD'))}${count('+', 'l', 'NEW', linesOf('NEW'))}
END;
`;

const TAKEN_BACK = `entry_date IN (SELECT r.entry_date FROM journal_entries o JOIN journal_entries r
    ON r.source_type = 'reversal' AND r.source_id = o.id WHERE o.source_type = 'opening_balance')`;

/** Counts the days anew on which an opening balance was taken back: that had stood there as if the day had earned or spent it. */
export const openingsTakenBack = `${['gain_line', 'lose_line', 'gain_entry', 'lose_entry', 'change_entry']
  .map((name) => `DROP TRIGGER IF EXISTS account_days_${name};`)
  .join('\n')}
${accountDays}
DELETE FROM account_days WHERE ${TAKEN_BACK};
${countWhere(`e.${TAKEN_BACK}`)}
`;
