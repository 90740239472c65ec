/*
 * Writes the server's products, parties, accounts and warehouses to the local tables. Each applier
 * reads the payload, holds the change back while the outbox still has an edit of the same record,
 * and writes only when masterDataIsNewer lets the version through. A result of undefined means the
 * change is dealt with, even when nothing was written, and the settling wrapper then settles the
 * earlier held versions. Products do more around their upsert: they save sales facts in the
 * settings, take their SKU from another row, and bring opening stock the first time.
 */
import { isAccountCurrency, isProductTaxClass, offlineSalesKeys } from '../../accounting-core/offline-sales-context.ts';
import type { SqliteLike } from '../../database/sqlite-like.ts';
import { ofContacts } from '../../shared/contact-fields.ts';
import { ofItemTexts } from '../../shared/item-fields.ts';
import type { SyncChange } from '../wire.ts';
import {
  type Apply,
  authoritativeTenant,
  idOf,
  masterDataIsNewer,
  type Payload,
  parsePayload,
  readPayload,
  signedBy,
  upsert,
} from './change.ts';
import { addMovements, findWarehouse, movementCostMinor, receivedOn } from './document-stock.ts';
import { firstVersion, hasPendingOutbox, holdBack, keepForLater } from './held-changes.ts';
import {
  optionalText,
  requiredCurrency,
  requiredSqlInteger,
  scaleQty,
  toQtyScaled,
  toSafeSqlInteger,
  unlessOff,
} from './values.ts';

/** Products, parties, accounts and warehouses. The server's latest version counts, unless this device has an unsent edit. */

export const applyProduct: Apply = (db, change) => {
  const payload = readPayload(change, 'product', PRODUCT_FIELDS);
  const tenant_id = authoritativeTenant(change);
  const id = idOf(payload);
  const sku = optionalText(payload.sku);
  // Null when the payload has no version. In that case base_version is left out of the upserted
  // columns altogether, instead of being sent as null.
  const version = toSafeSqlInteger(payload.version, 'Product version');
  // The whole row is read before the outbox check, so a bad price or currency throws even for a
  // change that would have been held back or dropped. A reorder level of "2.5" becomes 25000 at
  // scale 4, and a missing one stays null.
  const product = {
    id,
    tenant_id,
    sku,
    name: optionalText(payload.name),
    ...ofItemTexts((field) => optionalText(payload[field])),
    category_id: optionalText(payload.category_id),
    unit_id: optionalText(payload.unit_id),
    selling_price_minor: requiredSqlInteger(payload.selling_price_minor, 'Product selling price'),
    cost_price_minor: requiredSqlInteger(payload.cost_price_minor, 'Product cost price'),
    currency: requiredCurrency(payload.currency, 'Product'),
    track_stock: unlessOff(payload.track_stock),
    costing_method: optionalText(payload.costing_method) ?? 'FIFO',
    reorder_level_scaled: scaleQty(payload.reorder_level, 4),
    negative_stock: optionalText(payload.negative_stock) ?? 'deny',
    active: unlessOff(payload.active),
    field_hlc: JSON.stringify(payload.field_hlc ?? {}),
    ...signedBy(change),
  };
  // Comes before the version check, because a newer server version would otherwise overwrite the
  // row that the unsent edit was made on.
  if (hasPendingOutbox(db, 'product', id)) return holdBack(db, change, 'pending_outbox');
  if (!masterDataIsNewer(db, 'products', id, change.server_seq)) return undefined;

  // Has to be read before the upsert. Afterwards the row exists in every case, and a new product
  // would never get its stock.
  const isKnown = db.get('SELECT 1 FROM products WHERE id = ?', [id]) !== undefined;
  // Only the first version of a product has its opening quantity.
  const { qty_on_hand } = (parsePayload(firstVersion(db, change)) ?? {}) as Payload;
  // A known product counts as 0, so later versions can't add the opening quantity again. For a new
  // one "12.5" becomes 125000, and a quantity of zero or less seeds nothing.
  const stock = isKnown ? 0 : toQtyScaled(qty_on_hand);
  const warehouseId = stock > 0 ? findWarehouse(db, tenant_id) : undefined;
  // Leaves before the first write, so neither the product nor its facts are stored without the
  // stock. The change is tried again when a warehouse has been applied.
  if (stock > 0 && !warehouseId) return keepForLater(db, change);
  // A payload without the key keeps the facts stored earlier. One that has the key, even with
  // null, goes through the validation.
  if (Object.hasOwn(payload, 'tax_class')) keepSalesFacts(db, tenant_id, id, payload);
  if (version !== null && version < 1) throw new Error('Invalid synchronized product version');
  // Runs before the upsert, so that the SKU is free when this product's row takes it.
  giveUpSku(db, tenant_id, id, sku);
  upsert(db, 'products', version === null ? product : { ...product, base_version: version });
  // A warehouse was looked up only for a new product with positive stock, so its presence stands
  // for both conditions.
  if (warehouseId) seedStock(db, change, product, { warehouseId, qty: stock });
  return undefined;
};

const PRODUCT_FIELDS = ['id', 'sku', 'name', 'selling_price_minor', 'cost_price_minor', 'currency'];

/** Stores the tax class and unit, which a sale on this device needs and the product's row doesn't have. */
function keepSalesFacts(
  db: SqliteLike,
  tenantId: string,
  id: string,
  { tax_class, has_other_rate, unit }: Payload,
): void {
  const facts = { tax_class, unit: optionalText(unit) ?? '', ...(has_other_rate === true && { has_other_rate }) };
  if (!isProductTaxClass(facts)) throw new Error('Invalid product tax classification');
  // A later version replaces the stored facts as a whole. A has_other_rate that was true before is
  // gone unless the new payload says true again.
  db.run('INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value', [
    offlineSalesKeys.product(tenantId, id),
    JSON.stringify(facts),
  ]);
}

/**
 * The server has each SKU only once, so another product with it here gets a different one: a deleted product, or one that this
 * device made while another device made the same. The server merges those two, so the one made here counts as deleted.
 */
function giveUpSku(db: SqliteLike, tenantId: string, id: string, sku: string | null): void {
  // With SKU "A1" arriving for p1, a row p2 that has "A1" becomes "A1~p2", which stays distinct
  // because of the id. Only a row without a server_seq is marked deleted; one that the server
  // knows keeps its state. A null SKU touches no row, because a comparison with NULL is never true
  // in SQL.
  db.run(
    `UPDATE products SET sku = sku || '~' || id,
       sync_state = CASE WHEN server_seq IS NULL THEN 'deleted' ELSE sync_state END
     WHERE tenant_id = ? AND sku = ? AND id <> ?`,
    [tenantId, sku, id],
  );
}

/** The stock that came with the product itself: no movement follows for it. */
function seedStock(
  db: SqliteLike,
  change: SyncChange,
  product: { readonly id: string; readonly cost_price_minor: number; readonly currency: string },
  { warehouseId, qty }: { readonly warehouseId: string; readonly qty: number },
): void {
  // The id is derived from the product, so a product has one possible seed movement, whichever
  // change brings it.
  const movement = {
    id: `seed:${product.id}`,
    product_id: product.id,
    warehouse_id: warehouseId,
    qty_delta_scaled: qty,
    unit_cost_minor: product.cost_price_minor,
    total_cost_minor: movementCostMinor(product.cost_price_minor, qty),
    currency: product.currency,
  };
  const by = {
    movement_date: receivedOn(db, change),
    movement_type: 'opening_stock',
    source_type: 'server_seed',
    source_id: product.id,
  };
  addMovements(db, change, by, [movement]);
}

export const applyParty: Apply = (db, change) => {
  const payload = readPayload(change, 'party', PARTY_FIELDS);
  const id = idOf(payload);
  // A missing credit limit or payment term is stored as null, which stays different from 0. A
  // missing opening balance throws.
  const party = {
    id,
    tenant_id: authoritativeTenant(change),
    party_type: optionalText(payload.party_type),
    display_name: optionalText(payload.display_name),
    ...ofContacts((field) => optionalText(payload[field])),
    currency: requiredCurrency(payload.currency, 'Party'),
    opening_balance_minor: requiredSqlInteger(payload.opening_balance_minor, 'Party opening balance'),
    credit_limit_minor: toSafeSqlInteger(payload.credit_limit_minor, 'Party credit limit'),
    payment_terms_days: toSafeSqlInteger(payload.payment_terms_days, 'Party payment terms'),
    archived_at: optionalText(payload.archived_at),
    field_hlc: JSON.stringify(payload.field_hlc ?? {}),
    ...signedBy(change),
  };
  if (hasPendingOutbox(db, 'party', id)) return holdBack(db, change, 'pending_outbox');
  if (masterDataIsNewer(db, 'parties', id, change.server_seq)) upsert(db, 'parties', party);
  return undefined;
};

const PARTY_FIELDS = ['id', 'party_type', 'display_name', 'opening_balance_minor', 'currency'];

export const applyAccount: Apply = (db, change) => {
  const payload = (parsePayload(change) ?? {}) as Payload;
  const tenant_id = authoritativeTenant(change);
  const id = idOf(payload);
  if (hasPendingOutbox(db, 'account', id)) return holdBack(db, change, 'pending_outbox');
  // An unknown currency becomes null here instead of throwing as it does for products and parties,
  // so the account is stored all the same.
  const currency = isAccountCurrency(payload.currency) ? payload.currency : null;
  const { server_seq } = change;
  // The update below touches only a row with exactly this server_seq and no currency yet, so an
  // older version can't supply one and an existing one is never replaced.
  if (!masterDataIsNewer(db, 'accounts', id, server_seq)) {
    // Books of earlier releases kept no currency; they get it when the same version comes again.
    db.run('UPDATE accounts SET currency = ? WHERE id = ? AND tenant_id = ? AND currency IS NULL AND server_seq = ?', [
      currency,
      id,
      tenant_id,
      server_seq,
    ]);
    return undefined;
  }

  const code = optionalText(payload.code);
  // A deleted account makes room for the one that has its code now.
  db.run(
    "UPDATE accounts SET code = code || '~' || id WHERE tenant_id = ? AND code = ? AND id <> ? AND sync_state = 'deleted'",
    [tenant_id, code, id],
  );
  // Deleted accounts have given up the code by now, so a match is an account still in use. If B
  // takes over code 1000 from A and B's change comes first, B waits until A's new version is in.
  if (db.get('SELECT 1 FROM accounts WHERE tenant_id = ? AND code = ? AND id <> ?', [tenant_id, code, id])) {
    return holdBack(db, change, 'version_mismatch');
  }
  // The two flags treat a missing value differently: is_control becomes 0, while active becomes 1.
  upsert(db, 'accounts', {
    id,
    tenant_id,
    code,
    name: optionalText(payload.name),
    type: optionalText(payload.type),
    parent_id: optionalText(payload.parent_id),
    currency,
    is_control: payload.is_control ? 1 : 0,
    active: unlessOff(payload.active),
    server_seq,
    sync_state: 'synced',
  });
  return undefined;
};

/**
 * The settling wrapper recognises this applier by identity and then retries the held changes.
 * Registering a wrapped copy in the table would stop that retry, and waiting stock would stay held
 * after its warehouse came.
 */
export const applyWarehouse: Apply = (db, change) => {
  const payload = (parsePayload(change) ?? {}) as Payload;
  const tenant_id = authoritativeTenant(change);
  const id = idOf(payload);
  if (hasPendingOutbox(db, 'warehouse', id)) return holdBack(db, change, 'pending_outbox');
  const { server_seq } = change;
  if (!masterDataIsNewer(db, 'warehouses', id, server_seq)) return undefined;
  upsert(db, 'warehouses', {
    id,
    tenant_id,
    code: optionalText(payload.code),
    name: optionalText(payload.name),
    is_default: payload.is_default ? 1 : 0,
    active: unlessOff(payload.active),
    server_seq,
    sync_state: 'synced',
  });
  return undefined;
};
