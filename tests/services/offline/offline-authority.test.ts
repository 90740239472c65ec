/*
 * Posts offline documents straight into a local book and compares the answers, the refusals and
 * the rows left behind. A path is first classed as a kind of document, then its body is mapped and
 * posted by the engine under the signed-in role. Tests share one sale body, and repeating a
 * document with the same id must give the earlier answer instead of a second posting. Each book
 * comes from a newly opened counter, whose globals are removed after the test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { LocalDatabase } from '../../../packages/database/local-database.ts';
import { classifyOfflineCreate, createV6OfflineCreate } from '../../../public/services/offline/offline-authority.ts';
import { ensureV6OfflineAuthority } from '../../../public/services/offline/offline-authority-registration.ts';
import { idOf, SHOP } from '../../database/book.ts';
import { DAY, entriesOf, remember, rowCounts } from '../../database/posting/till.ts';
import { openCounter } from './offline-counter.ts';

const id = idOf('sale');
const paid = idOf('paid');
const sale = {
  id,
  sale_date: DAY,
  tax_rate_ppm: 100_000,
  items: [{ product_id: idOf('rice'), qty: '2', unit_price: '2.50' }],
};
/**
 * Two at 2.50 make 5.00, and 100,000 parts per million is 10%, so 0.50 of tax is added.
 */
const total = '5.50';

afterEach(() => void vi.unstubAllGlobals());

const createIn = (book: LocalDatabase) => createV6OfflineCreate(() => book, offlineEngine);

/** The refusal's code or sentence, once it is sure that nothing was written. */
function refusalOf(book: LocalDatabase, path: string, body: object): string {
  const before = rowCounts(book);
  try {
    // The copy matters because posting may write a generated id into the body, and the test bodies
    // are shared between cases.
    createIn(book)(path, { ...body });
  } catch (error) {
    // Equal counts prove that a refusal undid its partial writes. If they differ, this expectation
    // throws out of the catch and the test fails.
    expect(rowCounts(book)).toEqual(before);
    const { code, message } = error as Error & { code?: string };
    return code ?? message;
  }
  return 'posted';
}

test.each([
  ['/api/sales', 'offlineSale'],
  ['/sales/?view=1', 'offlineSale'],
  ['/pos/checkout', 'offlineSale'],
  ['/sales/abc%2F1/pay', 'offlinePayment'],
  ['payments', 'offlinePayment'],
  ['/purchases', 'offlinePurchase'],
  ['/expenses/', 'offlineExpense'],
  ['/journal', 'offlineJournal'],
  ['/journal/1/reverse', undefined],
  ['/invoices', undefined],
  ['/invoices/1/payment', undefined],
  ['/purchase-returns', undefined],
  ['/presales', undefined],
])('%s is posted by %s', (path, kind) => {
  // The prefix, slashes, query and encoded ids do not change the kind, but segments are matched
  // whole: 'presales' is not 'sales', and a journal reversal is not a new journal entry.
  expect(classifyOfflineCreate(path)).toBe(kind);
});

test('a sale and the money that came with it are posted together, once', () => {
  const { book } = openCounter();
  const body = { ...sale, customer_id: idOf('buyer'), amount_received: '3', payment_id: paid };
  const answer = createIn(book)('/sales', body);
  expect(answer).toEqual({
    id,
    invoice_no: `INV-LOCAL-${id.slice(-6).toUpperCase()}`,
    total,
    subtotal: '5.00',
    discount: '0.00',
    tax_amount: '0.50',
    amount_received: '3.00',
    balance_due: '2.50',
    payment_id: paid,
    currency: 'PKR',
  });
  // In minor units, 3.00 goes into account 1000 and comes off what the buyer owes in 1100. The
  // remaining 2.50 is the balance in the answer.
  expect(entriesOf(book, paid)).toEqual([['1000: 300', '1100 of the party: -300']]);

  const after = rowCounts(book);
  // The repeat carries the same sale id and payment id, so neither the sale nor its receipt may be
  // written again.
  expect(createIn(book)('/sales', body)).toEqual(answer);
  expect(rowCounts(book)).toEqual(after);
});

test('a walk-in sale is paid in full', () => {
  const { book } = openCounter();
  // Called without an amount, this leaves amount_received undefined, which a walk-in sale takes as
  // payment of the whole total.
  const pay = (amount_received?: string) => ({ ...sale, amount_received, payment_id: paid });
  // One hundredth short of 5.50 would leave a debt, and there is no customer to owe it.
  expect(refusalOf(book, '/pos/checkout', pay('5.49'))).toBe('CUSTOMER_REQUIRED');
  // Change was given.
  expect(createIn(book)('/pos/checkout', pay('10'))).toMatchObject({ amount_received: total, balance_due: '0.00' });
  expect(createIn(book)('/pos/checkout', { ...pay(), id: idOf('next') })).toMatchObject({ amount_received: total });
});

test('the other documents are answered as the server answers them', () => {
  const { book } = openCounter();
  const create = createIn(book);
  // Ten at 1.1 cost 11.00, which is the inventory cost. The 10% tax of 1.10 brings the total to
  // 12.10.
  const items = [{ product_id: idOf('rice'), qty: 10, cost: 1.1 }];
  const purchase = { id: idOf('bill'), supplier_id: idOf('mill'), purchase_date: DAY, tax_rate_ppm: 100_000, items };
  expect(create('/purchases', purchase)).toMatchObject({ total: '12.10', inventory_cost: '11.00', currency: 'PKR' });
  // It has no id, and it is passed uncopied so that the generated id is written into this very
  // object.
  const rent = { expense_date: DAY, amount: '40', category: 'Rent' };
  expect(create('/expenses', rent)).toMatchObject({ amount: '40.00' });
  // The engine gave the id; the next try must be a repeat.
  expect(create('/expenses', rent).id).toBe(Reflect.get(rent, 'id'));

  // No money comes with this sale, so its 5.50 stays open for the payment that follows.
  create('/sales', { ...sale, customer_id: idOf('buyer') });
  const payment = { id: paid, amount: '5.5', payment_date: DAY, method: 'bank' };
  expect(create(`/sales/${id}/pay`, payment)).toMatchObject({ id: paid, amount: total, currency: 'PKR' });
  // One line names its account by id and gives major units, the other uses a code and minor units.
  // Both come to 700, so the entry balances.
  const lines = [
    { account_id: idOf('1000'), debit: '7' },
    { accountCode: '4000', credit_minor: 700 },
  ];
  expect(create('/journal', { id: idOf('entry'), date: DAY, lines })).toEqual({
    id: idOf('entry'),
    entry_id: idOf('entry'),
  });
});

test('what the device cannot post exactly is refused and leaves nothing behind', () => {
  const { book, signIn } = openCounter();
  // The cases run in order on one book. The sale that is posted uses an id of its own, which keeps
  // the shared sale id unused for the refusals after it. A receipt also needs an id that differs
  // from its sale: leaving it out or reusing the sale's id is a collision. In the last case 9.00
  // is received for a sale of 5.50.
  for (const [refusal, path, body] of [
    ['OFFLINE_IDENTITY_BLOCKED', '/returns', sale],
    ['OFFLINE_FX_UNSUPPORTED', '/sales', { ...sale, currency: 'usd' }],
    ['posted', '/sales', { ...sale, id: idOf('pkr'), currency: 'pkr' }],
    ['BAD_AMOUNT', '/sales', { ...sale, amount_received: '-1' }],
    ['IDENTITY_COLLISION', '/sales', { ...sale, amount_received: '1' }],
    ['IDENTITY_COLLISION', '/sales', { ...sale, amount_received: '1', payment_id: id }],
    // The receipt is refused after the sale was written.
    [
      'OVER_ALLOCATED_DOCUMENT',
      '/sales',
      { ...sale, customer_id: idOf('buyer'), amount_received: '9', payment_id: paid },
    ],
  ] as const) {
    expect(refusalOf(book, path, body), refusal).toBe(refusal);
  }
  // Only the role changes here; the book and the sale stay as they were.
  signIn({ role: 'cashier' });
  expect(refusalOf(book, '/sales', sale)).toBe('HOSTED_ACCESS_REQUIRED');
});

test('nothing is posted into a closed period, but what was posted before it closed is answered again', () => {
  const { book } = openCounter();
  const expense = { id: idOf('rent'), expense_date: DAY, amount: '40' };
  createIn(book)('/expenses', expense);
  const periods = [{ start_date: '2026-03-01', end_date: '2026-03-31', status: 'locked' }];
  remember(book, offlineSalesKeys.context(SHOP), { rates: [], periods });
  // The id is already in the book, so the earlier answer is returned although the period is now
  // locked.
  expect(createIn(book)('/expenses', expense)).toMatchObject({ amount: '40.00' });
  // The journal body has no lines and still gets PERIOD_CLOSED, so the period is judged before the
  // lines are.
  for (const [path, body] of [
    ['/expenses', expense],
    ['/payments', { party_id: idOf('buyer'), payment_date: DAY, amount: '1' }],
    ['/pos/checkout', sale],
    ['/purchases', { ...sale, purchase_date: DAY }],
    ['/journal', { date: DAY }],
  ] as const) {
    // A new id makes this a new document; with the old one the expense would be answered as a
    // repeat.
    expect(refusalOf(book, path, { ...body, id: idOf('late') }), path).toBe('PERIOD_CLOSED');
  }
  // April lies outside the remembered period, so the first call posts. The second is refused
  // because of the row in fiscal_periods, which means that both the remembered context and the
  // table can close a day.
  const inApril = (id: string) =>
    refusalOf(book, '/expenses', { ...expense, id: idOf(id), expense_date: '2026-04-01' });
  expect(inApril('april')).toBe('posted');
  // Closed elsewhere since: that came with the download.
  insert(book.raw(), 'fiscal_periods', {
    id: idOf('period'),
    tenant_id: SHOP,
    name: 'April',
    status: 'closed',
    start_date: '2026-04-01',
    end_date: '2026-04-30',
  });
  expect(inApril('late april')).toBe('PERIOD_CLOSED');
});

test('the authority serves whichever book is open', () => {
  const { book, signIn } = openCounter();
  vi.stubGlobal('__ZARLEN_V6_OFFLINE__', null);
  vi.stubGlobal('ZarlenV6OfflineEngine', undefined);
  expect(ensureV6OfflineAuthority()).toBe(false);
  vi.stubGlobal('ZarlenV6OfflineEngine', offlineEngine);
  expect(ensureV6OfflineAuthority()).toBe(true);
  // This reference is kept across the change of book below, to show that the function looks the
  // book up on each call and does not hold on to the first one.
  const create = globalThis.__ZARLEN_V6_OFFLINE__?.create;
  expect(create?.('/sales', sale)).toMatchObject({ total });
  // The posted sale waits in the book as one pending command.
  expect(book.pendingCount()).toBe(1);

  vi.stubGlobal('__ZARLEN_V6_LOCAL__', null);
  vi.stubGlobal('ZarlenDB', { db: null });
  expect(() => create?.('/sales', sale)).toThrow('What you entered is kept');
  signIn({ role: 'cashier' });
  expect(ensureV6OfflineAuthority()).toBe(false);
});

test('a device posts nothing that the server would refuse to this role, and answers again for what it has', () => {
  const { book } = openCounter();
  const first = createIn(book)('/pos/checkout', sale);
  // The access stub reads this array on each question, so the push further down withdraws a
  // permission without another stub.
  const kept = ['sales.discounts'];
  const refresh = vi.fn();
  const access = { snapshot: () => ({}), mayAction: (feature: string) => !kept.includes(feature), refresh };
  vi.stubGlobal('ZarlenBusinessAccess', access);
  const another = { ...sale, id: idOf('another') };
  expect(refusalOf(book, '/pos/checkout', { ...another, discount: '0.50' })).toMatch(
    /^Sales discounts: your role may not/,
  );
  expect(refresh, 'for the next try: it may have been allowed on another device').toHaveBeenCalled();
  createIn(book)('/pos/checkout', another);
  kept.push('sales.invoices');
  // New invoices are now withheld from the role, but a sale already in the book is answered before
  // that is asked.
  expect(createIn(book)('/pos/checkout', sale)).toEqual(first);
  // Without a snapshot the role's limits are unknown here and are not applied: 'sales.invoices' is
  // still in the list, and the third sale is posted.
  vi.stubGlobal('ZarlenBusinessAccess', { ...access, snapshot: () => null });
  createIn(book)('/pos/checkout', { ...sale, id: idOf('third') });
});
