/*
 * Takes whole rebuilds through their steps: the old records are kept in the vault, the old book is
 * let go, the server's books are pulled and compared, and `finishRebuild` then lifts the block.
 * The tests interrupt this path at different points and check what had been done by then.
 * IndexedDB comes from the first import, which has to be loaded before anything opens the vault.
 * Each test has its own device, and its globals are removed afterwards.
 */
import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import { listen, type RebuildReport } from '../../../../public/shared/events.ts';
import { blockedDevice } from './device.ts';

afterEach(() => void vi.unstubAllGlobals());

test('each state of the old books is kept once, and what was sold since is kept as well', async () => {
  const shop = blockedDevice();
  // The book has to be open before the sale and the draft, which would otherwise go nowhere.
  await shop.boot();
  shop.sell('first');
  shop.keepDraft('medicines');
  // With this customer there is one record of each kind: a waiting operation, a draft and a shell
  // row, the 3 in `records` below.
  shop.book().customers.push({ c: '1', n: 'Ali' });
  const steps: string[] = [];
  const reports: RebuildReport[] = [];
  listen(shop.platform.page, 'zarlen:device-rebuild-result', (report) => reports.push(report));
  const summary = await shop.run((text) => steps.push(text));
  expect(summary).toMatchObject({
    epoch: 1,
    canonicalCursor: 7,
    shellCursor: 7,
    shellRows: 1,
    verified: { entities: 1, stock_products: 0 },
    kept: { canonical_outbox: 1, canonical_conflicts: 0, shell_unsynced: 1, records: 3 },
  });
  expect(steps.at(-1)).toBe('Downloaded 1 change…');
  expect(shop.book()).toMatchObject({ customers: [], warehouses: [{ uid: 'store' }] });

  // Blocked again, as after a reset whose answer was lost.
  shop.server.isBlocked = true;
  // Nothing was sold since, so this run names the quarantine of the first one and adds no record
  // of its own.
  expect((await shop.run())?.quarantine).toBe(summary?.quarantine);
  shop.server.isBlocked = true;
  shop.sell('second');
  await shop.run();
  const kept = await shop.rebuild.keptRecords();
  // Three runs leave two records, the newest first: 'second' was sold after the first rebuild and
  // is kept apart from 'first'.
  expect(kept.map(({ record }) => record?.canonical_outbox.map(({ op_id }) => op_id))).toEqual([['second'], ['first']]);
  expect(JSON.stringify(kept[1]?.record?.stock_drafts)).toContain('medicines');
  expect(reports.map(({ outcome, phase }) => [outcome, phase])).toEqual(Array(3).fill(['succeeded', 'complete']));
  expect(shop.uploader.post).toHaveBeenCalledWith('/_diagnostics/device-rebuild', reports[0]);
});

test('nothing is released while the server’s books move or differ', async () => {
  const shop = blockedDevice();
  // The server answers 1 when first asked for its epoch and 2 the next time, so its books were
  // reset in the middle of the run.
  shop.server.epochs = [1, 2];
  await expect(shop.run()).rejects.toMatchObject({ code: 'REBUILD_EPOCH_MOVED' });
  shop.server.epoch = 2;
  // The device now has an account with a balance, while the server's answer has no rows: a
  // difference that nothing explains.
  vi.stubGlobal('__ZarlenCanonicalRead', {
    available: () => true,
    accountBalances: () => [{ accountId: 'cash', balanceMinor: 1 }],
  });
  await expect(shop.run()).rejects.toMatchObject({ code: 'REBUILD_UNVERIFIED' });
  expect(shop.uploader.finishRebuild).not.toHaveBeenCalled();
  // Both runs failed after the old records were kept, and those stay, the newest first.
  expect(await shop.rebuild.keptRecords()).toMatchObject([{ record: { to_epoch: 2 } }, { record: { to_epoch: 1 } }]);
});

test('what others sell during a rebuild is no difference', async () => {
  const shop = blockedDevice();
  // The first reading differs from the server's empty list, the later ones agree with it.
  const [before, after] = [[{ accountId: 'cash', balanceMinor: 1 }], []];
  let reads = 0;
  const accountBalances = () => {
    reads += 1;
    return reads === 1 ? before : after;
  };
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => true, accountBalances });
  // After the first reading the head is 8, past the 7 that was pulled, so the difference can come
  // from a new sale and is no failure. By the second reading the head is 7 again and the balances
  // agree, which gives `accounts: 0`.
  shop.server.onManifest = () => {
    shop.server.head = reads === 1 ? 8 : 7;
  };
  expect(await shop.run()).toMatchObject({ epoch: 1, accounts: 0 });
});

test('a book that can not be saved stays open, and one that can not be kept is not touched', async () => {
  const shop = blockedDevice();
  await shop.boot();
  const book = shop.device.db;
  // Fails one save, the one that keeps the old records; later saves go through to the real vault.
  vi.spyOn(globalThis.ZarlenVault as NonNullable<typeof ZarlenVault>, 'save').mockResolvedValueOnce({
    ok: false,
    wrote: [],
    failed: [],
    saved_at: '',
    sealed: false,
  });
  await expect(shop.run()).rejects.toThrow('The old records could not be kept; nothing was changed');
  expect(await shop.rebuild.keptRecords()).toEqual([]);
  // The second run gets past the keeping and stops where the open book can't be written out; the
  // same adapter must still be in place.
  if (book) vi.spyOn(book, 'flush').mockResolvedValue(false);
  await expect(shop.run()).rejects.toThrow('so it was left open');
  expect(shop.device.db).toBe(book);
  expect(shop.uploader.beginRebuild).not.toHaveBeenCalled();
});

test('a rebuild ends with its business, and is run by one tab at a time', async () => {
  const shop = blockedDevice();
  // Holds the lock under the name that the rebuild uses for this shop, as another tab would. The
  // name needs the session that `blockedDevice()` has put in place.
  const release = await shop.platform.locks.take(`zarlen-rebuild:${ZarlenTenantSession?.context()?.tenantId}`);
  await expect(shop.run()).rejects.toThrow('another tab');
  release?.();
  const reports = vi.fn();
  listen(shop.platform.page, 'zarlen:device-rebuild-result', reports);
  // The business changes while the manifest is being fetched, when the rebuild is already under
  // way. It must then neither report its result nor lift the block.
  shop.server.onManifest = () => {
    shop.session.generation += 1;
  };
  await expect(shop.run()).rejects.toThrow('The business changed during the rebuild');
  expect(reports).not.toHaveBeenCalled();
  expect(shop.uploader.finishRebuild).not.toHaveBeenCalled();
});

test.each([
  [
    'This device does not need a rebuild',
    'REBUILD_FAILED',
    () => vi.stubGlobal('ZarlenUploader', { ...ZarlenUploader, isEpochBlocked: () => false }),
  ],
  ['Unlock the books first', 'BOOK_LOCKED', () => vi.stubGlobal('ZarlenBookLock', { locked: () => true })],
  ['The rebuild cannot run on this page', 'REBUILD_FAILED', () => vi.stubGlobal('ZarlenVault', undefined)],
])('%s', async (message, code, happen) => {
  const shop = blockedDevice();
  // Comes after `blockedDevice()`, which would otherwise put its own globals over these.
  happen();
  await expect(shop.run()).rejects.toMatchObject({ message, code });
  // The changed uploader is a copy that shares this spy, so a call through either one would be
  // counted.
  expect(shop.uploader.serverEpoch).not.toHaveBeenCalled();
});
