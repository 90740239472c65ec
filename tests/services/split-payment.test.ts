/*
 * Checks the money rules for paying a posted sale from several sources: what is still due, what
 * the typed amounts add up to, which bank accounts may be offered, and what a finished payment
 * holds. The cases share one PKR sale of 100.00 with 30 already paid, so 70.00 is the limit a new
 * payment is held to. Most refusals spread one small change over valid data, which ties the
 * message to that change. The page's money helper has to be installed before the calculations run.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  invoicePaymentDue,
  type PaymentReview,
  type PaymentSplit,
  paymentBankSources,
  paymentConfirmation,
  reviewedSalePayment,
  splitPaymentSummary,
} from '../../public/services/split-payment.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

/**
 * `paid` has no decimals here, yet the results read 30.00 and 70.00, so amounts are brought to the
 * two decimals of the currency.
 */
const sale = { id: 'sale', status: 'posted', currency: 'PKR', sale_date: '2026-03-01', total: '100.00', paid: '30' };
const bank = { id: 'hbl', name: 'City Bank', currency: 'PKR' };

describe('what is due of a sale', () => {
  test('is its total less its payments, the exact fields first', () => {
    const due = { total: '100.00', paid: '30.00', due: '70.00' };
    expect(invoicePaymentDue({ ...sale, balance_due: '70.00' }, 'PKR')).toEqual(due);
    // The plain total of 1 and paid of 2 lose to `total_exact` and `amount_received`: 100 less 30
    // is again 70.00.
    expect(invoicePaymentDue({ ...sale, total: 1, total_exact: '100', amount_received: '30', paid: 2 }, 'PKR')).toEqual(
      due,
    );
  });

  // 100.00 less 30 is 70.00, so a stated balance of 60.00 contradicts it. A payment that is absent
  // is an error and isn't counted as zero.
  test.each([
    [{ balance: '60.00' }, 'Invoice balance disagrees with its total and payments'],
    [{ paid: '120.00' }, 'Invoice payment exceeds its total'],
    [{ paid: '-1' }, 'Invoice total and payments must not be negative'],
    [{ paid: undefined }, 'Required financial amount is unavailable'],
  ])('%j: %s', (change, message) => {
    expect(() => invoicePaymentDue({ ...sale, ...change }, 'PKR')).toThrow(message);
  });
});

test('the split is added up as it is typed', () => {
  const summary = { total: '40.00', totalMinor: 4000n, remaining: '30.00' };
  // Spaces are trimmed and an empty field counts as nothing: 70.00 less 40.00 leaves 30.00.
  expect(splitPaymentSummary([' 40.00 ', ''], '70.00', 'PKR')).toEqual(summary);
  // 80.00 against 70.00 would leave -10.00, but the remainder stops at zero.
  expect(splitPaymentSummary(['50.00', '30.00'], '70.00', 'PKR').remaining).toBe('0.00');
  expect(() => splitPaymentSummary(['-1'], '70.00', 'PKR')).toThrow('Payment amounts must not be negative');
  expect(() => splitPaymentSummary([], '-1', 'PKR')).toThrow('Invoice balance must not be negative');
});

test('bank accounts are offered in the currency of the sale or of the business', () => {
  const rows = [
    { ...bank, institution: 'City' },
    { ...bank, id: 'usd', currency: 'USD' },
    { ...bank, id: 'eur', currency: 'EUR' },
  ];
  // USD matches the sale and PKR the business, so only EUR drops out. `institution` isn't carried
  // into the result.
  expect(paymentBankSources(rows, 'USD', 'PKR')).toEqual([bank, { ...bank, id: 'usd', currency: 'USD' }]);
  const damaged = 'Bank source identity or currency is unavailable';
  // One bad row refuses the whole list, even beside a good one. The first row is bad only because
  // it repeats an id that is already there.
  for (const row of [
    bank,
    { ...bank, id: '' },
    { ...bank, id: 'new', name: ' ' },
    { ...bank, id: 'new', currency: 'pkr' },
    null,
  ]) {
    expect(() => paymentBankSources([bank, row], 'PKR', 'PKR')).toThrow(damaged);
  }
  expect(() => paymentBankSources({ rows: [] }, 'PKR', 'PKR')).toThrow('Bank sources are unavailable');
});

describe('a reviewed payment', () => {
  const cash = (amount: string): PaymentSplit => ({ amount, payment_method: 'cash', bank_account_id: null });
  const review = { id: 'payment', sale, date: '2026-03-02', splits: [cash('10.00')], banks: [bank] };

  test('holds what was entered and never changes', () => {
    const transfer: PaymentSplit = { amount: '59.5', payment_method: 'bank', bank_account_id: 'hbl' };
    // The zero line is left out, and 10.00 + 59.5 gives 69.50, just within the 70.00 due.
    const payment = reviewedSalePayment({ ...review, splits: [cash('0'), cash('10.00'), transfer] });
    expect(payment).toEqual({
      id: 'payment',
      amount: '69.50',
      currency: 'PKR',
      payment_date: '2026-03-02',
      splits: [cash('10.00'), transfer],
    });
    // Freezing an object doesn't freeze what it holds, so the payment, its list and each split are
    // checked separately.
    expect([payment, payment.splits, ...payment.splits].every(Object.isFrozen)).toBe(true);
  });

  const source = 'Choose cash or bank and enter a positive exact amount';
  const account = 'Choose an available bank account';
  const offline = 'Bank sources are unavailable; reconnect before choosing this source';
  // Each row overrides part of the valid review. 21 sources of 1 stay below 70.00, so it's their
  // number that is refused, while 70 + 0.01 exceeds the balance by the smallest unit. A lone zero
  // leaves no source at all.
  test.each<[string, Partial<PaymentReview>]>([
    ['Select a posted sale with a balance due', { sale: { ...sale, status: 'draft' } }],
    ['Select a posted sale with a balance due', { id: '' }],
    ['Choose a valid payment date', { date: '2026-02-30' }],
    [
      'Dated payment currency needs a confirmed backend contract',
      { sale: { ...sale, currency: 'ISK', sale_date: '2003-09-30' } },
    ],
    [source, { splits: [cash('-1')] }],
    [source, { splits: [{ amount: '1', payment_method: 'card' as 'cash' }] }],
    [account, { splits: [{ ...cash('1'), bank_account_id: 'hbl' }] }],
    [account, { splits: [{ amount: '1', payment_method: 'bank', bank_account_id: 'gone' }] }],
    [offline, { splits: [{ amount: '1', payment_method: 'bank' }], bankProblem: 'No connection' }],
    ['Choose between one and twenty payment sources', { splits: [cash('0')] }],
    ['Choose between one and twenty payment sources', { splits: Array(21).fill(cash('1')) }],
    [
      'This payment exceeds the invoice balance. Record an advance from the customer payment screen.',
      { splits: [cash('70'), cash('0.01')] },
    ],
  ])('%s', (message, change) => {
    expect(() => reviewedSalePayment({ ...review, ...change })).toThrow(message);
  });

  test('is confirmed by the answer to this very payment alone', () => {
    const answer = { id: 'payment', payment_no: 'RCP-1', currency: 'PKR', amount: '10' };
    // Returns a function, because `expect` must make the call itself to catch what it throws. The
    // saved 10 equals the expected 10.00, as amounts are compared by value.
    const check = (saved: unknown) => () => paymentConfirmation(saved, 'payment', '10.00', 'PKR', '2026-03-02');
    expect(check(answer)).not.toThrow();
    for (const wrong of [{ id: 'sale' }, { payment_no: '' }, { currency: 'USD' }, { amount: '10.01' }]) {
      expect(check({ ...answer, ...wrong })).toThrow('Payment confirmation is incomplete; keep this payment and retry');
    }
    expect(check(null)).toThrow('Payment confirmation is unavailable; keep this payment and retry');
  });
});
