/*
 * Turns the server's purchases, payments and expenses into rows of the device book. Each applier
 * checks the payload and builds the whole row first, then stops with `WAITS` if an unsent edit of
 * the same record is pending, or quietly if `isHeld` finds that the book is up to date. Only after
 * that does it write the document, so neither case touches the stored one. Purchases and payments
 * also replace their child rows completely, and a purchase then passes its old and new lines to
 * the stock code, which works out what still has to move.
 */
import { insert, insertAll } from '../../database/insert.ts';
import type { ExpenseColumns } from '../../database/posting/expense.ts';
import type { PaymentColumns } from '../../database/posting/payment.ts';
import type { PurchaseColumns } from '../../database/posting/purchase-terms.ts';
import type { SqliteLike, SqlRow, SqlValue } from '../../database/sqlite-like.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import type { SyncChange } from '../wire.ts';
import {
  type Apply,
  authoritativeTenant,
  documentVersionIsHeld,
  fillsIn,
  idOf,
  linesOf,
  readPayload,
  signedBy,
  upsert,
  WAITS,
} from './change.ts';
import { applyDocumentStock, type LineMovement, reverseDocumentStock } from './document-stock.ts';
import { deferNonCreatePending } from './held-changes.ts';
import { optionalText, requiredCurrency, requiredSqlInteger, toQtyScaled } from './values.ts';

/** A purchase with its lines and the goods that came in. */
export const applyPurchase: Apply = (db, change) => {
  const payload = readPayload(change, 'purchase', PURCHASE_FIELDS);
  const tenant_id = authoritativeTenant(change);
  const id = idOf(payload);
  const currency = requiredCurrency(payload.currency, 'Purchase');
  // `bill_no_provisional: 0` marks the number as the server's. While the stored flag is 1,
  // `isHeld` lets any version through; once this row is written, the same version counts as held.
  const purchase = {
    id,
    tenant_id,
    bill_no: optionalText(payload.bill_no),
    supplier_id: optionalText(payload.supplier_id),
    warehouse_id: optionalText(payload.warehouse_id),
    purchase_date: optionalText(payload.purchase_date),
    subtotal_minor: requiredSqlInteger(payload.subtotal_minor, 'Purchase subtotal'),
    discount_minor: requiredSqlInteger(payload.discount_minor, 'Purchase discount'),
    tax_minor: requiredSqlInteger(payload.tax_minor, 'Purchase tax'),
    total_minor: requiredSqlInteger(payload.total_minor, 'Purchase total'),
    currency,
    status: optionalText(payload.status) ?? 'posted',
    bill_no_provisional: 0,
    ...signedBy(change),
  } satisfies PurchaseColumns;
  if (deferNonCreatePending(db, 'purchase', id, change)) return WAITS;
  if (isHeld(db, 'purchases', 'bill_no', purchase)) return undefined;

  // Must be read before the delete below, because the stock code needs the old lines to find the
  // difference. With 5000 stored and 8000 arriving for a product, it adds a movement of 3000. With
  // an empty list, `changedQuantities` returns nothing, and the new quantity would never reach a
  // stock that was already moved.
  const earlier = db.all('SELECT * FROM purchase_items WHERE tenant_id = ? AND purchase_id = ?', [tenant_id, id]);
  upsert(db, 'purchases', purchase, { created_at: new Date().toISOString() });
  // Deleting first also removes lines that the new version no longer has. A payload without
  // `items` leaves the purchase with no lines.
  db.run('DELETE FROM purchase_items WHERE tenant_id = ? AND purchase_id = ?', [tenant_id, id]);
  const lines = linesOf(payload.items).map((line) => ({
    id: optionalText(line.id),
    line_no: requiredSqlInteger(line.line_no, 'Purchase line number'),
    product_id: optionalText(line.product_id),
    qty_scaled: toQtyScaled(line.qty),
    unit_cost_minor: requiredSqlInteger(line.unit_cost_minor, 'Purchase line unit cost'),
    line_total_minor: requiredSqlInteger(line.line_total_minor, 'Purchase line total'),
  }));
  insertAll(db, 'purchase_items', { tenant_id, purchase_id: id, currency }, lines);

  applyDocumentStock(db, change, {
    sourceType: 'purchase',
    sourceId: id,
    movementType: 'purchase_receipt',
    date: purchase.purchase_date,
    warehouseId: purchase.warehouse_id,
    currency,
    lines: lines.map(receiptOf),
    earlier: earlier.map(receiptOf),
    isUncountedToo: true,
  });
  // Has to follow the movements above, since it reverses what it finds in the table. A purchase
  // that first arrives as void gets +5000 and then -5000, so it nets to zero; any other status
  // changes nothing here.
  reverseDocumentStock(db, change, 'purchase');
  return undefined;
};

/**
 * Only the presence of these fields is checked, so one that is null still passes `readPayload`.
 */
const PURCHASE_FIELDS = 'id bill_no supplier_id subtotal_minor discount_minor tax_minor total_minor currency'.split(
  ' ',
);

/**
 * Serves both the server's lines and the stored ones, which share these field names, so that the
 * two sides of the difference are in the same scaled units.
 */
const receiptOf = (line: Readonly<Record<string, SqlValue>>): LineMovement => ({
  productId: String(line.product_id),
  qty: Number(line.qty_scaled),
  unitCostMinor: Number(line.unit_cost_minor),
  valueMinor: Number(line.line_total_minor),
});

/** Money that came from a customer or went to a supplier, and what it settles. */
export const applyPayment: Apply = (db, change) => {
  const payload = readPayload(change, 'payment', PAYMENT_FIELDS);
  const tenant_id = authoritativeTenant(change);
  const id = idOf(payload);
  const currency = requiredCurrency(payload.currency, 'Payment');
  const amount_minor = requiredSqlInteger(payload.amount_minor, 'Payment amount');
  // Runs before the checks that can return early, so a version that has to wait, or that the book
  // already has, still leaves its history.
  keepAllocationHistory(db, change, id, payload.allocations);
  if (deferNonCreatePending(db, 'payment', id, change)) return WAITS;

  const payment = {
    id,
    tenant_id,
    payment_no: optionalText(payload.payment_no),
    direction: optionalText(payload.direction),
    party_id: optionalText(payload.party_id),
    payment_date: optionalText(payload.payment_date),
    amount_minor,
    currency,
    method: optionalText(payload.method) ?? 'cash',
    cash_account_id: optionalText(payload.cash_account_id),
    reference: optionalText(payload.reference),
    payment_no_provisional: 0,
    ...signedBy(change),
  } satisfies PaymentColumns;
  if (isHeld(db, 'payments', 'payment_no', payment)) return undefined;
  upsert(db, 'payments', payment, { created_at: new Date().toISOString() });
  // Both tables are cleared because a new version may settle another kind of document, for example
  // an invoice instead of a sale.
  for (const table of ['payment_allocations', 'payment_document_allocations']) {
    db.run(`DELETE FROM ${table} WHERE tenant_id = ? AND payment_id = ?`, [tenant_id, id]);
  }
  for (const allocation of linesOf(payload.allocations)) {
    // Null counts as unset: `{ sale_id: 's1', invoice_id: null }` yields only `sale_id`. None or
    // two of them throws, which undoes the payment written above together with its page.
    const targets = ALLOCATION_TARGETS.filter((field) => allocation[field] != null);
    const [target] = targets;
    if (!target || targets.length > 1) throw new Error('Payment allocation must identify exactly one document');
    const documentId = String(allocation[target]);
    const part = {
      id: uuidv7(),
      tenant_id,
      payment_id: id,
      amount_minor: requiredSqlInteger(allocation.amount_minor, 'Payment allocation amount'),
      currency,
    };
    // Here the target is itself the column name, and the row gets a fresh id at each rewrite, so
    // nothing should rely on that id. The other table names its document by kind and id, and keeps
    // the server's id if there is one.
    if (target === 'sale_id' || target === 'purchase_id') {
      insert(db, 'payment_allocations', { ...part, [target]: documentId });
    } else {
      insert(db, 'payment_document_allocations', {
        ...part,
        id: optionalText(allocation.id) ?? part.id,
        document_kind: target === 'invoice_id' ? 'invoice' : 'bill',
        document_id: documentId,
      });
    }
  }
  return undefined;
};

const PAYMENT_FIELDS = ['id', 'payment_no', 'direction', 'payment_date', 'amount_minor', 'currency'];
const ALLOCATION_TARGETS = ['sale_id', 'purchase_id', 'invoice_id', 'bill_id'] as const;

/** Keeps what each version of a payment settled, so that a past day is aged as it stood. */
function keepAllocationHistory(db: SqliteLike, change: SyncChange, paymentId: string, allocations: unknown): void {
  // An empty list is still kept, as `[]`: it says that this version settled nothing.
  if (change.received_at === undefined || !Array.isArray(allocations)) return;
  const received = new Date(change.received_at);
  if (Number.isNaN(received.getTime())) throw new Error('Invalid allocation history timestamp');
  // The time is brought to one UTC form, so 02:00+02:00 and 00:00Z compare as equal. The
  // allocations are compared as text, so even another order of keys counts as a difference.
  const version = {
    payment_id: paymentId,
    received_at: received.toISOString(),
    allocations: JSON.stringify(allocations),
  };
  const key = { tenant_id: authoritativeTenant(change), server_seq: change.server_seq };
  const held = db.get('SELECT * FROM payment_allocation_history WHERE tenant_id = ? AND server_seq = ?', [
    key.tenant_id,
    key.server_seq,
  ]);
  // A version that comes again must match its stored row in each of these columns; the row is
  // never updated.
  if (!held) insert(db, 'payment_allocation_history', { ...key, ...version });
  else if (Object.entries(version).some(([column, value]) => held[column] !== value)) {
    throw new Error('Immutable allocation history changed');
  }
}

export const applyExpense: Apply = (db, change) => {
  const payload = readPayload(change, 'expense', EXPENSE_FIELDS);
  const id = idOf(payload);
  const expense = {
    id,
    tenant_id: authoritativeTenant(change),
    expense_no: optionalText(payload.expense_no),
    expense_date: optionalText(payload.expense_date),
    expense_account_id: optionalText(payload.expense_account_id),
    paid_from_account_id: optionalText(payload.paid_from_account_id),
    amount_minor: requiredSqlInteger(payload.amount_minor, 'Expense amount'),
    currency: requiredCurrency(payload.currency, 'Expense'),
    category: optionalText(payload.category),
    notes: optionalText(payload.notes),
    expense_no_provisional: 0,
    ...signedBy(change),
  } satisfies ExpenseColumns;
  if (deferNonCreatePending(db, 'expense', id, change)) return WAITS;
  if (isHeld(db, 'expenses', 'expense_no', expense)) return undefined;
  upsert(db, 'expenses', expense, { created_at: new Date().toISOString() });
  return undefined;
};

const EXPENSE_FIELDS = ['id', 'expense_no', 'expense_date', 'amount_minor', 'currency'];

/**
 * With version 7 stored and final, 6 is held and 8 is not; 7 is held unless it fills a column that
 * is null in the book. Only the document's own columns are compared, not its lines. `table` and
 * `number` go straight into the SQL, so they must stay constants of the code.
 */
function isHeld(db: SqliteLike, table: string, number: string, row: SqlRow & { id: string; server_seq: number }) {
  const stored = db.get(`SELECT *, ${number}_provisional AS provisional FROM ${table} WHERE id = ?`, [row.id]);
  return stored !== undefined && documentVersionIsHeld(stored, row.server_seq) && !fillsIn(row, stored);
}
