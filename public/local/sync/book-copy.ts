import type { BookAdapter, LocalBook } from '../../../packages/database/open-book.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { MAX_PULL_CHANGES } from '../../../packages/sync/wire.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { BookBeside } from '../book-beside.ts';
import { BookFile } from '../book-file.ts';
import { completedPullKey } from '../book-readiness.ts';
import { LocalDatabaseAdapter } from '../local-database-adapter.ts';
import { noteLastChange } from './last-change.ts';
import { uploadsByItself } from './own-accord.ts';
import { SyncPushManager } from './push-manager.ts';
import { readSetting } from './settings.ts';

/** So often what was entered meanwhile is sent before the copy is given up. */
const MOST_TRIES = 10;
const BETWEEN_TRIES_MS = 250;

/** What a download writes into. */
export type Into = Pick<BookAdapter, 'cursor' | 'applyServerPage'> & Pick<SqliteLike, 'get' | 'run'>;

/**
 * The ready-made book that the server has for a first download. The changes after it are brought into it beside the open
 * book, in which people work meanwhile; then it takes its place.
 */
export class BookCopy {
  /** True from the question for it on, until it is in place or given up. */
  isUnderWay = false;
  #beside: BookBeside | null = null;
  #tries = 0;
  readonly #platform: Platform;
  readonly #db: BookAdapter;

  constructor(platform: Platform, db: BookAdapter) {
    this.#platform = platform;
    this.#db = db;
  }

  /** Where the changes go now. */
  get into(): Into {
    if (!this.#beside) return this.#db;
    const { book } = this.#beside;
    return { ...book.raw(), cursor: () => book.cursor(), applyServerPage: (...page) => book.applyServerPage(...page) };
  }

  /** Whether it saves most of so many changes. */
  saves(missing: number): boolean {
    const db = this.#db;
    if (missing < MAX_PULL_CHANGES || !(db instanceof LocalDatabaseAdapter)) return false;
    return readSetting(db, completedPullKey(db.localDb.identity.tenantId)) === undefined;
  }

  /** False where there is none to be had: the feed tells the same. */
  async take(): Promise<boolean> {
    const db = this.#db;
    if (!(db instanceof LocalDatabaseAdapter)) return false;
    this.isUnderWay = true;
    try {
      const copy = await globalThis.ZarlenUploader?.copy();
      this.#beside = copy ? await openCopy(db, copy) : null;
    } catch (error) {
      console.info('[pull] the book comes change by change:', messageOf(error));
    }
    this.#tries = 0;
    this.isUnderWay = this.#beside !== null;
    return this.isUnderWay;
  }

  /**
   * Puts it in the place of the open book. What was entered there meanwhile goes up first and comes back with the feed, as it
   * does on every other device: so it is in the new book, and once. False when the download has to go on, here or, where the
   * work can't go up, in the open book.
   */
  async settle(): Promise<boolean> {
    if (!this.#beside) return true;
    if (this.#takesPlace()) {
      // That took long enough for a tap to wait.
      await nextTurn();
      const cursor = this.#db.cursor();
      send(this.#platform.page, 'sync:applied', { cursor, head: cursor, rows: cursor });
      return true;
    }
    this.#tries += 1;
    if (this.#tries > MOST_TRIES || !uploadsByItself(this.#platform)) this.drop();
    if (!this.#beside) return false;
    const { push } = globalThis.ZarlenDB ?? {};
    if (push instanceof SyncPushManager) await push.startPush().catch(() => {});
    await this.#platform.timers.wait(BETWEEN_TRIES_MS);
    return false;
  }

  #takesPlace(): boolean {
    try {
      if (!this.#beside?.takePlace()) return false;
    } catch (error) {
      console.warn('[pull] the ready-made book is given up:', messageOf(error));
      this.drop();
      return false;
    }
    this.drop();
    return true;
  }

  drop(): void {
    this.#beside?.drop();
    this.#beside = null;
    this.isUnderWay = false;
  }
}

async function openCopy(
  db: LocalDatabaseAdapter,
  pieces: readonly Uint8Array<ArrayBuffer>[],
): Promise<BookBeside | null> {
  const file = await BookFile.join(pieces);
  // To open so large a book takes long enough for a tap to wait.
  await nextTurn();
  const beside = (await db.openBeside?.(file)) ?? null;
  if (!beside) return null;
  try {
    if (isAhead(beside.book, db.cursor())) return beside;
  } catch (error) {
    beside.drop();
    throw error;
  }
  beside.drop();
  return null;
}

/** Reads what the copy says of itself, and takes that out of it. */
function isAhead(book: LocalBook, reached: number): boolean {
  const state = book.raw().get('SELECT * FROM copy_state');
  if (state?.tenant_id !== book.identity.tenantId || state.upto !== book.cursor() || book.cursor() <= reached) {
    return false;
  }
  const [seq, op_id = ''] = String(state.last_change).split(':');
  noteLastChange(book.raw(), { server_seq: Number(seq), op_id });
  book.raw().exec('DROP TABLE copy_state');
  return true;
}
