/*
 * Keeps schedules for repeated expenses and posts single occurrences of them on request. A
 * schedule holds its rhythm and dates beside the terms of the expense. Running one and changing
 * its status both need the revision that the caller last saw, which is passed to the ledger as
 * seen.
 */
import { WAYS_TO_PAY } from '../../packages/accounting-core/ways-to-pay.ts';
import { FREQUENCIES } from '../../public/shared/recurrence.ts';
import { day, id, oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { amount } from '../ledger/amounts.ts';
import {
  addSchedule,
  expenseSchedules,
  postOccurrence,
  readSchedule,
  SCHEDULES,
  setScheduleStatus,
} from '../ledger/expense-schedules.ts';
import { schedulePauses } from '../ledger/schedule-pauses.ts';

/** Rent, utilities and whatever else is spent again and again. */

export const migrations = [expenseSchedules, schedulePauses];

/**
 * Both amounts and the tax code have to be sent, as nothing is filled in here. Besides the usual
 * ways to pay, 'ap' is accepted. The account paid from and the party may be left out.
 */
const terms = record({
  account_code: text(20, { min: 1 }),
  category: text(40, { min: 1 }),
  amount,
  tax_amount: amount,
  tax_code: text(32, { min: 1 }),
  payment_method: oneOf(...WAYS_TO_PAY, 'ap'),
  cash_account_id: optional(id),
  party_id: optional(id),
  notes: text(2000),
});

/**
 * Without an end_date the schedule is handed on with no last day.
 */
const schedule = record({
  title: text(200, { min: 1 }),
  frequency: oneOf(...FREQUENCIES),
  start_date: day,
  end_date: optional(day),
  terms,
});

/**
 * Exactly 64 characters, since the least and the greatest length are the same. It is text, not a
 * counter to be raised by one.
 */
const expected_revision = text(64, { min: 64 });

/**
 * A run names the day of its occurrence itself; today is not assumed.
 */
export default defineRoutes(
  get('/expense-schedules', { query: SCHEDULES.query }, (call) => SCHEDULES.list(call, call.query)),
  get('/expense-schedules/:id', (call) => readSchedule(call, call.params.id)),
  post('/expense-schedules', { body: schedule }, (call) => addSchedule(call, call.body)),

  post('/expense-schedules/:id/run', { body: record({ expected_revision, scheduled_for: day }) }, (call) =>
    postOccurrence(call, call.params.id, { day: call.body.scheduled_for, seen: call.body.expected_revision }),
  ),
  post(
    '/expense-schedules/:id/status',
    { body: record({ expected_revision, status: oneOf('active', 'paused', 'cancelled') }) },
    (call) => setScheduleStatus(call, call.params.id, { status: call.body.status, seen: call.body.expected_revision }),
  ),
);
