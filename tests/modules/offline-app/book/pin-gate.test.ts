// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fmt } from '../../../../public/core/fmt.ts';
import { send } from '../../../../public/shared/events.ts';
import { karim } from '../../../fakes/karim.ts';
import { BOOK, newBrowser, openPage, openShop, type Page, PIN } from '../owner.ts';

/**
 * One mock serves the whole file, and tests expect exactly one call of it, so its calls are
 * cleared before each test.
 */
const reload = vi.fn();
const MINUTE = 60_000;

beforeEach(() => {
  newBrowser();
  reload.mockClear();
  vi.stubGlobal('location', { reload });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

function touch({ platform }: Page) {
  platform.page.window.dispatchEvent(new Event('pointerdown'));
}

/**
 * Gives back what the gate complains of, where an empty string means that the PIN was taken.
 * `again` is for a gate that sets a PIN and wants it twice; a gate that only asks for the PIN gets
 * one value.
 */
async function answer(page: Page, pin: string, again?: string) {
  page.type(pin, again);
  page.press('#pinGo');
  await page.platform.settle();
  return page.text('#pinErr');
}

test('a browser keeps the books for the open page, and says so until a PIN is set', async () => {
  const page = openPage();
  await page.session.activate(karim);
  await vi.waitFor(() => expect(page.text('#bookPinOffer p')).toContain('only while this browser is open'));
  await page.shell.persistNow();
  expect(page.text('#lockStat')).toContain('only while this browser is open');
  send(page.platform.page, 'zarlen:route-change');
  page.platform.page.window.dispatchEvent(new Event('offline'));
  expect(page.text('#toast')).toContain('You are offline and have no PIN');
  // One millisecond short of six seconds the warning must still be on the screen, so there is time
  // to read it.
  await page.platform.advance(5_999);
  expect(page.shell.$('#toast.on')).not.toBeNull();

  // Stands in for the device database and reports at once that the book is written. A later test
  // holds this promise open instead.
  const rewriteNow = vi.fn(async () => true);
  vi.stubGlobal('ZarlenDB', { db: { rewriteNow } });
  // The position of the download before the PIN is set. The same 7 has to be noted once the book
  // is rewritten.
  page.pull.position = 7;
  page.press('#bookPinOffer .btn');
  expect(page.gate()).toBe('Set a PIN for this device');
  // Three answers go to the same open gate: five characters are one too few even when both entries
  // agree, six that differ are refused, and the third pair closes the gate.
  expect(await answer(page, '12345', '12345')).toBe('Use at least 6 characters.');
  expect(await answer(page, PIN, '482917')).toBe('The two PINs do not match.');
  expect(await answer(page, PIN, PIN)).toBe('');
  expect(page.gate()).toBeNull();
  // The two refused answers must not have rewritten anything, so one call in all is right.
  expect(rewriteNow).toHaveBeenCalledOnce();
  // Without it the next start would download all goods once more.
  expect(page.pull.noted).toHaveBeenCalledWith(7);
  expect(page.platform.storage.local.readJson(BOOK)).toHaveProperty('sealed');
  expect(page.text('#lockStat')).toBe('A PIN is needed to open the books on this device.');
  expect(page.shell.$('#bookPinOffer')).toBeNull();
});

test('nobody waits for a large book that was never kept here, and it is called sealed once it is', async () => {
  const page = openPage();
  await page.session.activate(karim);
  await page.platform.settle();
  // The promise of `rewriteNow` is resolved by hand through `store`, so the test decides how long
  // the writing of the book lasts.
  let store = (_: true) => {};
  const rewriteNow = () =>
    new Promise<true>((resolve) => {
      store = resolve;
    });
  vi.stubGlobal('ZarlenDB', { db: { rewriteNow } });
  page.press('#lockSet');
  await answer(page, PIN, PIN);
  // A whole second passes while the book is still being written. The gate has to be gone without
  // an error by then, and the message may speak only of saving, not of a sealed book.
  await page.platform.advance(1_000);
  expect([page.text('#pinErr'), page.gate()]).toEqual(['', null]);
  expect(page.text('#toast')).toContain('being saved on this device');
  // Only now is the writing done, and only now may the message change to say that the books are
  // sealed.
  store(true);
  await page.platform.settle();
  expect(page.text('#toast')).toBe('PIN set. The books on this device are sealed.');
});

test('a PIN whose books could not be sealed yet is not called done', async () => {
  const page = await openShop();
  page.press('#lockSet');
  // This save fails once although its result says `sealed`. The gate must go by `ok`: it shows the
  // error and stays open, so the person can try again.
  vi.spyOn(page.vault, 'save').mockResolvedValueOnce({ ok: false, wrote: [], failed: [], saved_at: '', sealed: true });
  expect(await answer(page, '654321', '654321')).toContain('aren’t saved with it yet');
  expect(page.gate()).toBe('Change PIN');
});

test('wrong PINs are refused, and the person learns when to try again', async () => {
  const page = await (await openShop()).reload();
  await page.session.activate(karim);
  await vi.waitFor(() => expect(page.gate()).toBe('Enter your PIN'));
  // The first four wrong answers bring only the plain refusal; the fifth adds a time to wait for.
  for (const _ of [1, 2, 3, 4]) expect(await answer(page, 'guess!')).toBe('That PIN is not correct');
  // The wait is 30 seconds, and the time told is rounded up to a full minute, so it never lies
  // before the end of the wait. A fifth wrong answer at 10:00:40 ends its wait at 10:01:10 and
  // tells 10:02.
  const nextMinute = Math.ceil((page.platform.clock.now() + 30_000) / MINUTE) * MINUTE;
  const until = fmt.time(new Date(nextMinute).toISOString());
  expect(await answer(page, 'guess!')).toBe(`That PIN is not correct. You can try again at ${until}.`);
  // The refused PIN is cleared from the field, while the gate itself stays.
  expect(page.shell.$<HTMLInputElement>('#pinIn')?.value).toBe('');
  expect(page.gate()).toBe('Enter your PIN');
});

test('a gate that is shown already keeps what is typed into it', async () => {
  const page = await openShop();
  page.lock.lock();
  expect(page.gate()).toBe('Enter your PIN');
  page.type('4829');
  // Locking again must not draw the gate anew, or the four digits typed so far would be lost.
  page.lock.lock();
  expect(page.shell.$<HTMLInputElement>('#pinIn')?.value).toBe('4829');
});

test('the books lock after fifteen minutes without a touch', async () => {
  const page = await openShop();
  // The touch in minute 14 starts the fifteen minutes afresh. The books are therefore still open
  // one millisecond before minute 29 and lock exactly at it; without the restart they would have
  // locked at minute 15.
  await page.platform.advance(14 * MINUTE);
  touch(page);
  await page.platform.advance(15 * MINUTE - 1);
  expect(page.lock.locked()).toBe(false);
  await page.platform.advance(1);
  expect(page.lock.locked()).toBe(true);
  expect(reload).toHaveBeenCalledOnce();
  expect(page.gate()).toBe('Enter your PIN');
});

test('books that can’t be saved stay open, and are locked as soon as they can', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const page = await openShop();
  // A flush that resolves to false means that the book could not be written. Locking now would put
  // the unsaved part at risk, so the lock gives way and a message says so.
  const flush = vi.fn(async () => false);
  vi.stubGlobal('ZarlenDB', { db: { flush } });
  await page.platform.advance(15 * MINUTE);
  expect(page.text('#toast')).toBe('The books could not be saved, so they were left open. Try again.');
  expect(page.lock.locked()).toBe(false);
  // The next try comes within one minute and needs no further fifteen minutes of rest.
  flush.mockResolvedValue(true);
  await page.platform.advance(MINUTE);
  expect(page.lock.locked()).toBe(true);
});

test('the lock of the More screen asks for a PIN where there is none', async () => {
  const page = openPage();
  // The same call has three outcomes in this test: without a session it only shows a message, with
  // a session but no PIN it opens the gate that sets one, and with a PIN it locks, which reloads
  // the page.
  page.shell.lockAppFromMore();
  expect(page.text('#toast')).toBe('Sign in to this business before setting a PIN');
  await page.session.activate(karim);
  page.shell.lockAppFromMore();
  expect(page.gate()).toBe('Set a PIN for this device');
  expect(await answer(page, PIN, PIN)).toBe('');
  page.shell.lockAppFromMore();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
});
