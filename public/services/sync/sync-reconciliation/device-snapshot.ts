/*
 * Turns the device's SQL tables and the shell's working copy into plain records and totals for a
 * recovery snapshot. Detail rows are read a table at a time, grouped by their parent's id, and
 * attached while the parent records are built. Incomplete evidence throws instead of being left
 * out, since a gap would look like a real difference. All reads are synchronous, which lets the
 * caller take them as one moment.
 */
import type { LocalBook } from '../../../../packages/database/open-book.ts';
import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { isSignedDigits } from '../../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';
import type { RecoverySnapshot } from '../sync-reconciliation.ts';
import type { RecoveryRecord } from '../sync-reconciliation-evidence.ts';

/** The records of the device book, with money as digits and everything that belongs to them. */
export function readRecords(book: LocalBook, tenantId: string): RecoveryRecord[] {
  const db = book.raw();

  // Wraps each column ending in _minor or _scaled, so total_minor becomes CAST(total_minor AS
  // TEXT) AS total_minor. As text, amounts beyond 2^53 keep their last digits. The tenant is the
  // only bound value, so the FROM part must hold exactly one question mark.
  const rows = (columns: string, from: string) =>
    db.all(`SELECT ${columns.replace(/\b\w+_(?:minor|scaled)\b/g, 'CAST($& AS TEXT) AS $&')} FROM ${from}`, [tenantId]);
  // Without COALESCE a row whose sync_state is NULL would drop out, because NULL <> 'deleted'
  // isn't true in SQL.
  const live = (table: string) => `${table} WHERE tenant_id = ? AND COALESCE(sync_state, '') <> 'deleted'`;

  /** Gives the rows of a record by its id. */
  function grouped(by: string, ...found: SqlRow[][]): (id: string) => readonly SqlRow[] {
    const groups = new Map<string, SqlRow[]>();
    for (const row of found.flat()) {
      const id = row[by];
      if (!isText(id)) throw new Error('Recovery detail has no stable identity');
      const group = groups.get(id);
      if (group) group.push(row);
      else groups.set(id, [row]);
    }
    // A parent without details gets an empty list, not undefined.
    return (id) => groups.get(id) ?? [];
  }

  // Adds id to the columns itself, so callers leave it out. What more returns is spread last and
  // wins over a column of the same name.
  function records(type: string, columns: string, from: string, more: (id: string) => object = () => ({})) {
    return rows(`id, ${columns}`, from).map(({ id, ...fields }): RecoveryRecord => {
      if (!isText(id)) throw new Error('Recovery record has no stable identity');
      return { type, id, ...fields, ...more(id) };
    });
  }

  // Read whatever the state of the sale: items of a deleted one are grouped too, but nobody asks
  // for them, as only live sales are looked up.
  const saleItems = grouped(
    'sale_id',
    rows(
      'sale_id, line_no, product_id, qty_scaled, unit_price_minor, line_total_minor, cogs_minor',
      'sale_items WHERE tenant_id = ?',
    ),
  );
  const purchaseItems = grouped(
    'purchase_id',
    rows(
      'purchase_id, id, product_id, qty_scaled, unit_cost_minor, line_total_minor',
      'purchase_items WHERE tenant_id = ?',
    ),
  );
  // Splits one id column by kind. A row of kind bill with document b7 gives a NULL invoice_id and
  // b7 as bill_id.
  const document = (kind: string) => `CASE document_kind WHEN '${kind}' THEN document_id END AS ${kind}_id`;
  // Both tables are brought to the same columns, with NULL where one has no such id, so a
  // payment's allocations form a single list of one shape.
  const allocations = grouped(
    'payment_id',
    rows(
      'payment_id, sale_id, purchase_id, NULL AS invoice_id, NULL AS bill_id, amount_minor',
      'payment_allocations WHERE tenant_id = ?',
    ),
    rows(
      `payment_id, NULL AS sale_id, NULL AS purchase_id, ${document('invoice')}, ${document('bill')}, amount_minor`,
      'payment_document_allocations WHERE tenant_id = ?',
    ),
  );
  const lines = grouped(
    'journal_entry_id',
    rows(
      'journal_entry_id, line_no, account_id, party_id, debit_minor, credit_minor',
      'journal_lines WHERE tenant_id = ?',
    ),
  );
  // Context that isn't a JSON object stops the capture. An entry with no row here is no error: it
  // gets null below.
  const contexts = new Map(
    rows('entry_id, context', 'journal_aging_context WHERE tenant_id = ?').map(({ entry_id, context }) => {
      const facts: unknown = typeof context === 'string' ? JSON.parse(context) : undefined;
      if (!isText(entry_id) || !isRecord(facts)) throw new Error('Recovery journal context is incomplete');
      return [entry_id, facts];
    }),
  );

  return [
    ...records('sale', 'total_minor, currency, sale_date, customer_id', live('sales'), (id) => ({
      items: saleItems(id),
    })),
    ...records('purchase', 'total_minor, currency, purchase_date, supplier_id', live('purchases'), (id) => ({
      items: purchaseItems(id),
    })),
    ...records('payment', 'amount_minor, currency, payment_date, party_id', live('payments'), (id) => ({
      allocations: allocations(id),
    })),
    ...records('expense', 'amount_minor, currency, expense_date', live('expenses')),
    ...records(
      'journal_entry',
      'entry_date, currency, source_type, source_id',
      `${live('journal_entries')} AND state <> 'superseded'`,
      (id) => ({ lines: lines(id), aging_context: contexts.get(id) ?? null }),
    ),
  ];
}

/** The documents of the shell's book: it may believe in some that the device book lacks. */
export function readShell(): RecoveryRecord[] {
  const D: ShellBook | undefined = globalThis.ZarlenOpeningBooks?.book().D;
  // An empty list would claim that the shell knows of no further documents, so a missing working
  // copy is an error.
  if (!D) throw new Error('The working copy is unavailable; recovery capture is incomplete');
  const told = (rows: readonly object[], usual: string) =>
    rows.map((row): RecoveryRecord => {
      // A row's own res goes before the type of its list, and uid before id. Empty texts are
      // passed over, and a row with neither id is kept with null.
      const { res, uid, id } = row as { res?: string; uid?: string; id?: string };
      return { type: res || usual, id: uid || id || null };
    });
  return [...told(D.invoices, 'sale'), ...told(D.bills, 'purchase'), ...told(D.payments, 'payment')];
}

export function readPosition(
  book: LocalBook,
  tenantId: string,
): Pick<RecoverySnapshot, 'stockRows' | 'cursor' | 'pending'> {
  const db = book.raw();
  const cursor = book.cursor();
  const pending = Number(db.get('SELECT COUNT(*) AS n FROM sync_outbox WHERE tenant_id = ?', [tenantId])?.n);
  // Number gives NaN when the query returns no row, and that is refused here as well.
  if (![cursor, pending].every((count) => Number.isSafeInteger(count) && count >= 0)) {
    throw new Error('Recovery cursor or pending count is unavailable');
  }
  // Sums the movements in SQL and drops products that come to zero: +50000 and -20000 give
  // "30000", while +50000 and -50000 give no row.
  const stock = db.all(
    `SELECT product_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS quantity FROM stock_movements
     WHERE tenant_id = ? AND COALESCE(sync_state, '') <> 'deleted'
     GROUP BY product_id HAVING SUM(qty_delta_scaled) <> 0`,
    [tenantId],
  );
  const stockRows = stock.map(({ product_id, quantity }) => {
    // One unreadable row fails the whole reading, as leaving it out would change the stock digest
    // without a word.
    if (!isText(product_id) || !isSignedDigits(String(quantity))) {
      throw new Error('Recovery stock evidence is incomplete');
    }
    return { product_id, quantity: String(quantity) };
  });
  return { stockRows, cursor, pending };
}

/**
 * Blank text counts as missing, so an id of spaces is refused like NULL.
 */
const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
