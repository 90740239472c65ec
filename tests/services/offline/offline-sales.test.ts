/*
 * Exercises a till's sales work without the server: copying tax, period, price and currency data
 * into the local book, answering the screens' read paths from that book, and refusing a sale whose
 * tax or date the copied data does not support. Every test opens its own counter. The tax and
 * period checks take no rules as arguments, so configuration has to be cached before they are
 * asked. The last group adds a cached login, a save-health stub and a completed-pull record, then
 * breaks them one at a time to see which refusal follows.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { insert } from '../../../packages/database/insert.ts';
import type { LocalDatabase } from '../../../packages/database/local-database.ts';
import { businessToday } from '../../../packages/database/posting/posting.ts';
import { offlinePurchase } from '../../../packages/database/posting/purchase.ts';
import { cachePurchaseTaxRules } from '../../../packages/database/posting/tax-catalogue.ts';
import { completedPullKey } from '../../../public/local/book-readiness.ts';
import {
  authorizeOfflineSaleView,
  localSaleReferenceReader,
} from '../../../public/services/offline/offline-sales-access.ts';
import {
  cacheOfflineAccountMetadata,
  cacheOfflineProductMetadata,
  cacheOfflineSalesContext,
  cacheOfflineServiceMetadata,
  type SalesConfiguration,
} from '../../../public/services/offline/offline-sales-caches.ts';
import { checkOfflineSalePeriod, checkOfflineSaleTax } from '../../../public/services/offline/offline-sales-checks.ts';
import { readOfflineSales } from '../../../public/services/offline/offline-sales-reads.ts';
import { createOfflineAuth } from '../../../public/services/session/offline-auth.ts';
import type { TenantIdentity } from '../../../public/shared/tenant-identity.ts';
import { idOf, NEXT_DOOR, SHOP } from '../../database/book.ts';
import { addProduct, DAY, remember, stock } from '../../database/posting/till.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openCounter } from './offline-counter.ts';

// Login, lock and database handles are reached through globals, so a stub left standing would sign
// the next test in. The void drops the return value, leaving the hook nothing to hand back to the
// runner.
afterEach(() => void vi.unstubAllGlobals());

/**
 * Rates are whole parts per million held as strings, so '170000' is 17 % and '1000000' would be
 * 100 %. The spread comes last, which lets a case override any default, including the date or the
 * mode.
 */
const rule = (tax_code: string, rate_ppm: string, more = {}) => ({
  tax_code,
  rate_ppm,
  mode: 'exclusive',
  valid_from: '2026-01-01',
  review_state: 'recorded',
  ...more,
});
const period = (start_date: string, end_date: string, status: string) => ({ start_date, end_date, status });
/**
 * February is closed inside a year that is open, so a February date matches both periods and shows
 * which one wins. ZERO carries a rate of 5 % on purpose: a line that agrees with that rule must
 * still be refused.
 */
const configuration = {
  rates: [
    rule('STD', '170000'),
    rule('SVC', '50000', { mode: 'inclusive' }),
    rule('ZERO', '50000'),
    rule('EXEMPT', '0'),
  ],
  location: { history: [{ effective_from: '2026-01-01', registration_status: 'registered' }] },
  settings: { currency: 'PKR', timezone: 'Asia/Karachi' },
  periods: { periods: [period('2026-01-01', '2026-12-31', 'open'), period('2026-02-01', '2026-02-28', 'closed')] },
  periodPolicy: { require_configured_period: true },
};
/**
 * The merge is shallow: a change replaces a whole top-level part. Passing settings with only a
 * currency therefore also drops the timezone, and a periods change drops the closed February.
 */
const configure = (changes: Partial<SalesConfiguration> = {}) =>
  cacheOfflineSalesContext({ ...configuration, ...changes }, `${DAY}T09:00:00.000Z`);

/**
 * Ordering by key makes two snapshots comparable row by row, whatever order the rows were written
 * in.
 */
const settingsOf = ({ db }: LocalDatabase) => db.all('SELECT * FROM settings ORDER BY key');

describe('what the server says is copied whole or not at all', () => {
  // The first column is both the test title and the text that the error must contain. Two rows
  // share a text because different faults end in the same refusal: 1000001 is one part above 100
  // %, and 30 February has the right shape but is no calendar day.
  test.each<[string, Partial<SalesConfiguration>]>([
    ['business currency', { settings: { currency: 'USD' } }],
    ['another tenant', { rates: [rule('STD', '0', { tenant_id: NEXT_DOOR })] }],
    ['valid dated tax rules', { rates: [...configuration.rates, rule('STD', '1000001')] }],
    ['valid dated tax rules', { rates: [rule('STD', '0', { valid_from: '2026-02-30' })] }],
    ['valid dated tax registration', { location: { history: [{ effective_from: '2026-01-01' }] } }],
    ['configured-period policy', { periodPolicy: {} }],
    ['valid fiscal periods', { periods: [period('2026-01-01', '2026-12-31', 'ajar')] }],
  ])('configuration without %s', (missing, change) => {
    const { book } = openCounter();
    // The whole settings table is compared, not just the part with the fault, so a valid part
    // stored before the bad one was noticed would fail the test.
    const before = settingsOf(book);
    expect(() => configure(change)).toThrow(missing);
    expect(settingsOf(book)).toEqual(before);
  });

  test('catalogues', () => {
    const { book } = openCounter();
    const before = settingsOf(book);
    const good = { id: idOf('rice'), tax_class: 'zero', unit: 'bag' };
    // The valid entry stands first in each of these lists. Code that stored entries while still
    // checking them would have written it by the time the second one is refused.
    expect(() => cacheOfflineProductMetadata([good, { ...good, tax_class: 'half' }])).toThrow('classifications');
    const sewing = { id: idOf('sewing'), price_exact: '1.00', currency: 'PKR' };
    // The second price is the number 1 where the first is the string '1.00'. Exact prices must
    // arrive as text, so even a harmless-looking number refuses the list.
    expect(() => cacheOfflineServiceMetadata([sewing, { ...sewing, price_exact: 1 }])).toThrow('exact service prices');
    const [cash, bank] = [
      { id: idOf('1000'), currency: 'EUR' },
      { id: idOf('1010'), currency: 'rupees' },
    ];
    // EUR is a well-formed code and rupees is not. The cash account must not be switched to EUR
    // just because its own entry could be read.
    expect(() => cacheOfflineAccountMetadata([cash, bank])).toThrow('authoritative account currencies');
    // Account currencies live in the accounts table, which the settings snapshot does not cover,
    // so they need a check of their own.
    expect(book.db.all("SELECT 1 FROM accounts WHERE currency <> 'PKR'")).toEqual([]);
    expect(settingsOf(book)).toEqual(before);
  });

  test('the same again costs no save', () => {
    const { book } = openCounter();
    // SQLite's total_changes() counts the rows inserted, updated or deleted since the connection
    // was opened. Rewriting a row with the same value counts too, so an equal number means that no
    // write was made, not merely that the contents look alike.
    const changes = () => book.db.get('SELECT total_changes() AS n')?.n;
    const copy = () => {
      cacheOfflineProductMetadata([{ id: idOf('rice'), tax_class: 'zero' }]);
      cacheOfflineAccountMetadata([{ id: idOf('1000'), currency: 'PKR' }]);
    };
    // The first copy may write. The count is taken after it, so that only the repetition is
    // measured.
    copy();
    const before = changes();
    copy();
    expect(changes()).toBe(before);
  });
});

describe('the till reads from the book', () => {
  // The cast suits the lists. Some paths, such as a single party or purchase, answer with one
  // object, which toMatchObject compares just as well at run time.
  const read = (path: string) => readOfflineSales(path) as Promise<Record<string, unknown>[]>;

  // Milk is in two places: 1 where the helper puts it by default and 0.5 in the shed. The deleted
  // movement of 9 and the deleted product 'gone' must not show in any figure or list.
  function openShelf() {
    const { book } = openCounter();
    insert(book.db, 'warehouses', { id: idOf('shed'), tenant_id: SHOP, code: 'SHED', name: 'Shed' });
    addProduct(book, 'gone', { sync_state: 'deleted' });
    addProduct(book, 'milk', { name: 'Milk powder', selling_price_minor: 12_550 });
    stock(book, 'milk', 1);
    stock(book, 'milk', 0.5, { id: idOf('more'), warehouse_id: idOf('shed') });
    stock(book, 'milk', 9, { id: idOf('undone'), sync_state: 'deleted' });
    cacheOfflineProductMetadata(['rice', 'tea', 'salt', 'milk'].map((name) => ({ id: idOf(name), tax_class: 'zero' })));
    return book;
  }

  test('products with their stock, page by page', async () => {
    const book = openShelf();
    // The search ignores case. Stock is 1 + 0.5 = 1.5 over both places, while without a chosen
    // location only 1 is sellable, as the half in the shed is not counted. The price of 12550
    // minor units reads as 125.50.
    expect(await read('/api/products?q=MILK')).toMatchObject([
      {
        id: idOf('milk'),
        tax_class: 'zero',
        unit: '',
        stock_qty: '1.5',
        sellable_qty_exact: '1',
        selling_price: '125.50',
        purchase_price: '0.00',
      },
    ]);
    // Naming the shed moves the sellable quantity to what lies there, 0.5.
    expect(await read(`/products?q=milk&location=${idOf('shed')}`)).toMatchObject([{ sellable_qty: '0.5' }]);
    const names = async (query: string) => (await read(`/products?${query}`)).map(({ name }) => name);
    // A page size of 0 does not give an empty page: all four live products come back. Pages count
    // from 1, so page 2 with size 2 skips two names and gives the last two.
    expect(await names('pageSize=0')).toEqual(['Milk powder', 'Rice 5 kg', 'salt', 'tea']);
    expect(await names('pageSize=2&page=2')).toEqual(['salt', 'tea']);

    // Buying at 9950 minor units sets the last price to 99.50 but leaves the product's own
    // purchase price at 0.00. The two are separate figures and a screen must not mix them.
    offlinePurchase(book, { purchaseDate: DAY, items: [{ productId: idOf('milk'), qty: '1', unitCostMinor: 9_950 }] });
    expect(await read('/products?q=milk')).toMatchObject([{ purchase_price: '0.00', last_price: '99.50' }]);
  });

  // A request that cannot be answered exactly is refused rather than answered with an empty list.
  // In the first row the two parameters name different places, and neither is preferred over the
  // other.
  test.each([
    [`/products?warehouse_id=${idOf('shed')}&location=${idOf('store')}`, 'one explicit stock location'],
    [`/products?location=${idOf('moon')}`, 'the selected stock location'],
    ['/tax/codes', 'This screen is not available offline (/tax/codes).'],
    [`/parties/${idOf('nobody')}`, 'This customer isn’t on this device yet. Connect and sync.'],
    [`/accounts?tenant_id=${NEXT_DOOR}`, 'Tenant mismatch'],
  ])('%s is refused', async (path, reason) => {
    openShelf();
    await expect(read(path)).rejects.toThrow(reason);
  });

  test('parties, places, services and accounts', async () => {
    const book = openShelf();
    expect(await read('/customers')).toMatchObject([{ name: 'Ayesha Traders' }]);
    expect(await read('/suppliers')).toMatchObject([{ name: 'Ravi Mills' }]);
    expect(await read(`/parties/${idOf('buyer')}`)).toMatchObject({
      partyType: 'customer',
      displayName: 'Ayesha Traders',
    });
    expect((await read('/locations')).map(({ code }) => code)).toEqual(['MAIN', 'SHED']);
    expect((await read('/accounts'))[0]).toMatchObject({ code: '1000', is_usual: true });
    expect(await read('/services')).toMatchObject([{ name: 'Sewing' }]);
    // Without the cached catalogue the service still exists in the book, but the read fails with
    // its own code instead of returning a service that lacks its exact price.
    book.db.run("DELETE FROM settings WHERE key LIKE '%service-catalogue'");
    await expect(read('/services')).rejects.toMatchObject({ code: 'OFFLINE_SERVICE_DATA_UNAVAILABLE' });
  });

  test('a purchase with the tax that it had, unless only the server knows that', async () => {
    const { book } = openCounter();
    configure();
    // EXEMPT and NIL share the rate 0, while 170000 belongs to STD alone. That difference decides
    // below whether a code can be found back from a purchase.
    const rates = { STD: 170_000, EXEMPT: 0, NIL: 0 };
    const codes = Object.keys(rates).map((code) => ({ id: idOf(code), code, tax_type: 'sales', recoverable: true }));
    cachePurchaseTaxRules(
      book,
      codes,
      Object.entries(rates).map(([code, rate_ppm]) => ({
        ...{ id: idOf(`r${code}`), tax_code_id: idOf(code), rate_ppm, mode: 'exclusive', valid_from: '2026-01-01' },
      })),
    );
    // The quantity is fractional so that rounding is covered: 1.5 × 3333 = 4999.5 minor units,
    // which becomes 5000.
    const buy = (taxCode: keyof typeof rates) => {
      const items = [{ productId: idOf('rice'), qty: '1.5', unitCostMinor: 3_333 }];
      const { entity_id } = offlinePurchase(book, { taxCode, taxRatePpm: rates[taxCode], purchaseDate: DAY, items });
      return `/purchases/${entity_id}`;
    };
    const taxed = buy('STD');
    // The goods come to 50.00 after rounding and 17 % of that is 8.50, hence 58.50. The unit cost
    // stays the entered 33.33 and is not worked back from the rounded amount.
    expect(await read(taxed)).toMatchObject({ tax_code: 'STD', total: '58.50', items: [{ unit_cost: '33.33' }] });
    // Two codes come to the same: the person says which one it was.
    expect(await read(buy('NIL'))).toMatchObject({ tax_code: '', total: '50.00' });
    // The changed amounts still add up: 5000 − 100 = 4900, and 4900 + 850 = 5750. The purchase is
    // refused all the same, so agreeing totals are not enough once there is a discount.
    book.db.run('UPDATE purchases SET discount_minor = 100, subtotal_minor = 4900, total_minor = 5750');
    await expect(read(taxed)).rejects.toThrow('Only the server knows all of this purchase.');
  });
});

describe('a sale is taxed and dated as the server would', () => {
  const line = (tax_code?: string, tax_rate_ppm?: number, more = {}) => ({ tax_code, tax_rate_ppm, ...more });

  // The outcome is 'passes', an error code, or the message of an error without a code. STD at 16 %
  // is refused against the configured 17 %, and the last row fails because one STD line has a rate
  // and the other has none.
  test.each([
    ['passes', [line(), line('SVC', 50_000), line('EXEMPT', 0)]],
    ['OFFLINE_TAX_CLASSIFICATION_UNSUPPORTED', [line('FED', 0)]],
    ['OFFLINE_TAX_REVIEW_REQUIRED', [line('STD', 160_000)]],
    ['OFFLINE_TAX_REVIEW_REQUIRED', [line('OUTSIDE_SCOPE')]],
    ['OFFLINE_TAX_REVIEW_REQUIRED', [line('ZERO', 50_000)]],
    ['OFFLINE_TAX_MODE_UNSUPPORTED', [line('STD', 170_000, { price_mode: 'inclusive' })]],
    ['Tax rates disagree within the sale', [line('STD', 170_000), line('STD')]],
  ])('%s: %o', (outcome, items) => {
    openCounter();
    configure();
    try {
      checkOfflineSaleTax({ sale_date: DAY, items });
    } catch (error) {
      // The code is preferred because it is the steadier name; only the row about disagreeing
      // rates falls back to the message.
      const { code, message } = error as Error & { code?: string };
      return expect(code ?? message).toBe(outcome);
    }
    // Reached only when nothing was thrown, so a row that expects a refusal fails here instead of
    // passing unnoticed.
    return expect(outcome).toBe('passes');
  });

  // 28 February is in the open year and on the last day of the closed month: the closed period
  // wins and its end date counts. 1 January 2027 is one day past the last period, which is refused
  // because the policy requires a configured one.
  test.each([
    ['2026-03-02', undefined],
    ['2026-02-28', 'The fiscal period is closed or locked.'],
    ['2027-01-01', 'No configured fiscal period covers this sale date.'],
    ['2026-02-30', 'Choose a valid sale date.'],
  ])('on %s: %s', (day, refusal) => {
    openCounter();
    configure();
    const check = () => checkOfflineSalePeriod(day);
    if (refusal) expect(check).toThrow(refusal);
    else expect(check).not.toThrow();
  });

  test('what belongs to a closed month is taken back today', async () => {
    const { book } = openCounter();
    configure();
    // An open day is its own reversal day. A closed one gives the business's today, taken from the
    // book and not from the test's fixed day.
    const dayOf = (day: string) => readOfflineSales(`/fiscal-periods/reversal-day?day=${day}`);
    expect(await dayOf('2026-03-02')).toEqual({ reversal_day: '2026-03-02' });
    expect(await dayOf('2026-02-28')).toEqual({ reversal_day: businessToday(book) });
  });
});

describe('the book answers for the server', () => {
  // Builds the one state in which all conditions hold: a cached login for the person who is signed
  // in, a healthy save, cached configuration, and a pull record that agrees with the book. Tests
  // then spoil a single condition, so a refusal can be traced to it.
  async function openOffline() {
    const counter = openCounter();
    const { book, flush, signIn } = counter;
    const { tenantId, userId } = book.identity;
    const person = { userId, tenantId, role: 'owner', currency: 'PKR' };
    const auth = createOfflineAuth(fakePlatform());
    const named = { email: 'owner@shop.example', businessId: tenantId, businessName: 'Corner shop' };
    await auth.updateCachedAuth({ ...person, ...named } as TenantIdentity);
    vi.stubGlobal('ZarlenOfflineAuth', auth);
    const health = { ok: true };
    // The stub hands out the same health object on each call, so a test can change its ok field
    // later without stubbing the database again.
    vi.stubGlobal('ZarlenDB', { db: { getLocalDatabase: () => book, flush, persistenceHealth: () => health } });
    configure();
    const pulled = {
      ...person,
      version: 1,
      cursor: 7,
      head: 7,
      journalEntries: 0,
      completedAt: `${DAY}T09:00:00.000Z`,
    };
    remember(book, completedPullKey(tenantId), pulled);
    // The book's own cursor must equal the 7 in the record. With only the record written, the two
    // would disagree about how far the pull got.
    book.setCursor(7);
    return { ...counter, auth, health, pulled, signIn };
  }

  test('once it is complete, saved and open to this person', async () => {
    const { book, flush, health, pulled } = await openOffline();
    // A new reader is made for each question, so no earlier permission can be carried over from
    // one step to the next.
    const ask = () => localSaleReferenceReader()('/settings');
    expect(await ask()).toMatchObject({ functional_currency: 'PKR' });

    // A device that could not save may have space again.
    health.ok = false;
    flush.mockResolvedValueOnce(false);
    await expect(ask()).rejects.toThrow('It isn’t known whether this device saved it.');
    // Health is still false here. Only the single failed flush is used up, so it is the new
    // attempt to save that opens the book again, not the health flag.
    expect(await ask()).toBeDefined();
    health.ok = true;

    const key = completedPullKey(SHOP);
    // Head 8 with cursor 7 means the pull stopped one short of the server. With both at 8 the
    // record claims more than the book, whose own cursor is 7. One journal entry is more than the
    // 0 the complete book was accepted with.
    for (const [change, reason] of [
      [{ head: 8 }, 'Connect and sync this business'],
      [{ cursor: 8, head: 8 }, 'Something is missing in the books on this device'],
      [{ journalEntries: 1 }, 'Something is missing in the books on this device'],
    ] as const) {
      remember(book, key, { ...pulled, ...change });
      await expect(ask()).rejects.toThrow(reason);
    }
    // With no record at all the reason differs from a stale one: the books were never known to be
    // complete here.
    book.db.run('DELETE FROM settings WHERE key = ?', [key]);
    await expect(ask()).rejects.toThrow('Your books aren’t fully on this device yet');
  });

  test('and to nobody else', async () => {
    const { auth, signIn } = await openOffline();
    await expect(authorizeOfflineSaleView()).resolves.toBeUndefined();
    const identity = globalThis.ZarlenTenantSession?.context() ?? null;
    // A refusal noted for one reference path closes the whole sale view for this identity, not
    // just the products.
    auth.noteOfflineReferenceAccess(identity, '/products', false);
    await expect(authorizeOfflineSaleView()).rejects.toMatchObject({ code: 'OFFLINE_PERMISSION_REFUSED' });
    // Clearing comes before the role changes. An accountant then gets as far as the missing
    // authorization, while a cashier is refused for the role itself.
    auth.clearCachedAuth();
    signIn({ role: 'accountant' });
    await expect(authorizeOfflineSaleView()).rejects.toMatchObject({ code: 'OFFLINE_AUTH_REQUIRED' });
    signIn({ role: 'cashier' });
    await expect(authorizeOfflineSaleView()).rejects.toThrow('This role needs a signed-in connection');
    await expect(readOfflineSales('/settings')).rejects.toMatchObject({ code: 'HOSTED_ACCESS_REQUIRED' });
  });
});
