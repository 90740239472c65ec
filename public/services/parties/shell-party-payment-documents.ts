import { outstandingDocuments } from '../../../packages/database/offline/payment-allocation.ts';
import { offlineSalesBook } from '../offline/offline-sales-book.ts';

/** A sale on which a customer still owes money, or a purchase on which a supplier is owed some. */
export interface OpenDocument {
  id: string;
  number: string;
  dueMinor: number;
}

const SIDES = {
  customer: ['sales', 'customer_id', 'sale_id', 'invoice_no'],
  supplier: ['purchases', 'supplier_id', 'purchase_id', 'bill_no'],
} as const;

/** More than anybody picks from; the oldest are settled first anyway. */
const MOST = 50;

/** The open documents of a party in the device book, oldest first. Fails when the book isn't open to whoever is signed in. */
export function openDocuments(partyId: string, kind: keyof typeof SIDES): OpenDocument[] {
  const [table, partyColumn, idColumn, numberColumn] = SIDES[kind];
  const book = offlineSalesBook();
  const { tenantId, functionalCurrency } = book.identity;
  const db = book.raw();
  return outstandingDocuments(db, table, partyColumn, partyId, idColumn, tenantId, functionalCurrency)
    .slice(0, MOST)
    .map(({ id, outstandingMinor }) => {
      const row = db.get(`SELECT ${numberColumn} AS number FROM ${table} WHERE id = ? AND tenant_id = ?`, [
        id,
        tenantId,
      ]);
      return { id, number: String(row?.number ?? ''), dueMinor: outstandingMinor };
    });
}
