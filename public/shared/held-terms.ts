import { calendarShift } from '../../packages/shared/calendar-day.ts';

/** What was agreed from a day on, such as somebody's pay. Several may cover the same day. */
export interface HeldTerms {
  readonly from: string;
  /** The last day. */
  readonly to: string | null;
}

/** What holds on a day is what began last. Once its last day is over, what held before holds again. */
export const heldOn = <Terms extends HeldTerms>(all: readonly Terms[], day: string): Terms | undefined =>
  all.reduce<Terms | undefined>(
    (last, one) => (one.from <= day && (one.to ?? day) >= day && !(last && last.from > one.from) ? one : last),
    undefined,
  );

/** The last day on which these can hold: later ones that don't end before them take their place for good. */
export function lastDayOf({ from, to }: HeldTerms, all: readonly HeldTerms[]): string | null {
  const [next] = all
    .filter((one) => one.from > from && (one.to === null || (to !== null && one.to >= to)))
    .map((one) => one.from)
    .sort();
  return next && (to === null || next <= to) ? calendarShift(next, -1) : to;
}
