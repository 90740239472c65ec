import { insert } from '../../../packages/database/insert.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import type { LedgerCall } from '../feed.ts';
import { changeAwaited } from '../stock/counts.ts';
import { billingsOf } from './billing.ts';
import type { CustomerOrder } from './customer-orders.ts';
import { firstOf, freeDelivered, gather, openDeliveries } from './delivered-goods.ts';
import { invoicedOf, keepBilled, priceOfPart, rulesOn, sourceOf, termsOn } from './order-invoices.ts';
import { linesOfSale, returnedBefore } from './returnable.ts';

/** A sale to the customer of an order that has goods which were delivered with it: it may be their bill. */
export interface SaleApart {
  readonly id: string;
  readonly number: string;
  readonly date: string;
  readonly placeId: string;
  readonly totalMinor: number;
  /** What it has of the goods that wait for their invoice. */
  readonly goods: ReadonlyMap<string, { readonly name: string; readonly qty: bigint }>;
}

export function salesApart(call: LedgerCall, order: CustomerOrder): SaleApart[] {
  // Goods of an order in another currency wait for no invoice.
  if (order.currency !== call.tenant.currency) return [];
  const waiting = new Map<string, bigint>();
  for (const { productId, qty } of [...openDeliveries(call, order.id).values()].flat()) {
    waiting.set(productId, (waiting.get(productId) ?? 0n) + qty);
  }
  const rows = call.book.all(
    `SELECT * FROM sales s WHERE tenant_id = ?1 AND customer_id = ?2 AND sale_date >= ?3 AND status <> 'void'
       AND sync_state <> 'deleted' AND NOT EXISTS (SELECT 1 FROM server_billings WHERE sale_id = s.id)
       AND EXISTS (SELECT 1 FROM sale_items WHERE sale_id = s.id AND product_id IN (SELECT value FROM json_each(?4)))
     ORDER BY sale_date DESC, rowid DESC LIMIT 20`,
    [call.tenant.id, order.partyId, order.date, JSON.stringify([...waiting.keys()])],
  );
  return rows.flatMap((sale) => {
    const back = returnedBefore(call, String(sale.id));
    const goods = linesOfSale(call, sale).flatMap(({ productId, name, qty: sold }) => {
      const [kept, wanted] = [sold - (back.get(productId) ?? 0n), waiting.get(productId) ?? 0n];
      const qty = kept < wanted ? kept : wanted;
      return qty > 0n ? [[productId, { name, qty }] as const] : [];
    });
    const { id, invoice_no, sale_date, warehouse_id, total_minor } = sale;
    const told = { id: String(id), number: String(invoice_no), date: String(sale_date), placeId: String(warehouse_id) };
    return goods.length > 0 ? [{ ...told, totalMinor: Number(total_minor), goods: new Map(goods) }] : [];
  });
}

const momentOfSale = ({ book }: LedgerCall, saleId: string): number => {
  const sql = "SELECT MIN(server_moment) AS at FROM stock_movements WHERE source_type = 'sale' AND source_id = ?";
  return Number(book.get(sql, [saleId])?.at);
};

/**
 * The person says that such a sale was the bill for what was delivered: it is charged already, and has left the stock. False if
 * that was known.
 */
export function billedApart(call: LedgerCall, order: CustomerOrder, saleId: string): boolean {
  if (billingsOf(call, sourceOf(order)).some(({ id }) => id === saleId)) return false;
  const sale = salesApart(call, order).find(({ id }) => id === saleId);
  if (!sale) {
    refuse(409, 'SALE_BILLS_OTHERS', 'That sale has none of the goods that were delivered and not invoiced.');
  }
  const [open, invoiced, rules] = [
    openDeliveries(call, order.id),
    invoicedOf(call, order),
    rulesOn(call, order, sale.date),
  ];
  const left = new Map([...sale.goods].map(([id, { qty }]) => [id, qty]));
  const parts = order.content.lines.flatMap((line) => {
    const goods = firstOf(open.get(line.id) ?? [], left.get(line.product_id) ?? 0n);
    const now = sum(goods.map(({ qty }) => qty));
    left.set(line.product_id, (left.get(line.product_id) ?? 0n) - now);
    const before = invoiced.get(line.id)?.qty ?? 0n;
    return now > 0n ? [{ goods, taken: { line, before, now, terms: termsOn(call, line, rules) } }] : [];
  });
  const [lines, goods] = [parts.map(({ taken }) => taken), parts.map((part) => part.goods)];
  const date = reversalDay(call, sale.date);
  gather(call, goods.flat(), { date, placeId: sale.placeId, reason: order.number });
  keepBilled(call, saleId, lines, priceOfPart(call, lines, order, { rules, invoiced, further: 0n }), goods);
  insert(call.book, 'server_billings', { sale_id: saleId, kind: order.kind, source_id: order.id });
  freeDelivered(call, order.id);
  // They had left once when somebody counted, and not twice.
  const awaited = Array.from(sale.goods, ([productId, { qty }]) => ({ productId, placeId: sale.placeId, moved: -qty }));
  changeAwaited(call, awaited, momentOfSale(call, saleId));
  return true;
}
