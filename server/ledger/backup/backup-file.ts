import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, rmSync, statSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { setImmediate } from 'node:timers/promises';
import { createGunzip, createGzip } from 'node:zlib';
import { LOCAL_SCHEMA_VERSION, schemaVersion } from '../../../packages/database/migrations.ts';
import type { SqliteLike, SqlValue } from '../../../packages/database/sqlite-like.ts';
import { inEnglish, type Reason } from '../../../public/shared/fill-message.ts';
import { JsonPieces, LONGEST } from '../../http/json-file.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { openSnapshot } from '../../sqlite.ts';
import type { BookForm } from '../../store/businesses.ts';
import { needRoom } from '../../store/room.ts';
import { bookTables, columnsOf } from './book-tables.ts';

/**
 * A business's books as a file that a person keeps. It holds nothing by which anybody could sign in. After these members stand
 * `data`, with the `columns` and the `rows` of each table, and `checksum`: SHA-256 of everything else.
 */
export interface BackupHead extends BookForm {
  readonly format: typeof FORMAT;
  readonly tenant_id: string;
  readonly business_name: string;
  readonly currency: string;
  readonly created_at: string;
  readonly row_count: number;
}

/** Whole numbers stand as text: JSON would round the large ones. */
type Row = readonly SqlValue[];

const FORMAT = 'zarlen-backup-v1';
const NOT_WHOLE = 'This file is not a backup of Zarlen, or it is not complete.';
const NOT_ALL =
  'Some records are missing from this backup: the release that saved it left them out. It can’t be restored. Save a new one.';
const ROWS_AT_ONCE = 500;
const CHUNK = 256 * 1024;

/**
 * Makes the backup of a business, packed, as the book stands now. Whoever asks for the file moves or removes it. One that the server
 * keeps is read to its end before it counts. One that is only sent, as `parcel`, isn't: that would take as long again.
 */
export async function makeBackup(call: Keeper & Pick<Call, 'now'>, parcel?: string): Promise<string> {
  const { tenant, businesses, now } = call;
  // Packed, it is a tenth of the book.
  if (!parcel) needRoom(businesses.fileOf(tenant.id), 0.25);
  const packed = parcel ?? businesses.newPassingFile();
  const work = `backup ${tenant.id}` as const;
  const tell = (done: number) => businesses.works.tell(work, parcel ? done : done / 2);
  try {
    const book = openSnapshot(businesses.fileOf(tenant.id));
    try {
      const pieces = piecesOfBackup({ book, tenant, now }, tell);
      await pipeline(inChunks(pieces), createGzip({ level: 3 }), createWriteStream(packed, { mode: 0o600 }));
    } finally {
      book.close();
    }
    if (!parcel && !(await isWholeBackup(packed, (done) => tell(1 + done)))) {
      throw new Error('The backup that was made lacks some of the records');
    }
    return packed;
  } catch (error) {
    rmSync(packed, { force: true });
    throw error;
  } finally {
    businesses.works.end(work);
  }
}

type Keeper = Pick<Call, 'tenant' | 'businesses'>;

/** Joins short pieces: each one that is packed takes a turn of its own, however short it is. */
function* inChunks(pieces: Iterable<string>): Generator<string> {
  let chunk = '';
  for (const piece of pieces) {
    chunk += piece;
    if (chunk.length < CHUNK) continue;
    yield chunk;
    chunk = '';
  }
  yield chunk;
}

function* piecesOfBackup(
  { book, tenant, now }: Pick<ReadCall, 'book' | 'tenant' | 'now'>,
  tell: (done: number) => void,
): Generator<string> {
  const tables = bookTables(book).map((table) => ({ table, count: countRows(book, table) }));
  const row_count = tables.reduce((sum, { count }) => sum + count, 0);
  const head: BackupHead = {
    format: FORMAT,
    tenant_id: tenant.id,
    business_name: tenant.name,
    currency: tenant.currency,
    created_at: momentOf(book, now),
    schema: schemaVersion(book),
    steps: book.all('SELECT id FROM server_migrations ORDER BY id').map(({ id }) => String(id)),
    row_count,
  };
  const hash = createHash('sha256');
  const checked = (text: string) => {
    hash.update(text);
    return text;
  };
  yield checked(`${JSON.stringify(head).slice(0, -1)},"data":{`);
  let written = 0;
  for (const [at, { table, count }] of tables.entries()) {
    const columns = JSON.stringify(columnsOf(book, table).map(({ name }) => name));
    yield checked(`${at ? ',' : ''}${JSON.stringify(table)}:{"columns":${columns},"rows":[`);
    let before = '';
    for (const rows of count > 0 ? readTable(book, table) : []) {
      yield checked(before + JSON.stringify(rows).slice(1, -1));
      before = ',';
      written += rows.length;
      tell(written / row_count);
    }
    yield checked(']}');
  }
  if (written !== row_count) throw new Error(`The backup has ${written} rows, and the books have ${row_count}`);
  yield checked('}');
  hash.update('}');
  yield `,"checksum":"${hash.digest('hex')}"}`;
}

const countRows = (book: SqliteLike, table: string): number =>
  Number(book.get(`SELECT COUNT(*) AS n FROM ${table}`)?.n);

/**
 * Others may have written between the question and this reading, or by a clock that was ahead. What is in the books must not
 * count as having come after them: a restore forgets the answers of that, and it could be posted twice.
 */
function momentOf(book: SqliteLike, asked: Date): string {
  const later = "SELECT MAX(COALESCE(MAX(accepted_at), ''), ?) AS moment FROM server_submissions";
  return String(book.get(later, [asked.toISOString()])?.moment);
}

/** Some rows at a time, in the order in which they were written, which lists show. */
function* readTable(book: SqliteLike, table: string): Generator<Row[]> {
  const columns = columnsOf(book, table);
  // The name of a column with its table. Without that, `ORDER BY` takes it for the text below, in which 10 comes before 2.
  const key = keyOf(book, table).map((name) => `${table}.${name}`);
  const cells = columns.map(({ name, type }) =>
    type === 'INTEGER'
      ? `CASE typeof(${name}) WHEN 'integer' THEN CAST(${name} AS TEXT) ELSE ${name} END AS ${name}`
      : name,
  );
  const keys = key.map((name, at) => `${name} AS key_${at}`);
  const read = (where: string, after: SqlValue[]) =>
    book.all(`SELECT ${[...cells, ...keys]} FROM ${table} ${where} ORDER BY ${key} LIMIT ${ROWS_AT_ONCE}`, after);
  const next = `WHERE (${key}) > (${key.map(() => '?')})`;
  for (let rows = read('', []); rows.length > 0; ) {
    yield rows.map((row) => columns.map(({ name }) => row[name] ?? null));
    const last = rows.at(-1);
    rows =
      rows.length < ROWS_AT_ONCE
        ? []
        : read(
            next,
            [...key.keys()].map((at) => last?.[`key_${at}`] ?? null),
          );
  }
}

/** The columns by which the rows of a table lie in its file. */
function keyOf(book: SqliteLike, table: string): string[] {
  const { sql } = book.get('SELECT sql FROM sqlite_schema WHERE name = ?', [table]) ?? {};
  if (!/WITHOUT ROWID\s*$/i.test(String(sql))) return ['rowid'];
  const own = book.all('SELECT name FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk', [table]);
  return own.map(({ name }) => String(name));
}

/** A sentence that says why a backup can't be restored. */
export class BackupProblem extends Error {
  readonly reason: Reason;

  constructor(reason: Reason, options?: ErrorOptions) {
    super(inEnglish(reason), options);
    this.reason = reason;
  }
}

/** What is done with a table of a backup, in steps. Its rows are read as they are asked for. */
type TakeTable = (table: string, columns: readonly string[], rows: Iterable<Row>) => Iterable<void>;
/** Hears the text over which the checksum goes. */
type Hear = (text: string) => unknown;

/** What a file says of itself, whoever wrote it, and what was found in it. */
export interface Measured {
  readonly head: Readonly<Record<string, unknown>>;
  readonly checksum: string;
  readonly rows: number;
  /** How many tables have rows. */
  readonly tables: number;
}

/** Reads a backup to its end and keeps nothing but its head. */
export const measureBackup = (json: JsonPieces): Measured => finish(measure(json));

function* measure(json: JsonPieces): Generator<void, Measured> {
  const hash = createHash('sha256');
  let [rows, tables] = [0, 0];
  const count: TakeTable = function* (table, _columns, all) {
    const before = rows;
    for (const _ of withoutRepeats(table, all)) {
      rows += 1;
      yield;
    }
    if (rows > before) tables += 1;
  };
  const head = yield* readBackup(json, count, (text) => hash.update(text));
  return { head, checksum: hash.digest('hex'), rows, tables };
}

/** Whether a packed backup has all of its rows. It is read as it is unpacked, in short steps, between which the shops get their answers. */
export async function isWholeBackup(packed: string, tell = (_done: number) => {}): Promise<boolean> {
  const waiting: Buffer[] = [];
  let held = 0;
  const steps = measure(
    new JsonPieces(() => {
      const piece = waiting.shift();
      held -= piece?.length ?? 0;
      return piece;
    }),
  );
  let step: IteratorResult<void, Measured> | undefined;
  try {
    const { size } = statSync(packed);
    const file = createReadStream(packed);
    await pipeline(file, createGunzip({ chunkSize: CHUNK }), async (unpacked: AsyncIterable<Buffer>) => {
      for await (const piece of unpacked) {
        waiting.push(piece);
        held += piece.length;
        // A step reads one row, which must be there to its end.
        while (held > LONGEST && !step?.done) step = steps.next();
        tell(file.bytesRead / size);
      }
    });
    while (!step?.done) {
      step = steps.next();
      await setImmediate();
    }
    checkWhole(step.value);
    return true;
  } catch (error) {
    if (error instanceof BackupProblem || error instanceof SyntaxError || isUnreadable(error)) return false;
    throw error;
  }
}

/** The file is gone, or can't be unpacked. */
const isUnreadable = (error: unknown) =>
  error instanceof Error && 'code' in error && /^(?:ENOENT$|Z_)/.test(String(error.code));

/** Takes all steps at once. */
function finish<T>(steps: Generator<void, T>): T {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

/** Whose rows are the lines of documents. The document's id comes first, and all lines of one stand together. */
const LINES: ReadonlySet<string> = new Set(['journal_lines', 'sale_items']);

/**
 * Releases until January 2027 wrote some lines of long documents twice, and left others out. Without the second of two, a backup that
 * lacks none is whole.
 */
function* withoutRepeats(table: string, rows: Iterable<Row>): Generator<Row> {
  if (!LINES.has(table)) return yield* rows;
  const lines = new Set<string>();
  let document: SqlValue | undefined;
  for (const row of rows) {
    if (row[0] !== document) lines.clear();
    document = row[0];
    const line = JSON.stringify(row);
    if (lines.has(line)) continue;
    lines.add(line);
    yield row;
  }
}

/** What it says of itself, where it is whole, of this business and of a release that this one knows. */
export function checkHead({ tenant, book }: ReadCall, measured: Measured): BackupHead {
  const head = checkWhole(measured);
  if (head.tenant_id !== tenant.id) throw new BackupProblem('This backup belongs to another business.');
  if (head.currency !== tenant.currency)
    throw new BackupProblem(['This backup is in {currency}.', { currency: head.currency }]);
  const known = new Set(book.all('SELECT id FROM server_migrations').map(({ id }) => id));
  if (head.schema > LOCAL_SCHEMA_VERSION || head.steps.some((step) => !known.has(step))) {
    throw new BackupProblem('This backup was made by a newer release. Update the server first.');
  }
  return head;
}

function checkWhole({ head, checksum, rows }: Measured): BackupHead {
  if (!isHead(head)) refuseFile();
  if (checksum !== head.checksum) throw new BackupProblem('This file was changed or damaged since it was saved.');
  // Nobody has changed it since, so it was written like that.
  if (head.row_count !== rows) throw new BackupProblem(NOT_ALL);
  return head;
}

function isHead(head: object): head is BackupHead & { checksum: string } {
  const { format, data, tenant_id, currency, created_at, checksum, schema, steps, row_count } = head as Record<
    string,
    unknown
  >;
  return (
    format === FORMAT &&
    data === READ &&
    [tenant_id, currency, checksum].every((text) => typeof text === 'string') &&
    !Number.isNaN(Date.parse(String(created_at))) &&
    [schema, row_count].every(Number.isSafeInteger) &&
    Array.isArray(steps)
  );
}

/** What is kept of a head: a forged one may have thousands of other members. */
const HEAD: ReadonlySet<string> = new Set<keyof BackupHead | 'checksum' | 'data'>([
  ...(['format', 'tenant_id', 'business_name', 'currency', 'created_at'] as const),
  ...(['schema', 'steps', 'row_count', 'checksum', 'data'] as const),
]);

/** Stands in a head for what was read of the data. */
const READ = Symbol('read');

function* readBackup(json: JsonPieces, take: TakeTable, hear: Hear): Generator<void, Record<string, unknown>> {
  const head: Record<string, unknown> = {};
  let before = '{';
  for (const name of json.members()) {
    const isChecked = name !== 'checksum';
    if (isChecked) hear(`${before}${JSON.stringify(name)}:`);
    if (name === 'data' && json.next() === '{') {
      yield* readTables(json, take, hear);
      head[name] = READ;
    } else {
      const value = json.value();
      if (isChecked) hear(JSON.stringify(value));
      if (HEAD.has(name)) head[name] = value;
    }
    if (isChecked) before = ',';
  }
  hear(before === '{' ? '{}' : '}');
  return head;
}

function* readTables(json: JsonPieces, take: TakeTable, hear: Hear): Generator<void, void> {
  let before = '{';
  for (const table of json.members()) {
    const members = json.next() === '{' ? json.members() : refuseFile();
    const columns = members.next().value === 'columns' ? json.value() : undefined;
    if (!Array.isArray(columns) || members.next().value !== 'rows' || json.next() !== '[') {
      throw new BackupProblem(NOT_WHOLE);
    }
    hear(`${before}${JSON.stringify(table)}:{"columns":${JSON.stringify(columns)},"rows":[`);
    before = ',';
    yield* take(table, columns, readRows(json, columns.length, hear));
    if (!members.next().done) refuseFile();
    hear(']}');
  }
  hear(before === '{' ? '{}' : '}');
}

function* readRows(json: JsonPieces, width: number, hear: Hear): Generator<Row> {
  let before = '';
  for (const _ of json.items()) {
    const row = json.row();
    if (!Array.isArray(row) || row.length !== width || !row.every(isCell)) refuseFile();
    hear(before + JSON.stringify(row));
    before = ',';
    yield row as Row;
  }
}

const isCell = (cell: unknown) => cell === null || typeof cell === 'string' || typeof cell === 'number';

function refuseFile(): never {
  throw new BackupProblem(NOT_WHOLE);
}

/** Every name is one of the book's own before it becomes part of a statement. */
export function fillBook(book: SqliteLike, json: JsonPieces): void {
  const tables = bookTables(book);
  for (const table of tables) book.run(`DELETE FROM ${table}`);
  const fill: TakeTable = (table, columns, rows) => {
    const known = tables.includes(table) ? columnsOf(book, table).map(({ name }) => name) : null;
    if (!known || !columns.every((column) => known.includes(column))) {
      throw new BackupProblem(['This backup holds records that this release doesn\'t know ("{table}").', { table }]);
    }
    const insert = `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`;
    for (const row of withoutRepeats(table, rows)) insertRow(book, table, insert, row);
    return [];
  };
  book.transaction(() => finish(readBackup(json, fill, () => {})));
}

function insertRow(book: SqliteLike, table: string, insert: string, row: Row): void {
  try {
    book.run(insert, row);
  } catch (error) {
    throw new BackupProblem(['The records of "{table}" contradict each other.', { table }], { cause: error });
  }
}
