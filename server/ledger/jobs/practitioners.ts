/*
 * Keeps the people who take appointments, each with a week of shifts stored as JSON in UTC times,
 * and answers whether one of them works throughout a given span. The stored times are tied to the
 * day they were entered, so setShifts writes the two together and shiftsOf needs both to shift the
 * week to the clocks of another day. isAtWork builds on shiftsOf and walks the span from shift to
 * shift. Adding somebody and setting shifts each leave a line in the trail after the write.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { minutesAhead } from '../../../packages/shared/business-day.ts';
import { movedWeek, type Slot } from '../../../public/shared/working-week.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';

/** Whoever takes appointments. They need no account here, and may be on no payroll. */

export function addPractitioner(call: Call, id: string, name: string, role: string | null): void {
  // No shifts are given here, so the column's default '[]' holds, and isAtWork takes the person as
  // present at any time until setShifts is called.
  insert(call.book, 'server_practitioners', { id, name, role_title: role });
  recordChange(call, { entity: 'practitioner', id, action: 'create' });
}

export const listPractitioners = ({ book }: LedgerCall) =>
  book.all('SELECT id, name, role_title FROM server_practitioners ORDER BY name COLLATE NOCASE, id');

export const findPractitioner = ({ book }: LedgerCall, id: string): SqlRow =>
  book.get('SELECT * FROM server_practitioners WHERE id = ?', [id]) ??
  refuse(422, 'STAFF_NOT_FOUND', 'This staff member is not in the list of this business.');

/**
 * When somebody works, in UTC as of a day. They are kept in that of the day on which they were entered; since then the clocks may
 * have changed, and people go by those.
 */
export function shiftsOf(call: LedgerCall, id: string, moment = call.now): readonly Slot[] {
  const { shifts, shifts_since } = findPractitioner(call, id);
  const week: readonly Slot[] = JSON.parse(String(shifts));
  const offsetOn = (date: Date) => minutesAhead(date, call.tenant.timezone);
  // Entered at 60 minutes ahead of UTC and asked for a day at 120, this is 60 - 120 = -60: a shift
  // from 09:00 local time, kept as 08:00, has to start at 07:00 UTC. Without shifts_since the week
  // stays as stored.
  const moved = shifts_since ? offsetOn(new Date(String(shifts_since))) - offsetOn(moment) : 0;
  if (moved === 0) return week;
  return movedWeek(week, moved).map((slot) => ({
    ...slot,
    starts_time: `${slot.starts_time}:00`,
    ends_time: `${slot.ends_time}:00`,
  }));
}

export function setShifts(call: Call, id: string, shifts: readonly Slot[]): void {
  // Called only for its refusal: the UPDATE below would pass over an unknown id silently, and the
  // trail would still record a change.
  findPractitioner(call, id);
  for (const { starts_time, ends_time } of shifts) {
    // An end of 00:00 counts as 1440, so 22:00 to 00:00 passes (1320 < 1440), while 22:00 to 02:00
    // is refused (1320 > 120).
    if (minutesOf(starts_time) < endOf(ends_time)) continue;
    refuse(422, 'SHIFT_TIMES', 'A shift ends after it starts. One over midnight is two shifts.');
  }
  call.book.run('UPDATE server_practitioners SET shifts = ?, shifts_since = ? WHERE id = ?', [
    JSON.stringify(shifts),
    call.now.toISOString(),
    id,
  ]);
  recordChange(call, { entity: 'practitioner', id, action: 'update' });
}

/** Whether somebody works all the time from one moment to another. Without shifts they always do. */
export function isAtWork(call: LedgerCall, id: string, startsAt: string, endsAt: string): boolean {
  const shifts = shiftsOf(call, id, new Date(startsAt));
  const end = Date.parse(endsAt);
  let moment = Date.parse(startsAt);
  while (shifts.length > 0 && moment < end) {
    const date = new Date(moment);
    // setUTCHours also moves date itself back to midnight; the UTC day, and so getUTCDay below,
    // stays the same.
    const midnight = date.setUTCHours(0, 0, 0, 0);
    const minute = (moment - midnight) / MINUTE;
    const present = shifts.find(
      ({ weekday, starts_time, ends_time }) =>
        weekday === date.getUTCDay() && minutesOf(starts_time) <= minute && minute < endOf(ends_time),
    );
    if (!present) return false;
    // Jumps to the end of the shift found. With shifts 09:00–12:00 and 12:00–17:00, a span of
    // 11:30–12:30 goes on at 12:00, which only the second shift covers because ends are exclusive.
    // An end of midnight leads to the next day's first minute.
    moment = midnight + endOf(present.ends_time) * MINUTE;
  }
  return true;
}

const MINUTE = 60_000;

function minutesOf(time: string): number {
  const [hours, minutes] = time.split(':').map(Number);
  return (hours ?? 0) * 60 + (minutes ?? 0);
}

const endOf = (time: string) => minutesOf(time) || 24 * 60;

export const practitionersMigration: Migration = {
  id: '2026-12-27 practitioners',
  sql: `CREATE TABLE server_practitioners (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    role_title TEXT,
    shifts TEXT NOT NULL DEFAULT '[]'
  )`,
};

/** Before, nothing but the trail said when hours were entered. */
export const shiftsMigration: Migration = {
  id: '2026-12-31 when working hours were entered',
  sql: `ALTER TABLE server_practitioners ADD COLUMN shifts_since TEXT;
    UPDATE server_practitioners SET shifts_since = (SELECT MAX(created_at) FROM server_audit
      WHERE entity_type = 'practitioner' AND entity_id = server_practitioners.id AND action = 'update');`,
};
