/*
 * Lets two devices of one shop, the till and the office, work offline against a test server and
 * checks that both books come to the same figures. `openShop` gives both the same start; the tests
 * then post documents through the offline functions, sync, settle what was refused and compare.
 * `contentOf` compares in full, `live` leaves out rows that a dropped document may leave on one
 * side, `manifestOf` gives digests to hold against the server's, and `netOf` sums accounts. The
 * order of the syncs matters: where two documents exclude each other, the first to arrive is
 * taken, and a device learns what the other sent at its own next sync.
 */
import { createHash } from 'node:crypto';
import { afterEach, expect, vi } from 'vitest';
import { offlineExpense } from '../../../packages/database/posting/expense.ts';
import type { Replaced } from '../../../packages/database/posting/instead.ts';
import { offlineUpsertParty, offlineUpsertProduct } from '../../../packages/database/posting/master-records.ts';
import { offlinePayment } from '../../../packages/database/posting/payment.ts';
import { offlinePurchase } from '../../../packages/database/posting/purchase.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { localStockOnHand } from '../../../packages/database/posting/stock-on-hand.ts';
import { localPartyAging } from '../../../packages/database/reads/ageing-party.ts';
import { localTrialBalance } from '../../../packages/database/reads/balances.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { randomUuidv7 } from '../../../packages/shared/uuid.ts';
import { ENTITY_KINDS, type EntityKind } from '../../../packages/sync/entity-kinds.ts';
import { manifestText, stockLine } from '../../../packages/sync/manifest.ts';
import { type Dice, dice } from '../../fakes/dice.ts';
import { connectionLost } from '../../fakes/network.ts';
import { type TestServer, test as withServer } from '../../server/harness.ts';
import { type Device, openDevice, type Way } from './devices.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * Also the day under which the server puts a conflict settled with 'today', so it has to agree
 * with the date of the test server.
 */
const DAY = '2026-03-10';

/** A road on which every second request meets with something. */
const badRoad =
  ({ below }: Dice): Way =>
  async (path, body, deliver) => {
    const accidents = [
      () => Promise.reject(connectionLost()),
      async () => {
        // The server has the request although its sender sees a lost connection and will send it
        // again.
        await deliver();
        throw connectionLost();
      },
      async () => {
        // The same request arrives twice, and its operations must still count once.
        await deliver();
        return deliver();
      },
      async () => Response.json({ error: 'Too many requests', retry_after: 1 }, { status: 429 }),
      async () => Response.json({ error: 'The server is being restarted' }, { status: 503 }),
      // A proxy in between that takes only small requests.
      async () => (body.length > 4_000 && path.endsWith('/push') ? new Response('', { status: 413 }) : deliver()),
    ];
    // With six accidents the dice run to twelve: 0 to 5 pick an accident, 6 to 11 find nothing in
    // the array and fall back to plain delivery.
    return (accidents[below(2 * accidents.length)] ?? deliver)();
  };

/**
 * `rows` is a table with an optional WHERE. Without an ORDER BY it is clear which id comes back
 * only where a single row matches, and with no row the result is the text 'undefined', not an
 * error.
 */
const idIn = ({ db }: Device, rows: string) => String(db.get(`SELECT id FROM ${rows}`)?.id);

function buy(device: Device, qty: string, replaces?: Replaced): Replaced {
  const { entity_id: id } = offlinePurchase(device.book, {
    supplierId: idIn(device, "parties WHERE party_type = 'supplier'"),
    purchaseDate: DAY,
    taxMinor: 0,
    taxCode: 'ZERO',
    taxRatePpm: 0,
    replaces,
    items: [{ productId: idIn(device, 'products'), qty, unitCostMinor: 7_000 }],
  });
  // The result has the shape of `replaces`, so one purchase can be handed straight to the next as
  // the one it takes the place of.
  return { id, payments: [] };
}

/** A shop with so much rice, which both of its devices know. */
async function openShop(server: TestServer, qty: string) {
  const owner = await server.signUp();
  const [till, office] = [await openDevice(owner, 'till-1'), await openDevice(owner, 'office-1')];
  await till.sync();
  offlineUpsertParty(till.book, { partyType: 'customer', name: 'Ayesha Traders' });
  offlineUpsertParty(till.book, { partyType: 'supplier', name: 'Ravi Mills' });
  offlineUpsertProduct(till.book, { sku: 'RICE', name: 'Rice', costPriceMinor: 7_000 });
  buy(till, qty);
  await till.sync();
  // The office comes last, because the goods and parties reach the server only with the till's
  // second sync.
  await office.sync();
  return { owner, till, office };
}

/** What a shop does in an hour, on one device. */
function trade(device: Device, { below, pick }: Dice): void {
  const { book } = device;
  const productId = idIn(device, 'products');
  const customerId = idIn(device, "parties WHERE party_type = 'customer'");
  // The acts are functions, so dice are thrown only for the act that is picked. Both devices edit
  // the same customer and the same product, which makes their changes meet in one record.
  const acts = [
    () =>
      offlineSale(book, {
        customerId: pick([undefined, customerId]),
        saleDate: DAY,
        items: [{ productId, qty: `${1 + below(5)}`, unitPriceMinor: 100 + below(90_000) }],
      }),
    () => buy(device, `${1 + below(9)}`),
    () => offlinePayment(book, { partyId: customerId, amountMinor: 1 + below(200_000), paymentDate: DAY }),
    () => offlineExpense(book, { amountMinor: 1 + below(5_000), expenseDate: DAY, category: 'Tea' }),
    () => offlineUpsertParty(book, { id: customerId, partyType: 'customer', phone: `0300 ${below(9_999)}` }),
    () => offlineUpsertProduct(book, { id: productId, sku: 'RICE', name: `Rice ${below(99)}` }),
  ];
  for (let at = 0; at < 10; at += 1) pick(acts)();
}

/** What stands on these accounts, debits above zero. */
const netOf = (db: SqliteLike, codes: readonly string[]) =>
  Object.fromEntries(
    codes.map((code) => [
      code,
      db.get(
        `SELECT SUM(d.debit_minor - d.credit_minor) AS net FROM account_days d JOIN accounts a ON a.id = d.account_id
         WHERE a.code = ?`,
        [code],
      )?.net,
    ]),
  );

/**
 * Journal entries and stock movements are not compared row by row; the trial balance and the
 * manifest answer for them.
 */
const DOCUMENTS = ['sales', 'sale_items', 'purchases', 'purchase_items', 'payments', 'expenses', 'parties', 'products'];
/**
 * Columns in which the devices may differ over the same document, so they are taken out before
 * comparing.
 */
const OF_THIS_DEVICE = ['hlc', 'field_hlc', 'created_at', 'request_intent'];

function contentOf(db: SqliteLike) {
  const rows = DOCUMENTS.map((table) =>
    db.all(`SELECT * FROM ${table} ORDER BY id`).map((row) => {
      for (const column of OF_THIS_DEVICE) delete row[column];
      return row;
    }),
  );
  // The ageing is taken on a day later than all documents here, so none is left out for lying
  // ahead.
  const ageing = db
    .all('SELECT id, party_type FROM parties ORDER BY id')
    .map(({ id, party_type }) => localPartyAging(db, String(id), party_type === 'customer', '2027-01-01', 'PKR'));
  return { rows, ageing, trialBalance: localTrialBalance(db), manifest: manifestOf(db) };
}

/** What was dropped stays in the book as deleted. */
const live = ({ db }: Device) => ({ ...contentOf(db), rows: db.all('SELECT name FROM products') });

/** What the device would answer for, in the words of the server's manifest. */
function manifestOf(db: SqliteLike): Record<string, string> {
  const digest = (lines: string[]) => createHash('sha256').update(manifestText(lines)).digest('hex');
  // A product whose movements add up to nothing is left out, so that it reads the same as one that
  // never moved.
  const stock = db.all(
    `SELECT product_id, SUM(qty_delta_scaled) AS qty FROM stock_movements
     WHERE sync_state <> 'deleted' GROUP BY 1 HAVING qty <> 0`,
  );
  const records = Object.entries<EntityKind>(ENTITY_KINDS).flatMap(([kind, { table }]) => {
    // Stock movements are compared by their sum for each product, under `stock`, and not by id.
    // Kinds without a table have no rows to list.
    if (!table || kind === 'stock_movement') return [];
    // A superseded journal entry is still in its table but no longer counts, so it must not enter
    // the digest.
    const isLive = `sync_state <> 'deleted'${kind === 'journal_entry' ? " AND state <> 'superseded'" : ''}`;
    const live = db.all(`SELECT id FROM ${table} WHERE ${isLive}`);
    return [[kind, digest(live.map(({ id }) => String(id)))] as const];
  });
  const lines = stock.map(({ product_id, qty }) => stockLine(String(product_id), Number(qty)));
  return { ...Object.fromEntries(records), stock: digest(lines) };
}

withServer.for([3, 58, 1_947])(
  'two devices that are offline half of the time and meet on a bad road agree in the end (seed %i)',
  async (seed, { server }) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Trade and accidents draw on the same dice, so a failing seed can be played again.
    const random = dice(seed);
    // Enough for any throw of the dice: 2 devices, 12 hours and 10 acts make 240 acts, which at 5
    // bags sell 1,200 at most. No sale is refused for want of rice.
    const { owner, till, office } = await openShop(server, '5000');

    // The bad road begins only after `openShop`, so both devices start from the same book.
    for (const device of [till, office]) device.way = badRoad(random);
    for (let hour = 0; hour < 12; hour += 1) {
      for (const device of [till, office]) {
        trade(device, random);
        // A sync that fails is no fault here: what it leaves in the queue has to go with a later
        // one.
        if (random.below(2)) await device.sync().catch(() => {});
      }
    }

    for (const device of [till, office]) device.way = (_path, _body, deliver) => deliver();
    // The till syncs twice, because what the office sends in between reaches the till only at its
    // second sync.
    for (const device of [till, office, till]) await device.sync();
    expect(contentOf(till.db)).toEqual(contentOf(office.db));
    for (const device of [till, office]) {
      expect(device.book.queueSummary()).toMatchObject({ pending: 0, held: 0 });
      // Asked for up to this device's own cursor, so the server answers for the same changes that
      // the device holds.
      const { entities, stock } = await owner.get(`/sync/manifest?upto=${device.book.cursor()}`);
      for (const [kind, digest] of Object.entries(manifestOf(device.db))) {
        expect(digest, kind).toBe((kind === 'stock' ? stock : entities[kind]).digest);
      }
    }
  },
);

withServer('a sale that the server refuses counts on its device until a person drops it', async ({ server }) => {
  const { owner, till, office } = await openShop(server, '5');

  // Both sell all that there is.
  for (const device of [till, office]) {
    const id = randomUuidv7();
    offlineSale(device.book, {
      customerId: idIn(device, "parties WHERE party_type = 'customer'"),
      saleDate: DAY,
      items: [{ productId: idIn(device, 'products'), qty: '5', unitPriceMinor: 9_000 }],
      receipt: {
        id,
        amountMinor: 100,
        splits: [{ id, amountMinor: 100, method: 'cash', cashAccountId: idIn(device, "accounts WHERE code = '1000'") }],
      },
    });
  }
  // The held count below shows that the server refuses this name of 201 letters, so the office has
  // a refused change to a record besides its refused sale.
  offlineUpsertProduct(office.book, { id: idIn(office, 'products'), sku: 'RICE', name: 'R'.repeat(201) });
  // The till comes first and gets the five bags; the office's sale then finds none left.
  await till.sync();
  await office.sync();
  expect(office.book.queueSummary()).toMatchObject({ pending: 2, held: 2 });
  expect(contentOf(office.db)).not.toEqual(contentOf(till.db));

  const { conflicts } = await owner.get('/sync/conflicts');
  // The conflicts are settled on the server, so the office still counts its sale until the next
  // sync tells it.
  await owner.post('/sync/conflicts/bulk-resolve', {
    ids: conflicts.map(({ id }: { id: string }) => id),
    resolution: 'ignored',
  });
  await office.sync();
  expect(office.book.queueSummary()).toMatchObject({ pending: 0, held: 0 });
  // The office keeps its dropped sale as a deleted row that the till does not have, so the full
  // rows would still differ. The product names are compared, and the long one must be gone.
  expect(live(office)).toEqual(live(till));
});

withServer(
  'what was sold before its month was closed stands under the day of its settling on all devices',
  async ({ server }) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { owner, till, office } = await openShop(server, '50');
    const [productId, customerId] = [idIn(till, 'products'), idIn(till, "parties WHERE party_type = 'customer'")];
    // Two sales, one of them without a customer, and the payment below are the three operations
    // held later on.
    for (const buyer of [undefined, customerId]) {
      const items = [{ productId, qty: '2', unitPriceMinor: 9_000 }];
      offlineSale(till.book, { customerId: buyer, saleDate: '2026-02-28', items });
    }
    offlinePayment(till.book, { partyId: customerId, amountMinor: 5_000, paymentDate: '2026-02-28' });
    const [year] = await owner.get('/fiscal-periods');
    // The year has to be divided before February can be locked alone, and the lock has to come
    // before the till syncs, or the server would take the three documents as they are.
    await owner.post(`/fiscal-periods/${year.id}/months`, {});
    const months: { id: string; startDate: string }[] = await owner.get('/fiscal-periods');
    await owner.post(`/fiscal-periods/${months.find(({ startDate }) => startDate === '2026-02-01')?.id}/lock`, {});
    await till.sync();
    expect(till.book.queueSummary()).toMatchObject({ pending: 3, held: 3 });

    for (const { id } of (await owner.get('/sync/conflicts')).conflicts) {
      await owner.post(`/sync/conflicts/${id}/resolve`, { resolution: 'today' });
    }
    // The till has nothing new to send, since the server settled the documents itself, so one sync
    // for each device is enough.
    for (const device of [till, office]) await device.sync();
    expect(till.book.queueSummary()).toMatchObject({ pending: 0, held: 0 });
    expect(contentOf(till.db)).toEqual(contentOf(office.db));
    expect(office.db.all('SELECT DISTINCT sale_date FROM sales')).toEqual([{ sale_date: DAY }]);
  },
);

withServer(
  'what is entered rightly without a connection counts so at once, and everywhere once the server has it or has refused it',
  async ({ server }) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { owner, till, office } = await openShop(server, '50');
    const productId = idIn(till, 'products');
    const customerId = idIn(till, "parties WHERE party_type = 'customer'");
    const cashAccountId = idIn(till, "accounts WHERE code = '1000'");
    const sell = (unitPriceMinor: number, replaces?: Replaced) => {
      // The sale and its receipt get their ids here, so that the result can name both and a later
      // sale can replace the two together.
      const [id, payment] = [randomUuidv7(), randomUuidv7()];
      const receipt = {
        id: payment,
        amountMinor: 100,
        splits: [{ id: payment, amountMinor: 100, method: 'cash', cashAccountId }],
      } as const;
      const items = [{ productId, qty: '2', unitPriceMinor }];
      offlineSale(till.book, { id, customerId, saleDate: DAY, items, receipt, replaces });
      return { id, payments: [payment] };
    };
    const [sent, returned] = [sell(100), sell(200)];
    // This payment is not part of the receipt and is not named in `replaces`. It has to move over
    // to the sale that takes the place of `sent`.
    offlinePayment(till.book, { saleId: sent.id, amountMinor: 1, paymentDate: DAY });
    const bought = { id: idIn(till, 'purchases'), payments: [] };
    for (const device of [till, office]) await device.sync();

    // Its paper comes while the till has no connection.
    await owner.put(`/purchases/${bought.id}/supplier-bill`, { supplier_bill_no: 'RM-7' });
    // Somebody else has some of it back by then.
    await owner.post('/returns', { sale_id: returned.id, items: [{ product_id: productId, qty: '1' }] });
    // Replaced further down before the server has heard of it, while `sent` and `returned` are
    // known there already.
    const unsent = sell(300);
    sell(9_000, sent);
    sell(9_000, unsent);
    sell(9_000, returned);
    const buyRightly = ({ book }: Device, qty: string) =>
      offlinePurchase(book, {
        supplierId: idIn(till, "parties WHERE party_type = 'supplier'"),
        ...{ purchaseDate: DAY, taxCode: 'ZERO', taxRatePpm: 0, replaces: bought },
        items: [{ productId, qty, unitCostMinor: 7_000 }],
      });
    // Three sales of 2 have taken 6 bags, so a purchase of 3 cannot cover them, while 40 can.
    expect(() => buyRightly(till, '3')).toThrow('More of these goods has left since');
    const rightly = buyRightly(till, '40');
    // Somebody else does the same, too late.
    buyRightly(office, '41');
    // Four sales at 180 each, with a rupee each in cash, and one paisa that came later. Forty bags at 70.
    const right = { 1000: 301, 1100: 53_699, 4000: -54_000, 2000: -280_000 };
    // In minor units, three sales of 2 at 9,000 make 54,000. Cash has 3 × 100 + 1 = 301 of it and
    // 53,699 is still owed; the purchase of 40 at 7,000 makes 280,000.
    const balances = ({ db }: Device) => netOf(db, Object.keys(right));
    expect(balances(till)).toEqual(right);
    for (const device of [till, office]) await device.sync();
    // The return of one piece at 200 has come down from the server and lowers what is owed to
    // 53,499. The new sale for `returned` is refused, yet it goes on counting at the till until it
    // is settled.
    expect(balances(till)).toEqual({ ...right, 1100: right[1100] - 200 });
    // The bill number was put on the old purchase at the server and has to pass to the one that
    // replaces it.
    expect(await owner.get(`/purchases/${rightly.entity_id}`)).toMatchObject({ supplier_bill_no: 'RM-7' });
    const { conflicts } = await owner.get('/sync/conflicts');
    // The till syncs first, so its sale stands before the purchase of the office, which comes
    // after the till's own correction of the same bill.
    expect(conflicts).toMatchObject([{ entity_type: 'sale' }, { entity_type: 'purchase' }]);
    for (const { id } of conflicts) await owner.post(`/sync/conflicts/${id}/resolve`, { resolution: 'ignored' });
    for (const device of [till, office]) await device.sync();
    expect(live(till)).toEqual(live(office));
  },
);

withServer(
  'a bill that a count has shown to be wrong is entered rightly without a connection: the goods stay as they were counted',
  async ({ server }) => {
    const { owner, till, office } = await openShop(server, '500');
    // Taken now, while the book has one purchase; later ones would make `idIn` ambiguous.
    const [productId, wrong] = [idIn(till, 'products'), idIn(till, 'purchases')];
    // Puts ten minutes between the purchase and the count that follows it.
    server.pass({ minutes: 10 });
    await owner.post('/stock-adjustments', {
      reason: 'Counted',
      items: [{ product_id: productId, counted_qty: '49' }],
    });
    for (const device of [till, office]) await device.sync();
    // Two do so at once, one of them in two steps, and the second gives way.
    const devices = [till, office].map((device, at) => {
      // The till enters 50 and then 52 in its place, the office 51, all for the same wrong bill of
      // 500.
      const half = buy(device, `${50 + at}`, { id: wrong, payments: [] });
      if (device === till) buy(till, '52', half);
      return { device, stock: () => localStockOnHand(device.db, productId) };
    });
    // A counted stock does not follow the bill: 50, 51 or 52 bought, 49 are there.
    for (const { stock } of devices) expect(stock()).toBe('49.0000');
    // Three are missing.
    const worth = { 1200: 343_000, 5100: 21_000 };
    // At 7,000 each, the 49 bags counted are worth 343,000 and the 3 missing from 52 cost 21,000;
    // together that is the whole bill of 364,000.
    expect(netOf(till.db, ['1200', '5100'])).toEqual(worth);
    // The till is first in `devices`, so its 52 is taken and the office's 51 becomes the conflict.
    for (const { device } of devices) await device.sync();
    const { conflicts } = await owner.get('/sync/conflicts');
    await owner.post(`/sync/conflicts/${conflicts[0].id}/resolve`, { resolution: 'ignored' });
    for (const { device } of devices) await device.sync();
    for (const { stock } of devices) expect(stock()).toBe('49.0000');
    expect(netOf(till.db, ['1200', '5100'])).toEqual(worth);
    expect(live(till)).toEqual(live(office));
  },
);

withServer(
  'whoever enters a refused sale rightly has it once, in the place of all that was wrong before',
  async ({ server }) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { owner, till, office } = await openShop(server, '50');
    const [productId, customerId] = [idIn(till, 'products'), idIn(till, "parties WHERE party_type = 'customer'")];
    const sell = ({ book }: Device, qty: string, replaces?: Replaced) => {
      const id = randomUuidv7();
      offlineSale(book, { id, customerId, saleDate: DAY, items: [{ productId, qty, unitPriceMinor: 100 }], replaces });
      return { id, payments: [] };
    };
    const first = sell(till, '3');
    await till.sync();
    // The server now has 50 - 3 - 40 = 7 left, which the till does not know when it enters its
    // corrections.
    sell(office, '40');
    await office.sync();
    // Paid on the first sale, but not sent before the till has replaced that sale, so the server
    // has to find the one now in its place.
    offlinePayment(office.book, { saleId: first.id, amountMinor: 50, paymentDate: DAY });
    // Nobody has so many any more.
    const right = sell(till, '5', sell(till, '46', sell(till, '45', first)));
    // Replacing the first sale frees its 3 bags, so 10 are to be had: 45 and 46 are too many, 5 is
    // not. The till's second sync brings it the payment from the office.
    for (const device of [till, office, till]) await device.sync();
    // The refused steps in between leave no conflict, because the sale that replaced them was
    // taken.
    expect((await owner.get('/sync/conflicts')).total).toBe(0);
    // The 40 and the 5 bags at 100 make 4,500, less the 50 paid. Neither the 3, the 45 nor the 46
    // may be left in it.
    expect(netOf(till.db, ['1100', '4000'])).toEqual({ 1100: 4_450, 4000: -4_500 });
    expect(await owner.get(`/sales/${right.id}`)).toMatchObject({ paid_exact: '0.50' });
    expect(live(till)).toEqual(live(office));

    // The server has the first, and both that follow are left as they were refused, the earlier one first.
    sell(office, '2');
    // Of the 5 bags left the office takes 2, so the server has 3 when the till sends its chain.
    await office.sync();
    // The inner call runs first: 1 is taken, then 4 and 5 are both more than the 3 bags that
    // remain once the 1 is given back.
    sell(till, '5', sell(till, '4', sell(till, '1')));
    await till.sync();
    // 4,450 from before, 200 for the office's two bags and 500 for the last sale make 5,150; the 1
    // and the 4 must not be added.
    expect(netOf(till.db, ['1100']), 'the last one alone, though the server has the first').toEqual({ 1100: 5_150 });
    const { conflicts } = await owner.get('/sync/conflicts');
    // The till syncs after each decision, so it also has to cope with the state in which one
    // refused sale is dropped and the one that replaced it is still open.
    for (const { id } of conflicts.reverse()) {
      await owner.post(`/sync/conflicts/${id}/resolve`, { resolution: 'ignored' });
      await till.sync();
    }
    await office.sync();
    // With both corrections dropped, the sale of 1 that the server took has to count again at the
    // till, as it does at the office.
    expect(live(till)).toEqual(live(office));
  },
);
