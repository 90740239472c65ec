/*
 * Serves the calendar: bookings with their status and time, the practitioners who take them, and
 * their weekly shifts. The routes check the shape of a request, translate its field names, and
 * leave the rules to the ledger's functions. After a write the answer is read back from the book,
 * so pages see what was stored. Changes to a booking can carry `expected_revision`, which is
 * handed on as the state that the page had seen.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { BOOKING_STATUSES } from '../../public/shared/work-orders.ts';
import { emptyOr, id, instant, list, Misfit, oneOf, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, get, patch, post, put, type Reader } from '../http/route.ts';
import {
  addBooking,
  jobFromBooking,
  listBookings,
  moveBooking,
  readBooking,
  setBookingStatus,
} from '../ledger/jobs/bookings.ts';
import {
  addPractitioner,
  findPractitioner,
  listPractitioners,
  practitionersMigration,
  setShifts,
  shiftsMigration,
  shiftsOf,
} from '../ledger/jobs/practitioners.ts';
import { addCustomerOf, newCustomer } from '../ledger/new-customer.ts';
import { askedBefore } from '../ledger/versions.ts';

/** The people who take appointments, their working hours, and their appointments. */

export const migrations = [practitionersMigration, shiftsMigration];

/**
 * Accepts whole minutes from 00:00:00 to 23:59:00. "09:30" fails for want of seconds, "09:30:15"
 * because they are not zero, and "24:00:00" because the hours end at 23.
 */
const time: Reader<string> = (value) => {
  if (typeof value === 'string' && /^([01]\d|2[0-3]):[0-5]\d:00$/.test(value)) return value;
  throw new Misfit('must be a time, like 09:30:00');
};

/**
 * `customer_id` is needed with a new customer too, since the booking refers to the customer by it.
 * A booking lasts from one minute to 1440, a full day.
 */
const booking = record({
  id: optional(id),
  customer_id: id,
  new_customer: newCustomer,
  staff_id: id,
  service_id: emptyOr(id),
  starts_at: instant,
  duration_minutes: whole({ min: 1, max: 1440 }),
  notes: emptyOr(text(2000)),
});

/**
 * May be left out; the ledger then gets undefined and no revision to compare with.
 */
const expected_revision = optional(text(64));

export default defineRoutes(
  get('/appointments/:id', (call) => readBooking(call, call.params.id)),

  get('/calendar', { query: record({ from: instant, to: instant, staff_id: optional(id) }) }, (call) => {
    const { from, to, staff_id: staffId } = call.query;
    // The key `staffId` is set only when one was asked for, so that without it the list is not
    // narrowed to one person.
    return listBookings(call, { from, to, ...(staffId && { staffId }) });
  }),

  post('/appointments', { body: booking }, (call) => {
    // A page may choose the id itself; otherwise a new one is made here. It is needed below to
    // read the booking back.
    const { id: bookingId = uuidv7(), notes, ...terms } = call.body;
    // Comes before the booking, which refers to this customer.
    addCustomerOf(call, terms);
    addBooking(call, {
      id: bookingId,
      customerId: terms.customer_id,
      staffId: terms.staff_id,
      serviceId: terms.service_id ?? null,
      startsAt: terms.starts_at,
      minutes: terms.duration_minutes,
      notes: notes?.trim() ?? null,
    });
    return readBooking(call, bookingId);
  }),

  patch(
    '/appointments/:id/status',
    { body: record({ status: oneOf(...BOOKING_STATUSES), reason: optional(text(500)), expected_revision }) },
    (call) => {
      const { status, reason, expected_revision: seen } = call.body;
      setBookingStatus(call, call.params.id, { status, reason, seen });
      return readBooking(call, call.params.id);
    },
  ),

  patch(
    '/appointments/:id/reschedule',
    { body: record({ starts_at: instant, ends_at: instant, expected_revision }) },
    (call) => {
      const { starts_at: startsAt, ends_at: endsAt, expected_revision: seen } = call.body;
      moveBooking(call, call.params.id, { startsAt, endsAt, seen });
      return readBooking(call, call.params.id);
    },
  ),

  post('/appointments/:id/convert-reviewed', { body: record({ expected_revision }) }, (call) => ({
    appointment_id: call.params.id,
    job_id: jobFromBooking(call, call.params.id, call.body.expected_revision),
  })),

  get('/staff', listPractitioners),

  post(
    '/staff',
    { body: record({ id: optional(id), name: text(200, { min: 1 }), role_title: emptyOr(text(120)) }) },
    (call) => {
      const { id: staffId = uuidv7(), name, role_title } = call.body;
      // When a page sends the same request again with its own id, the practitioner is not added
      // twice. Both ways end in the same read below, so the repeat gets an answer as well.
      if (!askedBefore(call, staffId, call.body)) {
        addPractitioner(call, staffId, name.trim(), role_title?.trim() ?? null);
      }
      // Picks the three fields that this route tells, and leaves out whatever else the ledger
      // knows of the person.
      const { id: savedId, ...saved } = findPractitioner(call, staffId);
      return { id: savedId, name: saved.name, role_title: saved.role_title };
    },
  ),

  get('/staff/:id/availability', (call) => shiftsOf(call, call.params.id)),

  put(
    '/staff/:id/availability',
    {
      body: record({
        slots: list(record({ weekday: whole({ max: 6 }), starts_time: time, ends_time: time }), { max: 100 }),
      }),
    },
    (call) => {
      // The whole week is handed over in one call, at most 100 slots with weekdays up to 6, and
      // the answer is read anew.
      setShifts(call, call.params.id, call.body.slots);
      return shiftsOf(call, call.params.id);
    },
  ),
);
