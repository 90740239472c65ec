import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { enabledModules } from '../business/modules.ts';
import { list, Misfit, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, get, type Reader } from '../http/route.ts';
import { dataEpoch } from '../ledger/sync/epoch.ts';
import type { Migration } from '../store/migrations.ts';

/**
 * Which products a device may sell and buy without a connection. Medicines are bound to lots, expiry and recalls, which
 * only the server knows for certain.
 */
const MAX_PRODUCTS = 100;

const productIds: Reader<string[]> = (value) => {
  const ids = list(text(100, { min: 1 }), { max: MAX_PRODUCTS })(text(10_000)(value).split(','));
  if (new Set(ids).size < ids.length) throw new Misfit('must name each product once');
  return ids;
};

export default defineRoutes(
  get('/offline-stock-policy', { query: record({ product_ids: optional(productIds) }) }, (call) => ({
    version: 1,
    tenant_id: call.tenant.id,
    user_id: call.session.personId,
    source: 'canonical_pharmacy_registry',
    capability: {
      module_id: 'pharmacy',
      enabled: enabledModules(call.book).includes('pharmacy'),
      revision: selectionRevision(call.book),
    },
    products: (call.query.product_ids ?? []).map((id) => classify(call, id)),
  })),
);

/** Changes with every change of the business's modules, and with a restore: versions of products come again after it. */
function selectionRevision(book: SqliteLike): string {
  const change = book.get("SELECT COALESCE(MAX(seq), 0) AS seq FROM server_audit WHERE entity_type = 'module'");
  return `${dataEpoch({ book })}.${change?.seq}`;
}

/** What isn't in the registry is ordinary; so is a product that only the asking device has yet. */
function classify({ book, tenant }: Call, id: string) {
  const product = book.get(
    `SELECT p.base_version AS version, r.product_id AS registered
     FROM products p LEFT JOIN server_regulated_products r ON r.product_id = p.id
     WHERE p.id = ? AND p.tenant_id = ?`,
    [id, tenant.id],
  );
  return {
    id,
    classification: product?.registered ? 'regulated' : 'ordinary',
    version: String(product ? (product.version ?? 1) : 0),
  };
}

export const migrations: readonly Migration[] = [
  {
    id: '2026-12-26 regulated products',
    sql: `
      -- The products of the pharmacy's registry. Registering a medicine adds its product here.
      CREATE TABLE server_regulated_products (
        product_id TEXT PRIMARY KEY REFERENCES products (id) ON DELETE CASCADE
      ) WITHOUT ROWID;`,
  },
];
