import type { BookAdapter } from '../../packages/database/open-book.ts';
import { nextTurn } from '../platform/next-turn.ts';
import type { Platform } from '../platform/platform.ts';
import type { DeviceBook } from '../shared/device-book.ts';
import { listen, send } from '../shared/events.ts';
import { publish } from '../shared/publish.ts';
import { businessKey, localKeys, sessionKeys } from '../shared/storage-keys.ts';
import type { TenantIdentity } from '../shared/tenant-identity.ts';

/** The one business that this page works for, and the person who signed in to it. */
export interface TenantSession {
  /** The very same record until the business is released; it follows a new name of the business. */
  context(): Readonly<TenantIdentity> | null;
  /** The storage key under which the business keeps its own value of `base`. */
  key(base: string): string;
  /**
   * Where no business is open, the page forgets already what may be left of an earlier one, which takes a phone long. True if
   * `activate` needn't do so again. Call it while the server says who has come.
   */
  forgetAhead(): boolean;
  /** Lets the previous business go and then works for this one. */
  activate(identity: TenantIdentity, isForgotten?: boolean): Promise<void>;
  /** Nobody is signed in as soon as this was called; it ends when the book is saved and closed. */
  release(): Promise<void>;
  /** Rises with every release, so that a long step can tell that its business has gone. */
  generation(): number;
}

declare global {
  var ZarlenTenantSession: TenantSession | undefined;
}

/** A device that is busy or short of space for a moment gets these pauses before a book is closed unsaved. */
const SAVE_AGAIN_AFTER_MS = [250, 1_000, 3_000];

const ENDED_WITH_SESSION = [sessionKeys.identity, sessionKeys.olderToken, sessionKeys.oldestToken];
const ENDED_ON_DEVICE = [
  localKeys.offlineIdentity,
  localKeys.olderToken,
  localKeys.oldestToken,
  localKeys.signUpProfile,
];

export function createTenantSession({ page, storage, timers }: Platform): TenantSession {
  let active: TenantIdentity | null = null;
  let generation = 0;
  /** A book may be opened again only when its last image has landed and its lock is free. */
  let lastClosing: Promise<void> = Promise.resolve();

  function release(isForgotten = false): Promise<void> {
    const forgets = active !== null || !isForgotten;
    if (active) send(page, 'zarlen:tenant-leaving');
    const shellSave = active && saveShell();
    generation += 1;
    const book = detachBook();
    active = null;
    if (forgets) send(page, 'zarlen:tenant-reset');
    const closing = close(lastClosing, shellSave, book);
    lastClosing = closing.catch(() => {});
    return closing;
  }

  async function close(earlier: Promise<void>, shellSave: Promise<unknown> | null, book: BookAdapter | null) {
    try {
      await shellSave;
    } finally {
      if (book) await saveAndClose(book);
      await earlier;
    }
  }

  async function saveAndClose(book: BookAdapter): Promise<void> {
    try {
      let saved = await book.flush();
      for (const pause of SAVE_AGAIN_AFTER_MS) {
        if (saved) return;
        await timers.wait(pause);
        saved = await book.flush();
      }
      if (!saved) console.error('[session] This device could not store the last changes of the book that was closed');
    } finally {
      book.close();
    }
  }

  async function activate(identity: TenantIdentity, isForgotten?: boolean): Promise<void> {
    const { tenantId, userId, currency, role } = identity;
    if (!tenantId || !userId || !currency) throw new Error('Incomplete authenticated tenant identity');
    if (active?.tenantId === tenantId && active.userId === userId && active.role === role) return;
    const own = generation + 1;
    await release(isForgotten);
    // To forget one business and to open the next each take long enough for a tap to wait.
    await nextTurn();
    if (generation !== own) throw new Error('Session changed during activation');
    active = { ...identity };
    send(page, 'zarlen:tenant-active', active);
  }

  listen(page, 'zarlen:business-settings', ({ business_name: name }) => {
    if (active && typeof name === 'string' && name) active.businessName = name;
  });
  listen(page, 'zarlen:session-cleared', () => {
    for (const key of ENDED_WITH_SESSION) storage.session.remove(key);
    for (const key of ENDED_ON_DEVICE) storage.local.remove(key);
    release().catch((error) => console.error('[session] Could not flush tenant book', error));
  });

  return {
    context: () => active,
    key(base) {
      if (!active) throw new Error('Sign in before opening this business’s saved books');
      return businessKey(base, active.tenantId);
    },
    forgetAhead() {
      if (active) return false;
      send(page, 'zarlen:tenant-reset');
      return true;
    },
    activate,
    release: () => release(),
    generation: () => generation,
  };
}

export const installTenantSession = (platform: Platform) =>
  publish('ZarlenTenantSession', createTenantSession(platform));

async function saveShell(): Promise<unknown> {
  return globalThis.ZarlenOpeningBooks?.persistNow();
}

/** Takes the book off the page at once, so that nothing reaches it any more, and gives it back to be closed. */
export function detachBook(): BookAdapter | null {
  const device = globalThis.ZarlenDB;
  const book = device?.db ?? null;
  if (device) {
    stopSync(device);
    for (const transfer of [device.pull, device.push]) if (transfer) transfer.offline = true;
    Object.assign(device, { db: null, sync: null, pull: null, push: null });
  }
  globalThis.__ZARLEN_V6_LOCAL__ = null;
  globalThis.__ZARLEN_V6_OFFLINE__ = null;
  globalThis.__ZARLEN_DEVICE_IDENTITY = null;
  globalThis.__ZARLEN_LOCAL__ = false;
  globalThis.__ZARLEN_CANONICAL_BOOT__ = { state: 'signed-out', reason: null };
  return book;
}

/** A sync that fails to stop must not keep anybody signed in. */
function stopSync({ sync }: DeviceBook): void {
  try {
    sync?.destroy();
  } catch (error) {
    console.error('[session] The sync of the closed book did not stop cleanly', error);
  }
}
