/*
 * Lists, copies and changes budget plans. The two routes that write take the revision that the
 * page saw and pass it to the ledger as seen, and they answer with the resulting plan in the form
 * that tellPlan gives it.
 */
import { day, id, month, oneOf, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, get, patch, post } from '../http/route.ts';
import { allocationsOf } from '../ledger/budgets/budget-caps.ts';
import { CONTROL_MODES, changePlan, copyPlan, plansOf, readPlan, tellPlan } from '../ledger/budgets/budget-plans.ts';

/** The versions of a business's budgets. Their limits have routes of their own, `/budgets`. */

const controls = record({
  expected_revision: whole(),
  control_mode: oneOf(...CONTROL_MODES),
  warn_percent: whole({ min: 1, max: 100 }),
  status: optional(oneOf('approved')),
});

const copy = record({
  source_plan_id: id,
  expected_revision: whole(),
  name: text(200, { min: 1 }),
  period_start: day,
  period_end: day,
});

export default defineRoutes(
  get('/budget-plans', { query: record({ period: month }) }, (call) => ({
    plans: plansOf(call, call.query.period).map(tellPlan),
  })),

  get('/budget-plans/:id', (call) => {
    // The revision is taken out of the plan and stands beside it in this answer; the other routes
    // leave it inside.
    const { revision, ...plan } = tellPlan(readPlan(call, call.params.id));
    return { currency: call.tenant.currency, revision, plan, allocations: allocationsOf(call, call.params.id) };
  }),

  post('/budget-plans/copy', { body: copy }, (call) => {
    const { source_plan_id, expected_revision: seen, name, period_start: start, period_end: end } = call.body;
    return tellPlan(copyPlan(call, source_plan_id, { seen, name: name.trim(), start, end }));
  }),

  patch('/budget-plans/:id', { body: controls }, (call) => {
    // Approval is the only status that can be sent. Leaving it out passes isApproved as false,
    // together with the control mode and warning percentage.
    const { expected_revision: seen, status, ...terms } = call.body;
    changePlan(call, call.params.id, { ...terms, seen, isApproved: status === 'approved' });
    return tellPlan(readPlan(call, call.params.id));
  }),
);
