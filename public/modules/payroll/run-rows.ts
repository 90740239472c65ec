/*
 * Turns the payroll summary into checked rows and holds the paths, badge tones and amount texts
 * that are used wherever runs are shown. Amounts stay in minor units within a row and become text
 * only through `majorText` and `money`.
 */
import type { BadgeTone } from '../../core/badge.ts';
import { fmt } from '../../core.ts';
import {
  asSent,
  dayOr,
  type Fields,
  isFilledText,
  isText,
  listOf,
  must,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { payrollMinor } from '../../services/papers/payroll-run.ts';
import { pageMoney } from '../../shared/money.ts';

/** A run as the server lists it. All figures are the server's. */
export type RunRow = ReturnType<typeof readRun>;

const INCOMPLETE = 'Payroll run is unavailable.';
const day = dayOr(INCOMPLETE);
const minor = (value: unknown) => payrollMinor(value, INCOMPLETE);

/**
 * `journal_entry_id` and `batch_status` have no check of their own here, so whoever uses them has
 * to test them first.
 */
const readRun = recordOf(
  {
    id: must(isFilledText, INCOMPLETE),
    run_no: must(isFilledText, INCOMPLETE),
    status: must(isText, INCOMPLETE),
    period_start: day,
    period_end: day,
    payment_date: day,
    gross_minor: minor,
    tax_withheld_minor: minor,
    net_pay_minor: minor,
    net_remaining_minor: minor,
    ...asSent('journal_entry_id', 'batch_status'),
  },
  INCOMPLETE,
);

export const readRuns = listOf(readRun, 'Payroll summary is unavailable.');

/**
 * A status that isn't listed gives undefined, so it has no tone.
 */
export const TONES: Readonly<Record<string, BadgeTone>> = {
  calculated: 'info',
  approved: 'warn',
  posted: 'ok',
  paid: 'ok',
  reversed: 'danger',
};

/** What remains to be paid; zero while nothing is owed. */
export const remaining = ({ status, net_remaining_minor }: RunRow): bigint =>
  status === 'posted' ? payrollMinor(net_remaining_minor) : 0n;

export const periodText = ({ period_start, period_end }: Fields) =>
  `${fmt.date(period_start)} – ${fmt.date(period_end)}`;

/** Minor units as people write them, exact. */
export function majorText(value: unknown): string {
  // The bigint amounts of a row are formatted directly; a raw figure from a single run's answer
  // goes through `payrollMinor` first.
  const money = pageMoney();
  return money.format(typeof value === 'bigint' ? value : payrollMinor(value), money.functionalCurrency() ?? '');
}

export const money = (value: unknown): string => fmt.money(majorText(value));

/** Wages are worked out and posted by the server alone. */
export const OFFLINE = 'Reconnect before changing wages. This is never queued offline.';

/**
 * `step` brings its own slash: id `a/b` with `/post` gives `/payroll/runs/a%2Fb/post`.
 */
export const runPath = (id: string, step = '') => `/payroll/runs/${encodeURIComponent(id)}${step}`;
