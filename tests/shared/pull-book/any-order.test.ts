/*
 * Plays a random shop on the server while one device follows it through two stores, the till's own
 * database and the shell's book of records. Changes reach the book directly from the pull feed, or
 * through the database and then a merge, in random order and page sizes, with offline sales in
 * between. At the end the device catches up and its book must show the same rows as that of a
 * fresh device that read the feed once. The dice are seeded, so the choices repeat from run to
 * run.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, expect, test, vi } from 'vitest';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import type { SyncPullPage } from '../../../packages/sync/wire.ts';
import type { ShellBook, SyncMarks } from '../../../public/shared/shell-records.ts';
import { type Dice, dice } from '../../fakes/dice.ts';
import { type Client, RefusedCall } from '../../server/harness.ts';
import { openBusiness } from '../../sync/appliers/devices.ts';
import { applyPage } from '../../sync/appliers/feed.ts';
import { apply, hydrate, openShellBook } from './shell-book.ts';

afterEach(() => void vi.unstubAllGlobals());

/** What a shop does on the server's screens, with something taken back of each kind. */
async function shopOf(owner: Client, { below, pick }: Dice) {
  const made = new Map<string, string[]>();
  // Where nothing of a kind has been made yet, a random id stands in, and a request naming it can
  // be refused like other impossible work.
  const one = (path: string) => pick(made.get(path) ?? [randomUUID()]);
  const named = (what: string) => ({ name: `${what} ${below(1_000_000)}` });
  async function add(path: string, body: object): Promise<void> {
    const { id } = await owner.post(path, { id: randomUUID(), ...body });
    made.set(path, [...(made.get(path) ?? []), id]);
  }
  const undo = (path: string) => owner.post(`${path}/${one(path)}/reverse`, { id: randomUUID(), reason: 'Mistake' });
  const goods = (more: object = {}) => ({
    items: [{ product_id: one('/products'), qty: `${1 + below(9)}.25`, ...more }],
  });

  const product = () => {
    const category = made.get('/categories');
    return add('/products', {
      ...named('Item'),
      purchase_price: '100',
      selling_price: '150',
      opening_qty: String(1 + below(30)),
      ...(category && { category_id: pick(category) }),
    });
  };
  const [main] = await owner.get('/locations');
  const { id: to_warehouse_id } = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const places = { from_warehouse_id: main.id, to_warehouse_id, reason: 'Full' };
  // These records come first because the work below picks from them: a sale needs a customer and a
  // product, a purchase a supplier.
  await add('/customers', named('Customer'));
  await add('/suppliers', named('Supplier'));
  await add('/categories', named('Category'));
  await product();

  const work: readonly (() => Promise<unknown>)[] = [
    product,
    () => owner.put(`/categories/${one('/categories')}`, named('Category')),
    () => owner.put(`/customers/${one('/customers')}`, named('Customer')),
    () => owner.patch(`/products/${one('/products')}/status`, { active: below(3) > 0 }),
    () => add('/sales', { customer_id: one('/customers'), ...goods({ unit_price: '150' }) }),
    () => undo('/sales'),
    () => add('/purchases', { supplier_id: one('/suppliers'), ...goods({ unit_cost: String(50 + below(50)) }) }),
    () => undo('/purchases'),
    () => add('/stock-adjustments', { reason: 'Counted', items: [{ product_id: one('/products'), qty_delta: '2' }] }),
    () => undo('/stock-adjustments'),
    () => add('/stock-transfers', { ...places, ...goods() }),
    () => undo('/stock-transfers'),
    () => add('/payments', { party_id: one('/customers'), amount: '10' }),
    () => undo('/payments'),
  ];
  /** What can't be done now is refused, and changes nothing. */
  return () =>
    pick(work)().catch((error) => {
      // Dice often pick something impossible, such as reversing the same sale twice. Only the
      // server's refusal is swallowed; another error still fails the run.
      if (!(error instanceof RefusedCall)) throw error;
    });
}

/**
 * Archived rows are dropped and the rest sorted, so two books match when they show the same rows,
 * whatever their order.
 */
const rowsOf = <Row extends SyncMarks>(rows: readonly Row[], ...fields: (keyof Row)[]) =>
  rows
    .filter(({ arch }) => !arch)
    .map((row) => [row.uid, ...fields.map((field) => row[field])].join(' '))
    .sort();

/**
 * The stock field s is not among those compared.
 */
const shownIn = ({ items, customers, invoices, bills, payments }: ShellBook) => ({
  items: rowsOf(items, 'c', 'n', 'p', 'k', 'fed', 'g', 't'),
  customers: rowsOf(customers, 'n', 'obm'),
  invoices: rowsOf(invoices, 'no', 'cust', 'amt', 'st'),
  bills: rowsOf(bills, 'no', 'sup', 'amt', 'st'),
  payments: rowsOf(payments, 'no', 'cust', 'amt', 'dir'),
});

test.each([4, 6])(
  'whichever of its two books hears of a change first, a device shows what a new one does (seed %i)',
  async (seed) => {
    const random = dice(seed);
    const { below, pick } = random;
    const { owner, device } = await openBusiness();
    // The two stores keep separate cursors: since belongs to the book, till.cursor() to the
    // database. Either may therefore be ahead of the other. Each way returns whether more pages
    // wait, which lets the loops further down run it until it is done.
    const follow = (name: string) => {
      const [till, book] = [device(name), openShellBook()];
      let since = 0;
      const read = (from: number, limit: number): Promise<SyncPullPage> =>
        owner.get(`/sync/pull?since=${from}&limit=${limit}`);
      const ways = {
        async shell(limit: number) {
          const { changes, cursor, has_more } = await read(since, limit);
          apply(changes, book, { accountInUse: () => false });
          since = cursor;
          return has_more;
        },
        async device(limit: number) {
          const { changes, cursor, has_more } = await read(till.cursor(), limit);
          applyPage(till, changes, cursor);
          return has_more;
        },
        // Reads no feed: it carries what the database holds into the book, and so is finished
        // after one call.
        async merge() {
          hydrate(till.db, book);
          return false;
        },
      };
      return { till, book, ways };
    };
    const sell = ({ till, book }: ReturnType<typeof follow>) => {
      // The book may know a product that the database has not pulled yet, and the till can only
      // sell what its database has. If there is no common item, no sale takes place.
      const item = book.items.find(({ uid }) => till.db.get('SELECT 1 FROM products WHERE id = ?', [uid ?? null]));
      if (!item?.uid) return;
      offlineSale(till, { saleDate: '2026-03-10', items: [{ productId: item.uid, qty: '1', unitPriceMinor: 15_000 }] });
      // The sale is written to the database alone, so the book's stock is lowered by hand here.
      item.s = String(Number(item.s) - 1);
    };

    const work = await shopOf(owner, random);
    const shop = follow('shop');
    for (let at = 0; at < 120; at += 1) {
      await work();
      if (below(8) === 0) sell(shop);
      if (below(8) === 0) await shop.till.push();
      // Zero to three steps of one to nine changes each, so a page may end between changes that
      // belong together and the stores drift apart.
      for (let steps = below(4); steps > 0; steps -= 1) await pick(Object.values(shop.ways))(1 + below(9));
    }
    // Unsent sales must reach the server before the last reading, or the fresh device could not
    // know of them.
    await shop.till.push();
    const isDeviceFirst = below(2) === 0;
    const { shell, device: pull, merge } = shop.ways;
    // Either store may finish first, but the merge follows the database pull in both orders, so
    // that it carries the complete database.
    for (const way of isDeviceFirst ? [pull, merge, shell] : [shell, pull, merge]) while (await way(500));

    const fresh = follow('fresh');
    // The ways run in the order in which they are declared: shell, device, merge.
    for (const way of Object.values(fresh.ways)) while (await way(500));
    expect(shownIn(shop.book)).toEqual(shownIn(fresh.book));
  },
);
