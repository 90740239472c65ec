import type { LocalBook } from './open-book.ts';

/**
 * Another device had entered the same product before, and the server goes on with that one. The one made here isn't offered any
 * more and gives up its code, but stays for the documents that name it: the server knows what they mean.
 */
export function retireTwin(book: LocalBook, id: string, other: string): void {
  const db = book.raw();
  const { tenantId } = book.identity;
  db.run("UPDATE products SET active = 0, sku = sku || '~' || id WHERE id = ? AND tenant_id = ? AND active = 1", [
    id,
    tenantId,
  ]);
  db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [TWIN + id, other]);
}

const TWIN = 'product-twin:';

/** Each such product, and the one that the server goes on with. */
export const TWINS = `SELECT substr(key, ${TWIN.length + 1}) AS id, value AS other FROM settings
  WHERE key >= '${TWIN}' AND key < '${TWIN}~'`;
