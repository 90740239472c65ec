import { type BadgeTone, badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { ownText, type Phrase, say } from '../../core/phrases.ts';
import { type BookingStatus, JOB_STATUSES, type JobStatus, type WorkOrderStatus } from '../../shared/work-orders.ts';

type Status = WorkOrderStatus | JobStatus | BookingStatus;
type Word = readonly [word: string, tone: BadgeTone];

const WORDS: Readonly<Record<Status, Word> & Record<string, Word>> = {
  draft: ['draft', 'plain'],
  estimate: ['estimate', 'plain'],
  approved: ['approved', 'info'],
  scheduled: ['scheduled', 'info'],
  in_progress: ['in progress', 'warn'],
  completed: ['completed', 'ok'],
  invoiced: ['invoiced', 'ok'],
  cancelled: ['cancelled', 'danger'],
  booked: ['booked', 'info'],
  confirmed: ['confirmed', 'info'],
  arrived: ['arrived', 'warn'],
  no_show: ['no-show', 'danger'],
};

/** How people call the state of a job, a work order or a booking. */
export const statusWord = (status: string): string => WORDS[status]?.[0] ?? status;

export function statusBadge(status: string): TrustedMarkup {
  const [word, tone] = WORDS[status] ?? [];
  return word ? badge(word, tone) : ownText(status);
}

export const JOB_STATES = JOB_STATUSES.map((status) => [status, statusWord(status)] as const);

/** What a change of the state does, with the word in the person's language. */
export const statusPhrase = (message: string, name: string, status: string): Phrase => [
  message,
  { name, status: say(statusWord(status)) },
];
