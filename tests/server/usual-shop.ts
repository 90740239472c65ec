import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import Database from 'libsql';
import { onTestFinished, vi } from 'vitest';
import { MAX_PUSH_OPERATIONS } from '../../packages/sync/wire.ts';
import { digest } from '../../tools/build/files.ts';
import { type Client, RefusedCall, startTestServer, type TestServer, type TestTerms } from './harness.ts';
import { device } from './ledger/device.ts';

const GOODS = 2_000;
const CUSTOMERS = 800;
const SUPPLIERS = 40;
const SALES = 3_000;
const MOST_LINES = 60;
const DAYS = 60;

/** A shop that is stored already, in a folder that is the test's own. */
export interface StoredShop {
  readonly dataDir: string;
  readonly account: Pick<Client, 'email' | 'password'>;
}

/**
 * A running server, and the owner of a shop as it usually is: sales of 1 to 60 lines, hundreds of them on one day and all entered in
 * one moment, some taken back; names in Urdu; three places. Whatever reads, sends, shows or writes in pieces is tried with it.
 *
 * ```ts
 * const { server, owner } = await openUsualShop();
 * ```
 *
 * In a browser: `openShop(await usualShop())`.
 */
export async function openUsualShop(terms: TestTerms = {}): Promise<{ server: TestServer; owner: Client }> {
  const { dataDir, account } = await usualShop();
  const server = await startTestServer({ ...terms, dataDir });
  onTestFinished(server.close);
  return { server, owner: await server.signIn(account) };
}

/** The same in a folder, for whoever starts the server otherwise. */
export async function usualShop(): Promise<StoredShop> {
  const files: [string, Buffer][] = [];
  // The books hang on the whole engine and server.
  for (const folder of ['packages', 'server', 'public/shared', 'tests/server/ledger/device.ts', import.meta.filename]) {
    const names = folder.endsWith('.ts') ? [''] : (await readdir(folder, { recursive: true })).sort();
    for (const name of names) {
      const path = join(folder, name);
      if (path.endsWith('.ts')) files.push([name, await readFile(path)]);
    }
  }
  const live = async (owner: Client) => {
    // The engine stamps what it writes by the machine's own clock.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-10T07:00:00Z') });
    await liveTwoMonths(owner).finally(vi.useRealTimers);
  };
  return storedShop(`node_modules/.cache/zarlen/usual-shop/${digest(files)}`, live, async (made) => {
    for (const name of await readdir(dirname(made))) {
      const other = join(dirname(made), name);
      // Somebody may still be copying a younger one.
      const isOld = (await stat(other)).mtimeMs < Date.now() - 3_600_000;
      if (isOld && name !== LOCK) await rm(other, { recursive: true });
    }
  });
}

const LOCK = 'making.lock';

/**
 * A copy of a shop's data folder for the running test. The server itself posts every document, which takes its time; so the folder is
 * kept, and whoever asks for the same one later, or meanwhile, gets that. `finish` may still change the files.
 */
export async function storedShop(
  stored: string,
  live: (owner: Client) => Promise<unknown>,
  finish: (dataDir: string) => void | Promise<void> = () => {},
): Promise<StoredShop> {
  const isMade = () => stat(stored).catch(() => undefined);
  if (!(await isMade())) {
    await mkdir(dirname(stored), { recursive: true });
    const leave = await turnAt(join(dirname(stored), LOCK));
    try {
      if (!(await isMade())) await make(stored, live, finish);
    } finally {
      leave();
    }
  }
  const dataDir = await mkdtemp(join(tmpdir(), 'zarlen-'));
  // Once the server that is opened on it has stopped: what is announced last comes first.
  onTestFinished(() => rm(dataDir, { recursive: true }));
  await cp(stored, dataDir, { recursive: true });
  return { dataDir, account: JSON.parse(await readFile(join(dataDir, 'owner.json'), 'utf8')) };
}

/** Waits until no other process has this file. The system itself gives it up when one dies. */
async function turnAt(path: string): Promise<() => void> {
  const file = new Database(path);
  for (;;) {
    try {
      file.exec('PRAGMA journal_mode = OFF; BEGIN EXCLUSIVE');
      return () => file.close();
    } catch (error) {
      if ((error as { code?: string }).code !== 'SQLITE_BUSY') throw error;
      await setTimeout(200);
    }
  }
}

async function make(
  stored: string,
  live: (owner: Client) => Promise<unknown>,
  finish: (dataDir: string) => void | Promise<void>,
): Promise<void> {
  // Whoever is interrupted leaves no half of a shop.
  const half = `${stored}.half`;
  await rm(half, { recursive: true, force: true });
  await mkdir(half);
  const server = await startTestServer({ dataDir: half });
  try {
    const owner = await server.signUp();
    await live(owner);
    const { email, password } = owner;
    await writeFile(join(half, 'owner.json'), JSON.stringify({ email, password }));
  } finally {
    await server.close();
  }
  await finish(half);
  await rename(half, stored);
}

/** What a till sends: the kind of record, and the record. */
export type Change = readonly [kind: string, payload: Record<string, unknown>];

/** Pushes them in their order, as many at once as the server takes. */
export async function pushAll(owner: Client, all: Iterable<Change>): Promise<void> {
  const till = device(owner);
  const send = async (batch: readonly Change[]): Promise<void> => {
    try {
      await till.do(...batch);
    } catch (error) {
      if (!(error instanceof RefusedCall) || error.status !== 413 || batch.length === 1) throw error;
      // Some have thousands of lines.
      const half = Math.ceil(batch.length / 2);
      await send(batch.slice(0, half));
      await send(batch.slice(half));
    }
  };
  let batch: Change[] = [];
  for (const change of all) {
    batch.push(change);
    if (batch.length < MAX_PUSH_OPERATIONS) continue;
    await send(batch);
    batch = [];
  }
  if (batch.length > 0) await send(batch);
}

async function liveTwoMonths(owner: Client): Promise<void> {
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
  await pushAll(owner, lists());
  const [main] = await owner.get('/locations');
  const places: string[] = [main.id];
  for (const [code, name] of Object.entries({ GD: 'گودام', BZ: 'Bazaar' })) {
    const { id } = await owner.post('/locations', { code, name });
    places.push(id);
    for (let at = 0; at < GOODS; at += 500) {
      const items = Array.from({ length: 500 }, (_, of) => ({ product_id: idOf('a', at + of), qty: '500' }));
      const moved = { from_warehouse_id: main.id, to_warehouse_id: id, reason: 'New shelves', items };
      await owner.post('/stock-transfers', { ...moved, transfer_date: dayOf(0) });
    }
  }
  await pushAll(owner, documents(places));
  for (let at = 0; at < SALES; at += 75) {
    await owner.post(`/sales/${idOf('d', at)}/reverse`, { with_payments: true });
  }
}

/** Each of its last days has more sales than the one before, and the last one hundreds. */
const dayOf = (sale: number) =>
  new Date(Date.parse('2026-03-10') - Math.floor(DAYS * (1 - sale / SALES) ** 2) * 86_400_000)
    .toISOString()
    .slice(0, 10);

const priceOf = (item: number) => 500 * (1 + ((item * 37) % 400));

function* lists(): Generator<Change> {
  const random = seeded(81);
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T;
  for (let at = 0; at < GOODS; at += 1) {
    const amounts = { selling_price_minor: priceOf(at), cost_price_minor: priceOf(at) * 0.8 };
    const [category_name, ...wares] = pick(WARES);
    const texts = { sku: `G${at}`, barcode: `896${String(at).padStart(10, '0')}`, category_name };
    yield ['product', { id: idOf('a', at), ...texts, name: `${pick(wares)} ${at}`, ...amounts }];
  }
  for (let at = 0; at < GOODS; at += 1000) {
    const items = Array.from({ length: 1000 }, (_, of) => ({
      product_id: idOf('a', at + of),
      qty: '5000',
      unit_cost_minor: priceOf(at + of) * 0.8,
    }));
    yield ['opening_stock', { id: idOf('b', at), opening_date: dayOf(0), items }];
  }
  for (let at = 0; at < CUSTOMERS + SUPPLIERS; at += 1) {
    const party_type = at < CUSTOMERS ? 'customer' : 'supplier';
    // Many are called alike.
    const person = { display_name: `${pick(PEOPLE)} ${pick(PEOPLE)}`, phone: `0300${String(at).padStart(7, '0')}` };
    yield ['party', { id: idOf('c', at), party_type, ...person, opening_balance_minor: at % 5 === 0 ? 1_000 * at : 0 }];
  }
}

function* documents(places: readonly string[]): Generator<Change> {
  const random = seeded(18);
  const upTo = (most: number) => Math.floor(random() * most);
  const currency = 'PKR';
  for (let at = 0; at < SALES; at += 1) {
    const day = dayOf(at);
    // Most have a few lines; some goods stand there twice.
    const items = Array.from({ length: 1 + Math.floor(random() ** 5 * MOST_LINES) }, (_, of) => {
      const item = upTo(GOODS);
      const line = { product_id: idOf('a', item), qty: String(1 + upTo(5)), unit_price_minor: priceOf(item) };
      return { id: idOf('e', at * MOST_LINES + of), ...line };
    });
    // Every third has it written down, and some of those pay later.
    const customer_id = at % 3 === 0 ? idOf('c', upTo(CUSTOMERS)) : null;
    const terms = { currency, discount_minor: at % 10 === 0 ? 100 : 0, tax_minor: 0, warehouse_id: places[at % 3] };
    yield ['sale', { id: idOf('d', at), customer_id, sale_date: day, ...terms, items }];
    if (at % 9 === 0) {
      const amount_minor = (items[0] as (typeof items)[number]).unit_price_minor;
      const paid = { direction: 'receipt', party_id: customer_id, payment_date: day, method: 'cash' };
      yield ['payment', { id: idOf('f', at), ...paid, currency, amount_minor, allocation_policy: 'oldest-first' }];
    }
    if (at % 15 === 1) {
      yield ['expense', { id: idOf('g', at), expense_date: day, currency, amount_minor: 5_000, method: 'cash' }];
    }
    if (at % 30 === 2) {
      const bought = Array.from({ length: 1 + upTo(MOST_LINES) }, (_, of) => {
        const item = upTo(GOODS);
        const line = { product_id: idOf('a', item), qty: '20', unit_cost_minor: Math.round(priceOf(item) * 0.75) };
        return { id: idOf('h', at * MOST_LINES + of), ...line };
      });
      const supplier_id = idOf('c', CUSTOMERS + upTo(SUPPLIERS));
      const bill = { supplier_id, purchase_date: day, currency, tax_rate_ppm: 0, items: bought };
      yield ['purchase', { id: idOf('i', at), ...bill }];
    }
    if (at % 40 === 3) {
      const [first] = items;
      yield [
        'return',
        {
          id: idOf('j', at),
          sale_id: idOf('d', at),
          return_date: day,
          items: [{ product_id: first?.product_id, qty: '1' }],
        },
      ];
    }
  }
}

const PEOPLE = ['احمد', 'بلال', 'عائشہ', 'نسرین', 'عثمان', 'ثنا', 'عمران', 'خان', 'Malik', 'Butt', 'قریشی', 'شیخ'];

/** A category, and what people call its goods. */
const WARES = [
  ['اناج', 'چاول', 'آٹا', 'دال مسور', 'Basmati'],
  ['Soap', 'Soap', 'صابن', 'Shampoo'],
  ['چائے', 'چائے', 'Tea', 'قہوہ'],
  ['Oil', 'کوکنگ آئل', 'Ghee', 'گھی'],
] as const;

/** The same in every run, for one letter of each kind. As devices make them: in the order of time, and else of chance. */
export function idOf(kind: string, at: number): string {
  const random = seeded(kind.charCodeAt(0) * 2 ** 24 + at);
  const hex = (digits: number) =>
    Math.floor(random() * 16 ** digits)
      .toString(16)
      .padStart(digits, '0');
  const time = (0x0190_0000_0000 + at * 60_000).toString(16).padStart(12, '0');
  return `${time.slice(0, 8)}-${time.slice(8)}-7${hex(3)}-8${hex(3)}-${hex(6)}${hex(6)}`;
}

/** Numbers from 0 to 1 that come in the same order each time (mulberry32). */
export function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
