/*
 * Lets two devices trade at random, sync now and then, and finally compares their books with the
 * server's. The dice decide which documents are made and when each device pushes or pulls, so a
 * seed stands for one course of events. Reduced to comparable content, the books must match once
 * everything is pushed, some documents are voided and both devices have pulled. The same feed is
 * then replayed, and a replacement device builds its book from nothing and is also held against
 * the server's manifest.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { offlineExpense } from '../../../packages/database/posting/expense.ts';
import { offlineJournal } from '../../../packages/database/posting/journal.ts';
import { offlineUpsertParty, offlineUpsertProduct } from '../../../packages/database/posting/master-records.ts';
import { offlinePayment } from '../../../packages/database/posting/payment.ts';
import { offlinePurchase } from '../../../packages/database/posting/purchase.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { localPartyAging } from '../../../packages/database/reads/ageing-party.ts';
import {
  localAccountBalances,
  localPartyBalance,
  localTrialBalance,
} from '../../../packages/database/reads/balances.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { ENTITY_KINDS, type EntityKind } from '../../../packages/sync/entity-kinds.ts';
import { manifestText, stockLine } from '../../../packages/sync/manifest.ts';
import { type Dice, dice } from '../../fakes/dice.ts';
import { type Device, openBusiness } from './devices.ts';

const DAY = '2026-03-10';

/** The rows that both sides must agree on, without what each side numbers or stamps for itself. */
const SAME_ROWS = {
  accounts: 'id, code, name, type, currency, active, sync_state, server_seq',
  warehouses: 'id, code, name, is_default, active',
  parties: 'id, party_type, display_name, phone, address, server_seq',
  "products WHERE sync_state <> 'deleted'":
    'id, sku, name, selling_price_minor, cost_price_minor, track_stock, active, server_seq',
  sales: `id, invoice_no, customer_id, warehouse_id, sale_date, due_date, notes, subtotal_minor, discount_minor, tax_minor,
    total_minor, cogs_minor, status, invoice_no_provisional, server_seq, sync_state`,
  sale_items: 'id, sale_id, line_no, product_id, qty_scaled, unit_price_minor, line_total_minor, cogs_minor, tax_minor',
  purchases: 'id, bill_no, supplier_id, purchase_date, total_minor, status, bill_no_provisional, server_seq',
  purchase_items: 'id, purchase_id, line_no, product_id, qty_scaled, unit_cost_minor, line_total_minor',
  payments: 'id, payment_no, direction, party_id, amount_minor, method, cash_account_id, server_seq, sync_state',
  payment_allocations: 'payment_id, sale_id, purchase_id, amount_minor',
  expenses: 'id, expense_no, expense_account_id, paid_from_account_id, amount_minor, server_seq, sync_state',
  "journal_entries WHERE state <> 'superseded'": 'id, entry_date, reference, memo, source_type, source_id, state',
  "journal_lines WHERE journal_entry_id IN (SELECT id FROM journal_entries WHERE state <> 'superseded')":
    'journal_entry_id, line_no, account_id, party_id, debit_minor, credit_minor, memo',
  journal_aging_context: 'entry_id, context',
  "stock_movements WHERE sync_state <> 'deleted' GROUP BY product_id, warehouse_id HAVING qty <> 0":
    'product_id, warehouse_id, SUM(qty_delta_scaled) AS qty',
};

function contentOf(db: SqliteLike) {
  // Each key of SAME_ROWS is put after FROM as it stands, which is why some carry their own WHERE
  // or GROUP BY. Rows become JSON text and are sorted, because without ORDER BY two databases may
  // give the same rows in different order.
  const rows = Object.entries(SAME_ROWS).map(([source, columns]) => [
    source,
    db
      .all(`SELECT ${columns} FROM ${source}`)
      .map((row) => JSON.stringify(Object.values(row)))
      .sort(),
  ]);
  // The ageing is taken at a fixed date well after the trading day, so the result does not depend
  // on when the test runs.
  const parties = db.all('SELECT id, party_type FROM parties ORDER BY id').map(({ id, party_type }) => ({
    id,
    balance: localPartyBalance(db, String(id)),
    ageing: localPartyAging(db, String(id), party_type === 'customer', '2027-01-01', 'PKR'),
  }));
  return {
    ...Object.fromEntries(rows),
    trialBalance: localTrialBalance(db),
    balances: localAccountBalances(db),
    parties,
  };
}

/** The kinds whose records a device keeps under the ids of the server. */
const KINDS_BY_ID = Object.entries<EntityKind>(ENTITY_KINDS).flatMap(([kind, { table }]) =>
  table && kind !== 'stock_movement' ? [[kind, table] as const] : [],
);

/** What the device would answer for, in the words of the server's manifest. */
function manifestOf(db: SqliteLike) {
  const digest = (lines: string[]) => createHash('sha256').update(manifestText(lines)).digest('hex');
  // Adds up a product over all its warehouses. A product whose movements cancel out, such as 20000
  // and -20000, gives no line, just like one that never moved.
  const stock = db.all(
    'SELECT product_id, SUM(qty_delta_scaled) AS qty FROM stock_movements GROUP BY 1 HAVING qty <> 0',
  );
  return {
    stock: digest(stock.map(({ product_id, qty }) => stockLine(String(product_id), Number(qty)))),
    ...Object.fromEntries(
      KINDS_BY_ID.map(([kind, table]) => {
        // Rows marked as deleted are still in the table, so they have to be left out of the digest
        // here.
        const live = db.all(`SELECT id FROM ${table} WHERE sync_state <> 'deleted'`);
        return [kind, digest(live.map(({ id }) => String(id)))];
      }),
    ),
  };
}

/** Everything in the device's book, to see that something changed nothing. */
const wholeBook = ({ db }: Device) =>
  db
    .all("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT IN ('sync_state') ORDER BY name")
    .map(({ name }) => [name, db.all(`SELECT * FROM ${name}`)]);

/** What a shop does in an hour, on one device. */
function trade(device: Device, { below, pick }: Dice): void {
  // The lists are read once, before the first action, so what is added during this call is not
  // picked until the next. The callers must see to it that customers, suppliers and products exist
  // by then.
  const { db } = device;
  const ids = (sql: string) => db.all(sql).map(({ id }) => String(id));
  const customers = ids("SELECT id FROM parties WHERE party_type = 'customer' ORDER BY id");
  const suppliers = ids("SELECT id FROM parties WHERE party_type = 'supplier' ORDER BY id");
  const products = ids('SELECT id FROM products WHERE active = 1 ORDER BY id');
  // Puts the quantity together as decimal text: draws of 2 and 3 give 3.75, and draws of 0 give
  // 1.0. It is therefore at least 1.
  const item = () => ({ productId: pick(products), qty: `${1 + below(3)}.${below(4) * 25}` });

  for (let at = 0; at < 12; at += 1) {
    // The dice pick one function out of the list and the call at the end runs it. The others are
    // never run, so they use up no draws.
    pick([
      () => {
        // The extra undefined makes some sales without a customer. The query for open sales
        // further down passes over these.
        const customerId = pick([undefined, ...customers]);
        const items = Array.from({ length: 1 + below(3) }, () => ({ ...item(), unitPriceMinor: 100 + below(90_000) }));
        offlineSale(device, { customerId, saleDate: DAY, dueDate: pick([undefined, '2026-04-09']), items });
      },
      () =>
        offlinePurchase(device, {
          supplierId: pick(suppliers),
          purchaseDate: DAY,
          taxMinor: 0,
          taxCode: 'ZERO',
          taxRatePpm: 0,
          items: [{ ...item(), unitCostMinor: 50 + below(9_000) }],
        }),
      () => offlinePayment(device, { partyId: pick(customers), amountMinor: 1 + below(200_000), paymentDate: DAY }),
      // The other device may have taken money for the same sale.
      () => {
        // What is due is the total less everything allocated so far: 3000 with 1000 paid leaves
        // 2000. SQLite lets WHERE use the alias due. Ordering by id makes devices that know the
        // same open sales choose the same one, so that their payments can collide.
        const open = `SELECT s.id, s.total_minor - COALESCE((SELECT SUM(amount_minor) FROM payment_allocations WHERE sale_id = s.id), 0) AS due
          FROM sales s WHERE s.customer_id IS NOT NULL AND due > 0 ORDER BY s.id`;
        const [sale] = device.db.all(open);
        // Early on there may be no open sale, and then this action does nothing.
        if (sale) offlinePayment(device, { saleId: String(sale.id), amountMinor: Number(sale.due), paymentDate: DAY });
      },
      () =>
        offlinePayment(device, {
          direction: 'disbursement',
          method: 'bank',
          partyId: pick(suppliers),
          amountMinor: 1 + below(20_000),
          paymentDate: DAY,
        }),
      () => offlineExpense(device, { amountMinor: 1 + below(5_000), expenseDate: DAY, category: 'Tea' }),
      () =>
        offlineJournal(device, {
          entryDate: DAY,
          lines: [
            { accountCode: '1010', debitMinor: 500 },
            { accountCode: '1000', creditMinor: 500 },
          ],
        }),
      () => offlineUpsertParty(device, { id: pick(customers), partyType: 'customer', phone: `0300 ${below(9999)}` }),
      () =>
        offlineUpsertProduct(device, {
          id: products[0],
          sku: 'RICE',
          name: `Rice ${below(99)}`,
          sellingPriceMinor: below(9_999),
        }),
    ])();
  }
}

test.each([7, 41, 1999])(
  'two devices that trade apart and meet agree with the server in everything (seed %i)',
  async (seed) => {
    const business = await openBusiness();
    // Both devices draw from this one sequence. An added or removed draw anywhere in the loop
    // changes everything that follows for the seed.
    const random = dice(seed);
    const [till, office] = [business.device('till-1'), business.device('office-1')];
    await till.pull();
    offlineUpsertParty(till, { partyType: 'customer', name: 'Ayesha Traders' });
    offlineUpsertParty(till, { partyType: 'supplier', name: 'Ravi Mills' });
    offlineUpsertProduct(till, { sku: 'RICE', name: 'Rice', costPriceMinor: 7_000 });
    offlineUpsertProduct(till, { sku: 'BAG', name: 'Carrier bag', trackStock: false });
    // The new parties and products reach the office only through the server: the till pushes, then
    // the office pulls. Without this step the office would have no customers or suppliers to pick
    // from.
    await till.push();
    await till.pull();
    await office.pull();
    // Both get the same new product before they hear of each other.
    for (const device of [till, office]) {
      offlineUpsertProduct(device, { sku: 'TEA', name: 'Tea', costPriceMinor: 900 });
      // The trigger that allows negative stock is in the server's book only, so each device has to
      // allow it for itself before it sells more than it has.
      device.db.run("UPDATE products SET negative_stock = 'allow'");
    }

    // Six hours of twelve actions on two devices make 144 actions for each seed.
    for (let hour = 0; hour < 6; hour += 1) {
      for (const device of [till, office]) {
        trade(device, random);
        // A push is left to chance, so operations may pile up over several hours. No result may
        // carry a reason, which means the server refused nothing.
        if (random.below(2)) expect((await device.push()).filter(({ reason }) => reason)).toEqual([]);
        // Passing undefined keeps the default start, the device's own cursor. The random limit, at
        // least 1, lets page borders fall between changes that belong together.
        if (random.below(2)) await device.pull(undefined, 1 + random.below(60));
      }
    }
    // By now the queues may hold anything from nothing to several hours of work. With nothing
    // pending, push returns without asking the server.
    for (const device of [till, office, till]) await device.push();
    for (const kind of ['sale', 'purchase', 'payment', 'expense']) {
      // The table name is the kind with an s, so a kind added to the list must have a table named
      // that way. Up to three documents of each kind are voided, and the devices hear of it in the
      // pull that follows.
      const documents = business.read((book) => book.all(`SELECT id FROM ${kind}s ORDER BY id LIMIT 3`));
      for (const { id } of documents) await business.owner.post('/test/void', { kind, id });
    }
    for (const device of [till, office]) await device.pull();

    const server = business.read(contentOf);
    for (const device of [till, office]) {
      expect(contentOf(device.db)).toEqual(server);
      // Equal content would not show an operation still waiting in the queue or a change still
      // held back, so both counts must be 0 as well.
      expect(device.queueSummary()).toMatchObject({ pending: 0, held: 0 });
      const before = wholeBook(device);
      // Replays the whole feed over a finished book, once in large pages and once in pages of 7.
      // Each change arrives again, and none may add or alter a row.
      for (const limit of [500, 7]) await device.pull(0, limit);
      expect(wholeBook(device)).toEqual(before);
    }

    // This device has made nothing itself, so its book shows whether the feed alone is enough to
    // rebuild the business.
    const replacement = business.device('till-2');
    await replacement.pull();
    expect(contentOf(replacement.db)).toEqual(server);
    // The manifest is asked for at the position this device has reached, so that both digests
    // describe the same state.
    const manifest = await business.owner.get(`/sync/manifest?upto=${replacement.cursor()}`);
    expect(manifestOf(replacement.db)).toEqual({
      stock: manifest.stock.digest,
      ...Object.fromEntries(KINDS_BY_ID.map(([kind]) => [kind, manifest.entities[kind].digest])),
    });
  },
  60_000,
);
