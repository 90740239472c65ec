export type VaultBackend = 'indexeddb' | 'filesystem' | 'localstorage';
/** `session` is the memory of the page, for books that may not be kept on disk. */
export type VaultSource = VaultBackend | 'session';

export interface VaultSaveResult {
  /** Whether at least one place took the record. */
  ok: boolean;
  wrote: readonly VaultSource[];
  failed: readonly { name: VaultBackend; ok: false; error: string }[];
  saved_at: string;
  sealed: boolean;
  /** The record is gone when the page closes. */
  sessionOnly?: true;
}

export type VaultLoadResult =
  | {
      found: false;
      payload: null;
      from: null;
      saved_at: null;
      locked?: undefined;
      /** Places that could not be read: there may be a copy all the same. */
      unanswered?: readonly VaultBackend[];
    }
  /** There is a newest copy, but it takes the PIN to read it. */
  | { found: false; locked: true; payload: null; from: VaultSource; saved_at: string }
  | FoundCopy;

export interface FoundCopy {
  found: true;
  /** Long lists that aren't needed at first are made only when they are read (`put-off.ts`). */
  payload: unknown;
  /** Makes a piece of the goods and people, where these are such lists: somebody may look for one. False once they are all there. */
  readSoon?(): boolean;
  /** Makes a piece of the other lists, so that nobody has to wait for all of them at once. False once nothing is left. */
  readOn?(): boolean;
  from: VaultSource;
  saved_at: string;
  /** Places that hold an older copy. */
  stale: readonly VaultSource[];
  /** Places that gave no copy. */
  missing: readonly VaultBackend[];
  /** The copy isn't sealed: save it again once the book lock seals. */
  plain?: true;
  sessionOnly?: boolean;
}

export interface StorageEstimate {
  supported: boolean;
  /** Bytes. */
  usage: number;
  quota: number;
  /** How much of the room is taken, with one decimal. */
  percent: number;
}

export interface PersistenceAnswer {
  supported: boolean;
  persisted: boolean;
  /** A sentence for the person. */
  reason: string;
}

/**
 * Keeps whole snapshots of a book in every store that the device has, and gives back the newest, so that losing one store
 * loses no book. Sealed whenever the book lock seals.
 */
export interface Vault {
  /**
   * Fails with `BOOK_LOCKED` while the book is locked. A payload must hold all that the earlier ones under its key did: of
   * saves that wait for one another only the last is written, and none when the copies hold the same already.
   * `changed` names the rows of long lists that may have changed since the last save: of the others nothing new is saved.
   */
  save(key: string, payload: unknown, changed?: ReadonlySet<unknown>): Promise<VaultSaveResult>;
  /**
   * Does beforehand what takes longest in the first save of a large book, a little at a time. Saves nothing. `changed` gets rows to
   * name in the next save, where nobody has named what has changed. False when this didn't come to its end.
   */
  prepare(key: string, payload: unknown, isCurrent: () => boolean, changed?: unknown[]): Promise<boolean>;
  /**
   * Whether the rows of long lists are still as they were last saved. Finds changes that no save was told of, too. `rest` is
   * called between two steps, and ends the check by giving false.
   */
  isAsSaved(key: string, rest: () => Promise<boolean>): Promise<boolean>;
  /**
   * Fetches a large sealed book while the person is still typing the PIN. It stays sealed, and the next `load` of its key takes
   * it. Never fails.
   */
  readAhead(key: string): Promise<void>;
  /** Fails with `BOOK_UNREADABLE` or `BOOK_LOCKED` when the newest copy is sealed and doesn't open. */
  load(key: string): Promise<VaultLoadResult>;
  /** Deletes every copy; never fails. */
  remove(key: string): Promise<true>;
  estimate(): Promise<StorageEstimate>;
  /** Asks the browser never to evict what is stored here; never fails. */
  requestPersistence(): Promise<PersistenceAnswer>;
  backends(): VaultBackend[];
}

declare global {
  var ZarlenVault: Vault | undefined;
}
