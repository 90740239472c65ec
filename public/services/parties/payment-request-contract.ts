import { WAYS_TO_PAY, type WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isDecimal } from '../../../packages/shared/exact-text.ts';
import {
  type Fields,
  fieldsOf,
  isFilledList,
  isFilledText,
  isList,
  isOneOf,
  isText,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { looksLikeId } from './party-context.ts';

/** What the server tells of money that a customer was asked for. An answer is read whole or refused with one sentence. */
export interface PaymentRequest extends Fields {
  readonly id: string;
  readonly currency: string;
  /** As the server wrote it. */
  readonly amount: string;
  readonly status: PaymentRequestStatus;
  readonly created_at: string;
  readonly note?: string | null;
  /** What the customer names when paying. */
  readonly payment_reference: string;
}

export const PAYMENT_REQUEST_STATUSES = {
  draft: 'Draft',
  open: 'Open',
  paid: 'Paid',
  reversed: 'Receipt reversed',
  cancelled: 'Cancelled',
} as const;

export type PaymentRequestStatus = keyof typeof PAYMENT_REQUEST_STATUSES;

/** For whom a request is read: the customer's id on the server, and the currency of the books. */
export interface RequestOwner {
  readonly partyId: string;
  readonly currency: string;
}

/** A cash or bank account into which money can be received. */
export interface ReceiptSource extends Fields {
  readonly id: string;
  readonly name: string;
  readonly code?: unknown;
  readonly method: WayToPay;
}

const isStatus = (value: unknown): value is PaymentRequestStatus =>
  typeof value === 'string' && Object.hasOwn(PAYMENT_REQUEST_STATUSES, value);

const MISMATCH = 'Request list does not match this customer';

export function readPaymentRequests(source: unknown, owner: RequestOwner): PaymentRequest[] {
  return readRows(must(isList, MISMATCH)(fieldsOf(source).rows), (row) => {
    const { id, status, amount } = fieldsOf(row);
    if (!isOwn(row, owner) || !isDecimal(amount)) refuse(MISMATCH);
    const isKnown = isText(id) && looksLikeId(id) && isStatus(status);
    return isKnown ? (row as PaymentRequest) : refuse('Unrecognized request');
  });
}

/** The request with this id, if it is this customer's. */
export function confirmPaymentRequest(source: unknown, id: unknown, owner: RequestOwner): PaymentRequest {
  const isAsked = fieldsOf(source).id === id && isOwn(source, owner) && isStatus(fieldsOf(source).status);
  return isAsked ? (source as PaymentRequest) : refuse('The server gave no clear answer');
}

export function readReceiptSources(source: unknown): ReceiptSource[] {
  const sentence = 'Named receipt accounts are unavailable';
  return readRows(must(isFilledList, sentence)(source), (row) => {
    const { id, name, method } = fieldsOf(row);
    const isNamed = isFilledText(id) && isText(name) && isOneOf(...WAYS_TO_PAY)(method);
    return isNamed ? (row as ReceiptSource) : refuse(sentence);
  });
}

/** Whether the receipt is posted, or waits for somebody who approves it. */
export function confirmReceipt(source: unknown, id: unknown, owner: RequestOwner): 'posted' | 'pending_approval' {
  const { request, receipt } = fieldsOf(source);
  const { status } = fieldsOf(receipt);
  const isAsked = fieldsOf(request).id === id && fieldsOf(request).party_id === owner.partyId;
  return isAsked && isOneOf('posted', 'pending_approval')(status) ? status : refuse('The server gave no clear answer');
}

function isOwn(row: unknown, { partyId, currency }: RequestOwner): boolean {
  const { party_id, currency: told } = fieldsOf(row);
  return party_id === partyId && told === currency;
}
