import type { BookAdapter } from '../../packages/database/open-book.ts';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { today } from '../../packages/shared/currency.ts';
import { divRound } from '../../packages/shared/decimal.ts';

/** A SQL handle with prepared statements. */
export type Statements = Pick<BookAdapter, 'prepare'>;
export type Id = string | number;

/** The business, where a caller names none. */
export const ONLY_BUSINESS = 1;

/** A layer for each receipt of stock, and a consumption for each draw that wasn't reversed. */
export const COST_LAYER_TABLES = `
CREATE TABLE IF NOT EXISTS cost_layers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  tenant_id NOT NULL,
  product_id NOT NULL,
  warehouse_id,
  received_at TEXT NOT NULL,
  qty_in REAL NOT NULL,
  qty_remaining REAL NOT NULL,
  unit_cost_minor INTEGER NOT NULL,
  source_type TEXT,
  source_id,
  reference TEXT
);
CREATE INDEX IF NOT EXISTS idx_cost_layers ON cost_layers (tenant_id, product_id);

-- What was consumed without being there has no layer.
CREATE TABLE IF NOT EXISTS cost_consumptions (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  tenant_id NOT NULL,
  layer_id INTEGER,
  product_id NOT NULL,
  qty REAL NOT NULL,
  unit_cost_minor INTEGER NOT NULL,
  total_cost_minor INTEGER NOT NULL,
  source_type TEXT,
  source_id
);
CREATE INDEX IF NOT EXISTS idx_cost_consumptions ON cost_consumptions (tenant_id, source_type, source_id);
`;

/** One whole thing. The tables hold decimals; here quantities count ten-thousandths, so that fractions add up exactly. */
export const ONE = 10_000;
const counted = (column: string) => `CAST(ROUND(${column} * ${ONE}) AS INTEGER)`;

export interface Layer {
  id: number;
  receivedAt: string;
  unitCost: number;
  /** Below 0 once other layers were averaged into this one. */
  taken: number;
  left: number;
}

export interface NewLayer {
  tenant_id?: Id | undefined;
  product_id: Id;
  received_at?: string | null | undefined;
  warehouse_id?: Id | null | undefined;
  source_type?: string | null | undefined;
  source_id?: Id | null | undefined;
  reference?: string | null | undefined;
}

export function addLayer(db: Statements, layer: NewLayer, quantity: number, unitCost: number): number {
  return insertRow(db, 'cost_layers', {
    tenant_id: layer.tenant_id ?? ONLY_BUSINESS,
    product_id: layer.product_id,
    warehouse_id: layer.warehouse_id ?? null,
    received_at: layer.received_at || today(),
    qty_in: quantity / ONE,
    qty_remaining: quantity / ONE,
    unit_cost_minor: unitCost,
    source_type: layer.source_type ?? null,
    source_id: layer.source_id ?? null,
    reference: layer.reference ?? null,
  });
}

/** The layers of a product that hold stock, the oldest or the newest first. */
export function openLayers(db: Statements, tenantId: Id, productId: Id, newestFirst: boolean): Layer[] {
  const order = newestFirst ? 'DESC' : 'ASC';
  return db
    .prepare(
      `SELECT id, received_at, unit_cost_minor, ${counted('qty_in')} AS come, ${counted('qty_remaining')} AS rest
       FROM cost_layers WHERE tenant_id = ? AND product_id = ? AND ${counted('qty_remaining')} > 0
       ORDER BY substr(received_at, 1, 10) ${order}, id ${order}`,
    )
    .all(tenantId, productId)
    .map((row) => ({
      id: Number(row.id),
      receivedAt: String(row.received_at),
      unitCost: Number(row.unit_cost_minor),
      taken: Number(row.come) - Number(row.rest),
      left: Number(row.rest),
    }));
}

/** Adds a quantity to what is left of a layer; a negative one is drawn from it. */
export function changeLayer(db: Statements, id: number, quantity: number): void {
  const sql = 'UPDATE cost_layers SET qty_remaining = ROUND(qty_remaining + ?, 6) WHERE id = ?';
  db.prepare(sql).run(quantity / ONE, id);
}

/** Makes one layer at the average cost of all that hold stock; it is the one that was entered first. */
export function averageLayers(db: Statements, tenantId: Id, productId: Id, average: number): void {
  const layers = openLayers(db, tenantId, productId, false).sort((one, other) => one.id - other.id);
  const [first, ...others] = layers;
  if (!first || others.length === 0) return;
  for (const { id, left } of others) {
    changeLayer(db, id, -left);
    changeLayer(db, first.id, left);
  }
  db.prepare('UPDATE cost_layers SET unit_cost_minor = ? WHERE id = ?').run(average, first.id);
}

export interface Stock {
  quantity: number;
  /** In minor units, rounded once. */
  value: number;
  /** Of one whole thing; 0 without stock. */
  averageCost: number;
}

/** What `toStock` reads from a group of layers. */
export const STOCK = `CAST(SUM(${counted('l.qty_remaining')}) AS TEXT) AS quantity,
  CAST(SUM(${counted('l.qty_remaining')} * l.unit_cost_minor) AS TEXT) AS worth`;

export function toStock(row: SqlRow | undefined): Stock {
  const [quantity, worth] = [BigInt(String(row?.quantity ?? 0)), BigInt(String(row?.worth ?? 0))];
  return {
    quantity: Number(quantity),
    value: Number(divRound(worth, BigInt(ONE))),
    averageCost: quantity > 0n ? Number(divRound(worth, quantity)) : 0,
  };
}

export function readStock(db: Statements, tenantId: Id, productId: Id): Stock {
  const sql = `SELECT ${STOCK} FROM cost_layers l WHERE l.tenant_id = ? AND l.product_id = ?`;
  return toStock(db.prepare(sql).get(tenantId, productId));
}

export interface Consumption {
  id: number;
  productId: Id;
  layerId: number | null;
  quantity: number;
  unitCost: number;
  cost: number;
}

/** What a document consumed and still holds, the last draw first. */
export function consumptionsOf(db: Statements, tenantId: Id, sourceType: string, sourceId: Id): Consumption[] {
  return db
    .prepare(
      `SELECT *, ${counted('qty')} AS quantity FROM cost_consumptions
       WHERE tenant_id = ? AND source_type = ? AND source_id = ? ORDER BY id DESC`,
    )
    .all(tenantId, sourceType, sourceId)
    .map((row) => ({
      id: Number(row.id),
      productId: typeof row.product_id === 'number' ? row.product_id : String(row.product_id),
      layerId: row.layer_id === null ? null : Number(row.layer_id),
      quantity: Number(row.quantity),
      unitCost: Number(row.unit_cost_minor),
      cost: Number(row.total_cost_minor),
    }));
}

/** Takes a part of a consumption back; one without a rest is gone. */
export function shrinkConsumption(db: Statements, { id, quantity }: Consumption, part: number, cost: number): void {
  if (part === quantity) {
    db.prepare('DELETE FROM cost_consumptions WHERE id = ?').run(id);
    return;
  }
  db.prepare(
    'UPDATE cost_consumptions SET qty = ROUND(qty - ?, 6), total_cost_minor = total_cost_minor - ? WHERE id = ?',
  ).run(part / ONE, cost, id);
}

export function insertRow(db: Statements, table: string, row: Readonly<Record<string, SqlValue>>): number {
  const columns = Object.keys(row);
  const sql = `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`;
  return Number(db.prepare(sql).run(...Object.values(row)).lastInsertRowid);
}

/** Undoes everything that the body wrote when it fails, also inside the caller's own transaction. */
export function asOne<T>(db: Statements, body: () => T): T {
  const run = (sql: string) => db.prepare(sql).run();
  run('SAVEPOINT inventory_valuation');
  try {
    return body();
  } catch (error) {
    run('ROLLBACK TO inventory_valuation');
    throw error;
  } finally {
    run('RELEASE inventory_valuation');
  }
}
