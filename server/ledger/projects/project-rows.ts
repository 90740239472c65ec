import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { ProjectRow } from '../../../public/modules/projects/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { changeVersion, needLatest } from '../versions.ts';

/** The latest one first, after them those that have ended. */
export const PROJECTS = listOf(
  'server_projects',
  {
    columns: 'r.*, p.display_name AS customer_name',
    join: 'JOIN parties p ON p.id = r.customer_id',
    search: ['r.title', 'p.display_name'],
    order: "r.status <> 'active', r.rowid DESC",
  },
  (call) => (row) => tellProject(call, row),
);

export const tellProject = ({ tenant }: Pick<LedgerCall, 'tenant'>, row: SqlRow) =>
  ({
    ...tell(row, 'id version title status billing_mode rate_minor customer_id customer_name service_id'),
    ...tell(row, 'closure_reason created_by'),
    currency: tenant.currency,
  }) satisfies ReadAs<ProjectRow>;

export const findProject = (call: LedgerCall, id: string): SqlRow =>
  PROJECTS.find(call, id) ?? refuse(404, 'PROJECT_NOT_FOUND', 'There is no such project.');

/**
 * Refuses a change of a project that has ended. A team writes down its hours in the same evening: only who ends the project must
 * have seen it as it is now, and every other change is checked by what it is about.
 */
export function needOpen({ title, version, status }: SqlRow, seen?: number): void {
  needLatest(title, Number(version), seen);
  if (status === 'active') return;
  refuse(409, 'PROJECT_ENDED', ['{name} has ended and takes no more work.', { name: String(title) }]);
}

/** What belongs to a project, such as a task, makes it another version too. Gives what every page wants to be told of that. */
export function changeProject(
  call: Call,
  project: SqlRow,
  reason: string,
  terms: Parameters<typeof changeVersion>[3] = {},
) {
  const entity = { entity: 'project', table: 'server_projects', name: String(project.title) };
  changeVersion(call, entity, project, terms, { seen: undefined, reason });
  return { project_id: project.id, project_version: Number(project.version) + 1 };
}
