import { CodedError } from '../../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import { type BookClaim, createBookClaims } from '../../../local/book-claims.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { whenIdle } from '../../../platform/when-idle.ts';
import type { BookSnapshot } from '../../../shared/book-snapshot.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { makerOf } from '../../../shared/put-off.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { BookListName, ShellBook } from '../../../shared/shell-records.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import type { VaultSaveResult } from '../../../shared/vault.ts';
import type { Shell } from '../context.ts';
import { emptyLists, foldBeforehand, readPutOff, replaceLists, takeOver, takeSnapshot } from './snapshot.ts';

/**
 * The saved form of the shell's book. Nothing is saved before the stored book was read back: a copy that is locked, that
 * doesn't open or that nobody could read is never taken for an empty book.
 */
export interface BookStoreFunctions {
  snapshot(): BookSnapshot;
  /**
   * Saves now; false when the save did not land. Never fails. Say nothing to the person once `current` answers false.
   * Whoever can name all rows that he has changed does: to compare a whole shop's would hold up a tap.
   */
  persistNow(current?: () => boolean, changed?: Iterable<unknown>): Promise<boolean>;
  /**
   * Rows that changed since the last save. Who changes some long before he saves puts them in here at once, or a save in between
   * would have half of it. Ask for it anew after each wait.
   */
  unsavedRows(): Set<unknown>;
  /** Belongs before the save of a first download, which would hold up the page. Saves nothing. */
  prepareSave(current: () => boolean): Promise<void>;
  /** The book has changed: pages show it, and it is saved soon. Promises nothing. `changed` names the rows, as above. */
  persist(changed?: Iterable<unknown>): void;
  /** Says that a change is saved, once it is. Belongs after every change that this book alone has. */
  saySaved(phrase: Phrase, ms?: number): Promise<void>;
  /** The latest save did not land: what was entered since the last one that did lies in this page alone. */
  saveFailed(): boolean;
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
  /** Gives up a copy that doesn't open and downloads the books again. Until they are there, the copy stays. */
  downloadBookAgain(onStatus?: (message: string) => void): Promise<boolean>;
  adoptRebuiltBook(staged: ShellBook, cursor: number): Promise<boolean>;
  /** Detaches the store from the business that goes. */
  releaseBookStore(): void;
  /** The book of the active business has been read back. */
  bookIsOpen(): boolean;
  /** Ends when the reading that has begun is over, however it went. */
  bookRead(): Promise<unknown>;
  /** The documents of a large book are still being read. Whoever asks for them now has them at once, and holds up the page. */
  areDocumentsComing(): boolean;
  /** Ends once a book with goods or people in it is open: from then on its lists can be used. */
  bookListed(): Promise<void>;
  /** No customers, suppliers and items. */
  bookIsEmpty(): boolean;
  markCleared(): void;
  clearedDeliberately(): boolean;
  unmarkCleared(): void;
  /** How the latest save ended. */
  lastSaveReport(): VaultSaveResult | null;
}

declare module '../context.ts' {
  interface ShellFunctions extends BookStoreFunctions {}
}

/** What a person can empty on this device, by the key of its button. */
export const CLEARABLE: Readonly<
  Record<string, { readonly label: string; readonly lists: readonly BookListName[]; readonly note: string }>
> = {
  debtors: {
    label: 'Debtors',
    lists: ['customers', 'invoices'],
    note: 'customers and the invoices raised on them',
  },
  creditors: {
    label: 'Creditors',
    lists: ['suppliers', 'bills'],
    note: 'suppliers and the bills received from them',
  },
  stock: { label: 'Stock', lists: ['items'], note: 'the item list and its opening quantities' },
};

const SAVE_AFTER_MS = 400;
/** Where the browser may keep nothing, the copy goes with the page as the lists do; letting the book go makes a last one. */
const COPY_AFTER_MS = 30_000;
/** After saves of named rows, the whole book is looked through for one that somebody forgot to name. */
const LOOK_AFTER_MS = 10_000;
const SAVE_AGAIN_MS = 60_000;
const READ_ON_MS = 8;
const READ_ON_AFTER = { withinMs: 200, otherwiseMs: READ_ON_MS };

export const KEY_LOST =
  'This device has lost the key of its books, so they can’t be opened. What was uploaded is safe on the server. Delete this copy, and the books are downloaded again; what was never uploaded from this device is lost.';
const UNKNOWN_FORM =
  'Another version of the app has written these books. Reload the page first. If that doesn’t help, delete this copy, and the books are downloaded again; what was never uploaded from this device is lost.';
const NOT_READ = 'The books saved on this device could not be read. Nothing was changed. Try again.';
const STILL_NOT_READ =
  'The books on this device can’t be read. Reload the page to try once more. If that doesn’t help, delete this copy, and the books are downloaded again; what was never uploaded from this device is lost.';

export function installBookStore(shell: Shell): BookStoreFunctions {
  const { D, STORE_STATE, PULL_STATE, platform, callIfThere } = shell;
  const { local } = platform.storage;
  const claims = createBookClaims(platform);
  /** Without it another tab would save its older lists over these. */
  let claim: BookClaim | null = null;
  let lastSave: Promise<unknown> | undefined;
  let isSaving = false;
  let isOpen = false;
  let opening: Promise<boolean> | null = null;
  /** The documents of a large book, behind its goods and people. */
  let readingOn: Promise<void> | undefined;
  let stopWaiting = () => {};
  /** The stored copy stays until something has arrived to take its place. */
  let isDownloading = false;
  /** The copy that was read is readable by anyone, and the lock seals by now. */
  let sealAgain = false;
  /** When the book in memory was saved: only a later copy replaces it. */
  let savedAt = '';
  let stopTimer: (() => void) | undefined;
  let stopLook: (() => void) | undefined;
  /** Something may have changed that nobody has named: the next save compares all. */
  let isUnnamed = false;
  let unsaved = new Set<unknown>();
  let report: VaultSaveResult | null = null;
  /** Why the latest save did not land. */
  let failure: string | undefined;
  let clearedKey: string = businessKeys.cleared;
  /** The book that could not be read at the last try. Its storage may be damaged for good. */
  let unread: string | null | undefined;
  /** They wait for the lists of the business that is active. */
  let whenListed: (() => void)[] = [];

  const business = () => globalThis.ZarlenTenantSession?.context()?.tenantId;
  /** The same business may come back under the same key: only the sign-in tells an old step from a new one. */
  const owner = () => businessOwner(() => [STORE_STATE.STORE_KEY]);

  function close(): void {
    stopTimer?.();
    stopTimer = undefined;
    stopLook?.();
    stopLook = undefined;
    stopWaiting();
    claim?.release(null, lastSave);
    claim = null;
    isOpen = false;
    isSaving = false;
    isDownloading = false;
    whenListed = [];
    opening = null;
    readingOn = undefined;
    sealAgain = false;
    isUnnamed = false;
    unsaved = new Set();
    savedAt = '';
    report = null;
    failure = undefined;
  }

  function note(changed?: Iterable<unknown>): void {
    if (!changed) isUnnamed = true;
    for (const row of changed ?? []) unsaved.add(row);
  }

  /** Whoever waits for the book hears at once when its business goes: a slow storage must hold up no sign-out. */
  function waitFor(reading: Promise<boolean>): Promise<boolean> {
    const gone = new Promise<boolean>((end) => {
      stopWaiting = () => end(false);
    });
    opening = Promise.race([reading, gone]);
    return opening;
  }

  /** Later than the copy in memory, also after the device's clock was set back. */
  function nextStamp(): string {
    return new Date(Math.max(platform.clock.now(), (Date.parse(savedAt) || 0) + 1)).toISOString();
  }

  const snapshot = () => takeSnapshot(shell, business() ?? '', nextStamp());

  function apply(saved: unknown, stamp: unknown): boolean {
    const tenantId = business();
    if (!tenantId || !takeOver(shell, tenantId, saved)) return false;
    savedAt = typeof stamp === 'string' ? stamp : '';
    shell.callIfThere('apply');
    shell.bookChanged();
    return true;
  }

  async function persistNow(current = () => true, changed?: Iterable<unknown>): Promise<boolean> {
    const key = STORE_STATE.STORE_KEY;
    if (!key || !business() || shell.bookLocked()) return false;
    if (isDownloading && PULL_STATE.bookCursor === null) return false;
    if (!isOpen) return (await opening) === true && current() && isOpen && persistNow(current);
    note(changed);
    // One change is never saved in part: a document without the stock that it moved, say. A first download names nothing.
    const rows = isUnnamed || callIfThere('pullCursor') === 0 ? undefined : unsaved;
    stopTimer?.();
    stopTimer = undefined;
    isUnnamed = false;
    unsaved = new Set();
    if (rows && rows.size > 0) lookLater();
    try {
      const taken = snapshot();
      savedAt = taken.saved_at;
      // Up to here nothing was waited for: a business that is let go now is saved as it was, with its own key.
      const saving = save(key, taken, current, rows);
      lastSave = saving;
      isSaving = true;
      const isSaved = await saving;
      if (lastSave === saving) isSaving = false;
      return isSaved;
    } catch (error) {
      isUnnamed = true;
      console.warn('[store] could not serialise the books:', reasonOf(error, String(error)));
      return false;
    }
  }

  async function prepareSave(current: () => boolean): Promise<void> {
    const key = STORE_STATE.STORE_KEY;
    if (key && business() && isOpen) await globalThis.ZarlenVault?.prepare(key, snapshot(), current);
  }

  async function save(
    key: string,
    taken: BookSnapshot,
    current: () => boolean,
    changed?: ReadonlySet<unknown>,
  ): Promise<boolean> {
    const vault = globalThis.ZarlenVault;
    if (!vault) return saveReadable(key, taken, current);
    const saver = owner();
    try {
      // The record around it has the time: a book in which nothing changed is the same book.
      const { saved_at: _, ...content } = taken;
      const result = await vault.save(key, content, changed);
      if (!saver.holds()) return result.ok;
      if (result.saved_at > savedAt) savedAt = result.saved_at;
      if (result.ok) failure = undefined;
      else failed('Could not save — device storage is full', current);
      if (!current()) return result.ok;
      report = result;
      if (result.ok && result.failed.length > 0) console.warn('[store] partial save:', result.failed);
      if (shell.callIfThere('shownPage') === 'sync') shell.callIfThere('storageUI');
      return result.ok;
    } catch (error) {
      console.warn('[store] vault write failed:', reasonOf(error, String(error)));
      if (saver.holds()) failed('Could not save to device storage', current);
      return false;
    }
  }

  /** The storage may have room again before anything else changes. */
  function failed(reason: string, current: () => boolean): void {
    failure = reason;
    isUnnamed = true;
    stopTimer ??= platform.timers.after(SAVE_AGAIN_MS, persistNow);
    if (current()) shell.toast(reason);
  }

  /** Nothing here can seal, so a book that must be sealed isn't saved. */
  function saveReadable(key: string, payload: BookSnapshot, current: () => boolean): boolean {
    if (globalThis.ZarlenBookLock?.sealing()) return false;
    const done = local.write(key, JSON.stringify({ v: 1, saved_at: payload.saved_at, payload }));
    if (done) failure = undefined;
    else failed('Could not save locally — storage is full', current);
    return done;
  }

  function persist(changed?: Iterable<unknown>): void {
    shell.bookChanged();
    if (!STORE_STATE.STORE_KEY || !business()) return;
    note(changed);
    if (isUnnamed || unsaved.size > 0) saveSoon();
  }

  function saveSoon(): void {
    stopTimer?.();
    const wait = shell.bookSessionOnly() && report ? COPY_AFTER_MS : SAVE_AFTER_MS;
    stopTimer = platform.timers.after(wait, async () => {
      // Each save holds the whole book: one that would only wait for another is put off until that has landed. A new device's
      // goods are saved once all are there.
      // And a save of documents that are still being read would read them at once.
      const isTooEarly = () => isSaving || areDocumentsComing() || globalThis.ZarlenFirstGoods?.underWay();
      if (isTooEarly()) return saveSoon();
      const saver = owner();
      // What fails here fails in the save, too, which tells it.
      await prepareSave(saver.holds).catch(() => {});
      if (!saver.holds()) return;
      if (isTooEarly()) saveSoon();
      else void persistNow(undefined, []);
    });
  }

  const lookLater = () => {
    stopLook ??= platform.timers.after(LOOK_AFTER_MS, look);
  };

  /** It goes on in steps, so it saves nothing by itself: a change that it came upon may be half made. */
  async function look(): Promise<void> {
    stopLook = undefined;
    const key = STORE_STATE.STORE_KEY;
    const looker = owner();
    const isSame = !key || (await globalThis.ZarlenVault?.isAsSaved(key, looker.holds));
    if (!looker.holds()) return;
    // What is just coming in has its names, and is saved soon.
    if (!isSame && unsaved.size > 0) return lookLater();
    if (isSame) return void persistNow(undefined, []);
    // It may be most of a new device's book, which is prepared in steps.
    note();
    saveSoon();
  }

  async function saySaved(phrase: Phrase, ms?: number): Promise<void> {
    const sayer = owner();
    const isSaved = await persistNow();
    if (!sayer.holds()) return;
    const reason = failure ?? 'Could not save to device storage';
    shell.toast(
      isSaved
        ? say(phrase) + (shell.callIfThere('keptByPage') ?? '')
        : `${say(reason)} · ${say('waiting to upload: keep this page open')}`,
      ms,
    );
  }

  async function saveBooks(): Promise<boolean> {
    const [saved, stored] = await Promise.all([
      persistNow().then((landed) => landed || !isOpen),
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
    if (!reader.holds()) return false;
    if (!copy.found) {
      if (copy.locked) throw new CodedError('BOOK_LOCKED', 'The books are locked on this device');
      if (copy.unanswered) throw new CodedError('BOOK_NOT_READ', `No answer from ${copy.unanswered.join(', ')}`);
      return false;
    }
    if (copy.plain && globalThis.ZarlenBookLock?.sealing()) sealAgain = true;
    if (savedAt && copy.saved_at <= savedAt) return false;
    // To put a large book together, to look through it and to take it over each take long enough for a tap to wait.
    await nextTurn();
    await foldBeforehand(copy.payload);
    await nextTurn();
    if (!reader.holds()) return false;
    if (!apply(copy.payload, copy.saved_at)) throw new CodedError('BOOK_UNKNOWN', 'The saved book has an unknown form');
    let began = Number.NEGATIVE_INFINITY;
    const reading = readPutOff(D, copy, async () => {
      if (platform.clock.elapsed() - began < READ_ON_MS) return true;
      // Whoever has just come in sees the first pages before that, and a tap is heard.
      await new Promise<void>((resolve) => whenIdle(platform.timers, resolve, READ_ON_AFTER));
      began = platform.clock.elapsed();
      return reader.holds();
    })
      .catch((error) => console.warn('[store] the documents are read when a page needs them:', reasonOf(error)))
      .finally(() => {
        if (readingOn === reading) readingOn = undefined;
      });
    readingOn = reading;
    // Sealed copies always come this way.
    if (copy.from !== 'localstorage' && copy.plain) shell.toast('Recovered your books from device storage');
    return true;
  }

  async function claimBook(reader: OwnerSnapshot): Promise<void> {
    const key = STORE_STATE.STORE_KEY;
    if (!key || claim) return;
    const taken = await claims.claim(key, globalThis.ZarlenTenantSession?.context()?.userId ?? '');
    if (reader.holds()) claim = taken;
    else taken.release(null);
  }

  async function read(reader: OwnerSnapshot): Promise<boolean> {
    try {
      restore();
      await claimBook(reader);
      await hydrateFromVault();
    } catch (error) {
      if (reader.holds()) sayUnread(error);
      return false;
    }
    if (!reader.holds()) return false;
    opened();
    return true;
  }

  function opened(): void {
    isOpen = true;
    unread = undefined;
    shell.bookChanged();
    shell.callIfThere('refreshOfflineSalesBook', true);
    shell.lockUI();
    lookLater();
    tellListed();
    if (sealAgain) void persistNow();
    sealAgain = false;
    if (!shell.S.authed) return;
    // The person had signed in before the PIN was there: what the server said since then isn't in this book.
    shell.callIfThere('learnServerTaxRate');
    void shell.callIfThere('pullNow');
  }

  const areDocumentsComing = () => readingOn !== undefined && makerOf(D, 'invoices') !== undefined;

  const bookIsEmpty = () => [D.customers, D.suppliers, D.items].every(({ length }) => length === 0);

  function tellListed(): void {
    if (!isOpen || bookIsEmpty()) return;
    for (const tell of whenListed) tell();
    whenListed = [];
  }

  function sayUnread(error: unknown): void {
    console.warn('[store] vault read failed:', reasonOf(error, String(error)));
    const code = codeOf(error);
    // Another tab may have changed the PIN a moment ago. The copy is as good as before.
    if (shell.bookLocked()) shell.showPinGate('unlock');
    else if (code === 'BOOK_LOCKED' || code === 'BOOK_UNREADABLE') shell.showPinGate('unreadable', KEY_LOST);
    else if (code === 'BOOK_UNKNOWN') shell.showPinGate('unreadable', UNKNOWN_FORM);
    else if (code === 'BOOK_OPEN_ELSEWHERE') shell.showPinGate('error', reasonOf(error, NOT_READ));
    else if (unread === STORE_STATE.STORE_KEY) shell.showPinGate('unreadable', STILL_NOT_READ);
    else {
      unread = STORE_STATE.STORE_KEY;
      shell.showPinGate('error', NOT_READ);
    }
  }

  async function unlockAndRead(tenantId: string, reader: OwnerSnapshot): Promise<boolean> {
    try {
      const status = await globalThis.ZarlenBookLock?.configure(tenantId);
      if (!reader.holds()) return false;
      if (status?.locked) {
        // It reads the book once the PIN is accepted.
        shell.showPinGate('unlock');
        return false;
      }
    } catch (error) {
      if (!reader.holds()) return false;
      console.warn('[lock] could not open the book lock:', reasonOf(error, String(error)));
      shell.showPinGate('error', reasonOf(error, 'The book lock could not be read'));
      return false;
    }
    const isRead = await read(reader);
    if (isRead) shell.offerBookPin();
    return isRead;
  }

  async function downloadBookAgain(onStatus?: (message: string) => void): Promise<boolean> {
    const key = STORE_STATE.STORE_KEY;
    const reader = owner();
    if (!key) return false;
    shell.setPullCursor(0);
    PULL_STATE.bookCursor = null;
    isOpen = true;
    isDownloading = true;
    await shell.pullNow(onStatus);
    if (!reader.holds()) return false;
    isDownloading = false;
    if (shell.pullCursor() === 0) {
      isOpen = false;
      return false;
    }
    if (shell.bookSessionOnly()) {
      // What is kept for the open page only has replaced nothing on the disk.
      await globalThis.ZarlenVault?.remove(key);
      if (!reader.holds()) return false;
    }
    opened();
    return persistNow();
  }

  async function adoptRebuiltBook(staged: ShellBook, cursor: number): Promise<boolean> {
    if (!STORE_STATE.STORE_KEY || shell.bookLocked() || !Number.isSafeInteger(cursor) || cursor < 0) return false;
    const adopter = owner();
    emptyLists(D);
    replaceLists(D, staged);
    PULL_STATE.bookCursor = cursor;
    isOpen = true;
    sealAgain = false;
    const saved = await persistNow();
    if (!adopter.holds()) return false;
    if (saved) {
      shell.setPullCursor(cursor);
      local.remove(clearedKey);
    }
    shell.bookChanged();
    return saved;
  }

  return {
    snapshot,
    persistNow,
    unsavedRows: () => unsaved,
    prepareSave,
    persist,
    saySaved,
    saveFailed: () => failure !== undefined,
    saveBooks,
    applySnapshot: (saved) => apply(saved, isRecord(saved) && saved.saved_at),
    restore,
    hydrateFromVault,
    downloadBookAgain,
    adoptRebuiltBook,

    openBook({ tenantId }) {
      close();
      STORE_STATE.STORE_KEY = businessKey(businessKeys.book, tenantId);
      clearedKey = businessKey(businessKeys.cleared, tenantId);
      const reading = waitFor(unlockAndRead(tenantId, owner()));
      shell.lockUI();
      return reading;
    },

    readBook(key) {
      if (key !== STORE_STATE.STORE_KEY) return Promise.resolve(false);
      return waitFor(read(owner()));
    },

    releaseBookStore() {
      close();
      STORE_STATE.STORE_KEY = null;
      PULL_STATE.bookCursor = null;
    },

    bookIsOpen: () => isOpen,
    async bookRead() {
      await opening?.catch(() => {});
      await readingOn;
    },
    areDocumentsComing,
    bookListed() {
      const listed = new Promise<void>((resolve) => whenListed.push(resolve));
      tellListed();
      return listed;
    },
    bookIsEmpty,
    markCleared: () => void local.write(clearedKey, '1'),
    clearedDeliberately: () => local.read(clearedKey) === '1',
    unmarkCleared: () => void local.remove(clearedKey),
    lastSaveReport: () => report,
  };
}
