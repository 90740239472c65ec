import { documentMoney } from '../values/shell-document-money.ts';

/** Goods that are at their reorder level or below, which only the server knows. */
export interface LowItem {
  readonly name: string;
  /** As the server wrote them. */
  readonly held: string;
  readonly level: string;
}

export function readLowStock(answer: unknown): LowItem[] {
  if (!Array.isArray(answer)) throw new Error('Stock thresholds are unavailable');
  return answer.map((item) => {
    const { name, sku, stock_qty: held, min_stock: level } = item ?? {};
    if (held == null || level == null) throw new Error('Stock thresholds are incomplete');
    documentMoney.signedQuantity(held);
    documentMoney.quantity(level);
    return { name: String(name || sku || 'Product'), held: String(held), level: String(level) };
  });
}
