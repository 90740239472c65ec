/*
 * Checks the totals that the page shows for a sale before it is posted. Without reviewed tax rules
 * the typed percentage is applied; with them the rule for the line's code and the sale's day must
 * exist, be unique and agree with that percentage. The final test sends random carts both through
 * this preview and through the accounting calculator and demands equal totals. The offline engine
 * and the page's money have to be installed before any total is asked for.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { calculateSale } from '../../packages/accounting-core/calculators/sale.ts';
import type { TaxRateRow } from '../../packages/accounting-core/tax-review.ts';
import { installOfflineEngine } from '../../public/local/offline-engine.ts';
import {
  exactSaleBreakdown,
  exactSaleTotal,
  type SaleLine,
  type SaleTerms,
  type TaxContext,
} from '../../public/services/exact-sale-total.ts';
import { fakePlatform } from '../fakes/platform.ts';
import { installPageMoney, moneyIn } from '../shared/money/fixture.ts';

beforeAll(() => {
  installOfflineEngine();
  installPageMoney('PKR');
});

const DAY = '2026-03-02';
const line = { unit_price: '100.00', qty: '3' };
/**
 * Rates are in parts per million, so 170000 is 17 percent. By default a rule counts from the start
 * of 2026 and its tax comes on top of the price.
 */
const rule = (tax_code: string, rate_ppm: string, more: Partial<TaxRateRow> = {}): TaxRateRow => ({
  tax_code,
  rate_ppm,
  mode: 'exclusive',
  valid_from: '2026-01-01',
  review_state: 'recorded',
  ...more,
});
const reviewed = (...rates: TaxRateRow[]): TaxContext => ({
  rates,
  locations: [{ effective_from: '2026-01-01', registration_status: 'registered' }],
});

describe('without reviewed rules', () => {
  test('a sale is taxed on its net amount, and an overpayment leaves nothing due', () => {
    // Three at 100.00 make 300.00, and 17 percent of that is 51.00. The 400 received exceed the
    // 351.00, yet the amount due stops at zero instead of turning negative.
    const figures = { subtotal: '300.00', discount: '0.00', tax: '51.00', total: '351.00', currency: 'PKR' };
    expect(exactSaleBreakdown([line], { taxPercent: '17' })).toEqual({ ...figures, due: '351.00' });
    expect(exactSaleBreakdown([line], { taxPercent: '17', received: ' 400. ' })).toEqual({ ...figures, due: '0.00' });
    expect(exactSaleTotal([])).toBe('0.00');
  });

  test('a sale is counted in the decimals that its currency had on the day', () => {
    const sold = { unit_price: '1.50', qty: '1' };
    // The Icelandic króna has two decimals up to the last day of September 2003 and none from the
    // next day, so the same price is valid on one day and refused on the other.
    expect(exactSaleBreakdown([sold], { currency: 'ISK', asOf: '2003-09-30' }).total).toBe('1.50');
    expect(exactSaleTotal([sold], '0', '0', 'ISK', '2003-09-30')).toBe('1.50');
    expect(() => exactSaleBreakdown([sold], { currency: 'ISK', asOf: '2003-10-01' })).toThrow('no decimal places');
  });

  test('a zero-rated line lets the others be rounded one by one', () => {
    const small = { unit_price: '0.10', qty: 1 };
    const taxOf = (...lines: SaleLine[]) => exactSaleBreakdown(lines, { taxPercent: '5' }).tax;
    // Five percent of 0.10 is 0.005. Two such lines taxed together give 0.01, but rounded one by
    // one they give 0.01 each, hence 0.02.
    expect([taxOf(small, small), taxOf(small, small, { ...small, zero_rated: true })]).toEqual(['0.01', '0.02']);
  });

  // The first fault met gives the message: in JPY the price 100.00 is refused before the received
  // 1.5 is looked at. To reach the received amount, the MGA case therefore needs a price without
  // decimals.
  test.each<[SaleLine, SaleTerms, string]>([
    [line, { discount: '300.01' }, 'Discount exceeds the sale subtotal'],
    [{ ...line, unit_price: '12.345' }, {}, 'Rate: PKR has 2 decimal places'],
    [{ ...line, unit_price: '-5' }, {}, 'Rate must be a number such as 1250.00'],
    [line, { received: '1.5', currency: 'JPY' }, 'Rate: JPY has no decimal places'],
    [{ ...line, unit_price: '9' }, { received: '1.55', currency: 'MGA' }, 'Amount received: MGA has 1 decimal place'],
    [line, { taxPercent: '17,5' }, 'Invalid tax percentage'],
    [line, { taxPercent: '-5' }, 'Invalid tax percentage'],
    [{ ...line, zero_rated: true }, { discount: '1' }, 'A discount cannot be split between zero-rated and standard'],
  ])('%j with %j: %s', (bad, terms, message) => {
    expect(() => exactSaleBreakdown([bad], terms)).toThrow(message);
  });
});

describe('with reviewed rules', () => {
  const terms = (taxContext: TaxContext, more: SaleTerms = {}) => ({
    taxPercent: '17',
    asOf: DAY,
    taxContext,
    ...more,
  });
  const standard = rule('STD', '170000');

  test('prices may have their tax in them', () => {
    // After the discount 234.00 remain, with the tax inside: 200.00 net and 34.00 tax. The
    // subtotal is shown as 266.00, so that subtotal less discount plus tax still gives the total.
    // The 16 percent rule has ended before the day of the sale and may not make the choice
    // ambiguous.
    const context = reviewed({ ...standard, mode: 'inclusive' }, rule('STD', '160000', { valid_to: '2025-12-31' }));
    expect(exactSaleBreakdown([line], terms(context, { discount: '66' }))).toMatchObject({
      subtotal: '266.00',
      discount: '66.00',
      tax: '34.00',
      total: '234.00',
    });
    expect(exactSaleTotal([line], '66', '17', 'PKR', DAY, context)).toBe('234.00');
    expect(exactSaleTotal([], '', '17', 'PKR', DAY, context)).toBe('0.00');
  });

  test('each line is taxed under its own code', () => {
    // The discount of 90 falls on three equal lines, 30 on each, which leaves 270 apiece. At 17
    // percent that is 45.90, at zero nothing and at 5 percent 13.50, together 59.40 on 810.
    const lines = [line, { ...line, zero_rated: true }, { ...line, tax_code: 'SVC' }];
    const context = reviewed(standard, rule('ZERO', '0'), rule('SVC', '50000'));
    expect(exactSaleBreakdown(lines, terms(context, { discount: '90' }))).toMatchObject({
      tax: '59.40',
      total: '869.40',
    });
  });

  // In turn: two rules for one code, a day before the rule begins, a typed percentage that
  // disagrees, a review that is outdated and a code without a rule. In these cases a refusal is
  // better than a guessed tax. The last one shows that a discount above the subtotal is refused
  // here too.
  test.each<[string, TaxContext, SaleLine, SaleTerms]>([
    ['Synchronize the unique reviewed STD tax rule for this date.', reviewed(standard, standard), line, {}],
    ['Synchronize the unique reviewed STD tax rule for this date.', reviewed(standard), line, { asOf: '2025-12-31' }],
    [
      'The reviewed tax rate differs from this invoice. Refresh or correct the tax percentage.',
      reviewed(standard),
      line,
      { taxPercent: '18' },
    ],
    [
      'Record the STD tax rule review for 2026-03-02 and this tax location in Settings → Accounting & Taxes. Your draft is kept.',
      reviewed({ ...standard, review_state: 'outdated' }),
      line,
      {},
    ],
    ['Record the ZERO tax rule review for 2026-03-02', reviewed(standard), { ...line, zero_rated: true }, {}],
    ['Discount exceeds the sale subtotal', reviewed(standard), line, { discount: '301' }],
  ])('%s', (message, context, sold, more) => {
    expect(() => exactSaleBreakdown([sold], terms(context, more))).toThrow(message);
  });
});

test('the preview is what will be posted, in any currency', () => {
  const { random } = fakePlatform();
  // Gives a whole number from 0 up to, but not including, the limit.
  const below = (limit: number) => Math.floor(random.fraction() * limit);
  const oneOf = <Value>(...values: Value[]) => values[below(values.length)] as Value;
  const money = moneyIn('PKR');

  for (let run = 0; run < 300; run += 1) {
    const currency = oneOf('PKR', 'JPY', 'KWD', 'MGA');
    const text = (minor: number) => money.format(minor, currency);
    const minor = (amount: string) => money.toMinorExact(amount, currency);
    const ppm = oneOf(0, 50_000, 170_000, 175_000);
    const cart = Array.from({ length: 1 + below(5) }, () => {
      // Prices are in the smallest unit of the currency, and half of the draws stay below 10,
      // where rounding shows most. The quantity has up to four decimals and is never zero, because
      // its fraction starts at 1.
      const [price, quantity] = [below(oneOf(10, 100_000)), `${below(20)}.${1 + below(9999)}`];
      return { price, quantity, line: { unit_price: text(price), qty: quantity } };
    });
    const sold = cart.map(({ price, quantity }) => ({ quantity, unitPriceMinor: price }));
    // Adding one lets the discount reach the whole subtotal, the largest that is allowed.
    const discount = below(Number(calculateSale({ lines: sold }).subtotalMinor) + 1);
    const posted = calculateSale({ lines: sold, discountMinor: discount, taxRatePpm: ppm });

    // The calculator takes parts per million and the preview a percentage as text: 175000 becomes
    // 17.5.
    const terms = { discount: text(discount), taxPercent: String(ppm / 10_000), currency, asOf: DAY };
    const lines = cart.map((each) => each.line);
    const mode = oneOf('exclusive', 'inclusive');
    const shown = exactSaleBreakdown(lines, terms);
    const quoted = exactSaleBreakdown(lines, { ...terms, taxContext: reviewed(rule('STD', String(ppm), { mode })) });

    expect(shown.total).toBe(money.format(posted.totalMinor, currency));
    // With inclusive prices the tax is already in them, so the customer pays just the amount after
    // discount, which the calculator calls taxable.
    expect(quoted.total).toBe(mode === 'exclusive' ? shown.total : money.format(posted.taxableMinor, currency));
    for (const { subtotal, tax, total } of [shown, quoted]) {
      // Rounding must never open a gap between the printed figures, so the sum is checked exactly
      // in the smallest units.
      expect(minor(subtotal) - BigInt(discount) + minor(tax)).toBe(minor(total));
    }
  }
});
