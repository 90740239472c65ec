import { add, type Goods, type Sums } from './some-goods.ts';

/** Goods that came together. A layer below zero stands for goods that were sold before any came. */
export interface Layer extends Sums {
  readonly placeId: string;
  readonly day: string;
  readonly sourceId: string;
  /** Tells layers of the same day apart: the lower one came first. */
  readonly no: number;
}

/** What a document took from a layer, as far as it isn't back; below zero, what a return gave back to it. */
export interface Draw extends Sums {
  readonly sourceId: string;
  readonly stepId: string;
  readonly layer: Layer;
}

/** Some of a layer, or of what was taken from one. */
export interface Part extends Goods {
  readonly layer: Layer;
  readonly draw?: Draw;
}

/** What lies of a product at one place, and what is missing there. */
export class Shelf {
  /** In the order in which they came. */
  readonly open: Layer[];
  /** Goods that were sold before they came, and in `ahead` what took them. */
  short?: Layer;
  readonly ahead: Draw[] = [];
  /** A rest of cost for which no goods are left. The next that come bear it. */
  restMinor = 0n;
  readonly #lastGoesFirst: boolean;

  constructor(layers: readonly Layer[], method: string) {
    this.#lastGoesFirst = method === 'LIFO';
    this.open = layers
      .filter(({ qty }) => qty > 0n)
      .sort((one, other) => one.day.localeCompare(other.day) || one.no - other.no);
  }

  put(layer: Layer, { qty, costMinor }: Goods): void {
    const wasOpen = layer.qty > 0n;
    add(layer, qty, costMinor);
    if (layer === this.short || wasOpen) return;
    layer.costMinor += this.restMinor;
    this.restMinor = 0n;
    const isBefore = ({ day, no }: Layer) => (day === layer.day ? no < layer.no : day < layer.day);
    this.open.splice(this.open.findLastIndex(isBefore) + 1, 0, layer);
  }

  takeFrom(layer: Layer, { qty, costMinor }: Goods): void {
    add(layer, -qty, -costMinor);
    if (layer === this.short || layer.qty > 0n) return;
    this.open.splice(this.open.indexOf(layer), 1);
    this.restMinor += layer.costMinor;
    layer.costMinor = 0n;
  }

  /** Adds a difference in cost to the goods that leave next. On an empty shelf it waits for the next that come. */
  changeCost(more: bigint): void {
    const next = this.open.at(this.#lastGoesFirst ? -1 : 0);
    if (next) next.costMinor += more;
    else this.restMinor += more;
  }

  /** The layers in the order in which they leave. */
  *leaving(): Generator<Layer> {
    for (let at = 0; at < this.open.length; at++) yield this.open.at(this.#lastGoesFirst ? -1 - at : at) as Layer;
  }
}
