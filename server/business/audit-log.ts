import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import type { Call } from '../http/route.ts';

export interface AuditFilter {
  readonly entity_type?: string | undefined;
  readonly action?: string | undefined;
  readonly user_id?: string | undefined;
  /** In the reference. */
  readonly q?: string | undefined;
  /** Days, both included. */
  readonly start_date?: string | undefined;
  readonly end_date?: string | undefined;
}

const CONDITIONS: Readonly<Record<keyof AuditFilter, string>> = {
  entity_type: 'entity_type = ?',
  action: 'action = ?',
  user_id: 'user_id = ?',
  q: 'instr(lower(reference), lower(?)) > 0',
  start_date: 'substr(created_at, 1, 10) >= ?',
  end_date: 'substr(created_at, 1, 10) <= ?',
};

/** The business's trail, the latest first. */
export function readTrail({ book }: Call, filter: AuditFilter, { limit, offset }: { limit: number; offset: number }) {
  const given = Object.entries(filter).filter((entry): entry is [keyof AuditFilter, string] => Boolean(entry[1]));
  const where = ['true', ...given.map(([name]) => CONDITIONS[name])].join(' AND ');
  const values: SqlValue[] = given.map(([, value]) => value);
  const total = book.get(`SELECT COUNT(*) AS n FROM server_audit WHERE ${where}`, values)?.n;
  const rows = book.all(`SELECT * FROM server_audit WHERE ${where} ORDER BY seq DESC LIMIT ? OFFSET ?`, [
    ...values,
    limit,
    offset,
  ]);
  return { logs: rows.map(tellChange), pagination: { total: Number(total), limit, offset } };
}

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
