import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { PaymentRequest as ReadRequest } from '../../../public/services/parties/payment-request-contract.ts';
import { recordChange } from '../../business/audit.ts';
import { day, emptyOr, id, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { bodyDigest } from '../../http/submissions.ts';
import { confirmDate } from '../accounts/periods.ts';
import { amount, majorText, minorOf } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import { findDocument } from '../documents.ts';
import { type LedgerCall, stamp } from '../feed.ts';
import { keepDocument, type OwnDocument, ownList, readOwn, repeatedOwn, updateDocument } from '../own-documents.ts';
import { readParty } from '../parties.ts';
import { readTradeDocument } from '../trade-documents.ts';
import { needSame } from '../versions.ts';
import { moneySource, needCurrency } from './money-source.ts';
import { readPayment } from './payments.ts';
import { oldestFirst, postAllocatedPayment, SETTLEMENT } from './settlements.ts';

/**
 * What customers were asked to pay. A request posts nothing. It is paid by one receipt: the one that is recorded from it, under
 * its own id, or one that was posted otherwise and is found to be for it.
 */
export const paymentRequest = record({
  id,
  party_id: id,
  amount,
  note: emptyOr(text(500)),
  invoice_id: optional(id),
});

export const receivedMoney = record({
  method: text(20),
  cash_account_id: id,
  payment_date: day,
  reference: emptyOr(text(500)),
  amount,
  currency: text(3),
});

interface Content {
  readonly note: string | null;
  /** A receipt that was known before the request isn't for it. */
  readonly asked_at: string;
  readonly receipt_id?: string;
  /** What the receipt was recorded with, by which a repeat is known. */
  readonly received?: string;
}

type PaymentRequest = OwnDocument<Content>;

const KIND = 'payment_request';

export const PAYMENT_REQUESTS = ownList(KIND, (call) => (request: PaymentRequest) => tellRequest(call, request), {
  filters: { party_id: [id, 'r.party_id = ?'] },
});

export function addPaymentRequest(call: Call, body: ReturnType<typeof paymentRequest>) {
  const { id: requestId, party_id: partyId, invoice_id: sourceId, note = null } = body;
  if (!repeatedOwn(call, KIND, requestId, body)) {
    readParty(call, partyId, 'customer');
    if (sourceId && readTradeDocument(call, 'invoice', sourceId).party_id !== partyId) {
      refuse(422, 'BAD_INVOICE', 'This invoice belongs to somebody else.');
    }
    const totalMinor = minorOf(call, body.amount);
    if (totalMinor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
    keepDocument<Content>(call, {
      id: requestId,
      kind: KIND,
      number: nextNumber(call, 'PRQ'),
      date: call.today,
      partyId,
      sourceId,
      totalMinor,
      status: 'draft',
      asked: body,
      content: { note, asked_at: stamp(call) },
    });
    recordChange(call, { entity: KIND, id: requestId, action: 'create' });
  }
  return readPaymentRequest(call, requestId);
}

/** Opens a payment request: from now on the customer is asked for it. */
export const openPaymentRequest = (call: Call, requestId: string) => setStatus(call, requestId, 'open', ['draft']);

export const cancelPaymentRequest = (call: Call, requestId: string) =>
  setStatus(call, requestId, 'cancelled', ['draft', 'open']);

function setStatus(call: Call, requestId: string, status: string, before: readonly string[]) {
  const request = findRequest(call, requestId);
  if (request.status !== status) {
    if (!before.includes(request.status)) {
      refuse(409, 'REQUEST_CLOSED', [
        '{number} is {status} already.',
        { number: request.number, status: [request.status] },
      ]);
    }
    change(call, request, status);
  }
  return readPaymentRequest(call, requestId);
}

function change(call: Call, request: PaymentRequest, status: string, content: Partial<Content> = {}): void {
  updateDocument(call, request, { status, content: { ...request.content, ...content } });
  const before = { status: request.status };
  recordChange(call, { entity: KIND, id: request.id, action: 'update', before, after: { status } });
}

/** Looks whether the money was posted meanwhile. */
export function reconcilePaymentRequest(call: Call, requestId: string) {
  const request = findRequest(call, requestId);
  const receipt = request.status === 'open' ? receiptFor(call, request) : undefined;
  if (receipt) change(call, request, 'paid', { receipt_id: receipt });
  return readPaymentRequest(call, requestId);
}

/**
 * The receipt with which this customer paid: one that names the request or settles its invoice, else the first over that amount
 * that came after it. What was paid on another invoice, or at the till for new goods, isn't for it. Nor is what pays another
 * request, unless it settles the invoices of both.
 */
function receiptFor({ book, tenant }: LedgerCall, request: PaymentRequest): string | undefined {
  const row = book.get(
    `WITH receipts AS (
       SELECT p.id, p.hlc, p.amount_minor, instr(upper(COALESCE(p.reference, '')), ?1) > 0 AS is_named,
         COALESCE((SELECT SUM(a.amount_minor) FROM payment_document_allocations a
           WHERE a.payment_id = p.id AND a.document_id = ?8), 0) AS on_invoice,
         -- Money that named no document was spread over the oldest by itself.
         (COALESCE(p.request_intent ->> 'allocationPolicy', 'none') = 'none'
             AND EXISTS (SELECT 1 FROM payment_document_allocations a WHERE a.payment_id = p.id AND a.document_id <> ?8))
           OR EXISTS (SELECT 1 FROM payment_allocations a JOIN sales s ON s.id = a.sale_id
             WHERE a.payment_id = p.id AND s.hlc > ?7) AS is_for_others
       FROM payments p
       WHERE p.tenant_id = ?2 AND p.party_id = ?3 AND p.direction = 'receipt' AND p.sync_state <> 'deleted'
         AND p.method <> ?4 AND p.currency = ?6)
     SELECT id FROM receipts r
     WHERE ((on_invoice >= ?5 AND hlc > ?7)
         OR (amount_minor = ?5 AND (is_named OR (hlc > ?7 AND (on_invoice > 0 OR NOT is_for_others)))))
       AND NOT EXISTS (SELECT 1 FROM server_documents o
         WHERE o.party_id = ?3 AND o.kind = '${KIND}' AND o.content ->> 'receipt_id' = r.id
           AND (on_invoice < ?5 OR o.source_id IS NULL OR o.source_id = ?8))
     ORDER BY is_named DESC, on_invoice DESC, hlc LIMIT 1`,
    [
      request.number,
      tenant.id,
      request.partyId,
      SETTLEMENT,
      request.totalMinor,
      request.currency,
      request.content.asked_at,
      request.sourceId,
    ],
  );
  return row && String(row.id);
}

/** Posts the money that somebody saw arriving. */
export function receiveRequested(call: Call, requestId: string, body: ReturnType<typeof receivedMoney>) {
  const request = findRequest(call, requestId);
  const { number, status, totalMinor, partyId, content } = request;
  const received = bodyDigest(body);
  const replayed = content.received !== undefined && needSame(content.received === received);
  if (!replayed) {
    if (status !== 'open' || !partyId)
      refuse(409, 'REQUEST_NOT_OPEN', ['{number} is {status}, so nothing is received.', { number, status: [status] }]);
    needCurrency(call, body.currency);
    if (minorOf(call, body.amount) !== totalMinor) {
      refuse(409, 'AMOUNT_CHANGED', [
        '{number} asks for {amount}. Open it again.',
        { number, amount: majorText(call, totalMinor) },
      ]);
    }
    const posted = receiptFor(call, request);
    if (posted) {
      const { payment_no: receipt, amount } = readPayment(call, posted);
      refuse(409, 'RECEIPT_POSTED', [
        '{receipt} for {amount} is posted already. Choose Check payment to use it for {number}.',
        { receipt: String(receipt), amount, number },
      ]);
    }
    confirmDate(call, body.payment_date);
    const source = moneySource(call, { payment_method: body.method, cash_account_id: body.cash_account_id });
    postAllocatedPayment(call, {
      id: requestId,
      direction: 'receipt',
      partyId,
      date: body.payment_date,
      amountMinor: totalMinor,
      method: source.method,
      cashAccountId: source.id,
      reference: body.reference?.trim() || number,
      allocations: oldestFirst(call, { partyId, isCustomer: true }, totalMinor, { first: request.sourceId }),
    });
    recordChange(call, { entity: 'payment', id: requestId, action: 'post' });
    change(call, request, 'paid', { receipt_id: requestId, received });
  }
  return {
    id: requestId,
    request: readPaymentRequest(call, requestId),
    receipt: readPayment(call, requestId),
    replayed,
  };
}

const findRequest = (call: LedgerCall, requestId: string): PaymentRequest => readOwn<Content>(call, KIND, requestId);

export const readPaymentRequest = (call: LedgerCall, requestId: string) =>
  tellRequest(call, findRequest(call, requestId));

function tellRequest(call: LedgerCall, request: PaymentRequest) {
  const { id, partyId, number, status, currency, totalMinor, date, sourceId, content } = request;
  const receipt = content.receipt_id ? findDocument(call, 'payment', content.receipt_id) : undefined;
  return {
    id,
    party_id: partyId,
    payment_reference: number,
    status: receipt?.sync_state === 'deleted' ? 'reversed' : status,
    currency,
    amount: majorText(call, totalMinor),
    created_at: date,
    note: content.note,
    invoice_id: sourceId,
  } satisfies ReadAs<ReadRequest>;
}
