import { afterEach, expect, test, vi } from 'vitest';
import { indexedStore } from '../../public/platform/indexed-store.ts';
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
