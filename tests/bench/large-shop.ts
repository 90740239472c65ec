import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { LOCAL_SCHEMA_VERSION } from '../../packages/database/migrations.ts';
import { MAX_PUSH_OPERATIONS } from '../../packages/sync/wire.ts';
import { makeCopy } from '../../server/ledger/sync/make-copy.ts';
import type { StoredShop } from '../browser/harness.ts';
import { startTestServer } from '../server/harness.ts';
import { device } from '../server/ledger/device.ts';

/** A shop of some years. Raise the number when it changes: every machine then makes it anew. */
const VERSION = 2;
export const GOODS = 20_000;
export const CUSTOMERS = 5_000;
export const SALES = 30_000;
const SALES_A_DAY = 100;
const LAST_DAY = Date.parse('2026-03-10');

const CACHE = 'node_modules/.cache/zarlen-bench';

/**
 * A copy of the shop's data folder, for one server of the running test, and its owner. The server itself posts every document, which takes
 * minutes; so the folder is kept beside the installed packages, and later runs begin with it.
 */
export async function largeShop(): Promise<StoredShop> {
  const stored = `${CACHE}/shop-${VERSION}-${GOODS}-${CUSTOMERS}-${SALES}`;
  if (!(await stat(stored).catch(() => undefined))) await make(stored);
  const dataDir = await mkdtemp(join(tmpdir(), 'zarlen-'));
  // Once the server that is opened on it has stopped: what is announced last comes first.
  onTestFinished(() => rm(dataDir, { recursive: true }));
  await cp(stored, dataDir, { recursive: true });
  await addCopy(stored, `${dataDir}/businesses`);
  return { dataDir, account: JSON.parse(await readFile(join(dataDir, 'owner.json'), 'utf8')) };
}

/** After some years the shop has its copy for new devices, too. */
async function addCopy(stored: string, businesses: string): Promise<void> {
  const made = `${stored}.whole-${LOCAL_SCHEMA_VERSION}`;
  const [id = ''] = (await readdir(businesses)).flatMap((name) => /^(.+)\.sqlite$/.exec(name)?.[1] ?? []);
  const copy = `${businesses}/${id}.devices`;
  if (await stat(made).catch(() => undefined)) return cp(made, copy);
  const tenant = { id, currency: 'PKR', timezone: 'Asia/Karachi' };
  await makeCopy({ file: `${businesses}/${id}.sqlite`, copy, tenant });
  await cp(copy, made);
}

async function make(stored: string): Promise<void> {
  console.log(`The large shop is made; this happens once.`);
  const server = await startTestServer();
  try {
    const owner = await server.signUp({ shop_name: 'Large shop' });
    const till = device(owner);
    for (const batch of batches(documents())) await till.do(...batch);
    // Without a tax rule nothing can be sold.
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: dayOf(SALES - 1) });
    const { email, password } = owner;
    await server.restart(async () => {
      await mkdir(CACHE, { recursive: true });
      const half = await mkdtemp(`${CACHE}/half-`);
      await cp(server.dataDir, half, { recursive: true });
      await writeFile(join(half, 'owner.json'), JSON.stringify({ email, password }));
      // Whoever is interrupted leaves no half of a shop.
      await rename(half, stored);
    });
  } finally {
    await server.close();
  }
}

type Change = readonly [kind: string, payload: Record<string, unknown>];

/** Everything that the shop has done, in its order. */
function* documents(): Generator<Change> {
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
      qty: '500',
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

/** The day of a sale. */
const dayOf = (sale: number) =>
  new Date(LAST_DAY - Math.floor((SALES - 1 - sale) / SALES_A_DAY) * 86_400_000).toISOString().slice(0, 10);

/** The same in every run; one letter for each kind. */
const idOf = (kind: string, at: number) => `0190000${kind}-0000-7000-8000-${at.toString(16).padStart(12, '0')}`;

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
