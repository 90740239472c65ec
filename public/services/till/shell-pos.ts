import { publish } from '../../shared/publish.ts';
import { posCart, posTotals } from './shell-pos/bill.ts';
import { posCatOf, posCats, posGrid, posTile } from './shell-pos/goods.ts';
import { posCredit, posPay } from './shell-pos/payment.ts';
import type { CounterValues } from './shell-pos/values.ts';

type Draw = (values: CounterValues) => void;

/** Draws the counter and keeps nothing: every drawing begins again from the values that it is given. */
export interface PosScreen {
  posCatOf: typeof posCatOf;
  /** The categories of the goods. */
  posCats: Draw;
  /** The goods to tap. */
  posGrid: Draw;
  /** Draws one item by its code. False where all have to be drawn. */
  posTile: typeof posTile;
  posCart: Draw;
  posTotals: Draw;
  /** The choice of the credit customer, and what he may still owe. */
  posCredit: Draw;
  /** The ways to pay, the cash block and the text of Complete Sale. Gives the warnings, as markup. */
  posPay(values: CounterValues): string[];
  posAll: Draw;
}

declare global {
  var DodevaVhellPos: PosScreen | undefined;
}

export const posScreen: PosScreen = {
  posCatOf,
  posCats,
  posGrid,
  posTile,
  posCart,
  posTotals,
  posCredit,
  posPay,
  posAll(values) {
    posCats(values);
    posGrid(values);
    posCart(values);
    posTotals(values);
    posPay(values);
  },
};

export const installPosScreen = () => publish('DodevaVhellPos', posScreen);
