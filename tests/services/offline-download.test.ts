/*
 * A download opens the listed screens out of sight so that their reads are kept as copies, and
 * these tests follow it through requests, progress events and the status for each screen. The
 * fixture shows lowstock and gives the two other screens a route that renders a parameter and
 * reads /stock. Its run method starts the download and moves the fake clock until it ends. The
 * last test installs the service instead and lets its own timer begin the runs.
 */
import { Window } from 'happy-dom';
import { expect, vi } from 'vitest';
import { createBookLock } from '../../public/services/book/book-lock.ts';
import { createOfflineCopies } from '../../public/services/offline-copies.ts';
import {
  createOfflineDownload,
  installOfflineDownload,
  type OfflineDownload,
} from '../../public/services/offline-download.ts';
import type { PageRoute } from '../../public/shared/page.ts';
import { test as base, type Page } from './api/client.ts';

const screen = (id: string, path = `/${id}`) => ({
  id,
  path,
  label: id.toUpperCase(),
  grp: 'Inventory',
  params: 'tab=a',
});

interface Shop {
  page: Page;
  download: OfflineDownload;
  routes: Record<string, PageRoute>;
  /** Ends the download that this began, however long the screens take. */
  run(): Promise<unknown>;
}

const test = base.extend('shop', async ({ page }): Promise<Shop> => {
  const { document } = new Window();
  document.body.innerHTML = '<div id="zarlenRoot"><section class="page on" id="p-lowstock"></section></div>';
  vi.stubGlobal('document', document);
  vi.stubGlobal('ZarlenHttpClient', page.client);
  vi.stubGlobal('ZarlenBookLock', createBookLock(page));
  vi.stubGlobal('ZarlenOfflineCopies', createOfflineCopies(page));
  vi.stubGlobal('ZarlenOfflineDownloadPages', () => [screen('lowstock'), screen('stockadj'), screen('mfg')]);
  const read = async (container: HTMLElement, params: URLSearchParams) => {
    container.textContent = params.get('tab');
    await page.client.getFromServer('/stock');
  };
  // lowstock needs no route, because it is the screen on show and is not opened a second time.
  const routes: Record<string, PageRoute> = { '/stockadj': read, '/mfg': read };
  vi.stubGlobal('ZarlenModules', { routes });
  page.network.answer('GET /api/stock', { body: [] });
  page.network.answer('GET /api/locations', { body: [] });
  const download = createOfflineDownload(page);
  return {
    page,
    download,
    routes,
    async run() {
      let isDone = false;
      const ended = download.run().finally(() => (isDone = true));
      // This handler marks a rejection as handled while the loop is still turning. The caller gets
      // the same rejection from the promise returned below.
      ended.catch(() => {});
      // Time limits inside the download pass only when the fake clock moves, so a screen that
      // never finishes would otherwise hang the test.
      while (!isDone) await page.advance(1_000);
      return ended;
    },
  };
});

test('what documents rest on is read also where the policy shuts its pages; what is kept from the person is not', async ({
  shop,
}) => {
  // Access is refused for whatever is asked, yet locations are still requested, while products are
  // left out.
  vi.stubGlobal('ZarlenBusinessAccess', { snapshot: () => ({}), may: () => false });
  await shop.run();
  const asked = shop.page.network.requests.map(({ path }) => path);
  expect(asked).toContain('/api/locations');
  expect(asked).not.toContain('/api/products');
});

test('each screen but the shown one is opened out of sight, with what its form reads', async ({ shop }) => {
  const { page, download } = shop;
  const heard = page.hear('zarlen:offline-download');
  // stockadj counts its own /stock and the locations of its form, which makes 2. mfg reads just
  // /stock, which makes 1.
  expect(await shop.run()).toMatchObject({
    last_run: expect.stringMatching(/^2026-03-02T09:0/),
    auto: true,
    // Products could not be read.
    pages: { stockadj: { kept: 2 }, mfg: { kept: 1 } },
  });
  // The form's reads follow their own screen and precede the next one. /stock is asked for twice,
  // so the second screen goes to the server too and is not answered from the first one's copy.
  expect(page.network.requests.map(({ path }) => path)).toEqual([
    '/api/stock',
    '/api/locations',
    '/api/products',
    '/api/stock',
  ]);
  expect(document.querySelector('[data-offline-download]')).toBeNull();
  // The first three progress values are joined, and an empty one leaves nothing after its comma.
  // The closing event has no progress, which Object turns into an empty object and so into an
  // empty string.
  const told = heard.map(({ detail }) =>
    Object.values(Object(Object(detail).progress))
      .slice(0, 3)
      .join(),
  );
  // One of the three steps passes without a label. Each opened screen then reports twice: its
  // label at the old count, then the count raised by one.
  expect(told).toEqual(['0,3,', '1,3,', '1,3,STOCKADJ', '2,3,STOCKADJ', '2,3,MFG', '3,3,MFG', '']);
  expect([download.running(), download.progress()]).toEqual([false, null]);
});

test('a screen that keeps nothing says why, and keeps the date of its last copy', async ({ shop }) => {
  await shop.run();
  const { saved_at } = shop.download.status().pages.mfg ?? {};
  // This screen reads nothing and shows an alert. The alert's text becomes the error with its runs
  // of white space folded into single spaces, while the count and date of the first run stay.
  shop.routes['/mfg'] = async (container) => {
    container.innerHTML = '<p role="alert">Not  allowed\n here</p>';
  };
  delete shop.routes['/stockadj'];
  await shop.run();
  expect(shop.download.status().pages).toMatchObject({
    mfg: { saved_at, kept: 1, error: 'Not allowed here' },
    stockadj: { error: 'This build has no screen for /stockadj.' },
  });
  // What the form reads comes all the same.
  shop.routes['/stockadj'] = async (container) => {
    container.innerHTML = '<div data-reading-failed><p role="alert">Stock changes unavailable</p></div>';
  };
  // A promise that never settles is ended by the download's time limit, and the run still
  // completes.
  shop.routes['/mfg'] = () => new Promise(() => {});
  await shop.run();
  expect(shop.download.status().pages).toMatchObject({
    mfg: { error: 'The server took too long.' },
    stockadj: { error: 'Stock changes unavailable' },
  });
});

test('who signs out ends the download, and nothing is written for the next', async ({ shop }) => {
  // The sign-out happens in the middle of a run, while a screen is loading. The owner who signs in
  // next finds an empty status, so the rest of that run recorded nothing.
  shop.routes['/stockadj'] = async () => shop.page.signOut();
  await shop.run();
  shop.page.signIn('owner');
  expect(shop.download.status()).toEqual({ last_run: null, auto: true, pages: {} });
});

test('says why nothing can be downloaded', async ({ shop }) => {
  const { page, download } = shop;
  // The obstacles add up from here on: modules stay absent when the network is cut, and both still
  // hold for the cashier. The message that changes each time shows the order of precedence: role,
  // then connection, then startup.
  vi.stubGlobal('ZarlenModules', undefined);
  expect(download.blocked()).toBe('The app is still starting. Try again in a moment.');
  page.network.cut();
  await expect(download.run()).rejects.toMatchObject({
    message: 'This device is offline. Downloading needs a connection.',
    code: 'OFFLINE_DOWNLOAD_BLOCKED',
  });
  page.signIn('cashier');
  expect(download.blocked()).toBe('Hosted access keeps nothing on this device.');
});

test('downloads by itself every six hours, while it is wanted, seen and well connected', async ({ shop }) => {
  const { page } = shop;
  // The test changes effectiveType without dispatching an event, so the service has to read it at
  // the moment it decides.
  const browser = { connection: Object.assign(new EventTarget(), { effectiveType: '4g' }) };
  vi.stubGlobal('ZarlenOfflineDownloadPages', () => []);
  installOfflineDownload(page, browser);
  const download = globalThis.ZarlenOfflineDownload;
  const runs = page.hear('zarlen:offline-download');
  const startsIn = async (minutes: number) => {
    const before = runs.length;
    for (let at = 0; at < minutes; at += 1) await page.advance(60_000);
    return runs.length > before;
  };
  expect(await startsIn(1)).toBe(true);
  // Six hours are 360 minutes: nothing starts in the first 359, and the next two cross the mark.
  expect([await startsIn(359), await startsIn(2)]).toEqual([false, true]);

  // After 358 minutes the next run is nearly due. Each five-minute wait below goes past that point
  // with one condition unmet, and the overdue run starts within a minute once all are met.
  await startsIn(358);
  page.turn('hidden');
  expect(await startsIn(5)).toBe(false);
  page.turn('visible');
  browser.connection.effectiveType = 'slow-2g';
  expect(await startsIn(5)).toBe(false);
  browser.connection.effectiveType = '4g';
  download?.setAuto(false);
  expect(await startsIn(5)).toBe(false);
  download?.setAuto(true);
  expect(await startsIn(1)).toBe(true);
});
