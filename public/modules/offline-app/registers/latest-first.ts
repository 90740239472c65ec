import { lateList } from '../../../../packages/shared/late-list.ts';
import type { BookDocument } from '../../../shared/shell-records.ts';
import { isUnsent } from './reversals.ts';

/**
 * Documents by day, and within it by number; what waits to be sent is the newest of all. Of hundreds of thousands, only the days
 * that are looked at are put in order.
 */
export function latestFirst<Row extends BookDocument>(rows: readonly Row[]): readonly Row[] {
  const days = daysOf(rows);
  const found: Row[] = [];
  return lateList(rows.length, (at) => {
    if (!found[at]) {
      const { place = 0, runs = [] } = days.findLast((day) => day.place <= at) ?? {};
      for (const [index, row] of runs.flat().sort(latestOfDayFirst).entries()) found[place + index] = row;
    }
    return found[at] as Row;
  });
}

interface Day<Row> {
  /** Where its first document stands in the list. */
  readonly place: number;
  /** Its documents, as they lie together in the book. One copy of them all would take a phone several times as long. */
  readonly runs: readonly (readonly Row[])[];
}

/** The days on which there are documents, the latest first. */
function daysOf<Row extends BookDocument>(rows: readonly Row[]): Day<Row>[] {
  const runsOf = new Map<string, Row[][]>();
  for (let from = 0, to = 0; from < rows.length; from = to) {
    const day = rows[from]?.dt;
    while (to < rows.length && rows[to]?.dt === day) to += 1;
    const runs = runsOf.get(day ?? '') ?? [];
    runs.push(rows.slice(from, to));
    runsOf.set(day ?? '', runs);
  }
  let place = 0;
  return [...runsOf]
    .sort(([one], [other]) => compare(other, one))
    .map(([, runs]) => {
      const day = { place, runs };
      for (const { length } of runs) place += length;
      return day;
    });
}

const latestOfDayFirst = (one: BookDocument, other: BookDocument): number =>
  Number(isUnsent(other)) - Number(isUnsent(one)) ||
  numberOf(other.no) - numberOf(one.no) ||
  compare(other.uid, one.uid);

/** That of the digits at its end. Each is asked for several times while the sales of a day are put in order. */
function numberOf(no: unknown): number {
  const text = String(no);
  let number = 0;
  for (let at = text.length - 1, worth = 1; at >= 0 && isDigit(text.charCodeAt(at)); at -= 1, worth *= 10)
    number += (text.charCodeAt(at) - 48) * worth;
  return number;
}

const isDigit = (code: number) => code >= 48 && code <= 57;
const compare = (one = '', other = '') => (one === other ? 0 : one < other ? -1 : 1);
