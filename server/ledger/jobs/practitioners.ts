import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';

/** Whoever takes appointments. They need no account here, and may be on no payroll. */

/** When somebody works, in UTC. A shift that ends at midnight ends with the day. */
export interface Shift {
  /** Sunday is 0. */
  readonly weekday: number;
  readonly starts_time: string;
  readonly ends_time: string;
}

export function addPractitioner(call: Call, id: string, name: string, role: string | null): void {
  insert(call.book, 'server_practitioners', { id, name, role_title: role });
  recordChange(call, { entity: 'practitioner', id, action: 'create' });
}

export const listPractitioners = ({ book }: LedgerCall) =>
  book.all('SELECT id, name, role_title FROM server_practitioners ORDER BY name COLLATE NOCASE, id');

export const findPractitioner = ({ book }: LedgerCall, id: string): SqlRow =>
  book.get('SELECT * FROM server_practitioners WHERE id = ?', [id]) ??
  refuse(422, 'STAFF_NOT_FOUND', 'This staff member is not in the list of this business.');

export const shiftsOf = (call: LedgerCall, id: string): readonly Shift[] =>
  JSON.parse(String(findPractitioner(call, id).shifts));

export function setShifts(call: Call, id: string, shifts: readonly Shift[]): void {
  findPractitioner(call, id);
  for (const { starts_time, ends_time } of shifts) {
    if (minutesOf(starts_time) < endOf(ends_time)) continue;
    refuse(422, 'SHIFT_TIMES', 'A shift ends after it starts. One over midnight is two shifts.');
  }
  call.book.run('UPDATE server_practitioners SET shifts = ? WHERE id = ?', [JSON.stringify(shifts), id]);
  recordChange(call, { entity: 'practitioner', id, action: 'update' });
}

/** Whether somebody works all the time from one moment to another. Without shifts they always do. */
export function isAtWork(call: LedgerCall, id: string, startsAt: string, endsAt: string): boolean {
  const shifts = shiftsOf(call, id);
  const end = Date.parse(endsAt);
  let moment = Date.parse(startsAt);
  while (shifts.length > 0 && moment < end) {
    const date = new Date(moment);
    const midnight = date.setUTCHours(0, 0, 0, 0);
    const minute = (moment - midnight) / MINUTE;
    const present = shifts.find(
      ({ weekday, starts_time, ends_time }) =>
        weekday === date.getUTCDay() && minutesOf(starts_time) <= minute && minute < endOf(ends_time),
    );
    if (!present) return false;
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
