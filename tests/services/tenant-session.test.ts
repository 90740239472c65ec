/*
 * Checks how a page passes from one signed-in business to the next. Activating an identity first
 * releases the last one: its values are saved, its sync stopped and its context cleared, and only
 * then is its book flushed and closed and the new business announced. A generation number tells
 * such changes apart, and a sign-out event can cut in at any point. The tests write each step into
 * one shared list, so most checks are about order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTenantSession, type TenantSession } from '../../public/services/tenant-session.ts';
import { listen, send } from '../../public/shared/events.ts';
import { karim, otherShop } from '../fakes/karim.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

let platform: FakePlatform;
let session: TenantSession;
/** What happened, in order. */
let steps: string[];

beforeEach(() => {
  steps = [];
  platform = fakePlatform();
  // Generation and context are read at the moment the event is heard, so the text shows what other
  // listeners would find then.
  listen(platform.page, 'zarlen:tenant-reset', () =>
    steps.push(`reset ${session.generation()} ${session.context()?.tenantId ?? 'nobody'}`),
  );
  listen(platform.page, 'zarlen:tenant-active', (identity) => steps.push(`active ${identity.tenantId}`));
  session = createTenantSession(platform);
});

afterEach(() => vi.unstubAllGlobals());

function openBook(flush: () => Promise<boolean>) {
  const db = { flush, close: vi.fn(() => steps.push('close')) };
  const [pull, push] = [{ offline: false }, { offline: false }];
  // The encrypted flag is there to show that a release empties the other fields but leaves this
  // one.
  vi.stubGlobal('ZarlenDB', { db, pull, push, sync: { destroy: () => steps.push('stop sync') }, encrypted: true });
  return { db, pull, push };
}

test('a business keeps its values under keys of its own', async () => {
  expect(() => session.key('x')).toThrow('Sign in before opening this business’s saved books');
  await session.activate({ ...karim, tenantId: 'a:b/c' });
  // Escaping keeps a colon inside a business's id from looking like the one that separates it from
  // the key.
  expect(session.key('x')).toBe('x:a%3Ab%2Fc');
});

test('another business gets the page only after the last one is off it, saved and closed', async () => {
  await session.activate(karim);
  // Pushing returns the new length, so the comparison records the step and reports a successful
  // save at once.
  const { pull, push } = openBook(async () => steps.push('flush') > 0);
  vi.stubGlobal('ZarlenOpeningBooks', { persistNow: async () => steps.push(`save ${session.context()?.tenantId}`) });
  steps.length = 0;

  // Not awaited yet: the checks up to the await cover what has happened before control first comes
  // back, when the old business must already be off the page.
  const switching = session.activate(otherShop);
  expect(steps).toEqual(['save shop-1', 'stop sync', 'reset 2 nobody']);
  expect(globalThis.ZarlenDB).toEqual({ db: null, sync: null, pull: null, push: null, encrypted: true });
  // The old pull and push objects are switched offline as well, for code that still holds them
  // after the globals are emptied.
  expect([pull.offline, push.offline]).toEqual([true, true]);
  expect(globalThis.__ZARLEN_CANONICAL_BOOT__).toEqual({ state: 'signed-out', reason: null });
  await switching;
  expect(steps.slice(3)).toEqual(['flush', 'close', 'active shop-2']);
});

test('signing in again as the same person in the same role disturbs nothing', async () => {
  await session.activate(karim);
  const before = session.context();
  // A new timezone doesn't make another person, so even the context object stays the same; an
  // incomplete identity is refused before anything is touched.
  await session.activate({ ...karim, timezone: 'UTC' });
  await expect(session.activate({ ...otherShop, currency: '' })).rejects.toThrow(
    'Incomplete authenticated tenant identity',
  );
  expect(session.context()).toBe(before);
  expect(steps).toEqual(['reset 1 nobody', 'active shop-1']);
  await session.activate({ ...karim, role: 'accountant' });
  expect(session.context()?.role).toBe('accountant');
  expect(steps.slice(2)).toEqual(['reset 2 nobody', 'active shop-1']);
});

test('a page without a business forgets the last one while the server says who comes, and only once', async () => {
  expect(session.forgetAhead()).toBe(true);
  expect([session.generation(), session.context()]).toEqual([0, null]);
  await session.activate(karim, true);
  // The reset was already told with generation 0, so this activation doesn't repeat it.
  expect(steps).toEqual(['reset 0 nobody', 'active shop-1']);
  expect([session.generation(), session.forgetAhead()]).toEqual([1, false]);
  // The forgetting ahead is used up by now, so the same call brings a full reset.
  await session.activate(otherShop, true);
  expect(steps.slice(2)).toEqual(['reset 2 nobody', 'active shop-2']);
});

test('only the latest of two sign-ins holds, and a sign-out ends both', async () => {
  const overtaken = session.activate(karim);
  const latest = session.activate(otherShop);
  await expect(overtaken).rejects.toThrow('Session changed during activation');
  await latest;
  expect(session.context()?.tenantId).toBe('shop-2');

  const ended = session.activate(karim);
  send(platform.page, 'zarlen:session-cleared');
  await expect(ended).rejects.toThrow('Session changed during activation');
  expect(session.context()).toBeNull();
});

test('an ended session takes what could sign in again, never the saved books', async () => {
  const { local, session: tab } = platform.storage;
  for (const key of ['zarlen_cached_auth', 'auth_token', 'dodevav_profile', 'dodevav_book_v1:shop-1']) {
    local.write(key, 'x');
  }
  tab.write('zarlen_auth_context', 'x');
  // Storage that refuses must hold up neither the rest of the clean-up nor the reset; the second
  // event clears what was left in the tab.
  tab.refuses = 'everything';
  send(platform.page, 'zarlen:session-cleared');
  expect(local.keys()).toEqual(['dodevav_book_v1:shop-1']);
  expect(steps).toEqual(['reset 1 nobody']);
  tab.refuses = 'nothing';
  send(platform.page, 'zarlen:session-cleared');
  expect(tab.keys()).toEqual([]);
});

test('a save that fails for a moment is tried again before the book is closed', async () => {
  const answers = [false, false, true];
  openBook(async () => answers.shift() ?? false);
  const released = session.release();
  // After 250 ms the save hasn't succeeded, so the book must still be open; two failures come
  // before the success.
  await platform.advance(250);
  expect(steps).not.toContain('close');
  await platform.advance(1_000);
  await released;
  expect(answers).toEqual([]);
  expect(steps).toContain('close');
});

// A save that merely reports false ends in a quiet release and one console error. One that throws
// passes its error to the caller, so nothing is logged, but the book is closed either way.
test.each([
  ['reports no success', async () => false, undefined],
  ['breaks', () => Promise.reject(new Error('disk gone')), 'disk gone'],
])('a book whose save %s is closed in the end, and somebody is told', async (_, flush, failure) => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  openBook(flush);
  // Caught before time moves on, so the rejection already has a handler when it comes.
  const released = session.release().catch((error) => error.message);
  await platform.advance(10_000);
  expect(await released).toBe(failure);
  expect(steps).toContain('close');
  expect(report).toHaveBeenCalledTimes(failure ? 0 : 1);
});

test('a sync that breaks while it stops keeps nobody signed in', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await session.activate(karim);
  const destroy = () => {
    throw new Error('already stopped');
  };
  vi.stubGlobal('ZarlenDB', { db: null, pull: null, push: null, sync: { destroy } });
  await session.release();
  expect(session.context()).toBeNull();
  expect(globalThis.ZarlenDB?.sync).toBeNull();
});

test('after a sign-out the next sign-in waits until the book is closed', async () => {
  await session.activate(karim);
  let saved = (_: boolean) => {};
  // The save hangs until the test calls saved, which holds the release open between the sign-out
  // and the close.
  openBook(() => new Promise((resolve) => (saved = resolve)));
  send(platform.page, 'zarlen:session-cleared');
  const again = session.activate(karim);
  // Everything that can run has run by now, so the empty context shows that the sign-in is really
  // waiting.
  await platform.settle();
  expect(session.context()).toBeNull();
  saved(true);
  await again;
  expect(steps.slice(-2)).toEqual(['close', 'active shop-1']);
});
