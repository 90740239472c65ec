/*
 * Gives tasks to people and keeps the time that they log and others review. Each change first
 * finds the project and refuses it if it has ended, then writes its own row and calls
 * changeProject, so that tasks and time raise the project's version. Tasks move along the steps in
 * NEXT, while a time entry is decided on once. Who may log time depends on the person_id that
 * tasksOf joins from the staff list, which staffOfMember fills in.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { permissionsOf } from '../../business/roles.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { dayText } from '../day-text.ts';
import type { LedgerCall } from '../feed.ts';
import { addPractitioner, findPractitioner } from '../jobs/practitioners.ts';
import { tell } from '../record.ts';
import { changeProject, findProject, needOpen } from './project-rows.ts';

/** The tasks of a project, and the time that people spend on them. */

export const tasksOf = ({ book }: LedgerCall, projectId: string): SqlRow[] =>
  book.all(
    `SELECT t.*, s.name AS staff_name, s.person_id FROM server_project_tasks t
     LEFT JOIN server_practitioners s ON s.id = t.staff_id WHERE t.project_id = ? ORDER BY t.rowid`,
    [projectId],
  );

/**
 * Searches the tasks of this project alone, so the id of a task elsewhere is refused. The row
 * comes with staff_name and person_id, which logTime needs.
 */
function findTask(call: LedgerCall, projectId: string, id: string): SqlRow {
  const task = tasksOf(call, projectId).find((one) => one.id === id);
  return task ?? refuse(404, 'TASK_NOT_FOUND', 'There is no such task in this project.');
}

interface NewTask {
  readonly title: string;
  readonly staff_id?: string | undefined;
  /**
   * The person id of an account. It wins over staff_id when both are given.
   */
  readonly assigned_member_id?: string | undefined;
}

export function addTask(
  call: Call,
  projectId: string,
  { title, assigned_member_id: member, staff_id: staff }: NewTask,
) {
  const project = findProject(call, projectId);
  needOpen(project);
  if (staff) findPractitioner(call, staff);
  // With neither a member nor staff the task belongs to nobody, and anyone may log time on it.
  const staff_id = member ? staffOfMember(call, member) : (staff ?? null);
  const id = uuidv7();
  insert(call.book, 'server_project_tasks', { id, project_id: projectId, title, staff_id });
  return {
    ...changeProject(call, project, `+ ${title}`),
    ...(member && { assigned_member_id: member, assigned_user_id: member }),
    task: tell(findTask(call, projectId, id), 'id title status staff_id staff_name'),
  };
}

/** Whoever has an account here is on the list of staff as soon as they have a task. */
function staffOfMember(call: Call, personId: string): string {
  const { book, people, tenant } = call;
  // An account that is no longer active is refused just as one that doesn't exist.
  const member = people.staff.list(tenant.id).find((one) => one.personId === personId && one.isActive);
  if (!member) refuse(422, 'USER_NOT_FOUND', 'There is no such account in this business.');
  // Looked up by person, so a second task for the same member uses the staff row of the first.
  const known = book.get('SELECT id FROM server_practitioners WHERE person_id = ?', [personId]);
  if (known) return String(known.id);
  const id = uuidv7();
  addPractitioner(call, id, member.email, null);
  // This ties the staff row to the account. Without it person_id would stay empty, and logTime
  // would take the member's tasks for nobody's.
  book.run('UPDATE server_practitioners SET person_id = ? WHERE id = ?', [personId, id]);
  return id;
}

/** Where a task can go from its status. */
const NEXT: Readonly<Record<string, readonly string[]>> = {
  todo: ['in_progress', 'done', 'cancelled'],
  in_progress: ['done', 'cancelled'],
};

export function setTaskStatus(call: Call, projectId: string, id: string, { status }: { readonly status: string }) {
  const project = findProject(call, projectId);
  needOpen(project);
  const task = findTask(call, projectId, id);
  if (!NEXT[String(task.status)]?.includes(status)) {
    refuse(409, 'TASK_STEP', [
      '{name} can’t take that step now. Open the project again and choose one of the steps that it offers.',
      { name: String(task.title) },
    ]);
  }
  call.book.run('UPDATE server_project_tasks SET status = ? WHERE id = ?', [status, id]);
  return {
    ...changeProject(call, project, `${task.title}: ${status}`),
    task: tell({ ...task, status }, 'id title status staff_id staff_name'),
  };
}

interface NewTime {
  readonly task_id: string;
  readonly work_date: string;
  readonly minutes: number;
  readonly notes: string;
}

/**
 * Time can still be logged on a task that is done, but not on one that is cancelled. The entry
 * carries the person of the session, even when a manager logs it on somebody else's task.
 */
export function logTime(call: Call, projectId: string, { task_id, work_date, minutes, notes }: NewTime) {
  const project = findProject(call, projectId);
  needOpen(project);
  const task = findTask(call, projectId, task_id);
  if (task.status === 'cancelled') refuse(409, 'TASK_STEP', ['{name} is cancelled.', { name: String(task.title) }]);
  const me = call.session.personId;
  // person_id is null for a task without staff and for staff without an account; neither counts as
  // somebody else's.
  const isOthers = task.person_id !== null && task.person_id !== me;
  if (isOthers && !permissionsOf(call.role).includes('project.manage')) {
    refuse(403, 'NOT_YOUR_TASK', [
      '{name} belongs to {staff}.',
      { name: String(task.title), staff: String(task.staff_name) },
    ]);
  }
  // The days are compared as text, which works as long as both are written year first with padded
  // months and days.
  if (work_date > call.today)
    refuse(422, 'BAD_WORK_DATE', 'Enter the day on which the work was done, today or before.');
  const id = uuidv7();
  insert(call.book, 'server_project_time', {
    id,
    project_id: projectId,
    task_id,
    work_date,
    minutes,
    notes,
    logged_by: me,
  });
  const added = changeProject(call, project, `${task.title} · ${dayText(work_date)} · ${minutes} min`);
  // Read back from the table, because the insert leaves status and review_reason to it.
  return { ...added, time: tellTime(findTime(call, projectId, id)) };
}

const tellTime = (row: SqlRow) => tell(row, 'id task_id work_date minutes notes status review_reason');

/**
 * Asks for the project too, so that an entry can't be reached through another project's id.
 */
export const findTime = ({ book }: LedgerCall, projectId: string, id: string): SqlRow =>
  book.get('SELECT * FROM server_project_time WHERE id = ? AND project_id = ?', [id, projectId]) ??
  refuse(404, 'TIME_NOT_FOUND', 'There is no such time entry in this project.');

/** Approves or refuses time that was worked. Only what was approved is billed, and a decision stays. */
export function reviewTime(
  call: Call,
  projectId: string,
  id: string,
  { status, reason }: { readonly status: string; readonly reason: string },
) {
  const project = findProject(call, projectId);
  needOpen(project);
  const entry = findTime(call, projectId, id);
  // A second decision is refused even if it is the same as the first.
  if (entry.status !== 'pending') refuse(409, 'TIME_REVIEWED', 'Somebody has decided on this time already.');
  call.book.run('UPDATE server_project_time SET status = ?, review_reason = ? WHERE id = ?', [status, reason, id]);
  return {
    ...changeProject(
      call,
      project,
      `${dayText(String(entry.work_date))} · ${entry.minutes} min: ${status} · ${reason}`,
    ),
    time: tellTime({ ...entry, status, review_reason: reason }),
  };
}
