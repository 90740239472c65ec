/*
 * Checks how a new document gets an id that survives retries, so that the same sale or payment
 * sent twice can be recognised as one. Paths decide first whether a request creates a document;
 * its body is then stamped with an id, and older field names are translated. Ids are remembered
 * for a form or a payment until the save is confirmed, which clears them. The last part covers
 * creates that have to stay on the device: they are blocked until a function that can take them is
 * registered. That registration is shared by the whole module, so it is undone after each test.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import {
  applyCreateAliases,
  clearStickyDocumentId,
  ensureDocumentId,
  getV6OfflineCreate,
  isDocumentCreatePath,
  isDocumentId,
  isIndexedDbMoneyStore,
  isOfflineFinancialCreateBlocked,
  newDocumentId,
  normalizePaymentMethod,
  offlineIdentityBlockedError,
  registerV6OfflineAuthority,
  stampCreateBody,
  stickyDocumentId,
} from '../../public/services/document-identity.ts';

const id = '0190163d-8694-739b-aea5-966c26f8ad91';

// Called without a function, this removes the registered one. Otherwise a test that expects a
// blocked create could find one still in place.
afterEach(() => registerV6OfflineAuthority());

test('ids come from the generator of the page where there is one', () => {
  vi.stubGlobal('uuidv7', () => id);
  expect(newDocumentId()).toBe(id);
  vi.unstubAllGlobals();
  expect(newDocumentId()).not.toBe(id);
});

test('a form keeps its document id until its save is confirmed', () => {
  const form = {};
  const first = stickyDocumentId(form);
  expect(isDocumentId(first)).toBe(true);
  expect(stickyDocumentId(form)).toBe(first);
  expect(stickyDocumentId({})).not.toBe(first);
  clearStickyDocumentId(form);
  expect(stickyDocumentId(form)).not.toBe(first);
  // With no form there is nothing to remember an id by, so each call gives a new one.
  expect(stickyDocumentId(null)).not.toBe(stickyDocumentId(null));
});

// A query, a closing slash and the /api prefix don't matter, but capitals and a missing first
// slash do. An empty segment, as in /sales//pay, names no sale to pay.
test.each([
  ['/api/sales?x=1', true],
  ['/sales/', true],
  ['/bills/abc/reverse', true],
  ['/payroll/advances/7/write-off', true],
  ['/sales/abc', false],
  ['/API/sales', false],
  ['sales', false],
  ['/invoices/abc/pay', false],
  ['/sales/abc/payment', false],
  ['/purchases/abc/reverse', false],
  ['/sales//pay', false],
  [undefined, false],
])('%s creates a document: %s', (path, answer) => {
  expect(isDocumentCreatePath(path)).toBe(answer);
});

describe('a create body', () => {
  test('gets its id once and keeps it on every retry', () => {
    // The text abc is no valid id and is replaced. The second stamping gets the same body object
    // and must find the id already given.
    const body: { id?: string } = { id: 'abc' };
    const sent = stampCreateBody('/expenses', body).id;
    expect(isDocumentId(sent)).toBe(true);
    expect(stampCreateBody('/expenses', body)).toEqual({ id: sent });
    // Customers are not documents here, so their body passes without an id.
    expect(stampCreateBody('/customers', { name: 'Ali' })).toEqual({ name: 'Ali' });
    expect(ensureDocumentId([])).toEqual([]);
  });

  test('of a payment never carries the id of what it pays', () => {
    // The body carries the id of the invoice in the path. Sent like that, the payment would share
    // its identity with what it pays, so it gets its own. An id that differs from the one in the
    // path is kept, as below.
    const { id: paymentId } = stampCreateBody(`/api/invoices/${id}/payment/?x=1`, { id });
    expect(isDocumentId(paymentId) && paymentId !== id).toBe(true);
    const other = newDocumentId();
    expect(stampCreateBody(`/sales/${id}/pay`, { id: other })).toEqual({ id: other });
  });

  test('of a payment that a retry builds anew is the same payment until it is confirmed', () => {
    // Every call builds a new body, so the payment can't be remembered by its object. The same
    // path and content must lead to the same id, and another amount to another.
    const pay = (amount: string) => stampCreateBody(`/sales/${id}/pay`, { id, amount });
    const sent = pay('500');
    expect(pay('500')).toEqual(sent);
    expect(pay('200').id).not.toBe(sent.id);
    // Once the first payment is confirmed, a second one of 500 is a new payment and not a retry.
    clearStickyDocumentId(sent);
    expect(pay('500').id).not.toBe(sent.id);
  });

  test('of a sale that takes money names one receipt, also when a retry builds it anew', () => {
    const sale = () => stampCreateBody('/sales', { id, amount_received: '500', payment_id: undefined });
    const { payment_id: receipt } = sale();
    expect(isDocumentId(receipt) && receipt !== id).toBe(true);
    // Also after a reload, which forgets all that this page knew.
    clearStickyDocumentId({ id });
    // With the memory cleared, the receipt's id can't come from there. It has to follow from the
    // body itself, or a retry after a reload would book the money twice.
    expect(sale().payment_id).toBe(receipt);
    // No money was taken, so there is no receipt to name.
    expect(stampCreateBody('/pos/checkout', { id, amount_received: '0' })).toEqual({ id, amount_received: '0' });
  });

  // An alias fills a gap and never overwrites: on /returns sale_id stays c although ref_sale_id
  // says a. Where two sources compete, rate 5 goes before unit_price 9 as the price. Empty items
  // are filled from lines, whose account numbers become text, and an item that is no object passes
  // through as it is.
  test.each([
    [
      '/api/purchases',
      { order_date: '2024-03-01', items: [{ unit_cost: '10' }, 'text'] },
      {
        order_date: '2024-03-01',
        purchase_date: '2024-03-01',
        items: [{ unit_cost: '10', rate: '10', price: '10', cost: '10' }, 'text'],
      },
    ],
    [
      '/sales',
      { payment_method: ' Credit ', items: [{ rate: '5', unit_price: '9' }] },
      { payment_method: 'other', items: [{ rate: '5', price: '5', unit_price: '9' }] },
    ],
    [
      '/bills/',
      { issue_date: '2024-03-01', items: [], lines: [{ account_id: 7 }] },
      { issue_date: '2024-03-01', bill_date: '2024-03-01', items: [{ account_id: '7' }], lines: [{ account_id: '7' }] },
    ],
    [
      '/purchase-returns',
      { ref_sale_id: 'a', ref_purchase_id: 'b' },
      { ref_sale_id: 'a', ref_purchase_id: 'b', purchase_id: 'b' },
    ],
    ['/returns', { ref_sale_id: 'a', sale_id: 'c' }, { ref_sale_id: 'a', sale_id: 'c' }],
  ])('on %s takes the older field names', (path, body, expected) => {
    expect(applyCreateAliases(path, body)).toEqual(expected);
  });
});

// Known words are translated after trimming and in any case. Unknown ones are merely trimmed and
// put in small letters, and a missing method stays missing.
test.each([
  [' Mobile Wallet ', 'mobile'],
  ['Check', 'cheque'],
  ['credit', 'other'],
  [' Wallet Transfer ', 'wallet transfer'],
  ['', ''],
  [undefined, undefined],
])('the payment method "%s" is "%s"', (word, method) => {
  expect(normalizePaymentMethod(word)).toBe(method);
});

test('a create that must stay on the device is refused while no book can take it', () => {
  // Being offline or being marked as local is enough to block a financial create. With neither,
  // the server can take it.
  const blocked = (path: string) => [
    isOfflineFinancialCreateBlocked(path, { online: false }),
    isOfflineFinancialCreateBlocked(path, { local: true }),
    isOfflineFinancialCreateBlocked(path),
  ];
  expect(blocked('/sales')).toEqual([true, true, false]);
  expect(blocked('/customers')).toEqual([false, false, false]);
  expect(offlineIdentityBlockedError()).toMatchObject({ status: 503, code: 'OFFLINE_IDENTITY_BLOCKED' });

  const create = () => ({ id });
  // With a function registered, the same creates have a place to go, and nothing is blocked any
  // more.
  registerV6OfflineAuthority(create);
  expect(getV6OfflineCreate()).toBe(create);
  expect(blocked('/sales')).toEqual([false, false, false]);
});

test('money never goes into the older stores', () => {
  expect(['journal', 'products', undefined].map(isIndexedDbMoneyStore)).toEqual([true, false, false]);
});
