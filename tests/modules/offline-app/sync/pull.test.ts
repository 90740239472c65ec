/*
 * Checks how the shell downloads changes from the sync server: where a pull starts, when its
 * position moves on, and what sets off the next one. A pull asks page by page from the cursor,
 * merges the records into the shell's lists, saves the book and then notes the new position on the
 * device. The tests queue answers for the pull route, move the fake clock, and compare the cursors
 * asked for with the saves made. The last groups cover the event line, which turns news from the
 * server into pulls, and the question whether a device holds a book. The puller is opened anew
 * before each test, so positions and lines don't carry over.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { send } from '../../../../public/shared/events.ts';
import type { Party } from '../../../../public/shared/shell-records.ts';
import { businessKey, businessKeys } from '../../../../public/shared/storage-keys.ts';
import { heldAnswer, identity, me } from '../../../services/session/uploader/page.ts';
import { FakeLine, feedOf, newCustomer, openPuller, type Puller } from '../puller.ts';

/**
 * The position is kept under a key of its own for each business, which is how a later test can
 * tell the old business's note from the next one's.
 */
const CURSOR = businessKey(businessKeys.pullCursor, identity.tenantId);
const customers = (count: number, first = 1) => Array.from({ length: count }, (_, at) => newCustomer(first + at));

let puller: Puller;
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  puller = await openPuller();
});
afterEach(() => void vi.unstubAllGlobals());

describe('the position', () => {
  // There are two notes of the position, one on the device and one in the book, and the lower
  // wins: 2056 and 1800 give 1800 whichever way round they stand. Starting too low just reads
  // records again, while starting too high would skip some. A missing note doesn't count, and one
  // that isn't a number reads as 0.
  test.each([
    { noted: '2056', book: 1800, from: 1800 },
    { noted: '1800', book: 2056, from: 1800 },
    { noted: '2056', book: null, from: 2056 },
    { noted: 'abc', book: null, from: 0 },
    { noted: '0', book: 1800, from: 0 },
    // The browser might keep nothing until a PIN was set, and that saved the book.
    { noted: null, book: 1800, from: 1800 },
    { noted: null, book: null, from: 0 },
  ])('with $noted on the device and $book in the book is $from', ({ noted, book, from }) => {
    // Null leaves the key unwritten, which differs from a written '0': with 1800 in the book the
    // first gives 1800, the second 0.
    if (noted !== null) puller.platform.storage.local.write(CURSOR, noted);
    puller.shell.PULL_STATE.bookCursor = book;
    expect(puller.shell.pullCursor()).toBe(from);
  });

  test('lives as long as the sign-in where the browser may keep no books', async () => {
    const { shell, platform, uploader } = puller;
    // Without leave to persist, the position is held in memory. It reads back as 40 while local
    // storage stays empty, and it goes with the sign-out.
    vi.stubGlobal('ZarlenBookLock', { persistAllowed: () => false });
    shell.setPullCursor(40);
    expect([shell.pullCursor(), platform.storage.local.read(CURSOR)]).toEqual([40, null]);
    await uploader.signOut();
    await puller.signIn();
    expect(shell.pullCursor()).toBe(0);
  });
});

test('the position moves with the book that was saved, and never before it', async () => {
  const { shell, network, book, platform, saves } = puller;
  const { local } = platform.storage;
  network.answer('GET /api/sync/pull', feedOf(customers(5), 2));
  // The first save fails. The five records have been merged by then, but neither position may
  // move, or a reload would start behind records that were never stored.
  book.persistNow.mockImplementationOnce(async () => false);
  const heard: string[] = [];
  expect(await shell.pullNow((message) => heard.push(message))).toBe(5);
  expect(heard).toEqual(['Downloaded 2 records…', 'Downloaded 4 records…', 'Downloaded 5 records…']);
  expect([shell.PULL_STATE.bookCursor, local.read(CURSOR)]).toEqual([null, null]);

  expect(await shell.pullNow()).toBe(5);
  // The second run merges the same five records over those in memory, so the book has 5 customers
  // and not 10.
  expect(saves).toEqual([{ position: 5, customers: 5 }]);
  expect(local.read(CURSOR)).toBe('5');
  // Both runs ask for 0, 2 and 4, because the failed save left the position at the start.
  expect(puller.pulls()).toEqual([0, 2, 4, 0, 2, 4]);

  // Pages without changes move it, too, and need no save.
  network.answer('GET /api/sync/pull', { body: { changes: [], cursor: 30, head: 30, has_more: false } });
  expect(await shell.pullNow()).toBe(0);
  expect([saves.length, shell.PULL_STATE.bookCursor, local.read(CURSOR)]).toEqual([1, 30, '30']);
});

// The device notes position 3 in each case. With no position in the book, and no deliberate
// clearing, that note isn't believed and the download starts from 0. A position in the book, or an
// owner who emptied it, makes the empty list genuine and the pull goes on from 3.
test.each([
  { reason: 'the copy is lost', book: null, emptied: false, from: 0 },
  { reason: 'the business is new', book: 3, emptied: false, from: 3 },
  { reason: 'the owner emptied it', book: null, emptied: true, from: 3 },
])('an empty book goes on from $from when $reason', async ({ book, emptied, from }) => {
  puller.network.answer('GET /api/sync/pull', feedOf(customers(4)));
  puller.shell.setPullCursor(3);
  puller.shell.PULL_STATE.bookCursor = book;
  puller.book.clearedDeliberately.mockReturnValue(emptied);
  const onStatus = vi.fn();
  await puller.shell.pullNow(onStatus);
  expect(puller.pulls()).toEqual([from]);
  expect(onStatus.mock.calls[0]?.[0]).toMatch(from === 0 ? /^Rebuilding this device’s copy/ : /^Downloaded/);
});

test('a long way behind, the book is saved every 50 pages and the next run follows at once', async () => {
  puller.network.answer('GET /api/sync/pull', feedOf(customers(120), 1));
  // With one record per page, the call ends after 50 pages and returns its own 50. The remaining
  // 70 come in runs of 50 and 20 that nobody has to ask for.
  expect(await puller.shell.pullNow()).toBe(50);
  await puller.platform.advance(1);
  expect(puller.saves.map(({ position }) => position)).toEqual([50, 100, 120]);
});

test('a download keeps step with that of the device book, which needs the same pages', async () => {
  const { shell, network, platform } = puller;
  const device = { position: 2 };
  const pull = { status: 'pulling' };
  vi.stubGlobal('ZarlenDB', { db: { cursor: () => device.position }, pull });
  network.answer('GET /api/sync/pull', feedOf(customers(7), 2));
  const pulled = shell.pullNow();
  await platform.advance(1_000);
  // The page from 2 has brought this download to 4 while the device book stands at 2, so the
  // request for 4 waits. Raising the device to 4 lets it go out, and the next wait begins at 6.
  expect(puller.pulls()).toEqual([0, 2]);
  device.position = 4;
  await platform.advance(1_000);
  expect(puller.pulls()).toEqual([0, 2, 4]);
  // Whatever becomes of that one, this one comes to its end.
  pull.status = 'error';
  await platform.advance(1_000);
  expect(await pulled).toBe(7);
});

test('a page that a bad line swallows is asked for again, so that a long download comes to its end', async () => {
  const { shell, network, platform, saves } = puller;
  const feed = feedOf(customers(3), 1);
  const proxy = { status: 502, body: '<h1>Bad Gateway</h1>' };
  // Answers are used up in order and the last one repeats: page 0 arrives, cursor 1 meets the 502
  // and then a web page in place of JSON, and the final feed serves both 1 and 2.
  network.answer('GET /api/sync/pull', feed, proxy, { body: '<h1>Welcome to the WiFi</h1>' }, feed);
  const pulled = shell.pullNow();
  await platform.advance(3_000);
  expect(await pulled).toBe(3);
  expect(puller.pulls()).toEqual([0, 1, 1, 1, 2]);
  // The retries stay inside one run, so the whole download is saved once.
  expect(saves).toEqual([{ position: 3, customers: 3 }]);
});

test.each([4, 1200])(
  'what the server said of a record before its upload was answered is read again (%i changes)',
  async (count) => {
    const { shell, network } = puller;
    network.answer('GET /api/sync/pull', feedOf(customers(3)));
    await shell.pullNow();
    // The row shares its uid with the last record of the next feed, and fresh marks it as not yet
    // uploaded. A pull must leave such a row alone, or it would overwrite what was typed.
    const own: Party = { c: 'CUST-1', uid: `customer-${count}`, n: 'Typed here', fresh: true };
    shell.D.customers.push(own);
    network.answer('GET /api/sync/pull', feedOf(customers(count)));
    const pulled = shell.pullNow();
    // Called while the pull is still running, so the wish to read again from 3 must survive that
    // pull's own move of the position.
    const again = shell.readAgainFrom(3);
    await pulled;
    expect(own.n).toBe('Typed here');
    // Stands for the upload's answer. Once the row is no longer fresh, reading again may bring in
    // the server's copy, which was passed over the first time.
    Object.assign(own, { fresh: false, sy: 'now' });
    await again;
    await shell.pullNow();
    // The name is read from the row that was typed here, so the record was merged into that
    // object. The length equals the count, so no second row was added beside it.
    expect([own.n, shell.pullCursor(), shell.D.customers.length]).toEqual([`Customer ${count}`, count, count]);
    expect(shell.PULL_STATE.pullError).toBeNull();
  },
);

test('a list that is cleared while a download waits for the line comes back whole', async () => {
  const { shell, network, platform } = puller;
  network.answer('GET /api/sync/pull', feedOf(customers(2)));
  await shell.pullNow();
  const feed = feedOf(customers(5), 1);
  network.answer('GET /api/sync/pull', feed, { status: 502, body: '' }, feed);
  const pulled = shell.pullNow();
  await platform.settle();
  // The pull began at 2, has brought customer 3 and is waiting to ask again after the 502. If it
  // simply went on from 3 and noted 5, the cleared list would hold customers 4 and 5 and lack the
  // first three.
  shell.D.customers = [];
  shell.PULL_STATE.bookCursor = 0;
  shell.setPullCursor(0);
  await platform.advance(1_000);
  await pulled;
  await shell.pullNow();
  expect(shell.D.customers).toHaveLength(5);
});

test('the pages say that a first download is not at its end, and offer to go on with one that stopped', async () => {
  const { shell, network, platform } = puller;
  shell.root.innerHTML = '<div id="p-pos"></div>';
  const told = () => shell.root.textContent;
  // The answer is held back so that the page can be looked at in the middle of the download. Its
  // release as a 503 then turns the same notice into the one about an interruption.
  const held = heldAnswer({ error: 'Down' }, 503);
  network.answer('GET /api/sync/pull', held.answer, feedOf(customers(2)));
  const pulled = shell.pullNow();
  await platform.advance(3_000);
  expect(told()).toContain('Your books are still downloading.');
  held.release();
  await pulled;
  expect(told()).toContain('was interrupted');
  // The button starts a pull that gets the second answer, and the notice goes once that one has
  // ended well.
  shell.root.querySelector<HTMLButtonElement>('.btn')?.click();
  await platform.settle();
  expect(told()).toBe('');
});

// The first record belongs to another business. The second has row 9 on a page whose cursor says
// 2, so accepting it would put the list ahead of the position.
test.each([
  ['Foreign tenant in sync response', newCustomer(2, { tenant_id: 'another' })],
  ['Sync row exceeds the page cursor', newCustomer(9)],
])('a page with a fault moves nothing: %s', async (reason, change) => {
  const { shell, network, book, saves } = puller;
  const page = { changes: [change], cursor: 2, head: 2, has_more: false };
  network.answer('GET /api/sync/pull', { body: page }, feedOf(customers(1)));
  expect(await shell.pullNow()).toBe(0);
  expect(console.warn).toHaveBeenCalledWith('[pull] download failed:', reason);
  expect([shell.D.customers, saves, shell.pullCursor()]).toEqual([[], [], 0]);
  // The screens say so until a pull went well.
  expect([shell.PULL_STATE.pullError, book.syncUI.mock.calls.length]).toEqual([reason, 1]);
  await shell.pullNow();
  expect(shell.PULL_STATE.pullError).toBeNull();
});

// The wait is retry_after in seconds plus 250 ms, at most a minute: 5 gives 5,250, while 100 would
// give 100,250 and is cut to 60,000. Without a number it counts as 2 seconds.
test.each([
  [{ retry_after: 5 }, 5_250],
  [{ retry_after: 100 }, 60_000],
  [{}, 2_250],
])('refused with %j for asking too often, it asks again after %i ms', async (body, ms) => {
  const { shell, network, platform } = puller;
  network.answer('GET /api/sync/pull', { status: 429, body });
  await shell.pullNow();
  // A pull asked for by hand still goes out during the wait. Both are refused, yet the count of 3
  // at the end shows that they leave one retry between them and not two.
  await shell.pullNow();
  network.answer('GET /api/sync/pull', feedOf([]));
  await platform.advance(ms - 1);
  expect(puller.pulls()).toHaveLength(2);
  await platform.advance(60_000);
  expect(puller.pulls()).toHaveLength(3);
});

test('whoever asks during a pull shares it, and one more follows', async () => {
  const { shell, network } = puller;
  const held = heldAnswer({ changes: [], cursor: 0, head: 0, has_more: false });
  network.answer('GET /api/sync/pull', held.answer, feedOf(customers(2)));
  const calls = [shell.pullNow(), shell.pullNow(), shell.pullNow()];
  held.release();
  // The held pull brings nothing, so the 2 comes from the one that follows. The callers wait for
  // that second pull, the first caller included.
  expect(await Promise.all(calls)).toEqual([2, 2, 2]);
  expect(puller.pulls()).toHaveLength(2);
});

test.each(['page', 'save'])('a business that goes during a %s leaves nothing to the next', async (when) => {
  const { shell, network, book, platform, uploader } = puller;
  const held = heldAnswer({ changes: customers(7), cursor: 7, head: 7, has_more: false });
  const nextId = 'b'.repeat(36);
  const next = { ...me, tenant_id: nextId };
  network.answer('POST /api/auth/switch-shop', { body: { user: next } });
  network.answer('GET /api/auth/me', { body: next });
  // Does by hand what a change of business does to the shell: the session moves on, the list and
  // the book's position are emptied, and the store key names the next business.
  const leave = async () => {
    await uploader.switchShop(nextId);
    shell.D.customers = [];
    shell.PULL_STATE.bookCursor = null;
    shell.STORE_STATE.STORE_KEY = `dodevav_book_v1:${nextId}`;
  };
  const nextFeed = feedOf([newCustomer(1, { tenant_id: nextId })]);
  network.answer('GET /api/sync/pull', held.answer, nextFeed);
  if (when === 'save') {
    // The business changes while the old one's save is running, and that save still reports
    // success. The old pull must notice the change afterwards and not note its position 7.
    book.persistNow.mockImplementationOnce(async () => {
      await leave();
      return true;
    });
  }
  const old = shell.pullNow();
  await platform.settle();
  if (when === 'page') await leave();
  const own = shell.pullNow();
  held.release();
  await old;
  // In this case the second call was made before the business changed, so it belongs to the old
  // one. The next business needs a pull of its own.
  if (when === 'save') await shell.pullNow();
  await own;
  expect(platform.storage.local.read(businessKey(businessKeys.pullCursor, nextId))).toBe('1');
  expect(shell.D.customers.map(({ c }) => c)).toEqual(['customer-1']);
  expect(platform.storage.local.read(CURSOR)).toBeNull();
});

test('nothing arrives in a book that is still being read', async () => {
  puller.network.answer('GET /api/sync/pull', feedOf(customers(1)));
  // Zero comes back without a request: a page merged now could be lost when the stored book is put
  // in place.
  puller.book.bookIsOpen.mockReturnValue(false);
  expect([await puller.shell.pullNow(), puller.pulls()]).toEqual([0, []]);
});

describe('by itself,', () => {
  const tickets = () => puller.network.requests.filter(({ path }) => path === '/api/sync/events/ticket').length;
  const newest = () => FakeLine.lines.at(-1);

  // The pull answer is set before the automatic part starts, and settling lets the ticket arrive,
  // so each test below begins with one line open and no pull made.
  beforeEach(async () => {
    puller.network.answer('POST /api/sync/events/ticket', { body: { ticket: 'a/b' } });
    puller.network.answer('GET /api/sync/pull', feedOf([]));
    puller.shell.startAutoPull();
    puller.shell.openSyncStream();
    await puller.platform.settle();
  });

  test('a change on another device is pulled at once', async () => {
    expect(FakeLine.lines.map(({ url }) => url)).toEqual(['/api/sync/events?ticket=a%2Fb']);
    newest()?.tell('change');
    await puller.platform.settle();
    expect(puller.pulls()).toHaveLength(1);
    expect(puller.book.refreshFromLedger).toHaveBeenCalledOnce();
    expect(puller.book.learnTaxAfresh).not.toHaveBeenCalled();
    newest()?.tell('tax');
    // Checked without settling: news about tax is passed on within the event itself.
    expect(puller.book.learnTaxAfresh).toHaveBeenCalledOnce();
  });

  test('an answer of the server stays the newest for a minute, while the line stands and tells nothing', async () => {
    const answered = () => puller.shell.untilNews();
    // Taken before the line has opened, so nothing could have told of a change in the meantime.
    // Opening the line later doesn't make such an answer count as the newest.
    const unheard = answered();
    newest()?.tell('open');
    expect([unheard(), answered()()]).toEqual([false, true]);
    // The error stands last because it breaks the line. The two seconds after the loop let a new
    // one open for the check of the full minute.
    for (const news of ['change', 'tax', 'error'] as const) {
      const isNewest = answered();
      newest()?.tell(news);
      expect([news, isNewest()]).toEqual([news, false]);
    }
    await puller.platform.advance(2_000);
    newest()?.tell('open');
    const isNewest = answered();
    await puller.platform.advance(59_000);
    expect(isNewest()).toBe(true);
    await puller.platform.advance(1_000);
    expect(isNewest()).toBe(false);
  });

  test('changes on another device wait for a pause of whoever sells here, and then come together', async () => {
    let endWork = () => {};
    const work = new Promise<void>((resolve) => {
      endWork = resolve;
    });
    // The mock holds back a single call. No pull after two changes therefore means that the second
    // one joined the wait and didn't go ahead by itself.
    puller.book.untilPause.mockReturnValueOnce(work);
    for (const _ of [1, 2]) {
      newest()?.tell('change');
      await puller.platform.settle();
    }
    expect(puller.pulls()).toHaveLength(0);
    endWork();
    await puller.platform.settle();
    expect(puller.pulls()).toHaveLength(1);
  });

  test('an outage of an hour ends by itself, whether the line breaks or no ticket comes', async () => {
    const { network, platform } = puller;
    // Fixes the random share of the delay, so that the waits below come out at exact seconds.
    vi.spyOn(platform.random, 'fraction').mockReturnValue(0.5);
    newest()?.tell('error');
    network.answer('POST /api/sync/events/ticket', { status: 503, body: {} });
    // The wait doubles from 2 seconds up to 32, and the next step of 64 is cut to 60, where it
    // stays. Checking one millisecond before and then at the moment itself pins each wait from
    // both sides.
    for (const seconds of [2, 4, 8, 16, 32, 60, 60]) {
      const before = tickets();
      await platform.advance(seconds * 1_000 - 1);
      expect(tickets()).toBe(before);
      await platform.advance(1);
      expect(tickets()).toBe(before + 1);
    }
    await platform.advance(3_600_000);
    network.answer('POST /api/sync/events/ticket', { body: { ticket: 'new' } });
    while (FakeLine.lines.length < 2) await platform.advance(1_000);
    // An upload that hung on the old line holds up nothing that was written since.
    network.answer('POST /api/sync/handshake', () => new Promise(() => {}));
    // The expectation is attached before the clock moves, so that the rejection has a handler when
    // it comes. It is awaited further down.
    const hung = expect(puller.uploader.handshake()).rejects.toMatchObject({ code: 'REQUEST_TIMEOUT' });
    await platform.advance(10_000);
    const before = puller.pulls().length;
    newest()?.tell('open');
    await platform.settle();
    expect([FakeLine.lines.length, puller.pulls().length]).toEqual([2, before + 1]);
    await hung;
    expect(puller.book.autoUpload).toHaveBeenCalledOnce();
    // The open line has reset the waits: the next try comes after 2 seconds again, not after 60.
    newest()?.tell('error');
    await platform.advance(2_000);
    expect(FakeLine.lines).toHaveLength(3);
  });

  test('a line that fell silent is opened anew', async () => {
    const { platform } = puller;
    for (const sign of ['open', 'alive', 'alive'] as const) {
      newest()?.tell(sign);
      await platform.advance(30_000);
    }
    // Ninety seconds have passed, but no more than 30 since the last sign. Another 15 make 45
    // seconds of silence, and the line is closed and replaced.
    expect(FakeLine.lines).toHaveLength(1);
    await platform.advance(15_000);
    expect(FakeLine.lines.map(({ isClosed }) => isClosed)).toEqual([true, false]);
  });

  test('the line gives way to a print that waits for it, and is opened again afterwards', async () => {
    const { platform } = puller;
    newest()?.tell('open');
    // The line closes within the event, which frees its connection for the print, and comes back
    // 10 seconds later.
    send(platform.page, 'zarlen:print-waits');
    expect(newest()?.isClosed).toBe(true);
    await platform.advance(9_000);
    expect(FakeLine.lines).toHaveLength(1);
    await platform.advance(1_000);
    expect(FakeLine.lines).toHaveLength(2);
  });

  test('a page that nobody sees has no line, whatever asks for it: many of them would take all connections', async () => {
    const { platform, shell } = puller;
    platform.turn('hidden');
    // Asking for a line on a hidden page opens none: the count stays at 1 until the page is
    // visible again.
    shell.openSyncStream();
    await platform.settle();
    expect([newest()?.isClosed, FakeLine.lines.length]).toEqual([true, 1]);
    platform.turn('visible');
    await platform.settle();
    expect([newest()?.isClosed, FakeLine.lines.length]).toEqual([false, 2]);
  });

  test('a sign-out ends the line for good, also one that is being opened', async () => {
    const { network, platform, shell, uploader } = puller;
    newest()?.tell('error');
    // The ticket for the reopened line is held over the sign-out and the new sign-in. When it
    // arrives it belongs to a session that has ended, so no line with 'late' may appear in the
    // list.
    const held = heldAnswer({ ticket: 'late' });
    network.answer('POST /api/sync/events/ticket', held.answer, { body: { ticket: 'next' } });
    await platform.advance(2_000);
    await uploader.signOut();
    shell.closeSyncStream();
    await puller.signIn();
    shell.startAutoPull();
    held.release();
    await platform.settle();
    newest()?.tell('open');
    await platform.advance(120_000);
    expect(FakeLine.lines.map(({ url }) => url.split('=')[1])).toEqual(['a%2Fb', 'next']);
    shell.closeSyncStream();
    expect(FakeLine.lines.every(({ isClosed }) => isClosed)).toBe(true);
  });

  // The four numbers follow the order of the occasions below: back online, page visible, a quarter
  // of an hour, line open. With autoPull off, the second and third still pull. With online off,
  // none does.
  test.each([
    { setting: 'nothing', pulls: [1, 1, 1, 1] },
    { setting: 'autoPull', pulls: [0, 1, 1, 0] },
    { setting: 'online', pulls: [0, 0, 0, 0] },
  ] as const)('with $setting off it pulls $pulls times', async ({ setting, pulls }) => {
    const { platform, shell } = puller;
    if (setting !== 'nothing') shell.S[setting] = false;
    const occasions = [
      () => platform.page.window.dispatchEvent(new Event('online')),
      () => platform.turn('visible'),
      () => platform.advance(15 * 60_000),
      () => newest()?.tell('open'),
    ];
    // Pulls add up over the occasions, so the number before each one is subtracted to get its own
    // share.
    const counts: number[] = [];
    for (const happen of occasions) {
      const before = puller.pulls().length;
      await happen();
      await platform.settle();
      counts.push(puller.pulls().length - before);
    }
    expect(counts).toEqual(pulls);
  });
});

// Each row after the first adds a single sign, and one is enough. Where the device can't tell,
// with an unreadable queue or a book still being read, the answer is true, so that an unknown book
// isn't taken for an empty device.
test.each([
  { what: 'nothing', holds: false },
  { what: 'a position', position: '7', holds: true },
  { what: 'kept records', kept: '[]', holds: true },
  { what: 'a customer', customers: 1, holds: true },
  { what: 'a device book that has pulled', cursor: 3, holds: true },
  { what: 'a waiting sale', outbox: 1, holds: true },
  { what: 'a queue that can’t be read', outbox: undefined, holds: true },
  { what: 'a book that is still being read', isOpen: false, holds: true },
])('a device with $what holds a book: $holds', ({ position, kept, isOpen = true, holds, cursor = 0, ...more }) => {
  const { shell, platform, book } = puller;
  const { local } = platform.storage;
  if (position) local.write(CURSOR, position);
  if (kept) local.write(businessKey(businessKeys.quarantineIndex, identity.tenantId), kept);
  if (more.customers) shell.D.customers.push({ c: 'C1', n: 'Ali' });
  book.bookIsOpen.mockReturnValue(isOpen);
  // Asks whether the key is there, since a default would turn the undefined of the unreadable
  // queue into 0 and make that row the same as the first.
  const n = 'outbox' in more ? more.outbox : 0;
  vi.stubGlobal('ZarlenDB', { db: { cursor: () => cursor } });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { raw: () => ({ get: () => ({ n }) }) });
  expect(globalThis.__zarlenDeviceHoldsBook?.()).toBe(holds);
});
