/*
 * Checks the arithmetic of the accounting core: rounding, quantities, splits, sales in two
 * versions, purchase and order lines, and the sides of a balance sheet. Worked examples pin exact
 * results, and random carts check that the parts of the lines add up to the totals. Amounts are
 * whole minor units, and quantities are scaled by 10,000. Rates come in millionths (ppm) or in
 * hundredths of a percent (bps), depending on the calculator. One random source serves all the
 * tests here, so what a test draws depends on what was drawn before it.
 */
import { describe, expect, test } from 'vitest';
import { allocateProportionalMinor } from '../../packages/accounting-core/calculators/allocation.ts';
import { divRoundHalfAwayFromZero, toQtyScaled } from '../../packages/accounting-core/calculators/exact-units.ts';
import { orderCommitmentLine, orderLineHoldingTax } from '../../packages/accounting-core/calculators/order-line.ts';
import { calculatePurchaseLine } from '../../packages/accounting-core/calculators/purchase-line.ts';
import { calculateSale, type Sale } from '../../packages/accounting-core/calculators/sale.ts';
import { calculateSaleDocument, type SaleDocument } from '../../packages/accounting-core/calculators/sale-document.ts';
import {
  type BalanceSheetLine,
  reclassifyTradeCredits,
} from '../../packages/accounting-core/calculators/trade-credits.ts';
import { sum } from '../../packages/shared/decimal.ts';
import { fakePlatform } from '../fakes/platform.ts';

const { random } = fakePlatform();
/**
 * Gives 0 up to limit - 1, so callers write `limit + 1` where the limit itself has to be possible,
 * and `1 + below(n)` where zero must not be.
 */
const below = (limit: number) => Math.floor(random.fraction() * limit);
/**
 * The const parameter keeps literals such as 'inclusive' as their own types, which lets a drawn
 * value stand as a price mode. It needs at least one value, or the cast would hide an undefined.
 */
const oneOf = <const Value>(...values: Value[]) => values[below(values.length)] as Value;
/**
 * A rate in ppm from 0 to 1,000,000, both ends included. The listed values make the ends and
 * awkward fractions turn up often, where an even draw would rarely hit them.
 */
const rate = () => BigInt(oneOf(0, 1, 50_000, 170_000, 175_000, 333_333, 1_000_000, below(1_000_001)));
/**
 * Compares the whole message, whereas a plain string given to toThrow need only be a part of it.
 */
const refusal = (code: string, message: string) => expect.objectContaining({ code, message });

test('quotients are rounded half away from zero', () => {
  const quotients = (
    [
      [7n, 2n],
      [-7n, 2n],
      [5n, 3n],
      [4n, 3n],
    ] as const
  ).map(([one, other]) => divRoundHalfAwayFromZero(one, other));
  // The exact values are 3.5, -3.5, 1.67 and 1.33. The second one tells this rule from rounding
  // half up, which would give -3.
  expect(quotients).toEqual([4n, -4n, 2n, 1n]);
  expect(() => divRoundHalfAwayFromZero(1n, 0n)).toThrow(
    refusal('BAD_DIVISOR', 'Rounding divisor must be positive, got 0'),
  );
});

describe('a quantity', () => {
  test('is counted in ten-thousandths', () => {
    // Spaces around the number are dropped. '-0.00010' has five decimals, but the last is a zero,
    // so it still fits as -1. A bigint is taken as already scaled: 12n stays 12n and doesn't
    // become 120,000.
    expect([' 2.5 ', '-0.00010', '007', 0.3, 12n].map(toQtyScaled)).toEqual([25_000n, -1n, 70_000n, 3000n, 12n]);
  });

  // The fifth decimal of 1.00001 isn't zero, so it can't be kept in ten-thousandths. 1e12 would
  // scale to 1e16, beyond the 2^53 up to which a number holds each integer exactly.
  test.each([
    ['5.', 'BAD_QTY', 'Quantity is not a decimal number: 5.'],
    ['.5', 'BAD_QTY', 'Quantity is not a decimal number: .5'],
    ['1.00001', 'QTY_PRECISION', /^Quantity 1.00001 has more than 4 decimal places, which the stock ledger cannot/],
    [Number.NaN, 'BAD_QTY', 'Quantity is not a finite number: NaN'],
    [1e12, 'QTY_RANGE', 'Quantity 1000000000000 is too large to scale exactly'],
  ])('%s is refused', (quantity, code, message) => {
    // The message may be a pattern, which toThrow understands but objectContaining would compare
    // as a value. So the name and the code are checked by a second call.
    expect(() => toQtyScaled(quantity)).toThrow(message);
    expect(() => toQtyScaled(quantity)).toThrow(expect.objectContaining({ name: 'CostingError', code }));
  });
});

describe('a proportional split', () => {
  // Parts are rounded down, and the units left over go to the largest remainders. 100 by 3, 3 and
  // 1 is 42.86, 42.86 and 14.29, so 42, 42 and 14 leave two units for the first two. With equal
  // remainders the earlier weights win, as the split of 2 by three ones shows.
  test.each([
    [10n, [1n, 2n], [3n, 7n]],
    [100n, [3n, 3n, 1n], [43n, 43n, 14n]],
    [2n, [1n, 1n, 1n], [1n, 1n, 0n]],
    [0n, [0n, 0n], [0n, 0n]],
  ])('of %s by %s', (amount, weights, parts) => {
    expect(allocateProportionalMinor(amount, weights)).toEqual(parts);
  });

  // Weights that come to nothing are refused here because there is something to split. An amount
  // of zero is accepted with the same weights, as the last row above shows.
  test.each([
    [5n, [], 'A non-zero amount needs positive weights'],
    [5n, [0n], 'A non-zero amount needs positive weights'],
    [-5n, [1n], 'Allocation requires non-negative exact minor units'],
    [5n, [2n, -1n], 'Allocation requires non-negative exact minor units'],
  ])('of %s by %s is refused', (amount, weights, message) => {
    expect(() => allocateProportionalMinor(amount, weights)).toThrow(new RangeError(message));
  });
});

describe('a sale of version 1', () => {
  // The lines come to 2 * 250 = 500 and 0.5 * 333 = 166.5, which is rounded to 167. The tests
  // below build on these two and on their sum of 667.
  const lines = [
    { quantity: '2', unitPriceMinor: 250 },
    { quantity: '0.5', unitPriceMinor: '333' },
  ];

  test('spreads discount and tax over its lines', () => {
    const sale = calculateSale({ lines, discountMinor: 50, taxRatePpm: 100_000 });
    // The tax is worked out on the whole document: 10 percent of 617 is 61.7, so 62.
    expect(sale).toMatchObject({ subtotalMinor: 667n, discountMinor: 50n, taxableMinor: 617n, taxMinor: 62n });
    expect(sale.totalMinor).toBe(679n);
    // The discount of 50 is split by subtotals, 37.48 to 12.52, which gives 37 and 13. The tax of
    // 62 is split by what is left, 46.52 to 15.48, which gives 47 and 15. Taxing each line alone
    // would give 46 and 15, one short of the document's tax.
    expect(sale.lines).toEqual([
      {
        quantityScaled: 20_000n,
        subtotalMinor: 500n,
        discountMinor: 37n,
        taxableMinor: 463n,
        taxMinor: 47n,
        totalMinor: 510n,
      },
      {
        quantityScaled: 5000n,
        subtotalMinor: 167n,
        discountMinor: 13n,
        taxableMinor: 154n,
        taxMinor: 15n,
        totalMinor: 169n,
      },
    ]);
  });

  test('taxes each line by its own rate', () => {
    const rated = lines.map((line, at) => ({ ...line, taxRatePpm: at === 0 ? 100_000n : 0 }));
    const sale = calculateSale({ lines: rated, discountMinor: 50n });
    // Here the first line's tax is 10 percent of its own 463, rounded to 46, not a share of a
    // document tax, which made it 47 above. The total is 617 + 46.
    expect([sale.lines.map((line) => line.taxMinor), sale.totalMinor]).toEqual([[46n, 0n], 663n]);
  });

  test('can be free', () => {
    // The discount may take the whole subtotal of 667, and then nothing is left to tax.
    expect(calculateSale({ lines, discountMinor: 667 })).toMatchObject({ taxableMinor: 0n, taxMinor: 0n });
    expect(calculateSale({ lines: [{ quantity: 1, unitPriceMinor: '' }], taxRatePpm: 170_000 }).totalMinor).toBe(0n);
  });

  const line = { quantity: '1', unitPriceMinor: 100 };
  // Several rows lie one step past a limit: a discount of 101 on 100, and a rate of 1,000,001 ppm.
  // Lines are counted from 1 in the messages. A tax rate of 0 still counts as given, so a zero on
  // both the document and a line is ambiguous, and a zero on one line obliges the others to have a
  // rate.
  test.each<[Sale, string, string]>([
    [{ lines: [] }, 'NO_ITEMS', 'A sale requires at least one line'],
    [{ lines: [line, { ...line, quantity: '0' }] }, 'BAD_QTY', 'Line 2: quantity must be positive'],
    [{ lines: [{ ...line, unitPriceMinor: -1 }] }, 'BAD_AMOUNT', 'Line 1: price cannot be negative'],
    [{ lines: [{ ...line, unitPriceMinor: 1.5 }] }, 'BAD_AMOUNT', 'BAD_AMOUNT must be a safe whole integer'],
    [{ lines: [line], discountMinor: '1.5' }, 'BAD_DISCOUNT', 'BAD_DISCOUNT must be a whole integer'],
    [{ lines: [line], discountMinor: 101 }, 'BAD_DISCOUNT', 'Discount must be between zero and subtotal'],
    [{ lines: [line], taxRatePpm: 1_000_001 }, 'BAD_TAX_RATE', 'Tax rate must be between 0 and 1000000 ppm'],
    [{ lines: [{ ...line, taxRatePpm: 0 }], taxRatePpm: 0 }, 'AMBIGUOUS_TAX', 'Use document tax or line tax, not both'],
    [
      { lines: [{ ...line, taxRatePpm: 0 }, line] },
      'MISSING_TAX_RATE',
      'Every line must carry a tax rate when line tax is used',
    ],
  ])('is refused: %j', (sale, code, message) => {
    expect(() => calculateSale(sale)).toThrow(refusal(code, message));
  });

  test('loses nothing to rounding, whatever is in the cart', () => {
    // Each run draws a new cart, since errors of one unit depend on how remainders happen to fall.
    for (let run = 0; run < 500; run += 1) {
      const isRated = oneOf(true, false);
      // A bigint quantity is already scaled, so these run from 0.0001 to 10. The small limits of 3
      // produce many lines worth nothing and many ties, which are the hard cases for a split.
      const cart = Array.from({ length: 1 + below(6) }, () => ({
        quantity: BigInt(1 + below(oneOf(3, 100_000))),
        unitPriceMinor: BigInt(below(oneOf(3, 1000, 10_000_000))),
        ...(isRated && { taxRatePpm: rate() }),
      }));
      // Pricing the cart without a discount first gives the highest discount allowed. The + 1
      // below makes a discount of the entire subtotal possible.
      const undiscounted = calculateSale({ lines: cart }).subtotalMinor;
      const discountMinor = BigInt(below(Number(undiscounted) + 1));
      // A rated cart must not get a document rate as well, or the sale would be refused as
      // AMBIGUOUS_TAX.
      const taxRatePpm = isRated ? undefined : oneOf(undefined, rate());
      const sale = calculateSale({ lines: cart, discountMinor, taxRatePpm });

      expect(sale.totalMinor).toBe(undiscounted - discountMinor + sale.taxMinor);
      // Two things have to hold for each part: the lines add up to the document to the last unit,
      // and no line is pushed below zero to make that so.
      for (const part of ['subtotalMinor', 'discountMinor', 'taxableMinor', 'taxMinor', 'totalMinor'] as const) {
        expect(sum(sale.lines.map((each) => each[part]))).toBe(sale[part]);
        expect(sale.lines.every((each) => each[part] >= 0n)).toBe(true);
      }
    }
  });
});

describe('a purchase line', () => {
  const line = { quantity: '3', unitPriceMinor: 199n, discountBps: 1000n, taxRatePpm: 100_000n };

  test('has its tax on top of the price or in it', () => {
    // 3 * 199 is 597. Ten percent off is 59.7, so 60, which leaves 537; the tax on that is 53.7,
    // so 54, and the total is 591.
    expect(calculatePurchaseLine(line)).toEqual({
      subtotalMinor: 597n,
      discountMinor: 60n,
      taxableMinor: 537n,
      taxMinor: 54n,
      totalMinor: 591n,
      quotedDiscountMinor: 60n,
      grossAfterDiscountMinor: undefined,
      priceMode: 'exclusive',
    });
    // The same 597 - 60 = 537 is now what is paid, tax included. Without tax it is 537 / 1.1, so
    // 488, and the tax is the remaining 49. Subtotal and discount are given without tax too, 543 -
    // 55 = 488, while the quoted discount stays at the 60 taken off the price.
    expect(calculatePurchaseLine({ ...line, priceMode: 'inclusive' })).toEqual({
      subtotalMinor: 543n,
      discountMinor: 55n,
      taxableMinor: 488n,
      taxMinor: 49n,
      totalMinor: 537n,
      quotedDiscountMinor: 60n,
      grossAfterDiscountMinor: 537n,
      priceMode: 'inclusive',
    });
  });

  // 'net' isn't a price mode, so the cast is needed to get it past the type check and reach the
  // check at run time.
  test.each([
    [{ discountBps: 10_001n }, 'BAD_DISCOUNT', 'Discount must be between zero and 100 percent'],
    [{ taxRatePpm: -1n }, 'BAD_TAX_RATE', 'Tax must be between zero and 100 percent'],
    [{ priceMode: 'net' as 'exclusive' }, 'BAD_PRICE_MODE', 'Choose inclusive or exclusive prices'],
    [{ quantity: '0' }, 'BAD_QTY', 'Line 1: quantity must be positive'],
  ])('is refused: %o', (change, code, message) => {
    expect(() => calculatePurchaseLine({ ...line, ...change })).toThrow(refusal(code, message));
  });
});

describe('a sale of version 2', () => {
  // This line's own discount leaves 480 of its 500. With the 167 of the second line, the document
  // discount of 50 is spread over 647.
  const first = { quantity: '2', unitPriceMinor: 250n, discountMinor: 20n };
  const second = { quantity: '0.5', unitPriceMinor: 333n };
  const sale = { lines: [first, second], discountMinor: 50n };
  const ratePpm = { taxRatePpm: 100_000n };

  // A row holds the name, the document, its expected totals, and then the net and the tax of each
  // line.
  test.each<[string, SaleDocument, object, bigint[], bigint[]]>([
    [
      'one rule, tax on top',
      { ...sale, ...ratePpm },
      { discountMinor: 70n, netMinor: 597n, taxMinor: 60n, subtotalMinor: 667n, totalMinor: 657n },
      [443n, 154n],
      [45n, 15n],
    ],
    [
      'one rule, tax in the prices',
      { ...sale, ...ratePpm, priceMode: 'inclusive' },
      { discountMinor: 70n, netMinor: 543n, taxMinor: 54n, subtotalMinor: 613n, totalMinor: 597n },
      [403n, 140n],
      [40n, 14n],
    ],
    [
      'a rule for each line',
      {
        ...sale,
        lines: [
          { ...first, ...ratePpm, priceMode: 'inclusive' },
          { ...second, taxRatePpm: 0n },
        ],
      },
      { discountMinor: 70n, netMinor: 557n, taxMinor: 40n, subtotalMinor: 627n, totalMinor: 597n },
      [403n, 154n],
      [40n, 0n],
    ],
  ])('%s', (_, document, totals, nets, taxes) => {
    const priced = calculateSaleDocument(document);
    // With tax on top, 667 - 70 gives a net of 597, and the tax of 59.7 becomes 60. With tax in
    // the prices, 597 is the total, and the net is 597 / 1.1, so 543. The subtotal is then 543 +
    // 70 = 613, so that subtotal less discount still gives the net.
    expect(priced).toMatchObject(totals);
    expect(priced.lines.map((line) => line.netMinor)).toEqual(nets);
    // With one rule the tax is split by the lines' amounts after discounts, 443 and 154: 60
    // becomes 45 and 15. With a rule for each line, the first has 443 / 1.1 = 403 net and 40 tax
    // by itself.
    expect(priced.lines.map((line) => line.taxMinor)).toEqual(taxes);
    // These hold in all three cases, because the discounts are dealt with before the tax. The 50
    // is split by 480 and 167, 37.09 to 12.91, which gives 37 and 13.
    expect(priced.lines).toMatchObject([
      { quantityScaled: 20_000n, subtotalMinor: 500n, discountMinor: 20n, headerDiscountMinor: 37n },
      { quantityScaled: 5000n, subtotalMinor: 167n, discountMinor: 0n, headerDiscountMinor: 13n },
    ]);
  });

  // The first row breaks two rules at once, a discount of 501 on 500 and a missing rate, and the
  // missing rate has to be the one reported. The document discount of 648 is one more than the 647
  // that the line discount leaves. Unlike version 1, a sale without a tax rule is refused.
  test.each<[SaleDocument, string, string]>([
    [
      { lines: [{ ...first, discountMinor: 501n, ...ratePpm }, second] },
      'MISSING_TAX_RATE',
      'Every line must carry a tax rate when line tax is used',
    ],
    [{ lines: [{ ...first, discountMinor: 501n }] }, 'BAD_DISCOUNT', 'Line discount exceeds its amount'],
    [{ ...sale, discountMinor: 648n }, 'BAD_DISCOUNT', 'Document discount exceeds its remaining amount'],
    [
      { lines: [{ ...first, ...ratePpm }], ...ratePpm },
      'AMBIGUOUS_TAX',
      'Use one document rule or a rule on every line',
    ],
    [sale, 'MISSING_TAX_RATE', 'A configured document tax rule is required'],
    [{ ...sale, taxRatePpm: 1_000_001n }, 'BAD_TAX_RATE', 'Tax must be between zero and 100 percent'],
  ])('is refused: %o', (document, code, message) => {
    expect(() => calculateSaleDocument(document)).toThrow(refusal(code, message));
  });

  test('loses nothing to rounding, whatever is in the cart', () => {
    for (let run = 0; run < 500; run += 1) {
      const isRated = oneOf(true, false);
      // A function, so that each line of a rated cart draws a rule of its own, and inclusive and
      // exclusive lines can meet in one document.
      const rule = () => ({ taxRatePpm: rate(), priceMode: oneOf('exclusive', 'inclusive', undefined) });
      const cart = Array.from({ length: 1 + below(6) }, () => {
        const line = {
          quantity: BigInt(1 + below(100_000)),
          unitPriceMinor: BigInt(below(oneOf(3, 1000, 10_000_000))),
        };
        // The calculator of version 1 prices the line by itself, which tells how large its
        // discount may be. The subtotal is kept on the line for the sum below.
        const { subtotalMinor } = calculateSale({ lines: [line] });
        const discountMinor = BigInt(below(Number(subtotalMinor) + 1));
        return { ...line, discountMinor, subtotalMinor, ...(isRated && rule()) };
      });
      const discounted = sum(cart.map((line) => line.subtotalMinor - line.discountMinor));
      const discountMinor = BigInt(below(Number(discounted) + 1));
      // The rule goes either here or on the lines, never on both.
      const document = { lines: cart, discountMinor, ...(!isRated && rule()) };
      const priced = calculateSaleDocument(document);

      // The mode stands on the line of the cart or on the document, depending on where the rule
      // went. A mode left undefined counts as tax on top.
      const taxOnTop = priced.lines.filter((_, at) => (isRated ? cart[at] : document)?.priceMode !== 'inclusive');
      // Tax inside the prices is already part of the discounted amount, so adding it would count
      // it twice. In the examples above, 597 stays 597 with tax inside and becomes 657 with 60 on
      // top.
      expect(priced.totalMinor).toBe(discounted - discountMinor + sum(taxOnTop.map((line) => line.taxMinor)));
      expect(priced.subtotalMinor - priced.discountMinor + priced.taxMinor).toBe(priced.totalMinor);
      // The shares of the document discount must use it up exactly; each line's own discount is
      // kept apart from them.
      expect(sum(priced.lines.map((line) => line.headerDiscountMinor))).toBe(discountMinor);
      for (const part of ['netMinor', 'taxMinor', 'totalMinor'] as const) {
        expect(sum(priced.lines.map((line) => line[part]))).toBe(priced[part]);
        expect(priced.lines.every((line) => line[part] >= 0n)).toBe(true);
      }
    }
  });
});

describe('an order line', () => {
  test('is what it commits to, in the decimals of its day', () => {
    const amounts = { gross: 625n, net: 600n, tax: 60n, total: 660n };
    // 250 * 2.5 is 625, less 25 is 600, and 1000 bps are 10 percent, so the tax is 60.
    expect(orderCommitmentLine(250n, '2.5', 25n, 1000n, 'PKR', '2026-03-02')).toEqual(amounts);
    // 5 bps of 1000 is 0.5, which is rounded up to 1. The day can be left out.
    expect(orderCommitmentLine(1000n, '1', 0n, 5n, 'KWD').tax).toBe(1n);
  });

  test.each([
    [10_000n, '1', 0n, 1800n, { price: 8475n, discount: 0n, net: 8475n, tax: 1525n, total: 10_000n }],
    [10_000n, '10', 0n, 1800n, { price: 8475n, discount: 4n, net: 84_746n, tax: 15_254n, total: 100_000n }],
    [10_000n, '2', 1000n, 1800n, { price: 8475n, discount: 848n, net: 16_102n, tax: 2898n, total: 19_000n }],
    [11_800n, '0.0333', 0n, 1800n, { price: 10_000n, discount: 0n, net: 333n, tax: 60n, total: 393n }],
    [9999n, '3', 0n, 0n, { price: 9999n, discount: 0n, net: 29_997n, tax: 0n, total: 29_997n }],
  ])('of %d for %s with its tax inside comes to just that', (price, quantity, discount, taxBps, kept) => {
    // The total is settled first and the rest fitted to it. Ten at 10,000 make 100,000, of which
    // 100,000 / 1.18 = 84,746 is net. The price without tax is rounded to 8475, which makes 84,750
    // for ten, so a discount of 4 takes up the difference. In the third row the discount of 848
    // holds both the quoted discount, without its tax, and such a difference.
    expect(orderLineHoldingTax(price, quantity, discount, taxBps, 'PKR')).toMatchObject(kept);
  });

  test('with its tax inside is kept as one that comes to the same without it', () => {
    for (let round = 0; round < 2000; round += 1) {
      const price = BigInt(1 + below(100_000));
      // From 0.0001 to 5 with at most four decimals, which is as fine as an order line accepts.
      const quantity = (1 + below(50_000)) / 10_000;
      const line = orderLineHoldingTax(price, String(quantity), 0n, BigInt(below(10_001)), 'PKR');
      // Puts the kept price and discount through the ordinary calculation with no tax, as a reader
      // of the stored line would, and the net has to come out the same.
      const kept = orderCommitmentLine(line.price, String(quantity), line.discount, 0n, 'PKR');
      // The discount can only lower an amount, so the price must never be rounded too low. At 8474
      // in the example above, ten would make 84,740, which is 6 less than the net, and no discount
      // could mend that.
      expect([kept.net + line.tax, line.discount >= 0n]).toEqual([line.total, true]);
    }
  });

  const form = 'Order quantity requires positive exact text with at most four decimal places';
  const range = 'Order price, discount and tax must be non-negative and tax cannot exceed 100 percent';
  // '0.0000' is well formed but not positive, and 65 digits are refused although they make a whole
  // number. The last row is one unit over the gross amount of 250.
  test.each([
    ['0.0000', 0n, 0n, form],
    ['1.00001', 0n, 0n, form],
    ['1'.repeat(65), 0n, 0n, form],
    ['1', -1n, 0n, range],
    ['1', 0n, 10_001n, range],
    ['1', 251n, 0n, 'Line discount exceeds its exact gross amount'],
  ])('%s less %s at %s is refused', (quantity, discount, taxBps, message) => {
    expect(() => orderCommitmentLine(250n, quantity, discount, taxBps, 'PKR')).toThrow(message);
  });
});

describe('trade credits on the balance sheet', () => {
  // The shops' account hangs below 1100, so it has to be recognised by its parent. The bank names
  // itself as its parent, and a walk up the parents that doesn't notice this would never end.
  const accounts = [
    { id: 'trade', code: '1100', type: 'Asset' },
    { id: 'shops', code: '1101', type: 'Asset', parentId: 'trade' },
    { id: 'suppliers', code: '2000', type: 'Liability' },
    { id: 'bank', code: '1010', type: 'Asset', parentId: 'bank' },
  ];
  const line = (accountId: string, code: string, amountMinor: bigint): BalanceSheetLine => ({
    accountId,
    code,
    name: accountId,
    amountMinor,
  });
  // Makes new arrays on each call, because reclassifyTradeCredits changes the ones it is given.
  // The last test also needs an untouched copy to compare with.
  const sheet = () => ({
    assets: [line('shops', '1101', 900n), line('bank', '1010', -50n)],
    liabilities: [line('suppliers', '2000', 500n)],
  });

  test('stand on their own side', () => {
    const { assets, liabilities } = sheet();
    // One amount for each party, with debits positive and credits negative. The shops' 1000 - 100
    // matches the 900 on the sheet, and the suppliers' -600 + 100 matches a liability of 500.
    const positions = new Map([
      ['shops', [1000n, -100n]],
      ['suppliers', [-600n, 100n]],
    ]);
    reclassifyTradeCredits(accounts, assets, liabilities, positions);
    // Both sides grow by 200: the assets from 850 to 1050, and the liabilities from 500 to 700. So
    // the sheet balances as before. The bank's -50 stays where it is, since it isn't a trade
    // account.
    expect(assets).toEqual([
      line('shops', '1101', 1000n),
      line('bank', '1010', -50n),
      { ...line('suppliers', '2000', 100n), name: 'Supplier prepayments / debit balances' },
    ]);
    expect(liabilities).toEqual([
      line('suppliers', '2000', 600n),
      { ...line('shops', '1101', 100n), name: 'Customer credits / advances' },
    ]);
  });

  test('are refused when the parties do not add up, with nothing changed', () => {
    const { assets, liabilities } = sheet();
    // The suppliers now come to -600 against a liability of 500. The shops do add up and stand
    // first, so a function that changed accounts one by one would already have altered them before
    // it refused.
    const positions = new Map([
      ['shops', [1000n, -100n]],
      ['suppliers', [-600n]],
    ]);
    expect(() => reclassifyTradeCredits(accounts, assets, liabilities, positions)).toThrow(
      refusal('PARTY_CONTROL_BALANCE_MISMATCH', 'Trade party balances do not reconcile with the control account'),
    );
    // The same arrays that were passed in are compared with a new sheet, so a change made before
    // the refusal would show.
    expect({ assets, liabilities }).toEqual(sheet());
  });
});
