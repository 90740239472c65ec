import { add, costOfSome, type Goods, noGoods, type Sums, take, totalOf } from './some-goods.ts';

/**
 * What goods cost follows from what happened to them, in the order in which it happened:
 *
 * 1. Everything has a moment, and what was taken back never happened.
 * 2. What comes costs what its paper says, and what leaves costs what it had come for, by the method of the business.
 * 3. What leaves before it came is taken from what comes next.
 * 4. What comes back is worth what it had cost.
 * 5. A count says what lies there: what is more was found, what is less is lost.
 *
 * In whole units of money, where the first goods leave first:
 *
 *     bought 10 at 100     1,000   10 lie there, worth 1,000
 *     sold 4                -400   6 lie there, worth 600
 *     sold 8                -860   those 6 for 600, and 2 of the next 5 for 260
 *     bought 5 at 130        650   3 lie there, worth 390
 *     1 of the 8 is back     130   what left last comes back first: 4 lie there, worth 520
 *     counted 3             -130   one is lost
 */
export interface Happening {
  /** The document. All that it does with a product in one place is one happening. */
  readonly id: string;
  readonly placeId: string;
  /** Nothing else happened to the product at this moment. */
  readonly at: number;
  readonly kind: Kind;
  /** In ten-thousandths: what came, or below zero what left. Of a count, what lay there. */
  readonly qty: bigint;
  /** What so many of them cost, as far as the document itself says it. */
  readonly price?: Goods | undefined;
  /** The document whose goods come back, or go back. */
  readonly of?: Earlier | undefined;
}

/**
 * A transfer moves goods twice: first it takes them. What was found or broke is a change by hand, without a count. A price is typed,
 * and holds until some are bought.
 */
type Kind = 'bought' | 'sold' | 'moved' | 'changed' | 'counted' | 'priced';

export interface Earlier {
  readonly id: string;
  readonly at: number;
  /** What it had moved, as the book has it. */
  readonly goods: readonly Goods[];
  /** How many of them were back before. */
  readonly before: bigint;
}

/** What is known of the time after a happening. */
export interface Future<Known extends Happening = Happening> {
  /** What is bought or moved to its place after it, until somebody counts there. What is moved tells no price. */
  coming(after: Known): Iterable<Arrival>;
  /** The first price that was ever paid or typed. What left before that cost as much. */
  readonly firstPrice?: Goods | undefined;
}

export type Arrival = Pick<Happening, 'id' | 'qty' | 'price'>;

/** What a happening has changed. */
export interface Lived<Known extends Happening = Happening> extends Goods {
  readonly happening: Known;
  /** Its goods, apart where they had come at different prices. */
  readonly parts: readonly Goods[];
  /** How much more earlier sales have cost, which had sold these goods before they were moved here. */
  readonly later?: readonly Correction[];
}

export interface Correction {
  readonly id: string;
  /** Which of its parts. */
  readonly part: number;
  readonly moreMinor: bigint;
}

/** How a product lies on its shelves, with all that the next happenings have to know of the past. */
export interface State {
  readonly shelves: Record<string, Shelf>;
  /** What the last that were bought had cost, or what was typed while none were. */
  price?: Goods | undefined;
  isBought?: boolean;
  /** The last that left. */
  left?: Goods | undefined;
}

interface Shelf {
  /** Goods that came together; those that leave next stand first. With an average cost there is one for all. */
  readonly layers: Layer[];
  /** What has left before it came, by what brings it; '' where nothing has come yet. */
  readonly owed: Owed[];
  /** When the first of what never came has left. If something comes after all, it begins there. */
  lackedAt?: number | undefined;
  /** What the last count had missed. */
  lost: readonly Layer[];
  /** A rest of cost for which no goods are left. The next that come bear it, or it is lost with a count. */
  restMinor: bigint;
}

interface Layer extends Sums {
  readonly from: string;
  readonly at: number;
}

interface Owed extends Sums {
  readonly by: string;
  /** The sale that has had them, and as which part, if they are moved here: it gets their cost only then. */
  readonly to?: Pick<Correction, 'id' | 'part'>;
}

export const writeState = (state: State): string =>
  JSON.stringify(state, (_, value: unknown) => (typeof value === 'bigint' ? `${value}n` : value));

export const readState = (text: string): State =>
  JSON.parse(text, (_, value: unknown) =>
    typeof value === 'string' && /^-?\d+n$/.test(value) ? BigInt(value.slice(0, -1)) : value,
  );

/** Goes on from a state, which it changes, and says of each happening what it was worth. Whoever stops can go on later. */
export function* replay<Known extends Happening>(
  method: string,
  state: State,
  happenings: Iterable<Known>,
  future: Future<Known>,
): Generator<Lived<Known>> {
  const storekeeper = new Storekeeper(method, state, future);
  for (const happening of happenings) yield storekeeper.live(happening);
}

class Storekeeper<Known extends Happening> {
  readonly #method: string;
  readonly #state: State;
  readonly #future: Future<Known>;
  /** What documents have moved in this run. */
  readonly #goodsOf = new Map<string, readonly Goods[]>();
  /** What will come to a place, once somebody has asked for it. */
  readonly #coming = new Map<string, Arrival[]>();

  constructor(method: string, state: State, future: Future<Known>) {
    this.#method = method;
    this.#state = state;
    this.#future = future;
  }

  live(happening: Known): Lived<Known> {
    const { kind, qty, id } = happening;
    if (kind === 'priced') return this.#price(happening);
    if (kind === 'counted') return this.#count(happening);
    const lived = qty > 0n ? this.#come(happening) : this.#leave(happening);
    this.#goodsOf.set(id, lived.parts);
    return lived;
  }

  #price(happening: Known): Lived<Known> {
    if (!this.#state.isBought) this.#state.price = happening.price;
    return { happening, ...noGoods(), parts: [] };
  }

  #come(happening: Known): Lived<Known> {
    const { placeId, kind, qty, price, of } = happening;
    const shelf = this.#shelf(placeId);
    if (kind === 'bought' || kind === 'moved') return this.#arrive(shelf, happening);
    // What was sold and never came had been there.
    const there = takeOwed(shelf, qty);
    const left = qty - there.qty;
    const parts = of ? backOf(this.#goodsOf.get(of.id) ?? of.goods, of.before, left) : [this.#find(shelf, left, price)];
    for (const part of parts) this.#put(shelf, this.#layer(happening, part));
    return told(happening, there.qty > 0n ? [there, ...parts] : parts);
  }

  /** Goods come at a cost of their own. Those that were sold before go to whoever has had them. */
  #arrive(shelf: Shelf, happening: Known): Lived<Known> {
    const { id, placeId, kind, qty } = happening;
    const all = happening.price ?? totalOf(this.#goodsOf.get(id) ?? []);
    if (kind === 'bought' && all.costMinor > 0n) Object.assign(this.#state, { price: all, isBought: true });
    const coming = this.#coming.get(placeId);
    if (coming?.[0]?.id === id) coming.shift();
    const left = { ...all };
    const later: Correction[] = [];
    for (const owed of shelf.owed.filter(({ by }) => by === id)) {
      const own = !owed.to ? owed : some(all, all.qty - left.qty, owed.qty);
      add(left, -own.qty, -own.costMinor);
      if (!owed.to || own.costMinor === owed.costMinor) continue;
      const correction = { ...owed.to, moreMinor: own.costMinor - owed.costMinor };
      later.push(correction);
      const known = this.#goodsOf.get(owed.to.id);
      if (known) this.#goodsOf.set(owed.to.id, corrected(known, correction));
    }
    shelf.owed.splice(0, shelf.owed.length, ...shelf.owed.filter(({ by }) => by !== id));
    const there = takeOwed(shelf, left.qty);
    const rest = { qty: left.qty - there.qty, costMinor: left.costMinor - there.costMinor };
    this.#put(shelf, this.#layer(happening, rest));
    return { happening, qty, costMinor: all.costMinor, parts: [all], later };
  }

  #leave(happening: Known): Lived<Known> {
    const { placeId, kind, of } = happening;
    const qty = -happening.qty;
    const shelf = this.#shelf(placeId);
    const parts: Goods[] = this.#take(shelf, qty, of);
    if (totalOf(parts).qty < qty) this.#borrow(shelf, happening, parts);
    if (kind !== 'moved') this.#state.left = totalOf(parts);
    return told(happening, parts, -1n);
  }

  #count(happening: Known): Lived<Known> {
    const { placeId, qty, price } = happening;
    const shelf = this.#shelf(placeId);
    const there = takeOwed(shelf);
    const more = qty - totalOf(shelf.layers).qty;
    // What turns up again that the last count had missed is what it was.
    const found: (Goods & Partial<Layer>)[] = take(shelf.lost.toReversed(), more);
    const others = more - totalOf(found).qty;
    if (others > 0n) found.push(this.#find(shelf, others, price));
    shelf.lost = this.#take(shelf, -more);
    const lost = totalOf(shelf.lost);
    if (lost.qty > 0n) this.#state.left = lost;
    const rest = shelf.restMinor;
    shelf.restMinor = 0n;
    for (const part of found) this.#put(shelf, this.#layer(happening, part));
    this.#coming.delete(placeId);
    shelf.lackedAt = undefined;
    if (price && !this.#state.isBought) this.#state.price ??= price;
    const { costMinor } = totalOf([there, ...found]);
    return { happening, qty: more + there.qty, costMinor: costMinor - lost.costMinor - rest, parts: [] };
  }

  #shelf(placeId: string): Shelf {
    const { shelves } = this.#state;
    shelves[placeId] ??= { layers: [], owed: [], lost: [], restMinor: 0n };
    return shelves[placeId];
  }

  /** Goods that come now. Those that a count had missed have been there. What comes back goes first again. */
  #layer({ id, at, of }: Known, part: Goods & Partial<Layer>): Layer {
    const since = of ? (this.#method === 'LIFO' ? of.at : 0) : at;
    return { from: id, at: since, ...part };
  }

  /** Puts goods where they leave in their turn. */
  #put(shelf: Shelf, { qty, costMinor, ...layer }: Layer): void {
    const { layers } = shelf;
    const cost = costMinor + shelf.restMinor;
    shelf.restMinor = qty > 0n ? 0n : cost;
    if (qty === 0n) return;
    const [first] = layers;
    if (this.#method === 'WAC' && first) {
      add(first, qty, cost);
      return;
    }
    const isNext = ({ at }: Layer) => (this.#method === 'LIFO' ? at <= layer.at : at >= layer.at);
    const place = layers.findIndex(isNext);
    layers.splice(place < 0 ? layers.length : place, 0, { ...layer, qty, costMinor: cost });
  }

  /** Takes what is there, by the method. What goes back is first of the goods that it is about. */
  #take(shelf: Shelf, qty: bigint, of?: Earlier): Layer[] {
    const { layers } = shelf;
    const [first] = layers;
    if (of && this.#method === 'WAC') {
      // They leave at the cost at which they came, so the average is again what it was before them.
      const own = totalOf(backOf(this.#goodsOf.get(of.id) ?? of.goods, of.before, qty));
      if (first && own.qty === qty && first.qty > qty && first.costMinor >= own.costMinor) {
        add(first, -own.qty, -own.costMinor);
        return [{ ...first, ...own }];
      }
    }
    const isOwn = ({ from }: Layer) => from === of?.id;
    const inOrder = of ? [...layers.filter(isOwn), ...layers.filter((layer) => !isOwn(layer))] : layers;
    const parts = take(inOrder, qty);
    for (const [at, part] of parts.entries()) add(inOrder[at] as Layer, -part.qty, -part.costMinor);
    if (of) layers.splice(0, layers.length, ...layers.filter((layer) => layer.qty > 0n));
    while (layers[0]?.qty === 0n) layers.shift();
    return parts;
  }

  /** Takes the rest of what leaves before it has come, from what comes next. If nothing does, it costs as much as the last. */
  #borrow(shelf: Shelf, happening: Known, parts: Goods[]): void {
    const { id, placeId, kind, at } = happening;
    const { price = this.#future.firstPrice } = this.#state;
    const expected = (qty: bigint) => ({ qty, costMinor: price ? costOfSome(price, qty) : 0n });
    let missing = -happening.qty - totalOf(parts).qty;
    const owe = (by: string, goods: Goods, to?: Owed['to']) => {
      const known = to ? undefined : shelf.owed.find((one) => one.by === by);
      if (known) add(known, goods.qty, goods.costMinor);
      else shelf.owed.push({ by, ...goods, ...(to && { to }) });
      parts.push(goods);
      missing -= goods.qty;
    };
    if (!this.#coming.has(placeId)) this.#coming.set(placeId, [...this.#future.coming(happening)]);
    for (const arrival of this.#coming.get(placeId) ?? []) {
      // What is moved on before it came could have been moved there and back.
      if (!arrival.price && kind === 'moved') continue;
      const lent = totalOf(shelf.owed.filter(({ by }) => by === arrival.id)).qty;
      let free = arrival.qty - lent;
      if (free > missing) free = missing;
      if (free === 0n) continue;
      if (arrival.price) owe(arrival.id, some(arrival.price, lent, free));
      else owe(arrival.id, expected(free), { id, part: parts.length });
      if (missing === 0n) return;
    }
    shelf.lackedAt ??= at;
    owe('', expected(missing));
  }

  /** What turns up costs as much as others: those beside it, or elsewhere, or the last that left. */
  #find(shelf: Shelf, qty: bigint, price: Goods | undefined): Goods {
    const everywhere = Object.values(this.#state.shelves).flatMap(({ layers }) => layers);
    const { left, price: bought = this.#future.firstPrice } = this.#state;
    const others =
      price ?? [totalOf(shelf.layers), totalOf(everywhere), left, bought].find((one) => one && one.costMinor > 0n);
    return { qty, costMinor: others ? costOfSome(others, qty) : 0n };
  }
}

const told = <Known extends Happening>(happening: Known, parts: readonly Goods[], sign = 1n): Lived<Known> => {
  const { qty, costMinor } = totalOf(parts);
  return { happening, parts, qty: sign * qty, costMinor: sign * costMinor };
};

/** Some of the goods that are taken one after the other. */
const some = (goods: Goods, before: bigint, qty: bigint): Goods => ({
  qty,
  costMinor: costOfSome(goods, before + qty) - costOfSome(goods, before),
});

/** What has left and never came, or some of it. */
function takeOwed({ owed }: Shelf, most?: bigint): Goods {
  const at = owed.findIndex(({ by }) => by === '');
  const never = owed[at];
  if (!never) return noGoods();
  const qty = most !== undefined && most < never.qty ? most : never.qty;
  const goods = { qty, costMinor: costOfSome(never, qty) };
  add(never, -goods.qty, -goods.costMinor);
  if (never.qty === 0n) owed.splice(at, 1);
  return goods;
}

/** The goods of a sale with what it got to know later. */
export const corrected = (parts: readonly Goods[], { part, moreMinor }: Correction): readonly Goods[] =>
  parts.map((one, at) => (at === part ? { ...one, costMinor: one.costMinor + moreMinor } : one));

/** Of what had left, the last comes back first. */
function backOf(goods: readonly Goods[], before: bigint, qty: bigint): Goods[] {
  const back: Goods[] = [];
  for (const part of goods.toReversed()) {
    const gone = before < part.qty ? before : part.qty;
    const free = part.qty - gone < qty ? part.qty - gone : qty;
    if (free > 0n) back.push(some(part, gone, free));
    before -= gone;
    qty -= free;
  }
  return back;
}
