/*
 * Lists, saves and removes the monthly limits of accounts, and shows the activity behind one of
 * them. Amounts arrive as decimal text and are turned into minor units before saving.
 */
import { monthDays } from '../../packages/shared/calendar-day.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { id, month, optional, record, text } from '../http/read.ts';
import { defineRoutes, del, get, post } from '../http/route.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { activityOf, listCaps, removeCap, saveCap } from '../ledger/budgets/budget-caps.ts';

/** What may be spent on each expense account in a month, and what was. */

const cap = record({
  id: optional(id),
  plan_id: optional(id),
  account_id: id,
  period: month,
  limit_amount: amount,
  notes: optional(text(2000)),
});

export default defineRoutes(
  get('/budgets', { query: record({ period: month, plan_id: optional(id) }) }, (call) => ({
    budgets: listCaps(call, call.query.period, call.query.plan_id),
  })),

  get('/budgets/:id/drilldown', (call) => ({ rows: activityOf(call, call.params.id) })),

  post('/budgets', { body: cap }, (call) => {
    // A sender that gives the id gets it back; otherwise a new one is made. The plan is optional,
    // so the answer takes plan_id from what saveCap returns, which tells the page where the limit
    // went.
    const { id: capId = uuidv7(), plan_id: planId, account_id: accountId, period, notes = '' } = call.body;
    const limitMinor = minorOf(call, call.body.limit_amount);
    const saved = saveCap(call, { id: capId, planId, accountId, month: period, limitMinor, notes });
    const { start, end } = monthDays(period) ?? {};
    return { id: capId, plan_id: saved.plan_id, account_id: accountId, period_start: start, period_end: end };
  }),

  del('/budgets/:id', (call) => {
    removeCap(call, call.params.id);
    return { id: call.params.id };
  }),
);
