import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import type { Step, Terms } from './lived-through.ts';
import type { Shelves } from './shelves.ts';
import { add, costOfSome, type Goods, noGoods, type Sums, totalOf } from './some-goods.ts';

/** What each movement should have cost, from what lies on the shelves then and from what has happened before. */
export class StepCosts {
  readonly #terms: Terms;
  readonly #shelves: Shelves;
  /** What the movements were worth when all were gone through the last time. */
  readonly #worthBefore: ReadonlyMap<string, bigint> | undefined;
  /** What each document has brought, and the movements by which goods have left. */
  readonly #brought = new Map<string, Sums>();
  readonly #left: Step[] = [];
  readonly #undone = new Set<string>();
  /** What one costs where none is there: as much as the last that were bought. */
  #lastMinor: bigint;
  #isBought: boolean;
  readonly #firstMinor: bigint;

  constructor(steps: readonly Step[], terms: Terms, shelves: Shelves, worthBefore?: ReadonlyMap<string, bigint>) {
    this.#terms = terms;
    this.#shelves = shelves;
    this.#worthBefore = worthBefore;
    this.#lastMinor = terms.boughtMinor;
    this.#isBought = terms.boughtMinor > 0n;
    this.#firstMinor = steps.find(isCosting)?.unitCostMinor ?? terms.typedMinor(Number.POSITIVE_INFINITY);
  }

  /** With the sign of the movement's quantity. Ask it before the goods move. */
  of(step: Step): bigint {
    // What was sold or found before any cost was known costs as much as the first that are bought.
    if (!this.#isBought) this.#lastMinor = this.#terms.typedMinor(step.at) || this.#firstMinor;
    return step.qty > 0n ? this.#ofComing(step) : -this.#ofLeaving(step);
  }

  /** Notes what the next movements need to know of this one. */
  note(step: Step, value: bigint): void {
    const { type, qty, sourceId } = step;
    if (qty > 0n) {
      const brought = this.#brought.get(sourceId) ?? noGoods();
      add(brought, qty, value);
      this.#brought.set(sourceId, brought);
    }
    if (type === 'reversal') this.#undone.add(sourceId);
    else if (qty < 0n && type !== 'transfer') this.#left.push(step);
    if (!isCosting(step)) return;
    this.#isBought = true;
    this.#lastMinor = step.unitCostMinor;
  }

  #ofLeaving(step: Step): bigint {
    const { placeId, type, undone } = step;
    if (step.hasOwnCost) return -step.worthMinor;
    const qty = -step.qty;
    const next = this.#shelves.next(step, qty);
    const cost = (next.costMinor > 0n ? next.costMinor : 0n) + this.#atLast(qty - next.qty);
    const came = undone && type !== 'adjustment' && this.#shelves.isAveraged && this.#brought.get(undone);
    const { open, short } = this.#shelves.at(placeId);
    const all = totalOf(open);
    if (!came || all.qty + (short?.qty ?? 0n) <= qty) return cost;
    // They leave at the cost at which they came, so the average is again what it was before them.
    const own = costOfSome(came, qty);
    return own <= all.costMinor ? own : cost;
  }

  #ofComing(step: Step): bigint {
    const { placeId, type, qty, worthMinor, undone, cameBy, hasOwnCost } = step;
    if (hasOwnCost) return worthMinor;
    if (cameBy) return -((this.#worthBefore ?? this.#shelves.worth).get(cameBy) ?? -worthMinor);
    const back = totalOf(this.#shelves.takenBy(undone, qty));
    if (type !== 'adjustment' || back.qty === qty) return back.costMinor;
    if (worthMinor === 0n && !step.isUncosted) return 0n;
    // What was found costs as much as the others there, or elsewhere, or as the last that left.
    const more = qty - back.qty;
    const here = totalOf(this.#shelves.at(placeId).open);
    const others =
      [here, this.#shelves.everywhere()].find(({ costMinor }) => costMinor > 0n) ?? this.#lastToLeave(more);
    if (others) return back.costMinor + costOfSome(others, more);
    return this.#lastMinor > 0n || step.isUncosted ? this.#atLast(qty) : worthMinor;
  }

  #atLast(qty: bigint): bigint {
    return divRound(this.#lastMinor * qty, QTY_SCALE);
  }

  #lastToLeave(qty: bigint): Goods | undefined {
    const all = noGoods();
    for (let at = this.#left.length - 1; at >= 0 && all.qty < qty; at--) {
      const step = this.#left[at] as Step;
      if (!this.#undone.has(step.sourceId)) add(all, -step.qty, -(this.#shelves.worth.get(step.id) ?? 0n));
    }
    if (all.qty < qty) {
      const before = this.#terms.leftBefore(qty - all.qty);
      add(all, before.qty, before.costMinor);
    }
    return all.costMinor > 0n ? all : undefined;
  }
}

/** Whether goods that are missing cost as much as these from now on. */
const isCosting = ({ type, worthMinor }: Step): boolean =>
  type === 'purchase_receipt' || (type === 'production_receipt' && worthMinor > 0n);
