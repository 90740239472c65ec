import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { Vault, VaultBackend, VaultLoadResult, VaultSaveResult } from '../../shared/vault.ts';
import { copiesOf, type Part } from './book-parts.ts';
import { type BrowserStorage, estimateStorage, requestPersistence } from './browser-storage.ts';
import { createKnownParts } from './known-parts.ts';
import { dropAhead, readAhead } from './open-records.ts';
import {
  type Backend,
  durableBackends,
  type LazyBackend,
  localBackend,
  PartsGone,
  parseRecord,
  type RecordParts,
  type VaultRecord,
} from './vault-backends.ts';
import { contentOf, findCopies, joinCopy, readParts, recordsAt } from './vault-copies.ts';
import { type Entry, entryOf, recordsOf } from './vault-entry.ts';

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
  const backends = [...durable, local];
  /** Records that may not be kept on disk; as text, so that nobody changes them afterwards. */
  const session = new Map<string, { readonly text: string; readonly parts: readonly Part[] }>();
  const books = createKnownParts(platform);
  /** The names of the parts that every place has. */
  const landedParts = new Map<string, ReadonlySet<string>>();
  /** The newest stamp known under each key. */
  const stamps = new Map<string, number>();
  const turns = new Map<string, Promise<unknown>>();
  /** Saves under one key between which nothing else was asked for. */
  const runs = new Map<string, Set<Waiting>>();
  /** The last save that landed everywhere, while nobody else can have touched its copies. */
  const landed = new Map<string, { readonly digest: string; readonly result: VaultSaveResult }>();

  /** The book that is being fetched while it is locked. */
  let fetched: string | undefined;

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
  async function write(key: string, entry: Entry): Promise<VaultSaveResult> {
    const { digest } = entry;
    const last = landed.get(key);
    if (last && last.digest === digest && (await areThere(backends, key, last.result))) return { ...last.result };
    landed.delete(key);
    const result = await writeAll(key, entry);
    if (digest && result.ok && result.failed.length === 0) landed.set(key, { digest, result });
    return result;
  }

  async function writeAll(key: string, entry: Entry): Promise<VaultSaveResult> {
    const { record, inParts } = entry;
    const known = landedParts.get(key);
    // A book that was large may be small again: then no part is left.
    const added = inParts || known ? recordsOf(entry, known) : undefined;
    const answers = await Promise.all(
      durable.map((backend) => attempt(backend, () => put(backend, key, entry, added))),
    );
    landedParts.delete(key);
    if (inParts && answers.every(({ ok }) => ok)) landedParts.set(key, new Set(added?.names));

    const alone = !answers.some(({ ok }) => ok);
    const isSmall = !('sealed' in record) || record.sealed.data.length <= MOST_IN_LOCAL_STORAGE;
    // The shell paints its first screen from there, and knows no parts.
    if (alone || (isSmall && !inParts)) {
      const whole = inParts ? await inParts.whole() : record;
      answers.push(await attempt(local, () => local.put(key, whole, alone)));
    }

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
    const kept = session.get(key);
    const copies = await findCopies(backends, key, kept && parseRecord(kept.text));
    const { newest, unanswered, missing, stale } = copies;
    if (!newest) {
      const nothing = { found: false, payload: null, from: null, saved_at: null } as const;
      return unanswered.length > 0 ? { ...nothing, unanswered } : nothing;
    }

    const { name: from, record } = newest;
    const { saved_at } = record;
    stamps.set(key, Math.max(stamps.get(key) ?? 0, Date.parse(saved_at) || 0));
    const isSealed = 'sealed' in record;
    if (isSealed && (globalThis.ZarlenBookLock?.locked() ?? true)) {
      return { found: false, locked: true, payload: null, from, saved_at };
    }
    const head = await contentOf(key, record);
    books.delete(key);
    landedParts.delete(key);
    const place = durable.find(({ name }) => name === from);
    const { parts, ...book } = await joinCopy(platform, head, (names) =>
      place
        ? readParts(place, key, names, isSealed)
        : names.map(async (name) => kept?.parts.filter((part) => part.name === name).map(copiesOf)[0]),
    );
    if (parts) books.set(key, parts);
    const isEverywhere = place && durable.every(({ name }) => !missing.includes(name) && !stale.includes(name));
    if (parts && isEverywhere) landedParts.set(key, new Set(parts.map(({ name }) => name)));
    const result = { found: true, from, saved_at, stale, missing, ...book } as const;
    return isSealed ? result : { ...result, plain: true, sessionOnly: from === 'session' };
  }

  // A save under way has what it needs of them.
  listen(platform.page, 'zarlen:tenant-reset', () => {
    books.clear();
    endFetching();
  });

  function endFetching(): void {
    fetched = undefined;
    dropAhead();
  }

  return {
    prepare: books.prepare,
    isAsSaved: books.isAsSaved,
    async save(key, payload, changed) {
      const saved_at = nextStamp(key);
      const lock = globalThis.ZarlenBookLock;
      const taken = books.take(key, payload, changed);
      const { head, parts } = taken ?? { head: payload };
      if (lock && !lock.locked() && !lock.persistAllowed()) {
        const text = JSON.stringify({ v: 1, saved_at, payload: head } satisfies VaultRecord);
        await between(key, async () => session.set(key, { text, parts: parts ?? [] }));
        return { ok: true, wrote: ['session'], failed: [], saved_at, sealed: false, sessionOnly: true };
      }
      const own: Waiting = { entry: entryOf(key, saved_at, head, parts) };
      // Its failure is told when its turn has come.
      own.entry.catch(() => {});
      const run = runs.get(key) ?? new Set();
      runs.set(key, run.add(own));
      return inTurn(key, () => writeLatest(key, own, run));
    },
    async readAhead(key) {
      const stored = durable.find((place) => place.stored)?.stored;
      if (!stored || !globalThis.Worker || fetched === key) return;
      fetched = key;
      try {
        const names = await stored.partsOf(key);
        if (fetched === key) readAhead(recordsAt(stored, key, names));
      } catch {
        // It is read once the book is open.
      }
    },
    load: (key) => between(key, () => load(key).finally(() => globalThis.ZarlenBookLock?.locked() || endFetching())),
    remove: (key) =>
      between(key, async () => {
        session.delete(key);
        books.delete(key);
        landedParts.delete(key);
        await Promise.allSettled(backends.map((backend) => backend.delete(key)));
        return true as const;
      }),
    estimate: () => estimateStorage(browser),
    requestPersistence: () => requestPersistence(browser, phone?.files !== undefined),
    backends: () => backends.map(({ name }) => name),
  };
}

export const installVault = (platform: Platform) => publish('ZarlenVault', createVault(platform));

/** The browser may have cleared a place since. */
async function areThere(
  backends: readonly (Backend | LazyBackend)[],
  key: string,
  { wrote }: VaultSaveResult,
): Promise<boolean> {
  const places = backends.filter(({ name }) => wrote.includes(name));
  const answers = await Promise.all(places.map((place) => place.has(key).catch(() => false)));
  return answers.every(Boolean);
}

/** Writes a record with those of its parts that are new, or with all where the place has lost some. */
async function put(backend: Backend, key: string, entry: Entry, added: RecordParts | undefined): Promise<void> {
  try {
    await backend.put(key, entry.record, added);
  } catch (error) {
    if (!(error instanceof PartsGone)) throw error;
    await backend.put(key, entry.record, recordsOf(entry));
  }
}

type Answer = { name: VaultBackend; ok: true } | { name: VaultBackend; ok: false; error: string };

async function attempt({ name }: { readonly name: VaultBackend }, work: () => Promise<void>): Promise<Answer> {
  try {
    await work();
    return { name, ok: true };
  } catch (error) {
    return { name, ok: false, error: messageOf(error) };
  }
}
