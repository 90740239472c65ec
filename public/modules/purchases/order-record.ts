/*
 * Fetches one purchase order and turns the answer into the record that the order view draws.
 * `fetchOrder` gives back the raw fields, which `readOrder` takes for the view and which can as
 * well go to a reader of another kind. `readOrder` converts the head itself, hands each line to
 * `readLine` and reads the delivery notes in place. The exported types follow from what
 * `readOrder` returns, so a field changed there changes them too.
 */
import type { Place } from '../../components/page.ts';
import { say } from '../../core/phrases.ts';
import {
  dayOr,
  type Fields,
  fieldsOf,
  isCurrencyCode,
  isIdentityText,
  isText,
  must,
  readFields,
  readRows,
} from '../../services/answers/answer-reading.ts';
import { orderConfirmation } from '../../services/order-preview.ts';
import { quantityRemaining, quantityTotal } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import type { OrderState } from '../../shared/order-states.ts';

/** An order to a supplier as the server has it now. */
export type OrderRecord = ReturnType<typeof readOrder>;
export type OrderedLine = OrderRecord['items'][number];

const GONE = 'The selected purchase order is unavailable';
const text = must(isIdentityText, GONE);

/** Something of it is still to come. */
export const isReceivable = ({ status }: { readonly status?: unknown }): boolean =>
  (['pending', 'partial'] satisfies OrderState[] as unknown[]).includes(status);

/**
 * The id is encoded for the path, so that one such as `A/7` stays a single segment.
 */
export async function fetchOrder({ get }: Pick<Place, 'get'>, id: string): Promise<Fields> {
  const order: Fields = validators.itemWithChildren(
    await get(`/purchase-orders/${encodeURIComponent(id)}`),
    `GET /purchase-orders/${id}`,
  );
  // An answer for another id is refused, because callers go on to print or receive goods under the
  // id they asked for.
  if (order.id !== id) throw new Error(GONE);
  return order;
}

export function readOrder(order: Fields) {
  const notes = validators.array(order.delivery_notes ?? [], 'GET /purchase-orders');
  return {
    ...readFields(order, { id: text, status: text, currency: must(isCurrencyCode, GONE) }),
    order_no: orderConfirmation(order, String(order.id)),
    date: dayOr('Choose the document date')(order.order_date),
    supplier: String(order.supplier_name ?? ''),
    committed: String(order.committed_amount_exact),
    items: readRows(order.items as unknown[], readLine, 'items'),
    notes: readRows(notes, (row) => {
      const { id, dn_no, status, delivery_date, carrier_name, tracking_no } = fieldsOf(row);
      return {
        id: text(id),
        dn_no: text(dn_no),
        status,
        date: delivery_date,
        carrier: String(carrier_name ?? ''),
        tracking: String(tracking_no ?? ''),
      };
    }),
  };
}

function readLine(row: unknown) {
  const line = fieldsOf(row);
  // Either name may carry the quantity, and the first that is not null wins: `ordered_qty` 0
  // beside `qty` 5 gives 0, not 5.
  const ordered = quantityTotal([line.ordered_qty ?? line.qty]);
  const received = quantityTotal([line.qty_received ?? line.received_qty]);
  const isWork = Boolean(line.service_id);
  return {
    id: text(line.id),
    number: Number(line.line_no),
    name: must(isText, GONE)(line.product_name ?? line.service_name),
    product_id: line.product_id,
    service_id: line.service_id,
    ordered,
    received,
    remaining: quantityRemaining(ordered, received),
    price: String(line.unit_price ?? line.unit_cost),
    kind: say(isWork ? 'Service' : 'Goods'),
  };
}
