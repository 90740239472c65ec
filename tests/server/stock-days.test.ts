import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { refusalOf } from '../../server/http/errors.ts';
import { refuse } from '../../server/http/refusal.ts';
import { postPurchase, postSale } from '../../server/ledger/documents.ts';
import { postInstead } from '../../server/ledger/replacements.ts';
import { reverseTrade } from '../../server/ledger/reversals.ts';
import { postReturn, reverseReturn } from '../../server/ledger/sales/returns.ts';
import { keepingCounts } from '../../server/ledger/stock/counted-since.ts';
import { postLateCosts } from '../../server/ledger/stock/late-costs.ts';
import type { Happening } from '../../server/ledger/stock/replay.ts';
import { liveAnewFrom } from '../../server/ledger/stock/settling.ts';
import { postStockAdjustment, reverseStockAdjustment } from '../../server/ledger/stock/stock-adjustments.ts';
import { postStockTransfer, reverseStockTransfer } from '../../server/ledger/stock/stock-transfers.ts';
import { dice } from '../fakes/dice.ts';
import { storekeeper } from './ledger/stock/storekeeper.ts';
import { openStockroom, TODAY } from './stockroom.ts';

/** The shop has no tax codes. */
const UNTAXED = () => undefined;
const DAYS = ['2026-03-08', '2026-03-09', TODAY] as const;

/** `SEEDS=500` tries as many. */
const SEEDS = [...Array(Number(process.env.SEEDS ?? 8)).keys()];

test.for((['FIFO', 'LIFO', 'WAC'] as const).flatMap((method) => SEEDS.map((seed) => [method, seed] as const)))(
  '%s: whatever is typed late, counted and taken back, a storekeeper who relives it finds the same costs (seed %i)',
  async ([method, seed]) => {
    const { call, rice, main, branch } = await openStockroom(method);
    const { book } = call;
    // In every other shop, more may be sold than has come.
    if (seed % 2 === 1) book.run("UPDATE products SET negative_stock = 'allow'");
    const { below, pick } = dice(seed * 7919 + 5);
    /** What happened, in the order in which it happened. What is taken back never did. */
    let history: (Happening & { readonly day: string; readonly entered: number })[] = [];
    const undoings: (() => void)[] = [];
    let [entered, refused, undone] = [0, 0, 0];

    /** What is refused changes nothing. */
    const attempt = (post: () => unknown): boolean => {
      try {
        book.transaction(() => {
          post();
          postLateCosts(call);
        });
        return true;
      } catch (error) {
        if (refusalOf(error).status >= 500) throw error;
        refused += 1;
        return false;
      }
    };
    /** Goods are priced in whole coins a piece, ten-thousandths of a quantity. */
    const some = (qty: number) => BigInt(qty * 10_000);
    const enter = (
      {
        id,
        day,
        wrong,
        ...one
      }: Pick<Happening, 'id' | 'kind' | 'placeId' | 'qty' | 'price'> & {
        day: string;
        of?: string;
        to?: string;
        wrong?: (typeof history)[number];
      },
      post: () => unknown,
      reverse: () => unknown,
    ) => {
      if (!attempt(post)) return;
      entered += 1;
      const earlier = (sourceId: string) => ({ id: sourceId, at: 0, goods: [], before: 0n });
      const of = one.of ? earlier(one.of) : undefined;
      const happened = { ...one, id, day, at: 0, entered: wrong?.entered ?? entered, of };
      history = history.filter((other) => other.id !== wrong?.id);
      history.push(happened, ...(one.to ? [{ ...happened, placeId: one.to, qty: -one.qty }] : []));
      undoings.push(() => {
        if (!attempt(() => keepingCounts({ ...call, params: { id } }, reverse))) return;
        history = history.filter((other) => other.id !== id);
        undone += 1;
      });
    };
    const items = <More extends object>(qty: number, more: More) => [{ productId: rice, qty, ...more }];
    const common = (placeId: string) => ({ warehouseId: placeId, taxRatePpm: 0 });
    const at = () => ({ id: randomUUID() as string, day: pick(DAYS), placeId: pick([main, main, branch]) });

    const buy = () => {
      const [{ id, day, placeId }, qty, cost] = [at(), 2 + below(9), 300 + below(900)];
      const terms = { id, purchaseDate: day, ...common(placeId), items: items(qty, { unitCostMinor: cost }) };
      const price = { qty: some(qty), costMinor: BigInt(qty * cost) };
      enter(
        { id, day, placeId, kind: 'bought', qty: some(qty), price },
        () => postPurchase(call, terms, UNTAXED),
        () => reverseTrade(call, 'purchase', id),
      );
    };
    const sell = () => {
      const [{ id, day, placeId }, qty] = [at(), 1 + below(6)];
      const terms = { id, saleDate: day, ...common(placeId), items: items(qty, { unitPriceMinor: 2000 }) };
      enter(
        { id, day, placeId, kind: 'sold', qty: -some(qty) },
        () => postSale(call, terms),
        () => reverseTrade(call, 'sale', id),
      );
    };
    const giveBack = () => {
      const first = pick(history.filter(({ kind, of }) => !of && (kind === 'bought' || kind === 'sold')));
      if (!first) return;
      const [id, qty] = [randomUUID(), 1 + below(2)];
      const kind = first.kind === 'bought' ? 'purchase' : 'sale';
      const goods = { id, source: { kind, id: first.id }, date: TODAY, items: items(qty, {}) } as const;
      enter(
        // Goods go back to the shelf from which they had left.
        {
          id,
          day: TODAY,
          placeId: first.placeId,
          kind: 'sold',
          qty: kind === 'sale' ? some(qty) : -some(qty),
          of: first.id,
        },
        () => {
          postReturn(call, goods);
          const moved = book.get('SELECT warehouse_id AS place FROM stock_movements WHERE source_id = ?', [id]);
          if (moved?.place !== first.placeId) refuse(409, 'ELSEWHERE', 'They went to another place.');
        },
        () => reverseReturn(call, id),
      );
    };
    const change = () => {
      const [{ id, day, placeId }, delta] = [at(), pick([-2, -1, 1, 2])];
      enter(
        { id, day, placeId, kind: 'changed', qty: some(delta) },
        () => postStockAdjustment(call, { id, date: day, placeId, items: items(0, { delta }) }),
        () => reverseStockAdjustment(call, id),
      );
    };
    const count = () => {
      const [{ id, day, placeId }, counted] = [at(), below(9)];
      enter(
        { id, day, placeId, kind: 'counted', qty: some(counted) },
        () => postStockAdjustment(call, { id, date: day, placeId, items: items(0, { counted }) }),
        () => reverseStockAdjustment(call, id),
      );
    };
    /** The right one stands where the wrong one was thought to have stood. */
    const move = (wrong?: (typeof history)[number]) => {
      const [{ id, placeId: fromId, ...drawn }, qty] = [at(), 1 + below(5)];
      const toId = fromId === main ? branch : main;
      const day = wrong?.day ?? drawn.day;
      const replaces = wrong && { id: wrong.id, payments: [] };
      enter(
        { id, day, placeId: fromId, kind: 'moved', qty: -some(qty), to: toId, ...(wrong && { wrong }) },
        () =>
          postInstead(call, 'stock_transfer', { id, day, replaces }, () =>
            postStockTransfer(call, { id, date: day, fromId, toId, items: items(qty, {}) }),
          ),
        () => reverseStockTransfer(call, id),
      );
    };
    const moveRightly = () => {
      const wrong = pick(history.filter(({ kind, qty }) => kind === 'moved' && qty < 0n));
      if (wrong) move(wrong);
    };
    const undo = () => undoings.splice(pick([below(undoings.length || 1), -1]), 1)[0]?.();

    for (let step = 0; step < 90; step++) {
      const [what] = [pick([buy, buy, sell, sell, sell, giveBack, change, count, move, moveRightly, undo, undo])];
      what();
      // A count of an earlier day comes after all that is entered for it.
      const isLast = ({ kind, day }: (typeof history)[number]) => Number(kind === 'counted' && day < TODAY);
      history.sort(
        (one, other) => one.day.localeCompare(other.day) || isLast(one) - isLast(other) || one.entered - other.entered,
      );
      const returned = new Map<string, bigint>();
      const lived = history.map((one, nth): Happening => {
        const first = one.of && history.findIndex(({ id }) => id === one.of?.id);
        if (one.of === undefined || first === undefined || first < 0) return { ...one, at: nth, of: undefined };
        const before = returned.get(one.of.id) ?? 0n;
        returned.set(one.of.id, before + (one.qty < 0n ? -one.qty : one.qty));
        return { ...one, at: nth, of: { ...one.of, at: first, before } };
      });
      const told = storekeeper(method, lived);
      for (const [nth, { id, placeId, kind }] of lived.entries()) {
        const posted = book.get(
          `SELECT COALESCE(SUM(qty_delta_scaled), 0) AS qty, COALESCE(SUM(total_cost_minor), 0) AS cost FROM stock_movements
           WHERE source_id = ? AND warehouse_id = ?`,
          [id, placeId],
        );
        const where = `step ${step} (${what.name}), ${nth}: ${kind}`;
        expect(Number(posted?.qty) / 10_000, where).toBe(told[nth]?.pieces);
        expect(Math.abs(Number(posted?.cost) - (told[nth]?.worth ?? 0)), where).toBeLessThan(5);
      }
      const all = book.get('SELECT COALESCE(SUM(total_cost_minor), 0) AS cost FROM stock_movements');
      expect(balanceOf(book, '1200'), `step ${step} (${what.name})`).toBe(all?.cost);
    }
    expect(refused).toBeLessThan(60);
    expect(undone).toBeGreaterThan(4);
    // Whoever lives through all of it again finds nothing to correct.
    const costs = () => book.all('SELECT total_cost_minor FROM stock_movements ORDER BY rowid');
    const known = costs();
    liveAnewFrom(book, rice, 0);
    postLateCosts(call);
    expect(costs()).toEqual(known);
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
