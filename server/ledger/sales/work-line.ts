import { qtyToScaled } from '../../../packages/database/posting/exact-amounts.ts';
import { refuse } from '../../http/refusal.ts';
import { worthOf } from '../stock/stock-moves.ts';

/** A line of work as somebody enters it. The discount is off the whole line. */
export interface EnteredLine {
  readonly qty: string | number;
  readonly priceMinor: number;
  readonly discountMinor: number;
}

/** What a line of work comes to before tax. Refuses one that can't be billed as it is. */
export function priceWork(name: string, { qty, priceMinor, discountMinor }: EnteredLine) {
  const qtyScaled = qtyToScaled(qty);
  if (qtyScaled <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
  const netMinor = worthOf(priceMinor, qtyScaled) - discountMinor;
  if (netMinor < 0) refuse(422, 'BAD_DISCOUNT', ['The discount exceeds the price of {name}.', { name }]);
  return { qtyScaled, netMinor };
}
