/*
 * Runs purchases, sales, returns, transfers and counts of one product against the ledger and
 * checks that stock and cost of sales end up as if a mistake had never been made. The hands helper
 * wraps each posting in a transaction together with the settling of late costs, and mostly hands
 * back a function that undoes it. booksOf then reads what the books say, and expectLayersAgree
 * compares the stock state with the sum of the movements. Most tests run once per costing method,
 * with fixed expected figures or with a second stockroom in which the mistake was not made.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { refusalOf } from '../../server/http/errors.ts';
import { postPurchase, postSale } from '../../server/ledger/documents.ts';
import { editMaster } from '../../server/ledger/masters.ts';
import { reverseTrade } from '../../server/ledger/reversals.ts';
import { postReturn, reverseReturn } from '../../server/ledger/sales/returns.ts';
import { postLateCosts, settleNext } from '../../server/ledger/stock/late-costs.ts';
import { bringIn } from '../../server/ledger/stock/late-moves.ts';
import { liveAnewFrom, nextUnsettled } from '../../server/ledger/stock/settling.ts';
import { postStockAdjustment, reverseStockAdjustment } from '../../server/ledger/stock/stock-adjustments.ts';
import { postStockTransfer, reverseStockTransfer } from '../../server/ledger/stock/stock-transfers.ts';
import { dice } from '../fakes/dice.ts';
import { openStockroom, type Stockroom, TODAY } from './stockroom.ts';

const METHODS = ['FIFO', 'LIFO', 'WAC'] as const;

/** What can happen to goods, as somebody does it in a shop. */
function hands({ call, rice, main, branch }: Stockroom) {
  const places = { main, branch };
  type Place = keyof typeof places;
  const item = (qty: number, more: object = {}) => ({ items: [{ productId: rice, qty, ...more }] });
  // The posting and the late costs it causes share one transaction, so a failure in either leaves
  // neither. postLateCosts may leave work over when a change reaches far; the last test settles
  // the rest.
  const act = (work: () => unknown) =>
    call.book.transaction(() => {
      work();
      postLateCosts(call);
    });
  return {
    sellAhead(qty: number, at: Place) {
      // Lifts the ban for all products and leaves it lifted, so later sales in the same room may
      // also go below zero. It calls sell through `this` and must therefore be called on the
      // object, not taken out of it.
      call.book.run("UPDATE products SET negative_stock = 'allow'");
      return this.sell(qty, at);
    },
    /** In the place of another one, if that was wrong. */
    buy(
      qty: number,
      unitCostMinor: number,
      { day = TODAY, at = 'main' as Place, id = randomUUID() as string, instead = '' } = {},
    ) {
      const items = [{ productId: rice, qty, unitCostMinor }];
      const terms = { id, purchaseDate: day, warehouseId: places[at], taxRatePpm: 0, items };
      const post = () => postPurchase(call, terms, () => undefined);
      const replaces = { id: instead, payments: [] };
      // With `instead`, the purchase goes through bringIn, which is told which one it replaces, so
      // the wrong one needs no undoing by the caller. Without it the purchase is posted plainly.
      act(() => (instead ? bringIn(call, { ...terms, replaces }, undefined, post) : post()));
      return () => act(() => reverseTrade(call, 'purchase', id));
    },
    sell(qty: number, at: Place = 'main') {
      const id = randomUUID();
      const items = [{ productId: rice, qty, unitPriceMinor: 2000 }];
      act(() => postSale(call, { id, saleDate: TODAY, warehouseId: places[at], taxRatePpm: 0, items }));
      return {
        takeBack: () => act(() => reverseTrade(call, 'sale', id)),
        giveBack(back: number) {
          const given = randomUUID();
          act(() => postReturn(call, { id: given, source: { kind: 'sale', id }, date: TODAY, ...item(back) }));
          return () => act(() => reverseReturn(call, given));
        },
      };
    },
    /** Some of the first purchase. */
    sendBack(qty: number) {
      const id = randomUUID();
      // Picks the purchase entered first, whatever its date. In a room with a mistake that is
      // usually the wrong purchase itself, which is what makes these returns worth trying.
      const first = String(call.book.get('SELECT id FROM purchases ORDER BY rowid LIMIT 1')?.id);
      act(() => postReturn(call, { id, source: { kind: 'purchase', id: first }, date: TODAY, ...item(qty) }));
      return () => act(() => reverseReturn(call, id));
    },
    move(qty: number, from: Place = 'main') {
      const id = randomUUID();
      const to = from === 'main' ? 'branch' : 'main';
      act(() => postStockTransfer(call, { id, date: TODAY, fromId: places[from], toId: places[to], ...item(qty) }));
      return () => act(() => reverseStockTransfer(call, id));
    },
    /** What happened is lived through again though nothing is new. */
    liveAgain: () => act(() => liveAnewFrom(call.book, rice, 0)),
    /** Says how many more there are, or how many. */
    count(qty: number, at: Place = 'main', as: 'delta' | 'counted' = 'delta') {
      const id = randomUUID();
      const items = [{ productId: rice, [as]: qty }];
      // With 'delta' the number is a difference, with 'counted' it is the amount found: count(0,
      // 'main', 'counted') says the shelf is empty, while count(0) would change nothing.
      act(() => postStockAdjustment(call, { id, date: TODAY, placeId: places[at], items }));
      return () => act(() => reverseStockAdjustment(call, id));
    },
  };
}

/** What the books say in the end of costs. */
const booksOf = ({ call: { book }, main }: Stockroom) => ({
  accounts: Object.fromEntries(
    book
      .all(
        `SELECT a.code, SUM(l.debit_minor - l.credit_minor) AS balance FROM journal_lines l
         JOIN accounts a ON a.id = l.account_id AND a.code IN ('1200', '5000', '5100') GROUP BY a.code ORDER BY a.code`,
      )
      .map(({ code, balance }) => [String(code), Number(balance)]),
  ),
  shelves: book
    .all(
      `SELECT warehouse_id, SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost FROM stock_movements
       GROUP BY warehouse_id ORDER BY warehouse_id = ? DESC`,
      [main],
    )
    .map(({ qty, cost }) => [Number(qty), Number(cost)]),
  sold: book
    .all("SELECT cogs_minor FROM sales WHERE status <> 'void' ORDER BY rowid")
    .map((row) => Number(row.cogs_minor)),
  lines: book
    .all(
      `SELECT i.cogs_minor FROM sale_items i JOIN sales s ON s.id = i.sale_id WHERE s.status <> 'void' ORDER BY s.rowid`,
    )
    .map((row) => Number(row.cogs_minor)),
});

/** The shelves must be worth what the movements come to. */
function expectLayersAgree({ call: { book } }: Stockroom): void {
  // Takes the latest state, which covers all places together, so it is held against movements
  // summed over all places. If there is no state yet, the movements have to come to nothing.
  const held = book.get('SELECT qty, cost_minor AS cost FROM server_stock_states ORDER BY at DESC');
  expect(held ?? { qty: 0, cost: 0 }).toEqual(
    book.get('SELECT SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost FROM stock_movements'),
  );
}

type Hands = ReturnType<typeof hands>;

function sellWhileSomeAreBack({ buy, sendBack, sell }: Hands): void {
  buy(10, 5_000, { day: '2026-03-01' });
  // One piece is away at the supplier when the sale happens and returns afterwards, so the sale
  // has to be costed from a purchase that is whole again later.
  const takeBack = sendBack(1);
  sell(2);
  takeBack();
}

function findWhileSomeAreBack({ sendBack, count }: Hands): void {
  const takeBack = sendBack(3);
  count(2);
  takeBack();
}

test.for(
  METHODS.flatMap((method) =>
    (
      [
        ['moved to another place', ({ move }) => void move(10)],
        ['moved on and sold there', ({ move, sell }) => [move(6), sell(4, 'branch')]],
        ['moved there and back', ({ move }) => [move(6), move(3, 'branch')]],
        ['counted, with three more', ({ count }) => void count(3)],
        ['counted, with one broken', ({ count }) => void count(-1)],
        ['sold in a place before any came there', (hand) => void hand.sellAhead(2, 'branch')],
        ['sold', ({ sell }) => void sell(7)],
        ['sold, and some returned', ({ sell }) => sell(7).giveBack(3)],
        ['sold beside others while some had gone back to the supplier', sellWhileSomeAreBack],
        ['counted, with two more, while some had gone back to the supplier', findWhileSomeAreBack],
        ['moved, and counted there', ({ move, count }) => [move(5), count(2, 'branch')]],
      ] satisfies [string, (hands: Hands) => unknown][]
    ).map(([name, use]) => [method, name, use] as const),
  ),
)(
  '%s: goods of a purchase that is put right cost what they came for, wherever they went: %s',
  async ([method, , use]) => {
    // Both rooms see the same events; in the first the goods cost 50,000 each until the right
    // purchase arrives. It arrives before the wrong one is undone, so goods already used have
    // something to draw on. When 7 are sold, both must show 35,000 as cost and 15,000 in stock.
    const [put, never] = [await openStockroom(method), await openStockroom(method)];
    const wrong = hands(put).buy(10, 50_000);
    use(hands(put));
    hands(put).buy(10, 5_000);
    wrong();
    hands(never).buy(10, 5_000);
    use(hands(never));
    expect(booksOf(put)).toEqual(booksOf(never));
    expectLayersAgree(put);
  },
);

/**
 * The first mistake is made under a known id because it is replaced by id, whereas the other two
 * are undone through the function they return.
 */
const WRONG = randomUUID();

test.for(
  METHODS.flatMap((method) =>
    (
      [
        ['a purchase at a wrong price', ({ buy }) => buy(10, 50_000, { day: '2026-01-20', id: WRONG })],
        ['a purchase that was typed twice', ({ buy }) => [0, 1].map(() => buy(10, 5_000, { day: '2026-01-20' }))[1]],
        ['a wrong count', ({ buy, count }) => [buy(10, 5_000, { day: '2026-01-20' }), count(10)][1]],
      ] satisfies [string, (hands: Hands) => unknown][]
    ).map(([name, mistake]) => [method, name, mistake] as const),
  ),
)('%s: the delivery of another day never stands in for %s', async ([method, name, mistake]) => {
  const room = await openStockroom(method);
  const hand = hands(room);
  // Each mistake yields the undo of the wrong posting alone: for the purchase typed twice that is
  // the second, so the first stays and covers the sale.
  const takeBack = mistake(hand) as () => void;
  hand.sell(8);
  hand.buy(10, 7_000);
  if (name.endsWith('price')) hand.buy(10, 5_000, { day: '2026-01-20', instead: WRONG });
  else takeBack();
  // Right are 10 at 5,000 and 10 at 7,000, 120,000 in all, less 8 sold at 5,000: 80,000 stay and
  // 40,000 are cost. Any sold piece drawn from the later delivery would raise the cost.
  expect(booksOf(room).accounts).toMatchObject({ 1200: 80_000, 5000: 40_000 });
  expectLayersAgree(room);
});

test.for(METHODS)(
  '%s: what was found costs as much as the others, also where the wrong purchase goes before the right one comes',
  async (method) => {
    const room = await openStockroom(method);
    room.call.book.run('UPDATE products SET cost_price_minor = 5000');
    const { buy, sell, count } = hands(room);
    count(2);
    const wrong = buy(10, 50_000);
    sell(2);
    count(2);
    wrong();
    buy(10, 5_000);
    // Twelve pieces are left at 5,000 each, and the two sold cost 10,000. The second count
    // happened while the shelf held goods at 50,000, and that price must not stick to what was
    // found.
    expect(booksOf(room)).toMatchObject({ accounts: { 1200: 60_000 }, sold: [10_000] });
    expectLayersAgree(room);
  },
);

test.for(METHODS)(
  '%s: what is found costs as much as the last that left, however long ago, and not as a purchase that never was',
  async (method) => {
    const room = await openStockroom(method);
    const { buy, sell, count } = hands(room);
    // Goes through editMaster and not plain SQL, so the price changes the way it does for a user.
    const cost = (cost_price_minor: number) => editMaster(room.call, 'product', room.rice, { cost_price_minor });
    cost(5000);
    count(10);
    sell(10);
    const wrong = buy(10, 50_000);
    cost(8000);
    count(3);
    wrong();
    // The three found are worth 5,000 each, the cost of the ten that left before. The new price of
    // 8,000 would give 24,000, and the undone purchase 150,000.
    expect(booksOf(room).accounts).toMatchObject({ 1200: 15_000, 5000: 50_000 });
    expectLayersAgree(room);
  },
);

test.for(METHODS)('%s: nothing is left of goods that were sold ahead, once all is taken back', async (method) => {
  const room = await openStockroom(method);
  const hand = hands(room);
  const sale = hand.sellAhead(2, 'main');
  const purchase = hand.buy(10, 1500);
  const back = sale.giveBack(1);
  // The newest is undone first. Once the purchase is gone, the sale is again one without goods,
  // until it is taken back too.
  for (const undo of [back, purchase, sale.takeBack]) undo();
  expect(booksOf(room)).toMatchObject({ accounts: { 1200: 0, 5000: 0 }, shelves: [[0, 0]] });
  expectLayersAgree(room);
});

test.for(METHODS)(
  '%s: an empty shelf is worth nothing where a return and a purchase were taken back before the right one came',
  async (method) => {
    const room = await openStockroom(method);
    room.call.book.run('UPDATE products SET cost_price_minor = 1000');
    const hand = hands(room);
    const sale = hand.sellAhead(4, 'main');
    const wrong = hand.buy(4, 900);
    sale.giveBack(1)();
    wrong();
    hand.buy(4, 900);
    // The sale ends at what its goods really cost, 4 at 900. Had it kept the product's own price
    // of 1,000, it would show 4,000 and leave 400 of difference on an empty shelf.
    expect(booksOf(room)).toMatchObject({ accounts: { 1200: 0, 5000: 3600 }, shelves: [[0, 0]] });
    expectLayersAgree(room);
  },
);

test.for(METHODS)(
  '%s: what goes back to the supplier while a wrong count had missed it earns nothing',
  async (method) => {
    const room = await openStockroom(method);
    const { buy, count, sendBack } = hands(room);
    buy(10, 5000);
    // The count writes off all ten, so the three sent back leave from a shelf that holds just the
    // four at 3,000.
    const wrong = count(0, 'main', 'counted');
    buy(4, 3000);
    sendBack(3);
    wrong();
    // Seven at 5,000 and four at 3,000 are left, 47,000. The three went back at the 5,000 they
    // came for, so no gain or loss is left on 5000 or 5100.
    expect(booksOf(room).accounts).toMatchObject({ 1200: 47_000, 5000: 0, 5100: 0 });
    expectLayersAgree(room);
  },
);

test('nothing costs less than nothing where a place sold more than it had of averaged goods', async () => {
  const room = await openStockroom('WAC');
  const hand = hands(room);
  hand.buy(12, 877, { day: '2026-02-01' });
  // Ten times the price of the purchase that takes its place at the end, so the average swings
  // widely while the branch sells goods it does not have; the branch ends ten below zero.
  const wrong = hand.buy(9, 10_690, { day: '2026-03-01' });
  room.call.book.run("UPDATE products SET negative_stock = 'allow'");
  hand.count(-2);
  hand.sell(2).giveBack(1);
  hand.count(2);
  hand.count(-2);
  const back = hand.move(1, 'branch');
  hand.sell(4, 'branch').giveBack(1);
  back();
  hand.count(2, 'branch');
  hand.count(1, 'branch');
  hand.sell(5, 'branch').giveBack(1);
  hand.sell(5, 'branch');
  hand.count(-1, 'branch');
  hand.buy(9, 1069, { day: '2026-03-01' });
  wrong();
  const { book } = room.call;
  // Quantity and cost must point the same way: 2 pieces out with a cost of -1,754 give a positive
  // product, the same 2 with +1,754 a negative one. Reversals are not looked at.
  const absurd = "movement_type <> 'reversal' AND qty_delta_scaled * total_cost_minor < 0";
  expect(book.all(`SELECT movement_type, total_cost_minor FROM stock_movements WHERE ${absurd}`)).toEqual([]);
  expectLayersAgree(room);
});

/** `SEEDS=150` tries as many; otherwise some, and those that once found a fault. */
const SEEDS = process.env.SEEDS ? [...Array(Number(process.env.SEEDS)).keys()] : [0, 1, 2, 3, 4, 5, 37, 129, 145];

/**
 * The pattern writes one digit after the zero, so the list cannot grow beyond nine days.
 */
const DAYS = Array.from({ length: 9 }, (_, at) => `2026-03-0${at + 1}`);

test.for(METHODS.flatMap((method) => SEEDS.map((seed) => [method, seed] as const)))(
  '%s: a wrong purchase leaves no trace in the costs of any history (seed %i)',
  async ([method, seed]) => {
    // All chances are drawn here, before the loop over the two rooms, so that both live through
    // the same history. A draw inside a step would let them drift apart.
    const { below, pick } = dice(seed * 7919 + 5);
    const days = [...DAYS];
    const steps: ((hands: Hands, kept: Map<number, () => void>) => void)[] = [];
    const at = () => pick(['main', 'main', 'branch'] as const);
    const buy = () => {
      // Each purchase takes the next free day, so no two share a date until the nine days are used
      // up; after that they fall on TODAY.
      const [qty, cost, day, place] = [4 + below(9), 300 + below(900), days.shift() ?? TODAY, at()];
      return { qty, cost, day, place };
    };
    const length = 12;
    // Drawn first, so the purchase in question has the earliest day of March and the later steps
    // can use its goods.
    const right = buy();
    right.place = 'main';
    for (let step = 0; step < length; step++) {
      const [qty, place, back, purchase] = [1 + below(5), at(), 1 + below(2), below(3) === 0 && buy()];
      const kind = below(7);
      steps.push((hand, kept) => {
        if (purchase) hand.buy(purchase.qty, purchase.cost, { day: purchase.day, at: purchase.place });
        else if (kind < 2) kept.set(step, hand.sell(qty, place).takeBack);
        else if (kind === 2) hand.sell(qty + 1, place).giveBack(back);
        else if (kind === 3) kept.set(step, hand.move(qty, place));
        else if (kind === 4) kept.set(step, hand.count(back, place));
        else if (kind === 5) kept.set(step, hand.count(-back, place));
        else kept.get(step - back)?.();
      });
    }
    const first = buy();
    const isDear = below(2) === 0;
    const results: (ReturnType<typeof booksOf> & { after: number[]; refused: string })[] = [];
    for (const isWrong of [true, false]) {
      const room = await openStockroom(method);
      const hand = hands(room);
      const [kept, refused] = [new Map<number, () => void>(), [] as number[]];
      const attempt = (work: () => unknown, place: number) => {
        try {
          work();
        } catch (error) {
          // A refusal is part of the history and is noted by its place; an error of the server
          // itself fails the test.
          if (refusalOf(error).status >= 500) throw error;
          refused.push(place);
        }
      };
      if (seed % 2 === 1) room.call.book.run("UPDATE products SET negative_stock = 'allow'");
      hand.buy(first.qty, first.cost, { day: '2026-02-01' });
      const wrong = randomUUID();
      // A right cost of 455 becomes 4,550 or 46, so mistakes in both directions are covered.
      const cost = isWrong ? (isDear ? right.cost * 10 : Math.round(right.cost / 10)) : right.cost;
      hand.buy(right.qty, cost, { day: right.day, id: wrong });
      for (const [place, step] of steps.entries()) attempt(() => step(hand, kept), place);
      if (isWrong) hand.buy(right.qty, right.cost, { day: right.day, instead: wrong });
      expectLayersAgree(room);
      const before = booksOf(room);
      // Settling again from the start must change nothing; otherwise the figures would depend on
      // how often it ran.
      hand.liveAgain();
      expect(booksOf(room)).toEqual(before);
      // What was put right can be taken back itself.
      for (const [place, takeBack] of [...kept].reverse()) attempt(takeBack, place);
      expectLayersAgree(room);
      const after = booksOf(room);
      results.push({
        ...before,
        after: [...Object.values(after.accounts), ...after.shelves.flat()],
        refused: refused.join(),
      });
    }
    /** The largest difference between two lists of figures. */
    const gap = (listOf: (books: (typeof results)[number]) => number[]) => {
      // The room with the mistake ran first, so its list is `put`. A figure missing there becomes
      // NaN, which makes the limit fail instead of passing unseen.
      const [put = [], never = []] = results.map(listOf);
      return Math.max(...never.map((one, place) => Math.abs(one - Number(put[place]))));
    };
    const told = JSON.stringify(results, null, 1);
    // The figures can be compared only if both rooms turned away the same steps; otherwise their
    // histories differ.
    expect(results[0]?.refused, told).toBe(results[1]?.refused);
    const figures = ({ accounts, shelves, sold, lines }: (typeof results)[number]) =>
      [Object.values(accounts), ...shelves, sold, lines].flat();
    // Small gaps in minor units are allowed because shares of a cost are rounded, and averages are
    // rounded more often. The message prints the books of both rooms.
    expect(gap(figures), told).toBeLessThan(method === 'WAC' ? 12 : 6);
    // An average also depends on the order in which things came, and that is another one.
    expect(
      gap(({ after }) => after),
      told,
    ).toBeLessThan(method === 'WAC' ? 300 : 6);
  },
);

test('a purchase that went into a thousand sales is taken back in steps, between which others are served', async () => {
  const room = await openStockroom('FIFO');
  const { call } = room;
  const hand = hands(room);
  const takeBack = hand.buy(2000, 1000);
  for (let sold = 0; sold < 1000; sold++) hand.sell(1);
  hand.buy(2000, 1100);
  takeBack();
  let steps = 0;
  // Taking the purchase back does not settle all the sales in its own transaction. The loop does
  // the rest step by step until nothing unsettled is found.
  for (; nextUnsettled(call.book) !== undefined; steps++) settleNext(call);
  expect(steps).toBeGreaterThan(1);
  // The thousand sold now cost 1,100 each from the second purchase, and its other thousand remain
  // in stock at the same price.
  expect(booksOf(room).accounts).toEqual({ 1200: 1000 * 1100, 5000: 1000 * 1100 });
});
