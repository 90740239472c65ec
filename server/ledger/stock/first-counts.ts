import { type SoldItem, soldAs } from '../../../public/shared/own-codes.ts';
import { refuse } from '../../http/refusal.ts';
import { openedWith } from '../accounts/openings.ts';
import type { LedgerCall } from '../feed.ts';
import type { Listed } from '../imports/barcodes.ts';
import { keepCount } from './counts.ts';
import { postLateCosts } from './late-costs.ts';

/** Whether a product was sold, or only entered, and nobody has said yet how much of it there is. */
export const isUncounted = ({ book, tenant }: LedgerCall, productId: string): boolean =>
  !book.get(
    `SELECT 1 FROM stock_movements WHERE tenant_id = ? AND product_id = ? AND qty_delta_scaled > 0
       AND source_type IN (${CAME}, 'opening_balance') AND sync_state <> 'deleted'`,
    [tenant.id, productId],
  );

/** The documents that bring goods in a known quantity, which nobody has to count first. As SQL. */
const CAME = "'purchase', 'production_completion', 'stock_adjustment'";

/** What a till has sold by its name alone, with the barcode that it has from now on. */
interface SoldByName {
  readonly id: string;
  readonly barcode: string | undefined;
  /** The entered code, if the product has it as its barcode already. Then it is this product, even if it was counted before. */
  readonly knownBy: string | undefined;
}

/**
 * Finds the product that a till has sold by its name alone, for somebody who now enters it with a code that no product has. The
 * product keeps the code under which it was sold, and the till finds it by the new one, too. Each is found once.
 */
export function soldByName({ book, tenant }: LedgerCall): (entered: Listed) => SoldByName | undefined {
  let sold: (SoldItem & { readonly id: string })[] | undefined;
  return ({ name, ...entered }) => {
    const [sku, barcode] = [entered.sku, entered.barcode].map((code) => code?.trim() || undefined);
    sold ??= book
      .all(
        `SELECT id, sku, name, barcode FROM products
         WHERE tenant_id = ? AND active = 1 AND negative_stock = 'allow' AND sync_state <> 'deleted'`,
        [tenant.id],
      )
      .map((row) => ({
        id: String(row.id),
        code: String(row.sku),
        name: String(row.name),
        barcode: row.barcode ? String(row.barcode) : undefined,
      }));
    const found = soldAs(sold, { name, codes: [sku, barcode] });
    if (!found) return undefined;
    sold = sold.filter((item) => item !== found);
    const knownBy = [sku, barcode].find((code) => code === found.barcode);
    return { id: found.id, barcode: barcode ?? found.barcode ?? sku, knownBy };
  };
}

interface FirstCount {
  readonly productId: string;
  /** How much was counted, in ten-thousandths. */
  readonly qty: bigint;
  readonly unitCostMinor: number;
  /** If this is today, the goods were counted just now; otherwise on the morning of that day. */
  readonly date: string;
}

/**
 * Remembers the first count of a product, whose opening stock was just posted. What was sold before it was there when the book began,
 * too, so the stock ends at what was counted.
 */
export function keepFirstCount(call: LedgerCall, { productId, qty, unitCostMinor, date: day }: FirstCount): void {
  const opening = call.book.get(
    `SELECT warehouse_id, source_id FROM stock_movements WHERE product_id = ? AND movement_type = 'opening_stock'
     ORDER BY rowid DESC LIMIT 1`,
    [productId],
  );
  const [placeId, sourceId] = [String(opening?.warehouse_id), String(opening?.source_id)];
  keepCount(call, { productId, placeId, sourceId, day, qty, unitCostMinor });
  if (hasMoved(call, productId, sourceId)) postLateCosts(call);
}

const hasMoved = ({ book }: LedgerCall, productId: string, openingId: string): boolean =>
  book.get('SELECT 1 FROM stock_movements WHERE product_id = ? AND source_id <> ? LIMIT 1', [productId, openingId]) !==
  undefined;

/** Refuses to count goods first that were bought or made before: they would be in the stock twice. */
export function needFirst({ book, tenant }: LedgerCall, productId: string, name: string, date: string): void {
  const came = book.get(
    `SELECT MIN(movement_date) AS first, SUM(qty_delta_scaled) AS qty FROM stock_movements
     WHERE tenant_id = ? AND product_id = ? AND (movement_date <= ? OR movement_type = 'reversal')
       AND source_type IN (${CAME}) AND sync_state <> 'deleted'`,
    [tenant.id, productId, date],
  );
  if (Number(came?.qty ?? 0) <= 0) return;
  refuse(409, 'STOCK_CAME_BEFORE', [
    '{name} has come in since {date} already. Date its opening stock before that day, or correct its stock with a stock adjustment.',
    { name, date: String(came?.first) },
  ]);
}

/** Whether the first count of a product was this one, in ten-thousandths: a list may come again, or from two devices. */
export function isCountedAs(call: LedgerCall, productId: string, qty: bigint): boolean {
  const counted = 'SELECT 1 FROM server_counts WHERE product_id = ? AND is_first AND qty = ?';
  return openedWith(call, productId) === qty || call.book.get(counted, [productId, qty]) !== undefined;
}
