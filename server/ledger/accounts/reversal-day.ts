import { laterOf } from '../../../packages/shared/calendar-day.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { returnedOn } from '../banking/locks.ts';
import { FILED_RETURNS } from '../tax/late-tax.ts';
import { isClosed } from './periods.ts';

type Reading = Pick<ReadCall, 'book' | 'tenant' | 'today'>;

/**
 * The day on which something of a day is taken back, whatever it is: on that very day, so that no month has both of them or
 * neither. Where the month is closed or a tax return covers it, it is today; never before the original.
 */
export const reversalDay = (call: Reading, day: string): string =>
  isClosed(call, day) || isReturned(call, day) ? laterOf(call.today, day) : day;

/** On which day an entry is taken back. Money that the bank itself sent back did move until then. */
export const reversalDayOf = (call: Reading, entryId: string, day: string): string =>
  reversalDay(call, laterOf(day, returnedOn(call, entryId) ?? ''));

/** Refuses a reversal that the person confirmed for another day than it gets. */
export function needReversalDay(date: string, expected: string | undefined): void {
  if (expected === undefined || expected === date) return;
  refuse(409, 'REVERSAL_DATE_CHANGED', ['The reversal would be dated {date}. Review it again.', { date }]);
}

/** Whether a return that somebody has reviewed or filed counts what was posted on a day. */
const isReturned = ({ book }: Reading, day: string): boolean =>
  book.get(
    `SELECT 1 FROM server_uk_latest_evidence
       WHERE kind = 'review' AND ?1 BETWEEN payload ->> '$.from' AND payload ->> '$.to'
         OR kind = 'ct' AND stage <> 'draft' AND ?1 BETWEEN payload ->> '$.period.start' AND payload ->> '$.period.end'
     UNION ALL SELECT 1 FROM (${FILED_RETURNS}) WHERE ?1 BETWEEN first_day AND last_day`,
    [day],
  ) !== undefined;
