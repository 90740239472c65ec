import { keptText } from '../../database/insert.ts';
import type { SqliteLike, SqlRow, SqlValue } from '../../database/sqlite-like.ts';
import type { SyncChange } from '../wire.ts';

/** Takes over one change of the server. Given the same change again, it leaves the book as it is. */
export type SyncApplier = (db: SqliteLike, change: SyncChange) => void;

/**
 * How the changes of the server's feed enter the device book, by kind and operation; `default` takes the others. They run in
 * the transaction of a page: an error undoes the page, and the next pull brings the same changes again.
 */
export type SyncAppliers = Readonly<Record<string, SyncApplier>> & { readonly default: SyncApplier };

/** The answer of an applier when the change, or an earlier one of the same record, has still to be applied. */
export const WAITS = 'waits';

/** An applier without the handling of held changes, which `syncAppliers` adds. */
export type Apply = (db: SqliteLike, change: SyncChange) => typeof WAITS | undefined;

/** A record as the server tells it. */
export type Payload = Readonly<Record<string, unknown>>;

/** The payload of a change that can't do without these fields. */
export function readPayload(change: SyncChange, label: string, fields: readonly string[]): Payload {
  const payload = parsePayload(change);
  validatePayload(payload, fields, label);
  return payload;
}

export const parsePayload = ({ payload }: SyncChange): unknown =>
  typeof payload === 'string' ? JSON.parse(payload) : payload;

function validatePayload(payload: unknown, fields: readonly string[], label: string): asserts payload is Payload {
  if (typeof payload !== 'object' || payload === null) {
    throw new Error(`${label} applier: payload must be an object, got ${typeof payload}`);
  }
  const missing = fields.find((field) => !Object.hasOwn(payload, field));
  if (missing) throw new Error(`${label} applier: missing required field "${missing}" in payload`);
}

export function idOf({ id }: Payload): string {
  if (id === undefined || id === null || id === '') throw new Error('A record of the server arrived without its id');
  return String(id);
}

/** The lines of a document; none where the payload has no list. */
export const linesOf = (value: unknown): readonly Payload[] => (Array.isArray(value) ? value : []);

/** The business that the change belongs to: every row that an applier writes carries it. */
export function authoritativeTenant({ tenant_id }: SyncChange): string {
  const tenant = String(tenant_id ?? '').trim();
  if (!tenant) throw new Error('Sync row is missing its authenticated tenant envelope');
  return tenant;
}

export const isCreateOp = ({ op_type }: SyncChange): boolean => op_type.endsWith(':CREATE');

/**
 * True when the book has this version of a document, or a later one. One that is still `provisional` hasn't got the server's
 * record yet, even if the server has already accepted its upload.
 */
export function documentVersionIsHeld(stored: SqlRow | undefined, serverSeq: number): boolean {
  if (stored?.provisional === 1) return false;
  const held = stored?.server_seq ?? '';
  return held !== '' && Number.isFinite(Number(held)) && Number(serverSeq) <= Number(held);
}

/** Books of earlier releases kept less of a document. The same version comes again to fill it in. */
export const fillsIn = (row: SqlRow, stored: SqlRow): boolean =>
  Number(row.server_seq) === Number(stored.server_seq) &&
  Object.entries(row).some(([column, value]) => value !== null && stored[column] === null);

export function masterDataIsNewer(db: SqliteLike, table: string, id: string, serverSeq: number): boolean {
  const held = db.get(`SELECT server_seq FROM ${table} WHERE id = ?`, [id])?.server_seq ?? '';
  if (held === '') return true;
  if (!Number.isFinite(Number(held))) throw new Error(`Unreadable server_seq for ${table} ${id}`);
  return Number(serverSeq) > Number(held);
}

/** The columns with which a row says that it is the server's. */
export const signedBy = ({ hlc, server_seq }: SyncChange) => ({ hlc, server_seq, sync_state: 'synced' });

type Row = Readonly<Record<string, SqlValue>>;

/** Writes a row by its id; `created` are columns that only a new one gets. */
export function upsert(db: SqliteLike, table: string, row: Row, created: Row = {}): void {
  const columns = Object.keys(row);
  const all = [...columns, ...Object.keys(created)];
  const sql = keptText(`upsert ${table}`, all, () => {
    const changes = columns.map((column) => `${column} = excluded.${column}`).join(', ');
    return `INSERT INTO ${table} (${all.join(', ')}) VALUES (${all.map(() => '?').join(', ')})
     ON CONFLICT (id) DO UPDATE SET ${changes}`;
  });
  db.run(sql, [...Object.values(row), ...Object.values(created)]);
}
