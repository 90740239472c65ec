/*
 * Applies a server version of a sale: its header, product lines, service lines and the stock they
 * move. The stored lines are read first, because they are deleted and rewritten later while the
 * stock step still needs them to compare old with new. A version that the book already holds is
 * written again only if it adds something to the header or the lines. The old and new product
 * lines pass through the same conversion to signed movements, so both sides of that comparison
 * follow one sign rule.
 */
import { insertAll } from '../../database/insert.ts';
import { negated } from '../../database/posting/exact-amounts.ts';
import type { SaleColumns } from '../../database/posting/sale-terms.ts';
import type { SqliteLike, SqlRow, SqlValue } from '../../database/sqlite-like.ts';
import { messageOf } from '../../shared/message-of.ts';
import type { SyncChange } from '../wire.ts';
import {
  type Apply,
  authoritativeTenant,
  documentVersionIsHeld,
  fillsIn,
  idOf,
  linesOf,
  type Payload,
  readPayload,
  signedBy,
  upsert,
  WAITS,
} from './change.ts';
import { applyDocumentStock, type LineMovement, reverseDocumentStock } from './document-stock.ts';
import { deferNonCreatePending } from './held-changes.ts';
import { optionalText, requiredCurrency, requiredSqlInteger, toQtyScaled, toSafeSqlInteger } from './values.ts';

const FIELDS =
  'id invoice_no customer_id subtotal_minor discount_minor tax_minor total_minor cogs_minor currency'.split(' ');

/** A sale with its lines and its stock. One that this device made gets the server's number and figures. */
export const applySale: Apply = (db, change) => {
  const payload = readSale(change);
  const tenant_id = authoritativeTenant(change);
  const id = idOf(payload);
  // Nothing has been written at this point. WAITS tells the settling wrapper to leave the held
  // versions of this sale alone.
  if (deferNonCreatePending(db, 'sale', id, change)) return WAITS;

  const stored = db.get('SELECT *, invoice_no_provisional AS provisional FROM sales WHERE id = ?', [id]);
  // Must happen before the deletes below, or the stock step would get an empty list of earlier
  // lines and take the sale for one that had moved nothing.
  const earlier = {
    items: stored ? readLines(db, 'sale_items', tenant_id, id) : [],
    services: stored ? readLines(db, 'sale_service_items', tenant_id, id) : [],
  };
  const held = documentVersionIsHeld(stored, change.server_seq) ? stored : undefined;
  // A held row with another server_seq wins and the change is dropped. The same server_seq goes
  // on, because a repeated version can still complete what is stored.
  if (held && Number(held.server_seq) !== Number(change.server_seq)) return undefined;
  const sale = { tenant_id, ...readHeader(payload), ...signedBy(change) };
  if (held && !fillsIn(sale, held) && !bringsLines(payload, earlier)) return undefined;

  upsert(db, 'sales', sale, { created_at: new Date().toISOString() });
  if (stored) {
    // The lines are replaced as a whole, so one that the server no longer sends disappears instead
    // of staying beside the new ones.
    db.run('DELETE FROM sale_items WHERE tenant_id = ? AND sale_id = ?', [tenant_id, id]);
    db.run('DELETE FROM sale_service_items WHERE tenant_id = ? AND sale_id = ?', [tenant_id, id]);
    // Needed only for a sale that was here before, since a new one has no provisional entry to
    // give up.
    if (sale.cogs_minor === 0) dropProvisionalCost(db, tenant_id, id);
  }
  const ofSale = { tenant_id, sale_id: id, currency: sale.currency };
  // A line that can't be read throws after the old lines are deleted. The applier therefore has to
  // run in a transaction, as applyHeldChanges gives it, so that the old lines come back.
  const services = linesOf(payload.service_items).map(readServiceLine);
  const items = linesOf(payload.items).map(readProductLine);
  insertAll(db, 'sale_service_items', ofSale, services);
  insertAll(db, 'sale_items', ofSale, items);

  applyDocumentStock(db, change, {
    sourceType: 'sale',
    sourceId: id,
    movementType: 'sale',
    date: sale.sale_date,
    warehouseId: sale.warehouse_id,
    currency: sale.currency,
    lines: items.map(movementOf),
    earlier: earlier.items.map(movementOf),
  });
  reverseDocumentStock(db, change, 'sale');
  return undefined;
};

function readSale(change: SyncChange): Payload {
  try {
    return readPayload(change, 'sale', FIELDS);
  } catch (error) {
    // The error is logged and thrown again, so an invalid sale still fails its change instead of
    // being skipped.
    console.error('[appliers] Sale validation failed:', messageOf(error));
    throw error;
  }
}

function readHeader(payload: Payload) {
  const warehouse_id = optionalText(payload.warehouse_id);
  // No product lines and two service lines may come without a warehouse. No lines of either kind
  // may not: such a payload throws unless it names a warehouse.
  const isServicesOnly = linesOf(payload.items).length === 0 && linesOf(payload.service_items).length > 0;
  if (warehouse_id === null && !isServicesOnly) {
    throw new Error(
      'A product sale needs its synchronized warehouse; a service-only sale needs its actual service lines',
    );
  }
  // The 0 in invoice_no_provisional marks the number as the server's, which replaces one that the
  // device gave. The money fields are required and throw when missing, while a missing status
  // counts as posted.
  return {
    id: idOf(payload),
    invoice_no: optionalText(payload.invoice_no),
    invoice_no_provisional: 0,
    customer_id: optionalText(payload.customer_id),
    warehouse_id,
    sale_date: optionalText(payload.sale_date),
    due_date: optionalText(payload.due_date),
    notes: optionalText(payload.notes),
    status: optionalText(payload.status) ?? 'posted',
    currency: requiredCurrency(payload.currency, 'Sale'),
    subtotal_minor: requiredSqlInteger(payload.subtotal_minor, 'Sale subtotal'),
    discount_minor: requiredSqlInteger(payload.discount_minor, 'Sale discount'),
    tax_minor: requiredSqlInteger(payload.tax_minor, 'Sale tax'),
    total_minor: requiredSqlInteger(payload.total_minor, 'Sale total'),
    cogs_minor: requiredSqlInteger(payload.cogs_minor, 'Sale COGS'),
  } satisfies SaleColumns;
}

const readLines = (db: SqliteLike, table: 'sale_items' | 'sale_service_items', tenantId: string, saleId: string) =>
  db.all(`SELECT * FROM ${table} WHERE tenant_id = ? AND sale_id = ?`, [tenantId, saleId]);

function bringsLines(payload: Payload, held: { items: SqlRow[]; services: SqlRow[] }): boolean {
  const services = linesOf(payload.service_items);
  // Service lines count as new when none are stored and some arrive. For product lines only a
  // changed discount or tax on a stored line counts.
  return (
    (held.services.length === 0 && services.length > 0) ||
    lineDiffers(held.items, linesOf(payload.items)) ||
    lineDiffers(held.services, services)
  );
}

/**
 * Compares by line id, as text, so 150 and "150" are equal. A stored discount of 0 against a sent
 * 150 is a difference; a null in the payload is not, and neither is a line whose id isn't stored.
 */
function lineDiffers(stored: readonly SqlRow[], lines: readonly Payload[]): boolean {
  const byId = new Map(stored.map((line) => [line.id, line]));
  return lines.some((line) => {
    const held = byId.get(String(line.id));
    return (
      held &&
      ['discount_minor', 'tax_minor'].some(
        (field) => line[field] != null && String(line[field]) !== String(held[field]),
      )
    );
  });
}

/**
 * A missing cost stays null, while a missing discount or tax becomes 0. The difference matters in
 * movementOf, which passes an unknown cost on as null and not as goods that cost nothing.
 */
const readProductLine = (line: Payload) => ({
  id: optionalText(line.id),
  line_no: requiredSqlInteger(line.line_no, 'Sale line number'),
  product_id: optionalText(line.product_id),
  qty_scaled: toQtyScaled(line.qty),
  unit_price_minor: requiredSqlInteger(line.unit_price_minor, 'Sale line unit price'),
  line_total_minor: requiredSqlInteger(line.line_total_minor, 'Sale line total'),
  cogs_minor: toSafeSqlInteger(line.cogs_minor, 'Sale line COGS'),
  discount_minor: toSafeSqlInteger(line.discount_minor, 'Sale discount') ?? 0,
  tax_minor: toSafeSqlInteger(line.tax_minor, 'Sale tax') ?? 0,
});

const readServiceLine = (line: Payload) => ({
  id: optionalText(line.id),
  line_no: requiredSqlInteger(line.line_no, 'Service line number'),
  service_id: optionalText(line.service_id),
  description: optionalText(line.description),
  revenue_account_id: optionalText(line.revenue_account_id),
  qty_scaled: toQtyScaled(line.qty),
  unit_price_minor: requiredSqlInteger(line.unit_price_minor, 'Service unit price'),
  line_total_minor: requiredSqlInteger(line.line_total_minor, 'Service line total'),
  discount_minor: toSafeSqlInteger(line.discount_minor, 'Service discount') ?? 0,
  tax_minor: toSafeSqlInteger(line.tax_minor, 'Service tax') ?? 0,
});

/**
 * Goods leave, so both signs turn: a line with 30000 scaled units and a cost of 4500 becomes a
 * quantity of -30000 and a value of -4500.
 */
const movementOf = ({ product_id, qty_scaled, cogs_minor }: Readonly<Record<string, SqlValue>>): LineMovement => ({
  productId: String(product_id),
  qty: -Number(qty_scaled),
  valueMinor: cogs_minor == null ? null : negated(Number(cogs_minor)),
});

/** The server posts no entry for goods that cost nothing, so none comes to replace the one that this device posted. */
function dropProvisionalCost(db: SqliteLike, tenantId: string, saleId: string): void {
  // The plus before state keeps SQLite from using an index on that column, so the search goes by
  // the other terms. Only provisional entries change; a final one stays as it is.
  db.run(
    `UPDATE journal_entries SET state = 'superseded'
     WHERE tenant_id = ? AND source_type = 'sale_cogs' AND source_id = ? AND +state = 'provisional'`,
    [tenantId, saleId],
  );
}
