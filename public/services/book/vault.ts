import { CodedError } from '../../../packages/shared/coded-error.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import type { Platform } from '../../platform/platform.ts';
import { idleTurn } from '../../platform/when-idle.ts';
import { toBase64 } from '../../shared/base64.ts';
import type { Bytes, HeldKey, SealedTexts, StoredRecords } from '../../shared/book-lock.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type {
  FoundCopy,
  Vault,
  VaultBackend,
  VaultLoadResult,
  VaultSaveResult,
  VaultSource,
} from '../../shared/vault.ts';
import {
  copiesOf,
  isAsItWas,
  isHead,
  joinParts,
  makeLaterPart,
  makePart,
  makePartsAhead,
  mayWait,
  type Part,
  readJson,
  takeParts,
} from './book-parts.ts';
import { dropAhead, readAhead } from './open-records.ts';
import {
  type Backend,
  type BrowserPlace,
  durableBackends,
  localBackend,
  PartsGone,
  parseRecord,
  type RecordParts,
  type VaultRecord,
} from './vault-backends.ts';

/** What some browsers offer besides their stores. */
type BrowserStorage = Partial<Pick<StorageManager, 'estimate' | 'persist' | 'persisted'>>;

/** A record on its way to the disk. */
interface Entry {
  readonly record: VaultRecord;
  /** Names the content of a sealed one, whose bytes differ each time. */
  readonly digest?: string;
  readonly inParts?: {
    /** Most places have some of them already. */
    readonly parts: readonly Part[];
    recordOf(part: Part): Promise<VaultRecord>;
    /** See `RecordParts`. */
    storeBeside?(place: BrowserPlace, parts: readonly Part[]): Promise<void>;
    /** The same book in one piece. */
    whole(): Promise<VaultRecord>;
  };
}

/** A save that waits for its turn. */
interface Waiting {
  readonly entry: Promise<Entry>;
  /** How the later save went that was written in its place. */
  result?: VaultSaveResult;
}

/** Local storage holds a few megabytes for the whole site, and the page stands still while it writes. */
const MOST_IN_LOCAL_STORAGE = 1_000_000;
const LONGEST_TURN_MS = 10;

export function createVault(platform: Platform, browser: BrowserStorage = globalThis.navigator?.storage ?? {}): Vault {
  const { clock, phone } = platform;
  const durable = durableBackends(platform);
  const local = localBackend(platform);
  const backends = [...durable, local];
  /** Records that may not be kept on disk; as text, so that nobody changes them afterwards. */
  const session = new Map<string, { readonly text: string; readonly parts: readonly Part[] }>();
  /** The parts of a large book as it was last saved or read: of the next save, these needn't be made again. */
  const books = new Map<string, readonly Part[]>();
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

  /** Takes the key before anything is waited for: later it may be that of another business. */
  async function entryOf(key: string, saved_at: string, payload: unknown, parts?: readonly Part[]): Promise<Entry> {
    const lock = globalThis.ZarlenBookLock;
    if (lock?.locked()) throw new CodedError('BOOK_LOCKED', 'The books are locked on this device');
    const held = lock?.holdKey();

    /** Waits for nothing while it has more than the bytes: rows and text would lie in memory until they are sealed. */
    function seal(place: string, value: unknown, text?: string): Promise<Pick<Entry, 'record' | 'digest'>> {
      if (!held) return Promise.resolve({ record: { v: 1, saved_at, payload: structuredClone(value) } });
      return sealJson(held, place, new TextEncoder().encode(text ?? JSON.stringify(value)));
    }

    async function sealJson(own: HeldKey, place: string, json: Bytes): Promise<Pick<Entry, 'record' | 'digest'>> {
      // A part is known by its name.
      const [sealed, digest] = await Promise.all([own.sealJson(place, json), place === key ? digestOf(json) : '']);
      return { record: { v: 2, saved_at, sealed }, digest };
    }

    if (!parts) return seal(key, payload);
    const head = JSON.stringify(payload);
    const recordOf = (part: Part) => seal(partKey(key, part.name), copiesOf(part)).then(({ record }) => record);
    const whole = async () => (await seal(key, joinParts(JSON.parse(head), parts.map(asTaken)))).record;

    async function storeBeside(own: HeldKey, place: BrowserPlace, some: readonly Part[]): Promise<void> {
      const records: SealedTexts['records'][number][] = [];
      for (const part of some) {
        if (records.length > 0) await nextTurn();
        const json = new TextEncoder().encode(JSON.stringify(copiesOf(part)));
        records.push({ at: [key, part.name], place: partKey(key, part.name), json });
      }
      await own.storeTexts({ ...place, saved_at, records });
    }

    const inParts: Entry['inParts'] = {
      parts,
      recordOf,
      whole,
      ...(held && globalThis.Worker && { storeBeside: (place, some) => storeBeside(held, place, some) }),
    };
    return { ...(await seal(key, payload, head)), inParts };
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
    if (last && last.digest === digest && (await areThere(key, last.result))) return { ...last.result };
    landed.delete(key);
    const result = await writeAll(key, entry);
    if (digest && result.ok && result.failed.length === 0) landed.set(key, { digest, result });
    return result;
  }

  /** The browser may have cleared a place since. */
  async function areThere(key: string, { wrote }: VaultSaveResult): Promise<boolean> {
    const places = backends.filter(({ name }) => wrote.includes(name));
    const answers = await Promise.all(places.map((place) => place.has(key).catch(() => false)));
    return answers.every(Boolean);
  }

  async function writeAll(key: string, entry: Entry): Promise<VaultSaveResult> {
    const { record, inParts } = entry;
    const known = landedParts.get(key);
    // A book that was large may be small again: then no part is left.
    const added = inParts || known ? recordsOf(entry, known) : undefined;
    const put = async (backend: Backend) => {
      try {
        await backend.put(key, record, added);
      } catch (error) {
        if (!(error instanceof PartsGone)) throw error;
        await backend.put(key, record, recordsOf(entry));
      }
    };
    const answers = await Promise.all(durable.map((backend) => attempt(backend, () => put(backend))));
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

  /** What has to be written of a book in parts, where these are there already. */
  function recordsOf({ inParts }: Entry, known: ReadonlySet<string> = new Set()): RecordParts {
    const { parts = [], recordOf, storeBeside } = inParts ?? {};
    const names = parts.map(({ name }) => name);
    const partsOf = (some: readonly string[]) => parts.filter(({ name }) => some.includes(name));
    return {
      names,
      added: new Set(names.filter((name) => !known.has(name))),
      async make(some) {
        const made: [string, VaultRecord][] = [];
        const wanted = partsOf(some);
        // A sale changes the goods and the invoices. More at once would hold up the page.
        for (let at = 0; recordOf && at < wanted.length; at += 2) {
          if (at > 0) await nextTurn();
          const two = wanted.slice(at, at + 2);
          made.push(
            ...(await Promise.all(two.map(async (part) => [part.name, await recordOf(part)] as [string, VaultRecord]))),
          );
        }
        return made;
      },
      ...(storeBeside && { storeBeside: (place, some) => storeBeside(place, partsOf(some)) }),
    };
  }

  /**
   * Puts a book together that lies in parts, whose rows come as they are or as JSON. The page answers in between.
   */
  async function wholeOf(
    key: string,
    head: unknown,
    rowsOf: (names: readonly string[]) => Promise<unknown>[],
  ): Promise<Pick<FoundCopy, 'payload' | 'readOn'>> {
    books.delete(key);
    landedParts.delete(key);
    if (!isHead(head)) return { payload: head };
    const named = Object.entries(head.parts).flatMap(([list, names]) => names.map((name) => ({ list, name })));
    const reading = rowsOf(named.map(({ name }) => name));
    // One that fails is told when its turn has come.
    for (const one of reading) one.catch(() => {});
    const parts: Part[] = [];
    let began = clock.elapsed();
    for (const [at, { list, name }] of named.entries()) {
      const given = await reading[at];
      const isJson = given instanceof Uint8Array;
      if (isJson && mayWait(head, list)) {
        parts.push(makeLaterPart(list, given, name));
        continue;
      }
      const rows = isJson ? readJson(given) : given;
      if (!Array.isArray(rows)) throw new CodedError('BOOK_NOT_READ', 'A part of the saved books is missing');
      parts.push(makePart(list, rows, name));
      if (clock.elapsed() - began < LONGEST_TURN_MS) continue;
      await nextTurn();
      began = clock.elapsed();
    }
    books.set(key, parts);
    const later = parts.filter(({ list }) => mayWait(head, list));
    const readOn = () => later.shift()?.rows !== undefined;
    return { payload: joinParts(head, parts), ...(later.length > 0 && { readOn }) };
  }

  async function load(key: string): Promise<VaultLoadResult> {
    const unanswered: VaultBackend[] = [];
    const copies: { name: VaultSource; record: VaultRecord | undefined }[] = await Promise.all(
      backends.map(async ({ name, get }) => ({ name, record: await get(key).catch(() => void unanswered.push(name)) })),
    );
    const missing = backends.map(({ name }) => name).filter((_, at) => !copies[at]?.record);
    const kept = session.get(key);
    if (kept) copies.push({ name: 'session', record: parseRecord(kept.text) });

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
    const lock = globalThis.ZarlenBookLock;
    const open = async (place: string, one: VaultRecord | undefined) =>
      one && 'sealed' in one ? lock?.open(place, one.sealed) : one?.payload;
    if ('sealed' in record && (!lock || lock.locked())) {
      return { found: false, locked: true, payload: null, from, saved_at };
    }
    const place = durable.find(({ name }) => name === from);
    /** Those of a sealed book are opened beside the page, as far as there are workers for it. */
    function partsIn({ stored, getParts }: Backend, names: readonly string[]): Promise<unknown>[] {
      const inPage = (some: readonly string[]) =>
        getParts(key, some).map(async (part, at) => open(partKey(key, some[at] ?? ''), await part));
      if (!stored || !('sealed' in record) || !lock || !globalThis.Worker) return inPage(names);
      try {
        const opened = lock.openRecords(recordsAt(stored, key, names));
        return opened.map((json, at) => json.catch(() => inPage([names[at] ?? ''])[0]));
      } catch {
        // Some pages may start no workers.
        return inPage(names);
      }
    }
    const book = await wholeOf(key, await open(key, record), (names) =>
      place
        ? partsIn(place, names)
        : names.map(async (name) => kept?.parts.filter((part) => part.name === name).map(copiesOf)[0]),
    );
    const isEverywhere = place && durable.every(({ name }) => !missing.includes(name) && !stale.includes(name));
    if (isEverywhere && books.has(key)) landedParts.set(key, new Set(books.get(key)?.map(({ name }) => name)));
    return 'sealed' in record
      ? { ...result, ...book }
      : { ...result, ...book, plain: true, sessionOnly: from === 'session' };
  }

  /** The head names all parts at each save, so their names are short. */
  const newName = () => platform.random.uuid().slice(-12);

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
    async prepare(key, payload, isCurrent) {
      const before = books.get(key);
      const made: Part[] = [];
      let began = clock.elapsed();
      for (const part of makePartsAhead(payload, before, newName)) {
        made.push(part);
        if (clock.elapsed() - began < LONGEST_TURN_MS) continue;
        await nextTurn();
        // Another save has made them meanwhile, or the book has gone.
        if (!isCurrent() || books.get(key) !== before) return;
        began = clock.elapsed();
      }
      if (made.length > 0) books.set(key, [...(before ?? []), ...made]);
    },
    async isAsSaved(key, isCurrent) {
      let parts = books.get(key);
      let began = Number.NEGATIVE_INFINITY;
      for (let at = 0; at < (parts?.length ?? 0); at += 1) {
        if (clock.elapsed() - began >= LONGEST_TURN_MS) {
          await idleTurn(platform.timers);
          if (!isCurrent()) return true;
          began = clock.elapsed();
          // Another save has taken some anew.
          if (parts !== books.get(key)) [parts, at] = [books.get(key), 0];
        }
        const part = parts?.[at];
        if (part && !isAsItWas(part)) return false;
      }
      return true;
    },
    async save(key, payload, changed) {
      const saved_at = nextStamp(key);
      const lock = globalThis.ZarlenBookLock;
      const taken = takeParts(payload, books.get(key), newName, changed);
      if (taken) books.set(key, taken.parts);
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
        if (await browser.persist()) return answer(true, 'This device keeps your books.');
        return answer(false, NOT_GRANTED);
      } catch (error) {
        return answer(false, `Could not ask for durable storage: ${messageOf(error)}`);
      }
    },
    backends: () => backends.map(({ name }) => name),
  };
}

export const installVault = (platform: Platform) => publish('ZarlenVault', createVault(platform));

const APP_FILES = 'This phone keeps your books.';
const NO_PROMISE = 'This browser may delete your books when it runs out of space. Save a backup now and then.';
const NOT_GRANTED =
  'Not granted — this browser only grants it to installed sites. Add Zarlen to your home screen (browser menu → Add to Home screen) and ask again, or use the Android app, which stores the books in app-private files that are never reclaimed. Until then the books are still saved; export a backup regularly.';

/** Under which a part is sealed: a part of another book doesn't open in its place. */
const partKey = (key: string, name: string) => `${key}.part.${name}`;

const recordsAt = (
  { database, store }: Pick<StoredRecords, 'database' | 'store'>,
  key: string,
  names: readonly string[],
): StoredRecords => ({
  database,
  store,
  records: names.map((name) => ({ at: [key, name], place: partKey(key, name) })),
});

/** As it stood when the save was asked for. */
const asTaken = (part: Part): Part => ({ ...part, rows: copiesOf(part) });

const digestOf = async (bytes: Bytes) => toBase64(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)));

type Answer = { name: VaultBackend; ok: true } | { name: VaultBackend; ok: false; error: string };

async function attempt({ name }: { readonly name: VaultBackend }, work: () => Promise<void>): Promise<Answer> {
  try {
    await work();
    return { name, ok: true };
  } catch (error) {
    return { name, ok: false, error: messageOf(error) };
  }
}
