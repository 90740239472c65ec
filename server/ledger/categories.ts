/*
 * Finds, checks, adds and removes the product categories of a tenant. Rows marked 'deleted' stay
 * out of every lookup, so a name is free again once its category is gone. Nothing is written with
 * SQL here: a new category goes through createMaster and a removal through publishChange.
 */
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { refuse } from '../http/refusal.ts';
import { type LedgerCall, publishChange } from './feed.ts';
import { createMaster } from './masters.ts';

/** The groups that products stand in, each with the number of its products. */
export const listCategories = ({ book, tenant }: LedgerCall): SqlRow[] =>
  book.all(
    `SELECT c.id, c.name, COALESCE(p.product_count, 0) AS product_count FROM categories c
       LEFT JOIN (
         SELECT category_id, COUNT(*) AS product_count FROM products WHERE sync_state <> 'deleted' GROUP BY category_id
       ) p ON p.category_id = c.id
     WHERE c.tenant_id = ? AND c.sync_state <> 'deleted' ORDER BY c.name COLLATE NOCASE`,
    [tenant.id],
  );

export function liveCategory({ book, tenant }: LedgerCall, id: string): SqlRow {
  const category = book.get(`${SELECT} AND c.id = ?`, [tenant.id, id]);
  return category ?? refuse(404, 'CATEGORY_NOT_FOUND', 'There is no such category.');
}

/**
 * Pass the id when renaming, so that a category doesn't collide with itself: "tea" may then become
 * "Tea".
 */
export function checkCategoryName({ book, tenant }: LedgerCall, name: string, id?: string): void {
  const other = book.get(`${SELECT} AND c.name = ? COLLATE NOCASE AND c.id <> ?`, [tenant.id, name, id ?? '']);
  if (other)
    refuse(409, 'CATEGORY_EXISTS', ['There is a category named {name} already.', { name: String(other.name) }]);
}

/** The category of that name, which is added when it isn't there. */
export function categoryNamed(call: LedgerCall, name: string): string {
  const known = findCategory(call, name);
  if (known) return known;
  // The id is made here, so it can be returned without reading the new row back.
  const categoryId = uuidv7();
  createMaster(call, 'category', categoryId, { name });
  return categoryId;
}

/** Empty when there is none of that name, perhaps not any more. */
export function findCategory({ book, tenant }: LedgerCall, name: string): string {
  // NOCASE folds ASCII letters only: "TEA" finds "Tea", but "É" doesn't find "é".
  const known = book.get(
    "SELECT id FROM categories WHERE tenant_id = ? AND name = ? COLLATE NOCASE AND sync_state <> 'deleted'",
    [tenant.id, name],
  );
  return String(known?.id ?? '');
}

export function removeCategory(call: LedgerCall, id: string): void {
  const { name, product_count } = liveCategory(call, id);
  // Deleted products aren't in this count, so they don't keep a category from being removed.
  if (Number(product_count) > 0) {
    refuse(409, 'CATEGORY_IN_USE', [
      '{name} still has items. Move them to another category first.',
      { name: String(name) },
    ]);
  }
  publishChange(call, 'category', 'DELETE', id);
}

/**
 * Ends inside its WHERE clause: callers append further conditions with AND, and the tenant's id
 * has to be the first parameter.
 */
const SELECT = `SELECT c.id, c.name, (SELECT COUNT(*) FROM products p
    WHERE p.tenant_id = c.tenant_id AND p.category_id = c.id AND p.sync_state <> 'deleted') AS product_count
  FROM categories c WHERE c.tenant_id = ? AND c.sync_state <> 'deleted'`;
