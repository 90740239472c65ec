import { monthDays } from '../../packages/shared/calendar-day.ts';
import { day, month, optional, record } from '../http/read.ts';
import { defineRoutes, get, type ReadCall } from '../http/route.ts';
import { readCashFlowReport, readCashFlowReview } from '../ledger/statements/cash-flow.ts';
import { readTaxReport } from '../ledger/tax/tax-report.ts';

/** What a period brought in tax and in cash. */

const query = record({ month: optional(month), from: optional(day), to: optional(day) });

/** The period that is asked for: this month, unless another one or two days are named. */
function periodOf({ today, query: asked }: ReadCall & { readonly query: ReturnType<typeof query> }) {
  const days = monthDays(asked.month ?? today.slice(0, 7));
  return { from: asked.from ?? days?.start ?? today, to: asked.to ?? days?.end ?? today };
}

export default defineRoutes(
  get('/reports/tax', { query }, (call) => readTaxReport(call, periodOf(call))),
  get('/reports/cash-flow', { query }, (call) => readCashFlowReport(call, periodOf(call))),
  get('/reports/cash-flow/review', { query }, (call) => readCashFlowReview(call, periodOf(call))),
);
