/*
 * Checks how the uploader keeps the books of a device and of the server from mixing after the
 * server's data has been replaced. The epoch from a handshake is compared with the one in local
 * storage; where they disagree on a device that holds a book, a recovery marker is set and syncing
 * stops until beginRebuild and then finishRebuild have run. signedIn sets up such a device, and
 * held answers let a test decide which of several overlapping steps ends first.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { localKeys } from '../../../../public/shared/storage-keys.ts';
import { heldAnswer, openPage } from './page.ts';

afterEach(() => vi.unstubAllGlobals());

const EPOCH = `dodevav_data_epoch_v1:${'a'.repeat(36)}`;
const MARKER = `dodevav_recovery_required_v1:${'a'.repeat(36)}`;
const pulled = { changes: [], cursor: 0, head: 0, has_more: false };

/** Karim signs in on a device that holds a book or doesn't, while the server's books are of this epoch. */
async function signedIn({ holds, server, stored }: { holds: boolean; server: unknown; stored?: string }) {
  const page = openPage();
  const { local } = page.platform.storage;
  vi.stubGlobal('__zarlenDeviceHoldsBook', () => holds);
  // Queued before signIn, because signing in makes a handshake.
  page.network.answer('POST /api/sync/handshake', { body: { data_epoch: server } });
  page.network.answer('GET /api/sync/pull', { body: pulled });
  // Without stored the key stays absent, as on a device that has never saved an epoch.
  if (stored !== undefined) local.write(EPOCH, stored);
  await page.signIn();
  return { ...page, epochs: () => [local.read(EPOCH), local.read(MARKER)] };
}

// The last two columns are the expected epoch and marker in storage, and whether syncing is
// blocked. A device without a book can adopt epoch 3 at once; one with a book but no saved epoch
// can not show that its book belongs to 3, so it is blocked. The damaged 03 is left as found.
test.each([
  ['a new device takes the server’s epoch', { holds: false, server: 3 }, ['3', null], false],
  ['a device with the books of that epoch goes on', { holds: true, server: 3, stored: '3' }, ['3', null], false],
  ['a device with older books waits for a rebuild', { holds: true, server: 3 }, [null, '1'], true],
  ['a server that states no epoch is not trusted', { holds: true, server: undefined }, [null, '1'], true],
  ['a damaged epoch ends no sign-in, and can be rebuilt', { holds: true, server: 3, stored: '03' }, ['03', '1'], true],
])('%s', async (_, device, epochs, blocked) => {
  const page = await signedIn(device);
  expect(page.uploader.isAuthenticated()).toBe(true);
  expect(page.epochs()).toEqual(epochs);
  expect(page.uploader.isEpochBlocked()).toBe(blocked);
  expect(page.events).toEqual(blocked ? ['zarlen:sync-epoch-changed'] : []);
});

test('a new device whose till comes before its book isn’t taken for an old one', async () => {
  const { platform, network, uploader, openBook, signIn } = openPage();
  let isOpen = false;
  let open = () => {};
  const opening = new Promise<void>((resolve) => {
    open = resolve;
  });
  // Returns while the boot state is still initializing, so signing in ends before the book is
  // open.
  openBook.mockImplementation(async () => {
    vi.stubGlobal('__ZARLEN_CANONICAL_BOOT__', { state: 'initializing' });
    return true;
  });
  vi.stubGlobal('ZarlenDB', { boot: () => opening });
  // Answers true until the book is open, so an uploader that asked too early would take the new
  // device for an old one and block it.
  vi.stubGlobal('__zarlenDeviceHoldsBook', () => !isOpen);
  network.answer('POST /api/sync/handshake', { body: { data_epoch: 3 } });
  await signIn();
  const handshake = uploader.handshake();
  // Under the epoch before, its first download would be refused.
  network.answer('GET /api/sync/pull', { body: pulled });
  const download = uploader.pull(0);
  await platform.settle();
  // Both calls are under way and the book is still closed; the early answer must not have led to a
  // block.
  expect(uploader.isEpochBlocked()).toBe(false);
  isOpen = true;
  open();
  expect(await handshake).toEqual({ data_epoch: 3 });
  expect([uploader.isEpochBlocked(), await uploader.deviceEpoch()]).toEqual([false, 3]);
  await download;
  expect(network.requests.at(-1)?.query.get('data_epoch')).toBe('3');
});

test('a device that another tab has rebuilt while the books opened needs no second rebuild', async () => {
  const { platform, network, uploader, openBook, signIn } = openPage();
  const { local } = platform.storage;
  vi.stubGlobal('__zarlenDeviceHoldsBook', () => true);
  local.write(EPOCH, '3');
  network.answer('POST /api/sync/handshake', { body: { data_epoch: 3 } }, { body: { data_epoch: 4 } });
  // Another tab finishes its rebuild during the opening and saves 4, which puts the first answer
  // of 3 out of date. Blocking on 3 against 4 would demand a rebuild that has just been done.
  openBook.mockImplementation(async () => local.write(EPOCH, '4'));
  await signIn();
  expect([uploader.isEpochBlocked(), local.read(MARKER)]).toEqual([false, null]);
});

test('a line that swallows the answer keeps nobody from open books, and a late one still counts', async () => {
  const { platform, network, uploader, openBook, signIn } = openPage();
  vi.stubGlobal('__zarlenDeviceHoldsBook', () => true);
  const { answer, release } = heldAnswer({ data_epoch: 3 });
  network.answer('POST /api/sync/handshake', answer, { body: { data_epoch: 3 } });
  const signedIn = vi.fn();
  const entering = signIn().then(signedIn);
  await vi.waitFor(() => expect(openBook).toHaveBeenCalled());
  await platform.settle();
  // Signing in waits about five seconds for the handshake: at 4.9 it is still pending, and by 5.1
  // it has gone on without the answer.
  await platform.advance(4_900);
  expect(signedIn).not.toHaveBeenCalled();
  await platform.advance(200);
  await entering;
  expect(uploader.isEpochBlocked()).toBe(false);
  // The wait was given up, but the answer is still used. The device holds a book and has no saved
  // epoch, so 3 blocks it just as it would have in time.
  release();
  await platform.settle();
  expect(uploader.isEpochBlocked()).toBe(true);
});

test('a till says a minute after its start that it has heard its count, so that no copy of it passes for it', async () => {
  const { platform, network, signIn } = openPage();
  platform.storage.local.write(localKeys.uploadDevice, 'phone');
  network.answer('POST /api/sync/handshake', { body: { data_epoch: 0, till: { number: 2, told: 5 } } });
  await signIn();
  await platform.advance(60_000);
  const asked = network.requests.filter(({ path }) => path === '/api/sync/handshake');
  // The first handshake reports zeros, as nothing has been heard yet; a minute later the second
  // repeats the 2 and the 5 from the answer.
  expect(asked.map(({ body }) => body)).toMatchObject([
    { till: { number: 0, told: 0 } },
    { till: { number: 2, told: 5 } },
  ]);
});

test('a stale book is neither sent nor topped up until it is rebuilt', async () => {
  const { uploader, network, events, epochs } = await signedIn({ holds: true, server: 3 });
  const stale = { code: 'DATA_EPOCH_CHANGED' };
  const sale = {
    op_id: '1',
    entity_type: 'party',
    operation_type: 'CREATE',
    entity_id: 'p',
    hlc: '',
    payload: {},
  } as const;
  // Counted here to show that the refused calls below are stopped on the device, before a request.
  const before = network.requests.length;
  await expect(uploader.handshake()).rejects.toMatchObject(stale);
  await expect(uploader.pull()).rejects.toMatchObject(stale);
  await expect(uploader.pushRaw([sale])).rejects.toMatchObject(stale);
  // push hands the refusal back in its failed list, where pushRaw rejects.
  expect((await uploader.push([sale])).failed).toHaveLength(1);
  await expect(uploader.deviceEpoch()).rejects.toThrow(
    'The books on the server were restored, so this device must get its books anew',
  );
  expect(network.requests).toHaveLength(before);
  // The book is already marked as stale, so this sends no second event.
  uploader.markEpochChanged();
  expect(events).toHaveLength(1);

  uploader.beginRebuild(await uploader.serverEpoch());
  // The block stays during the rebuild: pull is let through under epoch 3 to fetch the new books,
  // while pushRaw is refused until finishRebuild.
  expect([uploader.isRebuilding(), uploader.isEpochBlocked()]).toEqual([true, true]);
  expect(await uploader.pull()).toEqual(pulled);
  expect(network.requests.at(-1)?.query.get('data_epoch')).toBe('3');
  await expect(uploader.pushRaw([sale])).rejects.toMatchObject(stale);
  uploader.finishRebuild();
  expect(epochs()).toEqual(['3', null]);
  expect(events.at(-1)).toBe('zarlen:sync-epoch-restored');
  expect(await uploader.deviceEpoch()).toBe(3);
});

test('a reset during a rebuild makes the book stale again', async () => {
  const { uploader, epochs } = await signedIn({ holds: true, server: 3 });
  uploader.beginRebuild(3);
  // Sets the marker back to 1, so finishRebuild finds no rebuild to complete and can not declare
  // books good that were loaded before the reset.
  uploader.markEpochChanged();
  expect(epochs()).toEqual(['3', '1']);
  expect(() => uploader.finishRebuild()).toThrow('No verified rebuild is in progress; sync stays paused.');
});

test.each([
  ['a book', true, null, [null, '1']],
  ['nothing', false, null, ['5', null]],
  ['what came after it had taken over the epoch', true, '5', ['5', null]],
])('a request refused for its epoch: the device holds %s', async (_, holds, stored, epochs) => {
  const page = openPage();
  vi.stubGlobal('__zarlenDeviceHoldsBook', () => holds);
  // The first answer goes to the handshake of the sign-in and leaves the device without an epoch;
  // the second follows the refused pull and brings 5.
  page.network.answer('POST /api/sync/handshake', { status: 503 }, { body: { data_epoch: 5 } });
  page.network.answer('GET /api/sync/pull', { status: 409, body: { error: 'Old', code: 'DATA_EPOCH_CHANGED' } });
  const { local } = page.platform.storage;
  await page.signIn();
  const refused = page.uploader.pull();
  // Saved between the request and its refusal. The refusal concerns the state before, so a device
  // that has 5 by now is not blocked.
  if (stored) local.write(EPOCH, stored);
  await expect(refused).rejects.toMatchObject({ status: 409 });
  await page.platform.settle();
  expect([local.read(EPOCH), local.read(MARKER)]).toEqual(epochs);
});

test('a refusal of the old book that comes late doesn’t end the rebuild', async () => {
  const { uploader, network, platform, epochs } = await signedIn({ holds: true, server: 3, stored: '3' });
  // Holds back the handshake that follows the refused pull until the rebuild has begun.
  const { answer, release } = heldAnswer({ data_epoch: 4 });
  network.answer('GET /api/sync/pull', { status: 409, body: { error: 'Old', code: 'DATA_EPOCH_CHANGED' } });
  network.answer(
    'POST /api/sync/handshake',
    answer,
    { body: { data_epoch: 4 } },
    { status: 503 },
    { body: { data_epoch: 5 } },
  );
  await expect(uploader.pull()).rejects.toMatchObject({ status: 409 });
  uploader.markEpochChanged();
  uploader.beginRebuild(4);
  release();
  await platform.settle();
  // The late 4 is the very epoch that is being rebuilt, so the marker stays at rebuilding.
  expect(epochs()).toEqual(['4', 'rebuilding']);

  // Others were on their way, too. Only news of yet another epoch count.
  for (const marker of ['rebuilding', 'rebuilding', '1']) {
    // Each pull is refused again and uses up one more handshake answer: 4 is the epoch of this
    // rebuild, the 503 tells nothing, and 5 is another epoch, which makes the rebuild stale.
    await uploader.pull().catch(() => {});
    await platform.settle();
    expect(epochs()).toEqual(['4', marker]);
  }
});

test('a refusal of the old book that comes after the whole rebuild leaves the new books alone', async () => {
  const { uploader, network, platform, epochs } = await signedIn({ holds: true, server: 3, stored: '3' });
  const { answer, release } = heldAnswer({ data_epoch: 4 });
  network.answer('GET /api/sync/pull', { status: 409, body: { error: 'Old', code: 'DATA_EPOCH_CHANGED' } });
  network.answer('POST /api/sync/handshake', answer);
  await expect(uploader.pull()).rejects.toMatchObject({ status: 409 });
  uploader.markEpochChanged();
  uploader.beginRebuild(4);
  uploader.finishRebuild();
  // The answer arrives when the rebuild is complete. It names 4, which the device now has, so the
  // marker must not return.
  release();
  await platform.settle();
  expect(epochs()).toEqual(['4', null]);
});

test('a storage that doesn’t answer stops syncing, and nothing is guessed', async () => {
  const { uploader, platform } = await signedIn({ holds: true, server: 0 });
  // Storage that can not be read says nothing about the epoch, so pull and beginRebuild fail
  // instead of treating the device as a new one.
  platform.storage.local.refuses = 'everything';
  await expect(uploader.pull()).rejects.toThrow('Device storage is unavailable');
  expect(() => uploader.beginRebuild(3)).toThrow();
  platform.storage.local.refuses = 'nothing';
  // This value can be read but is no valid epoch, so it gets the message for damage and not the
  // one for unavailable storage.
  platform.storage.local.write(EPOCH, '-1');
  await expect(uploader.pull()).rejects.toThrow('The saved data version is damaged');
});
