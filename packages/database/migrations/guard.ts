/** A rule that the book itself keeps, whatever code writes to it. */
export interface Guard {
  name: string;
  /** The event as SQL names it: `INSERT ON sales`, `UPDATE OF warehouse_id ON sales`. */
  before: string;
  /** The condition under which the guard tests anything. */
  when?: string;
  /** What is refused, tested in this order, each with the message that the writer gets. */
  refuse: readonly (readonly [condition: string, message: string])[];
}

function createGuard({ name, before, when, refuse }: Guard): string {
  const tests = refuse.map(
    ([test, message]) => `    WHEN ${test}\n    THEN RAISE(ABORT, '${message.replaceAll("'", "''")}')`,
  );
  return `
CREATE TRIGGER IF NOT EXISTS ${name} BEFORE ${before}${when ? `\nWHEN ${when}` : ''}
BEGIN
  SELECT CASE
${tests.join('\n')}
  END;
END;`;
}

export const createGuards = (guards: readonly Guard[]) => guards.map(createGuard).join('\n');

/** Puts a guard in the place of the one that has its name. */
export const replaceGuards = (guards: readonly Guard[]) =>
  guards.map((guard) => `\nDROP TRIGGER IF EXISTS ${guard.name};${createGuard(guard)}`).join('\n');

/** True when the row names a row that is not there, or belongs to another business. */
export const missing = (table: string, column: string, also = '', row = 'NEW') =>
  `NOT EXISTS (SELECT 1 FROM ${table} WHERE id = ${row}.${column} AND tenant_id = ${row}.tenant_id${also && ` AND ${also}`})`;

/** True when the row names a row that is missing or another business's; a row that names none is in order. */
export const missingIfGiven = (table: string, column: string, also = '', row = 'NEW') =>
  `(${row}.${column} IS NOT NULL AND ${missing(table, column, also, row)})`;

export const notWhole = (...columns: string[]) =>
  columns.map((column) => `typeof(NEW.${column}) <> 'integer'`).join(' OR ');

/** The next pull starts from the first change again, and so fills the columns and tables that came after it. */
export const PULL_AGAIN = 'UPDATE sync_state SET last_pulled_seq = 0;';

export const wholeFrom = (least: 0 | 1, column: string) =>
  `CHECK (typeof(${column}) = 'integer' AND ${column} >= ${least})`;
