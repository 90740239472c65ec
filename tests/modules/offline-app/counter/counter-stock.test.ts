// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installRefreshCounterStock } from '../../../../public/services/shell-refresh-counter-stock.ts';
import { installStock } from '../../../../public/services/shell-stock.ts';
import { send } from '../../../../public/shared/events.ts';
import type { StockItem } from '../../../../public/shared/shell-records.ts';
import { writeSellableItem, writeValuedItem } from '../../../../public/shared/stock-lines.ts';
import { inLines } from '../../../../server/http/json.ts';
import { openCounter } from '../counter.ts';

afterEach(() => vi.unstubAllGlobals());

/**
 * Opens a counter whose uploader serves stock rows. `answer` runs in the middle of a refresh,
 * after the request and before its rows are used, so a test can change the till at exactly that
 * point. The queue is returned as a live object, and an empty place counts as no location.
 */
function openStock(
  goods: readonly Partial<StockItem>[],
  answer: () => readonly unknown[],
  { waiting = 0, place = '' } = {},
) {
  for (const name of ['DodevaVhellRefreshCounterStock', 'DodevaVhellStock']) Reflect.deleteProperty(globalThis, name);
  installRefreshCounterStock();
  installStock();
  // The rows come as a file of lines, in the form in which the server's own inLines writes them.
  const read = vi.fn(async (_path: string) => new Blob([inLines(answer()).text]));
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, get: read });
  const context = {};
  const queue = { waiting };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
  const till = openCounter(
    goods,
    [],
    [() => ({ pendingCount: () => queue.waiting, tillLocation: () => place || null })],
  );
  return { till, read, queue, quantities: () => till.D.items.map(({ s }) => s) };
}

test('the till takes its stock from the server, item by item', async () => {
  // The uid is matched before the code. Tea takes 12.5 although its sku is X, and the item without
  // a uid takes 12 by its code I2. The rest stay at 100: rice because its fraction comes as a
  // plain number, oil because the row with its code has another id, the twins because two items
  // share one uid, and the last because it is marked fresh.
  const [tea, rice] = [{ uid: 'tea' }, { uid: 'rice' }];
  const goods = [tea, rice, {}, { uid: 'oil' }, { uid: 'twin' }, { uid: 'twin' }, { uid: 'new', fresh: true }];
  const rows = [
    writeSellableItem({ id: 'tea', sku: 'X', sellable_qty_exact: '12.50' }),
    { id: 'rice', sku: 'I1', stock_qty: 12.5 },
    { id: 'soap', sku: 'I2', stock_qty: 12 },
    { id: 'other', sku: 'I3', sellable_qty_exact: '1' },
    { id: 'twin', sku: 'I4', sellable_qty_exact: '1' },
    { id: 'new', sku: 'I6', sellable_qty_exact: '1' },
  ];
  const { till, read, quantities } = openStock(goods, () => rows, { place: 'god own' });
  // The result counts the items that changed, so a second refresh with the same rows returns 0.
  expect(await till.refreshCounterStock()).toBe(2);
  expect(read).toHaveBeenCalledWith('/products?fields=stock-lines&location=god%20own', { asFile: true });
  expect(quantities()).toEqual(['12.5', '100', '12', '100', '100', '100', '100']);
  expect(await till.refreshCounterStock()).toBe(0);
});

test('stock from the server gives way to what happens here', async () => {
  const rows = [{ id: 'tea', sellable_qty_exact: '7' }];
  const goods = [{ uid: 'tea' }];
  // Something is still waiting to be sent, so the server's figure can't include it yet and isn't
  // taken.
  expect(await openStock(goods, () => rows, { waiting: 1 }).till.refreshCounterStock()).toBe(0);

  // The stock changes while the answer is on its way. The 98 is newer than the server's 7 and
  // stays.
  const sold = openStock(goods, () => {
    sold.till.setStock('I0', '98');
    return rows;
  });
  expect([await sold.till.refreshCounterStock(), sold.quantities()]).toEqual([0, ['98']]);

  // Here the queue fills during the read. The figure was asked for before that, so it is dropped.
  const selling = openStock(goods, () => {
    selling.queue.waiting = 1;
    return rows;
  });
  expect([await selling.till.refreshCounterStock(), selling.quantities()]).toEqual([0, ['100']]);

  // News of a change elsewhere makes the rows on their way out of date, even though nothing was
  // sold here.
  const changed = openStock(goods, () => {
    send(changed.till.platform.page, 'zarlen:remote-change');
    return rows;
  });
  expect([await changed.till.refreshCounterStock(), changed.quantities()]).toEqual([0, ['100']]);
});

test('what others sold while something waited here is counted once that is sent', async () => {
  const rows = [{ id: 'tea', sellable_qty_exact: '7' }];
  const { till, queue, quantities } = openStock([{ uid: 'tea' }], () => rows, { waiting: 1 });
  // This refresh does nothing yet, but the wish for one is remembered until the queue is empty.
  await till.refreshCounterStock();
  queue.waiting = 0;
  const sent = { label: '', online: true, pending: 0, held: 0, active: false, stale: false };
  send(till.platform.page, 'zarlen:sync-presented', sent);
  await till.platform.advance(1_000);
  // Reading the file is real asynchronous work that the fake clock doesn't drive, hence the wait.
  await vi.waitFor(() => expect(quantities()).toEqual(['7']));
});

test('what the server refused has left all the same, and may wait for days', async () => {
  const rows = [{ id: 'tea', sellable_qty_exact: '7' }];
  const { till, read, quantities } = openStock([{ uid: 'tea' }], () => rows, { waiting: 1 });
  const queue = { all_rows: 1, held: 0 };
  // The quantity is in ten-thousandths: -30000 is three units sold. The server's 7 doesn't know of
  // them, so the till shows 4.
  const sold = { product_id: 'tea', warehouse_id: null, quantity: '-30000' };
  // The query that counts gets the state of the queue, and any other gets the refused sale.
  vi.stubGlobal('ZarlenDB', { db: { all: (sql: string) => [sql.includes('COUNT(*)') ? queue : sold] } });
  async function present() {
    const standing = { label: '', online: true, pending: 1, held: queue.held, active: false, stale: false };
    send(till.platform.page, 'zarlen:sync-presented', standing);
    await till.platform.advance(1_000);
  }
  await till.refreshCounterStock();
  await present();
  expect(read).not.toHaveBeenCalled();
  // Now all the waiting rows are held, so nothing more will be sent soon, and the read may go
  // ahead with the held sale taken off.
  queue.held = 1;
  await present();
  await vi.waitFor(() => expect(quantities()).toEqual(['4']));
  // The same standing presented again must not lead to another read, or a refusal that lasts for
  // days would keep asking the server.
  await present();
  expect(read).toHaveBeenCalledOnce();
});

test('who asks while the stock is being read is answered with what holds afterwards', async () => {
  const { till, read, quantities } = openStock([{ uid: 'tea' }], () => {
    if (read.mock.calls.length === 1) {
      till.setStock('I0', '-82');
      // The second request falls into the first read. It isn't awaited here, because the outer
      // call has to cover it: that call ends after two reads, with the later figure.
      void till.refreshCounterStock();
    }
    return [{ id: 'tea', sellable_qty_exact: '7' }];
  });
  await till.refreshCounterStock();
  expect([read.mock.calls.length, quantities()]).toEqual([2, ['7']]);
});

test('a download asks for the stock once, when both books have come to their end', async () => {
  const { till, read } = openStock([{ uid: 'tea' }], () => []);
  const device = { pull: { status: 'pulling' } };
  vi.stubGlobal('ZarlenDB', device);
  till.PULL_STATE.pullInFlight = Promise.resolve(0);
  for (let second = 0; second < 30; second += 1) {
    // Thirty requests pile up while both downloads run, and they must come down to one read.
    till.refreshStockAfterPull();
    await till.platform.advance(1_000);
  }
  // One of the two has ended, but ZarlenDB is still pulling, so the read goes on waiting.
  till.PULL_STATE.pullInFlight = null;
  await till.platform.advance(1_000);
  expect(read).not.toHaveBeenCalled();
  device.pull.status = 'idle';
  await till.platform.advance(1_000);
  expect(read).toHaveBeenCalledOnce();
});

test('the stock page says what its figures rest on', () => {
  const goods = [
    { uid: 'tea', n: 'Tea', s: '5', k: '10.50' },
    { uid: 'rice', n: 'Rice', s: '5.0001', k: '2' },
  ];
  const { till } = openStock(goods, () => []);
  till.root.insertAdjacentHTML(
    'beforeend',
    '<section id="p-stock" class="on"><p id="stockSub"></p><table id="stkTable"><tbody></tbody></table></section>',
  );
  // The first two cells of a row are left out, so the figures begin with the quantity.
  const shown = () => {
    till.renderStock();
    const rows = till.$$('#stkTable tr').map((row) => [...row.children].slice(2).map((cell) => cell.textContent));
    return [till.$('#stockSub')?.textContent, ...rows];
  };
  // Values are rounded for display: 5.0001 at 2.00 is 10.0002 and shows as 10.00. With 52.50 for
  // the tea that makes 62.50.
  expect(shown()).toEqual([
    '2 items · 10.0001 units, as last known · 62.50 estimated value · An estimate, from what each item cost last.',
    ['5.0001', '2.00', '10.00', '—', 'Not known yet'],
    ['5', '10.50', '52.50', '—', 'Not known yet'],
  ]);
  // A stock of 5 counts as low and 5.0001 doesn't, so the comparison must not round first.
  expect(till.$$('#stkTable .low').map(({ textContent }) => textContent)).toEqual(['5']);

  const method = { costing_method: 'FIFO', layer_count: 2 };
  // The unit cost is worked out from the row: 50.00 over 4 units is 12.50. Rice isn't in the
  // valuation, so once that is ready its figures turn to dashes and the estimate is no longer
  // used.
  const row = { product_id: 'tea', sku: 'I0', name: 'Tea', units: '4', cost_value: '50.00', ...method };
  const reconciliation = { difference: '1.00' };
  const items = new Map([[row.product_id, writeValuedItem(row)]]);
  Object.assign(till.STOCK_VALUATION_STATE, { valuation: { items, reconciliation }, read: { state: 'ready' } });
  const [subtitle, rice, tea] = shown();
  expect(subtitle).toMatch(/^2 items · Quantity unavailable for some items .* Stock and books don’t agree/);
  expect([rice, tea]).toEqual([
    ['—', '—', '—', '—', 'Not known yet'],
    ['4', '12.50', '50.00', '2', 'FIFO'],
  ]);
  // With the read failed, the quantities fall back to those last known, and the server's message
  // stands at the end of the line.
  Object.assign(till.STOCK_VALUATION_STATE, { read: { state: 'error', message: 'The server is busy.' } });
  expect(shown()[0]).toBe(
    '2 items · 10.0001 units, as last known · Value unavailable for some items · The server is busy.',
  );

  // The figures of many goods follow a little later; meanwhile the line doesn't speak of the few that there were.
  for (let at = 0; at < 600; at += 1) till.D.items.push({ c: `G${at}`, n: `Item ${at}`, s: '1', k: '1', p: '1' });
  expect(shown()[0]).toBe('602 items');
});

test('of a medicine the till sells only what is neither expired nor held back', async () => {
  vi.stubGlobal('__ZARLEN_MODULES__', ['pharmacy']);
  const { till, quantities } = openStock([{ uid: 'pcm', s: '3' }, { uid: 'tea' }], () => []);
  // Two of the three are set aside. This stub replaces the one from openStock, so the calls
  // counted here are about medicines alone.
  const read = vi.fn(async () => [{ id: 'pcm', quantity: '2' }]);
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, get: read });
  till.S.online = false;
  till.askForGoodsSetAside();
  expect(read).not.toHaveBeenCalled();
  till.S.online = true;
  // Going online isn't enough by itself in this test; the event is what starts the read.
  send(till.platform.page, 'zarlen:online-session-ready');
  await till.platform.advance(0);
  await vi.waitFor(() => expect(till.$('[data-add="I0"] .bdg')?.textContent).toBe('1'));
  // Three less two leaves one to sell, so the second tap is refused. The stock figure stays at 3,
  // since the goods are still on the shelf.
  for (const _tap of [1, 2]) till.addLine('I0');
  expect(till.bill()).toEqual(['I0 1']);
  expect(till.said()).toBe('Only 1 in stock');
  expect(quantities(), 'the stock and its value').toEqual(['3', '100']);

  // Better a sale that the server refuses than one that nobody can make.
  read.mockRejectedValue(new Error('No connection'));
  // A failed read drops the earlier answer, and the badge goes back to the full 3.
  till.askForGoodsSetAside();
  await vi.waitFor(() => expect(till.$('[data-add="I0"] .bdg')?.textContent).toBe('3'));

  vi.stubGlobal('__ZARLEN_MODULES__', ['inventory']);
  // The earlier calls are cleared, so the check below concerns a shop without the pharmacy module
  // alone.
  read.mockClear();
  till.askForGoodsSetAside();
  expect(read, 'in a shop without medicines').not.toHaveBeenCalled();
});
