/*
 * Records the days employees worked and the leave they ask for, and hands both to payroll by date.
 * Requests are read by the record shapes, checked against the employee, the leave type and the
 * calendar, then stored and announced or logged as a change. Leave is requested first and then
 * approved or cancelled; only approved leave of an unpaid type lowers wages. Numbers of days are
 * whole hundredths from reading to storage, and become decimal text only in answers. Payroll reads
 * one employee and one period at a time, and is refused where the days of a leave cannot be told.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { AttendanceRow } from '../../../public/modules/payroll/attendance.ts';
import type { LeaveRow } from '../../../public/modules/payroll/leave.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { DAY_STATES } from '../../../public/shared/working-week.ts';
import { recordChange } from '../../business/audit.ts';
import { day, flag, id, oneOf, optional, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { exact, exactAboveZero } from '../read-amounts.ts';
import { tell } from '../record.ts';
import { askedBefore } from '../versions.ts';
import { daysOf, type PayPeriod, type WorkedDay } from './pay.ts';

/** Who worked when, and who was on leave. Wages are worked out from it; recording it posts nothing. */

const minutes = whole({ max: 1440 });

/**
 * The id is only a proposal: where the day is marked already, markDay keeps the id of the stored
 * row.
 */
export const workday = record({
  id: optional(id),
  employee_id: id,
  work_date: day,
  regular_minutes: minutes,
  overtime_minutes: minutes,
  status: oneOf(...Object.keys(DAY_STATES)),
});

/**
 * annual_days is read as hundredths, so 12.5 days become 1250, and daysText turns them back for
 * the list.
 */
export const leaveType = record({
  id: optional(id),
  code: text(40, { min: 1 }),
  name: text(120, { min: 1 }),
  annual_days: exact(2),
  paid: flag,
});

/**
 * The days are given apart from the dates because a leave may take only part of them: half a day
 * on one date is 50 hundredths.
 */
export const leaveRequest = record({
  id: optional(id),
  employee_id: id,
  leave_type_id: id,
  start_date: day,
  end_date: day,
  days: exactAboveZero(2),
});

/** A day that is marked again replaces what was marked before. */
export function markDay(call: Call, marked: ReturnType<typeof workday>) {
  const { book, tenant } = call;
  const { employee_id, work_date } = marked;
  needEmployee(call, employee_id);
  // Employee and date together decide whether this is a correction; the id that was sent plays no
  // part in it.
  const before = book.get('SELECT id FROM attendance WHERE employee_id = ? AND work_date = ?', [
    employee_id,
    work_date,
  ]);
  const dayId = before ? String(before.id) : (marked.id ?? uuidv7());
  // The old row has to go before the insert, since the new one takes over its id. Nothing of the
  // old row is merged in: minutes and status are those sent now.
  if (before) book.run('DELETE FROM attendance WHERE id = ?', [dayId]);
  insert(book, 'attendance', { ...marked, id: dayId, tenant_id: tenant.id });
  publishChange(call, 'attendance', before ? 'UPDATE' : 'CREATE', dayId);
  // The id returned may differ from the one sent, when an earlier row had its own.
  return { ...marked, id: dayId };
}

/** The latest, or all of one day. */
export const listAttendance = ({ book, tenant }: LedgerCall, day?: string) =>
  book
    .all(
      `SELECT a.*, e.employee_no, e.name AS employee_name FROM attendance a JOIN employees e ON e.id = a.employee_id
       WHERE a.tenant_id = ? ${day ? 'AND a.work_date = ?' : ''} ORDER BY a.work_date DESC, e.employee_no
       LIMIT ${day ? -1 : 500}`,
      day ? [tenant.id, day] : [tenant.id],
    )
    .map(
      (row): ReadAs<AttendanceRow> =>
        tell(row, 'id employee_id employee_no employee_name work_date regular_minutes overtime_minutes status'),
    );

export const listLeaveTypes = ({ book }: LedgerCall) =>
  book.all('SELECT * FROM server_leave_types ORDER BY name, rowid').map(({ id, code, name, annual_days, paid }) => ({
    id,
    code,
    name,
    annual_days: daysText(annual_days),
    paid: paid === 1,
  }));

/**
 * Adds a leave type, or answers a repeated request with the type that is already stored.
 */
export function addLeaveType(call: Call, terms: ReturnType<typeof leaveType>) {
  const { id: typeId = uuidv7(), code, name, annual_days, paid } = terms;
  // Reads the type back through the list, so the answer has the same form as a listed type, with
  // annual_days as text.
  const added = () => listLeaveTypes(call).find((type) => type.id === typeId) ?? {};
  // This comes before the check of the code: a repeated request would otherwise find its own code
  // taken and be refused.
  if (askedBefore(call, typeId, terms)) return added();
  // The comparison is on the trimmed code, as it is stored. SQLite tells capitals apart here, so
  // 'al' and 'AL' are two codes.
  if (call.book.get('SELECT 1 FROM server_leave_types WHERE code = ?', [code.trim()])) {
    refuse(409, 'LEAVE_CODE_TAKEN', ['There is a leave type with the code {code} already.', { code: code.trim() }]);
  }
  const row = { id: typeId, code: code.trim(), name: name.trim(), annual_days, paid: paid ? 1 : 0 };
  insert(call.book, 'server_leave_types', row);
  recordChange(call, { entity: 'leave_type', id: typeId, action: 'create', reference: row.name });
  return added();
}

/**
 * Only the 200 leaves that start latest are told; among those of the same start date, the one
 * entered last comes first.
 */
export const listLeave = ({ book, tenant }: LedgerCall) =>
  book
    .all(
      `SELECT l.*, e.employee_no, e.name AS employee_name, t.name AS leave_name FROM leave_requests l
       JOIN employees e ON e.id = l.employee_id JOIN server_leave_types t ON t.id = l.leave_type_id
       WHERE l.tenant_id = ? ORDER BY l.start_date DESC, l.rowid DESC LIMIT 200`,
      [tenant.id],
    )
    .map(
      (row): ReadAs<LeaveRow> => ({
        ...tell(row, 'id employee_id employee_no employee_name leave_type_id leave_name start_date end_date status'),
        days: daysText(row.days_scaled),
      }),
    );

/**
 * Stores a request after checking that its dates can hold the days asked for. The request has no
 * effect on wages until approveLeave.
 */
export function requestLeave(call: Call, terms: ReturnType<typeof leaveRequest>) {
  // The days are split off because their column is days_scaled; the rest goes into the row under
  // its own names.
  const { id: leaveId = uuidv7(), days, ...asked } = terms;
  if (askedBefore(call, leaveId, terms)) return { id: leaveId, status: 'pending' };
  const { name } = needEmployee(call, asked.employee_id);
  if (!call.book.get('SELECT 1 FROM server_leave_types WHERE id = ?', [asked.leave_type_id])) {
    refuse(404, 'LEAVE_TYPE_NOT_FOUND', 'There is no such leave type.');
  }
  const listed = daysOf(asked.start_date, asked.end_date);
  const span = listed.length;
  // daysOf stops at a limit, so a list that does not end on the last day asked for was cut short.
  // Without this check the span would count too few days.
  if (span > 0 && listed.at(-1) !== asked.end_date) {
    refuse(422, 'LEAVE_TOO_LONG', 'A leave lasts five years at most. Choose an earlier last day.');
  }
  // From 3 to 5 March the span is 3, so at most 300 hundredths fit and 3.5 days, 350, are refused.
  // If the dates list no day at all, the limit is 0 and any leave is refused here, as days are
  // above zero.
  if (days > span * DAY) refuse(422, 'LEAVE_DAYS', 'The leave has more days than lie between its dates.');
  insert(call.book, 'leave_requests', { ...asked, id: leaveId, tenant_id: call.tenant.id, days_scaled: days });
  recordChange(call, { entity: 'leave', id: leaveId, action: 'create', reference: String(name) });
  return { id: leaveId, status: 'pending' };
}

/**
 * Cancelled leave stays cancelled. Approving a leave twice succeeds, and the second time writes
 * nothing.
 */
export function approveLeave(call: Call, leaveId: string) {
  const leave = findLeave(call, leaveId);
  if (leave.status === 'cancelled') refuse(409, 'LEAVE_CANCELLED', 'This leave is cancelled. Request it again.');
  return setLeave(call, leave, 'approved', 'approve');
}

/** A request, or leave that was approved: as long as no wages were posted that are lower because of it. */
export function cancelLeave(call: Call, leaveId: string) {
  const leave = findLeave(call, leaveId);
  const { employee_id, leave_type_id, start_date, end_date } = leave;
  // Finds a run whose period shares at least one day with the leave and whose payslip for this
  // employee has a deduction for absence. Leave from 30 January to 2 February meets a January run:
  // it starts before the leave ends and ends after the leave starts. The join on the type finds
  // nothing for paid leave, so that can be cancelled at any time. The leave type comes first in
  // the values because its placeholder stands first in the query.
  const run = call.book.get(
    `SELECT r.* FROM server_payroll_runs r JOIN server_payslips s ON s.run_id = r.id AND s.absence_minor > 0
     JOIN server_leave_types t ON t.id = ? AND t.paid = 0
     WHERE s.employee_id = ? AND r.status IN ('posted', 'paid') AND r.period_start <= ? AND r.period_end >= ?`,
    [leave_type_id, employee_id, end_date, start_date] as string[],
  );
  // Leave that is only requested was never counted by unpaidDays, so a posted run does not hold it
  // back.
  if (run && leave.status === 'approved') {
    refuse(409, 'PAYROLL_POSTED', [
      'The wages from {from} to {to} are posted already, as {run}. Reverse that run first.',
      { from: String(run.period_start), to: String(run.period_end), run: String(run.run_no) },
    ]);
  }
  return setLeave(call, leave, 'cancelled', 'reverse');
}

const findLeave = ({ book }: LedgerCall, leaveId: string) =>
  book.get('SELECT * FROM leave_requests WHERE id = ?', [leaveId]) ??
  refuse(404, 'LEAVE_NOT_FOUND', 'There is no such leave request.');

/**
 * Changes the status and logs it, but only where it differs, so a repeated approval or
 * cancellation leaves no second entry in the log.
 */
function setLeave(call: Call, leave: SqlRow, status: string, action: 'approve' | 'reverse') {
  const id = String(leave.id);
  if (leave.status !== status) {
    call.book.run('UPDATE leave_requests SET status = ? WHERE id = ?', [status, id]);
    recordChange(call, { entity: 'leave', id, action, reference: String(leave.start_date) });
  }
  return { id, status };
}

/**
 * What was marked in the period, both ends included, by date. A day that nobody marked is missing
 * from the map, which is not the same as a day with zero minutes.
 */
export const workedDays = ({ book }: LedgerCall, employeeId: string, { start, end }: PayPeriod) =>
  new Map<string, WorkedDay>(
    book
      .all('SELECT * FROM attendance WHERE employee_id = ? AND work_date BETWEEN ? AND ?', [employeeId, start, end])
      .map((row) => [
        String(row.work_date),
        {
          status: String(row.status),
          minutes: BigInt(Number(row.regular_minutes)),
          overtimeMinutes: BigInt(Number(row.overtime_minutes)),
        },
      ]),
  );

/** Approved leave without pay, in hundredths of each day. */
export function unpaidDays(call: LedgerCall, employeeId: string, { start, end }: PayPeriod): Map<string, bigint> {
  // The map may hold days outside the period too, since all approved unpaid leave of the employee
  // is read. The period only decides which unclear leaves are refused.
  const unpaid = new Map<string, bigint>();
  const leaves = call.book
    .all(
      `SELECT l.* FROM leave_requests l JOIN server_leave_types t ON t.id = l.leave_type_id AND t.paid = 0
       WHERE l.employee_id = ? AND l.status = 'approved'`,
      [employeeId],
    )
    .map((leave) => {
      const [from, to] = [String(leave.start_date), String(leave.end_date)];
      const days = daysOf(from, to);
      // Capped at the full length of the leave, so that no day can count for more than one whole
      // day.
      return { from, to, days, taken: Math.min(Number(leave.days_scaled), days.length * DAY) };
    });
  // The share of each day is certain in two cases: the leave has a single day, or it takes all its
  // days whole. Three days with 300 hundredths are clear; two days with 150 are not.
  const isClear = ({ days, taken }: (typeof leaves)[number]) => days.length === 1 || taken === days.length * DAY;
  for (const { days, taken } of leaves.filter(isClear)) {
    for (const one of days) {
      // Several leaves on one date add up to one day at most: two halves make 100, and a third
      // half leaves it at 100.
      const sum = (unpaid.get(one) ?? 0n) + divRound(BigInt(taken), BigInt(days.length));
      unpaid.set(one, sum < 100n ? sum : 100n);
    }
  }
  // Nobody can say which days the others were, until each has a leave of its own.
  for (const { from, to, days, taken } of leaves) {
    // This must run after all clear leaves are summed. A leave of 150 over Monday and Tuesday
    // passes once single leaves give Monday 100 and Tuesday 50, because 150 are then known. Clear
    // leaves pass by their own days, and those that do not touch the period are left for the
    // payroll they concern.
    const known = days.reduce((sum, one) => sum + Number(unpaid.get(one) ?? 0n), 0);
    if (known >= taken || from > end || to < start) continue;
    refuse(422, 'LEAVE_DAYS_UNKNOWN', [
      '{name} took only part of the days from {from} to {to} off. Request and approve leave for each of those days by itself before payroll is calculated.',
      { name: String(findMaster(call, 'employee', employeeId)?.name), from, to },
    ]);
  }
  return unpaid;
}

/**
 * One whole day in the hundredths that leave is counted in.
 */
const DAY = 100;
const daysText = (hundredths: unknown) => writeShortDecimal(BigInt(Number(hundredths)), 2);

/**
 * Gives back the employee's row, so that a caller can use the name without reading it again.
 */
const needEmployee = (call: LedgerCall, employeeId: string) =>
  findMaster(call, 'employee', employeeId) ?? refuse(404, 'EMPLOYEE_NOT_FOUND', 'There is no such employee.');

/**
 * The unique code backs up the check in addLeaveType. annual_days holds hundredths, and paid is 1
 * or 0, which the queries for unpaid leave compare with 0.
 */
export const leaveMigration: Migration = {
  id: '2026-12-28 leave types',
  sql: `CREATE TABLE server_leave_types (
    id TEXT PRIMARY KEY,
    code TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    annual_days INTEGER NOT NULL,
    paid INTEGER NOT NULL
  )`,
};
