/*
 * Gathers the browser's clock, timers, random bytes, storage, network and locks into the one
 * platform object that other code receives. Timers and frames are each wrapped so that starting
 * one returns the function that cancels it.
 */
import { keyValueStore } from './key-value-store.ts';
import { phoneBridge } from './phone-bridge.ts';
import type { Locks, Platform } from './platform.ts';
import { randomFrom } from './random.ts';
import { timersFrom } from './timers.ts';

/** The platform of the page that we run in. */
export function browserPlatform(): Platform {
  return {
    clock: {
      now: () => Date.now(),
      iso: () => new Date().toISOString(),
      // Counts on steadily when the system clock is changed, so durations are measured with this
      // and not with `now`.
      elapsed: () => performance.now(),
    },
    timers: timersFrom((ms, work) => {
      const timer = setTimeout(work, ms);
      return () => clearTimeout(timer);
    }, nextFrame),
    random: randomFrom((count) => crypto.getRandomValues(new Uint8Array(count))),
    storage: { local: keyValueStore(() => localStorage), session: keyValueStore(() => sessionStorage) },
    network: {
      online: () => navigator.onLine,
      // Looked up at each call: the page's own fetch is replaced by one that knows the server's address.
      fetch: (...request) => globalThis.fetch(...request),
    },
    locks: navigator.locks ? webLocks(navigator.locks) : null,
    page: window,
    phone: phoneBridge(),
  };
}

function nextFrame(work: () => void): () => void {
  const frame = requestAnimationFrame(work);
  return () => cancelAnimationFrame(frame);
}

function webLocks(manager: LockManager): Locks {
  function request(name: string, options: LockOptions): Promise<(() => void) | null> {
    return new Promise((resolve, reject) => {
      // The browser holds a lock until the callback's promise settles. That promise's resolver is
      // handed out as the release function, so the lock stays until somebody calls it.
      const held = manager.request(name, options, (lock) =>
        lock ? new Promise<void>((release) => resolve(release)) : resolve(null),
      );
      held.catch(reject);
    });
  }
  return {
    // Doesn't queue: gives null at once if the lock is held elsewhere.
    take: (name) => request(name, { ifAvailable: true }),
    async wait(name, signal) {
      const release = await request(name, signal ? { signal } : {});
      if (!release) throw new Error(`The browser gave no lock for ${name}`);
      return release;
    },
  };
}
