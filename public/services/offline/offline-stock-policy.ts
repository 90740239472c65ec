import type { LocalBook } from '../../../packages/database/open-book.ts';
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import { pharmacyCapabilityState } from '../../shared/business-capabilities.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { isDocumentId } from '../document-identity.ts';

/**
 * Registered pharmacy stock is never sold or bought without the server, which alone knows lots, expiry and recalls. The
 * server says which products these are; the device keeps its answers in the book, for one person and business.
 */
export interface OfflineStockPolicy {
  version: 1;
  tenant_id: string;
  user_id: string;
  source: typeof SOURCE;
  /** Whether the business runs the pharmacy module. A new revision makes earlier classifications void. */
  capability: { module_id: 'pharmacy'; enabled: boolean; revision: string };
  products: StockClass[];
}

export interface StockClass {
  id: string;
  classification: 'ordinary' | 'regulated';
  /** The product's version that was judged. */
  version: string;
}

/** What a sale or purchase tells the server of the rules under which it was made. */
export interface PharmacyPolicy {
  enabled: boolean;
  revision: string;
}

const SOURCE = 'canonical_pharmacy_registry';
export const MAX_CLASSIFIED = 100;

const MISSING = 'OFFLINE_STOCK_POLICY_MISSING';
const REGULATED = 'PHARMACY_CONNECTION_REQUIRED';

/** True when a document was refused because of its stock: it is kept as a draft then. */
export function isOfflineStockRefusal(error: unknown): error is ApiError {
  return error instanceof ApiError && (error.code === MISSING || error.code === REGULATED);
}

/** The refusal for want of a sure answer. */
export function stockPolicyMissing(detail: string): ApiError {
  return new ApiError(
    `${detail} Reconnect and synchronize product classifications, then review this original draft. Nothing was posted.`,
    { status: 409, code: MISSING },
  );
}

/** Fails unless the book belongs to the person who is signed in, may be kept on a device and is open. */
export function checkStockBook(book: LocalBook | null | undefined): asserts book is LocalBook {
  const identity = globalThis.ZarlenTenantSession?.context();
  if (!identity) {
    throw stockPolicyMissing(
      'Sign in to the correct business or use its authorized offline session before accessing this book.',
    );
  }
  if (!book || book.identity.tenantId !== identity.tenantId || book.identity.userId !== identity.userId) {
    throw stockPolicyMissing('The product policy does not belong to the active business and user.');
  }
  if (!fullBookAllowed(identity.role)) {
    throw new ApiError('This role requires a connection.', { status: 403, code: 'HOSTED_ACCESS_REQUIRED' });
  }
  if (globalThis.ZarlenBookLock?.locked()) throw stockPolicyMissing('Unlock this business book first.');
  book.assertUsable();
}

export type DocumentTable = 'sales' | 'purchases' | 'payments' | 'expenses' | 'journal_entries';

const STOCK_DOCUMENTS: Readonly<Record<string, DocumentTable>> = {
  offlineSale: 'sales',
  offlinePurchase: 'purchases',
};

/** Refuses a document whose stock needs the server; else gives the rules under which it may be posted, if it has any. */
export function assertOfflineStockEligibility(
  kind: string,
  body: unknown,
  book: LocalBook,
): PharmacyPolicy | undefined {
  const table = STOCK_DOCUMENTS[kind];
  if (!table) return undefined;
  checkStockBook(book);
  const products = productsOf(body);
  // What was accepted once stays accepted.
  if (products.length === 0 || (isRecord(body) && bookHolds(book, table, body.id))) return undefined;

  const capability = readPolicy(book, capabilityKey(book))?.capability;
  if (!capability) {
    throw stockPolicyMissing(
      'The Pharmacy capability selection for this business and user is unavailable or inconsistent.',
    );
  }
  const { enabled, revision } = capability;
  if (enabled) for (const id of products) checkProduct(book, id, revision);
  return { enabled, revision };
}

/** Whether the server alone can sell one of these, as far as this device knows. */
export function needsServer(products: readonly string[], book: LocalBook | null | undefined): boolean {
  if (!book) return false;
  try {
    assertOfflineStockEligibility('offlineSale', { items: products.map((product_id) => ({ product_id })) }, book);
    return false;
  } catch (error) {
    // Whatever else stands against it is said when it is posted.
    return isOfflineStockRefusal(error);
  }
}

/** How a medicine comes in: no purchase can take it. */
export const BY_LOT = '{name} is a medicine: receive it as a lot, under Pharmacy lots.';

/** The name of a medicine among the goods of a document, if this device knows of one. */
export function medicineIn(body: unknown, book: LocalBook): string | undefined {
  const { enabled = false, revision = '' } = readPolicy(book, capabilityKey(book))?.capability ?? {};
  const isMedicine = (id: string) => enabled && classOf(book, id, revision)?.classification === 'regulated';
  const id = productsOf(body).find(isMedicine);
  return id && String(book.raw().get('SELECT name FROM products WHERE id = ?', [id])?.name ?? id);
}

/** Keeps an answer of the server in the book. It doesn't store the book. */
export function cacheOfflineStockPolicy(answer: unknown, book: LocalBook): void {
  checkStockBook(book);
  const policy = readStockPolicy(answer, book);
  const db = book.raw();
  function keep(key: string, products: StockClass[]): void {
    const text = JSON.stringify({ ...policy, products });
    // Asked after every sync, and a write costs a save of the whole book.
    if (db.get('SELECT value FROM settings WHERE key = ?', [key])?.value === text) return;
    db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [key, text]);
  }
  db.transaction(() => {
    keep(capabilityKey(book), []);
    for (const product of policy.products) keep(productKey(book, product.id), [product]);
  });
}

/** Takes an answer of the server for what it says it is, or refuses it. */
export function readStockPolicy(answer: unknown, book: LocalBook): OfflineStockPolicy {
  if (!isPolicy(answer, book)) {
    throw stockPolicyMissing('The synchronized stock policy is incomplete or belongs to another session.');
  }
  const ids = new Set(answer.products.map((row) => (isStockClass(row) ? row.id : undefined)));
  if (ids.has(undefined) || ids.size !== answer.products.length) {
    throw stockPolicyMissing('A product classification is missing or contradictory.');
  }
  return answer;
}

/** True when the book has the document. */
export function bookHolds(book: LocalBook, table: DocumentTable, id: unknown): boolean {
  if (!isDocumentId(id)) return false;
  const sql = `SELECT 1 FROM ${table} WHERE id = ? AND tenant_id = ?`;
  return book.raw().get(sql, [id, book.identity.tenantId]) !== undefined;
}

function checkProduct(book: LocalBook, id: string, revision: string): void {
  const sql = 'SELECT name, base_version FROM products WHERE id = ? AND tenant_id = ?';
  const product = book.raw().get(sql, [id, book.identity.tenantId]);
  if (!product) throw stockPolicyMissing(`Product ${id} has not reached this business book.`);

  const name = product.name || id;
  const row = classOf(book, id, revision);
  if (!row) throw stockPolicyMissing(`The regulatory classification for ${name} is unavailable.`);
  if (row.classification === 'regulated') {
    throw new ApiError(
      `${name} is registered pharmacy stock. Reconnect for current country/professional review, actual lot allocation, expiry and quarantine/recall checks. This entire document must be reviewed online; nothing was posted.`,
      { status: 409, code: REGULATED },
    );
  }
  if (product.base_version !== null && String(product.base_version) !== row.version) {
    throw stockPolicyMissing(`The synchronized classification for ${name} does not match its current product version.`);
  }
}

/** What the server said of a product under these rules. */
function classOf(book: LocalBook, id: string, revision: string): StockClass | undefined {
  const { capability, products = [] } = readPolicy(book, productKey(book, id)) ?? {};
  const [row, ...others] = products;
  const isCurrent = capability?.enabled === true && capability.revision === revision;
  return isCurrent && row?.id === id && others.length === 0 ? row : undefined;
}

function productsOf(body: unknown): string[] {
  const items: unknown[] = isRecord(body) && Array.isArray(body.items) ? body.items : [];
  const ids = items.filter(isRecord).map((item) => item.product_id ?? item.productId);
  return [...new Set(ids.filter((id) => id !== undefined && id !== null).map(String))];
}

/** Whose class isn't that of their version of today. After each sale a shop with thousands of goods asks about none. */
export function unclassifiedProducts(book: LocalBook, revision: string): string[] {
  const { tenantId, userId } = book.identity;
  return book
    .raw()
    .all(
      `SELECT p.id FROM products p LEFT JOIN settings s ON s.key = json_array(?, ?, ?, p.id)
       WHERE p.tenant_id = ? AND (s.value ->> '$.capability.enabled' = 1 AND s.value ->> '$.capability.revision' = ?
         AND s.value ->> '$.products[0].version' = CAST(p.base_version AS TEXT)) IS NOT TRUE
       ORDER BY p.id`,
      [CLASS, tenantId, userId, tenantId, revision],
    )
    .map(({ id }) => String(id));
}

const CLASS = 'offline-stock-policy-v1';

const capabilityKey = ({ identity }: LocalBook) =>
  JSON.stringify(['offline-pharmacy-capability-v1', identity.tenantId, identity.userId]);

const productKey = ({ identity }: LocalBook, id: string) =>
  JSON.stringify([CLASS, identity.tenantId, identity.userId, id]);

/** A record that can't be read is as good as none. */
function readPolicy(book: LocalBook, key: string): OfflineStockPolicy | undefined {
  const row = book.raw().get('SELECT value FROM settings WHERE key = ?', [key]);
  try {
    return row && readStockPolicy(JSON.parse(String(row.value)), book);
  } catch {
    return undefined;
  }
}

function isPolicy(value: unknown, { identity }: LocalBook): value is OfflineStockPolicy {
  if (!isRecord(value) || !isRecord(value.capability)) return false;
  const { capability, products } = value;
  return (
    value.version === 1 &&
    value.tenant_id === identity.tenantId &&
    value.user_id === identity.userId &&
    value.source === SOURCE &&
    capability.module_id === 'pharmacy' &&
    typeof capability.enabled === 'boolean' &&
    typeof capability.revision === 'string' &&
    pharmacyCapabilityState([capability]) === (capability.enabled ? 'enabled' : 'disabled') &&
    Array.isArray(products) &&
    products.length <= MAX_CLASSIFIED
  );
}

const isStockClass = (row: unknown): row is StockClass =>
  isRecord(row) &&
  typeof row.id === 'string' &&
  (row.classification === 'ordinary' || row.classification === 'regulated') &&
  typeof row.version === 'string' &&
  isDigits(row.version);
