import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { listOf } from '../http/list.ts';
import { day, text } from '../http/read.ts';
import type { Call } from '../http/route.ts';

const word = text(100);

/** The business's trail, the latest first. */
export const TRAIL = listOf(
  'server_audit',
  {
    search: ['r.reference'],
    order: 'r.seq DESC',
    filters: {
      entity_type: [word, 'r.entity_type = ?'],
      action: [word, 'r.action = ?'],
      user_id: [word, 'r.user_id = ?'],
      /** Days, both included. */
      start_date: [day, 'substr(r.created_at, 1, 10) >= ?'],
      end_date: [day, 'substr(r.created_at, 1, 10) <= ?'],
    },
  },
  () => tellChange,
);

/** What occurs in the trail, for the choices of its filters. */
export function trailFacets({ book }: Call) {
  const valuesOf = (column: string) =>
    book.all(`SELECT DISTINCT ${column} AS value FROM server_audit ORDER BY value`).map(({ value }) => value);
  return { entity_types: valuesOf('entity_type'), actions: valuesOf('action'), user_ids: valuesOf('user_id') };
}

/** Every change of one record, the first one first. */
export function recordTrail({ book }: Call, entity: string, id: string) {
  const rows = book.all('SELECT * FROM server_audit WHERE entity_type = ? AND entity_id = ? ORDER BY seq', [
    entity,
    id,
  ]);
  return { logs: rows.map(tellChange) };
}

function tellChange({ seq, before_state, after_state, ...row }: SqlRow) {
  const [before, after] = [before_state, after_state].map((state) => (state ? JSON.parse(String(state)) : null));
  return { id: String(seq), ...row, before, after, before_state: before, after_state: after };
}
