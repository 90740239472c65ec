import { QTY_DECIMALS } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { insert } from '../../../packages/database/insert.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { mainPlace } from '../stock/stock.ts';
import { needPlace } from '../stock/stock-moves.ts';
import { DECIMALS, findBom, isBackflushed, materialsFor } from './boms.ts';

/** What is to be made, of which bill of materials. */
export interface NewProductionOrder {
  readonly orderNo: string;
  readonly productId: string;
  readonly bomId: string;
  readonly placeId?: string | undefined;
  /** The planned quantity in ten-thousandths. */
  readonly planned: number;
  readonly start: string;
  readonly end: string;
}

export function addProductionOrder(call: Call, id: string, order: NewProductionOrder): void {
  const { book, tenant } = call;
  const { orderNo, productId, bomId, planned, start, end } = order;
  const bom = findBom(call, bomId);
  if (bom.status !== 'active' || bom.product_id !== productId) {
    refuse(409, 'BOM_NOT_ACTIVE', [
      'Choose the active bill of materials of this product, not version {version}.',
      { version: String(bom.version) },
    ]);
  }
  if (end < start) refuse(422, 'PRODUCTION_DATES', 'The order would end before it starts.');
  if (book.get('SELECT 1 FROM production_orders WHERE tenant_id = ? AND order_no = ?', [tenant.id, orderNo])) {
    refuse(409, 'ORDER_NO_TAKEN', ['There is a production order {number} already.', { number: orderNo }]);
  }
  insert(book, 'production_orders', {
    id,
    tenant_id: tenant.id,
    order_no: orderNo,
    product_id: productId,
    bom_id: bomId,
    warehouse_id: needPlace(call, order.placeId ?? mainPlace(call)),
    planned_qty_scaled: planned,
    planned_start: start,
    planned_end: end,
    currency: tenant.currency,
  });
  for (const [component, required] of materialsFor(call, bom, BigInt(planned))) {
    insert(book, 'production_material_reservations', {
      id: uuidv7(),
      tenant_id: tenant.id,
      production_order_id: id,
      component_product_id: component,
      required_qty_scaled: Number(required) * FINER,
    });
  }
  recordChange(call, { entity: 'production_order', id, action: 'create' });
}

/** Lets the work begin. */
export function releaseProductionOrder(call: Call, id: string): void {
  const order = findProductionOrder(call, id);
  if (order.status === 'released') return;
  if (order.status !== 'planned')
    refuse(409, 'PRODUCTION_RELEASED', ['{order} has been released before.', { order: String(order.order_no) }]);
  call.book.run("UPDATE production_orders SET status = 'released' WHERE id = ?", [id]);
  recordChange(call, { entity: 'production_order', id, action: 'update', after: { status: 'released' } });
}

export const PRODUCTION_ORDERS = listOf(
  'production_orders',
  {
    columns: 'r.*, p.name AS product_name',
    join: 'JOIN products p ON p.id = r.product_id',
    search: ['r.order_no', 'p.name'],
    codes: ['r.order_no'],
    day: 'r.planned_start',
    filters: { status: [oneOf('planned', 'released', 'in_progress', 'completed', 'cancelled'), 'r.status = ?'] },
    totals: { open: "COALESCE(SUM(r.status NOT IN ('completed', 'cancelled')), 0)" },
  },
  () => tellProductionOrder,
);

const tellProductionOrder = (row: SqlRow) => ({
  ...tell(
    row,
    'id order_no product_id product_name bom_id warehouse_id planned_qty completed_qty status planned_start',
  ),
  ...tell(row, 'planned_end actual_start actual_end actual_material_minor actual_labor_minor actual_overhead_minor'),
  currency: String(row.currency),
});

/** The order with its materials, and with what was finished of it. */
export function readProductionOrder(call: LedgerCall, id: string) {
  const completions = call.book.all(
    `SELECT c.*, r.reversal_id, r.reversed_on AS reversal_date FROM production_completions c
     LEFT JOIN server_completion_reversals r ON r.completion_id = c.id
     WHERE c.production_order_id = ? ORDER BY c.rowid DESC`,
    [id],
  );
  const order = findProductionOrder(call, id);
  const bom = findBom(call, String(order.bom_id));
  const byItself = materialsFor(call, bom, BigInt(Number(order.planned_qty_scaled)), isBackflushed);
  return {
    production_order: tellProductionOrder(order),
    components: componentsOf(call, id).map(({ productId, name, sku, required, issued }) => ({
      product_id: productId,
      name,
      sku,
      required_qty: quantityText(required),
      issued_qty: quantityText(issued),
      is_automatic: byItself.has(productId),
      status: issued >= required ? 'issued' : issued > 0n ? 'partial' : 'reserved',
    })),
    completions: completions.map((row) =>
      tell(row, 'id completed_date quantity unit_cost_minor total_cost_minor reversal_id reversal_date'),
    ),
  };
}

export const findProductionOrder = (call: LedgerCall, id: string): SqlRow =>
  PRODUCTION_ORDERS.find(call, id) ?? refuse(404, 'PRODUCTION_ORDER_NOT_FOUND', 'There is no such production order.');

/** A material that an order needs, and how much of it has gone into the work. */
export interface Component {
  readonly productId: string;
  readonly name: string;
  readonly sku: unknown;
  /** The required quantity in ten-thousandths, as all stock. */
  readonly required: bigint;
  readonly issued: bigint;
}

export const componentsOf = ({ book }: LedgerCall, orderId: string): Component[] =>
  book
    .all(
      `SELECT r.*, p.name, p.sku FROM production_material_reservations r
       JOIN products p ON p.id = r.component_product_id WHERE r.production_order_id = ? ORDER BY r.rowid`,
      [orderId],
    )
    .map((row) => ({
      productId: String(row.component_product_id),
      name: String(row.name),
      sku: row.sku,
      required: BigInt(Number(row.required_qty_scaled)) / BigInt(FINER),
      issued: BigInt(Number(row.issued_qty_scaled)) / BigInt(FINER),
    }));

/** The tables count materials in millionths. */
export const FINER = 10 ** (DECIMALS.material - QTY_DECIMALS);

export const completionReversalsMigration: Migration = {
  id: '2026-12-27 reversals of completions',
  sql: `
    CREATE TABLE server_completion_reversals (
      completion_id TEXT PRIMARY KEY REFERENCES production_completions (id),
      reversal_id TEXT NOT NULL UNIQUE,
      reversed_on TEXT NOT NULL
    );
    CREATE INDEX server_materials_of_order ON production_material_reservations (production_order_id);`,
};
