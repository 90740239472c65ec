import type { BookAdapter, DeviceIdentity, LocalBook } from '../../packages/database/open-book.ts';
import type { SyncStatus } from './events.ts';
import { makerOf } from './put-off.ts';
import type { ShellBook } from './shell-records.ts';

/**
 * The page's handle on the device book. It stays for the life of the page; what belongs to one business hangs on it
 * while that business is signed in and is null otherwise.
 */
export interface DeviceBook {
  db: BookAdapter | null;
  /** The book lies in the phone's own files. */
  onDevice: boolean;
  encrypted: boolean;
  /** Why the last opening failed. */
  bootError: string | null;
  sync: BookSync | null;
  pull: BookDownload | null;
  push: BookTransfer | null;
  /** Opens the book of the signed-in business. */
  boot(): Promise<BookAdapter>;
  /**
   * Opens the stored book beside the page and changes nothing in it, though this release may not understand it: for a rebuild that
   * keeps a copy, reads what was never sent and deletes it. Whoever asks closes it.
   */
  openAsItIs(): Promise<BookAdapter>;
  /** True while this page's memory is the only place of a closed book with work that the server lacks. */
  keepsUnsentWork(): boolean;
  healthCheck(): { ok: boolean; reason: string };
  /** The whole book as an SQLite file; empty when none is open. */
  exportBytes(): Uint8Array;
}

export interface BookSync {
  readonly pullManager: BookDownload;
  /**
   * Uploads, then downloads. A call during a sync joins it and asks for one more pass. `byItself`: nobody has asked for it, so
   * it uploads only if the person allows that. `upTo`: the book needs the server's changes only up to this one, so a sync that
   * has just brought them is enough.
   */
  triggerManualSync(options?: { byItself?: boolean; upTo?: number }): Promise<void>;
  getStatus(): SyncStatus;
  destroy(): void;
}

export interface BookTransfer {
  /** While true, the transfer stops before its next page or batch. */
  offline: boolean;
}

export interface BookDownload extends BookTransfer {
  readonly status: 'idle' | 'pulling' | 'error';
  /** This download begins with the ready-made copy of the book, and not with the feed of changes. */
  readonly takesCopy: boolean;
  /** Downloads all that the server has and this book lacks, or joins the download under way. */
  startPull(): Promise<void>;
}

/** How the last opening of the device book went. */
export interface BookBoot {
  state: 'initializing' | 'skipped' | 'booted' | 'failed' | 'signed-out' | 'rebuilding';
  reason: string | null;
  /** Milliseconds since 1970. */
  at?: number;
}

/** The reason of an opening whose business was let go meanwhile. */
export const OPENED_TOO_LATE = 'Session changed while opening the book';

/** Whether new entries are only in the memory of this page: there is no key to seal them, or the storage refuses them. */
export const isKeptByPageOnly = (): boolean =>
  globalThis.ZarlenBookLock?.persistAllowed() === false ||
  globalThis.ZarlenDB?.db?.persistenceHealth?.().ok === false ||
  globalThis.ZarlenOpeningBooks?.saveFailed?.() === true;

/** For what is said until the book is open, and then withdrawn: after an update, that of a large shop takes a slow phone half a minute. */
export const SAID_UNTIL_OPEN_MS = 120_000;

declare global {
  var ZarlenDB: DeviceBook | undefined;
  /** The engine's side of the open book. */
  var __ZARLEN_V6_LOCAL__: LocalBook | null | undefined;
  /** Who writes the open book. */
  var __ZARLEN_DEVICE_IDENTITY: DeviceIdentity | null | undefined;
  /** True while server calls are answered from the device book. */
  var __ZARLEN_LOCAL__: boolean | undefined;
  var __ZARLEN_CANONICAL_BOOT__: BookBoot | undefined;
}

/** The device book is on its way. The shell's lists may be there before it: then nothing is posted or priced yet. */
export const isBookOpening = (): boolean =>
  globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'initializing' && !globalThis.__ZARLEN_V6_LOCAL__;

/**
 * Whether a book has so many goods and sales that it takes seconds to open and to save. Only of such a book a list is put off.
 */
export const isLargeBook = (book: Pick<ShellBook, 'items' | 'invoices'>): boolean =>
  makerOf(book, 'invoices') !== undefined ||
  makerOf(book, 'items') !== undefined ||
  book.items.length + book.invoices.length >= 10_000;

const DOCUMENTS = ['invoices', 'bills', 'payments'] as const;

/** Whether documents of a large book are still to be read. Who reads their list has it at once, and holds up the page. */
export const lacksDocuments = (book: ShellBook): boolean => DOCUMENTS.some((name) => makerOf(book, name) !== undefined);

/** Whether the device book, or the documents of a large shop that follow it, are still loading: what waits isn't known yet. */
export const areBooksComing = (): boolean =>
  isBookOpening() || (globalThis.D !== undefined && lacksDocuments(globalThis.D));

/** The text in place of something that only the books know: that they are opening, or else `otherwise`. */
export const openingOr = (otherwise: string): string => (areBooksComing() ? 'Opening your books…' : otherwise);

/** Ends when the device book is open, or can't be opened. Wait for it before posting. The audit follows later. */
export const deviceBookOpened = async (): Promise<unknown> =>
  isBookOpening() && globalThis.ZarlenDB?.boot().catch(() => {});
