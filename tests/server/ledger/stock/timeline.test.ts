import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { encodeHlc } from '../../../../packages/shared/hlc.ts';
import { postPurchase, postSale } from '../../../../server/ledger/documents.ts';
import { reverseTrade } from '../../../../server/ledger/reversals.ts';
import { postLateCosts } from '../../../../server/ledger/stock/late-costs.ts';
import { takeOut } from '../../../../server/ledger/stock/late-moves.ts';
import { postStockTransfer, reverseStockTransfer } from '../../../../server/ledger/stock/stock-transfers.ts';
import { openStockroom, TODAY } from '../../stockroom.ts';

test('everything stands where it happened, and what was taken back never did', async () => {
  const { call, rice, main, branch } = await openStockroom('FIFO');
  const { book } = call;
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
  expect(rows('server_moment > 0')).toEqual([
    'bought last week',
    'a device sold at ten',
    'bought now',
    'moved',
    'moved',
  ]);
  expect(rows('server_moment IS NULL')).toEqual([]);
});
