/** What is recorded of somebody's day, as people call it. What it earns says `server/ledger/payroll/pay.ts`. */
export const DAY_STATES = { present: 'Present', absent: 'Absent', leave: 'Leave', holiday: 'Holiday' } as const;
export type DayState = keyof typeof DAY_STATES;

/** When somebody works on a day of the week. Sunday is 0; a shift that ends at 00:00 ends with the day. */
export interface Slot {
  readonly weekday: number;
  readonly starts_time: string;
  readonly ends_time: string;
}

const DAY = 24 * 60;
const WEEK = 7 * DAY;

/** The same hours on a clock that is so many minutes ahead. A shift over midnight there is two, which become one again here. */
export function movedWeek(slots: readonly Slot[], ahead: number): Slot[] {
  const pieces = slots.flatMap(({ weekday, starts_time, ends_time }): [start: number, end: number][] => {
    const [from, to] = [minutesOf(starts_time), minutesOf(ends_time) || DAY];
    const start = modulo(weekday * DAY + from + ahead, WEEK);
    const end = start + to - from;
    const midnight = (Math.floor(start / DAY) + 1) * DAY;
    if (end <= midnight) return [[start, end]];
    const nextDay = midnight % WEEK;
    return [
      [start, midnight],
      [nextDay, nextDay + end - midnight],
    ];
  });
  const week: [start: number, end: number][] = [];
  for (const [start, end] of pieces.sort(([one], [other]) => one - other)) {
    const last = week.at(-1);
    const isOtherMidnight = start % DAY !== 0 && modulo(start - ahead, DAY) === 0;
    if (last && last[1] === start && isOtherMidnight) last[1] = end;
    else week.push([start, end]);
  }
  return week.map(([start, end]) => ({
    weekday: Math.floor(start / DAY),
    starts_time: timeOf(start),
    ends_time: timeOf(end),
  }));
}

const modulo = (value: number, by: number) => ((value % by) + by) % by;

function minutesOf(time: string): number {
  const [hours = 0, minutes = 0] = time.split(':').map(Number);
  return hours * 60 + minutes;
}

const timeOf = (minute: number) =>
  [Math.floor((minute % DAY) / 60), minute % 60].map((part) => String(part).padStart(2, '0')).join(':');
