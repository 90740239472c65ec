import type { SqlJsStatic } from 'sql.js';
import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { indexedStore } from '../platform/indexed-store.ts';
import { nextTurn } from '../platform/next-turn.ts';
import type { Platform } from '../platform/platform.ts';
import { idleTurn } from '../platform/when-idle.ts';
import type { BookLock } from '../shared/book-lock.ts';
import { localKeys } from '../shared/storage-keys.ts';
import { type BookClaims, createBookClaims } from './book-claims.ts';
import { BookFile } from './book-file.ts';
import { BOOK_DAMAGED, type BookNames, type ImageStore } from './image-store.ts';
import { browserImageStore, IMAGES } from './image-store-browser.ts';
import { phoneImageStore } from './image-store-phone.ts';
import type { LocalDatabaseAdapter } from './local-database-adapter.ts';
import { preparedBook } from './prepared-book.ts';
import { keepSchemaTemplate, readSchemaTemplate } from './schema-template.ts';
import { type BookOpening, openStoredBook } from './stored-book.ts';
import { openTracked, type TrackedDatabase } from './tracked-database.ts';

/** Opens the book of a business as this device keeps it, or starts one where there is none. */
export interface OpenBook {
  (deviceIdentity: DeviceIdentity, terms?: Pick<BookOpening, 'asItIs'>): Promise<LocalDatabaseAdapter>;
  keepsUnsentWork?: BookClaims['keepsUnsentWork'];
}

export interface BookFactoryOptions {
  startSqlEngine(): Promise<SqlJsStatic>;
  /** The release of the page. Without one no schema is kept for later books. */
  release: string;
}

/** Longer than a large book takes on a slow phone. */
const SHELL_READS_MS = 10_000;

/** A browser that clears its data refuses to write for a moment. */
const CLEARING_MS = 1_000;

/** The single book of older releases. Each business's own book has the business's id behind this name. */
const OLDER_BOOK = 'riridarez';

export function createBookFactory(platform: Platform, { startSqlEngine, release }: BookFactoryOptions): OpenBook {
  const { phone, storage, timers } = platform;
  const claims = createBookClaims(platform);
  let latest: LocalDatabaseAdapter | null = null;
  const images = indexedStore(timers, {
    name: 'dodevav-canonical',
    stores: { [IMAGES]: {} },
    isNeeded: true,
    lost: storeAgain,
  });
  const templates = release && !phone?.files ? { images, release } : null;

  function namesFor(tenantId: string): BookNames {
    const own = `${OLDER_BOOK}-${encodeURIComponent(tenantId)}`;
    const older = storage.local.readJson(localKeys.olderDeviceIdentity);
    return isRecord(older) && older.tenantId === tenantId ? [own, OLDER_BOOK] : [own];
  }

  function storeFor(tenantId: string, names: BookNames): ImageStore {
    if (!phone?.files) return browserImageStore(images, bookLock(), tenantId, names);
    const encryption = globalThis.DeviceBookEncryption;
    if (!encryption) throw new Error('FATAL: Encryption plugin required on device but not loaded');
    return phoneImageStore(phone.files, encryption, names);
  }

  /** Somebody has cleared the browser's data, and the open page alone still has the books. */
  function storeAgain(): void {
    if (!latest) return;
    latest._dirty = true;
    timers.after(CLEARING_MS, () => {
      // A full disk closes the store, too. Then they are saved again with the next change.
      if (!latest?.persistenceHealth().ok) return;
      void latest.flush();
      void globalThis.ZarlenOpeningBooks?.persistNow();
    });
  }

  /** People see the shell's book first: read side by side, both would be slow. */
  async function letShellRead(): Promise<void> {
    const shell = globalThis.ZarlenOpeningBooks;
    if (!shell?.bookRead) return;
    // The unlocking that this book has heard of begins that reading in the same turn.
    await timers.wait(0);
    await Promise.race([shell.bookRead(), timers.wait(SHELL_READS_MS)]);
    const goods = globalThis.ZarlenFirstGoods;
    if (!(await goods?.comeFirst())) return;
    await goods?.shown();
    await idleTurn(timers);
  }

  async function createLocalDatabaseAdapter(
    identity: DeviceIdentity,
    terms?: Pick<BookOpening, 'asItIs'>,
  ): Promise<LocalDatabaseAdapter> {
    const { tenantId, userId } = identity;
    if (!tenantId || !userId) throw new Error('Authenticated tenant required');
    const SQL = await startSqlEngine();
    const names = namesFor(tenantId);
    await bookLock().whenOpen(tenantId);
    await letShellRead();

    const claimAgain = () => claims.claim(names[0], userId);
    const claim = await claimAgain();
    let tracked: TrackedDatabase | undefined;
    try {
      const store = storeFor(tenantId, names);
      const image = claim.unsaved ?? (await store.load());
      const template = !image && templates ? await readSchemaTemplate(templates) : null;
      const schema = template ?? (image ? null : await preparedBook(SQL, platform));
      const file = image ?? (schema ? BookFile.of(schema) : undefined);
      // Each step takes long enough for a tap to wait.
      await nextTurn();
      tracked = openTracked(SQL, file);
      await nextTurn();
      if (schema && !template && templates) {
        void keepSchemaTemplate(schema, templates).catch(() => {});
        await nextTurn();
      }

      const openFile = (file: BookFile) => openTracked(SQL, file, { isStored: false });
      const opening = { tracked, openFile, identity, store, claim, claimAgain, ...terms };
      const book = await openStoredBook(platform, opening);
      if (!terms?.asItIs) latest = book;
      return book;
    } catch (error) {
      tracked?.database.close();
      claim.release(claim.unsaved);
      // So says the engine of a file whose pages don't fit together.
      const isTorn = error instanceof Error && /malformed|not a database/.test(error.message);
      throw isTorn ? Object.assign(error, { code: BOOK_DAMAGED }) : error;
    }
  }

  return Object.assign(createLocalDatabaseAdapter, { keepsUnsentWork: claims.keepsUnsentWork });
}

/** Without its lock a book could only be stored for everybody to read. */
function bookLock(): BookLock {
  const lock = globalThis.ZarlenBookLock;
  if (!lock) throw new Error('This database is sealed and the book lock is unavailable');
  return lock;
}
