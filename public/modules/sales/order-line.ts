import type { Fields } from '../../services/answers/answer-reading.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';

/** What delivering and invoicing both need of a line of an order. All that is `left` of it is offered first. */
export const orderLine = (item: Fields, left: string) => ({
  line_id: String(item.id),
  product_id: String(item.product_id),
  name: String(item.product_name),
  ordered: quantityTotal([item.ordered_qty]),
  delivered: quantityTotal([item.delivered_qty]),
  qty: left,
});

interface QuantityLine {
  readonly line_id?: string;
  readonly product_id: string;
  readonly qty: string;
}

const keyOf = ({ line_id, product_id }: QuantityLine) => line_id ?? product_id;

/** Lines as they are now, with the quantities that somebody had typed there before they were interrupted. */
export const typedAgain = <Line extends QuantityLine>(
  lines: readonly Line[],
  before: readonly QuantityLine[] = [],
): Line[] => lines.map((line) => ({ ...line, qty: before.find((one) => keyOf(one) === keyOf(line))?.qty ?? line.qty }));
