/*
 * Builds one set of routes and mounts it twice, for invoices and for bills. A document is added as
 * a draft, changed, posted, then paid or reversed; the ledger does the work, and the handlers read
 * the document again afterwards so that the answer shows its new state. Adding, posting, paying
 * and reversing report whether the request was a replay, and a replay leaves no further audit
 * entry.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, emptyOr, id, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, put } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { moneySource, needCurrency } from '../ledger/money/money-source.ts';
import { readPayment } from '../ledger/money/payments.ts';
import { type AllocatedPayment, postAllocatedPayment } from '../ledger/money/settlements.ts';
import { deductionOf, withheld } from '../ledger/tax/read-withholding.ts';
import { payWithholding } from '../ledger/tax/withholding.ts';
import { draftOf, revision, tradeBody } from '../ledger/trade-body.ts';
import {
  addDraft,
  changeDraft,
  postDraft,
  readTradeDocument,
  reverseTradeDocument,
  TRADE,
  type TradeKind,
  tradeOfParty,
} from '../ledger/trade-documents.ts';

/** Invoices to customers and bills from suppliers that move no stock. Both live alike, under their own names. */

const payment = record({
  id: optional(id),
  payment_date: optional(day),
  amount,
  cash_account_id: optional(id),
  bank_account_id: optional(id),
  payment_method: optional(text(20)),
  reference: emptyOr(text(120)),
  withholding: optional(withheld),
});

/**
 * The path shapes the addresses alone; the kind chooses the ledger's rules, the entity in the
 * audit and the field that links a payment to its document.
 */
const familyOf = (path: 'invoices' | 'bills', kind: TradeKind) => [
  get(`/${path}`, { query: TRADE[kind].query }, (call) => {
    // With a party the list gives way to tradeOfParty, which gets none of the other query fields.
    const { partyId } = call.query;
    return partyId ? tradeOfParty(call, kind, partyId) : TRADE[kind].list(call, call.query);
  }),

  get(`/${path}/:id`, (call) => readTradeDocument(call, kind, call.params.id)),

  post(`/${path}`, { body: record({ ...tradeBody, id: optional(id) }) }, (call) => {
    // A caller that means to repeat safely sends its own id. Without one each request gets a fresh
    // uuid, so a second try can't be recognised by it.
    const { id: documentId = uuidv7(), currency, issue_date } = call.body;
    // Currency and date are checked before the draft is added, so a refusal comes before anything
    // is written here.
    needCurrency(call, currency);
    confirmDate(call, issue_date);
    const { replayed } = addDraft(call, kind, documentId, draftOf(call, kind, call.body));
    if (!replayed) recordChange(call, { entity: kind, id: documentId, action: 'create' });
    return { ...readTradeDocument(call, kind, documentId), replayed };
  }),

  put(`/${path}/:id`, { body: record({ ...tradeBody, revision: optional(revision) }) }, (call) => {
    const { id: documentId } = call.params;
    confirmDate(call, call.body.issue_date);
    changeDraft(call, kind, documentId, draftOf(call, kind, call.body), call.body.revision);
    recordChange(call, { entity: kind, id: documentId, action: 'update' });
    return readTradeDocument(call, kind, documentId);
  }),

  post(`/${path}/:id/post`, { body: optional(record({ expected_revision: optional(revision) })) }, (call) => {
    // The whole body may be missing, not just the revision in it, hence the optional chaining
    // below.
    const { id: documentId } = call.params;
    const { replayed } = postDraft(call, kind, documentId, call.body?.expected_revision);
    if (!replayed) recordChange(call, { entity: kind, id: documentId, action: 'post' });
    // Has to be read after the posting, because posted_entry_id is taken from it.
    const document = readTradeDocument(call, kind, documentId);
    return { ...document, transactionId: document.posted_entry_id, replayed };
  }),

  post(`/${path}/:id/payment`, { body: payment }, (call) => payTradeDocument(call, kind, call.params.id, call.body)),

  get(`/${path}/:id/payment/:paymentId`, (call) => {
    const { id: documentId, paymentId } = call.params;
    const { allocations, ...receipt } = readPayment(call, paymentId);
    // The payment must have a part for this very document: for a bill the field looked at is
    // bill_id. A payment that exists but settles other documents is therefore answered with 404 as
    // well. The other allocations are left out of the answer.
    const part = allocations.find((one) => (one as Record<string, unknown>)[`${kind}_id`] === documentId);
    if (!part) refuse(404, 'PAYMENT_NOT_FOUND', ['There is no such payment on this {kind}.', { kind: [kind] }]);
    return { ...receipt, document_id: documentId, document_number: part.document_no };
  }),

  post(
    `/${path}/:id/reverse`,
    { body: record({ id: optional(id), reason: optional(text(1000)) }) },
    correction(`/${path}/:id/reverse`, (call) => {
      const { id: askedId, reason: memo } = call.body;
      const { id: documentId } = call.params;
      // already_reversed tells a caller that somebody else's reversal stands. If the document was
      // reversed under id A, a repeat with A gives replayed true and already_reversed false; a
      // request with B, or without an id, gives true for both.
      const { reversalIds, replayed } = reverseTradeDocument(call, kind, documentId, { reversalId: askedId, memo });
      if (!replayed) recordChange(call, { entity: kind, id: documentId, action: 'reverse' });
      const [reversalId] = reversalIds;
      return {
        ...readTradeDocument(call, kind, documentId),
        reversalId,
        replayed,
        already_reversed: replayed && reversalId !== askedId,
      };
    }),
  ),
];

export default defineRoutes(...familyOf('invoices', 'invoice'), ...familyOf('bills', 'bill'));

/**
 * Pays one document in a single allocation. Everything that can be refused about the date, the
 * source of the money and the withholding is looked at before the payment is posted. Money comes
 * in for an invoice and goes out for a bill.
 */
function payTradeDocument(call: Call, kind: TradeKind, documentId: string, body: ReturnType<typeof payment>) {
  const { id: paymentId = uuidv7(), payment_date: date = call.today, reference } = body;
  confirmDate(call, date);
  const source = moneySource(call, body);
  const amountMinor = minorOf(call, body.amount);
  const { withholding } = body;
  if (withholding && kind === 'invoice') {
    refuse(422, 'WITHHOLDING_NOT_SUPPORTED', 'Tax is withheld from payments to suppliers alone.');
  }
  const taxMinor = withholding ? minorOf(call, withholding.amount) : 0;
  // The payment carries the money that moves, while the allocation also settles the tax withheld.
  // With two decimals, a bill of 100.00 paid with 90.00 and 10.00 withheld has amountMinor 9000,
  // taxMinor 1000 and an allocation of 10000. Without the tax in it, 10.00 of the bill would stay
  // open.
  const payment: AllocatedPayment = {
    id: paymentId,
    direction: kind === 'invoice' ? 'receipt' : 'disbursement',
    partyId: String(readTradeDocument(call, kind, documentId).party_id),
    date,
    amountMinor,
    method: source.method,
    cashAccountId: source.id,
    reference: reference?.trim() || null,
    allocations: [{ kind, id: documentId, amountMinor: amountMinor + taxMinor }],
  };
  // Both ways answer with replayed, so the audit entry below serves either. taxMinor comes after
  // the spread and thus wins over a field of that name.
  const { replayed } = withholding
    ? payWithholding(call, payment, { ...deductionOf(withholding), taxMinor })
    : postAllocatedPayment(call, payment);
  if (!replayed) recordChange(call, { entity: 'payment', id: paymentId, action: 'post' });
  return { ...readTradeDocument(call, kind, documentId), paymentId, replayed };
}
