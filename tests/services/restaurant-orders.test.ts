/*
 * Drives the queue of offline restaurant orders against a fake server and a fake IndexedDB. Orders
 * are taken, moved and paid on the device, and only a replay sends them; the tests then compare
 * the counts of that pass with the server's own list of what was done. Mishaps are laid out by
 * kind of request before a replay and used up one by one, so a test depends on the order in which
 * the queue sends. The fixture gives every test its own database, page, lock and server.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { describe, expect, vi } from 'vitest';
import { createBookLock } from '../../public/services/book/book-lock.ts';
import type {
  NewOfflineOrder,
  OfflineRestaurantOrder as Order,
  RestaurantOrders,
} from '../../public/services/offline/restaurant-offline-orders.ts';
import { createRestaurantOrders } from '../../public/services/offline/restaurant-orders-queue.ts';
import type { BookLock } from '../../public/shared/book-lock.ts';
import { lineNetMinor, type OrderStatus } from '../../public/shared/restaurant-orders.ts';
import { connectionLost, type FakeAnswer, type FakeRequest } from '../fakes/network.ts';
import { moneyIn } from '../shared/money/fixture.ts';
import { test as base, type Page } from './api/client.ts';

/**
 * The number fills the last twelve digits, so uuid(7) ends in 000000000007. Ids therefore sort by
 * their number.
 */
const uuid = (n: number) => `0190a1b2-0000-7000-8000-${String(n).padStart(12, '0')}`;
const [KARAHI, NAAN, TILL, TABLE] = [1, 2, 3, 4].map(uuid) as [string, string, string, string];

const DINNER: NewOfflineOrder = {
  title: 'Table by the door',
  table: { id: TABLE, name: 'T1' },
  currency: 'PKR',
  lines: [
    { menu_id: NAAN, name: 'Naan', unit_minor: '3000', quantity: '4', preparation_note: '' },
    { menu_id: KARAHI, name: 'Karahi', unit_minor: '145050', quantity: '1.5', preparation_note: 'less chilli' },
  ],
};
/**
 * In minor units: 4 × 3000 is 12000, 1.5 × 145050 is 217575, and together they make 229575, or PKR
 * 2295.75.
 */
const DINNER_NET = '229575';
/**
 * The tendered amount is in whole rupees, unlike the prices. 2300 is 230000 in minor units, which
 * leaves 425 as change.
 */
const PAID = { payment_method: 'cash', tendered: '2300', tax_code: 'STD', tax_amount: '0' } as const;
/**
 * Each step raises the server's version by one. An order is created at version 1, so a served one
 * is at version 5.
 */
const TO_TABLE = ['sent', 'preparing', 'ready', 'served'] as const satisfies OrderStatus[];

interface Restaurant extends RestaurantOrders {
  page: Page;
  lock: BookLock;
  kitchen: Kitchen;
  /** Takes an order and brings it as far. */
  serve(steps?: readonly OrderStatus[], terms?: Partial<NewOfflineOrder>): Promise<Order>;
  only(): Promise<Order>;
}

const test = base.extend('restaurant', async ({ page }): Promise<Restaurant> => {
  // A new factory is an empty database, so no order of an earlier test is found by list or replay.
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('ZarlenHttpClient', page.client);
  vi.stubGlobal('Money', moneyIn('PKR'));
  const lock = createBookLock(page);
  vi.stubGlobal('ZarlenBookLock', lock);
  // The business and its PIN are in place before the first order, so orders are sealed from the
  // start. Tests about orders without a PIN switch to another business or take the lock away.
  await lock.configure('shop');
  await lock.setPin('482916');
  const orders = createRestaurantOrders(page);
  return {
    ...orders,
    page,
    lock,
    kitchen: openKitchen(page),
    async serve(steps = TO_TABLE, terms = {}) {
      // Orders are taken a second apart on the page's clock, so no two share a moment. Many tests
      // pick orders from the list by position.
      await page.advance(1_000);
      let order = await orders.take({ ...DINNER, ...terms });
      for (const step of steps) order = await orders.move(order, step);
      return order;
    },
    async only() {
      const [order, ...others] = await orders.list();
      if (!order || others.length > 0) throw new Error(`There are ${others.length + 1} orders`);
      return order;
    },
  };
});

/** The server: a key gets one answer, a status follows from its version, and a table has one open order. */
interface Kitchen {
  /** Each thing that was done, once. */
  readonly done: string[];
  /**
   * What the server charges, whatever price the device sent. A test changes an entry to make the
   * two differ.
   */
  readonly prices: Record<string, string>;
  /**
   * The id of the open cashier session, or null while there is none. Settling compares the session
   * of the request with it.
   */
  till: string | null;
  /** What happens to the next answers, each for one request: it is lost after the work was done, or given instead of it. */
  readonly mishaps: Record<string, ('lost' | FakeAnswer | (() => Promise<unknown>))[]>;
}

/**
 * Answers are remembered across all routes of this one server. Creating an order registers further
 * routes for its id, and these share the version and status of that order through the closure.
 */
function openKitchen({ network }: Page): Kitchen {
  const answers = new Map<string, { body: string; answer: FakeAnswer }>();
  const kitchen: Kitchen = { done: [], prices: { [NAAN]: '3000', [KARAHI]: '145050' }, till: TILL, mishaps: {} };
  // The first order gets uuid(11), which keeps clear of the low numbers used for menu items, till
  // and tables.
  let made = 10;

  // Wraps a route with mishaps and idempotency. A function runs first and the request then goes on
  // as usual; an answer is given back without any work; 'lost' lets the work be done and
  // remembered before the connection breaks.
  const serve = (route: string, name: string, work: (body: Record<string, string>) => FakeAnswer) =>
    network.answer(route, async ({ headers, body }: FakeRequest) => {
      const key = `${route} ${headers.get('Idempotency-Key')}`;
      const mishap = kitchen.mishaps[name]?.shift();
      if (typeof mishap === 'function') await mishap();
      else if (mishap && mishap !== 'lost') return mishap;
      // Looked up after the mishap has finished, because another tab may have sent the same
      // request during it. An earlier look would miss that answer and do the work twice.
      const known = answers.get(key);
      // A key stands for one exact body. The queue has to repeat a request unchanged, down to the
      // order of its fields, or it is refused here.
      if (known && known.body !== JSON.stringify(body)) return refused('Accepted before with other content');
      const answer = known?.answer ?? work(body as Record<string, string>);
      // Only a success, which has no status here, is remembered. After a refusal the same key runs
      // the work again, so a retry can succeed once the cause is gone.
      if (!answer.status) answers.set(key, { body: JSON.stringify(body), answer });
      // Thrown after the answer was stored: the work stands, and sending the request again gets
      // the stored answer.
      if (mishap === 'lost') throw connectionLost();
      return answer;
    });

  network.answer('GET /api/cashier-sessions/current', () => ({ body: { id: kitchen.till } }));
  network.answer('POST /api/submission-status', ({ body }) => {
    const { path, key } = body as Record<string, string>;
    // The path comes without /api, which is added to match the keys that serve builds. A key with
    // no remembered success is reported as refused.
    const known = answers.get(`POST /api${path} ${key}`);
    if (known) return { body: { state: 'completed', response_status: 200 } };
    return { body: { state: 'completed', response_status: 409, response_body: { code: 'REFUSED' } } };
  });
  serve('POST /api/orders', 'create', ({ title, table_id = null, joins, lines }) => {
    made += 1;
    const id = uuid(made);
    // Sorted by menu item, so the terms of DINNER come back with the karahi first although the
    // naan was sent first. Lines can't be matched by their position.
    const terms = [...(lines as unknown as Record<string, string>[])]
      .sort((a, b) => String(a.menu_id).localeCompare(String(b.menu_id)))
      .map(({ menu_id = '', quantity = '', preparation_note = '' }) => {
        // The price that was sent is ignored. A difference isn't refused but shows up in the
        // returned terms, and it is for the queue to notice it.
        const unit_minor = kitchen.prices[menu_id] ?? '0';
        const net_minor = lineNetMinor(quantity, unit_minor);
        return { menu_id, product_id: uuid(9), quantity, preparation_note, unit_minor, net_minor };
      });
    const net = String(terms.reduce((sum, { net_minor }) => sum + Number(net_minor), 0));
    let version = 1;
    let present = 'open';
    network.answer(`GET /api/orders/${id}`, () => ({ body: { id, version, status: present, net_minor: net } }));
    // Both routes check and raise the same version. The server doesn't check the order of the
    // steps, only that the sender knew the latest version.
    for (const action of ['status', 'kitchen']) {
      serve(`POST /api/orders/${id}/${action}`, 'step', ({ expected_version, status, reason }) => {
        if (Number(expected_version) !== version) return refused('Somebody else changed this order');
        version += 1;
        present = String(status);
        kitchen.done.push(`${title} ${action} ${status}`);
        return { body: { id, version, status, status_reason: reason } };
      });
    }
    serve(`POST /api/orders/${id}/settle`, 'settle', (body) => {
      if (Number(body.expected_version) !== version) return refused('Somebody else changed this order');
      if (body.session_id !== kitchen.till) return refused('This cashier session is closed');
      version += 1;
      present = 'settled';
      kitchen.done.push(`${title} paid ${body.sale_date}`);
      const change = String(Number(body.tendered) * 100 - Number(net));
      // Two zeros turn the tendered amount into minor units, which holds for an amount without
      // decimals, such as 2300.
      const amounts = { net_minor: net, total_minor: net, tendered_minor: `${body.tendered}00`, change_minor: change };
      const { session_id, payment_method } = body;
      return {
        body: { order_id: id, sale_id: uuid(90), invoice_no: 'INV-7', session_id, payment_method, ...amounts },
      };
    });
    kitchen.done.push(joins ? `${title} ordered after ${joins}` : `${title} ordered`);
    return { body: { id, title, table_id, version: 1, status: 'open', currency: 'PKR', terms } };
  });
  return kitchen;
}

/**
 * The status keeps such an answer from being remembered under its key.
 */
const refused = (error: string): FakeAnswer => ({ status: 409, body: { error, code: 'REFUSED' } });

const DINNER_DONE = [
  'Table by the door ordered',
  'Table by the door status sent',
  'Table by the door kitchen preparing',
  'Table by the door kitchen ready',
  'Table by the door status served',
  'Table by the door paid 2026-03-02',
];

const COUNTS = { done: 0, review: 0, waiting: 0 };

test('an order is priced as the server prices it, and moves in the order of its steps', async ({ restaurant }) => {
  const order = await restaurant.serve();
  expect(order).toMatchObject({ net_minor: DINNER_NET, status: 'served', state: 'queued', applied: 0 });
  expect(order.create.body).toEqual({
    title: DINNER.title,
    table_id: TABLE,
    lines: [
      { menu_id: NAAN, quantity: '4', unit_minor: '3000' },
      { menu_id: KARAHI, quantity: '1.5', preparation_note: 'less chilli', unit_minor: '145050' },
    ],
  });
  await expect(restaurant.move(order, 'ready')).rejects.toThrow('This order cannot make that change.');
  await restaurant.pay(order, PAID);
  // The first of these is the value from before the payment, still marked served, so it is refused
  // because it was paid already. The second has only got as far as the kitchen.
  for (const unpayable of [order, await restaurant.serve(['sent'])]) {
    await expect(restaurant.pay(unpayable, PAID)).rejects.toThrow('Mark the order served before taking payment.');
  }
  await expect(restaurant.move(order, 'cancelled')).rejects.toThrow('This order cannot make that change.');
  await expect(restaurant.take({ ...DINNER, lines: [] })).rejects.toThrow('Add a title and at least one menu line.');
});

describe('whatever answer is lost, everything happens once', () => {
  // With test.for the fixture comes as the second argument; test.each would not hand it over.
  test.for(['create', 'step', 'settle'])('%s', async (name, { restaurant }) => {
    const { kitchen, page } = restaurant;
    await restaurant.pay(await restaurant.serve(), PAID);
    await restaurant.serve([], { title: 'Takeaway', table: null });
    // In the first pass the work is done but its answer lost, in the second the server does
    // nothing. Both passes stop there, so the takeaway order isn't sent until the third.
    kitchen.mishaps[name] = ['lost', { status: 503 }];
    const passes = [await restaurant.replay(), await restaurant.replay()];
    expect(passes).toEqual([
      { ...COUNTS, waiting: 1 },
      { ...COUNTS, waiting: 1 },
    ]);
    // It is now 3 March. In the settle case the request already went out with 2 March and has to
    // be repeated as it was; in the other two the checkout is sent for the first time today.
    await page.advance(24 * 60 * 60 * 1000);
    const heard = page.hear('zarlen:restaurant-queue');
    expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 2 });
    expect(heard).toEqual([{ name: 'zarlen:restaurant-queue', detail: { ...COUNTS, done: 2 } }]);
    // Only a sale whose till was not yet noted is one of the next day.
    const day = name === 'settle' ? '2026-03-02' : '2026-03-03';
    expect(kitchen.done).toEqual([...DINNER_DONE.slice(0, 5), `Table by the door paid ${day}`, 'Takeaway ordered']);
    expect(await restaurant.list()).toMatchObject([{ sale: { invoice_no: 'INV-7', change_minor: '425' } }, {}]);
  });
});

test('what another tab does with an order while it is being sent goes with it', async ({ restaurant }) => {
  const { kitchen, page } = restaurant;
  const other = createRestaurantOrders(page.otherTab());
  const order = await restaurant.serve(['sent', 'preparing', 'ready']);
  // The first function runs while 'sent' is on its way, the second while 'preparing' is. The pass
  // has to pick up the added step and the payment although it began without them.
  kitchen.mishaps.step = [
    () => other.move(order, 'served'),
    async () => {
      // The payment is stored before the other tab starts its own pass. That pass isn't awaited,
      // since the request that runs this function would then have to wait for it.
      await other.pay(order, PAID);
      // It would send the same requests at the same time.
      void other.replay();
    },
  ];
  expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 1 });
  expect(await other.replay()).toEqual({ ...COUNTS, done: 1 });
  expect(kitchen.done).toEqual(DINNER_DONE);
});

test('money that is taken just after an order was uploaded still reaches the till', async ({ restaurant }) => {
  const order = await restaurant.serve();
  expect(await restaurant.replay()).toMatchObject({ done: 1 });
  const uploaded = await restaurant.only();
  // Pays with the value from before the upload, as a screen that wasn't refreshed would. The order
  // is done by then and has to be queued again for its payment alone.
  await restaurant.pay(order, PAID);
  await expect(restaurant.forget(uploaded), 'from a tab that knows of no payment').rejects.toThrow();
  expect(await restaurant.replay()).toMatchObject({ done: 1 });
  expect(restaurant.kitchen.done).toEqual(DINNER_DONE);
});

test('at another price nothing is cooked before the person has seen it', async ({ restaurant }) => {
  const { kitchen } = restaurant;
  kitchen.prices[NAAN] = '3500';
  await restaurant.serve(['sent']);
  // Without the naan, whose price changed, this order costs the same on both sides and goes
  // through in the same pass.
  await restaurant.serve([], { title: 'Another', table: null, lines: DINNER.lines.slice(1) });
  expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 1, review: 1 });
  expect(kitchen.done).toEqual(['Table by the door ordered', 'Another ordered']);
  const [order] = await restaurant.list();
  // Four naan at 3500 make 14000, and with 217575 for the karahi that is 231575, against 229575 on
  // the device.
  expect(order?.error).toMatchObject([expect.any(String), { price: 'PKR 2315.75', offline_price: 'PKR 2295.75' }]);
  if (order) await restaurant.retry(order);
  // The other order was finished in the pass before and is counted again: done tells how many
  // orders stand finished, not how many this pass sent.
  expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 2 });
  expect(kitchen.done.at(-1)).toBe('Table by the door status sent');
});

test('what others did with an order meanwhile isn’t done again, and its payment still reaches the till', async ({
  restaurant,
}) => {
  const { kitchen, page } = restaurant;
  kitchen.mishaps.step = ['lost'];
  await restaurant.pay(await restaurant.serve(), PAID);
  await restaurant.replay();
  const { server_id: id } = await restaurant.only();
  // The lost step was taken; then another waiter, who had the connection, took the next one.
  const next = { expected_version: 2, status: 'preparing', reason: 'Now' };
  // Moves the server to version 3. The queue's repeated 'sent' gets its remembered answer, but its
  // own 'preparing' still expects version 2 and is refused.
  await page.client.post(`/orders/${id}/kitchen`, next);
  expect(await restaurant.replay()).toMatchObject({ review: 1 });
  await restaurant.retry(await restaurant.only());
  expect(await restaurant.replay()).toMatchObject({ done: 1 });
  // 'preparing' stands here once, from the other waiter. After the retry the queue adds only what
  // was still to come: ready, served and the payment.
  expect(kitchen.done).toEqual(DINNER_DONE);
});

test('who opens a till sends all that waited for one, but no payment that was taken again meanwhile', async ({
  restaurant,
}) => {
  restaurant.kitchen.till = null;
  for (const title of ['First', 'Second', 'Third']) {
    await restaurant.pay(await restaurant.serve(TO_TABLE, { title }), PAID);
  }
  await restaurant.serve([], { title: 'Next guests' });
  const taken = { status: 409, body: { error: 'T1 has an open order.', code: 'TABLE_OCCUPIED' } };
  // The three empty functions let the first three orders be created, so that the refusal falls on
  // the fourth.
  restaurant.kitchen.mishaps.create = [async () => {}, async () => {}, async () => {}, taken];
  expect(await restaurant.replay()).toMatchObject({ review: 4 });
  restaurant.kitchen.till = TILL;
  const [first, , third] = await restaurant.list();
  const again = { expected_version: 5, session_id: TILL, sale_date: '2026-03-02', expected_net: '2295.75' };
  await restaurant.page.client.post(`/orders/${third?.server_id}/settle`, { ...again, ...PAID });
  // Only the first order is retried, yet three get done: the second had waited for the same till,
  // and the next guests had waited for the table. The third, paid directly above, stays for
  // review.
  if (first) await restaurant.retry(first);
  expect(await restaurant.replay()).toMatchObject({ done: 3, review: 1 });
  expect((await restaurant.list())[2]).toMatchObject({ error_code: 'ALREADY_BILLED', sale: null });
});

test('a refused checkout goes out anew to the till of then, one that may stand unchanged', async ({ restaurant }) => {
  const { kitchen, page } = restaurant;
  const retry = async () => {
    await restaurant.retry(await restaurant.only());
    return restaurant.replay();
  };
  kitchen.till = null;
  await restaurant.pay(await restaurant.serve(), PAID);
  expect(await restaurant.replay()).toMatchObject({ review: 1 });
  expect((await restaurant.only()).error).toMatch('Open a cashier session');

  kitchen.till = TILL;
  kitchen.mishaps.settle = [refused('Not now')];
  expect(await retry()).toMatchObject({ review: 1 });
  const renewed = await restaurant.only();
  // A clear refusal means nothing was sold, so the till and the day are emptied and noted afresh
  // at the next attempt.
  expect(renewed.settle).toMatchObject({ session_id: null, sale_date: null });

  // The sale is made but its answer lost, and the 403 after it says nothing about that sale. The
  // checkout therefore keeps its key and till; a new key could charge the guests twice.
  kitchen.mishaps.settle = ['lost', { status: 403, body: { error: 'You may not sell', code: 'FORBIDDEN' } }];
  expect(await retry()).toMatchObject({ waiting: 1 });
  expect(await restaurant.replay()).toMatchObject({ review: 1 });
  expect((await restaurant.only()).settle).toMatchObject({ key: renewed.settle?.key, session_id: TILL });
  expect(await retry()).toMatchObject({ done: 1 });
  expect(kitchen.done).toEqual(DINNER_DONE);
  const keys = page.network.requests.flatMap(({ path, headers }) =>
    path.endsWith('/settle') ? [headers.get('Idempotency-Key')] : [],
  );
  // One key for the checkout refused with 'Not now', and one for the renewed checkout, which was
  // sent three times.
  expect(new Set(keys).size).toBe(2);
});

test.for<[string, FakeAnswer]>([
  ['an ended session', { status: 401 }],
  ['too many calls', { status: 429, body: { error: 'Slow down' } }],
  ['a browser that works for another business', { status: 409, body: { error: 'Changed', code: 'TENANT_CHANGED' } }],
  ['an answer for another order', { body: { id: uuid(77), version: 1 } }],
])('%s leaves all orders waiting', async ([, answer], { restaurant }) => {
  await restaurant.serve([]);
  await restaurant.serve([]);
  // A read or write that finds its session ended is tried once more.
  restaurant.kitchen.mishaps.create = [answer, answer];
  expect(await restaurant.replay()).toMatchObject({ done: 0, review: 0 });
  // The case with the 401 ends the session, so the owner signs in again before the orders are
  // listed.
  restaurant.page.signIn('owner');
  expect((await restaurant.list()).map(({ state }) => state)).toEqual(['queued', 'queued']);
});

test('nothing is sent for who signs in during a pass, and nobody sees another’s orders', async ({ restaurant }) => {
  const { kitchen, page, lock } = restaurant;
  const order = await restaurant.serve();
  // The person changes while the first step is on its way. That request still completes, which
  // makes two things done with the creation, and the rest stays unsent.
  kitchen.mishaps.step = [
    async () => {
      page.signIn('cashier');
      // Changes the session's context object in place, so code that asks for the context during
      // the pass finds another user.
      Object.assign(globalThis.ZarlenTenantSession?.context() ?? {}, { userId: 'bilal' });
    },
  ];
  expect(await restaurant.replay()).toEqual(COUNTS);
  expect(kitchen.done).toHaveLength(2);
  expect(await restaurant.list()).toEqual([]);
  await expect(restaurant.move(order, 'cancelled')).rejects.toMatchObject({ code: 'BOOK_LOCKED' });
  page.signIn('owner');
  lock.lock();
  await expect(restaurant.take(DINNER)).rejects.toMatchObject({ code: 'BOOK_LOCKED' });
  // With the book locked even the owner sees and sends nothing. Reading gives empty results,
  // whereas taking an order throws.
  expect([await restaurant.list(), await restaurant.replay()]).toEqual([[], COUNTS]);
});

test('orders from before the PIN was set are sealed, shown and sent', async ({ restaurant }) => {
  const { page, lock, kitchen } = restaurant;
  const business = globalThis.ZarlenTenantSession?.context();
  Object.assign(business ?? {}, { tenantId: 'cafe' });
  await lock.configure('cafe');
  const inMemory = await restaurant.serve([]);
  const reloaded = createRestaurantOrders(page);
  // Without a PIN the order is held by the page alone: a second queue over the same database
  // doesn't find it.
  expect([restaurant.keptByPage(), await reloaded.list()]).toEqual([1, []]);

  // As on a phone whose book had no key yet.
  vi.stubGlobal('ZarlenBookLock', undefined);
  const inTheOpen = await reloaded.take({ ...DINNER, title: 'Second', table: null });
  vi.stubGlobal('ZarlenBookLock', lock);

  await lock.setPin('482916');
  // Polled, because the order held in memory may be moved to the database only after setPin has
  // returned.
  await expect.poll(restaurant.keptByPage).toBe(0);
  const all = [inMemory.local_id, inTheOpen.local_id].sort();
  expect((await reloaded.list()).map(({ local_id }) => local_id).sort()).toEqual(all);
  expect(await stored()).toMatchObject([{ sealed: {} }, { sealed: {} }]);
  expect(await reloaded.replay()).toMatchObject({ done: 2 });
  expect(kitchen.done).toHaveLength(2);
});

test('orders under a lost key are counted, and kept', async ({ restaurant }) => {
  await restaurant.serve([]);
  // The new PIN brings a new key, which can't open the order sealed under the old one. The order
  // is counted as unreadable and its record stays.
  await restaurant.lock.discardPin('shop');
  await restaurant.lock.setPin('119922');
  expect([await restaurant.list(), await restaurant.unreadable()]).toEqual([[], 1]);
  expect(await stored()).toHaveLength(1);
});

test('a server that always fails at one order doesn’t hold up the others', async ({ restaurant }) => {
  restaurant.kitchen.mishaps.create = Array.from({ length: 10 }, () => ({ status: 500 }));
  await restaurant.serve([]);
  await restaurant.serve([], { title: 'Second' });
  // Nine passes use up nine of the ten failures and each stops at the first order. The tenth
  // failure puts that order up for review, and the same pass goes on to the second.
  for (let pass = 1; pass < 10; pass += 1) expect(await restaurant.replay()).toEqual({ ...COUNTS, waiting: 1 });
  expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 1, review: 1 });
  const [first] = await restaurant.list();
  if (first) await restaurant.forget(first);
  expect((await restaurant.only()).title).toBe('Second');
});

test('guests order again without a connection: the server gets both orders, the first one first', async ({
  restaurant,
}) => {
  restaurant.kitchen.mishaps.create = [refused('The table is taken')];
  const { local_id: joins } = await restaurant.serve([]);
  await restaurant.serve([], { title: 'T1 · 2', joins });
  // The second order joins the first and is held back with it. Only one refusal was laid out, so
  // the server would have accepted the second had it been sent.
  expect(await restaurant.replay()).toEqual({ ...COUNTS, review: 2 });
  for (const order of await restaurant.list()) await restaurant.retry(order);
  expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 2 });
  const [first] = await restaurant.list();
  // The device knows the first order by its local id, but the server has to be given the id it
  // assigned itself.
  expect(restaurant.kitchen.done).toEqual(['Table by the door ordered', `T1 · 2 ordered after ${first?.server_id}`]);
});

test('an order whose table was taken goes out for another one, once, with all that its guests ordered', async ({
  restaurant,
}) => {
  const { kitchen } = restaurant;
  kitchen.mishaps.create = [{ status: 409, body: { error: 'T1 has an open order.', code: 'TABLE_OCCUPIED' } }];
  const order = await restaurant.serve(['sent'], { title: 'T1' });
  const second = await restaurant.serve([], { title: 'T1 · 2', joins: order.local_id });
  await restaurant.serve([], { title: 'T1 · 3', joins: second.local_id });
  expect(await restaurant.replay()).toEqual({ ...COUNTS, review: 3 });
  expect(await restaurant.list()).toMatchObject([{ error_code: 'TABLE_OCCUPIED' }, {}, {}]);

  const guests = uuid(50);
  // The new table already has an open order, so the seated order joins that one.
  const table = { id: uuid(5), name: 'T2', order_id: guests };
  expect(await restaurant.seat(order, table)).toMatchObject({ title: 'T2', table_name: 'T2', state: 'queued' });
  await expect(restaurant.seat(order, { id: TABLE, name: 'T1' }), 'in another tab').rejects.toThrow('cannot make');
  kitchen.mishaps.create = ['lost'];
  expect(await restaurant.replay()).toEqual({ ...COUNTS, waiting: 1 });
  // The lost request may have created the order at T2, so the table can't be changed any more
  // until the answer is known.
  await expect(restaurant.seat(order, table)).rejects.toThrow('cannot make');
  expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 3 });
  const [first, next] = await restaurant.list();
  expect(kitchen.done).toEqual([
    `T2 ordered after ${guests}`,
    'T2 status sent',
    `T1 · 2 ordered after ${first?.server_id}`,
    `T1 · 3 ordered after ${next?.server_id}`,
  ]);
});

test('what guests ordered after an order that is given up or dismissed still goes out', async ({ restaurant }) => {
  restaurant.kitchen.mishaps.create = [refused('The table is taken')];
  const { local_id: first } = await restaurant.serve([]);
  const { local_id: second } = await restaurant.serve([], { title: 'T1 · 2', joins: first });
  await restaurant.serve([], { title: 'T1 · 3', joins: second });
  await restaurant.replay();
  const [refusedOrder, ...others] = await restaurant.list();
  if (refusedOrder) await restaurant.forget(refusedOrder);
  for (const order of others) await restaurant.retry(order);
  expect(await restaurant.replay()).toEqual({ ...COUNTS, done: 2 });
  const [sent] = await restaurant.list();
  // Names the order it joins by local id, and that order is dismissed before the pass. The
  // server's id still has to reach the new order, as the last line expected below shows.
  await restaurant.serve([], { title: 'T1 · 4', joins: second });
  if (sent) await restaurant.forget(sent);
  await restaurant.replay();
  expect(restaurant.kitchen.done).toEqual([
    'T1 · 2 ordered',
    `T1 · 3 ordered after ${sent?.server_id}`,
    `T1 · 4 ordered after ${sent?.server_id}`,
  ]);
});

/**
 * Reads the records past the queue, as they lie in the database, to show whether they are sealed
 * and whether they are still there.
 */
function stored(): Promise<unknown[]> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open('zarlen-restaurant-queue');
    opening.onerror = () => reject(opening.error);
    opening.onsuccess = () => {
      const all = opening.result.transaction('orders').objectStore('orders').getAll();
      all.onsuccess = () => resolve(all.result);
    };
  });
}
