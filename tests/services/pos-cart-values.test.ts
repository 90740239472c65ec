/*
 * Checks the arithmetic and the rules of the till: exact quantities, line totals, what a tender
 * covers, the server's confirmation of a sale, and the tax rate of a day. Amounts and quantities
 * travel as decimal text, so that no binary fraction can creep in. Bad input throws a message
 * meant for the cashier, except in cartTenderProblem, which returns it, with empty text for no
 * problem.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import type { TenderMethod } from '../../packages/accounting-core/ways-to-pay.ts';
import {
  cartChange,
  cartPaymentAmount,
  cartQuantity,
  cartTenderProblem,
  compareQuantities,
  fulfilmentQuantity,
  quantityProgress,
  quantityRemaining,
  quantityTotal,
  saleLineTotal,
  saleQuantity,
  saleTaxPercent,
  stepCartQuantity,
  stepSaleQuantity,
  validateCartReceipt,
} from '../../public/services/pos-cart-values.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

describe('quantities', () => {
  test('are exact and written without needless zeros', () => {
    // A whole number such as 3 is accepted, while 1.5 as a number is refused below, since
    // fractions must come as text.
    expect(['2.50', ' 007 ', '0.0001', 3].map(saleQuantity)).toEqual(['2.5', '7', '0.0001', '3']);
    expect([quantityTotal([]), quantityTotal(['0.5', '0.25', 1])]).toEqual(['0', '1.75']);
    // Comparison is by value, so 0.30 equals 0.3.
    expect([quantityRemaining('10', '10.0'), compareQuantities('0.30', '0.3')]).toEqual(['0', 0]);
    // Zero means that nothing of this line is delivered, and gives undefined in place of an error.
    expect([fulfilmentQuantity('0', '5'), fulfilmentQuantity('2.0', '5')]).toEqual([undefined, '2']);
    // One of eight is 12.5 percent, rounded up to 13.
    expect([quantityProgress('3', '1'), quantityProgress('8', '1')]).toEqual([33, 13]);
  });

  // Signs and a fifth decimal place are faults of form, told apart from a well-formed zero.
  test.each([
    ['0.0000', 'Enter a quantity above zero'],
    ['1.23456', 'Use an exact quantity with at most four decimal places'],
    ['-1', 'Use an exact quantity with at most four decimal places'],
    ['', 'Use an exact quantity with at most four decimal places'],
    [1.5, 'Stock quantity is unavailable or inexact'],
    [null, 'Stock quantity is unavailable or inexact'],
  ])('%j: %s', (value, message) => {
    expect(() => saleQuantity(value)).toThrow(message);
  });

  test('stay within what there is', () => {
    expect(() => cartQuantity('5.0001', '5')).toThrow('Quantity exceeds available stock');
    expect(() => fulfilmentQuantity('6', '5')).toThrow('That is more than is still to deliver');
    expect(() => quantityRemaining('5', '6')).toThrow('Received quantity exceeds the ordered quantity');
    // An order of zero has no meaningful share, so it is refused before a division by zero.
    expect(() => quantityProgress('0', '0')).toThrow('Order fulfilment evidence is unavailable');
  });

  test('are stepped by whole units until none is left', () => {
    // 0.5 less one would fall below zero, and 1 less one is zero; both mean that the line goes
    // away.
    expect([stepSaleQuantity('0.5', 1), stepSaleQuantity('0.5', -1), stepSaleQuantity('1', -1)]).toEqual([
      '1.5',
      undefined,
      undefined,
    ]);
    // Stepping down works even when the stock is 0, so a line can still be removed after the goods
    // ran out.
    expect(stepCartQuantity('1', -1, '0')).toBeUndefined();
    expect(() => stepCartQuantity('5', 1, '5')).toThrow('Quantity exceeds available stock');
  });
});

test('a line total is rounded once, half away from zero', () => {
  // 10.00 × 0.3333 is 3.333, which gives 3.33. 0.05 × 0.5 is 0.025, exactly half, and goes up to
  // 0.03.
  expect([saleLineTotal('10.00', '0.3333', 'PKR'), saleLineTotal('0.05', '0.5', 'PKR')]).toEqual(['3.33', '0.03']);
  expect(() => saleLineTotal('-1', '1', 'PKR')).toThrow('A sale price cannot be negative');
});

describe('the tender', () => {
  const unpaid = 'Enter the amount received, or choose On A/c and select the customer. The sale is not posted.';
  const partial = 'Enter full payment, or select the customer for the unpaid balance. The sale is not posted.';

  // The last two columns are the problem told to the cashier and the payment recorded. Credit
  // records 0 even when 50 was typed. Cash of 500 on 100.00 records 100.00, as the rest is change.
  // A payment of 99.99 passes only with a customer who can owe the missing 0.01.
  test.each<[TenderMethod, string, string | undefined, string, string]>([
    ['Credit', '0', undefined, 'Select a customer for this credit sale.', '0'],
    ['Credit', '50', 'ali', '', '0'],
    ['Cash', '0', 'ali', unpaid, '0'],
    ['Cash', '99.99', undefined, partial, '99.99'],
    ['Cash', '99.99', 'ali', '', '99.99'],
    ['Bank', '100.0', undefined, '', '100.0'],
    ['Cash', '500', undefined, '', '100.00'],
  ])('%s of %s on 100.00 for %s', (method, tender, customerId, problem, recorded) => {
    expect(cartTenderProblem({ total: '100.00', tender, method, customerId, currency: 'PKR' })).toBe(problem);
    expect(cartPaymentAmount('100.00', tender, method, 'PKR')).toBe(recorded);
  });

  test('by bank never exceeds the sale', () => {
    // Cash above the total is change, but a bank payment has none to give back, so a single paisa
    // too much is refused.
    expect(() => cartPaymentAmount('100.00', '100.01', 'Bank', 'PKR')).toThrow('Payment exceeds this sale.');
  });

  test('in cash gives change only when it covers the sale', () => {
    expect(cartChange('100.00', '150.00', 'PKR')).toEqual({ covered: true, hasTender: true, amount: '50.00' });
    // A tender that falls short gives 0.00 and covered false, not a negative change of 20.00.
    expect(cartChange('100.00', '80.00', 'PKR')).toEqual({ covered: false, hasTender: true, amount: '0.00' });
    expect(() => cartChange('100.00', '-1', 'PKR')).toThrow('cannot be negative');
  });
});

describe('the confirmation of a sale', () => {
  const saved = { id: 'sale', invoice_no: 'INV-1', currency: 'PKR', total: '100' };
  // Returns a function, because expect needs something to call in order to see whether it throws.
  const check = (answer: unknown, expected?: string) => () =>
    validateCartReceipt(answer, 'sale', 'PKR', undefined, expected);

  test('proves this very sale, a free one too when it was reviewed as free', () => {
    expect(check(saved)).not.toThrow();
    expect(check(saved, '100.00')).not.toThrow();
    // A total of zero is believed only when zero was expected. Without an expectation the same
    // answer is refused as incomplete, as the cases below show.
    expect(check({ ...saved, total: '0.00' }, '0')).not.toThrow();
  });

  test.each([
    [null, undefined, 'unavailable'],
    [[saved], undefined, 'unavailable'],
    [{ ...saved, id: 'other' }, undefined, 'incomplete'],
    [{ ...saved, invoice_no: ' ' }, undefined, 'incomplete'],
    [{ ...saved, currency: 'USD' }, undefined, 'incomplete'],
    [{ ...saved, total: '0.00' }, undefined, 'incomplete'],
    [{ ...saved, total: '0.00' }, '100.00', 'incomplete'],
    [saved, '100.01', 'differs'],
  ])('%j, expecting %s, is %s', (answer, expected, reason) => {
    // Whatever the reason, the message must tell the cashier to keep the ticket, since the sale
    // may or may not have been saved.
    expect(check(answer, expected)).toThrow(
      new RegExp(`^Sale confirmation .*${reason}.*; keep this ticket and retry$`),
    );
  });
});

describe('the standard tax rate', () => {
  // Rates are in parts per million, as text or as a whole number: 170000 is 17 percent and 175,000
  // is 17.5.
  const old = { tax_code: 'STD', valid_from: '2020-01-01', valid_to: '2024-06-30', rate_ppm: '170000' };
  // No end date means that the rate is still in force. It starts the day after the old one ends,
  // so exactly one fits each day.
  const current = { tax_code: 'STD', valid_from: '2024-07-01', valid_to: null, rate_ppm: 175_000 };
  const zero = { tax_code: 'ZERO', rate_ppm: 0 };

  test('is the one in force on the day, first and last day included', () => {
    const percent = (day: string) => saleTaxPercent([zero, old, current], day);
    // A time after the date is ignored: nine in the morning on the first day already has the new
    // rate.
    expect(['2024-06-30', '2024-07-01T09:00:00Z'].map(percent)).toEqual(['17', '17.5']);
    expect(saleTaxPercent([{ ...current, rate_ppm: 1_000_000 }], '2025-01-01')).toBe('100');
    expect(saleTaxPercent([{ ...current, rate_ppm: 0 }], '2025-01-01')).toBe('0');
  });

  // Two rates on the same day are as bad as none, and a zero rate under another code doesn't count
  // as the standard one. 1000001 is just one millionth above 100 percent.
  test.each([
    [[old, old], 'The invoice date requires one applicable standard tax rate'],
    [[zero], 'The invoice date requires one applicable standard tax rate'],
    [[{ ...old, valid_from: null }], 'Tax effective date is unavailable'],
    [[{ ...old, rate_ppm: 17.5 }], 'Exact tax rate is unavailable'],
    [[{ ...old, rate_ppm: '1000001' }], 'Tax rate exceeds 100 percent'],
    [undefined, 'Dated tax rates are unavailable'],
  ])('is refused: %j', (rates, message) => {
    expect(() => saleTaxPercent(rates, '2024-01-01')).toThrow(message);
  });
});
