/*
 * Checks one employee's minutes for a day, looks up the row the book may already hold for that
 * day, and hands `mutate` the upsert together with the payload. Row and payload share one id, so a
 * day entered twice stays one record.
 */
import { uuidv7 } from '../../shared/uuid.ts';
import type { LocalBook, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import { businessToday } from './posting.ts';

export interface AttendanceToPost {
  /** Written back when absent. A day that was recorded before keeps its id. */
  id?: string | null | undefined;
  employeeId: string;
  workDate?: string | null | undefined;
  regularMinutes?: number | null | undefined;
  overtimeMinutes?: number | null | undefined;
  /** "present" when absent. */
  status?: string | null | undefined;
}

/** Records on this device how long someone worked on a day, in place of what was recorded for it before. */
export function offlineAttendance(local: LocalBook, attendance: AttendanceToPost): OutboxOperation {
  const { employeeId, regularMinutes, overtimeMinutes } = attendance;
  const { tenantId } = local.identity;
  if (!employeeId) throw new OutboxError('NO_EMPLOYEE', 'Attendance needs an employee');
  // Absent minutes become 0 and overwrite: after 480 and 60, a second call with only 450 regular
  // leaves 450 and 0.
  const minutes = { regular_minutes: regularMinutes ?? 0, overtime_minutes: overtimeMinutes ?? 0 };
  for (const value of Object.values(minutes)) {
    if (value < 0) throw new OutboxError('BAD_MINUTES', 'Attendance minutes cannot be negative');
    // NaN passes the test for negatives and is stopped here, as is 7.5.
    if (!Number.isSafeInteger(value)) throw new OutboxError('BAD_MINUTES', 'Attendance minutes must be whole numbers');
  }
  const work_date = attendance.workDate || businessToday(local);
  const recorded = local
    .raw()
    .get('SELECT id FROM attendance WHERE tenant_id = ? AND employee_id = ? AND work_date = ?', [
      tenantId,
      employeeId,
      work_date,
    ]);
  // The recorded id wins over the caller's, because the upsert below doesn't change the id of a
  // row it finds.
  const id = String(recorded?.id ?? (attendance.id || uuidv7()));
  attendance.id ||= id;
  const status = attendance.status || 'present';

  return local.mutate({
    entityType: 'attendance',
    entityId: id,
    operationType: 'CREATE',
    payload: { id, employee_id: employeeId, work_date, ...minutes, status },
    // The values of `minutes` are bound by position, so its keys must keep the order of the two
    // columns. A conflict sets `sync_state` back to 'local'.
    apply: (db) =>
      db.run(
        `INSERT INTO attendance
           (id, tenant_id, employee_id, work_date, regular_minutes, overtime_minutes, status, sync_state)
         VALUES (?, ?, ?, ?, ?, ?, ?, 'local')
         ON CONFLICT (employee_id, work_date) DO UPDATE SET
           regular_minutes = excluded.regular_minutes, overtime_minutes = excluded.overtime_minutes,
           status = excluded.status, sync_state = excluded.sync_state`,
        [id, tenantId, employeeId, work_date, ...Object.values(minutes), status],
      ),
  });
}
