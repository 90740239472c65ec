import {
  type OutstandingDocument,
  outstandingDocuments,
} from '../../../packages/database/posting/payment-allocation.ts';
import { calledSale } from '../../shared/receipt-number.ts';
import { offlineSalesBook } from '../offline/offline-sales-book.ts';

/** A sale on which a customer still owes money, or a purchase or an expense on which a supplier is owed some. */
export interface OpenDocument {
  id: string;
  number: string;
  date: string;
  dueMinor: number;
}

/** More than anybody picks from; the oldest are settled first anyway. */
const MOST = 50;

/** The open documents of a party in the device book, oldest first. Fails when the book isn't open to whoever is signed in. */
export const openDocuments = (partyId: string, kind: keyof typeof NUMBERED): OpenDocument[] =>
  allOpen(partyId, kind).slice(0, MOST).map(told);

const NUMBERED = {
  customer: ['sales', 'customer_id', 'invoice_no', 'notes'],
  supplier: ['purchases', 'supplier_id', 'bill_no', 'NULL'],
} as const;

/** The open document that has this number. Nothing where another document of the party has it too, even a settled one. */
export function openDocumentNumbered(
  partyId: string,
  kind: keyof typeof NUMBERED,
  number: string,
): OpenDocument | null {
  const [table, partyColumn, numberColumn, notesColumn] = NUMBERED[kind];
  const book = offlineSalesBook();
  const same = book.raw().all(
    `SELECT id FROM ${table} WHERE tenant_id = ?1 AND ${partyColumn} = ?2 AND currency = ?3 AND status = 'posted'
       AND sync_state <> 'deleted' AND (LOWER(${numberColumn}) = ?4 OR LOWER(${notesColumn}) = 'receipt ' || ?4)
     UNION ALL SELECT id FROM expenses WHERE tenant_id = ?1 AND sync_state <> 'deleted' AND LOWER(expense_no) = ?4 LIMIT 2`,
    [book.identity.tenantId, partyId, book.identity.functionalCurrency, number.toLowerCase()],
  );
  const document = same.length === 1 && allOpen(partyId, kind).find(({ id }) => id === same[0]?.id);
  return document ? told(document) : null;
}

function allOpen(partyId: string, kind: keyof typeof NUMBERED) {
  const book = offlineSalesBook();
  const { tenantId, functionalCurrency } = book.identity;
  return outstandingDocuments(book.raw(), partyId, kind === 'customer', tenantId, functionalCurrency);
}

const told = ({ id, number, notes, date, outstandingMinor: dueMinor }: OutstandingDocument): OpenDocument => ({
  id,
  date,
  dueMinor,
  number: calledSale(number, notes),
});
