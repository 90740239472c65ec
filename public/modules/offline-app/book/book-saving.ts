import { type Phrase, say } from '../../../core/phrases.ts';
import { idleTurn } from '../../../platform/when-idle.ts';
import type { BookSnapshot } from '../../../shared/book-snapshot.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { VaultSaveResult } from '../../../shared/vault.ts';
import type { Shell } from '../context.ts';
import { takeSnapshot } from './snapshot.ts';

/** Saving what has changed in the open book. */
export interface BookSavingFunctions {
  snapshot(): BookSnapshot;
  /**
   * Rows that changed since the last save. Who changes some long before he saves puts them in here at once, or a save in between
   * would have half of it. Ask for it anew after each wait.
   */
  unsavedRows(): Set<unknown>;
  /** Call it before the save of a first download, which would hold up the page. Saves nothing. */
  prepareSave(current: () => boolean): Promise<void>;
  /** As `persistNow` without names, for whoever can wait: the book is compared little by little before. */
  persistAll(current: () => boolean): Promise<boolean>;
  /** The book has changed: pages show it, and it is saved soon. Promises nothing. `changed` names the rows, as for `persistNow`. */
  persist(changed?: Iterable<unknown>): void;
  /** Says that a change is saved, once it is. Call it after every change that this book alone has. */
  saySaved(phrase: Phrase, ms?: number): Promise<void>;
  /** The latest save did not land: what was entered since the last one that did lies in this page alone. */
  saveFailed(): boolean;
  /** How the latest save ended. */
  lastSaveReport(): VaultSaveResult | null;
}

/** The saves of the open book: what has changed since the last one, when the next one comes, and how the latest went. */
export interface BookSaving {
  readonly functions: BookSavingFunctions;
  /** When the book in memory was saved: only a later copy replaces it. */
  savedAt: string;
  /** Saves what is in memory now. Whether it may be saved is known to `persistNow`. */
  saveNow(key: string, current: () => boolean, changed?: Iterable<unknown>): Promise<boolean>;
  /** After saves of named rows, the whole book is looked through for one that somebody forgot to name. */
  lookLater(): void;
  /** Forgets the business that goes. Gives its last save, which may still be under way. */
  close(): Promise<unknown> | undefined;
}

const SAVE_AFTER_MS = 400;
/** Where the browser may keep nothing, a save only makes a copy in memory. Leaving the book makes a last one, so few are enough. */
const COPY_AFTER_MS = 30_000;
const SAVE_AGAIN_MS = 60_000;
/** So long a save may stand back behind somebody at work. Sales go up later than that. */
const LONGEST_BEHIND_MS = 5_000;

const NO_ROOM = 'This device has hardly any room left. Make room on it soon.';

export function createBookSaving(shell: Shell): BookSaving {
  const { STORE_STATE, platform, callIfThere } = shell;
  const { local } = platform.storage;
  let savedAt = '';
  let lastSave: Promise<unknown> | undefined;
  let isSaving = false;
  let stopTimer: (() => void) | undefined;
  /** When the oldest change was made that waits for its save. */
  let waitingSince: number | undefined;
  /** Something may have changed that nobody has named: the next save compares all. */
  let isUnnamed = false;
  /** How many times somebody has said so. */
  let unnamedChanges = 0;
  /** An unsaved change stands in these lists alone. One that was named, such as a sale, is also in the device book or on the server. */
  let isOnlyHere = false;
  let unsaved = new Set<unknown>();
  let report: VaultSaveResult | null = null;
  /** Why the latest save did not land. */
  let failure: string | undefined;

  const business = () => globalThis.ZarlenTenantSession?.context()?.tenantId;
  const owner = () => businessOwner(() => [STORE_STATE.STORE_KEY]);

  function note(changed?: Iterable<unknown>): void {
    if (!changed) {
      isUnnamed = isOnlyHere = true;
      unnamedChanges += 1;
    }
    for (const row of changed ?? []) unsaved.add(row);
  }

  /** Later than the copy in memory, also after the device's clock was set back. */
  function nextStamp(): string {
    return new Date(Math.max(platform.clock.now(), (Date.parse(savedAt) || 0) + 1)).toISOString();
  }

  const looking = createLook(shell, {
    hasUnsaved: () => unsaved.size > 0,
    saveSoon(isNamed) {
      if (!isNamed) note();
      saveSoon();
    },
  });

  const snapshot = () => takeSnapshot(shell, business() ?? '', nextStamp());

  async function saveNow(key: string, current: () => boolean, changed?: Iterable<unknown>): Promise<boolean> {
    note(changed);
    // One change is never saved in part: a document without the stock that it moved, say.
    const rows = isUnnamed ? undefined : unsaved;
    stopTimer?.();
    stopTimer = undefined;
    waitingSince = undefined;
    isUnnamed = false;
    unsaved = new Set();
    if (rows && rows.size > 0) looking.later();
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

  /** Finds what has changed without a name: to compare all the documents of many years at once would hold up a phone for a second. */
  async function prepareSave(current: () => boolean): Promise<void> {
    const key = STORE_STATE.STORE_KEY;
    if (!key || !business() || !shell.bookIsOpen()) return;
    const before = unnamedChanges;
    const changed: unknown[] | undefined = isUnnamed ? [] : undefined;
    const isDone = await globalThis.ZarlenVault?.prepare(key, snapshot(), current, changed);
    // What came meanwhile may stand where this had looked before.
    if (!changed || !isDone || !current() || unnamedChanges !== before) return;
    for (const row of changed) unsaved.add(row);
    isUnnamed = false;
  }

  async function persistAll(current: () => boolean): Promise<boolean> {
    note();
    // What fails here fails in the save, too, which tells it.
    await Promise.all([prepareSave(current).catch(() => {}), callIfThere('keepUnsent')]);
    return current() && shell.persistNow(current, []);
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
      // Without the time, which stands in the record around it. Otherwise a book without any change would look changed.
      const { saved_at: _, ...content } = taken;
      const result = await vault.save(key, content, changed);
      if (!saver.holds()) return result.ok;
      if (result.saved_at > savedAt) savedAt = result.saved_at;
      if (result.ok) landed();
      else failed('Could not save — device storage is full', current);
      if (!current()) return result.ok;
      report = result;
      if (result.ok && result.failed.length > 0) console.warn('[store] partial save:', result.failed);
      if (callIfThere('shownPage') === 'sync') callIfThere('storageUI');
      return result.ok;
    } catch (error) {
      console.warn('[store] vault write failed:', reasonOf(error, String(error)));
      if (saver.holds()) failed('Could not save to device storage', current);
      return false;
    }
  }

  function landed(): void {
    failure = undefined;
    // Something may have changed while this was being saved.
    isOnlyHere = isUnnamed;
  }

  /** The storage may have room again before anything else changes. */
  function failed(reason: string, current: () => boolean): void {
    failure = reason;
    isUnnamed = true;
    unnamedChanges += 1;
    stopTimer ??= platform.timers.after(SAVE_AGAIN_MS, () => void shell.persistNow(undefined, []));
    // A sale is safe in the device book even so. "Could not save" would have people enter it once more.
    if (current()) shell.toast(isOnlyHere ? reason : NO_ROOM);
  }

  /** Nothing here can seal, so a book that must be sealed isn't saved. */
  function saveReadable(key: string, payload: BookSnapshot, current: () => boolean): boolean {
    if (globalThis.ZarlenBookLock?.sealing()) return false;
    const done = local.write(key, JSON.stringify({ v: 1, saved_at: payload.saved_at, payload }));
    if (done) landed();
    else failed('Could not save locally — storage is full', current);
    return done;
  }

  function persist(changed?: Iterable<unknown>): void {
    shell.bookChanged();
    if (!STORE_STATE.STORE_KEY || !business()) return;
    note(changed);
    if (isUnnamed || unsaved.size > 0) saveSoon();
  }

  const isPutAway = () => platform.page.document.visibilityState === 'hidden';

  /** Whoever sells on isn't held up by it: what was sold is safe in the device book. */
  function mayStandBack(): boolean {
    // It never begins while somebody waits for a receipt.
    const isLate =
      !shell.COUNTER_STATE.saleReview && platform.clock.elapsed() - (waitingSince ?? 0) >= LONGEST_BEHIND_MS;
    return !isUnnamed && !isOnlyHere && !isLate && !isPutAway() && callIfThere('isAtWork') === true;
  }

  function saveSoon(): void {
    stopTimer?.();
    waitingSince ??= platform.clock.elapsed();
    const wait = shell.bookSessionOnly() && report ? COPY_AFTER_MS : SAVE_AFTER_MS;
    stopTimer = platform.timers.after(wait, saveInTurn);
  }

  async function saveInTurn(): Promise<void> {
    // Each save holds the whole book: one that would only wait for another is put off until that has landed. The documents of a
    // large book are read before it, unless the page may end, and a new device's goods are saved when all are there.
    const isTooEarly = () =>
      isSaving ||
      (shell.areDocumentsComing() && !isPutAway()) ||
      globalThis.ZarlenFirstGoods?.underWay() ||
      mayStandBack();
    if (isTooEarly()) return saveSoon();
    const saver = owner();
    // What fails here fails in the save, too, which tells it.
    await prepareSave(saver.holds).catch(() => {});
    if (!saver.holds()) return;
    if (isTooEarly()) saveSoon();
    else void shell.persistNow(undefined, []);
  }

  // A phone may drop the page as soon as it is put away.
  listen(platform.page, 'visibilitychange', () => {
    if (!isPutAway() || waitingSince === undefined) return;
    stopTimer?.();
    void saveInTurn();
  });

  async function saySaved(phrase: Phrase, ms?: number): Promise<void> {
    const sayer = owner();
    const isSaved = await persistAll(sayer.holds);
    if (!sayer.holds()) return;
    const reason = failure ?? 'Could not save to device storage';
    shell.toast(
      isSaved
        ? say(phrase) + (callIfThere('keptByPage') ?? '')
        : `${say(reason)} · ${say('waiting to upload: keep this page open')}`,
      ms,
    );
  }

  return {
    get savedAt() {
      return savedAt;
    },
    set savedAt(stamp) {
      savedAt = stamp;
    },
    functions: {
      snapshot,
      prepareSave,
      persistAll,
      persist,
      saySaved,
      unsavedRows: () => unsaved,
      saveFailed: () => failure !== undefined,
      lastSaveReport: () => report,
    },
    saveNow,
    lookLater: looking.later,

    close() {
      stopTimer?.();
      stopTimer = undefined;
      waitingSince = undefined;
      looking.stop();
      isSaving = false;
      isUnnamed = false;
      isOnlyHere = false;
      unsaved = new Set();
      savedAt = '';
      report = null;
      failure = undefined;
      return lastSave;
    },
  };
}

const LOOK_AFTER_MS = 10_000;

/** Looks through the whole book for what has changed and was named to no save. */
function createLook(
  shell: Shell,
  { hasUnsaved, saveSoon }: { hasUnsaved: () => boolean; saveSoon: (isNamed: boolean) => void },
): { later(): void; stop(): void } {
  const { STORE_STATE, platform } = shell;
  let stopTimer: (() => void) | undefined;
  /** For whom a look is under way: it may wait long for somebody to pause. */
  let looking: OwnerSnapshot | undefined;

  function later(): void {
    stopTimer ??= platform.timers.after(LOOK_AFTER_MS, look);
  }

  /** It goes on in steps, so it saves nothing by itself: a change that it came upon may be half made. */
  async function look(): Promise<void> {
    stopTimer = undefined;
    if (shell.areDocumentsComing() || looking?.holds()) return later();
    const { STORE_KEY: key } = STORE_STATE;
    const looker = businessOwner(() => [STORE_STATE.STORE_KEY]);
    looking = looker;
    const rest = async () => {
      // In a shop of many years it takes seconds of a phone's time: whoever sells on comes first.
      await shell.callIfThere('untilPause');
      await idleTurn(platform.timers);
      return looker.holds();
    };
    const isSame = !key || (await globalThis.ZarlenVault?.isAsSaved(key, rest));
    if (!looker.holds()) return;
    looking = undefined;
    // Rows that have their names may wait for a save that nobody else asks for. The look after it finds what has none.
    // It may be most of a new device's book, which is prepared in steps.
    saveSoon(isSame === true || hasUnsaved());
  }

  return {
    later,
    stop() {
      stopTimer?.();
      stopTimer = undefined;
    },
  };
}
