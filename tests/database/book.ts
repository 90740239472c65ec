import initSqlJs from 'sql.js';
import { DEFAULT_CHART } from '../../packages/accounting-core/chart.ts';
import { insert } from '../../packages/database/insert.ts';
import { LocalDatabase } from '../../packages/database/local-database.ts';
import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { createSqliteAdapter, wrapSqliteLikeImmediate } from '../../public/local/sqlite-adapter.ts';

const SQL = await initSqlJs();

/** The shop that most tests keep the books of, and the one next door whose rows must never mix with them. */
export const SHOP = '0190a000-0000-7000-8000-000000000000';
export const NEXT_DOOR = '0190b000-0000-7000-8000-000000000000';

export const identity: DeviceIdentity = {
  tenantId: SHOP,
  userId: '0190a000-0000-7000-8000-000000000001',
  deviceId: 'till-1',
  functionalCurrency: 'PKR',
};

export const openSql = (image?: Uint8Array) => wrapSqliteLikeImmediate(createSqliteAdapter(new SQL.Database(image)));

/** An up-to-date book: that of the given image, else an empty one. */
export function openBook(image?: Uint8Array) {
  const db = openSql(image);
  const book = new LocalDatabase(db, identity);
  book.migrate();
  return Object.assign(book, { image: () => db.getDb().export() });
}

/** The id of something in a business, by a name of up to six letters: `idOf('1000')` is the shop's cash account. */
export const idOf = (name: string, tenantId = SHOP) =>
  tenantId.slice(0, 24) + Buffer.from(name).toString('hex').padStart(12, '0');

/** Gives a business what it can trade with: the default chart, a warehouse, a customer, a supplier and a product. */
export function openShop(db: SqliteLike, tenant_id = SHOP): void {
  const add = (table: string, name: string, row: Parameters<typeof insert>[2]) =>
    insert(db, table, { id: idOf(name, tenant_id), tenant_id, ...row });

  for (const { code, name, type, isControl } of DEFAULT_CHART) {
    add('accounts', code, { code, name, type, is_control: isControl ? 1 : 0, currency: 'PKR' });
  }
  add('warehouses', 'store', { code: 'MAIN', name: 'Main store', is_default: 1 });
  add('parties', 'buyer', { party_type: 'customer', display_name: 'Ayesha Traders', currency: 'PKR' });
  add('parties', 'mill', { party_type: 'supplier', display_name: 'Ravi Mills', currency: 'PKR' });
  add('products', 'rice', { sku: 'RICE-5', name: 'Rice 5 kg', currency: 'PKR', selling_price_minor: 150_000 });
}
