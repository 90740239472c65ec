import { IDBFactory } from 'fake-indexeddb';
import { afterEach, expect, test, vi } from 'vitest';
import { answerOf, indexedStore } from '../../public/platform/indexed-store.ts';
import { fakePlatform } from '../fakes/platform.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a save fails when the browser closes the database under it, as it does on a full disk', async () => {
  const db = Object.assign(new EventTarget(), { transaction: () => ({ db, error: null }) });
  const open = () => {
    const request = { result: db, onsuccess() {} };
    queueMicrotask(() => request.onsuccess());
    return request;
  };
  vi.stubGlobal('indexedDB', { open });
  const store = indexedStore(fakePlatform().timers, { name: 'books', stores: {}, aborted: 'Not stored' });
  // The transaction itself hears nothing more.
  const saving = store.transact('image', 'readwrite', () => void db.dispatchEvent(new Event('close')));
  await expect(saving).rejects.toThrow('Not stored');
});

test('a page that somebody leaves holds up no other, and reads on when they come back', async () => {
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  vi.stubGlobal('indexedDB', new IDBFactory());
  const open = () => indexedStore(fakePlatform().timers, { name: 'books', stores: { book: {} } });
  const [left, next] = [open(), open()];
  const write = (store = next, value = 'new') =>
    store.transact('book', 'readwrite', (transaction) => void transaction.objectStore('book').put(value, 'a'));
  await write(next, 'old');

  /** It would go on for ever, as for a page that sleeps. */
  let isAsleep = true;
  const work = async (transaction: IDBTransaction) => {
    const book = transaction.objectStore('book');
    while (isAsleep) await answerOf(book.count());
    return answerOf(book.get('a'));
  };
  const reading = left.transact('book', 'readonly', work);
  const writing = left.transact('book', 'readwrite', work);
  const refused = expect(writing).rejects.toThrow();
  await new Promise((resolve) => setTimeout(resolve, 20));
  page.dispatchEvent(new Event('pagehide'));
  await refused;
  await write();
  isAsleep = false;
  page.dispatchEvent(new Event('pageshow'));
  expect(await reading).toBe('new');
});
