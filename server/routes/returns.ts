/*
 * Posts and reverses returns of goods, from customers and to suppliers. Both kinds share
 * returnGoods for posting and reversalOf for reversing, and differ in their path and in the
 * source, which names the sale or the purchase. All four writes are wrapped in correction under
 * their own path. The replayed flag that comes back from the ledger decides whether a change goes
 * into the audit, so a repeated request leaves no second entry.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, flag, id, list, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { moneySource } from '../ledger/money/money-source.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { tellReversal } from '../ledger/reversals.ts';
import {
  type GoodsReturn,
  listReturns,
  postReturn,
  RETURNS,
  readReturn,
  reverseReturn,
} from '../ledger/sales/returns.ts';
import { countAnswer, keepingCounts } from '../ledger/stock/counted-since.ts';
import { momentEntered } from '../ledger/stock/late-moves.ts';
import { askedBefore } from '../ledger/versions.ts';

/** Goods that come back from customers and go back to suppliers. */

const goods = {
  id: optional(id),
  return_date: optional(day),
  reason: optional(text(2000)),
  keeps_count: countAnswer,
  items: list(record({ product_id: id, qty: quantity }), { min: 1, max: 2000 }),
};
/**
 * Only customers' returns read a cash account and the spoilt mark. For suppliers' returns
 * returnGoods finds both undefined.
 */
const fromCustomer = record({ ...goods, sale_id: id, cash_account_id: optional(id), is_spoilt: optional(flag) });
const reversal = record({ id: optional(id), reason: optional(text(2000)) });

/** Customers' and suppliers' returns stand in one list, under two paths. */
const reversalOf = (path: '/returns/:id/reverse' | '/purchase-returns/:id/reverse') =>
  post(
    path,
    { body: reversal },
    correction(path, (call) => {
      const { id: reversalId, reason: memo } = call.body;
      // The reversal is handed over as a function because keepingCounts has to run it itself.
      // Called outside, it would be done without that wrapper.
      const voided = keepingCounts(call, () => reverseReturn(call, call.params.id, { reversalId, memo }));
      if (!voided.replayed) recordChange(call, { entity: 'return', id: voided.id, action: 'reverse' });
      return tellReversal(voided, reversalId);
    }),
  );

export default defineRoutes(
  get('/returns', { query: RETURNS.query }, (call) => listReturns(call, call.query)),
  get('/returns/:id', (call) => readReturn(call, call.params.id)),
  get('/purchase-returns/:id', (call) => readReturn(call, call.params.id)),

  post(
    '/returns',
    { body: fromCustomer },
    correction('/returns', (call) => returnGoods(call, { kind: 'sale', id: call.body.sale_id }, call.body)),
  ),
  post(
    '/purchase-returns',
    { body: record({ ...goods, purchase_id: id, warehouse_id: optional(id) }) },
    correction('/purchase-returns', (call) =>
      returnGoods(call, { kind: 'purchase', id: call.body.purchase_id }, call.body),
    ),
  ),
  reversalOf('/returns/:id/reverse'),
  reversalOf('/purchase-returns/:id/reverse'),
);

/**
 * The fields of both bodies in one type: those of one kind only are optional, so returnGoods can
 * read them from either without asking which it got.
 */
type Goods = ReturnType<ReturnType<typeof record<typeof goods>>> &
  Partial<ReturnType<typeof fromCustomer>> & { readonly warehouse_id?: string | undefined };

/**
 * Posts a return of either kind and answers with it as it is then stored. A body without id and
 * return_date gets a new UUID and the call's own today.
 */
function returnGoods(call: Call, source: GoodsReturn['source'], body: Goods) {
  const { id: returnId = uuidv7(), return_date: date = call.today, reason, items } = body;
  const { cash_account_id, is_spoilt: isSpoilt, keeps_count: keepsCount } = body;
  // Stands before confirmDate, so a repeated request gets its stored return without having its
  // date checked again.
  if (askedBefore(call, returnId, body)) return { ...readReturn(call, returnId), replayed: true };
  confirmDate(call, date);
  // paidFrom is looked up only when a cash account was sent and is undefined otherwise. postReturn
  // tells on its own whether it was a replay, and that answer is used below.
  const { replayed } = postReturn(call, {
    id: returnId,
    source,
    date,
    reason,
    paidFrom: cash_account_id ? moneySource(call, { cash_account_id }) : undefined,
    isSpoilt,
    placeId: body.warehouse_id,
    keepsCount,
    enteredAt: momentEntered(call),
    items: items.map(({ product_id, qty }) => ({ productId: product_id, qty })),
  });
  if (!replayed) recordChange(call, { entity: 'return', id: returnId, action: 'post' });
  return { ...readReturn(call, returnId), replayed };
}
