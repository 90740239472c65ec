/*
 * Measures purchases, and the sales between them, in a shop that has sold 100,000 units it never
 * had. The server posts the first 1,000 sales; a copy of its data folder is then multiplied by
 * `repeatSales`, and a second server starts on it. The test uses a till signed in there.
 */
import { cp, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { onTestFinished, test } from 'vitest';
import { startTestServer } from '../server/harness.ts';
import { device, purchaseOf } from '../server/ledger/device.ts';
import { median, timeOf } from './figures.ts';
import { repeatSales } from './repeat-sales.ts';

/**
 * Divided by `POSTED` this gives the number of repeats, so it should be a whole multiple of it.
 */
const SALES = 100_000;
const POSTED = 1_000;
const PURCHASES = 5;
const SALES_AFTER_EACH = 20;

/** A till sells tea for years before anybody enters what came of it. */
async function openTeaShop() {
  const server = await startTestServer();
  const owner = await server.signUp();
  const till = device(owner);
  const { id: tea } = await owner.post('/products', { name: 'Tea', selling_price: '20', negative_stock: 'allow' });
  const sale = () => {
    const items = [{ product_id: tea, qty: '1', unit_price_minor: 2000 }];
    const terms = { customer_id: null, sale_date: '2026-03-09', currency: 'PKR', discount_minor: 0, tax_minor: 0 };
    return ['sale', { id: crypto.randomUUID(), ...terms, items }] as const;
  };
  for (let sold = 0; sold < POSTED; sold += 200) await till.do(...Array.from({ length: 200 }, sale));
  const dataDir = await mkdtemp(join(tmpdir(), 'zarlen-'));
  onTestFinished(() => rm(dataDir, { recursive: true }));
  await cp(server.dataDir, dataDir, { recursive: true });
  await server.close();
  const books = join(dataDir, 'businesses');
  const book = (await readdir(books)).find((name) => name.endsWith('.sqlite')) ?? '';
  // 100 times with a shift of 0 days: all sales stay on 2026-03-09.
  repeatSales(join(books, book), SALES / POSTED, 0);
  const again = await startTestServer({ dataDir });
  // Vitest runs these hooks in reverse order, so the server closes before its folder is removed.
  onTestFinished(() => again.close());
  return { till: device(await again.signIn(owner)), tea, sale };
}

test('goods come of which 100,000 sales went ahead', { timeout: 600_000 }, async ({ task }) => {
  const { till, tea, sale } = await openTeaShop();
  const purchases: number[] = [];
  const sales: number[] = [];
  // Four purchases of 10 against 100,080 units sold leave 100,040 missing; the fifth brings
  // 200,000 and leaves 99,960 in stock.
  for (let at = 0; at < PURCHASES; at += 1) {
    // The last one is enough for all of them.
    const qty = at === PURCHASES - 1 ? 2 * SALES : 10;
    purchases.push(await timeOf(() => till.do(['purchase', purchaseOf(tea, String(qty))])));
    for (let sold = 0; sold < SALES_AFTER_EACH; sold += 1) {
      sales.push(await timeOf(() => till.do(sale())));
      // The pause is outside the measured time.
      await wait(100);
    }
  }
  task.meta.figures = [
    { figure: 'A purchase of what 100,000 sales wait for, at worst, ms', large: Math.max(...purchases), limit: 1000 },
    { figure: '… a sale of the same shop meanwhile, ms', large: median(sales), limit: 250 },
    { figure: '… at worst, ms', large: Math.max(...sales), limit: 1000 },
  ];
});
