/*
 * Plays the same random day of sales, purchases and stock counts twice, once with correct papers
 * and once with papers that are replaced later, and expects the same stock value and ledger
 * balances. `live` enters the papers on a device, syncs around each count and at the end, and
 * returns the figures of the server and the device. The seed makes the two days comparable, since
 * both runs must draw the same kinds, quantities and prices. Each run signs up an owner of its
 * own.
 */
import { afterEach, expect, vi } from 'vitest';
import type { Replaced } from '../../../packages/database/posting/instead.ts';
import { offlinePurchase } from '../../../packages/database/posting/purchase.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { dice } from '../../fakes/dice.ts';
import { type Answer, type TestServer, test } from '../../server/harness.ts';
import { openDevice } from './devices.ts';

afterEach(() => void vi.unstubAllGlobals());

const DAY = '2026-03-10';
const STEPS = 12;

/**
 * A day on a device that mostly has no connection. `slips` says for how many further steps the papers are wrong: most are put right
 * once, some in two steps.
 */
async function live(server: TestServer, seed: number, slips: readonly number[]) {
  const { below, pick } = dice(seed);
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: productId } = await owner.post('/products', { name: 'Rice', purchase_price: '70', opening_qty: '200' });
  const { id: customerId } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: supplierId } = await owner.post('/suppliers', { name: 'Mills' });
  server.pass({ minutes: 10 });
  const { book, sync } = await openDevice(owner, 'till-1');
  // Brings the product, the parties and the opening 200 onto the device before papers refer to
  // them.
  await sync();
  // Quantities are stored in ten-thousandths, so 200 pieces are 2,000,000 in `qty_scaled`.
  const held = () => book.db.get('SELECT SUM(qty_scaled) / 10000 AS held FROM stock_sums')?.held;
  const enter = (kind: string, qty: number, price: number, replaces?: Replaced): Replaced => {
    const line = { productId, qty };
    const { entity_id: id } =
      kind === 'sale'
        ? offlineSale(book, { customerId, saleDate: DAY, items: [{ ...line, unitPriceMinor: price }], replaces })
        : offlinePurchase(book, {
            ...{ supplierId, purchaseDate: DAY, taxCode: 'ZERO', taxRatePpm: 0, replaces },
            items: [{ ...line, unitCostMinor: price }],
          });
    return { id, payments: [] };
  };
  const waiting: { readonly from: number; right(): void }[] = [];
  // What is really on the shelf: it moves by the right quantity even when the paper is wrong.
  let shelf = 200;
  // New papers stop after step 11. The latest correction is due at 11 + 3 = 14, so four more steps
  // are enough for all of them.
  for (let step = 0; step < STEPS + 4; step += 1) {
    // All three values are drawn in every step, even if unused. Drawing only when needed would
    // shift the dice.
    const [kind, qty, price] = [pick(['sale', 'sale', 'purchase', 'counted']), 1 + below(9), 100 * (1 + below(90))];
    if (kind === 'counted') {
      // The server must know the papers so far, wrong ones included, before the count sets its
      // stock to `shelf`. The sync afterwards brings the count to the device.
      await sync();
      await owner.post('/stock-adjustments', {
        reason: 'Counted',
        items: [{ product_id: productId, counted_qty: `${shelf}` }],
      });
      server.pass({ minutes: 10 });
      await sync();
    } else if (step < STEPS) {
      shelf += kind === 'sale' ? -qty : qty;
      const slip = slips[step % slips.length] ?? 0;
      if (slip === 0) enter(kind, qty, price);
      else {
        // With a slip of 2, a paper for 4 at 500 is entered as 6 at 5,000 and corrected two steps
        // later.
        const wrong = enter(kind, qty + slip, 10 * price);
        const half = () => enter(kind, qty + 5, 10 * price, wrong);
        // `half()` runs only when the correction is due. For odd slips the still wrong second
        // paper replaces the first, and the right one then replaces the second.
        waiting.push({ from: step + slip, right: () => enter(kind, qty, price, slip % 2 ? half() : wrong) });
      }
    }
    for (const { from, right } of waiting) if (from === step) right();
    // The device can match the shelf only while no correction is outstanding. Without slips the
    // list stays empty and each step is checked.
    if (waiting.every(({ from }) => from <= step)) expect(held(), `after step ${step}`).toBe(shelf);
  }
  await sync();
  await sync();
  const [{ qty, value }] = await owner.get('/stock/by-location');
  const { rows } = await owner.get('/ledger/trial-balance');
  // Accounts that net to zero are left out, as corrections may leave accounts behind that the
  // correct day never touched.
  const net = rows
    .map(({ code, net_debit, net_credit }: Answer) => [code, (net_debit - net_credit).toFixed(2)])
    .filter(([, amount]: string[]) => Number(amount) !== 0);
  const here = book.db.all(
    `SELECT a.code, SUM(d.debit_minor - d.credit_minor) AS net FROM account_days d JOIN accounts a ON a.id = d.account_id
     GROUP BY 1 HAVING net <> 0 ORDER BY 1`,
  );
  expect((await owner.get('/sync/conflicts')).total).toBe(0);
  expect([held(), Number(qty)]).toEqual([shelf, shelf]);
  return { value, net, here };
}

test.for([6, 7, 58])(
  'papers that a device had wrong for a while leave nothing behind, also where the goods were counted meanwhile (seed %i)',
  async (seed, { server }) => {
    const right = await live(server, seed, [0]);
    expect(await live(server, seed, [1, 0, 2, 3])).toEqual(right);
  },
);
