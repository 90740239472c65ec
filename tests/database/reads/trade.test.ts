/*
 * Posts sales with `offlineSale` on a till made new for each case, then checks what the sales
 * reads tell from the same database, by item and by day. A case with tax calls `taxShop` before it
 * sells, and puts the rate it returns on the lines, so that the recorded settings and the bill
 * agree. Amounts are whole minor units, and each sale falls on `DAY`.
 */
import { expect, test } from 'vitest';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { type GoodsSold, goodsSold, salesByDay, salesOn } from '../../../packages/database/reads/trade.ts';
import { idOf, SHOP } from '../book.ts';
import { addProduct, DAY, openTill, remember } from '../posting/till.ts';

/** The shop is registered, and its tax is that high under each of these codes. */
function taxShop(till: ReturnType<typeof openTill>, percent: number, ...codes: (readonly [string, string])[]): number {
  // Parts per million: 5 percent becomes 50,000.
  const taxRatePpm = percent * 10_000;
  const rule = { rate_ppm: String(taxRatePpm), valid_from: '2026-01-01', review_state: 'recorded' };
  remember(till, offlineSalesKeys.context(SHOP), {
    version: 1,
    tenantId: SHOP,
    settings: { timezone: 'Asia/Karachi' },
    rates: codes.map(([tax_code, mode]) => ({ ...rule, tax_code, mode })),
    location: { history: [{ effective_from: '2026-01-01', registration_status: 'registered' }] },
  });
  return taxRatePpm;
}

// The second value stretches the prices to the currency's smallest unit. Rice at 10,500 is posted
// as 105,000 in KWD, and `brought` divides by 10 again, so the same expected numbers serve all
// three.
test.each([
  ['PKR', 1],
  ['KWD', 10],
  ['JPY', 1],
])(
  'on a bill in %s that mixes prices with and without tax, each item brings what was posted without tax',
  (currency, scale) => {
    const till = openTill(currency);
    till.db.run("UPDATE products SET negative_stock = 'allow'");
    const line =
      (tax_code: string, mode: 'inclusive' | 'exclusive') =>
      (item: string, price: number, discount = 0) => ({
        productId: idOf(item),
        qty: '1',
        unitPriceMinor: price * scale,
        discountMinor: discount * scale,
        taxCode: tax_code,
        priceMode: mode,
      });
    // `holding` makes lines whose price has the tax in it, `without` lines whose price has it
    // still to come.
    const [holding, without] = [line('SVC', 'inclusive'), line('STD', 'exclusive')];
    const sell = (percent: number, discountMinor: number, ...items: ReturnType<typeof holding>[]) => {
      // Each sale has its own percentage, so the rates are recorded anew before it is posted.
      const taxRatePpm = taxShop(till, percent, ['SVC', 'inclusive'], ['STD', 'exclusive']);
      const taxed = items.map((item) => ({ ...item, taxRatePpm }));
      offlineSale(till, { saleDate: DAY, calculationVersion: 2, discountMinor: discountMinor * scale, items: taxed });
    };
    // What rice, tea and salt have brought since the till was opened, not just in the last sale.
    // An item without a sale counts as 0. The sum over the items must also equal the day's sales.
    const brought = () => {
      const { items, revenue } = goodsSold(till.db, SHOP);
      expect(revenue).toBe(salesOn(till.db, DAY));
      const nets = new Map(items.map(({ id, revenue: net }) => [id, Number(net) / scale]));
      return ['rice', 'tea', 'salt'].map((name) => nets.get(idOf(name)) ?? 0);
    };

    // The same tax on both.
    sell(5, 0, holding('rice', 10_500), without('tea', 10_000));
    // Rice: 10,500 / 1.05 = 10,000. The price of tea has no tax in it and stands as it is.
    expect(brought()).toEqual([10_000, 10_000, 0]);
    sell(18, 0, holding('salt', 12_800, 1000), without('rice', 20_000), without('tea', 500));
    // Salt: 12,800 less its own discount of 1,000 is 11,800, and 11,800 / 1.18 = 10,000. Rice
    // grows by 20,000 and tea by 500.
    expect(brought()).toEqual([30_000, 10_500, 10_000]);
    // Half of it as a discount on the whole, which no item bears.
    sell(20, 11_000, holding('salt', 12_000), without('tea', 10_000));
    // Salt at half price is 6,000, with 1,000 of tax in it. It brings 12,000 less that 1,000, so
    // 11,000 on top of the earlier 10,000. Tea brings its full 10,000.
    expect(brought()).toEqual([30_000, 20_500, 21_000]);
  },
);

test.each([
  ['without tax', 'STD', 'exclusive', 0],
  ['with tax on top', 'STD', 'exclusive', 17],
  ['with tax in all prices', 'SVC', 'inclusive', 17],
] as const)(
  'what was sold of goods alone, %s, is the same item by item as when all of it is read at once',
  (_, taxCode, priceMode, percent) => {
    const till = openTill();
    till.db.run("UPDATE products SET negative_stock = 'allow'");
    const taxRatePpm = taxShop(till, percent, [taxCode, priceMode]);
    const sell = (item: string, unitPriceMinor: number, discountMinor: number) => {
      const line = { productId: idOf(item), qty: '2', unitPriceMinor, discountMinor, taxCode, priceMode, taxRatePpm };
      // The discount goes off twice, once from the line and once from the whole bill. For rice
      // that is 500 each time.
      offlineSale(till, { saleDate: DAY, calculationVersion: 2, discountMinor, items: [line] });
    };
    sell('tea', 10_000, 0);
    sell('rice', 30_000, 500);
    sell('salt', 700, 0);
    // Nobody knows what it cost.
    for (const cost of [9, 0]) {
      till.db.run('UPDATE products SET cost_price_minor = ? WHERE id = ?', [cost, idOf('salt')]);
      // Keeps the sums and five fields of each item, so that a difference in any other field
      // doesn't fail the comparison.
      const told = ({ items, ...sums }: GoodsSold) => ({
        ...sums,
        items: items.map(({ id, name, quantity, revenue, cost }) => ({ id, name, quantity, revenue, cost })),
      });
      const known = told(goodsSold(till.db, SHOP));
      // The item that brought most comes first: two of each were sold, at 30,000, 10,000 and 700.
      expect(known.items.map(({ name }) => name)).toEqual(['Rice 5 kg', 'tea', 'salt']);
      // All sales are on `DAY`, so this range leaves nothing out and both ways of asking must
      // agree.
      expect(known).toEqual(told(goodsSold(till.db, SHOP, { from: DAY, to: DAY })));
    }
  },
);

test('who looks through what was sold finds each item once, though others sell and take back meanwhile', () => {
  const till = openTill();
  const names = Array.from({ length: 70 }, (_, at) => `item ${at}`);
  for (const name of names) addProduct(till, name, { negative_stock: 'allow', cost_price_minor: 5 });
  const sell = (name: string, unitPriceMinor: number) => {
    const line = { productId: idOf(name), qty: '1', taxCode: 'ZERO', taxRatePpm: 0, priceMode: 'exclusive' } as const;
    offlineSale(till, { saleDate: DAY, calculationVersion: 2, items: [{ ...line, unitPriceMinor }] });
  };
  // Prices fall from 1,000 for item 0 to 931 for item 69, so the order by revenue is known.
  for (const [at, name] of names.entries()) sell(name, 1000 - at);
  // Two separate readings, because each is walked to its end after a different change to the book.
  const [first, second] = [goodsSold(till.db, SHOP).items, goodsSold(till.db, SHOP).items];
  expect([first[0]?.name, second[0]?.name]).toEqual(['item 0', 'item 0']);

  // Lifts item 65 from 935 to 5,935 and so to the top, which moves the items before it down by
  // one. A reader that went on by position alone would meet one item twice and miss this one.
  sell('item 65', 5000);
  expect(first.map(({ name }) => name).sort()).toEqual([...names].sort());
  // Each of these bills has one item, so this takes back nothing but the sale of item 69.
  till.db.run("UPDATE sales SET status = 'void' WHERE id IN (SELECT sale_id FROM sale_items WHERE product_id = ?)", [
    idOf('item 69'),
  ]);
  expect(second.map(({ name }) => name)).toHaveLength(70);
});

test('a day’s sales lack what was taken back, also before the book knows it', () => {
  const till = openTill();
  addProduct(till, 'soap', { negative_stock: 'allow' });
  const line = { productId: idOf('soap'), qty: '1', taxCode: 'ZERO', taxRatePpm: 0, priceMode: 'exclusive' } as const;
  for (const unitPriceMinor of [500, 700]) {
    offlineSale(till, { saleDate: DAY, calculationVersion: 2, items: [{ ...line, unitPriceMinor }] });
  }
  // Cheapest first, so `ids[0]` is the sale of 500 and the one of 700 remains.
  const ids = till.db.all('SELECT id FROM sales ORDER BY total_minor').map(({ id }) => String(id));
  const dearer = [{ day: DAY, count: 1, gross: 700n, tax: 0n }];
  expect(salesByDay(till.db, ids.slice(0, 1))).toEqual(dearer);
  till.db.run("UPDATE sales SET status = 'void' WHERE id = ?", [ids[0] ?? '']);
  // The sale is now void in the book and still named in the list. It must not be taken off twice.
  expect(salesByDay(till.db, ids.slice(0, 1))).toEqual(dearer);
  // A day with nothing left has no row at all, not one of zeros.
  expect(salesByDay(till.db, ids)).toEqual([]);
});
