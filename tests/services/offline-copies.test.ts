/*
 * Copies of server reads are written, recalled, labelled on the page and dropped here, through the
 * HTTP client in the first test and on the copies service itself in later ones. The fixture puts a
 * new IndexedDB, a configured book lock, a document with one visible page and the service into
 * globals, and tests swap those globals to change what may be kept. The id of the visible page
 * tells the service which screen is open, so show comes before a read that should leave a copy.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { Window } from 'happy-dom';
import { expect, vi } from 'vitest';
import { createBookLock } from '../../public/services/book/book-lock.ts';
import { createOfflineCopies, OFFLINE_COPY_PATH } from '../../public/services/offline-copies.ts';
import type { BookLock } from '../../public/shared/book-lock.ts';
import { send } from '../../public/shared/events.ts';
import type { OfflineCopies } from '../../public/shared/offline-copies.ts';
import { test as base, type Page } from './api/client.ts';

interface Device {
  page: Page;
  lock: BookLock;
  copies: OfflineCopies;
  /** Shows a page of the shell. */
  show(id: string): void;
  /** The same device after a reload. */
  reload(): OfflineCopies;
}

const test = base.extend('device', async ({ page }): Promise<Device> => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  const lock = createBookLock(page);
  vi.stubGlobal('ZarlenBookLock', lock);
  await lock.configure('shop');
  const { document } = new Window();
  document.body.innerHTML = '<div id="zarlenRoot"><section class="page on" id="p-dashboard"><h1></h1></section></div>';
  vi.stubGlobal('document', document);
  // A second service on the same page shares the database but not the first one's memory, so it
  // can recall only what was really stored.
  const reload = () => createOfflineCopies(page);
  const copies = reload();
  vi.stubGlobal('ZarlenOfflineCopies', copies);
  return {
    page,
    lock,
    copies,
    reload,
    show(id) {
      const section = document.querySelector('.page');
      if (section) section.id = `p-${id}`;
    },
  };
});

test('a read that fails is answered from its copy on the screens that keep them', async ({ device }) => {
  const { page, show } = device;
  const [march, april] = ['/reports/sales?from=2026-03-01', '/reports/sales?from=2026-04-01'];
  page.network.answer('GET /api/reports/sales', { body: { total: '5.00' } });
  show('detailedreports');
  await page.client.getFromServer(march);
  // Pending work has to finish before the network is cut, or the copy of March might not be there
  // yet.
  await page.settle();

  page.network.cut();
  const heard = page.hear('zarlen:offline-copy');
  // A failure is turned into a value, so answers and errors are compared in the same way. The
  // clock moves while the read is under way, because fake time passes only when it is advanced.
  const ask = async (path: string) => {
    const answer = page.client.getFromServer(path).catch((error: unknown) => error);
    await page.advance(1_000);
    return answer;
  };
  const copy = await ask(march);
  expect([copy, page.client.referenceReadSource(copy)]).toEqual([{ total: '5.00' }, 'offline-copy']);
  expect(heard).toEqual([
    { name: 'zarlen:offline-copy', detail: { path: march, saved_at: '2026-03-02T09:00:00.000Z' } },
  ]);
  // April was not read online, so a screen that keeps copies reports that one is missing. The
  // dashboard gives the plain offline error even for March, whose copy exists.
  expect(await ask(april)).toMatchObject({ code: 'OFFLINE_COPY_MISSING', status: 0 });
  show('dashboard');
  expect(await ask(march)).toMatchObject({ code: 'DEVICE_OFFLINE' });
});

test('a page of copies says so, with the time of the oldest, until the server answers', async ({ device }) => {
  const { page, copies, show } = device;
  show('stockadj');
  const label = () => document.querySelector('.page > :first-child[role="status"]');
  const served = (saved_at: string) => send(page.page, 'zarlen:offline-copy', { path: '/stock', saved_at });
  // The times come out of order, so 09:00 can't win by being the first or the last one served.
  for (const hour of ['11', '09', '10']) served(`2026-03-02T${hour}:00:00.000Z`);
  expect(label()?.getAttribute('data-offline-copy')).toBe('2026-03-02T09:00:00.000Z');
  expect(label()?.textContent).toMatch(/^Offline copySaved .*2026.*, the last time this was opened online\./);
  await copies.rememberCopy('/stock', []);
  expect(label()).toBeNull();

  served('2026-03-02T09:00:00.000Z');
  page.signOut();
  expect(label()).toBeNull();
});

test('the book lock decides what is kept, and copies belong to their person and business', async ({ device }) => {
  const { page, lock, copies, reload } = device;
  await copies.rememberCopy('/stock', ['in memory']);
  // Without a PIN the copy stays in memory: the service that took it recalls it, a reloaded one
  // gets null.
  expect([await copies.recallCopy('/stock'), await reload().recallCopy('/stock')]).toMatchObject([
    { data: ['in memory'] },
    null,
  ]);

  await lock.setPin('482916');
  await copies.rememberCopy('/stock', ['sealed']);
  for (const own of [copies, reload()]) expect(await own.recallCopy('/stock')).toMatchObject({ data: ['sealed'] });
  page.signIn('owner');
  // Only the user id changes while the business stays the same, so the null that follows is due to
  // the person.
  Object.assign(globalThis.ZarlenTenantSession?.context() ?? {}, { userId: 'bilal' });
  expect(await copies.recallCopy('/stock')).toBeNull();
  page.signIn('owner');
  lock.lock();
  expect([copies.canKeepCopies(), await copies.recallCopy('/stock')]).toEqual([false, null]);
});

test('a copy from before the device sealed is not served', async ({ device }) => {
  const { lock, copies } = device;
  vi.stubGlobal('ZarlenBookLock', undefined);
  await copies.rememberCopy('/stock', ['plain']);
  expect(await copies.recallCopy('/stock')).toMatchObject({ data: ['plain'] });
  vi.stubGlobal('ZarlenBookLock', lock);
  await lock.setPin('482916');
  expect(await copies.recallCopy('/stock')).toBeNull();
});

test('too large an answer is not kept, and the oldest of too many copies goes', async ({ device }) => {
  const { page, copies } = device;
  vi.stubGlobal('ZarlenBookLock', undefined);
  // JSON puts two quotes around a string, so two characters are taken off to make the serialised
  // text exactly the length asked for. 2,000,000 is kept and 2,000,001 is not.
  const ofLength = (length: number) => 'x'.repeat(length - 2);
  await copies.rememberCopy('/stock', ofLength(2_000_001));
  expect(await copies.recallCopy('/stock')).toBeNull();
  await copies.rememberCopy('/stock', ofLength(2_000_000));
  // These 399 copies and /stock make 400. The millisecond between them gives each its own time,
  // which settles which is the oldest.
  for (let at = 1; at < 400; at += 1) {
    await page.advance(1);
    await copies.rememberCopy(`/stock/${at}`, at);
  }
  await page.advance(1);
  // Writing /stock again renews its time without adding a copy, so /stock/1 becomes the oldest and
  // still stays. The copy for /stock/400 is the 401st and pushes it out.
  await copies.rememberCopy('/stock', 'again');
  expect(await copies.recallCopy('/stock/1')).not.toBeNull();
  await copies.rememberCopy('/stock/400', 400);
  expect([await copies.recallCopy('/stock/1'), await copies.recallCopy('/stock')]).toMatchObject([
    null,
    { data: 'again' },
  ]);
});

test('a screen that is loaded out of sight keeps what it reads, and counts it', async ({ device }) => {
  const { copies } = device;
  expect(copies.keepable('/stock')).toBe(false);
  copies.downloadingFor('transfers');
  // The dashboard is still the visible page, so reads may be kept for the hidden screen but not
  // answered from copies.
  expect([copies.keepable('/stock'), copies.copyable('/stock'), copies.downloading()]).toEqual([true, false, true]);
  await copies.rememberCopy('/stock', []);
  copies.downloadingFor(null);
  expect([copies.keptForDownload('transfers'), copies.downloading()]).toEqual([1, false]);
});

test('a read is kept with everything below it', () => {
  // /stocktake begins like /stock but has no slash or question mark after it, and the last entry
  // lacks its leading slash, so neither matches.
  const paths = ['/stock', '/stock?x=1', '/stock/7', '/employees', '/stocktake', '/users', 'stock'];
  expect(paths.filter((path) => OFFLINE_COPY_PATH.test(path))).toEqual(paths.slice(0, 4));
});
