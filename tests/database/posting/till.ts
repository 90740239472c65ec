/*
 * Opens a shop's local book for posting tests and reads back what a posting wrote. The tables are
 * migrated first, then the shop's own rows go in, and products, stock and remembered settings
 * build on those. The ids come from idOf on a short name, so a test reaches the same row by
 * repeating the name. The readers at the end turn rows into plain values that a test can compare
 * before and after a write.
 */
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { insert } from '../../../packages/database/insert.ts';
import { LocalDatabase } from '../../../packages/database/local-database.ts';
import type { OutboxOperation } from '../../../packages/database/open-book.ts';
import { identity, idOf, openShop, openSql, SHOP } from '../book.ts';

export const DAY = '2026-03-02';

/** A shop with the reviewed tax rules, a tailoring service and 100 of each product: rice costs 120, tea 75 and isn't counted. */
export function openTill(currency = 'PKR') {
  const db = openSql();
  const book = new LocalDatabase(db, { ...identity, functionalCurrency: currency });
  book.migrate();
  openShop(db);
  // The shop's rows are brought to the book's currency before products are added, since addProduct
  // takes its currency from the book's identity. Table names cannot be bound as SQL parameters,
  // hence the fixed list.
  for (const table of ['accounts', 'parties', 'products']) db.run(`UPDATE ${table} SET currency = ?`, [currency]);
  addProduct(book, 'tea', { track_stock: 0, cost_price_minor: 75 });
  // Salt gets no opening movement here, unlike rice, so a sale of it starts from nothing on the
  // shelf.
  addProduct(book, 'salt', { negative_stock: 'allow', cost_price_minor: 9 });
  insert(db, 'product_cost_cache', {
    product_id: idOf('rice'),
    tenant_id: SHOP,
    cached_unit_cost: 120,
    updated_at: DAY,
  });
  stock(book, 'rice', 100);

  // Rates are text in parts per million: '100000' is 10 percent and '50000' is 5 percent.
  const rule = (tax_code: string, rate_ppm: string, mode = 'exclusive') => ({
    tax_code,
    rate_ppm,
    mode,
    valid_from: '2026-01-01',
    review_state: 'recorded',
  });
  remember(book, offlineSalesKeys.context(SHOP), {
    version: 1,
    tenantId: SHOP,
    rates: [rule('STD', '100000'), rule('SVC', '50000', 'inclusive'), rule('ZERO', '0')],
    location: { history: [{ effective_from: '2026-01-01', registration_status: 'registered' }] },
    settings: { timezone: 'Asia/Karachi' },
  });
  remember(book, offlineSalesKeys.services(SHOP), {
    rows: [{ id: idOf('sewing'), name: 'Sewing', active: true, currency, revenue_account_id: idOf('4900') }],
  });
  return book;
}

/**
 * The name doubles as sku and as the seed of the id. Fields in row are spread last, so they win
 * over the defaults, the currency included.
 */
export function addProduct(book: LocalDatabase, name: string, row: Parameters<typeof insert>[2] = {}): void {
  const { functionalCurrency } = book.identity;
  insert(book.db, 'products', {
    id: idOf(name),
    tenant_id: SHOP,
    sku: name,
    name,
    currency: functionalCurrency,
    ...row,
  });
}

/**
 * Quantities are stored in ten-thousandths: 100 becomes 1,000,000. The id depends on the product
 * name alone, so a second movement of the same product needs its own id in row.
 */
export function stock(book: LocalDatabase, name: string, quantity: number, row: Parameters<typeof insert>[2] = {}) {
  insert(book.db, 'stock_movements', {
    id: idOf(`+${name}`),
    tenant_id: SHOP,
    product_id: idOf(name),
    warehouse_id: idOf('store'),
    movement_date: DAY,
    movement_type: 'opening',
    qty_delta_scaled: quantity * 10_000,
    currency: book.identity.functionalCurrency,
    source_type: 'opening',
    ...row,
  });
}

/**
 * A later call with the same key replaces the value, so a test can change what openTill
 * remembered.
 */
export function remember(book: LocalDatabase, key: string, value: unknown): void {
  book.db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [key, JSON.stringify(value)]);
}

/** The entries that a document was posted with, each line as "account: debit" or "account: -credit". */
export const entriesOf = ({ db }: Pick<LocalDatabase, 'db'>, sourceId: string) =>
  db
    .all('SELECT id, reference FROM journal_entries WHERE source_id = ? ORDER BY rowid', [sourceId])
    .map(({ id = null }) =>
      db
        .all(
          `SELECT a.code, l.debit_minor - l.credit_minor AS amount, l.party_id
           FROM journal_lines l JOIN accounts a ON a.id = l.account_id
           WHERE l.journal_entry_id = ? ORDER BY l.line_no`,
          [id],
        )
        .map(({ code, amount, party_id }) => `${code}${party_id ? ' of the party' : ''}: ${amount}`),
    );

/** Every row that a write could add to, to see that one added nothing. */
export const rowCounts = ({ db }: Pick<LocalDatabase, 'db'>) =>
  Object.fromEntries(
    ['sales', 'sale_items', 'stock_movements', 'payments', 'payment_allocations', 'journal_lines', 'sync_outbox'].map(
      (table) => [table, Number(db.get(`SELECT COUNT(*) AS n FROM ${table}`)?.n)],
    ),
  );

export const payloadOf = ({ payload }: OutboxOperation) => JSON.parse(payload);
