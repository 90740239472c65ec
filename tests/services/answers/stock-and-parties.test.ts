/*
 * Checks the exact arithmetic and the answer readers behind stock, purchases, production and the
 * lists of customers and suppliers. Each group pairs expected results with a table of refusals,
 * whose readers are wrapped in functions so that nothing throws until the test itself runs. The
 * good records come from a shared module, and small helpers such as `profit`, `confirm` and
 * `statementWith` lay one change over them. Quantities, prices and rates are compared as text,
 * because a rounded number could hide a lost decimal.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  adjustmentQuantity,
  compareStockQuantities,
  inventoryAmount,
  inventoryProfit,
  movementQuantity,
  type ProfitInput,
} from '../../../public/services/inventory-values.ts';
import {
  productionCostTotal,
  productionInputQuantity,
  productionMoneyText,
  productionQuantityText,
  remainingProductionQuantity,
} from '../../../public/services/manufacturing-values.ts';
import { readParties, readPartyDocuments, readPartyStatement } from '../../../public/services/party-contract.ts';
import {
  deliveryUnitCost,
  purchaseConfirmation,
  purchaseTaxPercent,
  readGoodsReceivedNote,
} from '../../../public/services/purchase-values.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { id } from '../recovery/submission-results/answers.ts';
import { note, party, sale, statement } from './good-answers.ts';
import { type Refused, refusal } from './refusal.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

const DAY = '2026-03-02';
/**
 * A case names just what matters to it; otherwise one piece costs 80.00, with no overhead, in a
 * batch of 1.
 */
const profit = (input: Partial<ProfitInput>) =>
  inventoryProfit({ cost: '80.00', overhead: '0', batch: '1', ...input }, 'PKR');

describe('stock', () => {
  // In the first case 100.00 less 80.00 earns 20.00 apiece and 140.00 for 7; that is 20% of the
  // price but 25% of the cost. At 99.99 the margin is about 19.99%, which would show as 20.0%, yet
  // the status is already 'warn', so it isn't judged by the rounded text. A target sets the price
  // instead: 80 / (1 - 0.3333) gives 120.00, and the unreadable `price` is not looked at. A price
  // of 0 leaves no margin to divide by.
  test.each<[Partial<ProfitInput>, object]>([
    [
      { price: '100.00', batch: '007' },
      { profit: '20.00', batchProfit: '140.00', batch: '7', margin: '20.0%', markup: '25.0%', status: 'healthy' },
    ],
    [{ price: '99.99' }, { status: 'warn' }],
    [{ target: '33.33', price: 'ignored' }, { price: '120.00' }],
    [
      { cost: '10', target: '30' },
      { price: '14.29', profit: '4.29', margin: '30.0%', markup: '42.9%' },
    ],
    [
      { cost: '0', price: '0' },
      { margin: null, markup: null, status: 'unavailable' },
    ],
    [
      { cost: '5', price: '0' },
      { margin: null, markup: '-100.0%', status: 'loss' },
    ],
  ])('%j earns %j', (input, preview) => {
    // `toMatchObject` compares the listed fields alone, so a case can leave the rest of the
    // preview out.
    expect(profit(input)).toMatchObject(preview);
  });

  test('quantities keep their sign and lose needless zeros', () => {
    // The second argument is the direction: -1 turns the typed 2.50 into '-2.5', and 1 leaves the
    // sign as it is.
    expect([adjustmentQuantity('2.50', -1), adjustmentQuantity(3, 1)]).toEqual(['-2.5', '3']);
    // Negative zero loses its sign; otherwise the text '-0' would look like stock going out.
    expect([movementQuantity('-0'), movementQuantity(-3), movementQuantity('0.5000')]).toEqual(['0', '-3', '0.5']);
    // A plain text sort would put '-1' before '-2', so the order here proves that the values are
    // compared as numbers.
    expect(['0.5', '-1', '0', '-2'].sort(compareStockQuantities)).toEqual(['-2', '-1', '0', '0.5']);
    expect(inventoryAmount('12.5', 'PKR')).toBe('12.50');
  });

  // A target of '1000' fails on its form, before the limit of 100 percent is considered, while
  // '100' has a good form and meets that limit. The cast `0 as 1` lets a direction through that
  // the types forbid.
  test.each<Refused>([
    ['Inventory prices cannot be negative', () => inventoryAmount('-0.01', 'PKR')],
    ['Batch quantity must be a positive whole number', () => profit({ price: '1', batch: '0' })],
    ['Batch quantity must be a positive whole number', () => profit({ price: '1', batch: '1.5' })],
    ['Target margin permits at most two decimal places', () => profit({ target: '12.345' })],
    ['Target margin permits at most two decimal places', () => profit({ target: '1000' })],
    ['Target margin must be below 100 percent', () => profit({ target: '100' })],
    ['Select a stock adjustment direction', () => adjustmentQuantity('1', 0 as 1)],
    ['Exact stock movement quantity is unavailable', () => movementQuantity(1.5)],
    ['Use an exact quantity with at most four decimal places', () => movementQuantity('-1.23456')],
  ])('%s', (sentence, read) => {
    // `refusal` hands back the error, and `toBe` demands the whole sentence, not a part of it.
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('purchases', () => {
  const saved = { id: id('1'), billNo: 'B-1', currency: 'PKR' };
  // The answer is laid over a good purchase, while the expected identity, currency and date stay
  // the same.
  const confirm = (answer: object) => purchaseConfirmation({ ...saved, ...answer }, id('1'), 'PKR', DAY);
  const [item] = note.items;

  test('are confirmed by their number, also in minor units', () => {
    // The total may come as `totalMinor`, which must be whole: '1250000' passes, and '12500.00' is
    // refused below.
    expect(confirm({ totalMinor: '1250000' })).toBe('B-1');
    // Rates arrive in ten-thousandths of a percent: 170000 / 10000 is 17, and 5 is 0.0005. The
    // upper limit is therefore 1,000,000, and the refused 1,000,001 is the first step above it.
    expect([purchaseTaxPercent('170000'), purchaseTaxPercent(125000), purchaseTaxPercent(5)]).toEqual([
      '17',
      '12.5',
      '0.0005',
    ]);
    // The reader keeps the fields of the note and adds its own beside them; each line likewise
    // keeps its item and gains `quantity` and `cost`.
    expect(readGoodsReceivedNote(note)).toEqual({
      ...note,
      asOf: DAY,
      received: '2026-03-05',
      lines: [{ ...item, quantity: '2.5', cost: '12.50' }],
    });
  });

  test.each<Refused>([
    [
      'It isn’t known whether this purchase was saved. Keep this form open and tap Retry',
      () => confirm({ bill_no: ' ', total: '1' }),
    ],
    ['Purchase total cannot be negative', () => confirm({ total: '-1' })],
    ['Exact purchase total is unavailable; keep this form and retry', () => confirm({ totalMinor: '12500.00' })],
    ['Purchase date is unavailable', () => purchaseConfirmation(saved, id('1'), 'PKR', undefined)],
    ['Delivery unit cost is unavailable', () => deliveryUnitCost('12.50', 'PKR', DAY)],
    ['Tax rate exceeds 100 percent', () => purchaseTaxPercent(1_000_001)],
    ['Exact tax rate is unavailable', () => purchaseTaxPercent('17.5')],
    ['Received goods are incomplete', () => readGoodsReceivedNote({ ...note, items: [item, item] })],
    [
      'Received quantity must be positive',
      () => readGoodsReceivedNote({ ...note, items: [{ ...item, qty_received: '0.0000' }] }),
    ],
    [
      'Goods received note identity, date or currency is unavailable',
      () => readGoodsReceivedNote({ ...note, delivery_date: null }),
    ],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('production', () => {
  test('measures to six decimals and never shows an unknown cost as zero', () => {
    // Making more than planned leaves nothing to do, not a negative rest: 5 - 7.5 gives '0'.
    // Spaces around a typed quantity are ignored, so 10 - 2.125 gives '7.875'.
    expect([remainingProductionQuantity('5', '7.5'), remainingProductionQuantity(10, ' 2.125 ')]).toEqual([
      '0',
      '7.875',
    ]);
    // Zeros at the end don't count against the limit of 4 places, so '1.234000' passes as '1.234'.
    // Written with seven decimals, the same value is refused below.
    expect([productionQuantityText('3.000000'), productionInputQuantity('1.234000', 4)]).toEqual(['3', '1.234']);
    // The three costs arrive as text, number and bigint on purpose; they add up to 100 + 200 + 0 =
    // 300n.
    const cost = { actual_material_minor: '100', actual_labor_minor: 200, actual_overhead_minor: 0n };
    expect(productionCostTotal(cost)).toBe(300n);
    // One missing or negative part makes the whole total null, since a sum of the other two would
    // pass for the full cost.
    expect(productionCostTotal({ ...cost, actual_overhead_minor: undefined })).toBeNull();
    expect(productionCostTotal({ ...cost, actual_overhead_minor: '-1' })).toBeNull();
    // Minor units must be whole, so -150 reads as '-1.50', while 1.5 and '150.0' give null instead
    // of a guess.
    const texts = [-150, 1.5, null, '150.0'].map((minor) => productionMoneyText(minor, 'PKR'));
    expect(texts).toEqual(['-1.50', null, null, null]);
    expect([productionMoneyText('1', null), productionMoneyText('1', 'XXX')]).toEqual([null, null]);
  });

  test.each<Refused>([
    ['Use at most 4 decimal places', () => productionInputQuantity('1.23456', 4)],
    ['Enter a quantity above zero', () => productionInputQuantity('0.0', 4)],
    ['Production quantity is unavailable or inexact', () => productionQuantityText(1.5)],
    [
      'Production quantities require exact non-negative decimals with at most six places',
      () => productionInputQuantity('1.2340000', 4),
    ],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('customers and suppliers', () => {
  // A document of another customer with a date that can't be read. It is dropped without a
  // refusal, so one bad row of a stranger doesn't block this party's list.
  const others = { ...sale, customer_id: id('9'), sale_date: 'soon' };

  test('are handed on as they came', () => {
    const parties = [{ ...party, currency: null }];
    // `toBe` asks for the very same array, not an equal one: the reader checks the list and hands
    // it on. A party with a currency of null is accepted, one with a different currency is refused
    // below.
    expect(readParties(parties, 'PKR')).toBe(parties);
    expect(readPartyStatement(statement, id('1'), 'PKR')).toBe(statement);
    expect(readPartyDocuments([others, sale], id('2'), 'customers')).toEqual([sale]);
    const purchase = {
      id: id('1'),
      currency: 'USD',
      supplier_id: id('2'),
      purchase_date: DAY,
      bill_no: 'B-1',
      total_exact: '5',
    };
    // A purchase in USD passes although the page runs in PKR; this reader is given no currency to
    // compare with.
    expect(readPartyDocuments([purchase], id('2'), 'suppliers')).toEqual([purchase]);
  });

  const [row] = statement.rows;
  // The statement keeps a single row, the first one with the change laid over it, so a refusal
  // can't come from another row.
  const statementWith = (change: object) =>
    readPartyStatement({ ...statement, rows: [{ ...row, ...change }] }, id('1'), 'PKR');

  // A null row among the documents is refused, not skipped, unlike the row of another customer
  // above.
  test.each<Refused>([
    ['The party list is incomplete', () => readParties({ rows: [] }, 'PKR')],
    ['The party list contains duplicate identities', () => readParties([party, party], 'PKR')],
    ['Party currency differs from this business', () => readParties([party], 'USD')],
    ['The statement belongs to another party', () => readPartyStatement(statement, id('2'), 'PKR')],
    ['Statement debits and credits cannot be negative', () => statementWith({ credit: '-1.00' })],
    ['The statement date is unavailable', () => statementWith({ date: null })],
    ['Party data is incomplete', () => readPartyDocuments([sale, null], id('2'), 'customers')],
    [
      'The transaction list contains duplicate identities',
      () => readPartyDocuments([sale, sale], id('2'), 'customers'),
    ],
    ['Party identity is unavailable', () => readPartyDocuments([{ ...sale, invoice_no: '' }], id('2'), 'customers')],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});
