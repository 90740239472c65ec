import { uuidv7 } from '../../shared/uuid.ts';
import { insert } from '../insert.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { exactToNumber } from './frame-amounts.ts';

/** What a payment settles of one document. */
export interface Allocation {
  sale_id?: string;
  purchase_id?: string;
  amount_minor: number;
}

export interface OutstandingDocument {
  id: string;
  outstandingMinor: number;
}

type DocumentTable = 'sales' | 'purchases';

/** What is owed on a document: void and deleted ones owe nothing, deleted payments settled nothing. */
const due = (table: DocumentTable, idColumn: string) => `
  SELECT d.id, CAST(d.total_minor AS TEXT) AS total, CAST(COALESCE((
    SELECT SUM(a.amount_minor) FROM payment_allocations a
    JOIN payments p ON p.id = a.payment_id AND p.tenant_id = a.tenant_id AND p.sync_state <> 'deleted'
    WHERE a.tenant_id = d.tenant_id AND a.${idColumn} = d.id
  ), 0) AS TEXT) AS allocated
  FROM ${table} d
  WHERE d.tenant_id = ? AND d.status <> 'void' AND d.sync_state <> 'deleted'`;

/** The documents on which a party still owes or is owed, oldest first. */
export function outstandingDocuments(
  db: SqliteLike,
  table: DocumentTable,
  partyColumn: 'customer_id' | 'supplier_id',
  partyId: string,
  idColumn: 'sale_id' | 'purchase_id',
  tenantId: string,
  currency: string,
): OutstandingDocument[] {
  const date = table === 'sales' ? 'sale_date' : 'purchase_date';
  return db
    .all(`${due(table, idColumn)} AND d.${partyColumn} = ? AND d.currency = ? ORDER BY d.${date}, d.created_at, d.id`, [
      tenantId,
      partyId,
      currency,
    ])
    .map(({ id, total, allocated }) => ({
      id: String(id),
      outstandingMinor: exactToNumber(BigInt(String(total)) - BigInt(String(allocated)), 'An outstanding balance'),
    }))
    .filter(({ outstandingMinor }) => outstandingMinor > 0);
}

/** Settles the documents in their order until nothing is left of the amount; first of all what it settled before. */
export function spread(
  amountMinor: number,
  documents: readonly OutstandingDocument[],
  idColumn: 'sale_id' | 'purchase_id',
  before: ReadonlyMap<string, number> = new Map(),
): Allocation[] {
  let left = amountMinor;
  const take = (mostMinor: number) => {
    const part = Math.max(0, Math.min(left, mostMinor));
    left -= part;
    return part;
  };
  const again = documents.map(({ id, outstandingMinor }) => take(Math.min(before.get(id) ?? 0, outstandingMinor)));
  return documents.flatMap(({ id, outstandingMinor }, at) => {
    const settled = again[at] ?? 0;
    const part = settled + take(outstandingMinor - settled);
    return part > 0 ? [{ [idColumn]: id, amount_minor: part }] : [];
  });
}

/** What is due on a document at this moment. */
export function dueOn(db: SqliteLike, tenantId: string, { sale_id, purchase_id }: Omit<Allocation, 'amount_minor'>) {
  const document = sale_id
    ? db.get(`${due('sales', 'sale_id')} AND d.id = ?`, [tenantId, sale_id])
    : db.get(`${due('purchases', 'purchase_id')} AND d.id = ?`, [tenantId, purchase_id ?? null]);
  if (!document) return 0;
  return exactToNumber(BigInt(String(document.total)) - BigInt(String(document.allocated)), 'An outstanding balance');
}

/** Writes an allocation against what is due on its document at this moment. */
export function allocate(
  db: SqliteLike,
  tenantId: string,
  payment: { id: string; currency: string },
  { amount_minor, ...document }: Allocation,
): void {
  if (amount_minor > dueOn(db, tenantId, document)) {
    throw new OutboxError(
      'OVER_ALLOCATED_DOCUMENT',
      'This allocation exceeds the current amount due; review the payment or record the excess separately',
    );
  }
  insert(db, 'payment_allocations', {
    id: uuidv7(),
    tenant_id: tenantId,
    payment_id: payment.id,
    sale_id: document.sale_id ?? null,
    purchase_id: document.purchase_id ?? null,
    amount_minor,
    currency: payment.currency,
  });
}
