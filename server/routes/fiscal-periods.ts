/*
 * Lists fiscal years and months, and closes, locks and reopens them. The list adds to each period
 * what still stands in the way of its end: requests that wait for an answer and unposted wage
 * runs. If no years exist yet, reading the list creates them. Each change of status is followed by
 * a fresh read of the period, so the answer shows what was stored.
 */
import { SHORTEST_REASON } from '../../public/shared/written-reasons.ts';
import { countAsked } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { needPermission } from '../business/roles.ts';
import { day, id, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { closedBehind, closePeriod, reopenPeriod } from '../ledger/accounts/close.ts';
import {
  addMonths,
  findPeriod,
  hasYears,
  isClosed,
  isLocked,
  listPeriods,
  openYears,
  type Period,
  startOfYear,
} from '../ledger/accounts/periods.ts';
import { reversalDayOf } from '../ledger/accounts/reversal-day.ts';
import { entriesOf } from '../ledger/documents.ts';
import { unpostedRuns } from '../ledger/payroll/runs.ts';

export const migrations = [closedBehind];

/** The fiscal years of a business and their months. */
export default defineRoutes(
  get('/fiscal-periods', { ownWrites: true }, (call) => {
    // Read once and shared by all periods. Each picks the runs whose last day lies within it, both
    // ends included: a run ending 2027-01-31 waits in a period from 2027-01-01 to 2027-01-31, and
    // also in the year around it if that is listed.
    const wages = unpostedRuns(call);
    const tellOne = (period: Period) => ({
      ...tellPeriod(period),
      asked: period.status === 'open' ? countAsked(call, period.start, period.end) : 0,
      waiting: wages.flatMap(({ run_no, period_end: day }) =>
        period.start <= day && day <= period.end ? [run_no] : [],
      ),
    });
    // A function and not a value, because the list has to be read after the years have been
    // opened.
    const periods = () => listPeriods(call).map(tellOne);
    if (hasYears(call)) return periods();
    // Nobody sets up a year: it is there when its first day comes.
    return call.write(() => {
      // Has to come before periods(), or the first answer would be empty. Once there are years,
      // the route returns above and writes nothing.
      openYears(call);
      return periods();
    });
  }),

  // Documents may be dated where no period has been set up.
  get('/fiscal-periods/policy', () => ({ require_configured_period: false })),

  // For the forms that take something back: they say its day, and send it along.
  get('/fiscal-periods/reversal-day', { query: record({ day, id: optional(id) }) }, (call) => {
    const { day: own, id: posted = '' } = call.query;
    // The id may name a payment, an expense or an entry. Entries of a payment are tried first,
    // then those of an expense; if neither has one, the id itself is taken as the entry.
    const [entry = posted] = ['payment', 'expense'].flatMap((kind) => entriesOf(call, kind, posted));
    const reversal_day = reversalDayOf(call, entry, own);
    // Reopening helps only with a period that is closed but not locked. With years from January, a
    // document of 2026-12-20 in a closed period and a reversal on 2027-01-05 gives leaves_year
    // true. If the period is locked, it gives false, though the years differ.
    const mayReopen = isClosed(call, own) && !isLocked(call, own);
    return {
      day: own,
      reversal_day,
      leaves_year: mayReopen && startOfYear(call, reversal_day) !== startOfYear(call, own),
    };
  }),

  post('/fiscal-periods/:id/months', (call) => {
    addMonths(call, call.params.id);
    return tellPeriod(findPeriod(call, call.params.id));
  }),
  post('/fiscal-periods/:id/close', (call) => close(call, call.params.id, 'closed')),
  post('/fiscal-periods/:id/lock', (call) => close(call, call.params.id, 'locked')),

  post('/fiscal-periods/:id/reopen', { body: record({ reason: text(500, { min: SHORTEST_REASON }) }) }, (call) => {
    const { id } = call.params;
    // Asked before anything is changed, so a role that is refused leaves the period as it was.
    needPermission(call.role, 'period.reopen', 'Your role may not reopen a period.');
    reopenPeriod(call, id);
    recordChange(call, {
      entity: 'fiscal_period',
      id,
      action: 'update',
      before: { status: 'closed' },
      after: { status: 'open', reason: call.body.reason },
    });
    return tellPeriod(findPeriod(call, id));
  }),
);

/**
 * Serves closing and locking alike. The id that closePeriod returns is that of the check, so it is
 * renamed to keep it apart from the id of the period in the same answer.
 */
function close(call: Call, id: string, status: 'closed' | 'locked') {
  const { id: close_check_id, bank, tax } = closePeriod(call, id, status);
  return { ...tellPeriod(findPeriod(call, id)), close_check_id, verified: { bank, tax } };
}

/** The screens read the dates under either name. */
const tellPeriod = ({ id, kind, parentId, name, start, end, status }: Period) => ({
  id,
  kind,
  parentId,
  name,
  startDate: start,
  endDate: end,
  start_date: start,
  end_date: end,
  status,
});
