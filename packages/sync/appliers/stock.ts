/*
 * Applies the changes that move stock outside sales: single movements, opening stock, adjustments,
 * returns and delivery challans. A single movement is upserted under its own id. The others are
 * first read as a document with lines, and an empty or void one ends there without a movement.
 * Opening stock and adjustments need a warehouse and build their movements line by line in
 * addLines, while returns and challans hand signed lines to applyDocumentStock.
 */
import { negated } from '../../database/posting/exact-amounts.ts';
import { COUNTED } from '../../database/posting/typed-late.ts';
import type { SqliteLike } from '../../database/sqlite-like.ts';
import type { SyncChange } from '../wire.ts';
import {
  type Apply,
  authoritativeTenant,
  idOf,
  linesOf,
  type Payload,
  parsePayload,
  readPayload,
  signedBy,
  upsert,
} from './change.ts';
import {
  addMovements,
  applyDocumentStock,
  findProduct,
  findWarehouse,
  type Movement,
  movementCostMinor,
} from './document-stock.ts';
import { hasPendingOutbox, holdBack, keepForLater } from './held-changes.ts';
import { optionalText, requiredCurrency, requiredSqlInteger, toQtyScaled, toSafeSqlInteger } from './values.ts';

/** A movement that has no document on the device, such as material that went into production. */
export const applyStockMovement: Apply = (db, change) => {
  const payload = readPayload(change, 'stock movement', MOVEMENT_FIELDS);
  const tenant_id = authoritativeTenant(change);
  const currency = requiredCurrency(payload.currency, 'Stock movement');
  const id = idOf(payload);
  if (hasPendingOutbox(db, 'stock_movement', id)) return holdBack(db, change, 'pending_outbox');

  // 0 stands both for no row and for a row without a server_seq, such as one that the device made
  // itself. In both cases the server's version may be written.
  const heldSeq = Number(db.get('SELECT server_seq FROM stock_movements WHERE id = ?', [id])?.server_seq ?? 0);
  // A row from another server version isn't overwritten; the change is held back instead. The same
  // version may come again and simply writes the row once more.
  if (heldSeq !== 0 && heldSeq !== Number(change.server_seq)) {
    return holdBack(db, change, 'version_mismatch');
  }
  // The scaled quantity is preferred when it is there, and a 0 in it counts as present. Otherwise
  // qty_delta is converted: "-2.5" becomes -25000. A missing unit or total cost stays null.
  upsert(db, 'stock_movements', {
    id,
    tenant_id,
    product_id: optionalText(payload.product_id),
    warehouse_id: optionalText(payload.warehouse_id),
    movement_date: optionalText(payload.movement_date),
    movement_type: optionalText(payload.movement_type),
    qty_delta_scaled:
      payload.qty_delta_scaled == null
        ? toQtyScaled(payload.qty_delta)
        : requiredSqlInteger(payload.qty_delta_scaled, 'Stock movement quantity'),
    unit_cost_minor: toSafeSqlInteger(payload.unit_cost_minor, 'Stock movement unit cost'),
    total_cost_minor: toSafeSqlInteger(payload.total_cost_minor, 'Stock movement total cost'),
    currency,
    source_type: optionalText(payload.source_type),
    source_id: optionalText(payload.source_id),
    provisional: toSafeSqlInteger(payload.provisional, 'Stock movement state') ?? 0,
    ...signedBy(change),
  });
  return undefined;
};

const MOVEMENT_FIELDS = ['id', 'product_id', 'warehouse_id', 'movement_date', 'movement_type', 'currency'];

export const applyOpeningStock: Apply = (db, change) => {
  const document = documentWithLines(change);
  if (!document) return undefined;
  const warehouseId = findWarehouse(db, authoritativeTenant(change), optionalText(document.payload.warehouse_id));
  // Without a warehouse the whole document is kept, not just some of its lines, and nothing has
  // been written yet. It is tried again once a warehouse has been applied.
  if (!warehouseId) {
    console.warn('[sync-appliers] opening_stock:CREATE skipped: no default warehouse yet');
    return keepForLater(db, change);
  }
  addLines(db, change, document, {
    warehouseId,
    date: document.payload.opening_date,
    movementType: 'opening_stock',
    sourceType: 'opening_balance',
    quantity: 'qty',
    costLabel: 'Opening stock unit cost',
  });
  return undefined;
};

/** A write-off, a breakage or the correction of a count. */
export const applyStockAdjustment: Apply = (db, change) => {
  const document = documentWithLines(change);
  if (!document) return undefined;
  const { payload } = document;
  const warehouseId = findWarehouse(db, authoritativeTenant(change), optionalText(payload.warehouse_id));
  if (!warehouseId) {
    console.warn('[sync-appliers] stock_adjustment:CREATE skipped: no warehouse yet');
    return keepForLater(db, change);
  }
  // The quantity comes from qty_delta, which has its own sign: "-3" takes 30000 scaled units out,
  // "3" puts them in. A count gets its own movement type, so it can be told from an ordinary
  // adjustment.
  addLines(db, change, document, {
    warehouseId,
    date: payload.adjustment_date,
    movementType: payload.is_count ? COUNTED : 'adjustment',
    sourceType: 'stock_adjustment',
    quantity: 'qty_delta',
    costLabel: 'Adjustment unit cost',
  });
  return undefined;
};

/** Goods that came back from a customer, or went back to a supplier. Its money comes with its journal entry. */
export const applyReturn: Apply = (db, change) => {
  const document = documentWithLines(change);
  if (!document) return undefined;
  const { id, payload, lines } = document;
  // Any direction other than purchase_return counts as goods from a customer and adds stock. A
  // line of 2 becomes 20000 for a customer's return and -20000 for one to a supplier.
  const isPurchase = payload.direction === 'purchase_return';
  const sign = isPurchase ? -1 : 1;
  // The lines have no valueMinor, so the cost isn't taken from the payload. The result is passed
  // on, because the settling wrapper must see whether the change waits.
  return applyDocumentStock(db, change, {
    sourceType: 'return',
    sourceId: id,
    movementType: isPurchase ? 'purchase_return' : 'sales_return',
    date: optionalText(payload.return_date),
    warehouseId: optionalText(payload.warehouse_id),
    currency: optionalText(payload.currency),
    lines: lines.map((line) => ({ productId: String(line.product_id), qty: sign * toQtyScaled(line.qty) })),
  });
};

/** Goods that left with a delivery challan. Those of a sale or an order leave with the sale's own lines. */
export const applyDeliveryChallan: Apply = (db, change) => {
  const document = documentWithLines(change);
  // Moving stock here for a challan that names a sale or an order would take the same goods out
  // twice.
  if (!document || document.payload.sale_id || document.payload.customer_order_id) return undefined;
  const { id, payload, lines } = document;
  return applyDocumentStock(db, change, {
    sourceType: 'delivery_challan',
    sourceId: id,
    movementType: 'dispatch',
    date: optionalText(payload.dispatch_date),
    warehouseId: optionalText(payload.warehouse_id),
    currency: optionalText(payload.currency),
    lines: lines.map((line) => {
      // The cost gets the same sign as the quantity, so 900 becomes -900. An absent cost stays
      // null and isn't turned into 0.
      const cost = toSafeSqlInteger(line.total_cost_minor, 'Challan line cost');
      return {
        productId: String(line.product_id),
        qty: -toQtyScaled(line.qty),
        valueMinor: cost === null ? null : negated(cost),
      };
    }),
  });
};

interface StockDocument {
  readonly id: string;
  readonly payload: Payload;
  readonly lines: readonly Payload[];
}

/** A document that moves stock. One that is void when it first comes never moved any here. */
function documentWithLines(change: SyncChange): StockDocument | undefined {
  // A payload that can't be parsed becomes an empty object, has no id and so ends as undefined.
  // The callers treat that as done, not as waiting.
  const payload = (parsePayload(change) ?? {}) as Payload;
  const lines = linesOf(payload.items);
  if (!payload.id || payload.status === 'void' || lines.length === 0) return undefined;
  return { id: String(payload.id), payload, lines };
}

/**
 * What differs between opening stock and an adjustment, so that addLines can serve both. The date
 * is still the raw payload value and becomes text only when the movements are written.
 */
interface LineRules {
  readonly warehouseId: string;
  readonly date: unknown;
  readonly movementType: string;
  readonly sourceType: string;
  /** The field of a line that holds its quantity. */
  readonly quantity: string;
  readonly costLabel: string;
}

/** Writes a movement for each line of a product that the book has. A line keeps its place when others are left out. */
function addLines(db: SqliteLike, change: SyncChange, { id, lines }: StockDocument, rules: LineRules): void {
  const tenant = authoritativeTenant(change);
  const movements: Movement[] = [];
  // A change may bring only a piece of a long document, from the first index up to but not
  // including the second. Without a piece, all lines are taken.
  const [from, to] = change.piece ?? [0, lines.length];
  for (const [place, line] of lines.slice(from, to).entries()) {
    const productId = String(line.product_id);
    const product = findProduct(db, tenant, productId);
    // The quantity of an unknown product isn't read at all, so a malformed one there can't fail
    // the change. For a known product it throws.
    const qty = product ? toQtyScaled(line[rules.quantity]) : 0;
    if (!product || qty === 0) continue;
    const unitCost = toSafeSqlInteger(line.unit_cost_minor, rules.costLabel);
    // The id counts from the start of the document, not of the piece: with a piece from 100, its
    // fourth line gets the suffix 103. Pieces therefore can't collide, and the same line gets the
    // same id each time. A line without a currency takes the product's.
    movements.push({
      id: `${id}:${from + place}`,
      product_id: productId,
      warehouse_id: rules.warehouseId,
      qty_delta_scaled: qty,
      unit_cost_minor: unitCost,
      total_cost_minor: movementCostMinor(unitCost, qty),
      currency: optionalText(line.currency) || product.currency,
    });
  }
  const by = {
    movement_date: optionalText(rules.date),
    movement_type: rules.movementType,
    source_type: rules.sourceType,
    source_id: id,
  };
  // All movements of the piece are handed over together after the loop, so a line that throws
  // stops the change before any of them is written.
  addMovements(db, change, by, movements);
}
