/*
 * Reads the server's answer about one service job or booking and refuses it where a field isn't as
 * expected. The tables JOB and BOOKING name a check for each field, and the types are derived from
 * them, so a change to a table changes both. readServiceRecord compares the id first, then applies
 * the table, and for a booking also compares its two times.
 */
import { decimalUnits, isDecimal } from '../../packages/shared/exact-text.ts';
import { BOOKING_STATUSES, JOB_STATUSES } from '../shared/work-orders.ts';
import {
  asSent,
  type FieldsRead,
  fieldsOf,
  isCurrencyCode,
  isDigest,
  isIdentityText,
  isList,
  isOneOf,
  isText,
  must,
  optional,
  readRows,
  recordOf,
  refuse,
} from './answers/answer-reading.ts';
import { isDocumentId } from './document-identity.ts';

export type ServiceJob = FieldsRead<typeof JOB>;

export type ServiceBooking = FieldsRead<typeof BOOKING>;

const UNCONFIRMED = 'The actual selected service record identity, revision or status is unconfirmed.';
const NO_TIMES = 'The actual booking time range is unavailable.';
const NO_LINES = 'The actual saved job lines or currency are unavailable.';

const id = must(isDocumentId, UNCONFIRMED);
const revision = must(isDigest, UNCONFIRMED);
const reference = must(isIdentityText, UNCONFIRMED);
const sale_id = optional(must(isDocumentId, 'The actual linked sale identity is unavailable.'));
const instant = must(isInstant, NO_TIMES);

/**
 * A quantity for which decimalUnits gives a zero result is refused like an unreadable one, as both
 * are falsy.
 */
const LINE = {
  service_id: must(isDocumentId, NO_LINES),
  service_name: must(isIdentityText, NO_LINES),
  quantity_exact: must((value): value is string => Boolean(decimalUnits(value, 4)), NO_LINES),
  unit_price: must(isDecimal, NO_LINES),
  ...asSent('discount', 'tax_amount'),
};

const JOB = {
  id,
  status: must(isOneOf(...JOB_STATUSES), UNCONFIRMED),
  revision,
  job_no: reference,
  sale_id,
  allowed_actions: atMost('complete'),
  title: must(isIdentityText, NO_LINES),
  ...asSent('customer_id', 'customer_name', 'total'),
  currency: must(isCurrencyCode, NO_LINES),
  lines: (lines: unknown) => readRows(must(isList, NO_LINES)(lines), recordOf(LINE, NO_LINES), 'lines'),
};

/**
 * Each check sees one field alone, so the order of start and end is left to readServiceRecord.
 */
const BOOKING = {
  id,
  status: must(isOneOf(...BOOKING_STATUSES), UNCONFIRMED),
  revision,
  reference,
  sale_id,
  allowed_actions: atMost('cancel'),
  starts_at: instant,
  ends_at: instant,
  ...asSent('staff_name', 'customer_name', 'service_id', 'service_name', 'job_id', 'notes', 'cancelled_reason'),
};

/** The job or booking that was asked for, as it is saved. */
export function readServiceRecord(answer: unknown, id: string, booking: true): ServiceBooking;
export function readServiceRecord(answer: unknown, id: string, booking: false): ServiceJob;
export function readServiceRecord(answer: unknown, id: string, booking: boolean): ServiceJob | ServiceBooking;
export function readServiceRecord(answer: unknown, id: string, booking: boolean): ServiceJob | ServiceBooking {
  // A well-formed record with another id is refused too, before its other fields are read.
  if (!isDocumentId(id) || fieldsOf(answer).id !== id) return refuse(UNCONFIRMED);
  if (!booking) return recordOf(JOB, UNCONFIRMED)(answer);
  const saved = recordOf(BOOKING, UNCONFIRMED)(answer);
  // Compares texts: "10:00:00.000Z" comes after "09:30:00.000Z" on the same day. Equal times are
  // refused.
  return saved.ends_at > saved.starts_at ? saved : refuse(NO_TIMES);
}

/** What the person may do with the record now: this one thing or nothing. */
function atMost<const Action extends string>(action: Action) {
  // For a job, [] and ["complete"] pass; ["cancel"] and a repeated "complete" don't.
  const isAllowed = (value: unknown): value is readonly [] | readonly [Action] =>
    isList(value) && value.length <= 1 && value.every(isOneOf(action));
  return must(isAllowed, 'Current service record permissions are unavailable.');
}

/** A moment in UTC to the millisecond, so that two of them are ordered as their texts are. */
function isInstant(value: unknown): value is string {
  // Four digits at the start keep out years with a sign, which wouldn't sort as text.
  const time = isText(value) && /^\d{4}-/.test(value) ? Date.parse(value) : Number.NaN;
  // Must come back unchanged: "09:00:00Z" returns as "09:00:00.000Z" and is refused. NaN is tested
  // first because toISOString throws on it.
  return !Number.isNaN(time) && new Date(time).toISOString() === value;
}
