/*
 * Turns untyped answers about quotations into something the caller can rely on, or refuses them.
 * Lists go through readQuotations, while the three confirm functions take the answer to a single
 * change and compare it with what was asked. The row or answer that passes is handed back as it
 * came, under a narrower type.
 */
import { isDecimal } from '../../../packages/shared/exact-text.ts';
import { type Fields, fieldsOf, isFilledText, isList, must, readRows, refuse } from '../answers/answer-reading.ts';

/** What the server tells of the offers to one customer. A list is read whole or refused with one sentence. */
export interface Quotation extends Fields {
  readonly id: string;
  readonly quotation_no: string;
  readonly status: QuotationStatus;
  readonly currency: string;
  /** As the server wrote it. */
  readonly total: string;
  readonly issue_date: string;
  readonly valid_until?: string | null;
}

/**
 * The keys are the statuses accepted from the server and the values their labels, so `converted`
 * reads as "Invoiced". The type and isStatus both derive from the keys, so a status added here is
 * accepted at once.
 */
export const QUOTATION_STATUSES = {
  draft: 'Draft',
  sent: 'Sent',
  accepted: 'Accepted',
  declined: 'Declined',
  converted: 'Invoiced',
} as const;

export type QuotationStatus = keyof typeof QUOTATION_STATUSES;

/**
 * Object.hasOwn keeps inherited names such as "toString" from passing as a status, which the `in`
 * operator would let through.
 */
const isStatus = (value: unknown): value is QuotationStatus =>
  typeof value === 'string' && Object.hasOwn(QUOTATION_STATUSES, value);

const MISMATCH = 'Quotation list does not match this customer';

export function readQuotations(source: unknown, partyId: string): Quotation[] {
  return readRows(must(isList, MISMATCH)(fieldsOf(source).rows), (row, isNew) => {
    const { id, party_id, total, status } = fieldsOf(row);
    // isNew comes last, so it is asked about filled text alone. A repeated id, like a row of
    // another customer, refuses the list instead of being dropped.
    if (party_id !== partyId || !isDecimal(total) || !isFilledText(id) || !isNew(id)) refuse(MISMATCH);
    return isStatus(status) ? (row as Quotation) : refuse('Unrecognized quotation status');
  });
}

/** Proves that the server saved this very quotation. */
export function confirmQuotation(
  source: unknown,
  sent: { readonly id: unknown; readonly partyId: string; readonly currency: string },
): Quotation {
  const { id, party_id, currency } = fieldsOf(source);
  const isOurs = id === sent.id && party_id === sent.partyId && currency === sent.currency;
  return isOurs ? (source as Quotation) : refuse('The server gave no clear answer');
}

export function confirmQuotationStatus(source: unknown, id: string, status: string): void {
  const answer = fieldsOf(source);
  // An answer for the right quotation that still carries its former status counts as a failure
  // too.
  if (answer.id !== id || answer.status !== status) refuse('The quotation did not change as asked');
}

/** Proves that the quotation has its invoice. */
export function confirmConversion(source: unknown): void {
  const { invoice_id, quotation } = fieldsOf(source);
  if (!isFilledText(invoice_id) || fieldsOf(quotation).status !== 'converted') refuse('The invoice was not confirmed');
}
