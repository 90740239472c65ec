import { insert } from '../../packages/database/insert.ts';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { CONTACTS } from '../../packages/shared/contact-fields.ts';
import { HIDDEN, recordChange } from '../business/audit.ts';
import { standWithMoney } from './accounts/cash-and-bank.ts';
import { type LedgerCall, publishChange, stamp } from './feed.ts';
import { tell } from './record.ts';
import { typePrice } from './stock/past-costs.ts';
import { OF_RECORD } from './sync/told.ts';

/**
 * Records that several people edit at once, each field for itself: products, parties, accounts, warehouses. Their
 * routes write through these functions too, so that an edit made offline finds its place among the others. Whoever made
 * a change, and from where, goes into the trail with it:
 *
 * ```ts
 * createMaster(call, 'product', id, { sku, name, selling_price_minor, tax_class });
 * editMaster(call, 'product', id, { name });
 * ```
 */
const MASTERS = {
  account: {
    table: 'accounts',
    stamps: 'server_field_stamps',
    more: { table: 'server_accounts', columns: ['sub_classification'] },
    settle: ({ book }, id, before) => standWithMoney(book, id, before?.sub_classification),
    ownTrail: true,
  },
  warehouse: { table: 'warehouses', stamps: 'server_field_stamps' },
  category: { table: 'categories', stamps: 'server_field_stamps' },
  bank_account: { table: 'server_bank_accounts', stamps: 'server_field_stamps' },
  employee: { table: 'employees', stamps: 'server_field_stamps' },
  fixed_asset: {
    table: 'fixed_assets',
    stamps: 'server_field_stamps',
    more: { table: 'server_fixed_assets', columns: ['category', 'acquisition_entry_id', 'written_down_minor'] },
  },
  party: {
    table: 'parties',
    stamps: 'parties',
    more: { table: 'server_parties', columns: ['notes'] },
    personal: CONTACTS,
  },
  product: {
    table: 'products',
    stamps: 'products',
    more: { table: 'server_products', columns: ['tax_class', 'unit', 'brand', 'created_at'] },
    scaled: ['reorder_level'],
    settle: (call, id, before) => before && typePrice(call, id, before),
  },
} satisfies Record<string, Master>;

interface Master {
  readonly table: string;
  /** Where `field_hlc` stands: when each field was last edited. */
  readonly stamps: string;
  /** Holds what the engine's table has no column for. */
  readonly more?: { readonly table: string; readonly columns: readonly string[] };
  /** Quantities: their columns end in `_scaled` and count ten-thousandths. */
  readonly scaled?: readonly string[];
  /** Fields of which the trail only says that they changed. */
  readonly personal?: readonly string[];
  /** What else follows from its fields, before anybody is told. */
  readonly settle?: (call: LedgerCall, id: string, before?: SqlRow) => unknown;
  /** The routes of this kind keep the trail themselves. */
  readonly ownTrail?: true;
}

export type MasterKind = keyof typeof MASTERS;

/** The fields of a record by the names that devices use. */
export type Fields = Readonly<Record<string, SqlValue>>;

/** The fields that somebody said something about. */
export const stated = (fields: Readonly<Record<string, SqlValue | undefined>>): Fields =>
  Object.fromEntries(Object.entries(fields).filter((entry): entry is [string, SqlValue] => entry[1] !== undefined));

/** The clock stamp of each field's edit. */
export type FieldStamps = Readonly<Record<string, string>>;

export function findMaster({ book, tenant }: LedgerCall, kind: MasterKind, id: string): SqlRow | undefined {
  const { table, more }: Master = MASTERS[kind];
  const row = book.get(`SELECT * FROM ${table} WHERE id = ? AND tenant_id = ?`, [id, tenant.id]);
  return row && more ? { ...book.get(`SELECT * FROM ${more.table} WHERE id = ?`, [id]), ...row } : row;
}

/** Adds a record and tells the devices. Fields without a stamp were set now. */
export function createMaster(call: LedgerCall, kind: MasterKind, id: string, fields: Fields, stamps?: FieldStamps) {
  const { book, tenant } = call;
  const { table, more, settle }: Master = MASTERS[kind];
  const [own, other] = columnsOf(kind, fields);
  insert(book, table, { id, tenant_id: tenant.id, ...own });
  if (more) insert(book, more.table, { id, ...other });
  settle?.(call, id);
  writeStamps(call, kind, id, { ...stampsNow(call, fields), ...stamps });
  publishChange(call, kind, 'CREATE', id);
  keepTrail(
    call,
    kind,
    id,
    Object.keys(fields).filter((field) => fields[field] !== null),
  );
}

/**
 * Edits a record. With stamps, the later edit of each field wins, whichever comes in first; a field without one is left
 * alone. Gives false when nothing was newer than what the book has.
 */
export function editMaster(
  call: LedgerCall,
  kind: MasterKind,
  id: string,
  fields: Fields,
  given?: FieldStamps,
): boolean {
  const stamps = given ?? stampsNow(call, fields);
  const { table, more, settle }: Master = MASTERS[kind];
  const held = readStamps(call, kind, id);
  const newer = Object.keys(fields).filter((field) => (stamps[field] ?? '') > (held[field] ?? ''));
  const row = findMaster(call, kind, id) ?? {};
  const differs = (field: string) => row[columnOf(kind, field)] !== fields[field];
  const changed = newer.filter(differs);
  // A form sends all its fields. Those that it left as they were are open to what others edited before.
  const edited = given ? newer : changed;
  if (edited.length > 0) {
    writeStamps(call, kind, id, {
      ...held,
      ...Object.fromEntries(edited.map((field) => [field, stamps[field] ?? ''])),
    });
  }
  // A new device sends the whole chart, as it found it.
  if (changed.length === 0 && (newer.length === 0 || row.sync_state !== 'deleted')) {
    // The device whose edit came too late shows it until it is told what holds.
    if (row.sync_state !== 'deleted' && Object.keys(fields).some(differs)) publishChange(call, kind, 'UPDATE', id);
    return false;
  }
  const [own, other] = columnsOf(kind, Object.fromEntries(changed.map((field) => [field, fields[field] ?? null])));
  // Devices say with an edit which version they edited.
  const version = 'base_version' in row ? { base_version: Number(row.base_version ?? 1) + 1 } : {};
  update(call, table, id, { ...own, ...version });
  if (more) {
    // Books of earlier releases may hold the record without its other half.
    if (Object.keys(other).length > 0) call.book.run(`INSERT OR IGNORE INTO ${more.table} (id) VALUES (?)`, [id]);
    update(call, more.table, id, other);
  }
  settle?.(call, id, row);
  publishChange(call, kind, 'UPDATE', id);
  keepTrail(call, kind, id, changed, row);
  return true;
}

/**
 * Tells the devices again what holds: one of them shows a record as it sent it, and passed over what came while it waited for
 * its answer. Not when the record is as it was sent, and nobody has changed it since.
 */
export function repeatMaster(
  call: LedgerCall,
  kind: string,
  id: string,
  { since = '', sent = {} }: { since?: string; sent?: Readonly<Record<string, unknown>> | undefined } = {},
): void {
  if (!isMaster(kind)) return;
  const row = findMaster(call, kind, id);
  if (!row || row.sync_state === 'deleted') return;
  const isOther = Object.entries(sent).some(([field, value]) => Object.hasOwn(row, field) && row[field] !== value);
  const sql = `SELECT 1 FROM server_feed WHERE ${OF_RECORD} = ? AND entity_id = ? AND received_at > ?`;
  if (isOther || call.book.get(sql, [kind, id, since])) publishChange(call, kind, 'UPDATE', id);
}

/** Whether this is a record of such a kind that the book holds. */
export const hasMaster = (call: LedgerCall, kind: string, id: string): boolean =>
  isMaster(kind) && findMaster(call, kind, id) !== undefined;

const isMaster = (kind: string): kind is MasterKind => Object.hasOwn(MASTERS, kind);

/** Says in the trail who made a change. What the server does by itself has nobody to name. */
function keepTrail(call: LedgerCall, kind: MasterKind, id: string, fields: readonly string[], before?: SqlRow): void {
  const { personal = [], ownTrail }: Master = MASTERS[kind];
  const { book, now, session, headers } = call;
  if (ownTrail || !session || !headers) return;
  const told = (row: SqlRow = {}) => {
    const hidden = personal.filter((field) => fields.includes(field) && row[field] != null);
    return { ...tell(row, fields.join(' ')), ...Object.fromEntries(hidden.map((field) => [field, HIDDEN])) };
  };
  recordChange(
    { book, now, session, headers },
    {
      entity: kind,
      id,
      action: before ? 'update' : 'create',
      ...(before && { before: told(before) }),
      after: told(findMaster(call, kind, id)),
    },
  );
}

const stampsNow = (call: LedgerCall, fields: Fields): FieldStamps => {
  const now = stamp(call);
  return Object.fromEntries(Object.keys(fields).map((field) => [field, now]));
};

const columnOf = (kind: MasterKind, field: string): string => {
  const { scaled = [] }: Master = MASTERS[kind];
  return scaled.includes(field) ? `${field}_scaled` : field;
};

/** The columns of the engine's table and those of the other one. */
function columnsOf(kind: MasterKind, fields: Fields): [own: Fields, other: Fields] {
  const { more }: Master = MASTERS[kind];
  const columns = Object.entries(fields).map(([field, value]) => [columnOf(kind, field), value] as const);
  const isOther = ([column]: readonly [string, unknown]) => more?.columns.includes(column) ?? false;
  return [
    Object.fromEntries(columns.filter((column) => !isOther(column))),
    Object.fromEntries(columns.filter(isOther)),
  ];
}

function update({ book }: LedgerCall, table: string, id: string, fields: Fields): void {
  const columns = Object.keys(fields);
  if (columns.length === 0) return;
  book.run(`UPDATE ${table} SET ${columns.map((column) => `${column} = ?`).join(', ')} WHERE id = ?`, [
    ...Object.values(fields),
    id,
  ]);
}

function readStamps({ book }: LedgerCall, kind: MasterKind, id: string): FieldStamps {
  const row = book.get(`SELECT field_hlc FROM ${MASTERS[kind].stamps} WHERE id = ?`, [id]);
  return row ? JSON.parse(String(row.field_hlc)) : {};
}

function writeStamps({ book }: LedgerCall, kind: MasterKind, id: string, stamps: FieldStamps): void {
  const { table, stamps: keeper }: Master = MASTERS[kind];
  const sql =
    keeper === table
      ? `UPDATE ${table} SET field_hlc = ?2 WHERE id = ?1`
      : `INSERT INTO ${keeper} VALUES (?1, ?2) ON CONFLICT (id) DO UPDATE SET field_hlc = excluded.field_hlc`;
  book.run(sql, [id, JSON.stringify(stamps)]);
}
