// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { offlinePurchase } from '../../../../packages/database/posting/purchase.ts';
import { offlineSale } from '../../../../packages/database/posting/sale.ts';
import { takeBack } from '../../../../packages/database/take-back.ts';
import { installDeviceMerge } from '../../../../public/modules/offline-app/sync/device-merge.ts';
import { hydration } from '../../../../public/services/book/hydrate.ts';
import { send } from '../../../../public/shared/events.ts';
import { identity, idOf, SHOP } from '../../../database/book.ts';
import { karim, otherShop } from '../../../fakes/karim.ts';
import { moneyIn } from '../../../shared/money/fixture.ts';
import { openDevice } from '../../../sync/appliers/feed.ts';
import { newBrowser, openPage, openShop, type Page, PIN } from '../owner.ts';
import { openShell } from '../shell.ts';

const renderDashboard = vi.fn();
const hydrate = vi.fn();
/**
 * Returns a fresh empty iterator at each call, since an iterator can be run through just once.
 */
const index = () => [].values();

beforeEach(() => {
  newBrowser();
  // By default a merge finds nothing new, and tests that need more replace this. `counts` is
  // declared further down, which works because it is first called when a test runs.
  hydrate.mockReset().mockImplementation(() => counts({ items: 0 }, 0));
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * A property defined this way isn't enumerable, so code that goes through the lists doesn't take
 * `changed` for one of them.
 */
const counts = (lists: object, changed: number) => Object.defineProperty({ ...lists }, 'changed', { value: changed });

/**
 * The globals are set after the shop has opened, and `renderDashboard` is reset last, so drawing
 * during the opening doesn't count. This database has no `writtenRows`; tests that merge by
 * portions add it.
 */
async function openSyncing() {
  const page = await openShop(() => ({ renderDashboard, shownPage: () => 'dashboard' }));
  const device = { db: { all: () => [], cursor: () => 1 }, pull: { status: 'idle' } };
  vi.stubGlobal('ZarlenDB', device);
  vi.stubGlobal('ZarlenHydrate', { hydrate, index });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: karim });
  renderDashboard.mockReset();
  return { ...page, device };
}

const applied = ({ platform }: Page) => send(platform.page, 'sync:applied', { cursor: 1, head: 1, rows: 1 });

// Merging after each page would repeat the work for a run of them. The refresh waits for the pull
// to become idle, but a pull that never does can't hold it back for good.
test('a run of pages is taken in once, when it has gone quiet', async () => {
  const page = await openSyncing();
  page.device.pull.status = 'pulling';
  // Five pages arrive within 500 ms while the pull is running, and none of them may start a merge.
  for (const _ of [1, 2, 3, 4, 5]) {
    applied(page);
    await page.platform.advance(100);
  }
  expect(hydrate).not.toHaveBeenCalled();
  page.device.pull.status = 'idle';
  await page.platform.advance(250);
  expect(hydrate).toHaveBeenCalledOnce();
  await page.platform.advance(5_000);
  expect(hydrate).toHaveBeenCalledOnce();

  // The pull stays in this state to the end, so only an upper limit on the wait can bring the
  // second merge.
  page.device.pull.status = 'pulling';
  applied(page);
  await page.platform.advance(10_000);
  expect(hydrate).toHaveBeenCalledTimes(2);
});

test('what arrives waits for a pause of whoever uses the page, two minutes at most', async () => {
  const page = await openSyncing();
  // A key is pressed at the start of each second. After five rounds the last press is one second
  // old, which isn't yet a pause; one more second makes it two, and the merge runs.
  const use = async (seconds: number) => {
    for (let at = 0; at < seconds; at += 1) {
      page.platform.page.window.dispatchEvent(new Event('keydown'));
      await page.platform.advance(1_000);
    }
  };
  applied(page);
  await use(5);
  expect(hydrate).not.toHaveBeenCalled();
  await page.platform.advance(1_000);
  expect(hydrate).toHaveBeenCalledOnce();
  applied(page);
  // 121 seconds without a pause go past the limit of two minutes, so the second merge happens
  // although the person is still typing.
  await use(121);
  expect(hydrate).toHaveBeenCalledTimes(2);
});

// The message counts what arrived, not what the lists hold: with 2 items and 1 bill but one change
// it says 1. The third row changes a record without any arrival, so it is saved in silence.
test.each([
  [{ items: 2, bills: 1 }, 1, '1 record synced from your other devices', 1],
  [{ items: 3 }, 2, '2 records synced from your other devices', 1],
  [{ items: 3 }, 0, '', 1],
  [{ items: 0 }, 0, '', 0],
])('of %j, of which %i arrived, the person hears “%s”', async (lists, changed, told, saves) => {
  const page = await openSyncing();
  // The merge reports changed records through the set it is given, and a member in it is what
  // leads to a save.
  hydrate.mockImplementation((_db, _book, _only, touched: Set<unknown>) => {
    if (saves > 0) touched.add({});
    return counts(lists, changed);
  });
  page.shell.toast('');
  const before = page.shell.lastSaveReport();
  page.shell.runSyncRefresh();
  expect(page.text('#toast')).toBe(told);
  await page.platform.advance(1_000);
  expect(renderDashboard).toHaveBeenCalledOnce();
  await vi.waitFor(() => expect(Number(page.shell.lastSaveReport() !== before)).toBe(saves));
});

test('what the lists have taken in by themselves is not told as synced from other devices', async () => {
  const page = await openSyncing();
  hydrate.mockImplementation(() => counts({ items: 1 }, 1));
  page.shell.toast('');
  // The database's cursor is 1 as well, so there is nothing beyond what the lists already account
  // for, even though the merge reports one change.
  page.shell.setPullCursor(1);
  page.shell.runSyncRefresh();
  expect(page.text('#toast')).toBe('');
});

test('a sale of this business shows at once; one of another, or of another person’s book, never', async () => {
  const page = await openSyncing();
  const saved = (tenantId: string) => send(page.platform.page, 'zarlen:offline-sale-saved', { id: 'sale', tenantId });
  saved(otherShop.tenantId);
  // The business is the right one, but the open book belongs to another user, so the sale must not
  // enter the lists of this person.
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: { ...karim, userId: 'asma' } });
  saved(karim.tenantId);
  expect(hydrate).not.toHaveBeenCalled();
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: karim });
  saved(karim.tenantId);
  // No time was advanced, so the merge ran within the event itself. The third argument is
  // undefined because the whole book is merged here, not a portion.
  expect(hydrate).toHaveBeenCalledWith(page.device.db, page.shell.D, undefined, expect.any(Set));

  vi.spyOn(console, 'error').mockImplementation(() => {});
  // A merge that fails comes after the sale was stored. The person must still hear that the sale
  // is saved, or might enter it twice.
  hydrate.mockImplementation(() => {
    throw new Error('unreadable');
  });
  saved(karim.tenantId);
  expect(page.text('#toast')).toContain('The sale is saved.');
});

test('behind the PIN a new item is in the lists before the documents of all years are read, and a sale follows them', async () => {
  // While this is true the documents are still being read. Tables that hold them have to wait,
  // others can be merged at once.
  let areComing = true;
  const book = {
    areDocumentsComing: () => areComing,
    documentsRead: () => vi.waitUntil(() => !areComing),
    bookIsOpen: () => true,
    bookLocked: () => false,
    unsavedRows: () => new Set(),
    persist: () => {},
  };
  const { refreshOfflineSalesBook } = openShell('', [() => book, installDeviceMerge]);
  const rows = (...tables: string[]) => new Map(tables.map((table) => [table, new Set([1])]));
  const writtenRows = vi.fn(() => rows('products'));
  // Makes one portion per table, so the order of the tables in `merged` is the order of the
  // merges.
  const portionsOf = (_: unknown, written: ReturnType<typeof rows>) => [...written.keys()].map((table) => rows(table));
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ ...karim, role: 'owner' }) });
  vi.stubGlobal('ZarlenDB', { db: { writtenRows } });
  vi.stubGlobal('ZarlenHydrate', { hydrate, index, allPortions: () => [rows('payments')], portionsOf });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: karim });
  // Taking the calls out also empties the record, so each check sees just the merges since the one
  // before, and call counts start again from zero.
  const merged = () => hydrate.mock.calls.splice(0).flatMap(([, , portion]) => [...portion.keys()]);
  refreshOfflineSalesBook(true);
  refreshOfflineSalesBook();
  expect(merged()).toEqual(['products']);
  // Both tables have new rows, but only parties are merged right away. The sales wait for the
  // documents, as a sale is one of them.
  writtenRows.mockReturnValue(rows('sales', 'parties'));
  refreshOfflineSalesBook();
  expect(merged()).toEqual(['parties']);
  areComing = false;
  await vi.waitFor(() => expect(hydrate).toHaveBeenCalledTimes(2));
  // The payments come from `allPortions`, which the first call asked for. They were held back all
  // along and now go ahead of the sales.
  expect(merged()).toEqual(['payments', 'sales']);
});

test('a large book comes in portions, and what is sold meanwhile comes first', async () => {
  const page = await openSyncing();
  const rows = (...numbers: number[]) => new Map([['sales', new Set(numbers)]]);
  const db = Object.assign(page.device.db, { writtenRows: vi.fn(() => rows()) });
  const allPortions = () => [rows(1), rows(2), rows(3)];
  const portionsOf = (_: unknown, all: ReturnType<typeof rows>) =>
    [...(all.get('sales') ?? [])].map((row) => rows(row));
  vi.stubGlobal('ZarlenHydrate', { hydrate, index, allPortions, portionsOf });
  const merged = () => hydrate.mock.calls.splice(0).flatMap(([, , portion]) => [...portion.get('sales')]);
  // A slow device: each portion takes its whole turn.
  let elapsed = 0;
  // Each reading of the clock moves it on by 20 ms, so a turn is used up after one portion and the
  // rest is left for later turns.
  vi.spyOn(page.platform.clock, 'elapsed').mockImplementation(() => {
    elapsed += 20;
    return elapsed;
  });
  hydrate.mockImplementation(() => counts({ invoices: 1 }, 1));
  page.shell.toast('');
  send(page.platform.page, 'zarlen:book-ready');
  expect(merged()).toEqual([1]);
  // The value is given once, so the sale's row is reported to one refresh and later ones find no
  // new rows.
  db.writtenRows.mockReturnValueOnce(rows(9));
  send(page.platform.page, 'zarlen:offline-sale-saved', { id: 'sale', tenantId: karim.tenantId });
  await page.platform.advance(100);
  // Row 9 was written after the portions had been lined up, yet it is merged before 2 and 3, which
  // still follow.
  expect(merged()).toEqual([9, 2, 3]);

  db.writtenRows.mockReturnValueOnce(rows(10));
  page.shell.runSyncRefresh();
  await page.platform.advance(1);
  expect([merged(), page.text('#toast')]).toEqual([[10], '1 record synced from your other devices']);
});

test('what is sold while a large shop is read after its start is listed at once', async () => {
  const page = await openSyncing();
  const rows = (...numbers: number[]) => new Map([['sales', new Set(numbers)]]);
  const db = Object.assign(page.device.db, { writtenRows: vi.fn(() => rows()) });
  // With 300 portions the merge of the whole book is still pending when the sale arrives, and the
  // sale must not queue behind it.
  const allPortions = () => Array.from({ length: 300 }, (_, at) => rows(at + 1));
  const portionsOf = (_: unknown, all: ReturnType<typeof rows>) =>
    [...(all.get('sales') ?? [])].map((row) => rows(row));
  vi.stubGlobal('ZarlenHydrate', { hydrate, index, allPortions, portionsOf });
  const merged = () => hydrate.mock.calls.splice(0).flatMap(([, , portion]) => [...portion.get('sales')]);
  hydrate.mockImplementation(() => counts({ invoices: 1 }, 1));
  send(page.platform.page, 'zarlen:book-ready');
  expect(merged()).toEqual([]);

  db.writtenRows.mockReturnValueOnce(rows(99));
  send(page.platform.page, 'zarlen:offline-sale-saved', { id: 'sale', tenantId: karim.tenantId });
  // Merged inside the event, before any time has passed on the platform.
  expect(merged()).toEqual([99]);
  await page.platform.advance(10_000);
  // All 300 portions still come, row 99 among them for the second time, so merging a row twice has
  // to be harmless.
  expect(merged()).toHaveLength(300);
});

// The saved lists can be older than the device's database. After a reload the stock has to catch
// up with what was posted since, without counting a document again that the lists already include.
test('what was sold and bought before a reload that came before the save of the lists is in their stock, once', async () => {
  const device = openDevice();
  device.db.run("UPDATE products SET negative_stock = 'allow', cost_price_minor = 1000");
  const owner = { ...karim, tenantId: SHOP, userId: identity.userId };
  const written = new Map<string, Set<number>>();
  const db = { all: device.db.all.bind(device.db), writtenRows: () => written };
  vi.stubGlobal('Money', moneyIn('PKR'));
  vi.stubGlobal('ZarlenHydrate', hydration);
  const saleDate = '2026-03-09';
  const sell = (name: string, qty = '1') =>
    offlineSale(device, { id: idOf(name), saleDate, items: [{ productId: idOf('rice'), qty, unitPriceMinor: 1500 }] });

  let page = openPage();
  await page.session.activate(owner);
  // `waitFor` tries again only when its callback throws or rejects; a plain false would end the
  // wait at once.
  await vi.waitFor(() => page.shell.bookIsOpen() || Promise.reject());
  await page.lock.setPin(PIN);
  const told = { s: '39', fed: '39', upto: 1, sy: saleDate };
  page.shell.D.items.push({ c: 'RICE-5', uid: idOf('rice'), n: 'Rice 5 kg', ...told });
  await page.shell.persistNow();

  // Removes both globals first, so the page starts without the database, as it would after a real
  // reload. They come back only when the PIN has opened the book, and the event then starts the
  // merge.
  async function reload() {
    for (const name of ['ZarlenDB', '__ZARLEN_V6_LOCAL__']) Reflect.deleteProperty(globalThis, name);
    page = await page.reload();
    await page.session.activate(owner);
    await vi.waitFor(() => page.gate() || Promise.reject());
    page.type(PIN);
    page.press('#pinGo');
    await vi.waitFor(() => page.shell.bookIsOpen() || Promise.reject());
    vi.stubGlobal('__ZARLEN_V6_LOCAL__', device);
    vi.stubGlobal('ZarlenDB', { db });
    send(page.platform.page, 'zarlen:book-ready');
    await page.platform.advance(100);
  }
  const listed = () => {
    const { items, invoices, bills } = page.shell.D;
    return [items.map(({ s }) => s), invoices.length, bills.length];
  };
  sell('one');
  sell('two');
  sell('back', '9');
  // The sale of 9 is undone through its pending operation, so it must count neither in the stock
  // nor among the invoices.
  const [last] = device.pending().filter(({ entity_id }) => entity_id === idOf('back'));
  takeBack(device, String(last?.op_id));
  const bought = { productId: idOf('rice'), qty: '5', unitCostMinor: 1000 };
  const untaxed = { taxMinor: 0, taxCode: 'ZERO', taxRatePpm: 0 };
  offlinePurchase(device, { supplierId: idOf('mill'), purchaseDate: saleDate, ...untaxed, items: [bought] });
  await reload();
  // The lists were last saved with 39. Two sales of 1 and a purchase of 5 give 39 − 2 + 5 = 42.
  expect(listed()).toEqual([['42'], 2, 1]);

  // Now the 42 itself is saved. A second reload that counted the same documents again would arrive
  // at 45.
  await page.shell.persistNow();
  await reload();
  expect(listed()).toEqual([['42'], 2, 1]);

  sell('three');
  // Names the row of the newest sale, so the refresh is pointed to that one alone.
  written.set('sales', new Set([Number(device.db.get('SELECT MAX(rowid) AS row FROM sales')?.row)]));
  // The same sale is announced twice, and the stock still falls just once, from 42 to 41.
  for (const _ of [1, 2]) send(page.platform.page, 'zarlen:offline-sale-saved', { id: idOf('three'), tenantId: SHOP });
  expect(listed()).toEqual([['41'], 3, 1]);
});
