import type { SqlJsStatic } from 'sql.js';
import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { answerOf, type IndexedStore } from '../platform/indexed-store.ts';
import { nextTurn } from '../platform/next-turn.ts';
import { IMAGES } from './image-store-browser.ts';
import { createSqliteAdapter } from './sqlite-adapter.ts';

/** The empty book of a release, from which new books of any business start without building their schema again. */
interface SchemaTemplateRecord {
  release: string;
  bytes: Uint8Array;
}

const SCHEMA_TEMPLATE_KEY = 'schema-template';

export interface TemplateStore {
  images: IndexedStore;
  release: string;
}

/** Null when there is none of this release; never fails. */
export async function readSchemaTemplate({ images, release }: TemplateStore): Promise<Uint8Array | null> {
  const record: unknown = await images
    .transact(IMAGES, 'readonly', (transaction) => answerOf(transaction.objectStore(IMAGES).get(SCHEMA_TEMPLATE_KEY)))
    .catch(() => null);
  return isRecord(record) && record.release === release && record.bytes instanceof Uint8Array ? record.bytes : null;
}

/** Few enough that a tap doesn't wait for them. */
const TABLES_AT_ONCE = 50;

/** Stores a new book's image as the template, unless anything of its business is left in it; then it gives false. */
export async function keepSchemaTemplate(
  SQL: SqlJsStatic,
  image: Uint8Array,
  { tenantId, userId }: DeviceIdentity,
  { images, release }: TemplateStore,
): Promise<boolean> {
  const copy = new SQL.Database(image);
  try {
    const db = createSqliteAdapter(copy);
    const namesOwner = (text: string) => text.includes(tenantId) || text.includes(userId);
    db.exec('PRAGMA secure_delete = ON; DELETE FROM device_book_owner');
    const schema = db.all('SELECT type, name, sql FROM sqlite_schema');
    const tables = schema.flatMap(({ type, name }) => (type === 'table' ? String(name) : []));
    const hasRows = (table: string) => db.get(`SELECT 1 FROM "${table.replaceAll('"', '""')}" LIMIT 1`) !== undefined;
    for (const [at, name] of tables.entries()) {
      if (at % TABLES_AT_ONCE === 0) await nextTurn();
      if (!/^(sqlite_|local_schema_version$)/.test(name) && hasRows(name)) return false;
    }
    if (tables.includes('sqlite_sequence')) db.exec('DELETE FROM sqlite_sequence');
    if (namesOwner(schema.map(({ sql }) => sql).join('\n'))) return false;

    await nextTurn();
    db.exec('VACUUM');
    await nextTurn();
    const bytes = copy.export();
    if (namesOwner(new TextDecoder('latin1').decode(bytes))) return false;
    const record: SchemaTemplateRecord = { release, bytes };
    await images.transact(IMAGES, 'readwrite', (transaction) => {
      transaction.objectStore(IMAGES).put(record, SCHEMA_TEMPLATE_KEY);
    });
    return true;
  } finally {
    copy.close();
  }
}
