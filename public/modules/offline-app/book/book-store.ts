import { CodedError } from '../../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { type BookClaim, createBookClaims } from '../../../local/book-claims.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { isEmptyList } from '../../../shared/put-off.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import type { FoundCopy, VaultLoadResult } from '../../../shared/vault.ts';
import type { Shell } from '../context.ts';
import { type BookReplacements, type BookState, bookReplacements } from './book-replacements.ts';
import { type BookSavingFunctions, createBookSaving } from './book-saving.ts';
import { createBookWaits } from './book-waits.ts';
import { createDocumentsBehind } from './documents-behind.ts';
import { foldBeforehand, takeOver } from './snapshot.ts';
import { createUnreadBook } from './unread-book.ts';

/**
 * The saved form of the shell's book. Nothing is saved before the stored book was read back: a copy that is locked, that
 * doesn't open or that nobody could read is never taken for an empty book.
 */
export interface BookStoreFunctions extends BookSavingFunctions, BookReplacements {
  /**
   * Saves now; false when the save did not land. Never fails. Say nothing to the person once `current` answers false.
   * Whoever can name all rows that he has changed does: to compare a whole shop's would hold up a tap.
   */
  persistNow(current?: () => boolean, changed?: Iterable<unknown>): Promise<boolean>;
  /** Saves the shell's book and the device book; false when one of them isn't stored. */
  saveBooks(): Promise<boolean>;
  /** False when the snapshot isn't this business's. */
  applySnapshot(snapshot: unknown): boolean;
  /** Reads the quickest copy, for the first paint. */
  restore(): boolean;
  /** Keys the store to the business and opens its book. */
  openBook(identity: Readonly<TenantIdentity>): Promise<boolean>;
  readBook(key: string): Promise<boolean>;
  /** Takes the vault's copy when it is newer. Fails when there is one, or may be one, that can't be read now. */
  hydrateFromVault(): Promise<boolean>;
  /** Detaches the store from the business that goes. */
  releaseBookStore(): void;
  /** The book of the active business has been read back. */
  bookIsOpen(): boolean;
  /** Ends when the reading that has begun is over, however it went. The documents of a large book follow. */
  bookRead(): Promise<unknown>;
  /** Ends when these are read, too. `isAwaited`: somebody looks at a page that needs them, so they are read without pauses. */
  documentsRead(isAwaited?: boolean): Promise<unknown>;
  /** For a tap that needs them: tells the person if they take a while. False where the business has gone meanwhile. */
  documentsForTap(): Promise<boolean>;
  /** The documents of a large book are still being read. Whoever asks for them now has them at once, and holds up the page. */
  areDocumentsComing(): boolean;
  /** Ends once a book with goods or people in it is open: from then on its lists can be used. */
  bookListed(): Promise<void>;
  /** No customers, suppliers and items. */
  bookIsEmpty(): boolean;
  markCleared(): void;
  clearedDeliberately(): boolean;
  unmarkCleared(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends BookStoreFunctions {}
}

export function installBookStore(shell: Shell): BookStoreFunctions {
  const { D, STORE_STATE, PULL_STATE, platform } = shell;
  const { local } = platform.storage;
  const claim = createClaim(shell);
  const saving = createBookSaving(shell);
  const documents = createDocumentsBehind(shell);
  const unread = createUnreadBook(shell);
  const waits = createBookWaits();
  const state: BookState = { isOpen: false, isDownloading: false, sealAgain: false };
  let clearedKey: string = businessKeys.cleared;

  const business = () => globalThis.ZarlenTenantSession?.context()?.tenantId;
  /** The same business may come back under the same key: only the sign-in tells an old step from a new one. */
  const owner = () => businessOwner(() => [STORE_STATE.STORE_KEY]);

  function close(): void {
    waits.drop();
    claim.release(saving.close());
    Object.assign(state, { isOpen: false, isDownloading: false, sealAgain: false } satisfies BookState);
    documents.drop();
  }

  function apply(saved: unknown, stamp: unknown): boolean {
    const tenantId = business();
    if (!tenantId || !takeOver(shell, tenantId, saved)) return false;
    saving.savedAt = typeof stamp === 'string' ? stamp : '';
    // Whoever is still at the sign-in or the PIN has it done when the shell opens.
    if (shell.S.authed || shell.S.offlineSession) shell.callIfThere('apply');
    shell.bookChanged();
    return true;
  }

  async function persistNow(current = () => true, changed?: Iterable<unknown>): Promise<boolean> {
    const key = STORE_STATE.STORE_KEY;
    if (!key || !business() || shell.bookLocked()) return false;
    if (state.isDownloading && PULL_STATE.bookCursor === null) return false;
    if (!state.isOpen) return (await waits.opened()) === true && current() && state.isOpen && persistNow(current);
    return saving.saveNow(key, current, changed);
  }

  async function saveBooks(): Promise<boolean> {
    const [saved, stored] = await Promise.all([
      persistNow().then((landed) => landed || !state.isOpen),
      globalThis.ZarlenDB?.db?.flush() ?? true,
    ]);
    return saved && stored;
  }

  function restore(): boolean {
    const text = STORE_STATE.STORE_KEY && local.read(STORE_STATE.STORE_KEY);
    if (!text) return false;
    try {
      const record: unknown = JSON.parse(text);
      if (!isRecord(record) || record.sealed) return false;
      // The oldest books lie there without a record around them.
      return apply('payload' in record ? record.payload : record, record.saved_at);
    } catch (error) {
      console.warn('[store] saved book is unreadable:', reasonOf(error, String(error)));
      return false;
    }
  }

  async function hydrateFromVault(): Promise<boolean> {
    const vault = globalThis.ZarlenVault;
    const key = STORE_STATE.STORE_KEY;
    if (!vault || !key) return false;
    const reader = owner();
    const copy = await vault.load(key);
    if (!reader.holds() || !isThere(copy)) return false;
    if (copy.plain && globalThis.ZarlenBookLock?.sealing()) state.sealAgain = true;
    if (saving.savedAt && copy.saved_at <= saving.savedAt) return false;
    // To put a large book together, to look through it and to take it over each take long enough for a tap to wait.
    await nextTurn();
    await foldBeforehand(copy.payload);
    await nextTurn();
    if (!reader.holds()) return false;
    if (!apply(copy.payload, copy.saved_at)) throw new CodedError('BOOK_UNKNOWN', 'The saved book has an unknown form');
    documents.follow(copy, reader.holds);
    // Sealed copies always come this way.
    if (copy.from !== 'localstorage' && copy.plain) shell.toast('Recovered your books from device storage');
    return true;
  }

  async function read(reader: OwnerSnapshot): Promise<boolean> {
    try {
      restore();
      await claim.take(reader);
      await hydrateFromVault();
      if (shell.bookSessionOnly()) await shell.callIfThere('bringBackRecords');
    } catch (error) {
      if (reader.holds()) unread.tell(error);
      return false;
    }
    if (!reader.holds()) return false;
    opened();
    return true;
  }

  function opened(): void {
    state.isOpen = true;
    unread.forget();
    shell.bookChanged();
    shell.callIfThere('refreshOfflineSalesBook', true);
    shell.lockUI();
    saving.lookLater();
    tellListed();
    if (state.sealAgain) void persistNow();
    state.sealAgain = false;
    if (!shell.S.authed) return;
    // The person had signed in before the PIN was there: what the server said since then isn't in this book.
    shell.callIfThere('learnServerTaxRate');
    void shell.callIfThere('pullNow');
  }

  const bookRead = async () => waits.opened()?.catch(() => {});

  const bookIsEmpty = () => (['customers', 'suppliers', 'items'] as const).every((name) => isEmptyList(D, name));

  function tellListed(): void {
    if (state.isOpen && !bookIsEmpty()) waits.tellListed();
  }

  async function unlockAndRead(tenantId: string, reader: OwnerSnapshot): Promise<boolean> {
    if (!(await isUnlocked(shell, tenantId, reader))) return false;
    const isRead = await read(reader);
    if (isRead) shell.offerBookPin();
    return isRead;
  }

  return {
    ...saving.functions,
    persistNow,
    saveBooks,
    applySnapshot: (saved) => apply(saved, isRecord(saved) && saved.saved_at),
    restore,
    hydrateFromVault,
    ...bookReplacements(shell, state, opened),

    openBook({ tenantId }) {
      close();
      STORE_STATE.STORE_KEY = businessKey(businessKeys.book, tenantId);
      clearedKey = businessKey(businessKeys.cleared, tenantId);
      const reading = waits.waitFor(unlockAndRead(tenantId, owner()));
      shell.lockUI();
      return reading;
    },

    readBook(key) {
      if (key !== STORE_STATE.STORE_KEY) return Promise.resolve(false);
      return waits.waitFor(read(owner()));
    },

    releaseBookStore() {
      close();
      STORE_STATE.STORE_KEY = null;
      PULL_STATE.bookCursor = null;
    },

    bookIsOpen: () => state.isOpen,
    bookRead,
    async documentsRead(isAwaited) {
      await bookRead();
      await documents.read(isAwaited);
    },
    async documentsForTap() {
      if (!documents.areComing()) return true;
      const asked = owner();
      shell.toast('Opening your books…');
      await documents.read(true);
      return asked.holds();
    },
    areDocumentsComing: documents.areComing,
    bookListed() {
      const listed = waits.listed();
      tellListed();
      return listed;
    },
    bookIsEmpty,
    markCleared: () => void local.write(clearedKey, '1'),
    clearedDeliberately: () => local.read(clearedKey) === '1',
    unmarkCleared: () => void local.remove(clearedKey),
  };
}

/** Fails where there is a copy, or may be one, that can't be read now: it must never pass for an empty book. */
function isThere(copy: VaultLoadResult): copy is FoundCopy {
  if (copy.found) return true;
  if (copy.locked) throw new CodedError('BOOK_LOCKED', 'The books are locked on this device');
  if (copy.unanswered) throw new CodedError('BOOK_NOT_READ', `No answer from ${copy.unanswered.join(', ')}`);
  return false;
}

/** False when the person has to enter the PIN first, which then reads the book, or to try again. */
async function isUnlocked(shell: Shell, tenantId: string, reader: OwnerSnapshot): Promise<boolean> {
  try {
    const status = await globalThis.ZarlenBookLock?.configure(tenantId);
    if (!reader.holds()) return false;
    if (status?.locked) shell.showPinGate('unlock');
    return !status?.locked;
  } catch (error) {
    if (!reader.holds()) return false;
    console.warn('[lock] could not open the book lock:', reasonOf(error, String(error)));
    shell.showPinGate('error', reasonOf(error, 'The book lock could not be read'));
    return false;
  }
}

/** The right to save the lists, which one tab has at a time: another one would save its older lists over these. */
function createClaim({ STORE_STATE, platform }: Shell) {
  const claims = createBookClaims(platform);
  let claim: BookClaim | null = null;

  return {
    async take(reader: OwnerSnapshot): Promise<void> {
      const key = STORE_STATE.STORE_KEY;
      if (!key || claim) return;
      const taken = await claims.claim(key, globalThis.ZarlenTenantSession?.context()?.userId ?? '');
      if (reader.holds()) claim = taken;
      else taken.release(null);
    },
    /** Gives the right to another tab, once the last save has ended. */
    release(lastSave: Promise<unknown> | undefined): void {
      claim?.release(null, lastSave);
      claim = null;
    },
  };
}
