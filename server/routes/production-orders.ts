/*
 * Serves the life of a production order: adding, releasing, booking material, labour and overhead,
 * completing, closing, and reversing a completion. The four booking steps run through once, which
 * keeps the answer under the step's id and tells it again when the step is repeated. Adding an
 * order asks askedBefore directly and answers from the order itself. Release and close change the
 * order and then read it again.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { SHORTEST_REASON } from '../../public/shared/written-reasons.ts';
import { day, flag, id, oneOf, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { needReversalDay, reversalDay } from '../ledger/accounts/reversal-day.ts';
import { keepDetails, readDetails } from '../ledger/document-details.ts';
import {
  bookAtRate,
  closeProductionOrder,
  completeProduction,
  findCompletion,
  issueMaterial,
  reverseCompletion,
} from '../ledger/production/production-costs.ts';
import {
  addProductionOrder,
  completionReversalsMigration,
  PRODUCTION_ORDERS,
  readProductionOrder,
  releaseProductionOrder,
} from '../ledger/production/production-orders.ts';
import { exact, exactAboveZero, minor } from '../ledger/read-amounts.ts';
import { countAnswer, keepingCounts } from '../ledger/stock/counted-since.ts';
import { momentEntered } from '../ledger/stock/late-moves.ts';
import { askedBefore } from '../ledger/versions.ts';

/** What is being made, and what it costs. */

export const migrations = [completionReversalsMigration];

/**
 * The handlers pass the result straight to BigInt, which takes whole numbers alone and throws on a
 * text such as '2.5'. The reader therefore has to hand over a scaled value.
 */
const goods = exactAboveZero(4);
/** The screens name the currency that they show. */
const currency = optional(text(3));

const order = record({
  id: optional(id),
  order_no: text(40, { min: 1 }),
  product_id: id,
  bom_id: id,
  warehouse_id: optional(id),
  planned_qty: goods,
  planned_start: day,
  planned_end: day,
  currency,
});

const issue = record({
  id: optional(id),
  product_id: id,
  quantity: goods,
  issue_date: optional(day),
  allow_over_issue: optional(flag),
  variance_treatment: optional(oneOf('wip')),
  variance_reason: optional(text(1000)),
  keeps_count: countAnswer,
  currency,
});

/**
 * Labour counts minutes with two decimals and overhead a free basis with six. Both end up as the
 * amount of bookAtRate, which is told by its third argument which of the two it books.
 */
const labour = record({
  id: optional(id),
  minutes: exactAboveZero(2),
  rate_minor: minor,
  entry_date: optional(day),
  currency,
});
const overhead = record({
  id: optional(id),
  basis_quantity: exactAboveZero(6),
  rate_minor: minor,
  entry_date: optional(day),
  currency,
});
const completion = record({
  id: optional(id),
  quantity: goods,
  completed_date: optional(day),
  zero_cost_reason: optional(text(1000)),
  keeps_count: countAnswer,
  currency,
});

/**
 * Read with exact and not exactAboveZero, since an order may well close with nothing spoilt.
 */
const closing = record({ id: optional(id), spoilt_qty: optional(exact(4)) });

const reversal = record({
  id: optional(id),
  reason: text(500, { min: SHORTEST_REASON }),
  expected_reversal_date: optional(day),
});

export default defineRoutes(
  get('/production-orders', { query: PRODUCTION_ORDERS.query }, (call) => PRODUCTION_ORDERS.list(call, call.query)),
  get('/production-orders/:id', (call) => readProductionOrder(call, call.params.id)),

  post('/production-orders', { body: order }, (call) => {
    const { id: orderId = uuidv7(), order_no, product_id, bom_id, warehouse_id, planned_qty, ...terms } = call.body;
    // A repeat skips the adding but still reads the order, so it is told the order's present
    // state. That differs from once, which repeats the old answer.
    if (!askedBefore(call, orderId, call.body)) {
      addProductionOrder(call, orderId, {
        orderNo: order_no.trim(),
        productId: product_id,
        bomId: bom_id,
        placeId: warehouse_id,
        planned: planned_qty,
        start: terms.planned_start,
        end: terms.planned_end,
      });
    }
    return readProductionOrder(call, orderId).production_order;
  }),

  post('/production-orders/:id/release', (call) => {
    releaseProductionOrder(call, call.params.id);
    return readProductionOrder(call, call.params.id).production_order;
  }),

  post('/production-orders/:id/close', { body: closing }, (call) => {
    // Leaving out the spoilt quantity means the same as sending zero.
    closeProductionOrder(call, call.params.id, BigInt(call.body.spoilt_qty ?? 0));
    return readProductionOrder(call, call.params.id).production_order;
  }),

  post('/production-orders/:id/material-issue', { body: issue }, (call) => {
    // A variance reason counts only together with allow_over_issue. Without that flag excess is
    // undefined, whatever the reason says; with it excess is a text even when no reason came, so
    // issueMaterial can tell leave from no leave.
    const { product_id, quantity, issue_date, allow_over_issue, variance_reason } = call.body;
    // The order is only in the path, so it is added to the step. Otherwise one id with the same
    // body would pass for the same step on another order.
    return once(call, { ...call.body, order: call.params.id }, () =>
      issueMaterial(call, call.params.id, {
        productId: product_id,
        qty: BigInt(quantity),
        date: issue_date ?? call.today,
        keepsCount: call.body.keeps_count,
        enteredAt: momentEntered(call),
        excess: allow_over_issue ? (variance_reason ?? '') : undefined,
      }),
    );
  }),

  post('/production-orders/:id/labor', { body: labour }, (call) => {
    const { minutes, rate_minor, entry_date: date = call.today } = call.body;
    // The rate is checked while the terms are built, before once looks anything up, so a negative
    // rate never gets as far as a booking.
    const terms = { amount: minutes, rateMinor: rateOf(rate_minor), date };
    return once(call, { ...call.body, order: call.params.id }, () => bookAtRate(call, call.params.id, 'labor', terms));
  }),

  post('/production-orders/:id/overhead', { body: overhead }, (call) => {
    const { basis_quantity, rate_minor, entry_date: date = call.today } = call.body;
    const terms = { amount: basis_quantity, rateMinor: rateOf(rate_minor), date };
    return once(call, { ...call.body, order: call.params.id }, () =>
      bookAtRate(call, call.params.id, 'overhead', terms),
    );
  }),

  post('/production-orders/:id/complete', { body: completion }, (call) => {
    const { quantity, completed_date, zero_cost_reason } = call.body;
    // The day and the moment of entry are worked out inside the function given to once, so they
    // are not worked out for a repeat that is answered from the kept details.
    return once(call, { ...call.body, order: call.params.id }, () =>
      completeProduction(call, call.params.id, {
        qty: BigInt(quantity),
        date: completed_date ?? call.today,
        keepsCount: call.body.keeps_count,
        enteredAt: momentEntered(call),
        zeroCostReason: zero_cost_reason,
      }),
    );
  }),

  post('/production-completions/:id/reverse', { body: reversal }, (call) => {
    const { id: reversalId = uuidv7(), reason, expected_reversal_date: expected } = call.body;
    // The expected day is held against the one that follows from the completion's date, before any
    // count or cost is touched.
    needReversalDay(reversalDay(call, String(findCompletion(call, call.params.id).completed_date)), expected);
    // This does not go through once: the reversal id is handed to reverseCompletion, and the work
    // runs inside keepingCounts.
    return keepingCounts(call, () => reverseCompletion(call, call.params.id, reversalId, reason.trim()));
  }),
);

/**
 * Names only what once itself needs. The callers pass the whole body along, and all of it reaches
 * askedBefore.
 */
interface Step {
  readonly id?: string | undefined;
  readonly order: string;
}

/** A step that comes again under its id is told as it was posted. Older pages name none; they are known by their key. */
function once<Told extends object>(call: Call, step: Step, post: () => Told): Told {
  const { id: stepId } = step;
  // With no id there is nothing to keep the answer under, so the step is simply posted.
  if (!stepId) return post();
  // The kept answer is read only when askedBefore says yes; otherwise before is false and the step
  // goes on to be posted.
  const before = askedBefore(call, stepId, step) && readDetails<{ told: Told }>(call, stepId).told;
  if (before) return before;
  // Posting comes before keeping. If it throws, no answer is stored that would later be told for a
  // step that never happened.
  const told = post();
  keepDetails(call, stepId, { told });
  return told;
}

/**
 * Zero is a valid rate and passes; -1 is refused with 422. As refuse does not return, the result
 * is a plain number for the callers.
 */
const rateOf = (minorUnits: number) =>
  minorUnits >= 0 ? minorUnits : refuse(422, 'INVALID_AMOUNT', 'Enter a rate of zero or more.');
