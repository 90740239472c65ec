/*
 * Checks what the server says about bookings and staff, and writes a booking's times as text. The
 * two field tables are the source of both the checks and the types, so the types follow any change
 * to a table. The times are turned to the business's clock before anything is compared or printed.
 */
import { timestamp } from '../../components/operations/instant.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import {
  asSent,
  type Fields,
  type FieldsRead,
  isIdentityText,
  isList,
  isText,
  must,
  optional,
  readRows,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { fiscalClock } from '../../services/fiscal-date.ts';

export type Booking = FieldsRead<typeof BOOKING>;
export type StaffMember = FieldsRead<typeof STAFF>;

const UNAVAILABLE = 'Calendar data is unavailable.';
const NO_STAFF = 'Staff is unavailable. Reopen this screen.';
const text = must(isText, UNAVAILABLE);

/**
 * A booking may lack a customer or a service, so whoever shows one has to do without these names.
 */
const BOOKING = {
  id: must(isDocumentId, UNAVAILABLE),
  ...asSent('staff_id'),
  staff_name: text,
  customer_name: optional(text),
  service_name: optional(text),
  reference: text,
  status: text,
  starts_at: timestamp,
  ends_at: timestamp,
};

/**
 * Has a message of its own, as the staff is also read where no bookings are.
 */
const STAFF = { id: must(isDocumentId, NO_STAFF), name: must(isIdentityText, NO_STAFF) };

export const readCalendar = (answer: unknown): readonly Booking[] =>
  readRows(must(isList, UNAVAILABLE)(answer), recordOf(BOOKING, UNAVAILABLE));

export const readStaff = (answer: unknown): readonly StaffMember[] =>
  readRows(must(isList, NO_STAFF)(answer), recordOf(STAFF, NO_STAFF));

/** From when to when. */
export const timesMarkup = ({ starts_at, ends_at }: Fields): TrustedMarkup =>
  safeHtml(html`<span data-no-i18n>${timesText(String(starts_at), String(ends_at))}</span>`);

/** By the clock of the business. Between the two stands no arrow: whoever reads from right to left finds the beginning first. */
export function timesText(starts: string, ends: string): string {
  // Both moments are converted first. Whether they share a day is thus decided by the business's
  // clock and not by that of the device.
  const [start = '', end = ''] = [starts, ends].map((moment) => fiscalClock(Date.parse(moment)));
  const isOneDay = fmt.date(start) === fmt.date(end);
  // An end on another day carries its date: 10:00 to 11:00 shows two bare times, 23:30 to 00:30
  // shows the date with the second. The marks around each time isolate it, so text running from
  // right to left can't reorder its parts.
  const [from, to] = [fmt.time(start), (isOneDay ? fmt.time : fmt.moment)(end)].map((time) => `\u2068${time}\u2069`);
  return `${fmt.date(start)} ${from} – ${to}`;
}
