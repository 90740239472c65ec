import { keyValueStore } from '../../public/platform/key-value-store.ts';
import type { PhoneBridge } from '../../public/platform/phone-bridge.ts';
import type { KeyValueStore, Locks, Platform } from '../../public/platform/platform.ts';
import { randomFrom } from '../../public/platform/random.ts';
import { type FakeNetwork, fakeNetwork } from './network.ts';
import { type FakeTime, fakeTime } from './time.ts';

export interface FakeStore extends KeyValueStore {
  /** What the storage refuses from now on: "writes" is a full one, "everything" one that is switched off. */
  refuses: 'nothing' | 'writes' | 'everything';
}

export interface FakePlatform extends Platform {
  readonly storage: { readonly local: FakeStore; readonly session: FakeStore };
  readonly network: FakeNetwork;
  readonly locks: Locks;
  /** Moves the clock. Timers fire in their order, and what each one sets going is done before the next fires. */
  advance(ms: number): Promise<void>;
  /** Lets everything under way get done while the clock stands. */
  settle(): Promise<void>;
  /** The person turns to another window, or back to this page. */
  turn(visibility: 'visible' | 'hidden'): void;
  /** A second tab of the same browser: it shares the clock, the network, local storage and the locks. */
  otherTab(): FakePlatform;
}

export interface FakeOptions {
  now?: string;
  phone?: PhoneBridge;
}

export function fakePlatform({ now = '2026-03-02T09:00:00.000Z', phone }: FakeOptions = {}): FakePlatform {
  const browser: Browser = {
    time: fakeTime(Date.parse(now)),
    network: fakeNetwork(),
    local: fakeStore(),
    locks: fakeLocks(),
    phone: phone ?? null,
    randomByte: seededBytes(),
  };
  return openTab(browser);
}

interface Browser {
  time: FakeTime;
  network: ReturnType<typeof fakeNetwork>;
  local: FakeStore;
  locks: Locks;
  phone: PhoneBridge | null;
  randomByte(): number;
}

function openTab(browser: Browser): FakePlatform {
  const { time, local, locks, phone } = browser;
  const document = Object.assign(new EventTarget(), { visibilityState: 'visible' as 'visible' | 'hidden' });
  const page = { window: new EventTarget(), document };
  return {
    clock: time.clock,
    timers: time.timers,
    random: randomFrom((count) => Uint8Array.from({ length: count }, () => browser.randomByte())),
    storage: { local, session: fakeStore() },
    network: browser.network.seenFrom(page.window),
    locks,
    page,
    phone,
    advance: time.advance,
    settle: () => time.advance(0),
    turn(visibility) {
      document.visibilityState = visibility;
      document.dispatchEvent(new Event('visibilitychange'));
    },
    otherTab: () => openTab(browser),
  };
}

/** Random enough for ids and keys, and the same in every run (the generator Mulberry32). */
function seededBytes(): () => number {
  let seed = 1;
  return () => {
    seed = (seed + 0x6d2b79f5) | 0;
    let mixed = Math.imul(seed ^ (seed >>> 15), seed | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return (mixed ^ (mixed >>> 14)) >>> 24;
  };
}

function fakeStore(): FakeStore {
  const values = new Map<string, string>();
  const open = (writing = false) => {
    if (store.refuses === 'nothing' || (store.refuses === 'writes' && !writing)) return values;
    throw new DOMException('The quota has been exceeded.', 'QuotaExceededError');
  };
  const storage: Storage = {
    getItem: (key) => open().get(key) ?? null,
    setItem: (key, text) => void open(true).set(key, text),
    removeItem: (key) => void open().delete(key),
    clear: () => open().clear(),
    key: (at) => [...open().keys()][at] ?? null,
    get length() {
      return open().size;
    },
  };
  const store: FakeStore = { ...keyValueStore(() => storage), refuses: 'nothing' };
  return store;
}

function fakeLocks(): Locks {
  const held = new Map<string, (() => void)[]>();

  function hold(name: string): () => void {
    const waiting = held.get(name) ?? [];
    held.set(name, waiting);
    let released = false;
    return () => {
      if (released) return;
      released = true;
      const next = waiting.shift();
      if (next) next();
      else held.delete(name);
    };
  }

  return {
    take: async (name) => (held.has(name) ? null : hold(name)),
    wait: (name, signal) =>
      new Promise((resolve, reject) => {
        if (signal?.aborted) return reject(signal.reason);
        const waiting = held.get(name);
        if (!waiting) return resolve(hold(name));
        const next = () => resolve(hold(name));
        waiting.push(next);
        signal?.addEventListener('abort', () => {
          if (waiting.includes(next)) waiting.splice(waiting.indexOf(next), 1);
          reject(signal.reason);
        });
      }),
  };
}
