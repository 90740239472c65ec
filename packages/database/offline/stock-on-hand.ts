import { insert } from '../insert.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { scaledToQty } from './exact-amounts.ts';

/** Adds a movement to the totals of its product, or takes it off again. Deleted movements don't count. */
const count = (sign: '+' | '-', row: 'NEW' | 'OLD') => `
  UPDATE stock_totals SET on_hand = on_hand ${sign} ${row}.qty_delta_scaled
  WHERE product_id = ${row}.product_id AND tenant_id IN ('', ${row}.tenant_id)
    AND warehouse_id IN ('', ${row}.warehouse_id) AND ${row}.sync_state <> 'deleted';`;

/**
 * The totals that were asked for once. Triggers keep them up to date. Tables and triggers are temporary: they end with the
 * connection and are never stored in the book.
 */
const STOCK_TOTALS = `
CREATE TEMP TABLE stock_totals (
  product_id TEXT NOT NULL,
  tenant_id TEXT NOT NULL,
  warehouse_id TEXT NOT NULL,
  on_hand INTEGER NOT NULL,
  PRIMARY KEY (product_id, tenant_id, warehouse_id)
) WITHOUT ROWID;
CREATE TEMP TRIGGER stock_movement_added AFTER INSERT ON main.stock_movements
BEGIN ${count('+', 'NEW')}
END;
CREATE TEMP TRIGGER stock_movement_changed
  AFTER UPDATE OF product_id, tenant_id, warehouse_id, qty_delta_scaled, sync_state ON main.stock_movements
BEGIN ${count('-', 'OLD')} ${count('+', 'NEW')}
END;
CREATE TEMP TRIGGER stock_movement_removed AFTER DELETE ON main.stock_movements
BEGIN ${count('-', 'OLD')}
END;`;

/**
 * The stock of a product in ten-thousandths, without what this device has just sold. The movements are added up only once
 * while the book is open, so that a sale takes no longer when there are many.
 */
export function localStockOnHandScaled(
  db: SqliteLike,
  productId: string,
  tenantId?: string | null,
  warehouseId?: string | null,
): bigint {
  keepTotals(db);
  const asked = { product_id: productId, tenant_id: tenantId || '', warehouse_id: warehouseId || '' };
  const known = db.get(
    `SELECT CAST(on_hand AS TEXT) AS on_hand FROM stock_totals
     WHERE product_id = ? AND tenant_id = ? AND warehouse_id = ?`,
    Object.values(asked),
  );
  if (known) return BigInt(String(known.on_hand));
  const onHand = sumMovements(db, asked);
  insert(db, 'stock_totals', { ...asked, on_hand: onHand });
  return onHand;
}

/** A product in a warehouse, as `localStockOnHandScaled` is asked for it. */
export interface KnownStock {
  readonly productId: string;
  readonly tenantId: string;
  readonly warehouseId: string;
  readonly onHand: bigint;
}

/** Takes these quantities as the stock while `act` runs, because a book that is still being downloaded lacks movements. */
export function withKnownStock<Result>(db: SqliteLike, known: readonly KnownStock[], act: () => Result): Result {
  keepTotals(db);
  const forget = () => {
    for (const { productId } of known) db.run('DELETE FROM stock_totals WHERE product_id = ?', [productId]);
  };
  forget();
  for (const { productId, tenantId, warehouseId, onHand } of known) {
    const place = { product_id: productId, tenant_id: tenantId, warehouse_id: warehouseId };
    insert(db, 'stock_totals', { ...place, on_hand: onHand });
  }
  try {
    return act();
  } finally {
    forget();
  }
}

/** Drops the totals. Needed after another connection has written to the book, because the triggers here didn't see that. */
export function forgetStock(db: SqliteLike): void {
  keepTotals(db);
  db.run('DELETE FROM stock_totals');
}

function keepTotals(db: SqliteLike): void {
  if (!db.get("SELECT 1 FROM sqlite_temp_schema WHERE name = 'stock_totals'")) db.exec(STOCK_TOTALS);
}

/** The stock of a product in all warehouses, as text. It only reads: no temporary table is made. */
export function localStockOnHand(db: SqliteLike, productId: string): string {
  return scaledToQty(sumMovements(db, { product_id: productId }));
}

/** All rows of a book belong to one tenant: without it the index has all that is asked. */
function sumMovements(
  db: SqliteLike,
  { product_id, warehouse_id = '' }: { readonly product_id: string; readonly warehouse_id?: string },
): bigint {
  const given = Object.entries({ product_id, warehouse_id }).filter(([, value]) => value !== '');
  const row = db.get(
    `SELECT CAST(COALESCE(SUM(qty_delta_scaled), 0) AS TEXT) AS on_hand FROM stock_movements
     WHERE sync_state <> 'deleted' AND ${given.map(([column]) => `${column} = ?`).join(' AND ')}`,
    given.map(([, value]) => value),
  );
  return BigInt(String(row?.on_hand ?? 0));
}
