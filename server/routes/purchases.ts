import { uuidv7 } from '../../packages/shared/uuid.ts';
import { checkAccess } from '../business/access.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, flag, id, list, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, put } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { needReversalDay, reversalDay } from '../ledger/accounts/reversal-day.ts';
import { minorOf } from '../ledger/amounts.ts';
import { keepDetails } from '../ledger/document-details.ts';
import { entriesOf, findDocument } from '../ledger/documents.ts';
import { warnOfSameBill, warnOfSameGoods } from '../ledger/money/double-recordings.ts';
import { documentPayment, partId, payDocument } from '../ledger/money/split-payments.ts';
import { type PurchaseBody, purchaseBody, purchaseFromBody } from '../ledger/purchases/purchase-body.ts';
import { PURCHASES, postPurchaseBill, readPurchase } from '../ledger/purchases/purchases.ts';
import { mayReplace, needReversible, standsAlone } from '../ledger/replacements.ts';
import { reverseTrade, tellReversal } from '../ledger/reversals.ts';
import { GONE_BUT_REPLACEABLE, keepingCounts } from '../ledger/stock/counted-since.ts';
import { momentEntered } from '../ledger/stock/late-moves.ts';
import { needBrought } from '../ledger/stock/stock-cost.ts';
import { askedBefore } from '../ledger/versions.ts';

/** What was bought from suppliers and is here already. */

const reversal = record({
  id: optional(id),
  reason: optional(text(1000)),
  with_payments: optional(flag),
  expected_payments: optional(list(id, { max: 2000 })),
  expected_reversal_date: optional(day),
});

export const migrations = [
  {
    id: '2026-12-27 purchases by day',
    sql: 'CREATE INDEX server_purchases_by_day ON purchases (tenant_id, purchase_date)',
  },
];

export default defineRoutes(
  get('/purchases', { query: PURCHASES.query }, (call) => PURCHASES.list(call, call.query)),
  get('/purchases/:id', (call) => readPurchase(call, call.params.id)),

  post('/purchases', { body: purchaseBody }, correction('/purchases', buy, mayReplace)),

  /** Goods often come before their bill. */
  put('/purchases/:id/supplier-bill', { body: record({ supplier_bill_no: text(200) }) }, (call) => {
    const { params, body } = call;
    const { supplier_bill_no: before, status, bill_no } = readPurchase(call, params.id);
    if (status === 'void') refuse(409, 'DOCUMENT_VOID', ['{number} was taken back.', { number: String(bill_no) }]);
    const supplier_bill_no = body.supplier_bill_no.trim() || null;
    if (supplier_bill_no !== before) {
      keepDetails(call, params.id, { supplier_bill_no });
      recordChange(call, {
        entity: 'purchase',
        id: params.id,
        action: 'update',
        before: { supplier_bill_no: before },
        after: { supplier_bill_no },
      });
      warnOfSameBill(call, params.id);
    }
    return readPurchase(call, params.id);
  }),

  post('/purchases/:id/pay', { body: documentPayment }, (call) =>
    payDocument(call, 'purchase', call.params.id, call.body),
  ),

  post(
    '/purchases/:id/reverse',
    { body: reversal },
    correction('/purchases/:id/reverse', (call) => {
      return tellReversal(reversePurchase(call), call.body.id);
    }),
  ),

  post(
    '/purchases/:id/reverse-services',
    { body: reversal },
    correction('/purchases/:id/reverse-services', (call) => {
      const { items, status } = readPurchase(call, call.params.id);
      if (status === 'posted') needBrought(call, 'purchase', call.params.id);
      const voided = reversePurchase(call);
      return {
        ...tellReversal(voided, call.body.id),
        entry_id: voided.reversalIds[0],
        stock_removed: items.filter(({ product_id }) => product_id !== null).length,
      };
    }),
  ),
);

type ReversalCall = Call & { readonly params: { readonly id: string }; readonly body: ReturnType<typeof reversal> };

/** What came as a lot or on an order can't be entered rightly from here. */
const GONE_AND_NOT_REPLACED =
  'Some of these goods are gone already. If too many were entered, return the others to the supplier.';

function reversePurchase(call: ReversalCall) {
  const { body } = call;
  const { id: purchaseId } = call.params;
  const { id: reversalId, reason: memo, with_payments: withPayments, expected_payments: seenPayments } = body;
  const day = String(findDocument(call, 'purchase', purchaseId)?.purchase_date);
  needReversalDay(reversalDay(call, day), body.expected_reversal_date);
  const takeBack = () => reverseTrade(call, 'purchase', purchaseId, { reversalId, memo, withPayments, seenPayments });
  const isReplaceable = standsAlone(call, 'purchase', purchaseId);
  const voided = keepingCounts(call, takeBack, isReplaceable ? GONE_BUT_REPLACEABLE : GONE_AND_NOT_REPLACED);
  if (!voided.replayed) recordChange(call, { entity: 'purchase', id: purchaseId, action: 'reverse' });
  return voided;
}

function buy(call: Call & { readonly params: object; readonly body: PurchaseBody }) {
  const { id: purchaseId = uuidv7(), initial_payment, replaces } = call.body;
  needReversible(call, 'purchase', replaces);
  // A repeat isn't priced anew: a tax rate that was put right since would make it another purchase.
  const replayed = askedBefore(call, purchaseId, call.body) || postNew(call, purchaseId);
  const paid = initial_payment && payAtOnce(call, purchaseId, initial_payment);
  return { ...readPurchase(call, purchaseId), ...(paid && { initial_payment: paid }), replayed };
}

/** True for one that a device had sent before. */
function postNew(call: Call & { readonly body: PurchaseBody }, purchaseId: string): boolean {
  const purchase = purchaseFromBody(call, { ...call.body, id: purchaseId });
  confirmDate(call, purchase.purchaseDate);
  const { replayed } = postPurchaseBill(call, { ...purchase, enteredAt: momentEntered(call) });
  if (replayed) return true;
  warnOfSameGoods(call, purchaseId);
  recordChange(call, { entity: 'purchase', id: purchaseId, action: 'post' });
  return false;
}

/** What was paid when the goods came, as the form compares it with what it sent. */
function payAtOnce(
  call: Call,
  purchaseId: string,
  { id: paymentId = partId(purchaseId, 0), settlement_mode, ...terms }: NonNullable<PurchaseBody['initial_payment']>,
) {
  // To pay at once takes the same right as to pay later.
  checkAccess(call.tenant, call.role, 'POST', `/purchases/${purchaseId}/pay`, {});
  const purchase = readPurchase(call, purchaseId);
  const total = String(purchase.total);
  if (settlement_mode === 'full' && minorOf(call, terms.amount) !== minorOf(call, total)) {
    refuse(422, 'PAYMENT_NOT_FULL', ['The payment must equal the total of the bill, {total}.', { total }]);
  }
  const { currency, amount } = payDocument(call, 'purchase', purchaseId, {
    ...terms,
    id: paymentId,
    payment_date: String(purchase.purchase_date),
  });
  return {
    id: paymentId,
    currency,
    amount,
    cash_account_id: findDocument(call, 'payment', paymentId)?.cash_account_id,
    status: 'posted',
    posted_entry_id: entriesOf(call, 'payment', paymentId)[0],
  };
}
