import type { LocalBook } from '../../packages/database/open-book.ts';
import { defaultWarehouse } from '../../packages/database/posting/posting.ts';
import { withKnownStock } from '../../packages/database/posting/stock-on-hand.ts';
import { encodeHlc } from '../../packages/shared/hlc.ts';
import { syncAppliers } from '../../packages/sync/appliers/sync-appliers.ts';

/** An item that the page knows better than the device book, to which the download hasn't come yet. */
export interface GoodsAhead {
  /** What the book needs to know of the product until the server's own record replaces it. */
  readonly product: { readonly id: string; readonly [field: string]: unknown };
  /** What this till may sell of it, in ten-thousandths. */
  readonly onHand: bigint;
  /** The latest change of the server that this is made of. */
  readonly upto: number;
}

/** The first download hasn't yet brought what every document needs, of which the location comes last. */
export const awaitsBusiness = (book: LocalBook): boolean => !defaultWarehouse(book);

/**
 * Posts a document with goods that are on their way into the book, and from a location that is. Each gets its row, older than
 * all that the server tells, so that the feed replaces it; the stock counts as the page has it until the book has come to the
 * same change.
 */
export function withGoodsAhead<Result>(
  book: LocalBook,
  goods: readonly GoodsAhead[],
  warehouse: string | null,
  post: () => Result,
): Result {
  const reached = book.cursor();
  const ahead = goods.filter(({ upto }) => reached < upto);
  const warehouseId = warehouse ?? defaultWarehouse(book);
  const db = book.raw();
  const { tenantId } = book.identity;

  function bring(kind: 'product' | 'warehouse', record: GoodsAhead['product']): void {
    if (db.get(`SELECT 1 FROM ${kind}s WHERE id = ?`, [record.id])) return;
    const type = `${kind}:CREATE` as const;
    const change = { server_seq: 0, op_type: type, tenant_id: tenantId, entity_id: record.id, payload: record };
    db.transaction(() => syncAppliers[type]?.(db, { ...change, hlc: encodeHlc(book.hlc.now()) }));
  }

  if (warehouse) bring('warehouse', { id: warehouse, code: warehouse, name: warehouse });
  if (ahead.length === 0 || !warehouseId) return post();
  for (const { product } of ahead) bring('product', product);
  const known = ahead.map(({ product, onHand }) => ({ productId: product.id, warehouseId, onHand }));
  return withKnownStock(db, known, post);
}
