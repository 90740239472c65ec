import type { BookLockStatus } from './events.ts';

export type { BookLockStatus } from './events.ts';

/** What `seal` makes of a value, to be stored inside the caller's own record. */
export interface SealedValue<Data = string> {
  alg: 'AES-256-GCM';
  /** Base64. */
  iv: string;
  /** The encrypted JSON text, in Base64 or as its bytes. */
  data: Data;
}

/** So many characters a PIN has at least. */
export const MIN_PIN = 6;

export type Bytes = Uint8Array<ArrayBuffer>;

/** Sealed bytes, which the indexed store holds as they are. */
export interface SealedBytes {
  alg: 'AES-256-GCM';
  /** Base64. */
  iv: string;
  bytes: Uint8Array<ArrayBuffer>;
}

/** Sealed pieces that lie one behind the other. */
export interface SealedRun {
  bytes: Blob;
  pieces: readonly {
    /** The storage key for which it was sealed. */
    place: string;
    /** Base64. */
    iv: string;
    size: number;
    /** The piece is part of a book's image, as `BookFile` appends it. */
    isOfImage?: boolean;
  }[];
}

/** Records of the browser's database that each hold a sealed value. */
export interface StoredRecords {
  readonly database: string;
  readonly store: string;
  readonly records: readonly {
    readonly at: IDBValidKey;
    /** The storage key for which it was sealed. */
    readonly place: string;
  }[];
}

/** What it takes to open a piece in a blob of several. */
export interface PieceSeal {
  /** Base64. */
  readonly iv: string;
  readonly size: number;
}

/** JSON texts, each for a record of the browser's database. */
export interface SealedTexts {
  readonly database: string;
  readonly store: string;
  readonly saved_at: string;
  readonly records: readonly {
    readonly at: IDBValidKey;
    /** The storage key for which it is sealed. */
    readonly place: string;
    /** The page no longer has it afterwards. */
    readonly json: Bytes;
  }[];
}

/** Seals with the key that it was given, whatever has become of the lock since. */
export interface HeldKey {
  /** Seals a value of which the caller has the JSON text, for a store that holds bytes as they are. */
  sealJson(storageKey: string, json: Bytes): Promise<SealedValue<Bytes>>;
  sealBytes(storageKey: string, bytes: Uint8Array<ArrayBuffer>): Promise<SealedBytes>;
  /**
   * Seals pieces that lie one behind the other. `placeOf` gives the storage key of each by the seal of the first, which ties them
   * together.
   */
  sealPieces(
    pieces: readonly Bytes[],
    placeOf: (at: number, first: string) => string,
  ): Promise<{ readonly bytes: Blob; readonly seals: readonly PieceSeal[] }>;
  /** Seals many values and stores them. After a failure some of them may be there. */
  storeTexts(texts: SealedTexts): Promise<void>;
}

/**
 * Owns the key that seals what this device keeps of a business's books, and is the gate in front of them. The key is in
 * memory only while the book is open. A browser without a PIN has no key and may keep nothing on disk.
 *
 * What is sealed opens only under the storage key for which it was sealed. Two codes tell a sealed copy that can't be
 * opened from an absent one: `BOOK_LOCKED` and `BOOK_UNREADABLE`. Never start an empty book over such a copy.
 */
export interface BookLock {
  /** Selects the business. Fails when its lock record can't be read: nobody knows then whether a PIN is set. */
  configure(scope: string): Promise<BookLockStatus>;
  /** Does the slow part of trying a PIN while the person is still typing it. This doesn't count as a try. */
  prepareUnlock(pin: string): void;
  unlock(pin: string): Promise<BookLockStatus>;
  /** Sets the first PIN or changes it. What was sealed before still opens. */
  setPin(pin: string): Promise<BookLockStatus>;
  /** Takes the PIN away without knowing it. All that it sealed must be gone by then: nothing opens it afterwards. */
  discardPin(scope: string): Promise<void>;
  /** Forgets the key. */
  lock(): BookLockStatus;
  /** Lets the business go; its PIN stays. */
  reset(): void;
  seal(storageKey: string, value: unknown): Promise<SealedValue>;
  open(storageKey: string, sealed: SealedValue<string | Bytes>): Promise<unknown>;
  sealBytes(storageKey: string, bytes: Uint8Array<ArrayBuffer>): Promise<SealedBytes>;
  openBytes(storageKey: string, sealed: SealedBytes): Promise<Uint8Array<ArrayBuffer>>;
  /**
   * Opens all pieces of some runs, in their order, while the page goes on. A failure doesn't say which piece is broken:
   * `openBytes` does.
   */
  openRuns(runs: readonly SealedRun[]): Promise<Bytes[]>;
  /** The JSON of many records, which the caller needn't read first. If one fails, `open` tells what is wrong with it. */
  openRecords(stored: StoredRecords): Promise<Bytes>[];
  /**
   * The key of the open book, for its last save after its business was let go. Null when there is none to seal with;
   * fails with `BOOK_LOCKED` while the book is locked.
   */
  holdKey(): HeldKey | null;
  /** Selects the business and ends when its book can be read, however long the person takes to enter the PIN. */
  whenOpen(scope: string): Promise<BookLockStatus>;
  status(): BookLockStatus;
  /** What is written now must be sealed. */
  sealing(): boolean;
  /** Something of the books may be kept on this device. */
  persistAllowed(): boolean;
  /** The same of a business that isn't selected. */
  persistAllowedFor(scope: string): Promise<boolean>;
  /** Whether there is a key, but not in memory. */
  locked(): boolean;
  /** Calls back on every change, just before `zarlen:book-lock` is sent; the returned function ends it. */
  onChange(listener: (status: BookLockStatus) => void): () => void;
  readonly MIN_PIN: typeof MIN_PIN;
}

declare global {
  var ZarlenBookLock: BookLock | undefined;
}
