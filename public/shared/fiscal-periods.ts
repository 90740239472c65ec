import type { Country } from '../../packages/shared/countries.ts';

/** The days on which a business may end its year, as people choose them. */
export const YEAR_ENDS = {
  '30 June': '06-30',
  '31 December': '12-31',
  '31 March': '03-31',
  '30 September': '09-30',
} as const satisfies Readonly<Record<Country['yearEnd'], string> & Record<string, string>>;

/** What a fiscal period is to these rules, wherever its record comes from. */
export interface Span {
  readonly start: string;
  readonly end: string;
}

export interface Closable extends Span {
  readonly id: string;
  readonly kind: string;
  /** A month's year. */
  readonly parentId?: unknown;
  readonly status: string;
}

/**
 * The periods that decide whether the books of a day are open. A day in no period belongs to the next one, whose balances begin with
 * all that was before. The server asks its table the same (`isClosed`).
 */
export function periodsOf<Period extends Span>(day: string, periods: readonly Period[]): Period[] {
  const next = periods.flatMap(({ start, end }) => (end >= day ? [start] : [])).sort()[0] ?? day;
  const decisive = next > day ? next : day;
  return periods.filter(({ start, end }) => start <= decisive && decisive <= end);
}

/**
 * The open periods that are closed along with one, the earliest first: it begins with their balances. A month leaves the year before
 * open, whose last month may be reopened for its closing entries.
 */
export const closedAlong = <Period extends Closable>(periods: readonly Period[], closed: Period): Period[] =>
  periods
    .filter(({ id, end, status, kind }) => {
      const hasMonths = kind === 'year' && periods.some(({ parentId }) => parentId === id);
      return status === 'open' && end < closed.start && (closed.kind === 'year' || !hasMonths);
    })
    .sort(byEnd);

/** The closed periods whose statements change with what is entered in an earlier one, the earliest first. */
export const changedWith = <Period extends Closable>(periods: readonly Period[], reopened: Span): Period[] =>
  periods.filter(({ start, status }) => status !== 'open' && start > reopened.end).sort(byEnd);

/** Asked before the chart changes where closed statements list an account. */
export const REGROUPED = {
  title: 'Save this change?',
  message: 'Statements of closed months change, too.',
  confirmText: 'Save',
  danger: false,
} as const;

/** Months before their year, which ends with the last of them. */
const byEnd = (one: Closable, other: Closable) =>
  one.end.localeCompare(other.end) || one.kind.localeCompare(other.kind);
