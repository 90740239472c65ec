import {
  closeSync,
  createReadStream,
  createWriteStream,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { constants, createBrotliCompress } from 'node:zlib';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { insert } from '../../../packages/database/insert.ts';
import { LocalDatabase } from '../../../packages/database/local-database.ts';
import { LOCAL_SCHEMA_VERSION } from '../../../packages/database/migrations.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { MoneyValue } from '../../../packages/shared/money.ts';
import { applyPage, MAX_WAITING } from '../../../packages/sync/appliers/sync-appliers.ts';
import type { CopyState } from '../../../packages/sync/copy.ts';
import { MAX_PULL_CHANGES, type SyncChange } from '../../../packages/sync/wire.ts';
import { createMoney } from '../../../public/shared/money.ts';
import { createLists } from '../../../public/shared/pull-book/ready-lists.ts';
import { dropPassing, openSnapshot, openSqlite } from '../../sqlite.ts';
import type { Tenant } from '../../store/businesses.ts';
import { dataEpoch, latestChange } from './epoch.ts';
import { readChanges } from './pull.ts';

export interface CopyOrder {
  /** The business's book. */
  readonly file: string;
  /** Where its copy belongs. */
  readonly copy: string;
  readonly tenant: Pick<Tenant, 'id' | 'currency' | 'timezone'>;
}

/**
 * Makes the copy that new devices get in place of a long feed (`packages/sync/copy.ts`). It begins at the first change each
 * time: that takes seconds, and nothing lives on in it that was erased since. The file is a line that says what it holds, and
 * then the packed lists and the packed book, ready to be sent. It takes the place of the last one once it is whole.
 */
export async function makeCopy({ file, copy, tenant }: CopyOrder): Promise<void> {
  const folder = `${copy}.making`;
  // Also what is left of one that was interrupted.
  const clear = () => rmSync(folder, { recursive: true, force: true });
  clear();
  mkdirSync(folder, { mode: 0o700 });
  try {
    const parts = { book: join(folder, 'book'), lists: join(folder, 'lists') };
    const packed = join(folder, 'packed');
    const state = inCurrency(tenant.currency, () => writeParts(file, { work: join(folder, 'work'), ...parts }, tenant));
    await pack(state, parts, packed);
    renameSync(packed, copy);
  } finally {
    clear();
  }
}

/** The lists price with the page's money, which has to know whose book it is. */
function inCurrency<Result>(currency: string, work: () => Result): Result {
  const before = globalThis.Money;
  const engine = () => ({ getCurrency, Money: MoneyValue });
  globalThis.Money = createMoney({ engine, identities: () => [{ currency }] });
  try {
    return work();
  } finally {
    globalThis.Money = before;
  }
}

interface Parts {
  readonly book: string;
  readonly lists: string;
}

function writeParts(file: string, to: Parts & { work: string }, tenant: CopyOrder['tenant']): CopyState {
  const source = openSnapshot(file);
  const db = openSqlite(to.work);
  try {
    // Nobody opens this book again, so nothing has to reach the disk: tills wait for theirs.
    db.exec('PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF');
    const last_change = latestChange({ book: source }) ?? '';
    const state = {
      tenant_id: tenant.id,
      data_epoch: dataEpoch({ book: source }),
      upto: Number.parseInt(last_change, 10),
      last_change,
      schema_version: LOCAL_SCHEMA_VERSION,
    };
    const lists = createLists();
    takeFeed(source, db, tenant, lists.add);
    const out = openSync(to.lists, 'w', 0o600);
    for (const line of lists.lines(state)) writeSync(out, line);
    writeSync(out, '\n');
    closeSync(out);
    db.exec(`CREATE TABLE copy_state (${Object.keys(state)})`);
    insert(db, 'copy_state', { ...state });
    // Nothing is left in it of what was written over, and it lies in the order in which it is read.
    db.run('VACUUM INTO ?', [to.book]);
    return state;
  } finally {
    db.close();
    dropPassing(to.work);
    source.close();
  }
}

/** What a device does that begins with an empty book. */
function takeFeed(
  source: SqliteLike,
  db: SqliteLike,
  { id, currency, timezone }: CopyOrder['tenant'],
  hear: (page: readonly SyncChange[]) => void,
): void {
  const identity = { tenantId: id, userId: 'server', deviceId: 'server', functionalCurrency: currency };
  const book = new LocalDatabase(db, identity);
  book.migrate();
  // Some rows are dated by the day on which the server took a change in, which depends on the time zone.
  const context = { key: offlineSalesKeys.context(id), value: JSON.stringify({ settings: { timezone } }) };
  insert(db, 'settings', context);
  let waiting: SyncChange[] = [];
  for (let isMore = true, since = 0; isMore; ) {
    const page = readChanges({ book: source, tenant: { id } }, since, MAX_PULL_CHANGES);
    hear(page.changes);
    const changes = [...waiting, ...page.changes];
    try {
      applyPage(book, changes, page.cursor);
      waiting = [];
    } catch (error) {
      // What a change needs may come with the next page.
      if (!page.has_more || changes.length > MAX_WAITING) throw error;
      waiting = changes;
    }
    since = page.cursor;
    isMore = page.has_more;
  }
  db.run('DELETE FROM settings WHERE key = ?', [context.key]);
}

/**
 * How a copy is packed. The ids of a book stand all over it, far from each other: what sees them all needs two thirds of the
 * room. It takes half a minute, once in weeks, and saves each phone some seconds.
 */
const PACKING = { [constants.BROTLI_PARAM_QUALITY]: 9, [constants.BROTLI_PARAM_LGWIN]: 24 };

async function pack(state: CopyState, { book, lists }: Parts, packed: string): Promise<void> {
  const packing = () => createBrotliCompress({ params: PACKING });
  await pipeline(createReadStream(lists), packing(), createWriteStream(`${lists}.br`, { mode: 0o600 }));
  const { size } = statSync(`${lists}.br`);
  // On the disk before it takes the place of the last one: a power cut leaves one of them.
  const file = createWriteStream(packed, { mode: 0o600, flush: true });
  file.write(`${JSON.stringify({ ...state, listsSize: size })}\n`);
  await pipeline(createReadStream(`${lists}.br`), file, { end: false });
  await pipeline(createReadStream(book), packing(), file);
}
