/*
 * Checks when a sync runs, what it shares with others who ask, and what it reports when it fails
 * or may not run. `startSync` puts a real `SyncIntegration` on the page from `openPage`, and the
 * tests steer it through the mocked server, the fake clock, the network and stored settings.
 * Mostly they count calls of `server.pull`, one for each round here, and compare the events heard.
 * Several mocks ask for another sync from inside a pull, which is how a request arrives while one
 * is under way.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { SyncIntegration } from '../../../public/local/sync/sync-integration.ts';
import { holdUploads, releaseUploads } from '../../../public/local/unconfirmed-saves.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import { listen } from '../../../public/shared/events.ts';
import { localKeys } from '../../../public/shared/storage-keys.ts';
import { connectionLost } from '../../fakes/network.ts';
import { change, openPage, pageOf } from './page.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A page whose book syncs; `prepare` happens before the sync is set up. */
function startSync(prepare: (page: ReturnType<typeof openPage>) => void = () => {}) {
  const page = openPage();
  prepare(page);
  // Listening starts before `initialize`, because a failed audit is already announced there.
  page.hear('zarlen:sync:started', 'zarlen:sync:complete', 'zarlen:sync:error', 'zarlen:sync:integrity-error');
  const sync = new SyncIntegration(page.platform, page.adapter, page.pull, page.push);
  sync.initialize();
  return { ...page, sync };
}

const FIVE_MINUTES = 300_000;

test('who asks during a sync shares it, and it goes round once more', async () => {
  const { sync, server, platform, events } = startSync();
  const task = sync.triggerManualSync();
  server.pull.mockImplementationOnce(async () => {
    // Both requests arrive while the first sync waits for this answer. Together they cause one
    // more round, so there are two pulls and not three.
    expect([sync.triggerManualSync(), sync.triggerManualSync()]).toEqual([task, task]);
    return pageOf([]);
  });
  await task;
  expect(server.pull).toHaveBeenCalledTimes(2);
  expect(events).toEqual([
    'zarlen:sync:started',
    'zarlen:sync:complete',
    'zarlen:sync:started',
    'zarlen:sync:complete',
  ]);
  expect(sync.getStatus()).toMatchObject({ status: 'idle', lastSync: platform.clock.iso(), error: null });
});

test('who only wants what the server had a moment ago asks for nothing that the book has just got', async () => {
  const { sync, server, platform, queue } = startSync();
  const upTo = (position: number) => sync.triggerManualSync({ byItself: true, upTo: position });
  server.pull.mockImplementationOnce(async () => {
    // Not awaited: the sync it joins is waiting for this very answer, so awaiting it here would
    // never end. Position 1 is reached by the page returned next, so no further round is needed.
    void upTo(1);
    return pageOf([change(1, 'sale S1')]);
  });
  await upTo(1);
  // The book already stands at 1, so this asks the server for nothing.
  await upTo(1);
  expect(server.pull).toHaveBeenCalledTimes(1);

  // There is more, or something to send, or it was long ago.
  server.pull.mockImplementationOnce(async () => {
    // This round only brings the book to 2. The request for 3 therefore needs a second one, which
    // makes three pulls in all.
    void upTo(3);
    return pageOf([change(2, 'sale S2')]);
  });
  server.pull.mockImplementationOnce(async () => pageOf([change(3, 'sale S3')]));
  await upTo(2);
  expect(server.pull).toHaveBeenCalledTimes(3);
  queue('Asma');
  // The book has reached 3, but an operation waits for upload, so the sync runs all the same. The
  // clock moves while it is under way, not after it.
  await Promise.all([upTo(3), platform.advance(1_000)]);
  expect([server.pull.mock.calls.length, server.push.mock.calls.length]).toEqual([4, 1]);
  // After a minute the last answer is too old to rely on, and the same position is asked for
  // again.
  await platform.advance(60_000);
  await upTo(3);
  expect(server.pull).toHaveBeenCalledTimes(5);
});

test('what is asked for during a sync that fails is tried all the same', async () => {
  const { sync, server, queue, book, platform } = startSync();
  server.pull.mockImplementationOnce(async () => {
    queue('Asma');
    // The request is made before the round fails. It must still get its own round, in which the
    // queued operation is uploaded.
    void sync.triggerManualSync();
    throw new ApiError('Out of order', { status: 400 });
  });
  await Promise.all([sync.triggerManualSync(), platform.advance(1_000)]);
  expect([server.push.mock.calls.length, book.pendingCount()]).toEqual([1, 0]);
});

test('the sync of one business neither serves nor reaches the next', async () => {
  const { sync, session, server, book } = startSync();
  server.pull.mockImplementation(async () => {
    // From here on the running sync belongs to an earlier session. A new request must not join it,
    // and the page it receives must not enter the book, so the cursor stays at 0.
    session.generation += 1;
    await expect(sync.triggerManualSync()).rejects.toThrow('Sync belongs to a previous session');
    return pageOf([change(1, 'sale S1')]);
  });
  await expect(sync.triggerManualSync()).rejects.toThrow('Session changed during sync');
  expect(book.cursor()).toBe(0);
  sync.destroy();
  await expect(sync.triggerManualSync()).rejects.toThrow('This sync session has ended');
});

test('a device that cannot upload still downloads, and says that it is not up to date', async () => {
  const { sync, server, platform, book, queue, events } = startSync();
  queue('Asma');
  server.push.mockRejectedValue(connectionLost());
  server.pull.mockResolvedValue(pageOf([change(1, 'sale S1')]));
  const told: unknown[] = [];
  listen(platform.page, 'zarlen:sync:error', (detail) => told.push(detail));
  // The expectation is attached before the clock moves; otherwise the promise could reject with
  // nobody handling it.
  const failed = expect(sync.triggerManualSync()).rejects.toThrow('Failed to fetch');
  await platform.advance(10_000);
  await failed;
  // The download did arrive, as the cursor shows, but `lastSync` stays null because the upload
  // failed.
  expect([book.cursor(), sync.getStatus().lastSync]).toEqual([1, null]);
  expect(events).toEqual(['zarlen:sync:started', 'zarlen:sync:error']);
  expect(told).toEqual([{ status: 'error', error: 'Failed to fetch' }]);
});

test('a sync that may not upload, as a sale is not stored on the device yet, is never called done', async () => {
  const { sync, server, adapter, queue } = startSync();
  queue('Asma');
  // The flush reports once that the book is not stored, while sale S1 holds the uploads back. The
  // queued operation must stay, yet the download still takes place.
  vi.spyOn(adapter, 'flush').mockResolvedValueOnce(false);
  holdUploads('sale', 'S1');
  await expect(sync.triggerManualSync()).rejects.toThrow('the last document is not stored on this device yet');
  expect([sync.getStatus().lastSync, server.push.mock.calls.length, server.pull.mock.calls.length]).toEqual([
    null,
    0,
    1,
  ]);
  // The hold was set through a module and not through the page, so it is lifted here by hand
  // before the next test.
  releaseUploads('S1');
});

test('a sync without a connection is never called done', async () => {
  const { sync, platform, server } = startSync();
  platform.network.cut();
  await expect(sync.triggerManualSync()).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' });
  expect(sync.getStatus()).toMatchObject({ lastSync: null, offline: true });
  expect(server.pull).not.toHaveBeenCalled();
});

test('the book syncs by itself every five minutes and on reconnecting, unless the person wants it otherwise', async () => {
  const { sync, platform, queue, server, events } = startSync();
  const { local } = platform.storage;
  // Counts the pulls that `work` alone causes: `mockClear` forgets earlier calls but keeps the
  // answers, and `settle` lets work that was set off but not awaited finish.
  const syncs = async (work: () => unknown) => {
    server.pull.mockClear();
    await work();
    await platform.settle();
    return server.pull.mock.calls.length;
  };
  const reconnect = () => {
    platform.network.cut();
    platform.network.restore();
  };
  const wait = () => platform.advance(FIVE_MINUTES);
  expect([await syncs(wait), await syncs(reconnect)]).toEqual([1, 1]);
  vi.stubGlobal('__ZARLEN_OWNER_OFFLINE__', true);
  // With this flag set, neither the timer nor a reconnect starts a sync.
  expect([await syncs(wait), await syncs(reconnect)]).toEqual([0, 0]);
  vi.stubGlobal('__ZARLEN_OWNER_OFFLINE__', false);
  local.write(localKeys.ecoMode, 'true');
  expect([await syncs(wait), await syncs(reconnect)]).toEqual([0, 0]);
  // Eco mode stops only the automatic syncs; one asked for by hand still runs.
  expect(await syncs(() => sync.triggerManualSync())).toBe(1);
  local.write(localKeys.ecoMode, 'false');
  expect(await syncs(wait)).toBe(1);
  // Whoever wants to send by hand still gets what is new.
  local.write(localKeys.autoUpload, 'off');
  queue('Asma');
  // `syncs` clears only the pull mock, so the push count covers the whole test up to here: the
  // automatic rounds downloaded and left the operation waiting.
  expect([await syncs(wait), await syncs(reconnect), server.push.mock.calls.length]).toEqual([1, 1, 0]);
  await Promise.all([sync.triggerManualSync(), platform.advance(1_000)]);
  expect(server.push).toHaveBeenCalledTimes(1);
  expect(events).not.toContain('zarlen:sync:error');
  sync.destroy();
  // Neither the timer nor the reconnect listener may outlive `destroy`.
  expect([await syncs(wait), await syncs(reconnect)]).toEqual([0, 0]);
});

test('the last that is heard of a sync in the background is that it is over', async () => {
  const { platform, server } = startSync();
  const heard: string[] = [];
  listen(platform.page, 'zarlen:sync:progress', ({ status }) => heard.push(status));
  server.pull.mockImplementationOnce(async () => pageOf([change(1, 'sale S1')]));
  await platform.advance(FIVE_MINUTES);
  expect(heard).toContain('syncing');
  // A progress report after the end would leave anyone who shows the status stuck on syncing.
  expect(heard.at(-1)).toBe('idle');
});

test('a book that fails its audit does not sync', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The table goes before the sync is set up, so the audit in `initialize` already fails and the
  // error event is there without any sync being asked for.
  const { sync, platform, server, events } = startSync(({ book }) => book.db.exec('DROP TABLE sync_cursor'));
  expect(events).toEqual(['zarlen:sync:integrity-error']);
  expect(sync.getStatus().error).toContain('integrity check failed');
  await platform.advance(FIVE_MINUTES);
  await expect(sync.triggerManualSync()).rejects.toThrow('Local database integrity check failed');
  expect(server.pull).not.toHaveBeenCalled();
  // Neither the five minutes nor the refused manual sync announced anything further.
  expect(events).toHaveLength(1);
});
