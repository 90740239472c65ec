import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { findOwn, readOwn, voidOwn } from '../own-documents.ts';
import type { Reversal } from '../reversals.ts';
import {
  type Challan,
  type ChallanContent,
  type ChallanItem,
  type ChallanPapers,
  deliveredOf,
  postChallan,
} from '../stock/challans.ts';
import { changeAwaited } from '../stock/counts.ts';
import { taken, toldOrUsual } from '../stock/late-moves.ts';
import { placeNamed } from '../stock/stock.ts';
import type { Voided } from '../voids.ts';
import { type CustomerOrder, keepDeliveryStatus, type OrderContent } from './customer-orders.ts';
import { keepDelivered, openDeliveries } from './delivered-goods.ts';

export interface OrderDelivery extends Pick<Challan, 'keepsCount'> {
  /** The id of the challan. */
  readonly id: string;
  readonly date: string;
  readonly papers: ChallanPapers;
  readonly items: readonly {
    /** The order's line that the goods belong to. Without it they go to the lines of their product, one after the other. */
    readonly lineId?: string | undefined;
    readonly productId: string;
    readonly qty: string | number;
  }[];
}

/** Sends part of an order on its way, and never more of a line than is left of it. */
export function deliverOrder(call: LedgerCall, order: CustomerOrder, delivery: OrderDelivery): void {
  const { id, date, papers, keepsCount, items } = delivery;
  if (order.status === 'Cancelled' || order.status === 'Closed') {
    refuse(409, 'ORDER_ENDED', [
      '{number} is {status}. Nothing more is delivered for it.',
      { number: order.number, status: [order.status.toLowerCase()] },
    ]);
  }
  if (date < order.date) {
    const values = { number: order.number, date: order.date };
    refuse(422, 'ORDER_DATE', ['{number} is of {date}. It can be delivered from that day on.', values]);
  }
  const delivered = deliveredOf(call, order.id);
  const left = new Map(
    order.content.lines.map((line) => [line.id, qtyToScaled(line.qty) - (delivered.get(line.id) ?? 0n)]),
  );

  const goods = items.flatMap(({ lineId, productId, qty }): ChallanItem[] => {
    const wanted = qtyToScaled(qty);
    if (wanted <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
    const lines = order.content.lines.filter(
      (line) => line.product_id === productId && (lineId ?? line.id) === line.id,
    );
    const [first] = lines;
    if (!first) refuse(422, 'NOT_ON_DOCUMENT', 'One of these products is not on this order.');
    let missing = wanted;
    const parts = lines.flatMap((line) => {
      const open = left.get(line.id) ?? 0n;
      const part = open < missing ? open : missing;
      missing -= part;
      left.set(line.id, open - part);
      return part > 0n ? [{ productId, qty: quantityText(part), orderLineId: line.id }] : [];
    });
    if (missing > 0n) {
      const most = quantityText(wanted - missing);
      refuse(409, 'DELIVERY_EXCEEDS_ORDER', [
        'Of {name} no more than {count} is left to deliver.',
        { name: first.product_name, count: most },
      ]);
    }
    return parts;
  });
  const { partyId: customerId, number } = order;
  // Of other orders the goods leave the stock with their sale.
  const isAwaited = order.kind === 'customer_po' && order.currency === call.tenant.currency;
  const { replayed } = postChallan(call, {
    id,
    date,
    customerId: customerId ?? undefined,
    order: { id: order.id, number, isAwaited },
    placeId: placeNamed(call, papers.warehouse),
    papers,
    keepsCount,
    items: goods,
  });
  keepDeliveryStatus(call, order);
  keepDelivered(call, order.id);
  if (!isAwaited || replayed) return;
  // What was counted since then had left already.
  const moves = taken(call, placeNamed(call, papers.warehouse), goods);
  changeAwaited(call, moves, toldOrUsual(call, { id, day: date, moves }));
}

/** Takes back a note that was written down wrongly. What of an order is invoiced has left for good. */
export function reverseChallan(call: LedgerCall, id: string, reversal: Reversal): Voided {
  const challan = readOwn<ChallanContent>(call, 'delivery_challan', id);
  const { customer_order_id: orderId, warehouse_id: placeId, items } = challan.content;
  if (orderId && challan.status !== 'void') {
    const open = openDeliveries(call, orderId);
    const isOpen = ({ order_line_id: line = '' }: ChallanContent['items'][number]) => {
      const left = (open.get(line) ?? []).filter((part) => part.placeId === placeId).map(({ qty }) => qty);
      return sum(left) >= sum(items.filter((item) => item.order_line_id === line).map(({ qty }) => qtyToScaled(qty)));
    };
    if (!items.every(isOpen)) {
      const { number } = challan;
      refuse(409, 'DELIVERY_INVOICED', ['Goods of {number} are invoiced. Take the invoice back first.', { number }]);
    }
  }
  const voided = voidOwn(call, challan, reversal);
  const order = orderId && !voided.replayed && findOwn<OrderContent>(call, 'customer_po', orderId);
  if (order) {
    if (order.status !== 'Closed' && order.status !== 'Cancelled') keepDeliveryStatus(call, order);
    keepDelivered(call, order.id);
  }
  return voided;
}
