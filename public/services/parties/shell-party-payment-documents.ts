import { outstandingDocuments } from '../../../packages/database/offline/payment-allocation.ts';
import { calledSale } from '../../shared/receipt-number.ts';
import { offlineSalesBook } from '../offline/offline-sales-book.ts';

/** A sale on which a customer still owes money, or a purchase on which a supplier is owed some. */
export interface OpenDocument {
  id: string;
  number: string;
  date: string;
  dueMinor: number;
}

const SIDES = {
  customer: ['sales', 'customer_id', 'sale_id', 'invoice_no', 'sale_date', 'notes'],
  supplier: ['purchases', 'supplier_id', 'purchase_id', 'bill_no', 'purchase_date', 'NULL'],
} as const;

/** More than anybody picks from; the oldest are settled first anyway. */
const MOST = 50;

/** The open documents of a party in the device book, oldest first. Fails when the book isn't open to whoever is signed in. */
export function openDocuments(partyId: string, kind: keyof typeof SIDES): OpenDocument[] {
  return allOpen(partyId, kind).slice(0, MOST).map(told(kind));
}

/** The open document that has this number. Nothing where another document of the party has it too, even a settled one. */
export function openDocumentNumbered(partyId: string, kind: keyof typeof SIDES, number: string): OpenDocument | null {
  const [table, partyColumn, , numberColumn, , notesColumn] = SIDES[kind];
  const book = offlineSalesBook();
  const same = book.raw().all(
    `SELECT id FROM ${table} WHERE tenant_id = ?1 AND ${partyColumn} = ?2 AND currency = ?3 AND status = 'posted'
       AND sync_state <> 'deleted' AND (LOWER(${numberColumn}) = ?4 OR LOWER(${notesColumn}) = 'receipt ' || ?4) LIMIT 2`,
    [book.identity.tenantId, partyId, book.identity.functionalCurrency, number.toLowerCase()],
  );
  const document = same.length === 1 && allOpen(partyId, kind).find(({ id }) => id === same[0]?.id);
  return document ? told(kind)(document) : null;
}

function allOpen(partyId: string, kind: keyof typeof SIDES) {
  const [table, partyColumn, idColumn] = SIDES[kind];
  const book = offlineSalesBook();
  const { tenantId, functionalCurrency } = book.identity;
  return outstandingDocuments(book.raw(), table, partyColumn, partyId, idColumn, tenantId, functionalCurrency);
}

function told(kind: keyof typeof SIDES) {
  const [table, , , numberColumn, dateColumn, notesColumn] = SIDES[kind];
  const book = offlineSalesBook();
  const sql = `SELECT ${numberColumn} AS number, ${dateColumn} AS date, ${notesColumn} AS notes FROM ${table} WHERE id = ? AND tenant_id = ?`;
  return ({ id, outstandingMinor: dueMinor }: { id: string; outstandingMinor: number }): OpenDocument => {
    const row = book.raw().get(sql, [id, book.identity.tenantId]);
    return { id, number: calledSale(String(row?.number ?? ''), row?.notes), date: String(row?.date ?? ''), dueMinor };
  };
}
