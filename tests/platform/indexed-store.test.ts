import { afterEach, expect, test, vi } from 'vitest';
import { indexedStore } from '../../public/platform/indexed-store.ts';
import { timersFrom } from '../../public/platform/timers.ts';
import { fakePlatform } from '../fakes/platform.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a save fails when the browser closes the database under it, as it does on a full disk', async () => {
  // This transaction never completes or aborts, so the close event on db is all that can end the
  // save.
  const db = Object.assign(new EventTarget(), { transaction: () => ({ db, error: null }) });
  const open = () => {
    const request = { result: db, onsuccess() {} };
    // The store can set its handler only once it holds the request, so success has to come a turn
    // later.
    queueMicrotask(() => request.onsuccess());
    return request;
  };
  vi.stubGlobal('indexedDB', { open });
  const store = indexedStore(fakePlatform().timers, { name: 'books', stores: {}, aborted: 'Not stored' });
  // The transaction itself hears nothing more.
  const saving = store.transact('image', 'readwrite', () => void db.dispatchEvent(new Event('close')));
  await expect(saving).rejects.toThrow('Not stored');
});

/** A browser that opens its database when the test says so. */
function lateBrowser() {
  const transaction = () => {
    const own = { db, error: null, oncomplete() {} };
    // Completion waits for a real timer, which leaves the store time to set oncomplete and do its
    // work.
    setTimeout(() => own.oncomplete());
    return own;
  };
  const db = Object.assign(new EventTarget(), { transaction });
  const request = { result: db, onsuccess() {} };
  vi.stubGlobal('indexedDB', { open: () => request });
  return request;
}

test('a page that was held up while its database opened works with it, though the time to wait is over', async () => {
  const due: (() => void)[] = [];
  const timers = timersFrom((_ms, work) => {
    due.push(work);
    return () => {};
  });
  const request = lateBrowser();
  const reading = indexedStore(timers, { name: 'books', stores: {} }).transact('image', 'readonly', () => 'read');
  // Runs the first timer the store asked for before the database answers, as a page does when it
  // wakes after a long stall. The late success must still win.
  due.shift()?.();
  request.onsuccess();
  expect(await reading).toBe('read');
});

test('a database without which the books stay closed is waited for while a slow phone starts', async () => {
  const request = lateBrowser();
  const { timers, advance } = fakePlatform();
  const store = indexedStore(timers, { name: 'books', stores: {}, isNeeded: true });
  const reading = store.transact('image', 'readonly', () => 'read');
  // With isNeeded the read must still be pending after twenty seconds, not rejected.
  await advance(20_000);
  request.onsuccess();
  expect(await reading).toBe('read');
});
