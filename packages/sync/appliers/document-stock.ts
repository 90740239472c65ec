import { divRoundHalfAwayFromZero, QTY_SCALE } from '../../accounting-core/calculators/exact-units.ts';
import { insertAll } from '../../database/insert.ts';
import { businessToday } from '../../database/posting/posting.ts';
import type { SqliteLike, SqlValue } from '../../database/sqlite-like.ts';
import { isCalendarDay, laterOf } from '../../shared/calendar-day.ts';
import type { SyncChange } from '../wire.ts';
import { type Apply, authoritativeTenant, parsePayload, signedBy, WAITS } from './change.ts';
import { keepForLater } from './held-changes.ts';
import { toSafeSqlInteger } from './values.ts';

/**
 * Stock is the sum of its movements, so a movement that is written twice makes it wrong for ever. The id is therefore made
 * from the document and the place of the line in it, and a movement whose id is there already isn't written.
 */
export interface Movement extends Readonly<Record<string, SqlValue>> {
  readonly id: string;
  readonly product_id: string;
  readonly warehouse_id: string;
  readonly qty_delta_scaled: number;
  readonly unit_cost_minor: number | null;
  readonly total_cost_minor: number | null;
  readonly currency: string;
}

/** What all movements of a document have in common. */
interface MovedBy {
  readonly movement_date: string | null;
  readonly movement_type: string;
  readonly source_type: string;
  readonly source_id: string;
}

export function addMovements(db: SqliteLike, change: SyncChange, by: MovedBy, movements: readonly Movement[]): void {
  const common = { tenant_id: authoritativeTenant(change), ...by, provisional: 0, ...signedBy(change), hlc: null };
  insertAll(db, 'stock_movements', common, movements, 'ON CONFLICT (id) DO NOTHING');
}

/** What one line of a document moves: a positive quantity comes in, a negative one goes out. */
export interface LineMovement {
  readonly productId: string;
  readonly qty: number;
  readonly unitCostMinor?: number | null;
  readonly valueMinor?: number | null;
}

export interface DocumentStock {
  readonly sourceType: string;
  readonly sourceId: string;
  readonly movementType: string;
  readonly date: string | null;
  /** The main one when the document names none. */
  readonly warehouseId?: string | null;
  /** Each product's own when the document names none. */
  readonly currency?: string | null;
  readonly lines: readonly LineMovement[];
  /** The movements of the earlier version of the document that the book has. */
  readonly earlier?: readonly LineMovement[];
  /** Also writes movements for products whose stock isn't counted. */
  readonly isUncountedToo?: boolean;
}

/**
 * Moves the stock of a document, once. If the book already has its movements, because the document was made here or pulled
 * before, only the quantities that a later version changed are added.
 */
export function applyDocumentStock(db: SqliteLike, change: SyncChange, stock: DocumentStock): typeof WAITS | undefined {
  const tenant = authoritativeTenant(change);
  const { sourceType, sourceId, movementType, date, isUncountedToo = false } = stock;
  const isMoved = db.get(
    'SELECT 1 FROM stock_movements WHERE tenant_id = ? AND source_type = ? AND source_id = ? LIMIT 1',
    [tenant, sourceType, sourceId],
  );
  const lines = isMoved ? changedQuantities(stock) : stock.lines;
  if (lines.length === 0) return undefined;

  const warehouseId = findWarehouse(db, tenant, stock.warehouseId);
  if (!warehouseId) {
    console.warn(`[sync-appliers] ${sourceType} stock skipped: no warehouse yet`);
    return keepForLater(db, change);
  }
  const movements: Movement[] = [];
  for (const [at, { productId, qty, unitCostMinor = null, valueMinor = null }] of lines.entries()) {
    const product = findProduct(db, tenant, productId);
    if (!product || qty === 0 || !(product.isCounted || isUncountedToo)) continue;
    movements.push({
      id: `${sourceId}:${isMoved ? `${change.server_seq}.` : ''}${at}`,
      product_id: productId,
      warehouse_id: warehouseId,
      qty_delta_scaled: qty,
      unit_cost_minor: unitCostMinor,
      total_cost_minor: valueMinor,
      currency: stock.currency || product.currency,
    });
  }
  const by = { movement_date: date, movement_type: movementType, source_type: sourceType, source_id: sourceId };
  addMovements(db, change, by, movements);
  return undefined;
}

/** The difference between this version's movements and the earlier ones, by product. */
function changedQuantities({ lines, earlier = [] }: DocumentStock): LineMovement[] {
  if (earlier.length === 0) return [];
  const changes = new Map<string, { qty: number; valueMinor: number }>();
  const add = (sign: 1 | -1, { productId, qty, valueMinor }: LineMovement) => {
    const sum = changes.get(productId) ?? { qty: 0, valueMinor: 0 };
    changes.set(productId, { qty: sum.qty + sign * qty, valueMinor: sum.valueMinor + sign * (valueMinor ?? 0) });
  };
  for (const line of lines) add(1, line);
  for (const line of earlier) add(-1, line);
  return [...changes].flatMap(([productId, sum]) => (sum.qty === 0 ? [] : [{ productId, ...sum }]));
}

/** For documents of which the book keeps only the stock. A later version changes that only if it makes the document void. */
export const reversalOf =
  (sourceType: string): Apply =>
  (db, change) =>
    reverseDocumentStock(db, change, sourceType) ? undefined : WAITS;

/** Reverses all movements of a document that the server has made void. False if the document isn't void. */
export function reverseDocumentStock(db: SqliteLike, change: SyncChange, sourceType: string): boolean {
  const payload = parsePayload(change) as { id?: unknown; status?: unknown; reversed_on?: unknown } | undefined;
  const { id, status, reversed_on: reversedOn } = payload ?? {};
  if (!id || status !== 'void') return false;
  const tenant = authoritativeTenant(change);
  const movements = db.all(
    `SELECT id, movement_date, product_id, warehouse_id, qty_delta_scaled, unit_cost_minor, total_cost_minor, currency
     FROM stock_movements
     WHERE tenant_id = ? AND source_type = ? AND source_id = ? AND instr(id, ':void:') = 0 AND sync_state <> 'deleted'`,
    [tenant, sourceType, String(id)],
  );
  // Earlier changes have no `reversed_on`: then it is the day on which the server got them, or the document's own if later.
  const date = isCalendarDay(reversedOn)
    ? reversedOn
    : movements.map(({ movement_date }) => String(movement_date)).reduce(laterOf, receivedOn(db, change));
  const reversals = movements.map((movement): Movement => {
    const { total_cost_minor: value, unit_cost_minor: unitCost } = movement;
    return {
      id: `${id}:void:${String(movement.id).split(':').at(-1)}`,
      product_id: String(movement.product_id),
      warehouse_id: String(movement.warehouse_id),
      qty_delta_scaled: -Number(movement.qty_delta_scaled),
      unit_cost_minor: unitCost == null ? null : Number(unitCost),
      total_cost_minor: value == null ? null : 0 - Number(value),
      currency: String(movement.currency),
    };
  });
  const by = { movement_date: date, movement_type: 'reversal', source_type: sourceType, source_id: String(id) };
  addMovements(db, change, by, reversals);
  return true;
}

/** The business's day on which the server took the change in: the same on every device. */
export const receivedOn = (db: SqliteLike, change: SyncChange): string =>
  businessToday(
    { raw: () => db, identity: { tenantId: authoritativeTenant(change) } },
    change.received_at ? new Date(change.received_at) : new Date(),
  );

/** The warehouse of this id, or the main one; none while the book has neither. */
export function findWarehouse(db: SqliteLike, tenant: string, id?: string | null): string | undefined {
  const row = id
    ? db.get('SELECT id FROM warehouses WHERE id = ? AND tenant_id = ?', [id, tenant])
    : db.get('SELECT id FROM warehouses WHERE tenant_id = ? AND is_default = 1 ORDER BY id LIMIT 1', [tenant]);
  return row && String(row.id);
}

export function findProduct(db: SqliteLike, tenant: string, id: string) {
  const row = db.get('SELECT currency, track_stock FROM products WHERE id = ? AND tenant_id = ?', [id, tenant]);
  return row && { currency: String(row.currency), isCounted: row.track_stock !== 0 };
}

/** The value of a movement, rounded half away from zero. */
export function movementCostMinor(unitCostMinor: number | null, qtyScaled: number): number | null {
  if (unitCostMinor === null) return null;
  const value = divRoundHalfAwayFromZero(BigInt(unitCostMinor) * BigInt(qtyScaled), QTY_SCALE);
  return toSafeSqlInteger(value, 'Stock movement cost');
}
