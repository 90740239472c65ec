import { createHash } from 'node:crypto';
import { LOCAL_SCHEMA_VERSION, schemaVersion } from '../../../packages/database/migrations.ts';
import type { SqliteLike, SqlValue } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { inEnglish, type Reason } from '../../../public/shared/fill-message.ts';
import { piecesOf } from '../../http/json.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { takeTurns } from '../../http/turns.ts';
import type { BookForm } from '../../store/businesses.ts';
import { bookTables, columnsOf } from './book-tables.ts';

/** A business's books as a file that a person keeps. It holds nothing by which anybody could sign in. */
export interface Backup extends BookForm {
  readonly format: typeof FORMAT;
  readonly tenant_id: string;
  readonly business_name: string;
  readonly currency: string;
  readonly created_at: string;
  readonly row_count: number;
  readonly data: Readonly<Record<string, TableRows>>;
  /** SHA-256 of everything else. */
  readonly checksum: string;
}

interface TableRows {
  readonly columns: readonly string[];
  /** Whole numbers stand as text: JSON would round the large ones. */
  readonly rows: readonly (readonly SqlValue[])[];
}

const FORMAT = 'zarlen-backup-v1';
const ROWS_AT_ONCE = 500;

/** Of a book to which nothing is written meanwhile. */
export async function makeBackup({ book, tenant, now }: ReadCall): Promise<Backup> {
  const letOthers = takeTurns();
  const data: Record<string, TableRows> = {};
  for (const table of bookTables(book)) {
    data[table] = readTable(book, table);
    await letOthers();
  }
  const content = {
    format: FORMAT,
    tenant_id: tenant.id,
    business_name: tenant.name,
    currency: tenant.currency,
    created_at: momentOf(book, now),
    schema: schemaVersion(book),
    steps: book.all('SELECT id FROM server_migrations ORDER BY id').map(({ id }) => String(id)),
    row_count: countRows(data),
    data,
  } as const;
  return { ...content, checksum: await checksumOf(content) };
}

/**
 * Others may have written between the question and this reading, or by a clock that was ahead. What is in the books must not
 * count as having come after them: a restore forgets the answers of that, and it could be posted twice.
 */
function momentOf(book: SqliteLike, asked: Date): string {
  const later = "SELECT MAX(COALESCE(MAX(accepted_at), ''), ?) AS moment FROM server_submissions";
  return String(book.get(later, [asked.toISOString()])?.moment);
}

/** A sentence that says why a backup can't be restored. */
export class BackupProblem extends Error {
  readonly reason: Reason;

  constructor(reason: Reason, options?: ErrorOptions) {
    super(inEnglish(reason), options);
    this.reason = reason;
  }
}

/** The file, where it is whole, of this business and of a release that this one knows. */
export async function readBackup({ tenant, book }: Call, content: unknown): Promise<Backup> {
  if (!isBackup(content)) throw new BackupProblem('This file is not a backup of Zarlen, or it is not complete.');
  const { checksum, ...checked } = content;
  if (checksum !== (await checksumOf(checked)) || content.row_count !== countRows(content.data)) {
    throw new BackupProblem('This file was changed or damaged since it was saved.');
  }
  if (content.tenant_id !== tenant.id) throw new BackupProblem('This backup belongs to another business.');
  if (content.currency !== tenant.currency)
    throw new BackupProblem(['This backup is in {currency}.', { currency: content.currency }]);
  const known = new Set(book.all('SELECT id FROM server_migrations').map(({ id }) => id));
  if (content.schema > LOCAL_SCHEMA_VERSION || content.steps.some((step) => !known.has(step))) {
    throw new BackupProblem('This backup was made by a newer release. Update the server first.');
  }
  return content;
}

function isBackup(value: unknown): value is Backup {
  if (!isRecord(value) || value.format !== FORMAT || !isRecord(value.data)) return false;
  const { tenant_id, currency, created_at, checksum, schema, steps, row_count, data } = value;
  return (
    [tenant_id, currency, checksum].every((text) => typeof text === 'string') &&
    !Number.isNaN(Date.parse(String(created_at))) &&
    [schema, row_count].every(Number.isSafeInteger) &&
    Array.isArray(steps) &&
    Object.values(data).every(isTable)
  );
}

const isTable = (table: unknown): table is TableRows =>
  isRecord(table) &&
  Array.isArray(table.columns) &&
  Array.isArray(table.rows) &&
  table.rows.every(
    (row) => Array.isArray(row) && row.length === (table.columns as unknown[]).length && row.every(isCell),
  );

const isCell = (cell: unknown) => cell === null || typeof cell === 'string' || typeof cell === 'number';

export function readTable(book: SqliteLike, table: string): TableRows {
  const columns = columnsOf(book, table);
  const cells = columns.map(({ name, type }) =>
    type === 'INTEGER'
      ? `CASE typeof(${name}) WHEN 'integer' THEN CAST(${name} AS TEXT) ELSE ${name} END AS ${name}`
      : name,
  );
  // In the order in which they were written, which lists show. An index would give another.
  const rows = book.all(`SELECT ${cells.join(', ')} FROM ${table} NOT INDEXED`);
  return {
    columns: columns.map(({ name }) => name),
    rows: rows.map((row) => columns.map(({ name }) => row[name] ?? null)),
  };
}

/** Every name is one of the book's own before it becomes part of a statement. */
export async function fillBook(book: SqliteLike, data: Backup['data']): Promise<void> {
  const letOthers = takeTurns();
  const tables = bookTables(book);
  for (const table of tables) book.run(`DELETE FROM ${table}`);
  for (const [table, { columns, rows }] of Object.entries(data)) {
    const known = tables.includes(table) ? columnsOf(book, table).map(({ name }) => name) : null;
    if (!known || !columns.every((column) => known.includes(column))) {
      throw new BackupProblem(['This backup holds records that this release doesn\'t know ("{table}").', { table }]);
    }
    for (let at = 0; at < rows.length; at += ROWS_AT_ONCE) {
      book.transaction(() => insertRows(book, table, columns, rows.slice(at, at + ROWS_AT_ONCE)));
      await letOthers();
    }
  }
}

export function insertRows(book: SqliteLike, table: string, columns: readonly string[], rows: TableRows['rows']): void {
  const insert = `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`;
  try {
    for (const row of rows) book.run(insert, row);
  } catch (error) {
    throw new BackupProblem(['The records of "{table}" contradict each other.', { table }], { cause: error });
  }
}

const countRows = (data: Backup['data']) => Object.values(data).reduce((sum, { rows }) => sum + rows.length, 0);

async function checksumOf(content: Omit<Backup, 'checksum'>): Promise<string> {
  const hash = createHash('sha256');
  const letOthers = takeTurns();
  for (const text of piecesOf(content)) {
    hash.update(text);
    await letOthers();
  }
  return hash.digest('hex');
}
