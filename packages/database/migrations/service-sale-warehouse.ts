/*
 * Rebuilds the `sales` table of a book so that `warehouse_id` may be null, and lays the demand for
 * a warehouse on product lines instead. The stored definitions are read and checked before
 * anything is dropped; then the rows are copied to a table under a passing name, which takes over
 * the old one. Last, the saved triggers, views and indexes are run again, the two sale guards in a
 * narrower form.
 */
import type { SqlStatements } from '../sqlite-like.ts';
import { createGuards, missing } from './guard.ts';
import { SALE_WAREHOUSE_MISSING } from './tenant-guards.ts';

const SALE_GUARDS = ['sale_relations_insert', 'sale_relations_update'];
const DECLARED_WAREHOUSE = /\bwarehouse_id\s+TEXT\s+NOT\s+NULL\b/i;
/**
 * Both spellings occur: SQLite stores the name in quotes once a table was renamed, as this
 * migration does itself.
 */
const DECLARED_TABLE = /^CREATE\s+TABLE\s+(?:"sales"|sales)\s*\(/i;
const NEW_TABLE = 'service_sale_warehouse_upgrade';
const NEEDS_WAREHOUSE = 'Product sale requires its own warehouse';

const productLineWithoutWarehouse = [
  [missing('sales', 'sale_id', 'warehouse_id IS NOT NULL'), NEEDS_WAREHOUSE],
] as const;

/**
 * A sale is written before its lines, so the rule is tested when a line comes or moves, and when a
 * sale with lines loses its warehouse.
 */
const productSaleGuards = createGuards([
  { name: 'sale_product_warehouse_insert', before: 'INSERT ON sale_items', refuse: productLineWithoutWarehouse },
  {
    name: 'sale_product_warehouse_update',
    before: 'UPDATE OF sale_id, tenant_id ON sale_items',
    refuse: productLineWithoutWarehouse,
  },
  {
    name: 'sale_warehouse_with_products',
    before: 'UPDATE OF warehouse_id ON sales',
    when: 'NEW.warehouse_id IS NULL',
    refuse: [
      ['EXISTS (SELECT 1 FROM sale_items WHERE tenant_id = NEW.tenant_id AND sale_id = NEW.id)', NEEDS_WAREHOUSE],
    ],
  },
]);

/**
 * Lets a sale of services alone do without a warehouse. SQLite cannot loosen a column, so the table is built anew;
 * every trigger and view of the book steps aside meanwhile and comes back in its old order.
 */
export function allowServiceSaleWarehouse(db: SqlStatements): void {
  const definition = definitionOfSales(db);
  const saved = savedDefinitions(db);
  const columns = db
    .all('SELECT name FROM pragma_table_info(?) ORDER BY cid', ['sales'])
    .map(({ name }) => identifier(String(name)))
    .join(', ');

  for (const { type, name } of saved) {
    // Indexes need no drop of their own: they go with `DROP TABLE sales`.
    if (type !== 'index') db.exec(`DROP ${type.toUpperCase()} ${identifier(name)}`);
  }
  db.exec(
    definition.replace(DECLARED_TABLE, `CREATE TABLE ${NEW_TABLE} (`).replace(DECLARED_WAREHOUSE, 'warehouse_id TEXT'),
  );
  db.exec(`INSERT INTO ${NEW_TABLE} (${columns}) SELECT ${columns} FROM sales`);
  db.exec('DROP TABLE sales');
  db.exec(`ALTER TABLE ${NEW_TABLE} RENAME TO sales`);

  for (const { name, sql } of saved) db.exec(SALE_GUARDS.includes(name) ? warehouseOnlyIfGiven(sql) : sql);
  if (!SALE_GUARDS.every((guard) => saved.some(({ name }) => name === guard))) {
    throw new Error('Required sale relationship guards are missing');
  }
  db.exec(productSaleGuards);
}

/** Quotes a name that comes from the book's own schema. */
function identifier(name: string): string {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error('Unsupported local schema identifier');
  return `"${name}"`;
}

function definitionOfSales(db: SqlStatements): string {
  const sql = String(db.get("SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = 'sales'")?.sql ?? '');
  if (!DECLARED_TABLE.test(sql) || !DECLARED_WAREHOUSE.test(sql)) {
    throw new Error('Unsupported local sale schema; migration refused');
  }
  return sql;
}

/**
 * An index without `sql` is one that SQLite made for a PRIMARY KEY or UNIQUE; the new table brings
 * its own.
 */
function savedDefinitions(db: SqlStatements) {
  return db
    .all(
      `SELECT type, name, sql FROM sqlite_schema
       WHERE type IN ('trigger', 'view') OR (type = 'index' AND tbl_name = 'sales' AND sql IS NOT NULL)
       ORDER BY rowid`,
    )
    .map(({ type, name, sql }) => ({ type: String(type), name: String(name), sql: String(sql) }));
}

/**
 * The stored trigger has to hold the test word for word. With the prefix a null warehouse makes
 * the condition false, so the sale passes, while a given one is still looked up.
 */
function warehouseOnlyIfGiven(sql: string): string {
  if (!sql.includes(SALE_WAREHOUSE_MISSING)) throw new Error('Unsupported sale warehouse guard; migration refused');
  return sql.replace(SALE_WAREHOUSE_MISSING, `NEW.warehouse_id IS NOT NULL AND ${SALE_WAREHOUSE_MISSING}`);
}
