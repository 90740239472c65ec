/*
 * Serves sales: the list, single ones with their customer's balance, new sales, payments, and
 * reversals. A new sale is checked first, then posted inside takeOut, noted in the audit and read
 * back. A reversal first checks the day it would fall on, then runs inside keepingCounts. Both go
 * through correction, and both skip the audit when the ledger reports a replay. The readers for
 * viewing, printing and exporting are one function under three paths.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { mayRead } from '../business/access.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, flag, id, list, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { needReversalDay, reversalDay } from '../ledger/accounts/reversal-day.ts';
import { majorText } from '../ledger/amounts.ts';
import { findDocument, postSale } from '../ledger/documents.ts';
import { documentPayment, payDocument } from '../ledger/money/split-payments.ts';
import { partyBalances } from '../ledger/parties.ts';
import { mayReplace, needReversible } from '../ledger/replacements.ts';
import { reverseTrade, tellReversal } from '../ledger/reversals.ts';
import { billingsMigration } from '../ledger/sales/billing.ts';
import { needFullPayment, type SaleBody, saleBody, saleFromBody } from '../ledger/sales/sale-body.ts';
import { readSale, SALES } from '../ledger/sales/sales.ts';
import { keepingCounts } from '../ledger/stock/counted-since.ts';
import { momentEntered, takeOut } from '../ledger/stock/late-moves.ts';
import { askedBefore } from '../ledger/versions.ts';

/** What was sold: at the till, by the sale form and on devices. */

const reversal = record({
  id: optional(id),
  reason: optional(text(1000)),
  with_payments: optional(flag),
  expected_payments: optional(list(id, { max: 2000 })),
  expected_reversal_date: optional(day),
});

/** A sale with what its customer owes in all, for whoever may know: less than the sale when they have paid ahead. */
function one(call: Call & { readonly params: { readonly id: string } }) {
  const sale = readSale(call, call.params.id);
  // String is applied only to a customer that exists, as String(null) would be the text 'null' and
  // pass for an id.
  const id = sale.customer_id && String(sale.customer_id);
  // Whoever may not read customers still gets the sale, just without the balance.
  if (!id || !mayRead(call, '/customers')) return sale;
  // A customer missing from the balances counts as owing nothing. The zero is 0n because balances
  // are bigints.
  return { ...sale, customer_balance_exact: majorText(call, partyBalances(call, 'customer', id).get(id) ?? 0n) };
}

/**
 * Posts one sale. The order matters: a known request is answered before the date and the payment
 * are checked, and nothing is posted until both have been.
 */
function sell(call: Call & { readonly params: object; readonly body: SaleBody }) {
  const { body, today } = call;
  const { id: asked = uuidv7() } = body;
  needReversible(call, 'sale', body.replaces);
  if (askedBefore(call, asked, body)) return { ...readSale(call, asked), replayed: true };
  confirmDate(call, body.sale_date ?? today);
  // The id is set after the spread, so the sale is posted under the same one that askedBefore was
  // given, whatever saleFromBody returns.
  const sale = { ...saleFromBody(call, body), id: asked };
  // Without a customer there is nobody to owe the rest, so the amount received is checked. If none
  // was sent, or a customer is named, the check is left out.
  if (!body.customer_id && body.amount_received !== undefined) needFullPayment(call, sale, body.amount_received);
  // takeOut gets the posting as a function, together with the moment of entry, and runs it itself.
  // The id used from here on is the one that comes back.
  const { id: saleId, replayed } = takeOut(call, sale, momentEntered(call), () => postSale(call, sale));
  if (!replayed) recordChange(call, { entity: 'sale', id: saleId, action: 'post' });
  return { ...readSale(call, saleId), replayed };
}

export const migrations = [billingsMigration];

export default defineRoutes(
  get('/sales', { query: SALES.query }, (call) => SALES.list(call, call.query)),
  get('/sales/:id', one),
  // The same for those whose role may print or export it.
  get('/sales/:id/print', one),
  get('/sales/:id/export', one),

  post('/sales', { body: saleBody }, correction('/sales', sell, mayReplace)),

  post('/sales/:id/pay', { body: documentPayment }, (call) => payDocument(call, 'sale', call.params.id, call.body)),

  post(
    '/sales/:id/reverse',
    { body: reversal },
    correction('/sales/:id/reverse', (call) => {
      const { id: reversalId, reason: memo, with_payments: withPayments, expected_payments: seenPayments } = call.body;
      const day = String(findDocument(call, 'sale', call.params.id)?.sale_date);
      // Compares the day the reversal would get with the one its sender expected, before anything
      // is reversed.
      needReversalDay(reversalDay(call, day), call.body.expected_reversal_date);
      const voided = keepingCounts(call, () =>
        reverseTrade(call, 'sale', call.params.id, { reversalId, memo, withPayments, seenPayments }),
      );
      // A repeated reversal changes nothing anew, so it isn't recorded again, but it still gets
      // its answer below.
      if (!voided.replayed) recordChange(call, { entity: 'sale', id: voided.id, action: 'reverse' });
      return tellReversal(voided, reversalId);
    }),
  ),
);
