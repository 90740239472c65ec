import { divRound } from '../../../packages/shared/decimal.ts';
import type { Lived, Step, Terms } from './lived-through.ts';
import { type Draw, type Layer, type Part, Shelf } from './shelf.ts';
import { add, type Goods, noGoods, type Sums, take, totalOf } from './some-goods.ts';

/** Which goods leave: those of a place, and when a document is undone, first the goods that it is about. */
type Taking = Pick<Step, 'placeId' | 'undone' | 'drawnBy'>;

/** A product on the shelves of all places, and which document took what from where. Each movement changes it by `move`. */
export class Shelves {
  /** With an average cost a shelf has one layer for all. */
  readonly isAveraged: boolean;
  /** What each movement is worth. That of a sale changes when goods come that it had sold before. */
  readonly worth = new Map<string, bigint>();
  readonly #method: string;
  readonly #layers: Layer[];
  readonly #shelves = new Map<string, Shelf>();
  readonly #draws: Draw[] = [];
  readonly #drawsOf = new Map<string, Draw[]>();

  constructor({ method, known }: Pick<Terms, 'method' | 'known'>) {
    this.#method = method;
    this.isAveraged = method === 'WAC';
    this.#layers = known.map((layer) => ({ ...layer }));
    // Also places where nothing moves: goods that are found elsewhere may cost as much as theirs.
    for (const { placeId } of known) this.at(placeId);
  }

  at(placeId: string): Shelf {
    return getOr(this.#shelves, placeId, () => {
      const here = this.#layers.filter((layer) => layer.placeId === placeId);
      return new Shelf(here, this.#method);
    });
  }

  /** All that lies anywhere. */
  everywhere(): Goods {
    return totalOf([...this.#shelves.values()].flatMap(({ open }) => open));
  }

  /** The goods that leave next, as far as they are there. */
  next(taking: Taking, qty: bigint): Goods {
    const parts = take(this.#openParts(taking), qty);
    if (taking.undone) parts.push(...take(this.#soldOf(taking), qty - totalOf(parts).qty));
    return totalOf(parts);
  }

  /** What a document took last, which comes back first. */
  takenBy(sourceId: string | undefined, qty: bigint): Part[] {
    return sourceId ? take(lastOf(this.#drawsOf.get(sourceId)), qty) : [];
  }

  move(step: Step, value: bigint): void {
    this.worth.set(step.id, value);
    if (step.qty > 0n) this.#bringIn(step, value);
    else if (step.qty < 0n) this.#takeOut(step, value);
    else this.at(step.placeId).changeCost(value);
  }

  /** How all of it stands after the last movement. */
  end(): Lived {
    for (const [placeId, { restMinor }] of this.#shelves) {
      if (restMinor !== 0n) this.#addLayer(placeId, '', '').costMinor = restMinor;
    }
    const ahead = new Map<string, Sums>();
    for (const { stepId, qty, costMinor } of [...this.#shelves.values()].flatMap((shelf) => shelf.ahead)) {
      if (qty > 0n) add(getOr(ahead, stepId, noGoods), qty, costMinor);
    }
    return { worth: this.worth, layers: this.#layers, draws: this.#draws, ahead };
  }

  #addLayer(placeId: string, day: string, sourceId: string): Layer {
    const layer = { placeId, day, sourceId, no: (this.#layers.at(-1)?.no ?? 0) + 1, qty: 0n, costMinor: 0n };
    this.#layers.push(layer);
    return layer;
  }

  #addDraw(draw: Draw): void {
    this.#draws.push(draw);
    getOr(this.#drawsOf, draw.sourceId, () => []).push(draw);
    const { short, ahead } = this.at(draw.layer.placeId);
    if (draw.layer === short) ahead.push(draw);
  }

  #moveDraw(draw: Draw, { qty, costMinor }: Goods, layer: Layer, cost: bigint): void {
    add(draw, -qty, -costMinor);
    this.#addDraw({ ...draw, layer, qty, costMinor: cost });
  }

  /** The goods on a shelf as they leave. Where a document is undone, what it gave back goes first, then its own. */
  *#openParts({ placeId, undone, drawnBy }: Taking): Generator<Part> {
    const shelf = this.at(placeId);
    if (!undone) {
      for (const layer of shelf.leaving()) yield { layer, qty: layer.qty, costMinor: layer.costMinor };
      return;
    }
    const given = new Map<Layer, Sums>();
    for (const { layer, qty, costMinor } of this.isAveraged ? [] : (this.#drawsOf.get(undone) ?? [])) {
      if (qty < 0n && layer.placeId === placeId && layer.qty > 0n) add(getOr(given, layer, noGoods), -qty, -costMinor);
    }
    for (const [layer, { qty, costMinor }] of given) {
      const [part = layer] = take([layer], qty);
      const back = part.qty < layer.qty && costMinor <= layer.costMinor ? { qty: part.qty, costMinor } : part;
      given.set(layer, { qty: back.qty, costMinor: back.costMinor });
      yield { layer, qty: back.qty, costMinor: back.costMinor };
    }
    const drawn = new Set((this.#drawsOf.get(drawnBy) ?? []).map(({ layer }) => layer));
    const isOwn = (layer: Layer) => layer.sourceId === undone || drawn.has(layer);
    const inOrder = [...shelf.leaving()];
    for (const layer of [...inOrder.filter(isOwn), ...inOrder.filter((one) => !isOwn(one))]) {
      const { qty, costMinor } = given.get(layer) ?? noGoods();
      if (layer.qty > qty) yield { layer, qty: layer.qty - qty, costMinor: layer.costMinor - costMinor };
    }
  }

  /** What was sold of the goods that a document had brought, the last first. */
  *#soldOf({ placeId, undone }: Taking): Generator<Part> {
    for (const part of lastOf(this.#draws)) {
      const { layer } = part;
      const isOwn = layer.placeId === placeId && layer.qty >= 0n && (this.isAveraged || layer.sourceId === undone);
      if (isOwn) yield part;
    }
  }

  #bringIn({ id: stepId, placeId, date, sourceId, undone, drawnBy, ...step }: Step, value: bigint): void {
    const shelf = this.at(placeId);
    const parts = this.takenBy(undone, step.qty);
    const total = totalOf(parts);
    const [missing, rest] = [step.qty - total.qty, value - total.costMinor];
    const layerOf = (day: string) => (this.isAveraged && shelf.open[0]) || this.#addLayer(placeId, day, sourceId);
    for (const [at, { draw, layer, qty, costMinor }] of parts.entries()) {
      if (draw) add(draw, -qty, -costMinor);
      const isBack = layer.placeId === placeId && (layer.qty < 0n || !this.isAveraged);
      const target = isBack ? layer : layerOf(layer.day);
      const cost = missing === 0n && at === parts.length - 1 ? costMinor + rest : costMinor;
      shelf.put(target, { qty, costMinor: cost });
      // Notes what a return gave back, in case the return itself is taken back.
      if (drawnBy === sourceId && undone !== sourceId) {
        this.#addDraw({ sourceId, stepId, layer: target, qty: -qty, costMinor: -cost });
      }
    }
    if (missing > 0n) shelf.put(layerOf(date), { qty: missing, costMinor: rest });
    this.#coverSoldAhead(placeId);
  }

  #takeOut(step: Step, value: bigint): void {
    const { placeId, date, sourceId, id: stepId } = step;
    const shelf = this.at(placeId);
    const shortOne = () => {
      shelf.short ??= this.#addLayer(placeId, date, sourceId);
      return shelf.short;
    };
    const qty = -step.qty;
    if (step.undone) {
      // Goods of the undone document that were sold already count as sold before they came.
      for (const { draw, layer, ...part } of take(this.#soldOf(step), qty - totalOf(shelf.open).qty)) {
        shelf.put((this.isAveraged && shelf.open[0]) || layer, part);
        add(shortOne(), -part.qty, -part.costMinor);
        if (draw) this.#moveDraw(draw, part, shortOne(), part.costMinor);
      }
    }
    const parts = take(this.#openParts(step), qty);
    const total = totalOf(parts);
    const [missing, rest] = [qty - total.qty, -value - total.costMinor];
    if (missing > 0n) parts.push({ layer: shortOne(), qty: missing, costMinor: rest });
    for (const [at, part] of parts.entries()) {
      const { layer, qty, costMinor } = part;
      shelf.takeFrom(layer, part);
      const more = missing === 0n && at === parts.length - 1 ? rest : 0n;
      this.#addDraw({
        sourceId: step.undone ? step.drawnBy : sourceId,
        stepId,
        layer,
        qty,
        costMinor: costMinor + more,
      });
    }
    if (missing === 0n) shelf.changeCost(-rest);
  }

  /** Assigns goods that have come to the sales that were waiting for them, which now get their real cost. */
  #coverSoldAhead(placeId: string): void {
    const shelf = this.at(placeId);
    const { short } = shelf;
    if (!short || short.qty >= 0n) return;
    const ahead = take(lastOf(shelf.ahead), -short.qty).reverse();
    const total = totalOf(ahead);
    const [missing, rest] = [-short.qty - total.qty, -short.costMinor - total.costMinor];
    const last = ahead.at(-1);
    // Goods that came back to another place have no draw here any more, but are still missing here.
    if (missing > 0n || !last) ahead.unshift({ layer: short, qty: missing, costMinor: rest });
    else ahead[ahead.length - 1] = { ...last, costMinor: last.costMinor + rest };
    for (const { draw, ...sold } of ahead) {
      let { qty, costMinor } = sold;
      for (const part of take(this.#openParts({ placeId, drawnBy: '' }), qty)) {
        const charged = divRound(costMinor * part.qty, qty);
        const cost = draw ? (part.costMinor > 0n ? part.costMinor : 0n) : charged;
        add(short, part.qty, charged);
        shelf.takeFrom(part.layer, { qty: part.qty, costMinor: cost });
        if (draw) {
          this.worth.set(draw.stepId, (this.worth.get(draw.stepId) ?? 0n) - cost + charged);
          this.#moveDraw(draw, { qty: part.qty, costMinor: charged }, part.layer, cost);
        }
        qty -= part.qty;
        costMinor -= charged;
      }
      if (qty > 0n) return;
    }
  }
}

function* lastOf(draws: readonly Draw[] = []): Generator<Part> {
  for (let at = draws.length - 1; at >= 0; at--) {
    const draw = draws[at] as Draw;
    if (draw.qty > 0n) yield { draw, layer: draw.layer, qty: draw.qty, costMinor: draw.costMinor };
  }
}

function getOr<K, V>(all: Map<K, V>, key: K, make: () => V): V {
  const found = all.get(key);
  if (found !== undefined) return found;
  const made = make();
  all.set(key, made);
  return made;
}
