import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';

/** Some goods and what they had cost. */
export interface Goods {
  readonly qty: bigint;
  readonly costMinor: bigint;
}

type Sums = { -readonly [field in keyof Goods]: Goods[field] };

/** A movement of one product. */
export interface Step {
  /** In the order in which they were written. */
  readonly at: number;
  readonly id: string;
  readonly placeId: string;
  readonly date: string;
  readonly type: string;
  readonly qty: bigint;
  /** What the book says that it is worth, with the sign of the quantity. */
  readonly worthMinor: bigint;
  readonly unitCostMinor: bigint;
  /** Whether the document itself gives the cost, as a purchase does, so that it doesn't follow from the stock. */
  readonly hasOwnCost: boolean;
  /** Whether it corrects an opening stock whose quantity was typed wrongly, or takes such a correction back. */
  readonly correctsOpening?: boolean;
  /** Whether it takes a count back: then nobody had counted. */
  readonly takesCountBack?: boolean;
  /** Whether it was found before anybody had said what it costs. */
  readonly isUncosted?: boolean;
  readonly sourceId: string;
  /** The document of which all or a part is undone, and the one that gives its goods back, if they come back. */
  readonly undone?: string | undefined;
  readonly drawnBy: string;
  /** For goods that a transfer brings: the movement that took them from the other place. */
  readonly cameBy?: string | undefined;
  /** Of a purchase. */
  readonly supplierId?: string | undefined;
  /** Of a purchase that was taken back: the one that really came, or `nothing`, as far as somebody has said it. */
  readonly replacedBy?: string | undefined;
}

/** Goods that came together. A layer below zero stands for goods that were sold before any came. */
export interface Layer extends Sums {
  readonly placeId: string;
  readonly day: string;
  readonly sourceId: string;
  /** Tells layers of the same day apart: the lower one came first. */
  readonly no: number;
}

/** What a document took from a layer, as far as it isn't back; below zero, what a return gave back to it. */
interface Draw extends Sums {
  readonly sourceId: string;
  readonly stepId: string;
  readonly layer: Layer;
}

export interface Lived {
  /** What each movement is worth, with the sign of its quantity. */
  readonly worth: ReadonlyMap<string, bigint>;
  readonly layers: readonly Layer[];
  readonly draws: readonly Draw[];
  /** By movement, its goods that were sold before they came and are still missing, at the cost that is expected. */
  readonly ahead: ReadonlyMap<string, Goods>;
}

export interface Terms {
  readonly method: string;
  /** What lay on the shelves before the first of the movements. */
  readonly known: readonly Layer[];
  /** The unit cost of the last purchase or production before the movements; zero if there was none. */
  readonly boughtMinor: bigint;
  /** The product's own cost price at the time of a movement, which holds until any was bought. */
  typedMinor(at: number): bigint;
  /** The last goods that left before the movements. */
  leftBefore(qty: bigint): Goods;
}

/**
 * Goes through the movements of a product and says what each should have cost. If goods were moved to another place before they
 * had come, their cost is known only at the end, so it goes through all again.
 */
export function liveThrough(steps: readonly Step[], terms: Terms): Lived {
  let lived = liveOnce(steps, terms);
  for (let more = MOST; more > 0; more--) {
    const { worth } = lived;
    if (steps.every(({ id, cameBy }) => !cameBy || worth.get(id) === -(worth.get(cameBy) ?? 0n))) break;
    lived = liveOnce(steps, terms, worth);
  }
  return lived;
}

/** The most repeats. Where goods were moved back and forth before any had come, the cost may only come close. */
const MOST = 20;

function liveOnce(
  steps: readonly Step[],
  { method, known, boughtMinor, typedMinor, leftBefore }: Terms,
  worthBefore?: ReadonlyMap<string, bigint>,
): Lived {
  const isAveraged = method === 'WAC';
  const worth = new Map<string, bigint>();
  const layers = known.map((layer) => ({ ...layer }));
  const shelves = new Map<string, ShelfThen>();
  const draws: Draw[] = [];
  const drawsOf = new Map<string, Draw[]>();
  const brought = new Map<string, Sums>();
  const left: Step[] = [];
  const undone = new Set<string>();
  let isBought = boughtMinor > 0n;
  let lastCostMinor = boughtMinor;
  const firstMinor = steps.find(isCosting)?.unitCostMinor ?? typedMinor(Number.POSITIVE_INFINITY);

  const shelfAt = (placeId: string) =>
    getOr(shelves, placeId, () => {
      const open = layers.filter((layer) => layer.placeId === placeId && layer.qty > 0n);
      open.sort((one, other) => one.day.localeCompare(other.day) || one.no - other.no);
      return { open, ahead: [], restMinor: 0n };
    });
  // Also places where nothing has moved since: `costOfComing` may need the cost of their goods.
  for (const { placeId } of known) shelfAt(placeId);
  const atLast = (qty: bigint) => divRound(lastCostMinor * qty, QTY_SCALE);

  function addLayer(placeId: string, day: string, sourceId: string): Layer {
    const layer = { placeId, day, sourceId, no: (layers.at(-1)?.no ?? 0) + 1, qty: 0n, costMinor: 0n };
    layers.push(layer);
    return layer;
  }

  function addDraw(draw: Draw): void {
    draws.push(draw);
    getOr(drawsOf, draw.sourceId, () => []).push(draw);
    const { short, ahead } = shelfAt(draw.layer.placeId);
    if (draw.layer === short) ahead.push(draw);
  }

  function moveDraw(draw: Draw, { qty, costMinor }: Goods, layer: Layer, cost: bigint): void {
    add(draw, -qty, -costMinor);
    addDraw({ ...draw, layer, qty, costMinor: cost });
  }

  /** The goods on a shelf as they leave. Where a document is undone, what it gave back goes first, then its own. */
  function* openParts({ placeId, undone, drawnBy }: Taking): Generator<Part> {
    const { open } = shelfAt(placeId);
    if (!undone) {
      for (let at = 0; at < open.length; at++) {
        const layer = open.at(method === 'LIFO' ? -1 - at : at) as Layer;
        yield { layer, qty: layer.qty, costMinor: layer.costMinor };
      }
      return;
    }
    const given = new Map<Layer, Sums>();
    for (const { layer, qty, costMinor } of isAveraged ? [] : (drawsOf.get(undone) ?? [])) {
      if (qty < 0n && layer.placeId === placeId && layer.qty > 0n) add(getOr(given, layer, noGoods), -qty, -costMinor);
    }
    for (const [layer, { qty, costMinor }] of given) {
      const [part = layer] = take([layer], qty);
      const back = part.qty < layer.qty && costMinor <= layer.costMinor ? { qty: part.qty, costMinor } : part;
      given.set(layer, { qty: back.qty, costMinor: back.costMinor });
      yield { layer, qty: back.qty, costMinor: back.costMinor };
    }
    const drawn = new Set((drawsOf.get(drawnBy) ?? []).map(({ layer }) => layer));
    const isOwn = (layer: Layer) => layer.sourceId === undone || drawn.has(layer);
    const inOrder = method === 'LIFO' ? open.toReversed() : open;
    for (const layer of [...inOrder.filter(isOwn), ...inOrder.filter((one) => !isOwn(one))]) {
      const { qty, costMinor } = given.get(layer) ?? noGoods();
      if (layer.qty > qty) yield { layer, qty: layer.qty - qty, costMinor: layer.costMinor - costMinor };
    }
  }

  /** What was sold of the goods that a document had brought, the last first. */
  function* soldOf({ placeId, undone }: Taking): Generator<Part> {
    for (const part of lastOf(draws)) {
      const { layer } = part;
      const isOwn = layer.placeId === placeId && layer.qty >= 0n && (isAveraged || layer.sourceId === undone);
      if (isOwn) yield part;
    }
  }

  function costOfNext(step: Step): bigint {
    const parts = take(openParts(step), -step.qty);
    if (step.undone) parts.push(...take(soldOf(step), -step.qty - totalOf(parts).qty));
    const { qty, costMinor } = totalOf(parts);
    // Missing goods cost as much as the last that were bought.
    return (costMinor > 0n ? costMinor : 0n) + atLast(-step.qty - qty);
  }

  function costOfLeaving(step: Step): bigint {
    const { placeId, type, undone } = step;
    if (step.hasOwnCost) return -step.worthMinor;
    const qty = -step.qty;
    const cost = costOfNext(step);
    const came = undone && type !== 'adjustment' && isAveraged && brought.get(undone);
    const { open, short } = shelfAt(placeId);
    const all = totalOf(open);
    if (!came || all.qty + (short?.qty ?? 0n) <= qty) return cost;
    // They leave at the cost at which they came, so the average is again what it was before them.
    const own = costOfSome(came, qty);
    return own <= all.costMinor ? own : cost;
  }

  function costOfComing(step: Step): bigint {
    const { placeId, type, qty, worthMinor, undone, cameBy, hasOwnCost } = step;
    if (hasOwnCost) return worthMinor;
    if (cameBy) return -((worthBefore ?? worth).get(cameBy) ?? -worthMinor);
    const back = totalOf(undone ? take(lastOf(drawsOf.get(undone)), qty) : []);
    if (type !== 'adjustment' || back.qty === qty) return back.costMinor;
    if (worthMinor === 0n && !step.isUncosted) return 0n;
    // What was found costs as much as the others there, or elsewhere, or as the last that left.
    const more = qty - back.qty;
    const here = totalOf(shelfAt(placeId).open);
    const all = totalOf([...shelves.values()].flatMap(({ open }) => open));
    const others = [here, all].find(({ costMinor }) => costMinor > 0n) ?? lastToLeave(more);
    if (others) return back.costMinor + costOfSome(others, more);
    return lastCostMinor > 0n || step.isUncosted ? atLast(qty) : worthMinor;
  }

  function lastToLeave(qty: bigint): Goods | undefined {
    const all = noGoods();
    for (let at = left.length - 1; at >= 0 && all.qty < qty; at--) {
      const step = left[at] as Step;
      if (!undone.has(step.sourceId)) add(all, -step.qty, -(worth.get(step.id) ?? 0n));
    }
    if (all.qty < qty) {
      const before = leftBefore(qty - all.qty);
      add(all, before.qty, before.costMinor);
    }
    return all.costMinor > 0n ? all : undefined;
  }

  function put(layer: Layer, qty: bigint, costMinor: bigint): void {
    const shelf = shelfAt(layer.placeId);
    const wasOpen = layer.qty > 0n;
    add(layer, qty, costMinor);
    if (layer === shelf.short || wasOpen) return;
    layer.costMinor += shelf.restMinor;
    shelf.restMinor = 0n;
    const isBefore = ({ day, no }: Layer) => (day === layer.day ? no < layer.no : day < layer.day);
    shelf.open.splice(shelf.open.findLastIndex(isBefore) + 1, 0, layer);
  }

  function takeFrom(layer: Layer, qty: bigint, costMinor: bigint): void {
    const shelf = shelfAt(layer.placeId);
    add(layer, -qty, -costMinor);
    if (layer === shelf.short || layer.qty > 0n) return;
    shelf.open.splice(shelf.open.indexOf(layer), 1);
    shelf.restMinor += layer.costMinor;
    layer.costMinor = 0n;
  }

  /** Adds a difference in cost to the goods that leave next. On an empty shelf it waits for the next that come. */
  function changeShelf(placeId: string, more: bigint): void {
    const shelf = shelfAt(placeId);
    const next = shelf.open.at(method === 'LIFO' ? -1 : 0);
    if (next) next.costMinor += more;
    else shelf.restMinor += more;
  }

  function bringIn({ id: stepId, placeId, date, sourceId, undone, drawnBy, ...step }: Step, value: bigint): void {
    const { open } = shelfAt(placeId);
    const parts = undone ? take(lastOf(drawsOf.get(undone)), step.qty) : [];
    const total = totalOf(parts);
    const [missing, rest] = [step.qty - total.qty, value - total.costMinor];
    const layerOf = (day: string) => (isAveraged && open[0]) || addLayer(placeId, day, sourceId);
    for (const [at, { draw, layer, qty, costMinor }] of parts.entries()) {
      if (draw) add(draw, -qty, -costMinor);
      const isBack = layer.placeId === placeId && (layer.qty < 0n || !isAveraged);
      const target = isBack ? layer : layerOf(layer.day);
      const cost = missing === 0n && at === parts.length - 1 ? costMinor + rest : costMinor;
      put(target, qty, cost);
      // Notes what a return gave back, in case the return itself is taken back.
      if (drawnBy === sourceId && undone !== sourceId) {
        addDraw({ sourceId, stepId, layer: target, qty: -qty, costMinor: -cost });
      }
    }
    if (missing > 0n) put(layerOf(date), missing, rest);
    coverSoldAhead(placeId);
  }

  function takeOut(step: Step, value: bigint): void {
    const { placeId, date, sourceId, id: stepId } = step;
    const shelf = shelfAt(placeId);
    const shortOne = () => {
      shelf.short ??= addLayer(placeId, date, sourceId);
      return shelf.short;
    };
    const qty = -step.qty;
    if (step.undone) {
      // Goods of the undone document that were sold already count as sold before they came.
      for (const { draw, layer, ...part } of take(soldOf(step), qty - totalOf(shelf.open).qty)) {
        put((isAveraged && shelf.open[0]) || layer, part.qty, part.costMinor);
        add(shortOne(), -part.qty, -part.costMinor);
        if (draw) moveDraw(draw, part, shortOne(), part.costMinor);
      }
    }
    const parts = take(openParts(step), qty);
    const total = totalOf(parts);
    const [missing, rest] = [qty - total.qty, -value - total.costMinor];
    if (missing > 0n) parts.push({ layer: shortOne(), qty: missing, costMinor: rest });
    for (const [at, { layer, qty, costMinor }] of parts.entries()) {
      takeFrom(layer, qty, costMinor);
      const more = missing === 0n && at === parts.length - 1 ? rest : 0n;
      addDraw({ sourceId: step.undone ? step.drawnBy : sourceId, stepId, layer, qty, costMinor: costMinor + more });
    }
    if (missing === 0n) changeShelf(placeId, -rest);
  }

  /** Assigns goods that have come to the sales that were waiting for them, which now get their real cost. */
  function coverSoldAhead(placeId: string): void {
    const { short, ahead: draws } = shelfAt(placeId);
    if (!short || short.qty >= 0n) return;
    const ahead = take(lastOf(draws), -short.qty).reverse();
    const total = totalOf(ahead);
    const [missing, rest] = [-short.qty - total.qty, -short.costMinor - total.costMinor];
    const last = ahead.at(-1);
    // Goods that came back to another place have no draw here any more, but are still missing here.
    if (missing > 0n || !last) ahead.unshift({ layer: short, qty: missing, costMinor: rest });
    else ahead[ahead.length - 1] = { ...last, costMinor: last.costMinor + rest };
    for (const { draw, ...sold } of ahead) {
      let { qty, costMinor } = sold;
      for (const part of take(openParts({ placeId, drawnBy: '' }), qty)) {
        const charged = divRound(costMinor * part.qty, qty);
        const cost = draw ? (part.costMinor > 0n ? part.costMinor : 0n) : charged;
        add(short, part.qty, charged);
        takeFrom(part.layer, part.qty, cost);
        if (draw) {
          worth.set(draw.stepId, (worth.get(draw.stepId) ?? 0n) - cost + charged);
          moveDraw(draw, { qty: part.qty, costMinor: charged }, part.layer, cost);
        }
        qty -= part.qty;
        costMinor -= charged;
      }
      if (qty > 0n) return;
    }
  }

  for (const step of steps) {
    const { id, placeId, type, qty, sourceId } = step;
    // What was sold or found before any cost was known costs as much as the first that are bought.
    if (!isBought) lastCostMinor = typedMinor(step.at) || firstMinor;
    const value = qty > 0n ? costOfComing(step) : -costOfLeaving(step);
    worth.set(id, value);
    if (qty > 0n) bringIn(step, value);
    else if (qty < 0n) takeOut(step, value);
    else changeShelf(placeId, value);
    if (qty > 0n) add(getOr(brought, sourceId, noGoods), qty, value);
    if (type === 'reversal') undone.add(sourceId);
    else if (qty < 0n && type !== 'transfer') left.push(step);
    if (!isCosting(step)) continue;
    isBought = true;
    lastCostMinor = step.unitCostMinor;
  }
  for (const [placeId, { restMinor }] of shelves) {
    if (restMinor !== 0n) addLayer(placeId, '', '').costMinor = restMinor;
  }
  const ahead = new Map<string, Sums>();
  for (const { stepId, qty, costMinor } of [...shelves.values()].flatMap((shelf) => shelf.ahead)) {
    if (qty > 0n) add(getOr(ahead, stepId, noGoods), qty, costMinor);
  }
  return { worth, layers, draws, ahead };
}

/** Whether goods that are missing cost as much as these from now on. */
const isCosting = ({ type, worthMinor }: Step): boolean =>
  type === 'purchase_receipt' || (type === 'production_receipt' && worthMinor > 0n);

interface ShelfThen {
  /** In the order in which they came. */
  readonly open: Layer[];
  /** Goods that were sold before they came, and in `ahead` what took them. */
  short?: Layer;
  readonly ahead: Draw[];
  /** A rest of cost for which no goods are left. The next that come bear it. */
  restMinor: bigint;
}

type Taking = Pick<Step, 'placeId' | 'undone' | 'drawnBy'>;

function* lastOf(draws: readonly Draw[] = []): Generator<Part> {
  for (let at = draws.length - 1; at >= 0; at--) {
    const draw = draws[at] as Draw;
    if (draw.qty > 0n) yield { draw, layer: draw.layer, qty: draw.qty, costMinor: draw.costMinor };
  }
}

/** Some of a layer, or of what was taken from one. */
interface Part extends Goods {
  readonly layer: Layer;
  readonly draw?: Draw;
}

export const costOfSome = ({ qty, costMinor }: Goods, some: bigint): bigint => divRound(costMinor * some, qty);

/** Takes so many of the goods with their share of the cost. A whole part takes all of its cost, so rounding loses nothing. */
export function take<T extends Goods>(from: Iterable<T>, wanted: bigint): T[] {
  const parts: T[] = [];
  if (wanted <= 0n) return parts;
  for (const part of from) {
    const qty = part.qty < wanted ? part.qty : wanted;
    parts.push({ ...part, qty, costMinor: costOfSome(part, qty) });
    wanted -= qty;
    if (wanted === 0n) break;
  }
  return parts;
}

export const noGoods = (): Sums => ({ qty: 0n, costMinor: 0n });

export const totalOf = (all: readonly Goods[]): Sums => ({
  qty: sum(all.map(({ qty }) => qty)),
  costMinor: sum(all.map(({ costMinor }) => costMinor)),
});

function add(goods: Sums, qty: bigint, costMinor: bigint): void {
  goods.qty += qty;
  goods.costMinor += costMinor;
}

function getOr<K, V>(all: Map<K, V>, key: K, make: () => V): V {
  const found = all.get(key);
  if (found !== undefined) return found;
  const made = make();
  all.set(key, made);
  return made;
}
