import { CodedError } from '../../shared/coded-error.ts';
import { DAY_IN_MS, dayNumber } from './ageing-values.ts';

/** The due date of an entry as the server knew it from one moment on. */
export interface DueDateSnapshot {
  server_seq: number;
  received_at: string;
  /** False when the server can't tell the due date of that time. */
  known: boolean;
  due_date?: string | null;
}

class AgeingHistoryError extends CodedError {
  readonly status = 409;
}

/**
 * The due date that was in force on a past day. Where the history doesn't tell, it is the `currentDue`; without one the
 * question is refused. An entry that has no due date is due on its own date.
 */
export function historicalDueDate(
  history: readonly DueDateSnapshot[],
  asOf: string,
  entryDate: string,
  currentDue?: string | null,
): string {
  const end = (dayNumber(asOf) + 1) * DAY_IN_MS;
  let latest: DueDateSnapshot | undefined;
  for (const snapshot of history) {
    const received = Date.parse(snapshot.received_at);
    const isReadable = Number.isSafeInteger(snapshot.server_seq) && !Number.isNaN(received);
    if (!isReadable) throw new Error('Invalid due-date history');
    if (received < end && snapshot.server_seq > (latest?.server_seq ?? -Infinity)) latest = snapshot;
  }
  if (latest?.known !== true && currentDue === undefined) {
    throw new AgeingHistoryError(
      'AGING_HISTORY_UNAVAILABLE',
      'Historical due-date evidence is unavailable for this date.',
    );
  }
  const dueDate = (latest?.known === true ? latest.due_date : currentDue) ?? entryDate;
  dayNumber(dueDate);
  return dueDate;
}
