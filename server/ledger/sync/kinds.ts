/*
 * Turns database rows into the records that the feed tells, one entry of `KINDS` for each kind of
 * record. An entry's `payload` gets a `Rows` reader and an id and puts the record together, often
 * from several tables; `tell` picks the named columns of a row. `rowsOf` makes such a reader for
 * one book and one business. Nothing is kept between calls, so a record shows its rows as they are
 * when it is read. `raiseEpoch` walks `FEED_KINDS` from first to last to tell a whole book anew,
 * with `ids` in place of its usual query where a kind has one.
 */
import { tellTaxClass } from '../../../packages/accounting-core/offline-sales-context.ts';
import type { ExpenseColumns } from '../../../packages/database/posting/expense.ts';
import type { PaymentColumns } from '../../../packages/database/posting/payment.ts';
import type { PurchaseColumns } from '../../../packages/database/posting/purchase-terms.ts';
import type { SaleColumns } from '../../../packages/database/posting/sale-terms.ts';
import type { SqliteLike, SqlRow, SqlValue } from '../../../packages/database/sqlite-like.ts';
import { ofContacts } from '../../../packages/shared/contact-fields.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { ofItemTexts } from '../../../packages/shared/item-fields.ts';
import type { ENTITY_KINDS } from '../../../packages/sync/entity-kinds.ts';
import { type Told, tell } from '../record.ts';
import { OWED_KINDS, OWN_KINDS } from './own-kinds.ts';

/** How one kind of record goes into the feed. */
export interface Kind {
  /** The table of the record, whose row gets the number of its change. Without one it is made of rows of other tables. */
  readonly table?: string;
  /** The record as devices get it; nothing when there is none. */
  readonly payload: (rows: Rows, id: string) => Told | undefined;
  /** The `source_type` of the stock movements that the document brings: devices derive them from its lines. */
  readonly stock?: string;
  /** The ids of the live records of a business, where a table doesn't tell them. */
  readonly ids?: string;
}

/** Reads what a record is made of. */
export interface Rows {
  /**
   * Gives undefined for a null id as well as for an id without a row, so an optional reference can
   * be passed on as it is. It doesn't look at `sync_state`: a deleted row is found too.
   */
  one(table: string, id: SqlValue | undefined): SqlRow | undefined;
  /**
   * Table, column and order become part of the SQL text, and `value` alone is bound. Without an
   * order the rows come by `line_no`, so a table that lacks this column needs one of its own.
   */
  many(table: string, column: string, value: SqlValue, order?: string): SqlRow[];
}

/**
 * Payloads take `one` and `many` out of the object before they call them, so neither may rely on
 * `this`.
 */
export const rowsOf = (book: SqliteLike, tenantId: string): Rows => ({
  // The id alone finds the row; the tenant isn't part of this query.
  one: (table, id) => (id == null ? undefined : book.get(`SELECT * FROM ${table} WHERE id = ?`, [id])),
  many: (table, column, value, order = 'line_no') => {
    // The engine's indexes lead with the tenant; the server's own tables have none.
    const [ofTenant, ...tenant] = table.startsWith('server_') ? [''] : ['tenant_id = ?2 AND', tenantId];
    // The numbers tie each value to its place, though the tenant stands first in the text.
    // `many('sale_items', 'sale_id', id)` asks for `tenant_id = ?2 AND sale_id = ?1` with two
    // values. For a `server_` table both the condition and the second value fall away, because
    // SQLite refuses a value that has no parameter.
    return book.all(`SELECT * FROM ${table} WHERE ${ofTenant} ${column} = ?1 ORDER BY ${order}`, [value, ...tenant]);
  },
});

/** A record that is one row and nothing else. */
const plain = (table: string, fields: string): Kind => ({
  table,
  // Enough for a kind whose columns go out under their own names. `id` is put in front here, so
  // the lists given to `plain` leave it out.
  payload: ({ one }, id) => {
    const row = one(table, id);
    return row && tell(row, `id ${fields}`);
  },
});

/**
 * A missing row and a NULL in `details` both read as an empty object, so the caller finds
 * `due_date` undefined and can put null in its place.
 */
const detailsIn = (row: SqlRow | undefined): { readonly due_date?: string } => JSON.parse(String(row?.details ?? '{}'));

/**
 * The records that go into the feed, in an order in which nothing comes before what it names. Only kinds that devices
 * know can stand here: at a financial one that they don't, they stop.
 */
const KINDS = {
  // First: a new device of a large shop reads a hundred changes before it sells.
  warehouse: plain('warehouses', 'code name is_default active'),
  account: {
    table: 'accounts',
    // `server_accounts` holds its row under the id of the account itself. An account without one
    // there is told with a null `sub_classification`.
    payload: ({ one }, id) => {
      const account = one('accounts', id);
      return (
        account && {
          ...tell(account, 'id code name type parent_id currency is_control active'),
          sub_classification: one('server_accounts', id)?.sub_classification ?? null,
        }
      );
    },
  },
  fiscal_period: plain('fiscal_periods', 'name start_date end_date status'),
  category: plain('categories', 'name parent_id active'),

  bank_account: {
    table: 'server_bank_accounts',
    payload: ({ one }, id) => {
      const bank = one('server_bank_accounts', id);
      if (!bank) return undefined;
      // Code and currency belong to the ledger account that the bank account names. If that isn't
      // found, the empty object leaves both undefined instead of throwing.
      const { code, currency } = one('accounts', bank.account_id) ?? {};
      return { ...tell(bank, 'id name institution'), account_code: code, currency };
    },
  },

  party: {
    table: 'parties',
    // `field_hlc` lies in the row as JSON text and is parsed, or devices would get a string inside
    // the JSON. A NULL there becomes the text `null` and parses to null.
    payload: ({ one }, id) => {
      const party = one('parties', id);
      return (
        party && {
          ...tell(party, 'id party_type display_name archived_at'),
          ...ofContacts((field) => party[field]),
          ...tell(party, 'currency opening_balance_minor credit_limit_minor payment_terms_days'),
          field_hlc: JSON.parse(String(party.field_hlc)),
        }
      );
    },
  },

  product: {
    table: 'products',
    payload: ({ one }, id) => {
      const product = one('products', id);
      if (!product) return undefined;
      // May be undefined, as not every product needs a row there: `unit` is then null, and
      // `tellTaxClass` has to cope with undefined.
      const more = one('server_products', id);
      return {
        ...tell(product, 'id sku name'),
        ...ofItemTexts((field) => product[field]),
        ...tell(product, 'category_id unit_id selling_price_minor cost_price_minor currency'),
        ...tell(product, 'track_stock costing_method reorder_level negative_stock active'),
        ...tellTaxClass(more?.tax_class),
        unit: more?.unit ?? null,
        version: Number(product.base_version ?? 1),
        // Every quantity comes as a change of its own; here it would count twice.
        qty_on_hand: '0',
        field_hlc: JSON.parse(String(product.field_hlc)),
      };
    },
  },

  employee: {
    ids: 'SELECT id FROM employees WHERE tenant_id = ? ORDER BY rowid',
    payload: ({ one, many }, id) => {
      // The order by `effective_from` matters beyond the list: `at(-1)` below takes the last row
      // as the one that started latest. Of pay from 2023-01-01 and from 2024-07-01, the second
      // also stands at the top level of the record.
      const employee = one('employees', id);
      // Which of them holds depends on the day on which somebody looks. Pages of earlier releases show the last one.
      const compensation = many('employee_compensation', 'employee_id', id, 'effective_from').map((pay) => ({
        ...tell(pay, 'effective_from effective_to currency base_salary_minor'),
        pay_basis: one('server_compensation', pay.id)?.pay_basis ?? 'period',
        allowance_defaults: JSON.parse(String(pay.allowance_defaults)),
        deduction_defaults: JSON.parse(String(pay.deduction_defaults)),
      }));
      // The latest pay is spread first, so that the employee's own columns win if a name occurs in
      // both. Without any pay nothing is spread, and `compensation` is an empty list.
      return (
        employee && {
          ...compensation.at(-1),
          ...tell(employee, 'id employee_no name job_title hire_date termination_date status'),
          compensation,
        }
      );
    },
  },

  attendance: {
    ids: 'SELECT id FROM attendance WHERE tenant_id = ? ORDER BY rowid',
    payload: ({ one }, id) => {
      // The row holds the employee's id; number and name are looked up, so they are those of today
      // and not of the day worked.
      const day = one('attendance', id);
      return (
        day && {
          ...tell(day, 'id employee_id work_date regular_minutes overtime_minutes status'),
          ...tell(one('employees', day.employee_id) ?? {}, 'employee_no'),
          employee_name: one('employees', day.employee_id)?.name ?? null,
        }
      );
    },
  },

  fixed_asset: {
    ids: 'SELECT id FROM fixed_assets WHERE tenant_id = ? ORDER BY rowid',
    payload: ({ one, many }, id) => {
      const asset = one('fixed_assets', id);
      const runs = many('depreciation_runs', 'asset_id', id, 'period_id');
      const more = one('server_fixed_assets', id);
      // What was written down outside the runs counts together with each run: 50000 there and two
      // runs of 1000 give '52000'. A missing row or a NULL counts as 0. The sum is made in BigInt
      // and told as text.
      const parts = [more?.written_down_minor, ...runs.map(({ depreciation_minor }) => depreciation_minor)];
      return (
        asset && {
          ...tell(
            asset,
            'id asset_code name acquisition_date cost_minor residual_minor useful_life_months currency status',
          ),
          category: more?.category ?? null,
          accumulated_minor: String(sum(parts.map((minor) => BigInt(Number(minor ?? 0))))),
        }
      );
    },
  },

  opening_stock: {
    stock: 'opening_balance',
    ids: "SELECT DISTINCT source_id AS id FROM stock_movements WHERE tenant_id = ? AND source_type = 'opening_balance'",
    // The id is the `source_id` that the movements share, not the id of a row.
    payload: ({ many }, id) => {
      // The column argument carries a further condition, and `many` puts `= ?1` behind its end, so
      // `source_id` must stay last. The plus before `rowid` keeps SQLite from walking the table in
      // that order to save a sort; it can look for the rows by an index and sort those few.
      const items = many('stock_movements', "source_type = 'opening_balance' AND source_id", id, '+rowid');
      // Date and place are told once for all items and come from the first movement. Without any
      // movement there is no record.
      const [first] = items;
      return (
        first && {
          id,
          opening_date: first.movement_date,
          warehouse_id: first.warehouse_id,
          items: items.map((item) => ({
            ...tell(item, 'product_id unit_cost_minor'),
            qty: tell(item, 'qty_delta').qty_delta,
          })),
        }
      );
    },
  },

  purchase: {
    table: 'purchases',
    stock: 'purchase',
    // `due_date` isn't taken from the purchase's row but from the JSON in
    // `server_document_details`, under the same id.
    payload: ({ one, many }, id) => {
      const purchase = one('purchases', id);
      return (
        purchase &&
        ({
          ...tell(purchase, 'id bill_no supplier_id warehouse_id purchase_date currency status'),
          ...tell(purchase, 'subtotal_minor discount_minor tax_minor total_minor'),
          due_date: detailsIn(one('server_document_details', id)).due_date ?? null,
          supplier_name: one('parties', purchase.supplier_id)?.display_name ?? null,
          items: many('purchase_items', 'purchase_id', id).map((item) =>
            tell(item, 'id line_no product_id qty unit_cost_minor line_total_minor'),
          ),
        } satisfies PurchaseColumns)
      );
    },
  },

  sale: {
    table: 'sales',
    stock: 'sale',
    payload: ({ one, many }, id) => {
      const sale = one('sales', id);
      // Lines of goods and of services share these columns. Goods add `cogs_minor`, services their
      // description and revenue account.
      const amounts = 'qty unit_price_minor line_total_minor discount_minor tax_minor';
      return (
        sale &&
        ({
          ...tell(sale, 'id invoice_no customer_id warehouse_id sale_date due_date notes currency status'),
          ...tell(sale, 'subtotal_minor discount_minor tax_minor total_minor cogs_minor'),
          customer_name: one('parties', sale.customer_id)?.display_name ?? null,
          items: many('sale_items', 'sale_id', id).map((item) =>
            tell(item, `id line_no product_id cogs_minor ${amounts}`),
          ),
          service_items: many('sale_service_items', 'sale_id', id).map((item) =>
            tell(item, `id line_no service_id description revenue_account_id ${amounts}`),
          ),
        } satisfies SaleColumns)
      );
    },
  },

  // Payments name them.
  ...OWED_KINDS,

  payment: {
    table: 'payments',
    // Allocations come from two tables and go out as one list. A part of the first names a sale if
    // it has a `sale_id`, otherwise a purchase. In the second the key is built from
    // `document_kind`, so whatever is stored there, with `_id` behind it, must be a name that
    // devices know.
    payload: ({ one, many }, id) => {
      const payment = one('payments', id);
      return (
        payment &&
        ({
          ...tell(payment, 'id payment_no direction party_id payment_date amount_minor currency method'),
          ...tell(payment, 'cash_account_id reference'),
          party_name: one('parties', payment.party_id)?.display_name ?? null,
          allocations: [
            ...many('payment_allocations', 'payment_id', id, 'id').map((part) =>
              tell(part, `id ${part.sale_id ? 'sale_id' : 'purchase_id'} amount_minor`),
            ),
            ...many('payment_document_allocations', 'payment_id', id, 'id').map((part) => ({
              ...tell(part, 'id amount_minor'),
              [`${part.document_kind}_id`]: part.document_id,
            })),
          ],
        } satisfies PaymentColumns)
      );
    },
  },

  expense: {
    table: 'expenses',
    payload: ({ one }, id) => {
      const expense = one('expenses', id);
      return (
        expense &&
        ({
          ...tell(expense, 'id expense_no expense_date expense_account_id paid_from_account_id'),
          ...tell(expense, 'amount_minor currency category notes'),
        } satisfies ExpenseColumns)
      );
    },
  },

  ...OWN_KINDS,

  stock_movement: {
    // A document's movements travel with it.
    ids: `SELECT id FROM stock_movements WHERE tenant_id = ? AND sync_state <> 'deleted' AND source_type NOT IN
      ('opening_balance', 'purchase', 'sale', 'return', 'delivery_challan', 'stock_adjustment') ORDER BY rowid`,
    ...plain(
      'stock_movements',
      `product_id warehouse_id movement_date movement_type qty_delta unit_cost_minor total_cost_minor currency source_type source_id`,
    ),
  },

  journal_entry: {
    table: 'journal_entries',
    ids: "SELECT id FROM journal_entries WHERE tenant_id = ? AND state = 'final' ORDER BY rowid",
    // The state isn't checked here: that a new life of the book tells final entries alone comes
    // from `ids`. One aging context is told at most, and it is undefined for an entry without one.
    payload: ({ one, many }, id) => {
      const entry = one('journal_entries', id);
      return (
        entry && {
          ...tell(entry, 'id entry_date reference memo source_type source_id currency state'),
          lines: many('journal_lines', 'journal_entry_id', id).map((line) =>
            tell(line, 'line_no account_id party_id debit_minor credit_minor memo'),
          ),
          aging_context: contextOf(many('journal_aging_context', 'entry_id', id, 'entry_id')[0]),
        }
      );
    },
  },
} satisfies Partial<Record<keyof typeof ENTITY_KINDS, Kind>>;

/**
 * Taken from the keys, so a kind added above, or in the two lists spread into it, belongs to the
 * type at once.
 */
export type FeedKind = keyof typeof KINDS;
/**
 * Seen as `Kind`, every entry can be asked for `table`, `stock` and `ids`, also where it leaves
 * them out. The order of the keys stays that of `KINDS`, on which `raiseEpoch` depends.
 */
export const FEED_KINDS: Readonly<Record<FeedKind, Kind>> = KINDS;

/**
 * Stands below `KINDS`, which is fine as long as it is called from within a payload and not while
 * the module loads.
 */
const contextOf = (row: SqlRow | undefined): unknown => row && JSON.parse(String(row.context));
