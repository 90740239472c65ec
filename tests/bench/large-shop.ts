import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { LOCAL_SCHEMA_VERSION } from '../../packages/database/migrations.ts';
import { MAX_PUSH_OPERATIONS } from '../../packages/sync/wire.ts';
import { makeCopy } from '../../server/ledger/sync/make-copy.ts';
import type { StoredShop } from '../browser/harness.ts';
import { startTestServer } from '../server/harness.ts';
import { device } from '../server/ledger/device.ts';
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

/**
 * A copy of the shop's data folder, for one server of the running test, and its owner. The server itself posts every document, which takes
 * minutes; so the folder is kept beside the installed packages, and later runs begin with it.
 */
export async function largeShop(times = 1): Promise<StoredShop> {
  const stored = `${CACHE}/shop-${VERSION}-${GOODS}-${CUSTOMERS}-${SALES * times}`;
  if (!(await stat(stored).catch(() => undefined))) await make(stored, times);
  const dataDir = await mkdtemp(join(tmpdir(), 'zarlen-'));
  // Once the server that is opened on it has stopped: what is announced last comes first.
  onTestFinished(() => rm(dataDir, { recursive: true }));
  await cp(stored, dataDir, { recursive: true });
  await addCopy(stored, `${dataDir}/businesses`);
  return { dataDir, account: JSON.parse(await readFile(join(dataDir, 'owner.json'), 'utf8')) };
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

async function make(stored: string, times: number): Promise<void> {
  console.log(`The large shop is made; this happens once.`);
  const lastDay = LAST_DAY - (times - 1) * DAYS * DAY_MS;
  const server = await startTestServer();
  try {
    const owner = await server.signUp({ shop_name: 'Large shop' });
    const till = device(owner);
    for (const batch of batches(documents(lastDay))) await till.do(...batch);
    // Without a tax rule nothing can be sold.
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-03-10' });
    const { email, password } = owner;
    await server.restart(async () => {
      await mkdir(CACHE, { recursive: true });
      const half = await mkdtemp(`${CACHE}/half-`);
      await cp(server.dataDir, half, { recursive: true });
      await writeFile(join(half, 'owner.json'), JSON.stringify({ email, password }));
      if (times > 1) repeatSales(await bookIn(half), times, DAYS);
      // Whoever is interrupted leaves no half of a shop.
      await rename(half, stored);
    });
  } finally {
    await server.close();
  }
}

type Change = readonly [kind: string, payload: Record<string, unknown>];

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

/** The same in every run, for one letter of each kind. As devices make them: in the order of time, and else of chance. */
function idOf(kind: string, at: number): string {
  const random = seeded(kind.charCodeAt(0) * 2 ** 24 + at);
  const hex = (digits: number) =>
    Math.floor(random() * 16 ** digits)
      .toString(16)
      .padStart(digits, '0');
  const time = (0x0190_0000_0000 + at * 60_000).toString(16).padStart(12, '0');
  return `${time.slice(0, 8)}-${time.slice(8)}-7${hex(3)}-8${hex(3)}-${hex(6)}${hex(6)}`;
}

function* batches(all: Iterable<Change>): Generator<Change[]> {
  let batch: Change[] = [];
  for (const change of all) {
    batch.push(change);
    if (batch.length < MAX_PUSH_OPERATIONS) continue;
    yield batch;
    batch = [];
  }
  yield batch;
}

/** Numbers from 0 to 1 that come in the same order each time (mulberry32). */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
