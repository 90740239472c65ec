/*
 * Carries one month's wages through settings, period, calculation, confirmation, approval and
 * posting. The existing run's status decides where it enters that path, so a try that broke off
 * can be repeated without starting over. Expected stops come back as an outcome; unreadable
 * answers and a changed page are refused. Nothing is approved or posted before the person has
 * agreed to the figures.
 */
import { isCalendarDay, monthDays } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { Phrase } from '../../core/phrases.ts';
import { isFilledText, isOneOf, refuse } from '../answers/answer-reading.ts';
import { validatePayrollReview } from '../papers/payroll-run.ts';
import { withoutPay } from './without-pay.ts';

/** Posts this month's wages on the server in one go, from wherever an earlier try or somebody else left the month's run. */
export interface SalaryRunNeeds {
  get(path: string): Promise<unknown>;
  post(path: string, body: object): Promise<unknown>;
  /** The day in the business. */
  readonly today: string;
  /** The page that asked is still there, for the same person and business. */
  isCurrent(): boolean;
  /** Shows what would be posted. */
  confirm(wages: Wages): Promise<boolean>;
}

export interface Wages {
  /** The first day of the month. */
  readonly month: string;
  readonly employees: number;
  readonly gross: bigint;
  readonly net: bigint;
  /** Who gets nothing. */
  readonly unpaid: readonly Phrase[];
}

export type SalaryRunOutcome = 'posted' | 'already posted' | 'no ledger accounts' | 'declined';

const STATUSES = ['draft', 'calculated', 'approved', 'posted', 'paid', 'cancelled', 'reversed'] as const;

export async function postSalaryRun(needs: SalaryRunNeeds): Promise<SalaryRunOutcome> {
  // The first check keeps a request from starting for a page that is gone; the second keeps its
  // answer from being used. A write already sent is not undone by the second, so the server may
  // have carried it out even though this refuses.
  const owned = async <Answer>(answer: () => Promise<Answer>): Promise<Answer> => {
    if (!needs.isCurrent()) refuse(CHANGED);
    const told = await answer();
    return needs.isCurrent() ? told : refuse(CHANGED);
  };
  const read = (path: string) => owned(() => needs.get(path));
  const write = (path: string, body: object = {}) => owned(() => needs.post(path, body));

  const settings = await read('/payroll/settings');
  // Without an expense account the wages can't be booked, so this ends before anything is written.
  if (!isRecord(settings) || !isFilledText(settings.payroll_expense_account_id)) return 'no ledger accounts';

  const { start, end } = monthDays(dayOf(needs.today).slice(0, 7)) ?? refuse(NO_PERIOD);
  const rows = await read('/payroll/summary');
  if (!Array.isArray(rows)) refuse('Payroll summary is unavailable.');
  // Both ends must match: a run over part of the month is not taken for the month's run.
  const isThisMonth = (run: Run) => dayOf(run.period_start) === start && dayOf(run.period_end) === end;
  // Rows are read before they are filtered, so an unreadable run of any other month refuses the
  // whole summary.
  const ofMonth = rows.map(readRun).filter(isThisMonth);
  // A cancelled or reversed run doesn't block the month; if there is nothing else, a new one is
  // calculated.
  let run = ofMonth.find(({ status }) => status !== 'cancelled' && status !== 'reversed');
  if (run?.status === 'posted' || run?.status === 'paid') return 'already posted';

  // What was calculated earlier in the month lacks what was recorded since.
  if (!run || run.status === 'calculated') {
    // A calculated run is calculated again in its own period; a new period is created just where
    // the month has no live run. An approved run skips this block and keeps its figures.
    const period = run
      ? { id: run.period_id }
      : await write('/payroll/periods', { period_start: start, period_end: end, payment_date: end });
    if (!isRecord(period) || !isFilledText(period.id)) refuse(NO_PERIOD);
    // The answer replaces `run`, so the id and status used from here on are those of the fresh
    // calculation.
    run = readRun(await write('/payroll/runs/calculate', { period_id: period.id }));
  }
  // An existing draft ends here, as does a calculation that comes back in another state.
  if (run.status !== 'calculated' && run.status !== 'approved') refuse('Payroll run is not ready for posting.');

  const path = `/payroll/runs/${encodeURIComponent(run.id)}`;
  // The run is read anew, so the figures shown for confirmation come from the server's present
  // state.
  const shown = await read(path);
  const { gross_minor: gross, net_pay_minor: net } = validatePayrollReview(shown);
  const employees = isRecord(shown) && Array.isArray(shown.payslips) ? shown.payslips.length : 0;
  // The question goes through `owned` as well: a yes given after the page changed is refused.
  // Declining leaves the calculated run on the server, where the next try finds it.
  if (!(await owned(() => needs.confirm({ month: start, employees, gross, net, unpaid: withoutPay(shown) }))))
    return 'declined';

  // A run approved in an earlier try goes straight to posting.
  if (run.status === 'calculated') await write(`${path}/approve`);
  await write(`${path}/post`);
  return 'posted';
}

interface Run {
  readonly id: string;
  readonly status: (typeof STATUSES)[number];
  readonly period_start: unknown;
  readonly period_end: unknown;
  readonly period_id: unknown;
}

/**
 * The period fields pass through unchecked. dayOf tests the days and the caller tests the period's
 * id when they are needed.
 */
function readRun(value: unknown): Run {
  if (!isRecord(value)) return refuse(NO_RUN);
  const { id, status, period_start, period_end, period_id } = value;
  if (!isFilledText(id) || !isOneOf(...STATUSES)(status)) return refuse(NO_RUN);
  return { id, status, period_start, period_end, period_id };
}

function dayOf(value: unknown): string {
  // Midnight in UTC is cut off to leave the plain day. Any other time stays attached, fails
  // isCalendarDay and is refused, as is a missing value, which becomes the text "undefined".
  const day = String(value).replace(/T00:00:00\.000Z$/, '');
  return isCalendarDay(day) ? day : refuse(NO_PERIOD);
}

const CHANGED = 'Payroll view changed.';
const NO_PERIOD = 'Payroll period is unavailable.';
const NO_RUN = 'Payroll run is unavailable.';
