/*
 * Checks the groundwork of offline posting: exact reading of quantities and amounts, the currency
 * and date of a document, the running stock total, balanced entries, and the answer to a repeated
 * document. Quantities are held as ten-thousandths and money as whole minor units, so results can
 * be compared exactly. Tests that need a book open a till of their own, and their later steps
 * build on the rows that earlier ones wrote.
 */
import { expect, test, vi } from 'vitest';
import {
  exactMinorInput,
  exactMoneyTimesQty,
  qtyToScaled,
  scaledToQty,
} from '../../../packages/database/posting/exact-amounts.ts';
import { postProvisional } from '../../../packages/database/posting/post-entry.ts';
import {
  businessToday,
  isReplay,
  provisionalNo,
  resolveOfflineCurrency,
} from '../../../packages/database/posting/posting.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { localStockOnHand, localStockOnHandScaled } from '../../../packages/database/posting/stock-on-hand.ts';
import { idOf, SHOP } from '../book.ts';
import { DAY, openTill, rowCounts, stock } from './till.ts';

/**
 * Gives back the result or the error's code, so one table can hold accepted and refused input.
 */
const codeOf = (work: () => unknown) => {
  try {
    return work();
  } catch (error) {
    return (error as { code?: string }).code;
  }
};

// Quantities are scaled by 10,000, so 0.5 becomes 5,000n. A fifth decimal passes only if it is
// zero: '1.23450' is read, '1.23456' is not.
test.each([
  ['1.23450', 12_345n],
  ['1.23456', 'QTY_PRECISION'],
  ['5.', 50_000n],
  ['.5', 5_000n],
  ['', 0n],
  [undefined, 0n],
  ['1e3', 'BAD_QTY'],
  ['+2', 'BAD_QTY'],
  ['1,5', 'BAD_QTY'],
  [' -2.5 ', -25_000n],
  [0.5, 5_000n],
])('the quantity %j is read as %s', (qty, expected) => {
  expect(codeOf(() => qtyToScaled(qty))).toBe(expected);
});

// Text has to be written as an integer, so '12.0' is refused although its value is whole. 2 ** 53
// is the first integer past Number.MAX_SAFE_INTEGER.
test.each([
  [' 125 ', 125],
  ['12.0', 'MONEY_NOT_INTEGER'],
  [12.5, 'MONEY_NOT_INTEGER'],
  [true, 'MONEY_TYPE'],
  [2 ** 53, 'AMOUNT_TOO_LARGE'],
  [2n ** 53n, 'AMOUNT_TOO_LARGE'],
  [undefined, 0],
])('the amount %s is read as %s', (value, expected) => {
  expect(codeOf(() => exactMinorInput(value, 'An amount'))).toBe(expected);
});

test('quantities are written with four decimals and priced to the nearest unit, halves away from zero', () => {
  expect([0n, -5n, 10_000n, -25_000n].map(scaledToQty)).toEqual(['0.0000', '-0.0005', '1.0000', '-2.5000']);
  // 333 times 0.5 is 166.5 and becomes 167. The negative has to become -167, where Math.round
  // would give -166.
  expect([exactMoneyTimesQty(333, 5_000n), exactMoneyTimesQty(-333, 5_000n)]).toEqual([167, -167]);
  expect(provisionalNo('INV', '0190a000-0000-7000-8000-0000004c9e2a')).toBe('INV-LOCAL-4C9E2A');
});

test('documents are written in the own currency, under the date of the own time zone', () => {
  const book = openTill();
  expect(resolveOfflineCurrency(book, 'pkr')).toBe('PKR');
  expect(codeOf(() => resolveOfflineCurrency(book, 'USD'))).toBe('OFFLINE_FX_UNSUPPORTED');

  // At 21:00 UTC it is already the next day in a zone three or more hours ahead, so a date taken
  // from UTC would fail here.
  vi.useFakeTimers({ now: new Date('2026-02-28T21:00:00Z') });
  expect(businessToday(book)).toBe('2026-03-01');
  vi.useRealTimers();
});

test('what was deleted is no stock', () => {
  const book = openTill();
  stock(book, 'salt', 7);
  stock(book, 'salt', 50, { id: idOf('gone'), sync_state: 'deleted' });
  expect(localStockOnHand(book.db, idOf('salt'))).toBe('7.0000');
});

test('the stock that sales ask for follows every movement, also those that are taken back', () => {
  const book = openTill();
  const { db } = book;
  const onHand = () => Number(localStockOnHandScaled(db, idOf('salt'), idOf('store'))) / 10_000;
  expect(onHand()).toBe(0);
  stock(book, 'salt', 7);
  stock(book, 'salt', 5, { id: idOf('more') });
  stock(book, 'rice', 3, { id: idOf('other') });
  expect(onHand()).toBe(12);
  // The second salt movement drops from 5 to 4, so 7 + 4 = 11; the 3 of rice stay out of it.
  db.run('UPDATE stock_movements SET qty_delta_scaled = 40000 WHERE id = ?', [idOf('more')]);
  expect(onHand()).toBe(11);
  db.run("UPDATE stock_movements SET sync_state = 'deleted' WHERE id = ?", [idOf('more')]);
  expect(onHand()).toBe(7);
  // A replace removes the old row and inserts it again. A total that only added on insert would
  // now stand at 14.
  db.run('INSERT OR REPLACE INTO stock_movements SELECT * FROM stock_movements WHERE id = ?', [idOf('+salt')]);
  expect(onHand()).toBe(7);
  // The total is 0 inside the transaction and has to return to 7 with the rows when the error
  // rolls it back.
  expect(() =>
    db.transaction(() => {
      db.run('DELETE FROM stock_movements');
      expect(onHand()).toBe(0);
      throw new Error('taken back');
    }),
  ).toThrow('taken back');
  expect([onHand(), localStockOnHand(db, idOf('salt'))]).toEqual([7, '7.0000']);
});

test('an entry balances and has two lines, or nothing of it is written', () => {
  const { db } = openTill();
  // The error has to leave the transaction before codeOf catches it; caught inside, the
  // transaction would commit.
  const post = (...lines: { accountId: string; debitMinor?: number; creditMinor?: number }[]) =>
    codeOf(() =>
      db.transaction(() =>
        postProvisional(db, SHOP, {
          id: idOf('entry'),
          entryDate: DAY,
          reference: 'JV-1',
          sourceType: 'manual',
          currency: 'PKR',
          lines,
        }),
      ),
    );
  const cash = { accountId: idOf('1000') };
  // A lone debit of 5 fails on balance first. Without amounts both sides are 0, so the number of
  // lines is what fails.
  expect(post({ ...cash, debitMinor: 5 })).toBe('UNBALANCED');
  expect(post(cash)).toBe('TOO_FEW_LINES');
  expect(db.all('SELECT id FROM journal_entries')).toEqual([]);
});

test('a repeated document gets its first answer, until its sending and after, and other terms are refused', () => {
  const book = openTill();
  const sale = () => ({ id: idOf('sale'), items: [{ productId: idOf('rice'), qty: 2, unitPriceMinor: 250 }] });
  const first = offlineSale(book, sale());
  const before = rowCounts(book);

  expect(offlineSale(book, sale())).toMatchObject({ op_id: first.op_id, payload: first.payload });
  for (const change of [
    { notes: 'Deliver' },
    { discountMinor: 5 },
    { customerId: idOf('buyer') },
    { items: [{ productId: idOf('rice'), qty: 3, unitPriceMinor: 250 }] },
    { items: [...sale().items, ...sale().items] },
  ]) {
    expect(codeOf(() => offlineSale(book, { ...sale(), ...change }))).toBe('IDEMPOTENCY_CONFLICT');
  }

  book.acknowledge(first.op_id);
  const afterwards = offlineSale(book, sale());
  expect(afterwards).toMatchObject({ op_id: '', last_error: 'replayed', entity_id: idOf('sale') });
  expect(isReplay(afterwards)).toBe(true);
  // Neither the repeats nor the refused changes added a row; only the acknowledged operation has
  // left the outbox.
  expect(rowCounts(book)).toEqual({ ...before, sync_outbox: 0 });
});
