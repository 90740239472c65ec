/*
 * Plays one month of a shop against a server and two devices, and compares all of them with books
 * that the test keeps itself. The events are plain data: office.write sends some to the server,
 * live plays others on a device, and month collects them in the order in which the server takes
 * them. From that list keepBooks works out the expected figures, and agree compares them with the
 * server's figures, its statements and both devices. The order of the steps matters throughout,
 * since it decides which tax rate a device knows and which goods are sold first.
 */
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { Answer, Client } from '../server/harness.ts';
import { register, reviewAll } from '../server/register.ts';
import { type Piece, storekeeper, worth } from '../server/storekeeper.ts';
import { startClock } from './day/clock.ts';
import { deviceFigures, serverFigures } from './day/figures.ts';
import { GOODS, type Happening, type Sale } from './day/list-of-the-day.ts';
import { type Figures, paisa, withoutZeros } from './day/own-books.ts';
import { allSent, live, openDevice, press, setPin, unlock } from './day/shopkeeper.ts';
import { openShop } from './harness.ts';

const [CASH, BANK, DEBTORS, STOCK, INPUT_TAX] = ['1000', '1010', '1100', '1200', '1300'] as const;
const [CREDITORS, OUTPUT_TAX, CAPITAL, OPENING] = ['2000', '2100', '3000', '3900'] as const;
const [SALES, RETURNS, COST, COUNTED, RENT] = ['4000', '4100', '5000', '5100', '6000'] as const;

/**
 * What happened in March 2026, in the order in which the books heard of it. The day is that on the paper; the tax is what
 * stood on it, in percent.
 */
type Event =
  | { day: number; what: 'money'; from: string; to: string; amount: string }
  | { day: number; what: 'bill'; of: string; sku: string; qty: number; cost: string; tax: bigint }
  | (Sale & { day: number; tax: bigint })
  | { day: number; what: 'customer pays'; name: string; amount: string }
  | { day: number; what: 'supplier is paid'; name: string; amount: string }
  | { day: number; what: 'goods come back'; of: Sale & { tax: bigint }; sku: string; qty: number }
  | { day: number; what: 'count'; sku: string; found: number };

/**
 * Without owedBy the key is left out altogether, and the sale counts as paid in cash.
 */
const sale = (day: number, tax: bigint, goods: Sale['goods'], owedBy?: string) =>
  ({ day, what: 'sale', tax, goods, ...(owedBy && { owedBy }) }) as const;

const BILAL = 'Bilal Tandoor';
const MILL = 'Ravi Mills';
const WHOLESALER = 'Jodia Bazaar Traders';

/** Until the morning of Friday, 20 March. */
const THREE_WEEKS: readonly Event[] = [
  { day: 2, what: 'money', from: CAPITAL, to: CASH, amount: '60000' },
  { day: 2, what: 'money', from: CASH, to: BANK, amount: '25000' },
  sale(3, 17n, [['RICE', 2]], BILAL),
  { day: 4, what: 'bill', of: WHOLESALER, sku: 'SUGAR', qty: 40, cost: '141.35', tax: 17n },
  sale(6, 17n, [['SUGAR', 9]], BILAL),
  sale(9, 17n, [['TEA', 3]]),
  { day: 12, what: 'bill', of: WHOLESALER, sku: 'RICE', qty: 10, cost: '1525', tax: 17n },
  sale(13, 17n, [['TEA', 1]], BILAL),
  { day: 14, what: 'money', from: BANK, to: RENT, amount: '12500' },
];

/** On this day the tax rises, while the till has no line. The mill brings its bill of last week. */
const THE_TAX_RISES: readonly Event[] = [
  { day: 10, what: 'bill', of: MILL, sku: 'RICE', qty: 5, cost: '1450.75', tax: 17n },
  sale(20, 18n, [['SUGAR', 3]]),
  sale(19, 17n, [['SUGAR', 7]]),
];

/** Both sell of the same sacks without a line. The phone finds its one again first. */
const AT_THE_PHONE = [
  sale(20, 18n, [['RICE', 5]]),
  // For his first sale, and a part of the second.
  { day: 20, what: 'customer pays', name: BILAL, amount: '5000.50' },
] as const satisfies readonly (Event & Happening)[];
/**
 * Sold on the 20th at 17 percent, as the till hasn't heard of the rise. The return in LAST_WEEK
 * must refer to this very object, because keepBooks finds the sold goods by identity.
 */
const BY_THE_OLD_RATE = sale(20, 17n, [
  ['RICE', 4],
  ['SUGAR', 1],
]);

const LAST_WEEK: readonly Event[] = [
  { day: 23, what: 'goods come back', of: BY_THE_OLD_RATE, sku: 'RICE', qty: 1 },
  { day: 25, what: 'supplier is paid', name: WHOLESALER, amount: '20000' },
  { day: 27, what: 'customer pays', name: BILAL, amount: '500' },
  { day: 30, what: 'count', sku: 'SUGAR', found: 77 },
  sale(30, 18n, [['RICE', 2]]),
];

/** On the last evening, at the till, whose line is down again. By the time it is back, March is closed. */
const TOO_LATE = sale(31, 18n, [['TEA', 2]]);

interface Books extends Figures {
  /** What is left to pay of each customer's sales, the oldest first. */
  readonly unpaid: Readonly<Record<string, readonly bigint[]>>;
}

/**
 * The books of the month, kept by hand. A bill is taxed once, on its total. What came first by the day on its bill is sold
 * first. Customers pay their oldest sale first.
 */
function keepBooks(month: readonly Event[]): Books {
  const accounts: Record<string, bigint> = {};
  const people: Record<string, bigint> = {};
  const unpaid: Record<string, bigint[]> = {};
  const shelves = new Map(SHELVES.map(({ sku }) => [sku, storekeeper('FIFO')]));
  // Keeps the very pieces that left with a sale, so that a return can bring them back at their own
  // cost.
  const sold = new Map<Sale, Record<string, Piece[]>>();
  const add = (sums: Record<string, bigint>, name: string, amount: bigint) => {
    sums[name] = (sums[name] ?? 0n) + amount;
  };
  // Adds and subtracts the same amount, so the sum of all accounts stays zero. That is what lets
  // statementsOf expect both sides of the balance sheet to be equal.
  const post = (from: string, to: string, amount: bigint) => {
    add(accounts, to, amount);
    add(accounts, from, -amount);
  };
  const bring = (sku: string, day: number, qty: number, cost: string) =>
    shelves.get(sku)?.bring('', '', dateOf(day), Array(qty).fill(Number(paisa(cost))));
  const take = (sku: string, qty: number) => shelves.get(sku)?.take('', qty, '') ?? [];
  const left = (sku: string) => shelves.get(sku)?.count('') ?? 0;
  const costOf = (goods: readonly Piece[]) => BigInt(worth(goods));

  for (const { sku, cost, stock } of SHELVES) {
    bring(sku, 1, stock, cost);
    post(OPENING, STOCK, paisa(cost) * BigInt(stock));
  }
  for (const event of month) {
    switch (event.what) {
      case 'money':
        post(event.from, event.to, paisa(event.amount));
        break;
      case 'bill': {
        const net = paisa(event.cost) * BigInt(event.qty);
        bring(event.sku, event.day, event.qty, event.cost);
        post(CREDITORS, STOCK, net);
        post(CREDITORS, INPUT_TAX, percent(net, event.tax));
        // Suppliers are owed money and stand below zero, while customers who owe stand above it.
        add(people, event.of, -net - percent(net, event.tax));
        break;
      }
      case 'sale': {
        const net = event.goods.reduce((total, [sku, qty]) => total + priceOf(sku) * BigInt(qty), 0n);
        const tax = percent(net, event.tax);
        const goods = Object.fromEntries(event.goods.map(([sku, qty]) => [sku, take(sku, qty)]));
        sold.set(event, goods);
        post(SALES, event.owedBy ? DEBTORS : CASH, net);
        post(OUTPUT_TAX, event.owedBy ? DEBTORS : CASH, tax);
        // The cost is that of the pieces taken, not of the latest bill, so it depends on all
        // earlier events.
        post(STOCK, COST, costOf(Object.values(goods).flat()));
        if (!event.owedBy) break;
        add(people, event.owedBy, net + tax);
        unpaid[event.owedBy] = [...(unpaid[event.owedBy] ?? []), net + tax];
        break;
      }
      case 'customer pays': {
        post(DEBTORS, CASH, paisa(event.amount));
        add(people, event.name, -paisa(event.amount));
        let rest = paisa(event.amount);
        // Goes from the oldest sale on and carries the rest along. With 100 and 50 owed, a payment
        // of 120 closes the first and has 20 left, so 30 stays open on the second. A sale paid to
        // exactly zero drops out too.
        unpaid[event.name] = (unpaid[event.name] ?? []).flatMap((owed) => {
          const open = owed - rest;
          rest = open < 0n ? -open : 0n;
          return open > 0n ? [open] : [];
        });
        break;
      }
      case 'supplier is paid':
        post(CASH, CREDITORS, paisa(event.amount));
        add(people, event.name, paisa(event.amount));
        break;
      case 'goods come back': {
        const net = priceOf(event.sku) * BigInt(event.qty);
        // Takes the last pieces of that sale and removes them from it, so another return couldn't
        // bring the same ones back. The quantity must be above zero, as splice(-0) would take them
        // all.
        const goods = sold.get(event.of)?.[event.sku]?.splice(-event.qty) ?? [];
        shelves.get(event.sku)?.giveBack('', '', goods);
        post(CASH, RETURNS, net);
        // The tax goes back at the rate of the sale, 17 percent here, though the goods return
        // after the rise.
        post(CASH, OUTPUT_TAX, percent(net, event.of.tax));
        post(COST, STOCK, costOf(goods));
        break;
      }
      case 'count':
        // What is missing leaves the shelf oldest first and becomes a cost. This expects a count
        // no higher than what the books have left.
        post(STOCK, COUNTED, costOf(take(event.sku, left(event.sku) - event.found)));
    }
  }
  const ofTheYear = [SALES, RETURNS, COST, COUNTED, RENT].map((code) => accounts[code] ?? 0n);
  return {
    accounts: withoutZeros(accounts),
    profit: -ofTheYear.reduce((total, amount) => total + amount, 0n),
    people: withoutZeros(people),
    stock: Object.fromEntries(SHELVES.map(({ sku }) => [sku, BigInt(left(sku))])),
    unpaid,
  };
}

/**
 * Stands below keepBooks, which is fine as long as nobody calls that before the module has loaded.
 */
const SHELVES = GOODS.filter(({ sku }) => ['RICE', 'SUGAR', 'TEA'].includes(sku));
const dateOf = (day: number) => `2026-03-${String(day).padStart(2, '0')}`;
const priceOf = (sku: string) => paisa(SHELVES.find((goods) => goods.sku === sku)?.price ?? '');
/**
 * Adding 50 before the division rounds half a paisa up, for amounts that aren't negative. The
 * mill's bill of 5 × 1450.75 is 725375 paisa; at 17 percent that is 123313.75, which becomes
 * 123314.
 */
const percent = (amount: bigint, rate: bigint) => (amount * rate + 50n) / 100n;

/** The same as the server's statements say it, each by a way of its own. */
async function statements(owner: Client, bilal: string) {
  // The names on the left follow the order of the paths below, so a new path needs its name in the
  // same place.
  const [position, income, tax, stock, customers, suppliers, open] = await Promise.all(
    [
      '/ledger/balance-sheet?as_of=2026-03-31',
      '/ledger/pl?from=2026-03-01&to=2026-03-31',
      '/reports/tax?month=2026-03',
      '/reports/inventory',
      '/reports/customer-aging?as_of_date=2026-03-31',
      '/reports/supplier-aging?as_of_date=2026-03-31',
      `/parties/${bilal}/open-documents`,
    ].map((path) => owner.get(path)),
  );
  const total = ({ rows }: Answer) => rows.reduce((all: bigint, row: Answer) => all + paisa(row.total), 0n);
  return {
    assets: paisa(position.totals.A),
    liabilitiesAndEquity: paisa(position.totals.LE),
    profit: paisa(income.net),
    tax: paisa(tax.net_tax),
    stock: paisa(stock.totals.cost_value),
    debtors: total(customers),
    creditors: total(suppliers),
    unpaid: open.documents.map(({ outstanding }: Answer) => paisa(outstanding)),
  };
}

/**
 * Derives the same statements from the accounts alone, with the signs turned where a statement
 * shows a debt as positive. Net tax is output less input: the first is negative in accounts and
 * the second positive, so their sum is negated.
 */
function statementsOf({ accounts, profit, unpaid }: Books): Awaited<ReturnType<typeof statements>> {
  const of = (...codes: string[]) => codes.reduce((total, code) => total + (accounts[code] ?? 0n), 0n);
  const assets = of(CASH, BANK, DEBTORS, STOCK, INPUT_TAX);
  return {
    assets,
    liabilitiesAndEquity: assets,
    profit,
    tax: -of(OUTPUT_TAX, INPUT_TAX),
    stock: of(STOCK),
    debtors: of(DEBTORS),
    creditors: -of(CREDITORS),
    unpaid: unpaid[BILAL] ?? [],
  };
}

/** Writes events into the books as their pages do it. */
async function openOffice(owner: Client) {
  // One table for account codes, goods and people alike, which works as long as no two of them
  // share a name.
  const ids: Record<string, string> = {};
  for (const { code, id } of await owner.get('/accounts')) ids[code] = id;
  for (const { sku, name, price, cost, stock } of SHELVES) {
    // The same quantity, cost and day with which keepBooks fills its shelves. A later day would
    // change which goods are sold first.
    const opening = { opening_qty: String(stock), purchase_price: cost, opening_date: '2026-03-01' };
    ids[sku] = (await owner.post('/products', { sku, name, selling_price: price, ...opening })).id;
  }
  ids[BILAL] = (await owner.post('/customers', { name: BILAL })).id;
  for (const name of [MILL, WHOLESALER]) ids[name] = (await owner.post('/suppliers', { name })).id;

  /** By what was paid: no two sales of this month come to the same. */
  async function idOf(sold: Sale & { tax: bigint }): Promise<string> {
    const net = sold.goods.reduce((total, [sku, qty]) => total + priceOf(sku) * BigInt(qty), 0n);
    const sales: Answer[] = await owner.get('/sales');
    // Compares net plus tax, each worked out as keepBooks does it.
    return sales.find(({ total }) => paisa(total) === net + percent(net, sold.tax))?.id;
  }

  // The tax percent of an event is never sent. The server has to find the rate by the date, and a
  // wrong one would show when the figures are compared.
  async function write(event: Event) {
    const date = dateOf(event.day);
    switch (event.what) {
      case 'money': {
        const { from, to, amount } = event;
        const lines = [
          { account_id: ids[to], debit: amount },
          { account_id: ids[from], credit: amount },
        ];
        return owner.post('/journal', { entry_date: date, lines });
      }
      case 'bill': {
        const items = [{ product_id: ids[event.sku], qty: String(event.qty), unit_cost: event.cost, tax_code: 'STDP' }];
        return owner.post('/purchases', { supplier_id: ids[event.of], purchase_date: date, items });
      }
      case 'sale': {
        const items = event.goods.map(([sku, qty]) => ({
          product_id: ids[sku],
          qty: String(qty),
          unit_price: SHELVES.find((goods) => goods.sku === sku)?.price,
        }));
        return owner.post('/sales', {
          sale_date: date,
          items,
          ...(event.owedBy && { customer_id: ids[event.owedBy] }),
        });
      }
      case 'customer pays':
      case 'supplier is paid': {
        const direction = event.what === 'customer pays' ? 'receipt' : 'disbursement';
        // The server is asked to settle the oldest sale first, the rule that keepBooks follows for
        // customers.
        const terms = { party_id: ids[event.name], direction, payment_date: date, allocation_policy: 'oldest-first' };
        return owner.post('/payments', { ...terms, amount: event.amount });
      }
      case 'goods come back': {
        const items = [{ product_id: ids[event.sku], qty: String(event.qty) }];
        return owner.post('/returns', { sale_id: await idOf(event.of), return_date: date, items });
      }
      case 'count': {
        const items = [{ product_id: ids[event.sku], counted_qty: String(event.found) }];
        return owner.post('/stock-adjustments', { reason: 'Count', adjustment_date: date, items });
      }
    }
  }

  return {
    bilal: ids[BILAL] ?? '',
    async write(events: readonly Event[]) {
      // One at a time, because the cost of a sale depends on what was written before it.
      for (const event of events) await write(event);
    },
  };
}

const SELDOM = { interval: 500, timeout: 60_000 };

/** Cuts the line of a device that sells at this rate. */
async function cutLine(page: Page, percent: number): Promise<void> {
  // Who looks at a device again has the rates of the server.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  // The device keeps rates in parts per million, so 17 percent is 170000. While there is no
  // context or no such rate the wait goes on, so the line isn't cut before the device knows the
  // rate.
  await page.waitForFunction((ppm) => {
    const { rates = [] } = (globalThis.__ZarlenOfflineSales?.context() ?? {}) as { rates?: { rate_ppm: unknown }[] };
    return rates.some(({ rate_ppm }) => Number(rate_ppm) === ppm);
  }, percent * 10_000);
  await page.context().setOffline(true);
  // What was asked before is still answered, and would tell of what changes now.
  for (const request of await page.requests()) await request.response();
}

test('a month at the grocery', { timeout: 300_000 }, async () => {
  const clock = startClock('2026-03-20T10:00+05:00');
  const { shop, close } = await openShop();
  onTestFinished(close);
  shop.expectError(/net::ERR_|fetching the script|status of (401|409)|sync failed|background sync|is closed/i);
  let { owner } = shop;
  await register(owner, { STD: '17', STDP: '17' }, '2026-03-01');
  const office = await openOffice(owner);
  // A copy, as the list grows during the test while THREE_WEEKS stays as it is.
  const month: Event[] = [...THREE_WEEKS];
  await office.write(THREE_WEEKS);

  const [till, phone] = await Promise.all([
    openDevice(shop, clock, { signedIn: true }),
    openDevice(shop, clock, { signedIn: true, width: 360 }),
  ]);
  const devices = [till, phone];
  await Promise.all(devices.map(setPin));
  await phone.evaluate(() => ZarlenInterfaceMode?.set('professional'));

  async function agree() {
    // The open sales are taken out because serverFigures and deviceFigures are compared without
    // them; statements checks them instead.
    const { unpaid, ...figures } = keepBooks(month);
    // The server is compared before the devices, so a difference in the books themselves shows up
    // first. Devices are polled too, as they may need a while to catch up.
    await expect.poll(() => serverFigures(owner, '2026-03-31'), SELDOM).toEqual(figures);
    expect(await statements(owner, office.bilal)).toEqual(statementsOf({ ...figures, unpaid }));
    for (const device of devices) await expect.poll(() => deviceFigures(device, '2026-03-31'), SELDOM).toEqual(figures);
  }
  await agree();

  // Friday

  await cutLine(till, 17);
  for (const tax_code of ['STD', 'STDP']) {
    await owner.post('/tax/rates', { tax_code, rate_percent: '18', valid_from: '2026-03-20' });
  }
  await reviewAll(owner, '2026-03-20');
  await office.write(THE_TAX_RISES);
  // Cut only after the rise, so the phone sells at 18 percent while the till still sells at 17.
  await cutLine(phone, 18);
  for (const event of AT_THE_PHONE) await live(phone, event);
  await live(till, BY_THE_OLD_RATE);
  // The phone sends everything before the till gets its line back. Its five sacks of rice are
  // therefore taken first, and the till's four come from what is left.
  await phone.context().setOffline(false);
  await allSent(phone);
  // The server takes the till's sale, and its answer is lost.
  await till.route('**/api/sync/push', (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await till.context().setOffline(false);
  // The first answer never arrives, so the till has to send again. The comparison below would fail
  // if the server had counted the sale twice.
  await allSent(till);
  // In the order in which the server took them, not the order of the sales themselves. Swapping
  // phone and till could change the cost of each sale.
  month.push(...THE_TAX_RISES, ...AT_THE_PHONE, BY_THE_OLD_RATE);
  await agree();

  // The last evening

  await clock.moveTo('2026-03-31T20:00+05:00', devices);
  await Promise.all(devices.map(unlock));
  // Assigned to the same variable, so agree reads through the new client from here on.
  owner = await shop.server.signIn(owner);
  await office.write(LAST_WEEK);
  month.push(...LAST_WEEK);
  await agree();

  await cutLine(till, 18);
  await live(till, TOO_LATE);
  const [year] = await owner.get('/fiscal-periods');
  // The year is divided into months first, so that March can be closed by itself.
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const march = (await owner.get('/fiscal-periods')).find(({ start_date }: Answer) => start_date === '2026-03-01');
  await owner.post(`/fiscal-periods/${march.id}/close`, {});
  // The sale arrives for a month that is closed by now, so it ends up as a conflict on the till.
  await till.context().setOffline(false);

  // A closed month stays as it is, and the till keeps what it sold until somebody decides.
  await till.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await till.getByRole('button', { name: 'Sync Conflicts' }).filter({ visible: true }).click();
  await till.getByRole('button', { name: 'Server message:' }).click();
  // TOO_LATE isn't in month yet, so this proves that the refused sale left no trace in the
  // statements.
  expect(await statements(owner, office.bilal)).toEqual(statementsOf(keepBooks(month)));
  await owner.post(`/fiscal-periods/${march.id}/reopen`, { reason: 'A sale of the last evening' });
  // The till may send it once more by itself. Whoever has it before them can settle it all the same.
  await press(till, 'Retry');
  await till.getByText('All Conflicts Resolved').waitFor();
  // Counted only now that the server has taken it. The last comparison then covers the whole
  // month, on both devices too.
  month.push(TOO_LATE);
  await agree();
  await owner.post(`/fiscal-periods/${march.id}/close`, {});
});
