/*
 * Connects the pages for attendance and leave with the payroll ledger. Nothing is decided here:
 * the readers `workday`, `leaveType` and `leaveRequest` come from the same module as the functions
 * that take their results, so the shape of a request and its use change together. Approving and
 * cancelling need only the id from the path.
 */
import { day, optional, record } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import {
  addLeaveType,
  approveLeave,
  cancelLeave,
  leaveMigration,
  leaveRequest,
  leaveType,
  listAttendance,
  listLeave,
  listLeaveTypes,
  markDay,
  requestLeave,
  workday,
} from '../ledger/payroll/attendance.ts';

/** Who worked on which day, and who was on leave. */

export const migrations = [leaveMigration];

export default defineRoutes(
  get('/attendance', { query: record({ work_date: optional(day) }) }, (call) =>
    listAttendance(call, call.query.work_date),
  ),
  post('/attendance', { body: workday }, (call) => markDay(call, call.body)),

  get('/leave/types', listLeaveTypes),
  post('/leave/types', { body: leaveType }, (call) => addLeaveType(call, call.body)),
  get('/leave', listLeave),
  post('/leave', { body: leaveRequest }, (call) => requestLeave(call, call.body)),
  post('/leave/:id/approve', (call) => approveLeave(call, call.params.id)),
  post('/leave/:id/cancel', (call) => cancelLeave(call, call.params.id)),
);
