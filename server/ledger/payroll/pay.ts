import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { type HeldTerms, heldOn } from '../../../public/shared/held-terms.ts';
import type { DayState } from '../../../public/shared/working-week.ts';

/** What one person earns in a period, worked out from what was agreed and what was recorded. Nothing here reads the book. */

export const PAY_BASES = ['period', 'calendar_period', 'daily', 'hourly'] as const;

/**
 * How base pay is earned: the whole amount each period; the same by calendar days, less unpaid time; by days present; by
 * minutes worked.
 */
export type PayBasis = (typeof PAY_BASES)[number];

/** What was agreed from a day on. Each amount is typed, none follows from another: `public/modules/payroll/compensation.ts`. */
export interface PayTerms extends HeldTerms {
  readonly basis: PayBasis;
  readonly base: bigint;
  /** For each hour of overtime. */
  readonly overtime: bigint;
  /** For a whole period, as are the next two. */
  readonly allowances: bigint;
  readonly deductions: bigint;
  readonly employer: bigint;
  /** What the employer pays on top, in hundredths of a percent of gross pay. */
  readonly employerBps: bigint;
}

export interface WorkedDay {
  readonly status: string;
  readonly minutes: bigint;
  readonly overtimeMinutes: bigint;
}

export interface PayPeriod {
  readonly start: string;
  readonly end: string;
}

export interface Employment extends PayPeriod {
  readonly hired: string;
  /** The last day at work of somebody who left. */
  readonly left: string | null;
  readonly terms: readonly PayTerms[];
  readonly worked: ReadonlyMap<string, WorkedDay>;
  /** Unpaid leave by day, in hundredths of a day. */
  readonly unpaid: ReadonlyMap<string, bigint>;
}

export interface Earned {
  readonly basis: PayBasis;
  /** What the agreement comes to for the days that they were employed; nothing where only recorded work counts. */
  readonly contract: bigint | null;
  /** What unpaid time takes off it. */
  readonly absence: bigint;
  readonly base: bigint;
  readonly overtime: bigint;
  readonly allowances: bigint;
  readonly gross: bigint;
  readonly deductions: bigint;
  readonly employer: bigint;
}

const WHOLE_DAY = 100n;
/** On which days nobody works, whatever the form has for minutes. */
const IS_AWAY: Readonly<Record<DayState, boolean> & Record<string, boolean>> = {
  present: false,
  absent: true,
  leave: true,
  holiday: false,
};

/** What somebody earns in a period; nothing where they weren't employed on any of its days. */
export function earn({ start, end, hired, left, terms, worked, unpaid }: Employment): Earned | undefined {
  const days = daysOf(start, end);
  const employed = days.flatMap((day) => {
    if (day < hired || (left !== null && day > left)) return [];
    const agreed = heldOn(terms, day);
    return agreed ? [{ day, agreed, record: worked.get(day) }] : [];
  });
  const latest = employed.at(-1)?.agreed;
  if (!latest) return undefined;

  type Day = (typeof employed)[number];
  const total = (amount: (day: Day) => bigint) => sum(employed.map(amount));
  const of = (basis: PayBasis, amount: (day: Day) => bigint) => (day: Day) =>
    day.agreed.basis === basis ? amount(day) : 0n;
  const away = ({ day, record }: Day) => {
    if (record?.status === 'absent') return WHOLE_DAY;
    const leave = unpaid.get(day) ?? 0n;
    // Who worked on a day that was to be free is paid for it. After half a day of leave, both are true.
    return record?.status === 'present' && leave === WHOLE_DAY ? 0n : leave;
  };
  const isAtWork = ({ record }: Day) => record !== undefined && !IS_AWAY[record.status];

  // Each sum is exact and rounded once: a raise in the middle of a month loses no part of a rupee.
  const fixed = divRound(total(of('period', ({ agreed }) => agreed.base)), BigInt(employed.length));
  const byDays = divRound(total(of('calendar_period', ({ agreed }) => agreed.base)), BigInt(days.length));
  const absence = divRound(
    total(of('calendar_period', (day) => day.agreed.base * away(day))),
    BigInt(days.length) * WHOLE_DAY,
  );
  const recorded =
    total(of('daily', ({ agreed, record }) => (record?.status === 'present' ? agreed.base : 0n))) +
    divRound(total(of('hourly', (day) => (isAtWork(day) ? day.agreed.base * (day.record?.minutes ?? 0n) : 0n))), 60n);
  const overtime = divRound(
    total((day) => (isAtWork(day) ? day.agreed.overtime * (day.record?.overtimeMinutes ?? 0n) : 0n)),
    60n,
  );

  const base = fixed + byDays - absence + recorded;
  const gross = base + overtime + latest.allowances;
  const isAgreed = latest.basis === 'period' || latest.basis === 'calendar_period';
  return {
    basis: latest.basis,
    contract: isAgreed ? base + absence : null,
    absence,
    base,
    overtime,
    allowances: latest.allowances,
    gross,
    deductions: latest.deductions,
    employer: latest.employer + divRound(gross * latest.employerBps, 10_000n),
  };
}

/** Income from this amount on is taxed at this rate, up to the next bracket. */
export interface Bracket {
  readonly threshold: bigint;
  readonly rateBps: bigint;
  /** Due as a whole once income reaches the bracket. */
  readonly fixed: bigint;
}

export function withhold(gross: bigint, brackets: readonly Bracket[]): bigint {
  const rising = [...brackets].sort((one, other) => Number(one.threshold - other.threshold));
  const reached = rising.filter(({ threshold }) => threshold < gross);
  const share = reached.map(
    ({ threshold, rateBps }, at) => ((reached[at + 1]?.threshold ?? gross) - threshold) * rateBps,
  );
  const tax = divRound(sum(share), 10_000n) + sum(reached.map(({ fixed }) => fixed));
  return tax < gross ? tax : gross;
}

/** Five years: the days are looked at one by one, and everybody on the server waits for that. */
const MOST_DAYS = 5 * 366;

/** Every day from the first to the last, as far as that is near: earlier releases took leaves that end in the year 9999. */
export function daysOf(start: string, end: string): string[] {
  const days: string[] = [];
  for (let day = start; day <= end && days.length < MOST_DAYS; day = calendarShift(day, 1)) days.push(day);
  return days;
}
