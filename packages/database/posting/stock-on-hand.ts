import { insert } from '../insert.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { scaledToQty } from './exact-amounts.ts';

/** The stock of a product in ten-thousandths, in one warehouse or in all. */
export function localStockOnHandScaled(db: SqliteLike, productId: string, warehouseId?: string | null): bigint {
  const asked = warehouseId ? [productId, warehouseId] : [productId];
  const sumIn = (table: string) =>
    db.get(
      `SELECT CAST(SUM(qty_scaled) AS TEXT) AS on_hand FROM ${table}
       WHERE product_id = ?${warehouseId ? ' AND warehouse_id = ?' : ''}`,
      asked,
    )?.on_hand;
  return BigInt(String((isStockKnown(db) ? sumIn('known_stock') : null) ?? sumIn('stock_sums') ?? 0));
}

/** A product in a warehouse, as `localStockOnHandScaled` is asked for it. */
export interface KnownStock {
  readonly productId: string;
  readonly warehouseId: string;
  readonly onHand: bigint;
}

const KNOWN_STOCK = `
CREATE TEMP TABLE IF NOT EXISTS known_stock (
  product_id TEXT,
  warehouse_id TEXT,
  qty_scaled INTEGER NOT NULL,
  PRIMARY KEY (product_id, warehouse_id)
) WITHOUT ROWID`;

/**
 * Takes these quantities as the stock while `act` runs, because a book that is still being downloaded lacks movements. Their
 * table is temporary: it is never stored in the book.
 */
export function withKnownStock<Result>(db: SqliteLike, known: readonly KnownStock[], act: () => Result): Result {
  db.exec(KNOWN_STOCK);
  try {
    for (const { productId, warehouseId, onHand } of known) {
      insert(db, 'known_stock', { product_id: productId, warehouse_id: warehouseId, qty_scaled: onHand });
    }
    return act();
  } finally {
    db.exec('DELETE FROM known_stock');
  }
}

const isStockKnown = (db: SqliteLike) => db.get("SELECT 1 FROM sqlite_temp_schema WHERE name = 'known_stock'");

/** The stock of a product in all warehouses, as text. */
export const localStockOnHand = (db: SqliteLike, productId: string): string =>
  scaledToQty(localStockOnHandScaled(db, productId));
