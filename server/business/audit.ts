import { setTimeout as pause } from 'node:timers/promises';
import type { SqliteLike, SqlValue } from '../../packages/database/sqlite-like.ts';
import { isPutOff } from '../http/refusal.ts';
import type { Call, OpenCall } from '../http/route.ts';
import { wake } from '../ledger/sync/listeners.ts';
import { withoutWaiting } from '../sqlite.ts';
import type { Migration } from '../store/migrations.ts';
import type { Session } from '../store/sessions.ts';

/** A record's fields before and after a change. */
export type AuditFields = Readonly<Record<string, SqlValue | boolean>>;

export interface AuditEntry {
  /** The kind of record: `setting`, `module`, `product`. */
  readonly entity: string;
  readonly id: string;
  readonly action: 'create' | 'update' | 'post' | 'reverse' | 'approve' | 'erase' | 'refuse';
  /** How the trail names the record; by its name or number when absent. */
  readonly reference?: string;
  /** What the changed fields were before. */
  readonly before?: AuditFields;
  readonly after?: AuditFields;
}

/** Whoever looks for a changed price shouldn't have to go through every other change. */
const PRICES = ['selling_price_minor', 'price_minor', 'hourly_rate_minor', 'unit_minor'];

const actionOf = ({ action, after = {} }: AuditEntry): string =>
  action === 'update' && PRICES.some((price) => Object.hasOwn(after, price)) ? 'price_change' : action;

/** What stands in the trail for a personal detail: that it changed, not its value. */
export const HIDDEN = 'hidden';

/** What people know a record by, and look for in the trail. The server's own documents have their numbers in one table. */
const NAMES: Readonly<Record<string, string>> = {
  sale: 'invoice_no AS name FROM sales',
  purchase: 'bill_no AS name FROM purchases',
  payment: 'payment_no AS name FROM payments',
  expense: 'expense_no AS name FROM expenses',
  journal_entry: 'reference AS name FROM journal_entries',
  party: 'display_name AS name FROM parties',
  product: 'name FROM products',
  service: 'name FROM server_services',
  category: 'name FROM categories',
  unit: 'name FROM units',
  warehouse: 'name FROM warehouses',
  account: 'name FROM accounts',
  bank_account: 'name FROM server_bank_accounts',
  fiscal_period: 'name FROM fiscal_periods',
  employee: 'name FROM employees',
  fixed_asset: 'name FROM fixed_assets',
  work_center: 'name FROM work_centers',
  bom: 'code AS name FROM boms',
  production_order: 'order_no AS name FROM production_orders',
  practitioner: 'name FROM server_practitioners',
  cashier_session: 'session_no AS name FROM server_cashier_sessions',
  dining_table: 'name FROM server_dining_tables',
  menu_item: 'name FROM server_menu_items',
  restaurant_order: 'title AS name FROM server_restaurant_orders',
  rental_asset: 'identity AS name FROM server_rental_assets',
  rental_contract: 'title AS name FROM server_rental_contracts',
  customer_asset: 'identity AS name FROM server_customer_assets',
  work_order: 'title AS name FROM server_work_orders',
  project: 'title AS name FROM server_projects',
  expense_schedule: 'title AS name FROM server_expense_schedules',
  recurring_entry: 'title AS name FROM server_recurring',
};
const NUMBER = 'number AS name FROM server_documents';

const nameOf = (book: SqliteLike, entity: string, id: string): SqlValue =>
  book.get(`SELECT ${NAMES[entity] ?? NUMBER} WHERE id = ?`, [id])?.name ?? null;

const ANY_NAME = [...Object.values(NAMES), NUMBER].map((from) => `SELECT ${from} WHERE id = ?1`).join(' UNION ALL ');

/** What people know a record by, whose kind isn't known. */
export const anyNameOf = (book: SqliteLike, id: string): SqlValue => book.get(ANY_NAME, [id])?.name ?? null;

/** Who did it. */
type Actor = Pick<Session, 'personId' | 'email'>;

/** Adds a change to the business's trail, in the transaction of the call that makes it, and tells whoever has its pages open. */
export function recordChange(
  {
    book,
    now,
    session,
    headers,
  }: Pick<Call, 'book' | 'now'> & {
    readonly headers: Pick<Call['headers'], 'address'>;
    readonly session: Actor & { readonly tenantId?: string };
  },
  entry: AuditEntry,
): void {
  if (session.tenantId) wake(session.tenantId, 'work');
  book.run(
    `INSERT INTO server_audit
       (created_at, entity_type, entity_id, action, reference, user_id, user_email, ip_address, before_state, after_state)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      now.toISOString(),
      entry.entity,
      entry.id,
      actionOf(entry),
      entry.reference ?? nameOf(book, entry.entity, entry.id),
      session.personId,
      session.email,
      headers.address,
      entry.before ? JSON.stringify(entry.before) : null,
      entry.after ? JSON.stringify(entry.after) : null,
    ],
  );
}

/**
 * Notes what somebody did with their account, or tried, in the trail of the business that it opens. It has happened by
 * then: a disk that is full keeps nobody out, and nobody waits for a long write to their book.
 */
export async function recordAccess(
  { businesses, now, headers }: OpenCall,
  account: Actor & { readonly tenantId: string },
  entry: Pick<AuditEntry, 'entity' | 'action' | 'after'>,
): Promise<void> {
  const change = { ...entry, id: account.personId, reference: account.email };
  for (let left = MOST_LOOKS; left > 0; left -= 1) {
    try {
      const { book } = businesses.openBusiness(account.tenantId);
      withoutWaiting(book, () => recordChange({ book, now, headers, session: account }, change));
      return;
    } catch (error) {
      if (!isPutOff(error)) return console.error('The trail could not be written:', error);
    }
    await pause(LOOK_MS, undefined, { ref: false });
  }
}

/** A backup of years that is brought back takes a few minutes. */
const [MOST_LOOKS, LOOK_MS] = [300, 1000];

export const auditMigration: Migration = {
  id: '2026-12-26 audit',
  sql: `
    CREATE TABLE server_audit (
      seq INTEGER PRIMARY KEY,
      created_at TEXT NOT NULL,
      entity_type TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      action TEXT NOT NULL,
      reference TEXT,
      user_id TEXT NOT NULL,
      user_email TEXT NOT NULL,
      ip_address TEXT NOT NULL,
      before_state TEXT,
      after_state TEXT
    );
    CREATE INDEX audit_of_record ON server_audit (entity_type, entity_id);`,
};

/** Earlier releases named few of the records. */
export const auditNames: Migration = {
  id: '2026-12-27 names in the trail',
  run(book) {
    const unnamed = book.all('SELECT DISTINCT entity_type, entity_id FROM server_audit WHERE reference IS NULL');
    for (const { entity_type, entity_id } of unnamed) {
      book.run('UPDATE server_audit SET reference = ? WHERE entity_type = ? AND entity_id = ? AND reference IS NULL', [
        nameOf(book, String(entity_type), String(entity_id)),
        entity_type ?? null,
        entity_id ?? null,
      ]);
    }
  },
};

/** Earlier releases called a changed price an update like any other. */
export const auditPrices: Migration = {
  id: '2026-12-28 price changes in the trail',
  sql: `
    UPDATE server_audit SET action = 'price_change' WHERE action = 'update'
      AND EXISTS (SELECT 1 FROM json_each(after_state) WHERE key IN (${PRICES.map((price) => `'${price}'`).join(', ')}));
    CREATE INDEX audit_of_action ON server_audit (action, entity_type);
    CREATE INDEX audit_of_person ON server_audit (user_id, user_email);`,
};
