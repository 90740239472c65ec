/*
 * Enters stock documents in another order than they happened and checks what the book makes of it.
 * The first test reads the movements back by their moment after two documents were reversed. The
 * second replaces and then reverses a purchase that lies before a count, and expects the counted
 * quantity to stand both times.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { localStockOnHandScaled } from '../../../../packages/database/posting/stock-on-hand.ts';
import { encodeHlc } from '../../../../packages/shared/hlc.ts';
import { postPurchase, postSale } from '../../../../server/ledger/documents.ts';
import { reverseTrade } from '../../../../server/ledger/reversals.ts';
import { keepingCounts } from '../../../../server/ledger/stock/counted-since.ts';
import { postLateCosts, settleAll } from '../../../../server/ledger/stock/late-costs.ts';
import { bringIn, takeOut } from '../../../../server/ledger/stock/late-moves.ts';
import { postStockAdjustment } from '../../../../server/ledger/stock/stock-adjustments.ts';
import { postStockTransfer, reverseStockTransfer } from '../../../../server/ledger/stock/stock-transfers.ts';
import { openStockroom, TODAY } from '../../stockroom.ts';

test('everything stands where it happened, and what was taken back never did', async () => {
  const { call, rice, main, branch } = await openStockroom('FIFO');
  const { book } = call;
  // Posts a document and its late costs in one transaction, then writes the name over the currency
  // of the movements it caused. The currency serves only as a label here, by which rows can tell
  // the documents apart.
  const enter = (name: string, post: (id: string) => unknown) =>
    book.transaction(() => {
      const id = randomUUID();
      post(id);
      postLateCosts(call);
      book.run('UPDATE stock_movements SET currency = ? WHERE source_id = ?', [name, id]);
      return id;
    });
  const common = { warehouseId: main, taxRatePpm: 0 };
  const buy = (purchaseDate: string) => (id: string) =>
    postPurchase(
      call,
      { id, purchaseDate, ...common, items: [{ productId: rice, qty: 9, unitCostMinor: 5 }] },
      () => undefined,
    );
  // With a time, the sale carries the clock of a device at that hour of today; without one it has
  // no clock of its own.
  const sell = (at?: string) => (id: string) => {
    const hlc = at && encodeHlc({ physical: Date.parse(`${TODAY}T${at}+05:00`), logical: 0, node: 'till' });
    const items = [{ productId: rice, qty: 2, unitPriceMinor: 9 }];
    const sale = { id, saleDate: TODAY, ...common, items };
    return takeOut(call, sale, hlc, () => postSale(call, sale, { hlc }));
  };
  const move = (id: string) =>
    postStockTransfer(call, { id, date: TODAY, fromId: main, toId: branch, items: [{ productId: rice, qty: 1 }] });

  enter('bought now', buy(TODAY));
  enter('a device sold at ten', sell('10:00'));
  enter('bought last week', buy('2026-03-03'));
  const wrong = enter('sold by mistake', sell());
  const moved = enter('moved by mistake', move);
  enter('moved', move);
  const rows = (where: string) =>
    book
      .all(`SELECT currency AS name FROM stock_movements WHERE ${where} ORDER BY server_moment, rowid`)
      .map(({ name }) => name);
  reverseTrade(call, 'sale', wrong);
  reverseStockTransfer(call, moved);
  postLateCosts(call);
  // Both mistakes are gone from the timeline, and movements of their reversals would show up here
  // under another currency. The transfer that stayed is listed twice, once for each place.
  expect(rows('server_moment > 0')).toEqual([
    'bought last week',
    'a device sold at ten',
    'bought now',
    'moved',
    'moved',
  ]);
  expect(rows('server_moment IS NULL')).toEqual([]);
});

test('a long past that is worked out only later hides no goods from whoever puts a purchase right that was counted since', async () => {
  const { call, rice, main } = await openStockroom('FIFO');
  const pushed = { ...call, isPushed: true } as const;
  const common = { warehouseId: main, taxRatePpm: 0 };
  // With wrong given, the new purchase takes the place of that one. bringIn wraps the posting as
  // takeOut does for a sale in the test above.
  const buy = (qty: number, unitCostMinor: number, wrong?: string) =>
    call.book.transaction(() => {
      const id = randomUUID();
      const items = [{ productId: rice, qty, unitCostMinor }];
      const replaces = wrong ? { id: wrong, payments: [] } : undefined;
      const purchase = { id, purchaseDate: TODAY, ...common, items, replaces };
      bringIn(pushed, purchase, undefined, () => postPurchase(pushed, purchase, () => undefined));
      postLateCosts(pushed);
      return id;
    });
  const wrong = buy(100, 500);
  // One document for each piece puts thirty sales between the purchase and the count.
  for (let sold = 0; sold < 30; sold += 1) {
    const items = [{ productId: rice, qty: 1, unitPriceMinor: 900 }];
    postSale(call, { id: randomUUID(), saleDate: TODAY, ...common, items });
  }
  const items = [{ productId: rice, counted: 10 }];
  // On a shelf that was empty before, 100 bought less 30 sold leaves 70, so the count takes away
  // 60. If that 60 stayed fixed, the corrected purchase would end at 40 - 30 - 60 = -50 instead of
  // 10.
  postStockAdjustment(call, { id: randomUUID(), date: TODAY, placeId: main, items });
  postLateCosts(call);
  const right = buy(40, 50, wrong);
  settleAll(call);
  const held = () => Number(localStockOnHandScaled(call.book, rice, main)) / 10_000;
  expect(held()).toBe(10);
  // Now no purchase is left behind the thirty sales, and still the 10 that were counted have to
  // remain.
  keepingCounts({ ...pushed, params: { id: right } }, () => reverseTrade(pushed, 'purchase', right));
  settleAll(call);
  expect(held()).toBe(10);
});
