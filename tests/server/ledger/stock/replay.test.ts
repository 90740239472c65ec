/*
 * Checks replay against two yardsticks over random histories. invent draws a history from a seed,
 * live runs it through replay and applies later corrections to what was already recorded, and
 * storekeeper reckons the same history piece by piece. The first test compares those two; the
 * second compares a run with restarts to one without, so the written state has to hold whatever
 * replay needs to go on.
 */
import { expect, test } from 'vitest';
import {
  corrected,
  type Happening,
  readState,
  replay,
  type State,
  writeState,
} from '../../../../server/ledger/stock/replay.ts';
import type { Goods } from '../../../../server/ledger/stock/some-goods.ts';
import { dice } from '../../../fakes/dice.ts';
import { storekeeper } from './storekeeper.ts';

const METHODS = ['FIFO', 'LIFO', 'WAC'] as const;
/** `SEEDS=50000` tries as many. */
const SEEDS = Number(process.env.SEEDS ?? 300);
const PIECE = 10_000n;
/** Costs are counted in thousandths of a coin, so that no rounding hides a coin. */
const COIN = 1000;

/** Lives through a history. Where it is interrupted, it goes on from what was written down. */
function live(method: string, history: readonly Happening[], isInterrupted = () => false): Done[] {
  // Its length is also the place reached in the history: rest and coming both slice from it, so an
  // entry has to be pushed before the next happening is asked for.
  const done: Done[] = [];
  const future = {
    firstPrice: history.find(({ price }) => price && price.costMinor > 0n)?.price,
    *coming({ placeId }: Happening) {
      // The happening in work is not in done yet, hence one more to skip it. A count at the same
      // place ends the view, as it does for storekeeper.
      for (const one of history.slice(done.length + 1)) {
        if (one.placeId !== placeId) continue;
        if (one.kind === 'counted') return;
        if (one.kind === 'bought' || (one.kind === 'moved' && one.qty > 0n)) yield one;
      }
    },
  };
  function* rest() {
    for (const one of history.slice(done.length)) {
      // invent leaves goods empty, and the recorded parts, corrections included, are filled in
      // only when the return is reached. Only sales and purchases are given back, so the id finds
      // one entry although both sides of a transfer share theirs.
      const goods = done.find(({ id }) => id === one.of?.id)?.parts ?? [];
      yield one.of ? { ...one, of: { ...one.of, goods } } : one;
    }
  }
  let state: State = { shelves: {} };
  while (done.length < history.length) {
    for (const { happening, later = [], qty, costMinor, parts } of replay(method, state, rest(), future)) {
      done.push({ id: happening.id, qty, costMinor, parts });
      for (const correction of later) {
        const sale = done.find(({ id }) => id === correction.id) as Done;
        // What leaves has a cost below zero, so a sale that turns out dearer by 5 goes from -20 to
        // -25.
        sale.costMinor -= correction.moreMinor;
        sale.parts = corrected(sale.parts, correction);
      }
      // Both sides of a transfer are one.
      const isWhole = happening.kind !== 'moved' || happening.qty > 0n;
      if (isWhole && isInterrupted()) break;
    }
    // Progress is kept in the object that replay was handed, and only what survives writing and
    // reading reaches the next pass.
    state = readState(writeState(state));
  }
  return done;
}

interface Done extends Goods {
  readonly id: string;
  costMinor: bigint;
  parts: readonly Goods[];
}

/** What may happen to a product in two places. */
function invent(seed: number): Happening[] {
  const { below, pick } = dice(seed * 7919 + 3);
  const history: Happening[] = [];
  const returned = new Map<string, bigint>();
  for (let at = 1; at <= 40; at++) {
    const [id, placeId, qty] = [`${at}`, pick(['shop', 'shop', 'godown']), BigInt(1 + below(6)) * PIECE];
    const common = { id, placeId, at };
    const cost = (some: bigint) => ({ qty: some, costMinor: (some / PIECE) * BigInt((30 + below(90)) * COIN) });
    const earlier = (kind: string) => history.filter((one) => one.kind === kind && !one.of);
    const back = (first: Happening | undefined) => {
      if (!first) return undefined;
      const all = first.qty < 0n ? -first.qty : first.qty;
      const before = returned.get(first.id) ?? 0n;
      // Of 5 pieces sold with 3 already back, a wish for 4 gives 2, with before at 3; the next
      // wish gives nothing.
      const some = qty < all - before ? qty : all - before;
      returned.set(first.id, before + some);
      return some > 0n ? { some, of: { id: first.id, at: first.at, goods: [], before } } : undefined;
    };
    const chance = below(20);
    if (chance < 5) history.push({ ...common, kind: 'bought', qty: 2n * qty, price: cost(2n * qty) });
    else if (chance < 11) history.push({ ...common, kind: 'sold', qty: -qty });
    else if (chance < 13) {
      const other = placeId === 'shop' ? 'godown' : 'shop';
      // The side that leaves comes first and the arriving one directly after it; live needs this
      // order to stop only after whole transfers.
      history.push({ ...common, kind: 'moved', qty: -qty }, { ...common, kind: 'moved', placeId: other, qty });
    } else if (chance < 15) {
      const given = back(pick(earlier('sold')));
      if (given) history.push({ ...common, kind: 'sold', qty: given.some, of: given.of });
    } else if (chance < 16) {
      const first = pick(earlier('bought'));
      const given = back(first);
      // Goods go back to the supplier from where they were bought, under the kind of a sale. Only
      // the field of tells them apart, which is why earlier skips whatever has one.
      if (given) history.push({ ...common, placeId: first.placeId, kind: 'sold', qty: -given.some, of: given.of });
    } else if (chance < 18) history.push({ ...common, kind: 'changed', qty: pick([qty, -qty]) });
    else if (chance < 19) history.push({ ...common, kind: 'counted', qty: qty + PIECE });
    else history.push({ ...common, kind: 'priced', qty: 0n, price: cost(PIECE) });
  }
  return history;
}

test.for(METHODS)('%s: a storekeeper who lives through it piece by piece finds the same costs', (method) => {
  for (let seed = 0; seed < SEEDS; seed++) {
    const history = invent(seed);
    const done = live(method, history);
    for (const [at, told] of storekeeper(method, history).entries()) {
      const { qty, costMinor } = done[at] as Done;
      const where = `seed ${seed}, ${at}: ${history[at]?.kind}`;
      expect(Number(qty) / Number(PIECE), where).toBe(told.pieces);
      // storekeeper values what leaves when it is read, so later deliveries are already in it.
      // Half a coin is left for rounding.
      expect(Math.abs(Number(costMinor) - told.worth), where).toBeLessThan(COIN / 2);
    }
  }
});

test.for(METHODS)('%s: whoever is interrupted goes on as if nothing had been', (method) => {
  for (let seed = 0; seed < SEEDS; seed++) {
    const { below } = dice(seed + 1);
    const history = invent(seed);
    expect(
      live(method, history, () => below(5) === 0),
      `seed ${seed}`,
    ).toEqual(live(method, history));
  }
});
