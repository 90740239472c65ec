/*
 * Lists, reads, posts and reverses delivery notes. A new note goes through dispatch, which settles
 * id and date, answers a repeated request from what is stored, and otherwise posts the goods and
 * writes the audit record. The answer is read back from the ledger after posting, not built from
 * the request. Both writes are wrapped in correction, and the one for a new note also gets a test
 * of the role and the sale.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, id, list, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { tellReversal } from '../ledger/reversals.ts';
import { reverseChallan } from '../ledger/sales/order-deliveries.ts';
import { CHALLANS, mayDispatch, postChallan, readChallan, withoutCosts } from '../ledger/stock/challans.ts';
import { countAnswer, keepingCounts } from '../ledger/stock/counted-since.ts';
import { askedBefore } from '../ledger/versions.ts';

/** Notes that travel with goods. */

const note = optional(text(500));

/**
 * Between 1 and 500 lines of goods have to be sent, each with a product and a quantity. Id and
 * date may be left out, as dispatch fills them in.
 */
const challan = record({
  id: optional(id),
  dispatch_date: optional(day),
  customer_id: optional(id),
  sale_id: optional(id),
  warehouse_id: optional(id),
  reason: note,
  carrier_name: note,
  vehicle_no: note,
  driver_name: note,
  lr_no: note,
  notes: note,
  keeps_count: countAnswer,
  items: list(record({ product_id: id, qty: quantity }), { min: 1, max: 500 }),
});

export default defineRoutes(
  get('/delivery-challans', { query: CHALLANS.query }, (call) => CHALLANS.list(call, call.query)),
  get('/delivery-challans/:id', (call) => withoutCosts(call.role, readChallan(call, call.params.id))),

  post(
    '/delivery-challans',
    { body: challan },
    correction('/delivery-challans', dispatch, ({ role, body }) => mayDispatch(role, body.sale_id)),
  ),

  post(
    '/delivery-challans/:id/reverse',
    { body: record({ id: optional(id), reason: optional(text(2000)) }) },
    correction('/delivery-challans/:id/reverse', (call) => {
      const { id: reversalId, reason: memo } = call.body;
      // The reversal runs as a callback inside keepingCounts, so its result comes back through
      // that wrapper.
      const voided = keepingCounts(call, () => reverseChallan(call, call.params.id, { reversalId, memo }));
      // A repeated reversal changes nothing new, so it gets no second audit record.
      if (!voided.replayed) recordChange(call, { entity: 'delivery_challan', id: voided.id, action: 'reverse' });
      return tellReversal(voided, reversalId);
    }),
  ),
);

function dispatch(call: Call & { readonly params: object; readonly body: ReturnType<typeof challan> }) {
  const { id: challanId = uuidv7(), dispatch_date: date = call.today, ...body } = call.body;
  // This stands before the date check, so a repeat of a note already posted is answered without
  // asking about its date again. A retry has to send the same id to be recognised: without one,
  // the line above makes a new id for each request.
  if (askedBefore(call, challanId, call.body)) return { ...readChallan(call, challanId), replayed: true };
  confirmDate(call, date);
  // What is not named here falls into papers: carrier_name, vehicle_no, driver_name, lr_no and
  // notes. A field added to the body lands there too, unless it is taken out by name.
  const {
    customer_id,
    sale_id,
    warehouse_id: placeId,
    reason,
    keeps_count: keepsCount,
    items: goods,
    ...papers
  } = body;
  const items = goods.map(({ product_id, qty }) => ({ productId: product_id, qty }));
  const { replayed } = postChallan(call, {
    id: challanId,
    date,
    customerId: customer_id,
    saleId: sale_id,
    placeId,
    reason,
    papers,
    keepsCount,
    items,
  });
  // postChallan can report a replay as well, even after the earlier test has let the request pass.
  if (!replayed) recordChange(call, { entity: 'delivery_challan', id: challanId, action: 'post' });
  return { ...readChallan(call, challanId), replayed };
}
