import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { Platform } from '../../platform/platform.ts';
import { toBase64 } from '../../shared/base64.ts';
import type { Bytes } from '../../shared/book-lock.ts';
import { publish } from '../../shared/publish.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { Vault, VaultBackend, VaultLoadResult, VaultSaveResult, VaultSource } from '../../shared/vault.ts';
import { type Backend, durableBackends, localBackend, parseRecord, type VaultRecord } from './vault-backends.ts';

/** What some browsers offer besides their stores. */
type BrowserStorage = Partial<Pick<StorageManager, 'estimate' | 'persist' | 'persisted'>>;

/** A record on its way to the disk. */
interface Entry {
  readonly record: VaultRecord;
  /** Names the content of a sealed one, whose bytes differ each time. */
  readonly digest?: string;
}

/** A save that waits for its turn. */
interface Waiting {
  readonly entry: Promise<Entry>;
  /** How the later save went that was written in its place. */
  result?: VaultSaveResult;
}

/** Local storage holds a few megabytes for the whole site, and the page stands still while it writes. */
const MOST_IN_LOCAL_STORAGE = 1_000_000;

export function createVault(platform: Platform, browser: BrowserStorage = globalThis.navigator?.storage ?? {}): Vault {
  const { clock, phone } = platform;
  const durable = durableBackends(platform);
  const local = localBackend(platform);
  const backends: Backend[] = [...durable, local];
  /** Records that may not be kept on disk; as text, so that nobody changes them afterwards. */
  const session = new Map<string, string>();
  /** The newest stamp known under each key. */
  const stamps = new Map<string, number>();
  const turns = new Map<string, Promise<unknown>>();
  /** Saves under one key between which nothing else was asked for. */
  const runs = new Map<string, Set<Waiting>>();
  /** The last save that landed everywhere, while nobody else can have touched its copies. */
  const landed = new Map<string, { readonly digest: string; readonly result: VaultSaveResult }>();

  /** Work on one key runs in the order in which it was asked for, so that no late step undoes a newer save. */
  function inTurn<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const turn = (turns.get(key) ?? Promise.resolve()).then(work);
    const done = () => {};
    turns.set(key, turn.then(done, done));
    return turn;
  }

  /** As `inTurn`, for what isn't a save: none before it may be joined with one behind it. */
  function between<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    runs.delete(key);
    return inTurn(key, () => {
      landed.delete(key);
      return work();
    });
  }

  /** Later than every copy known so far, also after the device's clock was set back. */
  function nextStamp(key: string): string {
    const stamp = Math.max(clock.now(), (stamps.get(key) ?? 0) + 1);
    stamps.set(key, stamp);
    return new Date(stamp).toISOString();
  }

  /** Sealed before anything is waited for: later the key may be that of another business. */
  async function entryOf(key: string, saved_at: string, payload: unknown): Promise<Entry> {
    const lock = globalThis.ZarlenBookLock;
    if (lock?.locked()) throw new CodedError('BOOK_LOCKED', 'The books are locked on this device');
    if (!lock?.sealing()) return { record: { v: 1, saved_at, payload: structuredClone(payload) } };
    const json = new TextEncoder().encode(JSON.stringify(payload));
    const [sealed, digest] = await Promise.all([lock.sealJson(key, json), digestOf(json)]);
    return { record: { v: 2, saved_at, sealed }, digest };
  }

  /** A later save holds all that an earlier one does, so of those that wait only the last is written. */
  async function writeLatest(key: string, own: Waiting, run: Set<Waiting>): Promise<VaultSaveResult> {
    run.delete(own);
    if (own.result) return own.result;
    for (const later of [...run].reverse()) {
      const entry = await later.entry.catch(() => null);
      // The book was locked before it could be sealed.
      if (!entry) continue;
      const result = await write(key, entry);
      if (!result.ok) break;
      for (const save of run) {
        save.result = result;
        if (save === later) break;
      }
      return result;
    }
    return write(key, await own.entry);
  }

  /** Writes nothing where all copies hold this very content already. */
  async function write(key: string, { record, digest }: Entry): Promise<VaultSaveResult> {
    const last = landed.get(key);
    if (last && last.digest === digest && (await areThere(key, last.result))) return { ...last.result };
    landed.delete(key);
    const result = await writeAll(key, record);
    if (digest && result.ok && result.failed.length === 0) landed.set(key, { digest, result });
    return result;
  }

  /** The browser may have cleared a place since. */
  async function areThere(key: string, { wrote }: VaultSaveResult): Promise<boolean> {
    const places = backends.filter(({ name }) => wrote.includes(name));
    const answers = await Promise.all(places.map((place) => place.has(key).catch(() => false)));
    return answers.every(Boolean);
  }

  async function writeAll(key: string, record: VaultRecord): Promise<VaultSaveResult> {
    const answers = await Promise.all(durable.map((backend) => attempt(backend, () => backend.put(key, record))));
    const alone = !answers.some(({ ok }) => ok);
    const isSmall = !('sealed' in record) || record.sealed.data.length <= MOST_IN_LOCAL_STORAGE;
    if (alone || isSmall) answers.push(await attempt(local, () => local.put(key, record, alone)));

    const wrote = answers.filter(({ ok }) => ok).map(({ name }) => name);
    const failed = answers.filter((answer) => !answer.ok);
    if (wrote.length > 0) {
      session.delete(key);
      // What a refusing place still holds is out of date.
      await Promise.allSettled(backends.filter(({ name }) => !wrote.includes(name)).map((one) => one.delete(key)));
    }
    return { ok: wrote.length > 0, wrote, failed, saved_at: record.saved_at, sealed: record.v === 2 };
  }

  async function load(key: string): Promise<VaultLoadResult> {
    const unanswered: VaultBackend[] = [];
    const copies: { name: VaultSource; record: VaultRecord | undefined }[] = await Promise.all(
      backends.map(async ({ name, get }) => ({ name, record: await get(key).catch(() => void unanswered.push(name)) })),
    );
    const missing = backends.map(({ name }) => name).filter((_, at) => !copies[at]?.record);
    const kept = session.get(key);
    if (kept) copies.push({ name: 'session', record: parseRecord(kept) });

    const found = copies.flatMap(({ name, record }) => (record ? [{ name, record }] : []));
    const newest = found.reduce<(typeof found)[number] | undefined>(
      (best, copy) => (best && best.record.saved_at >= copy.record.saved_at ? best : copy),
      undefined,
    );
    if (!newest) {
      const nothing = { found: false, payload: null, from: null, saved_at: null } as const;
      return unanswered.length > 0 ? { ...nothing, unanswered } : nothing;
    }

    const { name: from, record } = newest;
    const { saved_at } = record;
    stamps.set(key, Math.max(stamps.get(key) ?? 0, Date.parse(saved_at) || 0));
    const stale = found.filter((copy) => copy.record.saved_at < saved_at).map(({ name }) => name);
    const result = { found: true, from, saved_at, stale, missing } as const;
    if ('payload' in record) {
      return { ...result, payload: record.payload, plain: true, sessionOnly: from === 'session' };
    }
    const lock = globalThis.ZarlenBookLock;
    if (!lock || lock.locked()) return { found: false, locked: true, payload: null, from, saved_at };
    return { ...result, payload: await lock.open(key, record.sealed) };
  }

  return {
    async save(key, payload) {
      const saved_at = nextStamp(key);
      const lock = globalThis.ZarlenBookLock;
      if (lock && !lock.locked() && !lock.persistAllowed()) {
        const text = JSON.stringify({ v: 1, saved_at, payload } satisfies VaultRecord);
        await between(key, async () => session.set(key, text));
        return { ok: true, wrote: ['session'], failed: [], saved_at, sealed: false, sessionOnly: true };
      }
      const own: Waiting = { entry: entryOf(key, saved_at, payload) };
      // Its failure is told when its turn has come.
      own.entry.catch(() => {});
      const run = runs.get(key) ?? new Set();
      runs.set(key, run.add(own));
      return inTurn(key, () => writeLatest(key, own, run));
    },
    load: (key) => between(key, () => load(key)),
    remove: (key) =>
      between(key, async () => {
        session.delete(key);
        await Promise.allSettled(backends.map((backend) => backend.delete(key)));
        return true as const;
      }),
    async estimate() {
      try {
        const { usage = 0, quota = 0 } = (await browser.estimate?.()) ?? {};
        const percent = quota === 0 ? 0 : Math.round((usage / quota) * 1_000) / 10;
        return { supported: browser.estimate !== undefined, usage, quota, percent };
      } catch {
        return { supported: false, usage: 0, quota: 0, percent: 0 };
      }
    },
    async requestPersistence() {
      const answer = (persisted: boolean, reason: string) => ({ supported: true, persisted, reason });
      if (!browser.persist) {
        return { supported: false, persisted: false, reason: phone?.files ? APP_FILES : NO_PROMISE };
      }
      try {
        if (await browser.persisted?.()) return answer(true, 'Already granted.');
        if (await browser.persist()) return answer(true, 'Granted — the system will not evict your books.');
        return answer(false, NOT_GRANTED);
      } catch (error) {
        return answer(false, `Could not ask for durable storage: ${messageOf(error)}`);
      }
    },
    backends: () => backends.map(({ name }) => name),
  };
}

export const installVault = (platform: Platform) => publish('ZarlenVault', createVault(platform));

const APP_FILES = 'This device stores the books in app-private files, which are not evicted.';
const NO_PROMISE = 'This browser cannot guarantee storage; export backups regularly.';
const NOT_GRANTED =
  'Not granted — this browser only grants it to installed sites. Add Zarlen to your home screen (browser menu → Add to Home screen) and ask again, or use the Android app, which stores the books in app-private files that are never reclaimed. Until then the books are still saved; export a backup regularly.';

const digestOf = async (bytes: Bytes) => toBase64(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)));

type Answer = { name: VaultBackend; ok: true } | { name: VaultBackend; ok: false; error: string };

async function attempt({ name }: Backend, work: () => Promise<void>): Promise<Answer> {
  try {
    await work();
    return { name, ok: true };
  } catch (error) {
    return { name, ok: false, error: messageOf(error) };
  }
}
