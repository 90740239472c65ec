/*
 * Checks when a device asks about a document that is typed in after a stock count. For a bill,
 * foundBefore looks for counts that may have found its goods already; for a sale, countedThen
 * looks for counts that may have noticed the goods missing. The cases write adjustment movements
 * straight into the book and expect either one finding or an empty list. A finding gives the stock
 * as it stands and as it would stand if the document moved its goods too.
 */
import { expect, test } from 'vitest';
import { insert } from '../../../packages/database/insert.ts';
import { COUNTED, countedThen, foundBefore } from '../../../packages/database/posting/typed-late.ts';
import { idOf, openBook, openShop, SHOP } from '../book.ts';

/**
 * Both calls pass this as the document's day, and movements without a day of their own fall on it.
 */
const DAY = '2026-03-10';

/** What moved by adjustments, before somebody types a bill for 8 bags. */
test.for<[what: string, isAsked: boolean, moved: [source: string, type: string, bags: number, day?: string][]]>([
  ['a count that found them', true, [['count', COUNTED, 8]]],
  [
    'two counts that found some each',
    true,
    [
      ['count', COUNTED, 3, '2026-03-08'],
      ['next', COUNTED, 2],
    ],
  ],
  ['one that turned up', false, [['count', COUNTED, 1]]],
  ['a count of long ago', false, [['count', COUNTED, 8, '2026-03-01']]],
  [
    'a count that was taken back',
    false,
    [
      ['count', COUNTED, 8],
      ['count', 'reversal', -8],
    ],
  ],
  [
    'a bill that has explained the count already',
    false,
    [
      ['count', COUNTED, 8],
      ['bill', COUNTED, -8],
    ],
  ],
  [
    'what was found otherwise',
    false,
    [
      ['found', 'adjustment', 8],
      ['count', COUNTED, -1],
    ],
  ],
])('a device asks of a bill when its goods came after %s: %s', ([, isAsked, moved]) => {
  const db = openBook().raw();
  openShop(db);
  const shelf = {
    tenant_id: SHOP,
    product_id: idOf('rice'),
    warehouse_id: idOf('store'),
    source_type: 'stock_adjustment',
    currency: 'PKR',
  };
  // The position serves as the id, because one source can have several movements, such as a count
  // and its reversal.
  for (const [at, [source_id, movement_type, bags, movement_date = DAY]] of moved.entries()) {
    const qty_delta_scaled = bags * 10_000;
    insert(db, 'stock_movements', { id: `${at}`, ...shelf, source_id, movement_type, movement_date, qty_delta_scaled });
  }
  // The same goods may stand on two lines.
  const lines = [6, 2].map((qty) => ({ productId: idOf('rice'), qty }));
  // The expected stock is the sum of the movements. Two counts of 3 and 2 keep 5, and the bill's 6
  // and 2 bags would make it 13. The two lines must come back as one finding.
  const there = moved.reduce((sum, [, , bags]) => sum + bags, 0);
  const found = { name: 'Rice 5 kg', kept: String(there), otherwise: String(there + 8) };
  expect(foundBefore(db, DAY, idOf('store'), lines)).toEqual(isAsked ? [found] : []);
});

// The numbers are the bags of successive movements of one type. In the case that was taken back,
// -2 and 2 cancel out, so there is nothing to ask.
test.for<[what: string, isAsked: boolean, type: string, bags: number[], day?: string]>([
  ['had missed them', true, COUNTED, [-2]],
  ['had found others', true, COUNTED, [5]],
  ['was taken back', false, COUNTED, [-2, 2]],
  ['came before that sale', false, COUNTED, [-2], '2026-03-09'],
  ['came a day after it, and saw that they were gone', false, COUNTED, [-2], '2026-03-11'],
  ['was the opening stock', false, 'opening_stock', [20], '2026-03-11'],
])('a device asks of a sale of an earlier day when its goods left, where a count %s: %s', ([, isAsked, ...counted]) => {
  const [movement_type, changes, movement_date = DAY] = counted;
  const db = openBook().raw();
  openShop(db);
  const source = { source_type: 'stock_adjustment', source_id: 'count', currency: 'PKR' };
  const shelf = { tenant_id: SHOP, product_id: idOf('rice'), warehouse_id: idOf('store'), ...source };
  for (const [at, bags] of changes.entries()) {
    const qty_delta_scaled = bags * 10_000;
    insert(db, 'stock_movements', { id: `${at}`, ...shelf, movement_type, movement_date, qty_delta_scaled });
  }
  const there = changes.reduce((sum, bags) => sum + bags, 0);
  // The sale would take 2 more bags: a count of -2 goes to -4, and one of 5 goes to 3.
  const left = { name: 'Rice 5 kg', kept: String(there), otherwise: String(there - 2) };
  const lines = [{ productId: idOf('rice'), qty: '2' }];
  expect(countedThen(db, DAY, idOf('store'), lines)).toEqual(isAsked ? [left] : []);
});
