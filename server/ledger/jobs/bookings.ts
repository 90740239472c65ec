/*
 * Appointments are kept as documents whose staff and times sit in JSON content, and one that was
 * kept can become a job. Adding and moving both check for overlaps and working hours before they
 * write. Status changes and moves first compare the revision that the caller saw with the one from
 * tellBooking, the same that readers receive. Making a job prices the service, hands the line to
 * addJob and then notes the job's id in the booking, which is what stops a second job.
 */
import { divRound, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Booking as BookingRow } from '../../../public/modules/calendar/booking-row.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { ServiceBooking } from '../../../public/services/service-record-contract.ts';
import { type BookingStatus, isOpenBooking } from '../../../public/shared/work-orders.ts';
import { CANCELLATION_TOO_SHORT, SHORTEST_REASON } from '../../../public/shared/written-reasons.ts';
import { recordChange } from '../../business/audit.ts';
import { permissionsOf } from '../../business/roles.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { priceOf } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import type { LedgerCall } from '../feed.ts';
import {
  documentOf,
  keepDocument,
  type OwnDocument,
  ownDocuments,
  readOwn,
  repeatedOwn,
  updateDocument,
} from '../own-documents.ts';
import { needListed } from '../parties.ts';
import { findService } from '../services.ts';
import { taxRuleOn } from '../tax/tax-rates.ts';
import { needLatest, withRevision } from '../versions.ts';
import { addJob, type NewJobLine, workTaxCode } from './jobs.ts';
import { findPractitioner, isAtWork } from './practitioners.ts';

/** A time with somebody for a customer. It posts nothing; the work that came of it becomes a job. */
export interface NewBooking {
  readonly id: string;
  readonly customerId: string;
  readonly staffId: string;
  readonly serviceId: string | null;
  /**
   * Its first ten characters become the document's date and its text is compared in SQL, so it has
   * to arrive in the stored form described in Content.
   */
  readonly startsAt: string;
  readonly minutes: number;
  readonly notes: string | null;
}

/**
 * needFree and listBookings read staff_id, starts_at and ends_at out of the stored JSON by name,
 * so renaming a field means changing those queries and what is already saved.
 */
interface Content {
  readonly staff_id: string;
  readonly service_id: string | null;
  /** The start in UTC to the millisecond, so that two moments are ordered as their texts are. */
  readonly starts_at: string;
  readonly ends_at: string;
  readonly notes: string | null;
  readonly cancelled_reason?: string;
  readonly job_id?: string;
}

type Booking = OwnDocument<Content>;

export function addBooking(call: Call, booking: NewBooking): void {
  const { id, customerId, staffId, serviceId, startsAt, minutes, notes } = booking;
  if (repeatedOwn(call, 'booking', id, booking)) return;
  needListed(call, customerId, 'customer');
  if (serviceId && !findService(call, serviceId)) {
    refuse(422, 'SERVICE_NOT_FOUND', 'This service is not in the list of this business.');
  }
  const endsAt = new Date(Date.parse(startsAt) + minutes * 60_000).toISOString();
  needFree(call, { id, staffId, startsAt, endsAt });
  keepDocument<Content>(call, {
    id,
    kind: 'booking',
    number: nextNumber(call, 'APT'),
    date: startsAt.slice(0, 10),
    partyId: customerId,
    totalMinor: 0,
    status: 'booked',
    asked: booking,
    content: { staff_id: staffId, service_id: serviceId, starts_at: startsAt, ends_at: endsAt, notes },
  });
  recordChange(call, { entity: 'booking', id, action: 'create' });
}

/** Refuses to promise somebody to two customers at once, or outside their hours. */
function needFree(
  call: Call,
  { id, staffId, startsAt, endsAt }: { id: string; staffId: string; startsAt: string; endsAt: string },
): void {
  const { name } = findPractitioner(call, staffId);
  // Both comparisons are strict, so 10:30 to 11:00 fits right after 10:00 to 10:30, while 10:15 to
  // 10:45 clashes with either. The booking's own id is left out, or a short move would collide
  // with its former time. Bookings in a status not named here hold no time.
  const other = call.book.get(
    `SELECT number FROM server_documents
     WHERE kind = 'booking' AND document_date BETWEEN ? AND ? AND id <> ?
       AND status IN ('booked', 'confirmed', 'arrived')
       AND content ->> 'staff_id' = ? AND content ->> 'starts_at' < ? AND content ->> 'ends_at' > ?`,
    [...daysAround(startsAt, endsAt), id, staffId, endsAt, startsAt],
  );
  if (other)
    refuse(409, 'BOOKING_OVERLAP', [
      '{name} has {number} at that time.',
      { name: String(name), number: String(other.number) },
    ]);
  if (!isAtWork(call, staffId, startsAt, endsAt)) {
    refuse(409, 'OUTSIDE_WORKING_HOURS', ['{name} does not work at that time.', { name: String(name) }]);
  }
}

/**
 * daysAround looks back a single day, which is enough as long as nothing lasts longer than this. A
 * higher limit needs a longer look back.
 */
const LONGEST_MS = 24 * 60 * 60_000;

/** The days on which everything begins that touches a time: so the bookings of years needn't be read. */
const daysAround = (from: string, to: string) => [shift(from.slice(0, 10), { days: -1 }), to.slice(0, 10)] as const;

/**
 * Asking for the present status again changes nothing and succeeds, even with an outdated
 * revision, since that test comes before needOpen. An open booking may go to whichever other
 * status is asked; no order of statuses is enforced here.
 */
export function setBookingStatus(
  call: Call,
  id: string,
  { status, reason = '', seen }: { status: BookingStatus; reason?: string | undefined; seen: string | undefined },
): void {
  const booking = readOwn<Content>(call, 'booking', id);
  if (booking.status === status) return;
  needOpen(call, booking, seen);
  const cancelled_reason = reason.trim();
  if (status === 'cancelled' && cancelled_reason.length < SHORTEST_REASON) {
    refuse(422, 'REASON_REQUIRED', CANCELLATION_TOO_SHORT);
  }
  // The reason enters the booking on cancelling alone; one given with another status goes to the
  // audit record only.
  const content = status === 'cancelled' ? { ...booking.content, cancelled_reason } : booking.content;
  updateDocument(call, booking, { status, content });
  const after = { status, ...(cancelled_reason && { reason: cancelled_reason }) };
  recordChange(call, { entity: 'booking', id, action: 'update', before: { status: booking.status }, after });
}

export function moveBooking(
  call: Call,
  id: string,
  { startsAt, endsAt, seen }: { startsAt: string; endsAt: string; seen: string | undefined },
): void {
  const booking = readOwn<Content>(call, 'booking', id);
  const { starts_at, ends_at, staff_id: staffId } = booking.content;
  if (starts_at === startsAt && ends_at === endsAt) return;
  needOpen(call, booking, seen);
  // The same UTC form on both sides lets the texts be compared as moments. Equal times are
  // refused, too.
  if (endsAt <= startsAt) refuse(422, 'BOOKING_TIMES', 'An appointment ends after it starts.');
  if (Date.parse(endsAt) - Date.parse(startsAt) > LONGEST_MS) {
    refuse(422, 'BOOKING_TIMES', 'An appointment lasts a day at most.');
  }
  needFree(call, { id, staffId, startsAt, endsAt });
  const content = { ...booking.content, starts_at: startsAt, ends_at: endsAt };
  // The document's date has to follow the start: needFree and listBookings narrow by it, and would
  // miss a booking left under its former day.
  updateDocument(call, booking, { content, date: startsAt.slice(0, 10) });
  const [before, after] = [{ starts_at }, { starts_at: startsAt }];
  recordChange(call, { entity: 'booking', id, action: 'update', before, after });
}

function needOpen(call: Call, booking: Booking, seen: string | undefined): void {
  needLatest(booking.number, tellBooking(call, booking).revision, seen);
  if (!isOpenBooking(booking.status)) {
    refuse(409, 'BOOKING_CLOSED', [
      '{number} is {status} and stays so.',
      { number: booking.number, status: [booking.status.replace('_', ' ')] },
    ]);
  }
}

/** Makes a completed job of an appointment that the customer kept, at the present price of the service. */
export function jobFromBooking(call: Call, id: string, seen: string | undefined): string {
  const booking = readOwn<Content>(call, 'booking', id);
  const { job_id, service_id } = booking.content;
  // This comes before the revision check, so that a repeated request, still carrying the revision
  // from before the job was noted, gets the same job.
  if (job_id) return job_id;
  needLatest(booking.number, tellBooking(call, booking).revision, seen);
  if (booking.status !== 'arrived' && booking.status !== 'completed') {
    refuse(409, 'BOOKING_NOT_KEPT', ['The customer of {number} has not arrived yet.', { number: booking.number }]);
  }
  const service = service_id ? findService(call, service_id) : undefined;
  if (!service || !booking.partyId)
    refuse(409, 'BOOKING_WITHOUT_SERVICE', ['{number} names no service.', { number: booking.number }]);
  const jobId = uuidv7();
  // addJob dates the job today, whatever day the appointment was on.
  addJob(call, {
    id: jobId,
    title: `${service.name} · ${booking.number}`,
    customerId: booking.partyId,
    status: 'completed',
    lines: [pricedLine(call, service, booking.content)],
  });
  updateDocument(call, booking, { content: { ...booking.content, job_id: jobId } });
  return jobId;
}

function pricedLine(
  call: Call,
  service: NonNullable<ReturnType<typeof findService>>,
  { starts_at, ends_at }: Content,
): NewJobLine {
  const { id: serviceId, pricing_model, hourly_rate_exact, price_exact, taxable } = service;
  const isHourly = pricing_model === 'hourly';
  const price = priceOf(call, isHourly ? hourly_rate_exact : price_exact);
  if (price === 0)
    refuse(409, 'SERVICE_UNPRICED', ['{name} has no price. Enter its job by hand.', { name: service.name }]);
  const minutes = BigInt(Math.round((Date.parse(ends_at) - Date.parse(starts_at)) / 60_000));
  // In minor units, 90000 an hour for 45 minutes is 90000 × 45 / 60 = 67500. A fixed price ignores
  // how long the appointment is.
  const gross = isHourly ? divRound(BigInt(price) * minutes, 60n) : BigInt(price);
  const tax = taxable ? taxRuleOn(call, workTaxCode(call, call.today), call.today) : undefined;
  const ppm = BigInt(tax?.rate_ppm ?? 0);
  const isInside = tax?.mode === 'inclusive';
  // Tax on top of 10000 at 180000 ppm is 1800. A price that holds its tax is divided by 1180000
  // instead, so 11800 holds 1800. Without a rule ppm is 0, and so is the tax.
  const taxMinor = Number(divRound(gross * ppm, 1_000_000n + (isInside ? ppm : 0n)));
  const line = { serviceId, discountMinor: 0, taxMinor };
  // A job states its tax apart from the price, and a third of an hour has no end.
  if (isInside || (isHourly && minutes % 3n !== 0n)) {
    // The whole amount goes in as one unit: 20 minutes at 90000 an hour are 1 × 30000, where
    // 0.3333 hours would come to 29997. A price of 11800 that holds 1800 is given as 10000 with
    // 1800 of tax, because a job's total adds the tax again.
    return { ...line, qty: '1', priceMinor: Number(gross) - (isInside ? taxMinor : 0) };
  }
  // Hours to four places: 45 minutes are 7500 ten-thousandths, or 0.75. The division leaves no
  // rest, as minutes whose hours don't come out even were handled above.
  return { ...line, qty: isHourly ? writeShortDecimal((minutes * 10_000n) / 60n, 4) : '1', priceMinor: price };
}

export function readBooking(call: ReadCall, id: string) {
  const booking = tellBooking(call, readOwn<Content>(call, 'booking', id));
  const mayCancel = isOpenBooking(booking.status) && permissionsOf(call.role).includes('appointment.manage');
  return { ...booking, allowed_actions: mayCancel ? ['cancel'] : [] } satisfies ReadAs<ServiceBooking>;
}

/** What begins or goes on between two moments, in the order of the day. */
export function listBookings(call: ReadCall, { from, to, staffId }: { from: string; to: string; staffId?: string }) {
  // A booking that ends exactly at the first moment or starts at the last is left out. Without a
  // staff id, ?3 is null and everybody's are listed; those that start together come in the order
  // of their rowid.
  const { columns, join, where } = ownDocuments('booking');
  return call.book
    .all(
      `SELECT ${columns} FROM server_documents r ${join} WHERE ${where} AND r.document_date BETWEEN ?4 AND ?5
         AND r.content ->> 'starts_at' < ?1 AND r.content ->> 'ends_at' > ?2
         AND (?3 IS NULL OR r.content ->> 'staff_id' = ?3) ORDER BY r.content ->> 'starts_at', r.rowid`,
      [to, from, staffId ?? null, ...daysAround(from, to)],
    )
    .map((row) => tellBooking(call, documentOf<Content>(row)));
}

/**
 * Names are looked up now rather than kept in the booking, so a renamed service shows its new
 * name, and one that isn't found shows null.
 */
function tellBooking(call: LedgerCall, { id, number, partyId, partyName, status, content }: Booking) {
  const { staff_id, service_id, starts_at, ends_at, notes, cancelled_reason = null, job_id = null } = content;
  return withRevision({
    id,
    reference: number,
    customer_id: partyId,
    customer_name: partyName,
    staff_id,
    staff_name: findPractitioner(call, staff_id).name,
    service_id,
    service_name: service_id ? (findService(call, service_id)?.name ?? null) : null,
    starts_at,
    ends_at,
    status,
    notes,
    cancelled_reason,
    job_id,
    sale_id: null,
  } satisfies ReadAs<BookingRow>);
}
