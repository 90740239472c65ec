import type { SyncChange } from './wire.ts';

/** How a device treats one kind of record in the server's feed. */
export interface EntityKind {
  /**
   * The record changes money or stock. If it can't be applied, the download stops, because the feed never sends it again.
   * Without a change of another kind, a device shows an old name at worst.
   */
  readonly isFinancial: boolean;
  /** The device book's table that keeps it under the server's id. */
  readonly table?: string;
  /** What the device book does with an operation for which it has no applier: it leaves some kinds to the shell's book. */
  readonly unapplied: 'refuse' | 'skip' | 'leave';
}

/** All kinds that devices can store. Each stands after the kinds that it refers to. */
export const ENTITY_KINDS = {
  account: { isFinancial: true, table: 'accounts', unapplied: 'refuse' },
  warehouse: { isFinancial: false, table: 'warehouses', unapplied: 'skip' },
  fiscal_period: { isFinancial: true, unapplied: 'leave' },
  category: { isFinancial: false, unapplied: 'leave' },
  bank_account: { isFinancial: false, unapplied: 'leave' },
  party: { isFinancial: false, table: 'parties', unapplied: 'skip' },
  product: { isFinancial: false, table: 'products', unapplied: 'skip' },
  employee: { isFinancial: false, unapplied: 'leave' },
  fixed_asset: { isFinancial: false, unapplied: 'leave' },
  purchase: { isFinancial: true, table: 'purchases', unapplied: 'refuse' },
  sale: { isFinancial: true, table: 'sales', unapplied: 'refuse' },
  invoice: { isFinancial: true, unapplied: 'leave' },
  bill: { isFinancial: true, unapplied: 'leave' },
  payment: { isFinancial: true, table: 'payments', unapplied: 'refuse' },
  expense: { isFinancial: true, table: 'expenses', unapplied: 'refuse' },
  return: { isFinancial: true, unapplied: 'skip' },
  delivery_challan: { isFinancial: false, unapplied: 'skip' },
  credit_note: { isFinancial: true, unapplied: 'leave' },
  customer_order: { isFinancial: false, unapplied: 'leave' },
  stock_adjustment: { isFinancial: true, unapplied: 'refuse' },
  attendance: { isFinancial: false, unapplied: 'leave' },
  journal_entry: { isFinancial: true, table: 'journal_entries', unapplied: 'refuse' },
  // The movements of documents stand in the same table, under ids that the device gave them.
  stock_movement: { isFinancial: true, table: 'stock_movements', unapplied: 'refuse' },
  opening_stock: { isFinancial: true, unapplied: 'refuse' },
} as const satisfies Readonly<Record<string, EntityKind>>;

export type EntityName = keyof typeof ENTITY_KINDS;

/** The kind of this name; undefined for one that a later release has added. */
export const entityKind = (name: string): EntityKind | undefined =>
  Object.hasOwn(ENTITY_KINDS, name) ? ENTITY_KINDS[name as EntityName] : undefined;

/** The name of the kind of record that a change is about. */
export const entityNameOf = ({ entity_type, op_type }: Pick<SyncChange, 'entity_type' | 'op_type'>): string =>
  (entity_type || op_type).split(':')[0] ?? '';
