/*
 * Reads registered medicines and turns a product into one. A medicine is a record of kind
 * `medicines` whose content points to a product, so its name comes from the product and its terms
 * from the record. Registration stores that record through `keepRecord`, then lists the product as
 * regulated, which makes the database note each later stock move of it for assignment to lots.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { chooseModules, enabledModules } from '../../business/modules.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { liveProduct } from '../products.ts';
import { tell } from '../record.ts';
import { hasMoved } from '../stock/stock.ts';
import { contentOf, keepRecord } from './records.ts';
import { covers } from './reviews.ts';

/** A registered medicine with its product. */
export interface Medicine {
  readonly id: string;
  readonly productId: string;
  readonly name: string;
  readonly isRestricted: boolean;
  isRegisteredOn(day: string): boolean;
}

/**
 * Ends inside its WHERE clause, so that each reader adds its own condition with AND.
 */
const MEDICINE = `SELECT r.id, r.content, p.name FROM server_pharmacy_records r
  JOIN products p ON p.id = r.content ->> 'product_id' WHERE r.kind = 'medicines'`;

export function readMedicine({ book }: LedgerCall, id: string): Medicine {
  const row = book.get(`${MEDICINE} AND r.id = ?`, [id]);
  return row ? medicineOf(row) : refuse(404, 'MEDICINE_NOT_FOUND', 'There is no such medicine.');
}

/** The medicine that a product is; none for ordinary goods. */
export function medicineOfProduct({ book }: LedgerCall, productId: string): Medicine | undefined {
  // A unique index allows one medicine record for each product, so there is at most one row.
  const row = book.get(`${MEDICINE} AND r.content ->> 'product_id' = ?`, [productId]);
  return row && medicineOf(row);
}

function medicineOf({ id, content, name }: SqlRow): Medicine {
  const terms = contentOf(content);
  return {
    id: String(id),
    productId: String(terms.product_id),
    name: String(name),
    isRestricted: terms.additional_sale_restrictions === true,
    // Both ends count: terms from 2027-01-01 until 2027-12-31 cover each of those two days.
    isRegisteredOn: (day) => covers(terms, day),
  };
}

/**
 * The left join keeps a medicine in the list when its product has no row in `server_products`; its
 * `tax_class` is then null.
 */
export const MEDICINES = listOf(
  'server_pharmacy_records',
  {
    columns: 'r.id, p.name, p.sku, s.tax_class',
    join: `JOIN products p ON p.id = r.content ->> 'product_id'
      LEFT JOIN server_products s ON s.id = r.content ->> 'product_id'`,
    where: "r.kind = 'medicines'",
    search: ['p.name', 'p.sku'],
    order: 'p.name COLLATE NOCASE, r.rowid',
  },
  () => (row) => tell(row, 'id name sku tax_class'),
);

/**
 * Names just what registration itself uses. The whole body is stored, and `medicineOf` reads the
 * validity dates and sale restrictions from it.
 */
interface Registration {
  readonly id: string;
  readonly product_id: string;
}

/** Registers a product as a medicine: from now on it moves by its lots alone, and no device sells it without the server. */
export const registerMedicine = (call: Call, registration: Registration) =>
  keepRecord(call, 'medicines', registration, {
    work() {
      const { book } = call;
      const { product_id: productId } = registration;
      const { name, track_stock } = liveProduct(call, productId);
      if (track_stock !== 1) refuse(409, 'STOCK_NOT_KEPT', ['No stock is kept of {name}.', { name: String(name) }]);
      // The trigger notes only moves made after the product is listed as regulated. Stock that
      // moved before would belong to no lot.
      if (hasMoved(call, productId)) {
        refuse(409, 'MEDICINE_HAS_HISTORY', [
          'Stock of {name} has moved already. Register a new product without any.',
          { name: String(name) },
        ]);
      }
      insert(book, 'server_regulated_products', { product_id: productId });
      // Another kind of business would bring other modules, as long as nobody has chosen any.
      chooseModules(call, enabledModules(book));
      // Devices ask again about a product that has changed.
      book.run('UPDATE products SET base_version = COALESCE(base_version, 1) + 1 WHERE id = ?', [productId]);
      // Comes after the version has gone up, where null counts as 1 and becomes 2, so that the
      // product already has its new version when the change is published.
      publishChange(call, 'product', 'UPDATE', productId);
    },
  });
