import type { Draw, Layer } from './shelf.ts';
import { Shelves } from './shelves.ts';
import type { Goods } from './some-goods.ts';
import { StepCosts } from './step-costs.ts';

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
 *
 * Five movements, in whole units of money, where the first goods leave first:
 *
 *     bought 10 at 100     1,000   10 lie there, worth 1,000
 *     sold 4                -400   6 lie there, worth 600
 *     sold 8                -800   those 6 for 600, and 2 that are missing at the last price: 200
 *     bought 5 at 130        650   2 of them were sold already, for 260 instead of 200: that sale is now -860. 3 lie there, worth 390
 *     1 of the 8 is back     130   what left last comes back first. 4 lie there, worth 520
 *
 * What lies where is in `shelves.ts`, what a movement costs in `step-costs.ts`.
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

function liveOnce(steps: readonly Step[], terms: Terms, worthBefore?: ReadonlyMap<string, bigint>): Lived {
  const shelves = new Shelves(terms);
  const costs = new StepCosts(steps, terms, shelves, worthBefore);
  for (const step of steps) {
    const value = costs.of(step);
    shelves.move(step, value);
    costs.note(step, value);
  }
  return shelves.end();
}
