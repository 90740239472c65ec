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
