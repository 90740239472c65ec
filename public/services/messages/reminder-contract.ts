/*
 * Checks reminders that come from the server before other code may use them, and compares them
 * with the drafts that were sent. A single reminder is checked field by field; a queue applies
 * that to its rows and refuses repeated ids, and a confirmation adds the comparison with the
 * draft. A batch goes through both, first as a queue and then draft by draft. The same checks for
 * amount and text also serve input that has not been sent yet.
 */
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { publish } from '../../shared/publish.ts';
import {
  type Fields,
  isIdentityText,
  isList,
  isOneOf,
  isText,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { plainMinor } from '../financial-summary.ts';

/**
 * Reads what the server keeps of messages that somebody will send by hand later, and proves that it keeps what was reviewed.
 * Nothing is repaired: each check fails with a sentence for the person.
 */
export interface ReminderContract {
  row(source: unknown, currency: string): Reminder;
  queue(source: unknown, currency: string): Reminder[];
  /** The reminder, if it is exactly this draft in this state. */
  confirm(source: unknown, expected: ReminderDraft, currency: string, status: ReminderStatus): Reminder;
  /** In the order of the drafts. */
  confirmBatch(source: unknown, expected: readonly ReminderDraft[], currency: string): Reminder[];
  /** The moment that a field for date and time means on this device, in UTC. */
  localTime(value: unknown): string;
  /** Minor units above zero. */
  amount(value: unknown, currency: unknown): bigint;
  /** The message as it was given. */
  text(value: unknown): string;
}

/** What is sent to be kept. The id is made once and stays through every retry. */
export interface ReminderDraft {
  readonly id: string;
  readonly party_id: string;
  readonly document_id?: string | null;
  readonly channel: (typeof CHANNELS)[number];
  readonly template: string;
  readonly amount: string;
  readonly scheduled_at: string;
}

export type ReminderStatus = (typeof STATUSES)[number];

export interface Reminder extends ReminderDraft, Fields {
  readonly currency: string;
  readonly status: ReminderStatus;
}

declare global {
  var ZarlenReminderContract: ReminderContract | undefined;
}

/**
 * Both lists feed the types and the check in row, so a value added here is accepted in both
 * places.
 */
const CHANNELS = ['whatsapp', 'sms', 'share', 'copy'] as const;
const STATUSES = ['scheduled', 'queued', 'sent', 'delivered', 'cancelled', 'failed'] as const;
const LONGEST = 2000;

const INCOMPLETE = 'Reminder data is incomplete';

/**
 * The length counts UTF-16 units, so many emoji take two or more. The text comes back untrimmed,
 * because confirm compares templates character by character.
 */
const text: ReminderContract['text'] = (value) =>
  isIdentityText(value) && value.length <= LONGEST ? value : refuse('Write a message of at most 2000 characters');

export const reminderAmount: ReminderContract['amount'] = (value, currency) => {
  const minor = plainMinor(value, currency, 'Reminder amount is unavailable');
  return minor > 0n ? minor : refuse('Reminder amount must be positive');
};

const row: ReminderContract['row'] = (source, currency) => {
  const reminder: Fields = must(isRecord, INCOMPLETE)(source);
  const { id, party_id, document_id = null, channel, status } = reminder;
  // A reminder without a document is valid: its own id stands in for the missing one, so that the
  // same test covers both cases.
  if (![id, party_id, document_id ?? id].every(isUuid)) refuse('Reminder identity is unavailable');
  if (reminder.currency !== currency) refuse('Reminder currency differs from this business');
  reminderAmount(reminder.amount, currency);
  text(reminder.template);
  instant(reminder.scheduled_at);
  if (!isOneOf(...CHANNELS)(channel) || !isOneOf(...STATUSES)(status)) refuse('Reminder state is unavailable');
  if (status === 'cancelled') instant(reminder.cancelled_at);
  // These two states claim that the message left, so they need a time and a provider's reference
  // as proof. A queued or failed reminder passes without either.
  if (status === 'sent' || status === 'delivered') {
    instant(reminder.sent_at);
    if (!isIdentityText(reminder.provider_reference)) refuse('Provider confirmation is unavailable');
  }
  return reminder as Reminder;
};

const queue: ReminderContract['queue'] = (source, currency) => {
  const { rows }: Fields = must(isRecord, 'Reminder queue is incomplete')(source);
  return readRows(must(isList, 'Reminder queue is incomplete')(rows), (one, isNew) => {
    const reminder = row(one, currency);
    return isNew(reminder.id) ? reminder : refuse('Reminder queue contains duplicate identities');
  });
};

const confirm: ReminderContract['confirm'] = (source, expected, currency, status) => {
  const reminder = row(source, currency);
  // Texts must match exactly, but amounts are compared in minor units and times as moments:
  // 2026-03-02T14:00:00+05:00 equals 2026-03-02T09:00:00Z. A missing document id equals null. A
  // draft whose time can't be parsed gives NaN, which equals nothing, so it is refused.
  const isReviewed =
    (['id', 'party_id', 'channel', 'template'] as const).every((name) => reminder[name] === expected[name]) &&
    (reminder.document_id ?? null) === (expected.document_id ?? null) &&
    reminderAmount(reminder.amount, currency) === reminderAmount(expected.amount, currency) &&
    Date.parse(reminder.scheduled_at) === Date.parse(expected.scheduled_at) &&
    reminder.status === status;
  return isReviewed ? reminder : refuse('The server gave no clear answer');
};

const confirmBatch: ReminderContract['confirmBatch'] = (source, expected, currency) => {
  const kept = queue(source, currency);
  // The queue has no repeated ids, so with equal counts and distinct drafts, finding each draft
  // leaves no extra row over. A draft that isn't found passes undefined to confirm, which refuses
  // it as incomplete.
  if (kept.length !== expected.length) refuse('The server did not confirm every draft');
  return expected.map((draft) => {
    const own = kept.find(({ id }) => id === draft.id);
    return confirm(own, draft, currency, 'scheduled');
  });
};

const localTime: ReminderContract['localTime'] = (value) => {
  const [, ...typed] = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d)$/.exec(String(value)) ?? [];
  const [year, month, day, hour, minute] = typed.map(Number);
  if (year === undefined || month === undefined) return refuse('Choose a review date and time');
  const moment = new Date(year, month - 1, day, hour, minute);
  // What the calendar or the clock of this place doesn't have becomes another time.
  const read = [moment.getFullYear(), moment.getMonth() + 1, moment.getDate(), moment.getHours(), moment.getMinutes()];
  // For 2026-02-30T10:00 the Date holds 2 March, so month 3 differs from the typed 2 and the input
  // is refused. An hour skipped when the clocks go forward fails in the same way.
  const isReal = read.every((part, at) => part === Number(typed[at]));
  return isReal ? moment.toISOString() : refuse('Choose a valid local review time');
};

function instant(value: unknown): void {
  // The offset is required, since a time without one would mean a different moment on each
  // device's clock.
  const isMoment =
    isText(value) &&
    /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,3})?(Z|[+-]\d\d:\d\d)$/.test(value) &&
    !Number.isNaN(Date.parse(value));
  if (!isMoment) refuse('Reminder time is unavailable');
  // Some engines parse 30 February as a day in March instead of giving NaN, so the written day is
  // checked by itself.
  if (!isCalendarDay(value.slice(0, 10))) refuse('Reminder date is invalid');
}

export const reminderContract: ReminderContract = {
  row,
  queue,
  confirm,
  confirmBatch,
  localTime,
  amount: reminderAmount,
  text,
};

export const installReminderContract = () => publish('ZarlenReminderContract', reminderContract);
