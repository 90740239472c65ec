import type { Database } from 'sql.js';
import type {
  BookRows,
  LocalBook,
  MutationSpec,
  OutboxOperation,
  PersistenceHealth,
  PreparedStatement,
  RunResult,
  ServerRowApplier,
} from '../../packages/database/open-book.ts';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import type { Platform } from '../platform/platform.ts';
import { send } from '../shared/events.ts';
import { messageOf } from '../shared/reason-of.ts';
import type { BookBeside } from './book-beside.ts';
import type { BookFile } from './book-file.ts';

declare global {
  /** How the last save of the open book went. */
  var __ZARLEN_PERSISTENCE_HEALTH: PersistenceHealth | undefined;
  var __ZARLEN_PERSISTENCE_ERROR: string | null | undefined;
}

/** What the adapter needs of the book beneath it. */
type Book = Pick<LocalBook, 'raw' | 'mutate' | 'cursor' | 'setCursor' | 'applyServerPage' | 'close'>;

const FLUSH_PASSES = 5;
const TRY_AGAIN_MS = 2_000;
/** What nobody waits for comes in bursts, as after an upload. One save holds all of it. */
const TOGETHER_MS = 1_000;

/** The adapter that was opened last: its health is the one that the page shows. */
let openAdapter: object | null = null;

/**
 * The open book as the page holds it. It saves the whole image after every outermost commit, never two at once, and
 * refuses further writes while the last save failed. Whoever opens the book sets `_persist` and runs what is written past
 * the adapter in `_saveAfter`.
 */
export class LocalDatabaseAdapter<OpenBook extends Book = LocalBook> {
  readonly localDb: OpenBook;
  /** Stores the whole image, exported before its first wait. Without it nothing is ever saved. */
  _persist: (() => Promise<void>) | null = null;
  _rawDb: Database | null = null;
  /** The image in memory holds changes that are not stored. */
  _dirty = false;
  _txnDepth = 0;
  /** SQLite's count of changes at the last save. */
  private _savedChanges: SqlValue | undefined;
  /** The last save that began, and the last one that succeeded. */
  private readonly _saves = { begun: 0, stored: 0 };
  /** Ends with the last save that was asked for: true when nothing is left to store. */
  private _persistChain = Promise.resolve(true);
  /** The last save of the chain has not begun, so it will hold what is written until then. */
  private _persistQueued = false;
  private _isToTryAgain = false;
  private _lastSaveAt = -TOGETHER_MS;
  private _isToSaveSoon = false;
  private _persistError: string | null = null;
  private readonly platform: Pick<Platform, 'clock' | 'page' | 'timers'>;

  constructor(localDb: OpenBook, platform: Pick<Platform, 'clock' | 'page' | 'timers'>) {
    this.localDb = localDb;
    this.platform = platform;
    this._savedChanges = this._countChanges();
    openAdapter = this;
    this._reportHealth(null);
  }

  quarantineImage?(label: string): Promise<string | null>;
  discardStoredImage?(): Promise<void>;
  writtenRows?(): BookRows;
  /** Opens the file of a book that the server has made ready. Fails when it is none of this business. */
  openBeside?(file: BookFile): Promise<BookBeside>;

  getLocalDatabase(): OpenBook {
    return this.localDb;
  }

  prepare(sql: string): PreparedStatement {
    return {
      run: (...params) => this.run(sql, params),
      get: (...params) => this.get(sql, params),
      all: (...params) => this.all(sql, params),
    };
  }

  run(sql: string, params?: readonly SqlValue[]): RunResult {
    if (!sql) return { lastInsertRowid: 0, changes: 0 };
    this._assertPersistenceHealthy(sql);
    return this._saveAfter(() => {
      const handle = this.localDb.raw();
      handle.run(sql, params);
      this._noteWrite(sql);
      const result = handle.get('SELECT last_insert_rowid() AS id, changes() AS ch');
      return { lastInsertRowid: Number(result?.id), changes: Number(result?.ch) };
    });
  }

  get(sql: string, params?: readonly SqlValue[]): SqlRow | undefined {
    return this.localDb.raw().get(sql, params);
  }

  all(sql: string, params?: readonly SqlValue[]): SqlRow[] {
    return this.localDb.raw().all(sql, params);
  }

  exec(sql: string): void {
    this._assertPersistenceHealthy(sql);
    this._saveAfter(() => {
      this.localDb.raw().exec(sql);
      this._noteWrite(sql);
    });
  }

  transaction<Args extends unknown[], T>(body: (...args: Args) => T): (...args: Args) => T {
    return (...args) => this._saveAfter(() => this.localDb.raw().transaction(() => body(...args)));
  }

  /** Runs nothing: the settings of the book are its own. */
  pragma(text: string): SqlRow[] | undefined {
    return text.includes('=') ? undefined : [];
  }

  async mutate(spec: MutationSpec): Promise<OutboxOperation> {
    return this.localDb.mutate(spec);
  }

  cursor(): number {
    return this.localDb.cursor();
  }

  setCursor(seq: number): void {
    this.localDb.setCursor(seq);
  }

  /** What the server has sent it can send again, so this waits for the next save that somebody needs. */
  applyServerPage<Row extends object>(rows: readonly Row[], newCursor: number, applier: ServerRowApplier<Row>): void {
    this._txnDepth += 1;
    try {
      this.localDb.applyServerPage(rows, newCursor, applier);
    } finally {
      this._txnDepth -= 1;
    }
  }

  close(): void {
    this.localDb.close();
  }

  persistenceHealth(): { ok: boolean } {
    return { ok: this._persistError === null };
  }

  async flush(): Promise<boolean> {
    if (!this._persist) return true;
    const { begun } = this._saves;
    for (let pass = 0; pass < FLUSH_PASSES; pass += 1) {
      await (this._isUnsaved() ? this._schedulePersist() : this._persistChain);
      if (this._persistError !== null) return false;
      if (!this._dirty && !this._persistQueued) return true;
      if (this._hasOpenTransaction()) return false;
    }
    // While a device downloads its book there is always more to store. What was there at the call is stored by now.
    return this._saves.stored > begun;
  }

  async rewriteNow(): Promise<true> {
    this._dirty = true;
    if (await this.flush()) return true;
    throw new Error(
      this._persistError || 'The book could not be written to this device, so it is not sealed yet. Try again.',
    );
  }

  /** Runs a statement or a transaction. What it changed is saved once, after the outermost end, also when it failed. */
  _saveAfter<T>(work: () => T): T {
    this._txnDepth += 1;
    try {
      return work();
    } finally {
      this._txnDepth -= 1;
      this._saveWhenNeeded();
    }
  }

  /** Takes notice of a text that ran without an error: it may have changed what SQLite doesn't count. */
  _noteWrite(sql: string): void {
    this._dirty ||= statementsOf(sql).some(isWrite);
    this._saveWhenNeeded();
  }

  /** Saves at the end of this turn, behind the save under way. Gives true when nothing is left to store after it. */
  _schedulePersist(): Promise<boolean> {
    if (!this._persist) return Promise.resolve(true);
    if (!this._persistQueued) {
      this._persistQueued = true;
      this._persistChain = this._persistChain.then(() => this._save());
    }
    return this._persistChain;
  }

  /**
   * What couldn't be stored is tried again with the next change, and else after a while: the news of the failure makes
   * screens read the book, and a read that saved at once would fail, and tell, without end.
   */
  private _saveWhenNeeded(): void {
    if (this._txnDepth > 0 || !this._isUnsaved()) return;
    const isSameAgain = this._persistError !== null && this._countChanges() === this._savedChanges;
    if (!isSameAgain) this._saveSoon();
    else if (!this._isToTryAgain) {
      this._isToTryAgain = true;
      this.platform.timers.after(TRY_AGAIN_MS, () => {
        this._isToTryAgain = false;
        if (this._isUnsaved()) void this._schedulePersist();
      });
    }
  }

  /** Whoever needs to know that it is stored calls `flush`, which doesn't wait. */
  private _saveSoon(): void {
    const wait = this._lastSaveAt + TOGETHER_MS - this.platform.clock.elapsed();
    if (wait <= 0) void this._schedulePersist();
    else if (!this._isToSaveSoon) {
      this._isToSaveSoon = true;
      this.platform.timers.after(wait, () => {
        this._isToSaveSoon = false;
        if (this._isUnsaved()) void this._schedulePersist();
      });
    }
  }

  private _isUnsaved(): boolean {
    this._dirty ||= this._countChanges() !== this._savedChanges;
    return this._dirty;
  }

  /** Counts by whatever road they came: a read that returns what it wrote, a text that failed halfway. */
  private _countChanges(): SqlValue | undefined {
    try {
      return this.localDb.raw().get(CHANGES)?.changes;
    } catch {
      // A closed book changes no more.
      return this._savedChanges;
    }
  }

  private async _save(): Promise<boolean> {
    this._persistQueued = false;
    // The end of an open transaction asks for the save again.
    if (!this._dirty || this._hasOpenTransaction()) return !this._dirty;
    this._dirty = false;
    this._savedChanges = this._countChanges();
    this._saves.begun += 1;
    this._lastSaveAt = this.platform.clock.elapsed();
    const save = this._saves.begun;
    try {
      await this._persist?.();
      this._saves.stored = save;
      this._reportHealth(null);
    } catch (error) {
      this._dirty = true;
      const message = messageOf(error || 'Persistence failed');
      this._reportHealth(message);
      console.error('[LocalDatabaseAdapter] durable persistence failed; writes frozen:', error);
      send(this.platform.page, 'zarlen:persistence-error', { message });
    }
    return !this._dirty;
  }

  /**
   * Asks SQLite, which alone knows: a statement that fails may end a transaction, and a text may open one midway. A book
   * that is closed can't be saved any more either.
   */
  _hasOpenTransaction(): boolean {
    const handle = this.localDb.raw();
    try {
      // Through `get`, which nobody takes for a write.
      handle.get('BEGIN');
      handle.get('COMMIT');
      return false;
    } catch {
      return true;
    }
  }

  private _assertPersistenceHealthy(sql: string): void {
    const statements = statementsOf(sql);
    if (statements.some((statement) => DOCUMENT_INSERT.test(statement))) {
      throw new CodedError(
        'OFFLINE_IDENTITY_BLOCKED',
        'Cannot save this document offline via lastInsertRowid. Integer ids cannot replay onto Postgres. Use LocalDatabase or connect and save again.',
      );
    }
    if (this._persistError !== null && statements.some(isWrite)) {
      throw new Error(
        `Local financial database persistence is unhealthy. ${this._persistError}. Retry after storage recovery.`,
      );
    }
  }

  private _reportHealth(error: string | null): void {
    this._persistError = error;
    // A book that is still being closed must not speak for the next one.
    if (openAdapter !== this) return;
    globalThis.__ZARLEN_PERSISTENCE_HEALTH = {
      healthy: error === null,
      checkedAt: this.platform.clock.iso(),
      error,
    };
    globalThis.__ZARLEN_PERSISTENCE_ERROR = error;
  }
}

const CHANGES = "SELECT total_changes() || ' ' || schema_version AS changes FROM pragma_schema_version";

/** Documents take their ids from the device's writers, never from a row number. */
const DOCUMENT_INSERT =
  /^(?:WITH\b.*\b)?(?:INSERT|REPLACE)\b.*\b(?:SALES|SALE_ITEMS|PURCHASES|PURCHASE_ITEMS|EXPENSES|JOURNAL_ENTRIES|JOURNAL_LINES|PAYMENTS|PAYMENT_ALLOCATIONS|STOCK_MOVEMENTS)\b/is;

/** Reads, and the ends of transactions, which a book that can't be saved must still allow. */
const NO_WRITE = /^(?:$|(?:SELECT|VALUES|EXPLAIN|BEGIN|COMMIT|END|ROLLBACK|SAVEPOINT|RELEASE)\b|PRAGMA\s+[\w.]+$)/i;

const isWrite = (statement: string) => !NO_WRITE.test(statement);

/** Comments and values go; names in quotes stay. */
const QUOTED = /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'[^']*'|"[^"]*"|`[^`]*`|\[[^\]]*\]/g;

const statementsOf = (sql: string) =>
  sql
    .replace(QUOTED, (part) => (/^["`[]/.test(part) ? part.replaceAll(';', ' ') : ' '))
    .split(';')
    .map((statement) => statement.trim());
