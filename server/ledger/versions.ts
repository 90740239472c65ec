import { createHash } from 'node:crypto';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { recordChange } from '../business/audit.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { bodyDigest } from '../http/submissions.ts';
import { keepDetails, readDetails } from './document-details.ts';
import type { LedgerCall } from './feed.ts';

/**
 * Records that several people keep, so that nobody undoes what somebody else did, and a request that comes again does nothing:
 *
 * ```ts
 * post('/projects', { body: record({ id: optional(id), title: text(200) }) }, (call) => {
 *   const { id: projectId = uuidv7(), ...terms } = call.body;
 *   if (!askedBefore(call, projectId, terms)) insert(call.book, 'server_projects', { … });
 *   return readProject(call, projectId);
 * }),
 *
 * post('/projects/:id/status', { body: record({ expected_version: whole(), status, reason }) }, (call) => {
 *   const { status, reason, expected_version: seen } = call.body;
 *   const project = findProject(call, call.params.id);
 *   changeVersion(call, { ...PROJECT, name: project.title }, project, { status }, { seen, reason });
 *   return readProject(call, call.params.id);
 * }),
 * ```
 *
 * A table of such records has a `version` that begins with 1; every accepted change makes it one more. A record that is put
 * together from several tables is told `withRevision` instead, and a change of it begins with `needLatest`.
 */
export function changeVersion(
  call: Call,
  { entity, table, name }: { readonly entity: string; readonly table: string; readonly name: string },
  row: SqlRow,
  terms: Readonly<Record<string, SqlValue>>,
  { seen, reason }: { readonly seen: number | undefined; readonly reason?: string },
): void {
  needLatest(name, Number(row.version), seen);
  const changed = Object.entries(terms).filter(([column, value]) => row[column] !== value);
  // What belongs to the record, such as a task of a project, makes it another version too.
  call.book.run(
    `UPDATE ${table} SET version = version + 1${changed.map(([column]) => `, ${column} = ?`).join('')} WHERE id = ?`,
    [...changed.map(([, value]) => value), row.id ?? null],
  );
  recordChange(call, {
    entity,
    id: String(row.id),
    action: 'update',
    reference: name,
    before: Object.fromEntries(changed.map(([column]) => [column, row[column] ?? null])),
    after: { ...Object.fromEntries(changed), ...(reason && { reason }) },
  });
}

/** Refuses a change by somebody who saw another state than the present one. Older screens name none, and are let through. */
export function needLatest<Revision extends string | number>(
  name: unknown,
  present: Revision,
  seen: Revision | undefined,
  code = 'RECORD_CHANGED',
): void {
  if (seen === undefined || seen === present) return;
  refuse(409, code, ['Somebody else changed {name} meanwhile. Open it again.', { name: String(name) }]);
}

/** Adds a digest of all that is told, which a change names as what was seen. */
export const withRevision = <Told extends object>(told: Told): Told & { readonly revision: string } => ({
  ...told,
  revision: createHash('sha256').update(JSON.stringify(told)).digest('hex'),
});

/**
 * Whether a record was asked for before under this id, with the same content: then there is nothing to write. Other content is
 * refused. Call it before the record is written; it keeps what was asked.
 */
export function askedBefore(call: LedgerCall, id: string, content: object): boolean {
  const asked = bodyDigest(content);
  const before = readDetails<{ asked: string }>(call, id).asked;
  if (before === undefined) keepDetails(call, id, { asked });
  // Earlier releases kept the content itself.
  return before !== undefined && needSame(before === asked || before === JSON.stringify(content));
}

/** True for a record that comes again. Refuses another one under its id. */
export function needSame(isSame: boolean): true {
  if (isSame) return true;
  refuse(409, 'IDEMPOTENCY_CONFLICT', 'This was saved before with other content. Nothing was saved again.');
}
