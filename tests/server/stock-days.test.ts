import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { refusalOf } from '../../server/http/errors.ts';
import { postPurchase, postSale } from '../../server/ledger/documents.ts';
import { reverseTrade } from '../../server/ledger/reversals.ts';
import { postReturn, reverseReturn } from '../../server/ledger/sales/returns.ts';
import { postLateCosts } from '../../server/ledger/stock/late-costs.ts';
import { postStockAdjustment, reverseStockAdjustment } from '../../server/ledger/stock/stock-adjustments.ts';
import { isStillThere, layStock } from '../../server/ledger/stock/stock-layers.ts';
import { readGoods } from '../../server/ledger/stock/stock-moves.ts';
import { postStockTransfer, reverseStockTransfer } from '../../server/ledger/stock/stock-transfers.ts';
import { dice } from '../fakes/dice.ts';
import { openStockroom, TODAY } from './stockroom.ts';
import { type Piece, storekeeper, worth } from './storekeeper.ts';

/** The shop has no tax codes. */
const UNTAXED = () => undefined;
const DAYS = ['2026-03-08', '2026-03-09', TODAY] as const;

test.for((['FIFO', 'LIFO', 'WAC'] as const).flatMap((method) => [11, 15, 17].map((seed) => [method, seed] as const)))(
  '%s: after any day the stock account is what the pieces on the shelves had cost (seed %i)',
  async ([method, seed]) => {
    const { call, rice, main, branch } = await openStockroom(method);
    const { book } = call;
    const { below, pick } = dice(seed);
    const keeper = storekeeper(method);
    /** Takes a document back. */
    const undoings: (() => void)[] = [];
    let refused = 0;
    let done = 0;

    /** Posts, and lets the storekeeper do the same. What is refused changes nothing. */
    const act = (post: () => void, keep: () => void) => {
      try {
        book.transaction(post);
      } catch (error) {
        if (refusalOf(error).status >= 500) throw error;
        refused += 1;
        return;
      }
      done += 1;
      keep();
    };
    const mayUndo = (reverse: () => void, keep: () => void) => undoings.push(() => act(reverse, keep));
    /** Once other goods have left, what came is put right in another way: see the test of costs that are put right. */
    const mayUndoNow = (reverse: () => void, keep: () => void) => {
      const now = done;
      undoings.push(() => {
        if (done === now) act(reverse, keep);
      });
    };

    let sentBack = 0;
    /** The same once others went back to their supplier in the place of what had left: see the test of what had never left. */
    const mayUndoUnlessSentBack = (reverse: () => void, keep: () => void) => {
      const before = sentBack;
      undoings.push(() => {
        if (sentBack === before) act(reverse, keep);
      });
    };

    const buy = () => {
      const [id, date, place, qty, cost] = [
        randomUUID(),
        pick(DAYS),
        pick([main, main, branch]),
        1 + below(9),
        300 + below(900),
      ];
      const items = [{ productId: rice, qty, unitCostMinor: cost }];
      act(
        () => void postPurchase(call, { id, purchaseDate: date, warehouseId: place, taxRatePpm: 0, items }, UNTAXED),
        () => {
          keeper.bring(place, id, date, Array(qty).fill(cost));
          mayUndoNow(
            () => void reverseTrade(call, 'purchase', id),
            () => {
              const latest = book.get('SELECT cached_unit_cost AS cost FROM product_cost_cache');
              keeper.take(place, qty, id, { document: id, brought: qty * cost, restAt: Number(latest?.cost ?? 0) });
            },
          );
          if (place !== main || below(3) > 0) return;
          const [returnId, back] = [randomUUID(), 1 + below(qty)];
          const goods = { id: returnId, source: { kind: 'purchase', id }, date: TODAY } as const;
          act(
            () => void postReturn(call, { ...goods, items: [{ productId: rice, qty: back }] }),
            () => {
              sentBack += 1;
              const taken = keeper.take(main, back, returnId, { document: id, brought: back * cost });
              mayUndo(
                () => void reverseReturn(call, returnId),
                () => keeper.giveBack(main, returnId, taken),
              );
            },
          );
        },
      );
    };

    const sell = () => {
      const [id, place, quantities] = [randomUUID(), pick([main, main, branch]), [1 + below(5), 1 + below(5)]];
      const items = quantities.map((qty) => ({ productId: rice, qty, unitPriceMinor: 2000 }));
      const taken: Piece[] = [];
      act(
        () => void postSale(call, { id, saleDate: pick(DAYS), warehouseId: place, taxRatePpm: 0, items }),
        () => {
          for (const qty of quantities) taken.push(...keeper.take(place, qty, id));
          mayUndoUnlessSentBack(
            () => void reverseTrade(call, 'sale', id),
            () => keeper.giveBack(place, id, taken.splice(0).reverse()),
          );
          if (below(2) > 0) return;
          const [returnId, back] = [randomUUID(), 1 + below(taken.length)];
          const goods = { id: returnId, source: { kind: 'sale', id }, date: TODAY } as const;
          act(
            () => void postReturn(call, { ...goods, items: [{ productId: rice, qty: back }] }),
            () => {
              const returned = taken.splice(-back).reverse();
              keeper.giveBack(place, returnId, returned);
              const undone = { document: returnId, brought: worth(returned) };
              mayUndo(
                () => void reverseReturn(call, returnId),
                () => void taken.push(...keeper.take(place, back, id, undone)),
              );
            },
          );
        },
      );
    };

    const adjust = () => {
      const [id, placeId, qty, typed] = [randomUUID(), pick([main, branch]), 1 + below(4), 300 + below(900)];
      const isFound = below(3) === 0;
      const items = [{ productId: rice, delta: isFound ? qty : -qty, unitCostMinor: typed }];
      // What is found costs as much as the others there, or as the last that came.
      const cost = keeper.average(placeId) ?? (readGoods(call, rice).unitCostMinor || typed);
      act(
        () => void postStockAdjustment(call, { id, date: TODAY, placeId, items }),
        () => {
          const taken = isFound ? [] : keeper.take(placeId, qty, id);
          if (isFound) keeper.bring(placeId, id, TODAY, Array(qty).fill(cost));
          (isFound ? mayUndoNow : mayUndoUnlessSentBack)(
            () => void reverseStockAdjustment(call, id),
            () => {
              if (isFound) keeper.take(placeId, qty, id, { document: id, brought: qty * cost });
              else keeper.giveBack(placeId, id, taken.reverse());
            },
          );
        },
      );
    };

    const transfer = () => {
      const [id, qty, [fromId, toId]] = [
        randomUUID(),
        1 + below(8),
        pick([[main, branch] as const, [branch, main] as const]),
      ];
      act(
        () => void postStockTransfer(call, { id, date: TODAY, fromId, toId, items: [{ productId: rice, qty }] }),
        () => {
          const taken = keeper.take(fromId, qty, id);
          const brought = worth(taken);
          keeper.bring(toId, id, TODAY, Array(qty).fill(brought / qty));
          const reversalId = randomUUID();
          mayUndo(
            () => void reverseStockTransfer(call, id, reversalId),
            () => {
              const cost = worth(keeper.take(toId, qty, reversalId, { document: id, brought })) / qty;
              keeper.giveBack(
                fromId,
                reversalId,
                method === 'WAC' ? taken.map((piece) => ({ ...piece, cost })) : taken.reverse(),
              );
            },
          );
        },
      );
    };

    const undo = () => undoings.splice(pick([below(undoings.length || 1), -1]), 1)[0]?.();

    for (let step = 0; step < 150; step++) {
      pick([buy, buy, sell, sell, sell, adjust, transfer, undo, undo])();
      const shelves = book.all(
        `SELECT warehouse_id, SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost FROM stock_movements
       GROUP BY warehouse_id ORDER BY warehouse_id`,
      );
      for (const { warehouse_id, qty, cost } of shelves) {
        expect(Number(qty)).toBe(keeper.count(String(warehouse_id)) * 10_000);
        expect(Number(cost)).toBeGreaterThanOrEqual(0);
        if (qty === 0) expect(cost).toBe(0);
      }
      const total = shelves.reduce((sum, { cost }) => sum + Number(cost), 0);
      expect(balanceOf(book, '1200')).toBe(total);
      // Averages are rounded.
      expect(Math.abs(total - keeper.worth()), `step ${step}`).toBeLessThan(5);
    }
    expect(refused).toBeLessThan(75);

    const layers = () => {
      isStillThere(book, { productId: rice, placeId: main }, '', 0n);
      return book.all(
        `SELECT place_id, received_on, qty, cost_minor FROM server_stock_layers WHERE qty <> 0
       ORDER BY place_id, received_on, id`,
      );
    };
    const running = layers();
    layStock(book);
    expect(layers()).toEqual(running);
  },
);

test.for(['FIFO', 'LIFO', 'WAC'] as const)(
  '%s: what went back to its supplier while it was sold by mistake leaves neither profit nor loss',
  async (method) => {
    const { call, rice, main } = await openStockroom(method);
    const { book } = call;
    const common = () => ({ id: randomUUID(), warehouseId: main, taxRatePpm: 0 });
    const buy = (qty: number, unitCostMinor: number) =>
      postPurchase(
        call,
        { ...common(), purchaseDate: TODAY, items: [{ productId: rice, qty, unitCostMinor }] },
        UNTAXED,
      );
    const first = buy(10, 1100);
    const second = buy(14, 1700);
    const items = [{ productId: rice, qty: 20, unitPriceMinor: 2000 }];
    const sale = postSale(call, { ...common(), saleDate: TODAY, items });
    for (const { id } of [first, second]) {
      const source = { kind: 'purchase', id } as const;
      postReturn(call, { id: randomUUID(), source, date: TODAY, items: [{ productId: rice, qty: 2 }] });
    }
    reverseTrade(call, 'sale', sale.id);
    postLateCosts(call);
    expect([balanceOf(book, '5000'), balanceOf(book, '1200')]).toEqual([0, 8 * 1100 + 12 * 1700]);
  },
);

test('goods that were sold before they came never cost less than nothing', async () => {
  const { call, rice, main } = await openStockroom('FIFO');
  call.book.run("UPDATE products SET negative_stock = 'allow', cost_price_minor = 500");
  const common = () => ({ id: randomUUID(), warehouseId: main, taxRatePpm: 0 });
  const sell = () =>
    postSale(call, { ...common(), saleDate: TODAY, items: [{ productId: rice, qty: 2, unitPriceMinor: 2000 }] });
  sell();
  // They had been charged with far more than they came for.
  const items = [{ productId: rice, qty: 3, unitCostMinor: 100 }];
  postPurchase(call, { ...common(), purchaseDate: TODAY, items }, UNTAXED);
  postLateCosts(call);
  sell();
  expect(call.book.all('SELECT cogs_minor AS cost FROM sales ORDER BY rowid')).toEqual([{ cost: 200 }, { cost: 200 }]);
});

test.for((['FIFO', 'LIFO', 'WAC'] as const).flatMap((method) => [2, 29].map((seed) => [method, seed] as const)))(
  '%s: whatever is sold before it comes, and taken back, costs what its goods came for (seed %i)',
  async ([method, seed]) => {
    const { call, rice, main } = await openStockroom(method);
    const { book } = call;
    book.run("UPDATE products SET negative_stock = 'allow'");
    const { below, pick } = dice(seed * 7919);
    const undoings: (() => void)[] = [];
    const common = () => ({ id: randomUUID(), warehouseId: main, taxRatePpm: 0 });
    const buy = () => {
      const items = [{ productId: rice, qty: 1 + below(9), unitCostMinor: 300 + below(900) }];
      const { id } = postPurchase(call, { ...common(), purchaseDate: pick(DAYS), items }, UNTAXED);
      undoings.push(() => void reverseTrade(call, 'purchase', id));
    };
    const sell = () => {
      const items = [{ productId: rice, qty: 1 + below(6), unitPriceMinor: 2000 }];
      const { id } = postSale(call, { ...common(), saleDate: pick(DAYS), items });
      undoings.push(() => void reverseTrade(call, 'sale', id));
    };
    const undo = () => undoings.splice(below(undoings.length || 1), 1)[0]?.();
    for (let step = 0; step < 60; step++) {
      book.transaction(() => {
        pick([buy, buy, sell, sell, sell, undo])();
        postLateCosts(call);
      });
      const shelf = book.get('SELECT SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost FROM stock_movements');
      const [qty, cost] = [Number(shelf?.qty), Number(shelf?.cost)];
      expect(balanceOf(book, '1200')).toBe(cost);
      // Neither goods that cost less than nothing nor a cost without goods.
      expect(qty === 0 ? cost === 0 : cost === 0 || qty > 0 === cost > 0, `step ${step}: ${qty} at ${cost}`).toBe(true);
      const wrong = book.all(
        'SELECT id FROM sales s WHERE cogs_minor < 0 OR cogs_minor <> (SELECT SUM(cogs_minor) FROM sale_items WHERE sale_id = s.id)',
      );
      expect(wrong).toEqual([]);
      // What the sales say that their goods had cost is what the ledger has. An average also loses what a purchase took with it.
      const sold = book.get("SELECT COALESCE(SUM(cogs_minor), 0) AS cost FROM sales WHERE status <> 'void'");
      if (method !== 'WAC') expect(balanceOf(book, '5000')).toBe(sold?.cost);
    }
  },
);

const balanceOf = (book: SqliteLike, account: string): unknown =>
  book.get(
    `SELECT COALESCE(SUM(l.debit_minor - l.credit_minor), 0) AS balance FROM journal_lines l
     JOIN accounts a ON a.id = l.account_id WHERE a.code = ?`,
    [account],
  )?.balance;
