import type { LocalBook, OperationType } from '../../database/open-book.ts';
import type { SqliteLike } from '../../database/sqlite-like.ts';
import { messageOf } from '../../shared/message-of.ts';
import { type EntityName, entityKind, entityNameOf } from '../entity-kinds.ts';
import { MAX_PULL_CHANGES, type SyncChange } from '../wire.ts';
import { type Apply, authoritativeTenant, type SyncApplier, type SyncAppliers, WAITS } from './change.ts';
import { reversalOf } from './document-stock.ts';
import { applyExpense, applyPayment, applyPurchase } from './documents.ts';
import { heldChanges, holdBack, recordIdOf, settleHeld } from './held-changes.ts';
import { applyJournalEntry } from './journal-entry.ts';
import { applyAccount, applyParty, applyProduct, applyWarehouse } from './master-data.ts';
import { applySale } from './sale.ts';
import {
  applyDeliveryChallan,
  applyOpeningStock,
  applyReturn,
  applyStockAdjustment,
  applyStockMovement,
} from './stock.ts';

/** Applies a page of the feed and moves the cursor behind it. Payments come last, so that what they pay is there. */
export function applyPage(
  book: Pick<LocalBook, 'applyServerPage'>,
  changes: readonly SyncChange[],
  cursor: number,
  appliers = syncAppliers,
): void {
  const isPayment = ({ op_type }: SyncChange) => op_type.startsWith('payment:');
  const ordered = [...changes.filter((change) => !isPayment(change)), ...changes.filter(isPayment)];
  book.applyServerPage(ordered, cursor, (db, change) => {
    const [kind = ''] = change.op_type.split(':');
    const apply = appliers[change.op_type] ?? appliers[kind] ?? appliers.default;
    apply(db, change);
  });
}

/** If a change still can't be applied after this many others, the record that it needs won't come: that is an error. */
export const MAX_WAITING = 3 * MAX_PULL_CHANGES;

/**
 * Applies the held changes that can be applied by now. Call it when a pull has caught up: then the book has the server's
 * versions of this device's own edits.
 */
export function applyHeldChanges(db: SqliteLike, tenantId: string): void {
  for (const change of heldChanges(db, tenantId)) {
    const apply = syncAppliers[change.op_type] ?? syncAppliers.default;
    try {
      db.transaction(() => apply(db, change));
    } catch (error) {
      console.warn(`[sync-appliers] ${change.op_type} still waits:`, messageOf(error));
    }
  }
}

/** Marks a record as deleted. It stays, because posted documents name it. */
const applyDelete: Apply = (db, change) => {
  const name = entityNameOf(change);
  const table = entityKind(name === 'customer' || name === 'supplier' ? 'party' : name)?.table;
  if (!table) throw new Error(`Unsupported DELETE entity: ${name}`);
  const id = recordIdOf(change);
  if (!id) throw new Error(`DELETE ${name} is missing entity_id`);
  const { server_seq = 0, hlc } = change;
  if (name === 'journal_entry' && db.get("SELECT 1 FROM journal_entries WHERE id = ? AND state = 'final'", [id])) {
    return holdBack(db, change, 'version_mismatch');
  }
  if (table === 'accounts' || table === 'warehouses') {
    db.run(`UPDATE ${table} SET sync_state = 'deleted', server_seq = ? WHERE id = ?`, [server_seq, id]);
  } else {
    db.run(`UPDATE ${table} SET sync_state = 'deleted', server_seq = ?, hlc = ? WHERE id = ?`, [server_seq, hlc, id]);
  }
  return undefined;
};

/** Refuses a financial change without an applier: the feed sends it only once, so the book would stay wrong unnoticed. */
const applyDefault: SyncApplier = (_db, change) => {
  const { op_type } = change;
  const { unapplied = 'skip' } = entityKind(entityNameOf(change)) ?? {};
  if (unapplied === 'refuse') {
    throw new Error(
      `[sync-appliers] no applier for financial operation ${op_type}. Refusing to skip it: the row would never be re-sent and this device's books would silently diverge from the server's.`,
    );
  }
  if (unapplied === 'skip') console.warn(`[sync-appliers] skipping unsupported operation type: ${op_type}`);
};

const APPLIERS: Readonly<Partial<Record<`${EntityName}:${OperationType}`, Apply>>> = {
  'sale:CREATE': applySale,
  'sale:UPDATE': applySale,
  'sale:DELETE': applyDelete,
  'purchase:CREATE': applyPurchase,
  'purchase:UPDATE': applyPurchase,
  'purchase:DELETE': applyDelete,
  'payment:CREATE': applyPayment,
  'payment:UPDATE': applyPayment,
  'payment:DELETE': applyDelete,
  'expense:CREATE': applyExpense,
  'expense:UPDATE': applyExpense,
  'expense:DELETE': applyDelete,
  'return:CREATE': applyReturn,
  'return:UPDATE': reversalOf('return'),
  'delivery_challan:CREATE': applyDeliveryChallan,
  'delivery_challan:UPDATE': reversalOf('delivery_challan'),
  'stock_movement:CREATE': applyStockMovement,
  'stock_movement:UPDATE': applyStockMovement,
  'stock_movement:DELETE': applyDelete,
  'opening_stock:CREATE': applyOpeningStock,
  'stock_adjustment:CREATE': applyStockAdjustment,
  'stock_adjustment:UPDATE': reversalOf('stock_adjustment'),
  'journal_entry:CREATE': applyJournalEntry,
  'journal_entry:UPDATE': applyJournalEntry,
  'journal_entry:DELETE': applyDelete,
  'product:CREATE': applyProduct,
  'product:UPDATE': applyProduct,
  'product:DELETE': applyDelete,
  'party:CREATE': applyParty,
  'party:UPDATE': applyParty,
  'party:DELETE': applyDelete,
  'account:CREATE': applyAccount,
  'account:UPDATE': applyAccount,
  'account:DELETE': applyDelete,
  'warehouse:CREATE': applyWarehouse,
  'warehouse:UPDATE': applyWarehouse,
};

/** Adds the handling of held changes to an applier: once it has applied one, the earlier versions needn't wait any more. */
const settling =
  (apply: Apply): SyncApplier =>
  (db, change) => {
    if (apply(db, change) === WAITS) return;
    settleHeld(db, change);
    // Stock that came before its warehouse waits for it.
    if (apply === applyWarehouse) applyHeldChanges(db, authoritativeTenant(change));
  };

export const syncAppliers: SyncAppliers = {
  ...Object.fromEntries(Object.entries(APPLIERS).map(([operation, apply]) => [operation, settling(apply)])),
  default: applyDefault,
};
