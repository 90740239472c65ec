import { cp, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { LOCAL_SCHEMA_VERSION } from '../../packages/database/migrations.ts';
import { makeCopy } from '../../server/ledger/sync/make-copy.ts';
import { type Change, idOf, pushAll, type StoredShop, seeded, storedShop } from '../server/usual-shop.ts';
import { repeatSales } from './repeat-sales.ts';

/** A shop of some years. Raise the number when it changes: every machine then makes it anew. */
const VERSION = 4;
export const GOODS = 20_000;
export const CUSTOMERS = 5_000;
export const SALES = 30_000;
const SALES_A_DAY = 100;
const DAY_MS = 86_400_000;
const DAYS = SALES / SALES_A_DAY;
const LAST_DAY = Date.parse('2026-03-10');

const CACHE = 'node_modules/.cache/zarlen-bench';

/** The shop for one server of the running test, in a folder of the test's own. Making it takes minutes. */
export async function largeShop(times = 1): Promise<StoredShop> {
  const stored = `${CACHE}/shop-${VERSION}-${GOODS}-${CUSTOMERS}-${SALES * times}`;
  const shop = await storedShop(
    stored,
    async (owner) => {
      console.log(`The large shop is made; this happens once.`);
      await pushAll(owner, documents(LAST_DAY - (times - 1) * DAYS * DAY_MS));
      // Without a tax rule nothing can be sold.
      await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-03-10' });
    },
    async (made) => {
      if (times > 1) repeatSales(await bookIn(made), times, DAYS);
    },
  );
  await addCopy(stored, `${shop.dataDir}/businesses`);
  return shop;
}

/** After some years the shop has its copy for new devices, too. */
async function addCopy(stored: string, businesses: string): Promise<void> {
  const made = `${stored}.copy-${LOCAL_SCHEMA_VERSION}`;
  const file = await bookIn(dirname(businesses));
  const id = basename(file, '.sqlite');
  const copy = `${businesses}/${id}.devices`;
  if (await stat(made).catch(() => undefined)) return cp(made, copy);
  const tenant = { id, currency: 'PKR', timezone: 'Asia/Karachi' };
  await makeCopy({ file, copy, tenant });
  await cp(copy, made);
}

/** The one business of a data folder. */
async function bookIn(folder: string): Promise<string> {
  const files = await readdir(join(folder, 'businesses'));
  return join(folder, 'businesses', files.find((name) => name.endsWith('.sqlite')) ?? '');
}

/** Everything that the shop has done, in its order. */
function* documents(lastDay: number): Generator<Change> {
  const dayOf = (sale: number) =>
    new Date(lastDay - Math.floor((SALES - 1 - sale) / SALES_A_DAY) * DAY_MS).toISOString().slice(0, 10);
  const random = seeded(18);
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T;
  const prices: number[] = [];
  for (let at = 0; at < GOODS; at += 1) {
    const price = 1_000 * Math.ceil(random() ** 3 * 500);
    prices.push(price);
    const name = `${pick(MAKERS)} ${pick(WARES)} ${pick(SIZES)} ${at}`;
    const amounts = { selling_price_minor: price, cost_price_minor: price * 0.8 };
    yield ['product', { id: idOf('a', at), ...barcodeOf(at), name, category_name: pick(WARES), ...amounts }];
  }
  for (let at = 0; at < GOODS; at += 1000) {
    const items = prices.slice(at, at + 1000).map((price, of) => ({
      product_id: idOf('a', at + of),
      qty: '5000',
      unit_cost_minor: price * 0.8,
    }));
    yield ['opening_stock', { id: idOf('b', at), opening_date: dayOf(0), items }];
  }
  for (let at = 0; at < CUSTOMERS; at += 1) {
    const phone = `0300${String(at).padStart(7, '0')}`;
    const display_name = `${pick(PEOPLE)} ${pick(PEOPLE)} ${at}`;
    yield ['party', { id: idOf('c', at), party_type: 'customer', display_name, phone, opening_balance_minor: 0 }];
  }
  for (let at = 0; at < SALES; at += 1) {
    const items = Array.from({ length: 1 + Math.floor(random() * 3) }, (_, of) => {
      // A few goods make most of the sales.
      const product = Math.floor(random() ** 2 * GOODS);
      const line = { product_id: idOf('a', product), qty: '1', unit_price_minor: prices[product] as number };
      return { id: idOf('e', at * 3 + of), ...line };
    });
    const sale_date = dayOf(at);
    // Every third customer has it written down, and every third of those then pays what he can.
    const customer = at % 3 === 0 ? idOf('c', Math.floor(random() * CUSTOMERS)) : null;
    const terms = { currency: 'PKR', discount_minor: 0, tax_minor: 0, items };
    yield ['sale', { id: idOf('d', at), customer_id: customer, sale_date, ...terms }];
    if (at % 9 !== 0) continue;
    const payment = { direction: 'receipt', party_id: customer, payment_date: sale_date, currency: 'PKR' };
    const amount_minor = items.reduce((sum, item) => sum + item.unit_price_minor, 0);
    yield [
      'payment',
      { id: idOf('f', at), ...payment, amount_minor, method: 'cash', allocation_policy: 'oldest-first' },
    ];
  }
}

const MAKERS = ['Shan', 'Noor', 'Ravi', 'Sona', 'Chand', 'Bahar', 'Mehran', 'Zam'];
const WARES = [
  'Rice',
  'Flour',
  'Soap',
  'Tea',
  'Oil',
  'Biscuits',
  'Salt',
  'Shampoo',
  'Matches',
  'Milk',
  'Juice',
  'Pens',
];
const SIZES = ['100 g', '250 g', '500 g', '1 kg', '5 kg', 'small', 'large'];
const PEOPLE = ['Ahmed', 'Bilal', 'Ayesha', 'Nasreen', 'Usman', 'Sana', 'Imran', 'Khan', 'Malik', 'Butt', 'Qureshi'];

/** How an item is found at the till. */
export const barcodeOf = (item: number) => ({
  sku: `G${String(item).padStart(5, '0')}`,
  barcode: `896${String(item).padStart(10, '0')}`,
});
