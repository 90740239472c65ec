/*
 * Takes in payments, tells what is open or paid ahead for a party, and corrects, reverses, applies
 * or releases what was posted. A new payment goes through postPaymentBody, which checks that its
 * parts fit together and then chooses one of three ways into the ledger: with tax withheld, as an
 * advance or against named documents, or by an allocation policy. Where a path names only a
 * payment, readOpenPayment finds out from its direction which right the caller needs. Each write
 * records a change only if the ledger didn't report a replay.
 */
import type { PaymentToPost } from '../../packages/database/posting/payment.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { Whole } from '../../packages/shared/whole.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { needPartyRight } from '../business/party-access.ts';
import { day, digits, id, list, oneOf, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, type Reader } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { needReversalDay, reversalDayOf } from '../ledger/accounts/reversal-day.ts';
import { amount, majorText, minorOf } from '../ledger/amounts.ts';
import type { Posted } from '../ledger/documents.ts';
import { entriesOf } from '../ledger/documents.ts';
import { moneySource, needCurrency } from '../ledger/money/money-source.ts';
import { refundFromAdvance } from '../ledger/money/party-adjustments.ts';
import {
  applyAdvance,
  originOf,
  PAYMENTS,
  paidAhead,
  partsOf,
  readAdvance,
  readPayment,
  releaseAllocation,
} from '../ledger/money/payments.ts';
import { postPayment } from '../ledger/money/post-payment.ts';
import { type AllocatedPayment, openDocuments, postAllocatedPayment, SETTLEMENT } from '../ledger/money/settlements.ts';
import { unpaidExpenses } from '../ledger/money/unpaid-expenses.ts';
import { payForAnother } from '../ledger/money/wrong-party.ts';
import { partyBalances, readParty } from '../ledger/parties.ts';
import { reversePayment, tellReversal } from '../ledger/reversals.ts';
import { deduction, deductionOf, withheld } from '../ledger/tax/read-withholding.ts';
import { correctCertificate, payWithholding, tellCertificates, withholdingTerms } from '../ledger/tax/withholding.ts';
import { askedBefore } from '../ledger/versions.ts';

/** Money from customers and to suppliers. */

const kind = oneOf('sale', 'purchase', 'invoice', 'bill');
/**
 * Rights follow from this: a receipt counts as money from a customer, a disbursement as money to a
 * supplier.
 */
const direction = oneOf('receipt', 'disbursement');

/**
 * The method may come under two names, and payment_method wins if both are sent. An amount of tax
 * withheld is not part of amount: the two are added up where selected documents are checked.
 */
const payment = record({
  id: optional(id),
  party_id: optional(id),
  direction: optional(direction),
  payment_date: optional(day),
  currency: optional(text(3)),
  amount,
  cash_account_id: optional(id),
  bank_account_id: optional(id),
  payment_method: optional(text(20)),
  method: optional(text(20)),
  allocation_policy: optional(oneOf('selected', 'on_account', 'none', 'oldest-first', 'named')),
  accounting_treatment: optional(oneOf('advance', 'party_control')),
  allocations: optional(list(record({ kind, document_id: id, amount }), { max: 20 })),
  /** The one document that the whole payment is for. */
  sale_id: optional(id),
  purchase_id: optional(id),
  reference: optional(text(200)),
  withholding: optional(withheld),
});

/** `corrects` is the certificate that the person saw. */
const correctedCertificate = record({ ...deduction, corrects: id, reason: text(1000, { min: 1 }) });

const advance = record({ id, kind, document_id: id, amount });
/**
 * Serves two routes: reversing a payment reads all of these fields, releasing an allocation only
 * the reason.
 */
const reversal = record({
  id: optional(id),
  reason: optional(text(1000)),
  expected_reversal_date: optional(day),
  /** The customer or supplier for whom it was: it is entered for them at once. */
  for_party_id: optional(id),
});

/** How many payments stand on the page of a customer or supplier. */
const LATEST = 200;

const paymentsOf = (kind: 'customers' | 'suppliers', type: 'customer' | 'supplier') =>
  get(`/${kind}/:id/payments`, { query: record({ page: optional(digits({ min: 1, max: 1_000_000 })) }) }, (call) => {
    const { id: partyId } = call.params;
    // Called for its check alone, as the result is dropped; it has to come before any payments are
    // listed.
    readParty(call, partyId, type);
    const page = PAYMENTS.page(call, { party_id: partyId, page: call.query.page, pageSize: LATEST });
    // Gives back a function, so the work for the party is done once and each row only asks it
    // about its own id.
    const isPaidAhead = paidAhead(call, partyId, type === 'customer');
    // A payment counts as applied if it has at least one part, except a settlement that has an
    // origin for this party. Such a settlement with two parts tells false, while a payment by
    // another method with two parts tells true.
    return {
      ...page,
      rows: page.rows.map((row) => ({
        ...row,
        is_paid_ahead: isPaidAhead(String(row.id)),
        is_applied:
          partsOf(call, String(row.id)).length > 0 &&
          !(row.method === SETTLEMENT && originOf(call, String(row.id), partyId)),
      })),
    };
  });

export const migrations = [
  unpaidExpenses,
  {
    id: '2026-12-27 payments by day',
    sql: 'CREATE INDEX server_payments_by_day ON payments (tenant_id, payment_date)',
  },
];

export default defineRoutes(
  get('/payments', { query: PAYMENTS.query }, (call) => PAYMENTS.list(call, call.query)),
  get('/payments/:id', (call) => readOpenPayment(call, call.params.id)),
  get('/payments/:id/advance', (call) => {
    // The advance names the party, and the party's type decides which right is needed, so both are
    // read before anything is told.
    const advance = readAdvance(call, call.params.id);
    needPartyRight(call, 'GET', readParty(call, advance.party_id).party_type, advance.party_id);
    return advance;
  }),
  paymentsOf('customers', 'customer'),
  paymentsOf('suppliers', 'supplier'),

  get('/parties/:id/open-documents', { query: record({ direction: optional(direction) }) }, (call) => {
    const party = readParty(call, call.params.id);
    needPartyRight(call, 'GET', party.party_type, party.id);
    const { currency } = call.tenant;
    // Whatever isn't a customer is treated as a supplier, for the balance as well as for the
    // documents.
    const type = party.party_type === 'customer' ? 'customer' : 'supplier';
    const open = openDocuments(call, call.params.id, type === 'customer');
    const openMinor = open.reduce((sum, { totalMinor, paidMinor }) => sum + totalMinor - paidMinor, 0);
    // A party without a balance owes 0. With documents open for 10000 and 7000 owed, 3000 was paid
    // ahead; with 12000 owed the difference is -2000, and zero is told instead.
    const owedMinor = Number(partyBalances(call, type, call.params.id).get(call.params.id) ?? 0n);
    return {
      party_id: party.id,
      currency,
      /** What was paid and isn't set against any of them. */
      paid_ahead: majorText(call, Math.max(0, openMinor - owedMinor)),
      documents: open.map((document) => ({
        id: document.id,
        kind: document.kind,
        reference: document.called,
        date: document.date,
        currency,
        outstanding: majorText(call, document.totalMinor - document.paidMinor),
      })),
    };
  }),

  get('/suppliers/:id/withholding', (call) => withholdingTerms(call, call.params.id)),

  get('/payments/:id/withholding', (call) => {
    // Asks for the right to suppliers whatever the direction of the payment, unlike
    // readOpenPayment.
    const payment = readPayment(call, call.params.id);
    needPartyRight(call, 'GET', 'supplier', payment.party_id);
    return { payment_id: payment.id, certificates: tellCertificates(call, call.params.id) };
  }),

  post(
    '/payments/:id/withholding/correct',
    { body: correctedCertificate },
    correction('/payments/:id/withholding/correct', (call) => {
      const { id: paymentId } = call.params;
      // The result is dropped: the call makes sure that the caller may see this payment before its
      // certificate is changed.
      readOpenPayment(call, paymentId);
      const { reason, corrects } = call.body;
      const terms = { ...deductionOf(call.body), corrects, reason: reason.trim() };
      const { replayed } = correctCertificate(call, paymentId, terms);
      // Recorded under the id sent for the correction, not under the certificate that it corrects.
      if (!replayed)
        recordChange(call, { entity: 'withholding', id: call.body.id, action: 'update', after: { reason } });
      return { id: call.body.id, payment_id: paymentId, certificates: tellCertificates(call, paymentId), replayed };
    }),
  ),

  post('/payments', { body: payment }, (call) => {
    const { id: paymentId, replayed } = postPaymentBody(call, call.body);
    if (!replayed) recordChange(call, { entity: 'payment', id: paymentId, action: 'post' });
    // Read anew after posting, so a replay answers with the payment as it stands now.
    return { ...readPayment(call, paymentId), replayed };
  }),

  post(
    '/payments/:id/reverse',
    { body: reversal },
    correction('/payments/:id/reverse', (call) => {
      const { id: reversalId, reason: memo, expected_reversal_date: expected, for_party_id: partyId } = call.body;
      const { payment_date } = readOpenPayment(call, call.params.id);
      // A payment may have several entries; the first one is what the day of the reversal is
      // worked out from.
      const [entry = ''] = entriesOf(call, 'payment', call.params.id);
      // Must come before the reversal, so that a day other than the sender expected is noticed
      // while nothing is posted yet.
      needReversalDay(reversalDayOf(call, entry, String(payment_date)), expected);
      // With a party named, payForAnother does the reversal and the new entry together. Both ways
      // give the same kind of result, so the record and the answer below needn't know which one
      // ran.
      const voided = partyId
        ? payForAnother(call, call.params.id, partyId, { reversalId, memo })
        : reversePayment(call, call.params.id, { reversalId, memo });
      if (!voided.replayed) recordChange(call, { entity: 'payment', id: voided.id, action: 'reverse' });
      return tellReversal(voided, reversalId);
    }),
  ),

  post('/payments/:id/apply-advance', { body: advance }, (call) => {
    const { body, params } = call;
    readOpenPayment(call, params.id);
    const applied = applyAdvance(call, params.id, {
      id: body.id,
      kind: body.kind,
      documentId: body.document_id,
      amountMinor: minorOf(call, body.amount),
    });
    // The change is recorded on the payment, as an update; body.id belongs to the application of
    // the advance.
    if (!applied.replayed) recordChange(call, { entity: 'payment', id: params.id, action: 'update' });
    return applied;
  }),

  post('/payments/:id/allocations/:allocationId/release', { body: reversal }, (call) => {
    const { id: paymentId, allocationId } = call.params;
    const release = releaseAllocation(call, paymentId, allocationId);
    // The payment's number and the reason are needed for the record only, so a replay skips
    // reading them.
    if (!release.replayed) {
      const reference = String(readPayment(call, paymentId).payment_number);
      const { reason = '' } = call.body;
      const after = { ...release.released, reason: reason.trim() };
      recordChange(call, { entity: 'payment_allocation', id: allocationId, action: 'reverse', reference, after });
    }
    // A replay answers released: true as well, so a repeated request hears the same outcome.
    return { id: paymentId, replayed: release.replayed, allocation_id: allocationId, released: true };
  }),
);

/** A payment whose customer or supplier the caller may look at: its path doesn't say whose it is. */
function readOpenPayment(call: Call, paymentId: string) {
  // Hands the payment back, so callers that need its date don't read it twice. Any direction but a
  // receipt asks for the right to suppliers.
  const payment = readPayment(call, paymentId);
  needPartyRight(call, 'GET', payment.direction === 'receipt' ? 'customer' : 'supplier', payment.party_id);
  return payment;
}

type PaymentBody = typeof payment extends Reader<infer T> ? T : never;

/**
 * Turns the body into a posting. All refusals in here stand before the first call that posts, and
 * a new check belongs there too.
 */
function postPaymentBody(call: Call, body: PaymentBody): Posted {
  const { id = uuidv7(), party_id: partyId, payment_date: date = call.today, reference } = body;
  const { allocations = [], allocation_policy: policy, payment_method = body.method } = body;
  needCurrency(call, body.currency);
  confirmDate(call, date);
  const source = moneySource(call, { ...body, payment_method });
  // Without a direction, a purchase_id makes it a disbursement and anything else a receipt, so a
  // payment that names a supplier only as the party has to send its direction. A reference of
  // blanks becomes null.
  const terms = {
    id,
    direction: body.direction ?? (body.purchase_id ? 'disbursement' : 'receipt'),
    amountMinor: minorOf(call, body.amount),
    method: source.method,
    cashAccountId: source.id,
    reference: reference?.trim() || null,
  } as const;
  const isAdvance = body.accounting_treatment === 'advance';
  // An advance is posted without documents; applyAdvance sets it against them later, through its
  // own route.
  if (isAdvance && allocations.length > 0) {
    refuse(422, 'ADVANCE_ALLOCATED', 'Record the advance first, then apply it to a document.');
  }
  const allocated = allocations.reduce((sum, part) => sum + minorOf(call, part.amount), 0);
  const { withholding } = body;
  const taxMinor = withholding ? minorOf(call, withholding.amount) : 0;
  // Documents are settled by the money and the withheld tax together: 9000 paid with 1000 withheld
  // needs parts that add up to 10000. Other policies aren't held to this sum here.
  if (policy === 'selected' && allocated !== terms.amountMinor + taxMinor) {
    refuse(422, 'ALLOCATION_MISMATCH', 'The amounts of the bills must add up to the payment.');
  }
  // Tax can be withheld only with a party, for a disbursement, and under a policy that is sent and
  // isn't 'oldest-first'.
  if (withholding && (!partyId || terms.direction === 'receipt' || !policy || policy === 'oldest-first')) {
    refuse(422, 'WITHHOLDING_NOT_SUPPORTED', 'Tax is withheld from payments to suppliers that name what they settle.');
  }
  // A party alone isn't enough for this branch: a plain payment without tax, advance or
  // allocations goes on to the posting by policy below.
  if (partyId && (withholding || isAdvance || allocations.length > 0)) {
    // Inside this branch allocated is the payment with its parts, no longer the sum from above.
    const allocated: AllocatedPayment = {
      ...terms,
      partyId,
      date,
      isAdvance,
      allocations: allocations.map((part) => ({
        kind: part.kind,
        id: part.document_id,
        amountMinor: minorOf(call, part.amount),
      })),
    };
    const posted = withholding
      ? payWithholding(call, allocated, { ...deductionOf(withholding), taxMinor })
      : postAllocatedPayment(call, allocated);
    // Only the first posting of an advance leads on to refundFromAdvance; a replay would otherwise
    // run it again for the same payment.
    if (isAdvance && !posted.replayed) refundFromAdvance(call, posted.id);
    return posted;
  }
  // Needed on this way only, since the branch above takes its replayed mark from the function that
  // posts.
  if (askedBefore(call, id, body)) return { id, replayed: true };
  // The ledger knows two policies here: 'on_account' and 'none' both become 'none', and the rest,
  // a missing policy included, becomes 'oldest-first'.
  return postPayment(call, {
    ...terms,
    partyId,
    saleId: body.sale_id,
    purchaseId: body.purchase_id,
    paymentDate: date,
    currency: call.tenant.currency,
    allocationPolicy: policy === 'on_account' || policy === 'none' ? 'none' : 'oldest-first',
  } satisfies Whole<PaymentToPost, 'settledOnDevice' | 'isFromDevice'>);
}
