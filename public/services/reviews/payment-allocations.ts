import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { say } from '../../core/phrases.ts';
import { pageMoney } from '../../shared/money.ts';
import { fieldsOf, isCurrencyCode, isList, isOneOf, isText, readRows, refuse } from '../answers/answer-reading.ts';
import { isDocumentId } from '../document-identity.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';

/** A document on which a customer owes, or a supplier is owed. */
export interface OpenDocument {
  readonly id: string;
  readonly kind: 'sale' | 'invoice' | 'purchase' | 'bill';
  readonly reference: string;
  readonly currency: string;
  readonly date: string;
  readonly outstanding: string;
}

/** What a person sets against one document, as they entered it. */
export interface AllocationRow {
  readonly document_id: string;
  readonly amount: string;
}

export interface PaymentAllocation extends AllocationRow {
  readonly kind: OpenDocument['kind'];
}

/** The most documents that one payment settles. */
export const MAX_ALLOCATIONS = 20;
/** The largest amount that a book can hold. */
const MAX_MINOR = 2n ** 63n - 1n;

const isKind = isOneOf('sale', 'invoice', 'purchase', 'bill');

/** The documents of a party that a payment in this currency can settle. One that can't be read refuses all. */
export function readOpenDocuments(answer: unknown, partyId: string, currency: string): OpenDocument[] {
  const unavailable = 'Actual unpaid documents are unavailable.';
  const { party_id, currency: home, documents } = fieldsOf(answer);
  if (party_id !== partyId || home !== currency || !isList(documents)) return refuse(unavailable);
  try {
    return readRows(documents, readOpenDocument).filter((document) => document.currency === currency);
  } catch (cause) {
    throw new Error(unavailable, { cause });
  }
}

function readOpenDocument(row: unknown): OpenDocument {
  const { id, kind, reference, currency, date, outstanding } = fieldsOf(row);
  const day = financialDate(date);
  if (!isDocumentId(id) || !isKind(kind) || !isText(reference) || !isCurrencyCode(currency) || !day) {
    return refuse('An unpaid document is incomplete.');
  }
  if (amountMinor(outstanding, currency, day) <= 0n) refuse('An unpaid document has nothing outstanding.');
  return { id, kind, reference, currency, date: day, outstanding: String(outstanding) };
}

/** Whether the books can hold an amount of money that moved. */
export const isPayable = (minor: bigint): boolean => minor > 0n && minor <= MAX_MINOR;

/**
 * Refuses amounts that don't come to the payment exactly, or that are more than is due on a document. Nothing is rounded,
 * and no rest is spread: the person says every amount.
 */
export function reviewPaymentAllocations({
  documents,
  rows,
  amount,
  currency,
  date,
}: {
  documents: readonly OpenDocument[];
  rows: readonly AllocationRow[];
  amount: string;
  currency: string;
  /** The day of the payment. */
  date: string;
}): PaymentAllocation[] {
  if (!isCalendarDay(date) || rows.length === 0 || rows.length > MAX_ALLOCATIONS) {
    return refuse('Choose the date, and up to 20 bills.');
  }
  const paid = amountMinor(amount, currency, date);
  if (!isPayable(paid)) refuse('Enter a positive payment amount within the supported accounting range.');

  const decimals = (on: string) => pageMoney().currencyExponent(currency, on);
  let allocated = 0n;
  const allocations = readRows(rows, ({ document_id, amount: part }, isNew) => {
    const document = documents.find(({ id }) => id === document_id);
    if (!document || document.currency !== currency || !isNew(document_id)) {
      return refuse('Choose another bill in each line.');
    }
    if (decimals(document.date) !== decimals(date)) {
      refuse('This document crosses a currency precision transition. Use its existing currency review workflow.');
    }
    const minor = amountMinor(part, currency, date);
    if (minor <= 0n || minor > amountMinor(document.outstanding, currency, document.date)) {
      refuse(say(['Enter for {document} no more than is due on it.', { document: document.reference }]));
    }
    allocated += minor;
    return { kind: document.kind, document_id, amount: part };
  });
  if (allocated !== paid) refuse('The amounts of the bills must add up to the payment.');
  return allocations;
}
