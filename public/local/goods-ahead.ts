import { defaultWarehouse } from '../../packages/database/offline/frame.ts';
import { withKnownStock } from '../../packages/database/offline/frame-stock.ts';
import type { LocalBook } from '../../packages/database/open-book.ts';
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

/**
 * Posts a document with goods that are on their way into the book. Each gets its row, older than all that the server tells,
 * so that the feed replaces it; its stock counts as the page has it until the book has come to the same change.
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
  if (ahead.length === 0 || !warehouseId) return post();

  const db = book.raw();
  const { tenantId } = book.identity;
  for (const { product } of ahead) {
    if (db.get('SELECT 1 FROM products WHERE id = ?', [product.id])) continue;
    const change = { server_seq: 0, op_type: 'product:CREATE', tenant_id: tenantId } as const;
    const applied = { ...change, hlc: encodeHlc(book.hlc.now()), entity_id: product.id, payload: product };
    db.transaction(() => syncAppliers['product:CREATE']?.(db, applied));
  }
  const known = ahead.map(({ product, onHand }) => ({ productId: product.id, tenantId, warehouseId, onHand }));
  return withKnownStock(db, known, post);
}
