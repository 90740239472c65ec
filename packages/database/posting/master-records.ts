import { offlineSalesKeys } from '../../accounting-core/offline-sales-context.ts';
import { type ContactField, ofContacts } from '../../shared/contact-fields.ts';
import { decodeHlc } from '../../shared/hlc.ts';
import { type ItemField, ofItemTexts } from '../../shared/item-fields.ts';
import { insert } from '../insert.ts';
import type { LocalBook, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SqliteLike, SqlRow, SqlValue } from '../sqlite-like.ts';
import { exactMinorInput, exactToNumber, qtyToScaled, scaledToQty } from './exact-amounts.ts';
import { adoptDocumentId, devicePosting, resolveOfflineCurrency } from './posting.ts';

/** A customer or supplier. An edit keeps what it doesn't name and clears what is null. */
export interface PartyToKeep extends Partial<Record<ContactField, string | null | undefined>> {
  /** Minted and written back when absent. */
  id?: string | null | undefined;
  /** Can't be changed later, and neither can the currency. */
  partyType: 'customer' | 'supplier';
  /** A new record needs one. */
  name?: string | undefined;
  currency?: string | null | undefined;
}

/** A product. An edit keeps what it doesn't name and clears what is null. */
export interface ProductToKeep extends Partial<Record<ItemField, string | null | undefined>> {
  /** Minted and written back when absent. */
  id?: string | null | undefined;
  sku: string;
  /** A new record needs one. */
  name?: string | undefined;
  /** Whole minor units, as a number or as text. */
  sellingPriceMinor?: number | string | null | undefined;
  costPriceMinor?: number | string | null | undefined;
  reorderLevel?: string | number | null | undefined;
  /** The product's currency. This and the fields below it can't be changed later. */
  currency?: string | null | undefined;
  /** True when absent. */
  trackStock?: boolean | null | undefined;
  /** "FIFO" when absent. */
  costingMethod?: string | null | undefined;
  /** The product may be sold before anybody has entered what there is of it. */
  sellsUncounted?: boolean;
}

/** Adds a customer or supplier on this device, or edits one. */
export function offlineUpsertParty(local: LocalBook, party: PartyToKeep): OutboxOperation {
  const id = adoptDocumentId(party);
  const stored = findOwn(local, 'parties', id, 'customer or supplier');
  const currency = resolveOfflineCurrency(local, party.currency);
  const fields = { display_name: party.name, ...ofContacts((field) => party[field]) };
  const { signed, stamps } = stampEdit(local, stored, fields);
  const record: SqlRow = { party_type: party.partyType, currency, ...stored, ...given(fields) };
  return local.mutate({
    entityType: 'party',
    entityId: id,
    operationType: stored ? 'UPDATE' : 'CREATE',
    payload: {
      id,
      party_type: record.party_type,
      display_name: record.display_name,
      ...ofContacts((field) => record[field] ?? null),
      currency: record.currency,
      field_hlc: stamps,
    },
    apply(db) {
      const row = { ...given(fields), ...signed, field_hlc: JSON.stringify(stamps) };
      if (stored) update(db, 'parties', id, row);
      else insert(db, 'parties', { id, party_type: party.partyType, currency, ...row });
    },
  });
}

/** Adds a product on this device, or edits one. */
export function offlineUpsertProduct(local: LocalBook, product: ProductToKeep): OutboxOperation {
  const { sku, reorderLevel } = product;
  if (!sku?.trim()) {
    throw new OutboxError(
      'MISSING_SKU',
      'A product needs a SKU. It is the natural key the server merges on when two devices create the same item offline; without one they cannot be reconciled and the outbox jams on a duplicate.',
    );
  }
  const id = adoptDocumentId(product);
  const stored = findOwn(local, 'products', id, 'product');
  const currency = resolveOfflineCurrency(local, product.currency);
  const fields = {
    name: product.name,
    ...ofItemTexts((field) => product[field]),
    selling_price_minor: price(product.sellingPriceMinor, "A product's selling price"),
    cost_price_minor: price(product.costPriceMinor, "A product's cost price"),
  };
  const reorderScaled =
    reorderLevel == null ? reorderLevel : exactToNumber(qtyToScaled(reorderLevel), "A product's reorder level");
  const { signed, stamps } = stampEdit(local, stored, { ...fields, reorder_level: reorderLevel });
  const negative_stock = product.sellsUncounted ? 'allow' : 'deny';
  const record: SqlRow = { currency, ...stored, ...given(fields) };
  return local.mutate({
    entityType: 'product',
    entityId: id,
    operationType: stored ? 'UPDATE' : 'CREATE',
    payload: {
      id,
      sku,
      name: record.name,
      ...ofItemTexts((field) => record[field] ?? null),
      selling_price_minor: record.selling_price_minor ?? 0,
      cost_price_minor: record.cost_price_minor ?? 0,
      reorder_level: reorderLevel === undefined ? quantityText(stored?.reorder_level_scaled) : reorderLevel,
      currency: record.currency,
      field_hlc: stamps,
      base_version: stored?.base_version ?? undefined,
      ...(!stored && product.sellsUncounted && { negative_stock }),
    },
    apply(db) {
      const edited = given({ ...fields, reorder_level_scaled: reorderScaled });
      const row = { sku, ...edited, ...signed, field_hlc: JSON.stringify(stamps) };
      if (stored) return update(db, 'products', id, row);
      const track_stock = product.trackStock === false ? 0 : 1;
      const costing_method = product.costingMethod || 'FIFO';
      insert(db, 'products', { id, currency, track_stock, costing_method, negative_stock, ...row });
      // The forms for sales read this setting. A new product has the standard tax class.
      db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [
        offlineSalesKeys.product(local.identity.tenantId, id),
        JSON.stringify({ tax_class: 'standard', unit: '' }),
      ]);
    },
  });
}

/** Takes a product out of use on this device, or with `active` back into it. */
export function offlineArchiveProduct(
  local: LocalBook,
  { id, active }: { id: string; active?: boolean | null | undefined },
): OutboxOperation {
  if (!id) throw new OutboxError('MISSING_ID', 'Archiving a product needs the product id.');
  const product = local
    .raw()
    .get('SELECT * FROM products WHERE id = ? AND tenant_id = ?', [id, local.identity.tenantId]);
  if (!product) {
    throw new OutboxError('PRODUCT_NOT_FOUND', 'That product is not on this device, so there is nothing to archive.');
  }
  const isActive = active === true;
  const { signed, stamps } = stampEdit(local, product, { active: isActive ? 1 : 0 });
  return local.mutate({
    entityType: 'product',
    entityId: id,
    operationType: 'UPDATE',
    payload: {
      id,
      sku: product.sku,
      name: product.name,
      active: isActive,
      field_hlc: stamps,
      base_version: product.base_version ?? undefined,
    },
    apply: (db) =>
      update(db, 'products', id, {
        active: isActive ? 1 : 0,
        field_hlc: JSON.stringify(stamps),
        sync_state: signed.sync_state,
      }),
  });
}

type Fields = Readonly<Record<string, SqlValue | undefined>>;

const given = (fields: Fields): Record<string, SqlValue> =>
  Object.fromEntries(Object.entries(fields).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])));

/** The record as the book has it; none when it is new. */
function findOwn(local: LocalBook, table: 'parties' | 'products', id: string, what: string): SqlRow | undefined {
  const stored = local.raw().get(`SELECT * FROM ${table} WHERE id = ?`, [id]);
  if (stored && stored.tenant_id !== local.identity.tenantId) {
    throw new OutboxError('TENANT_MISMATCH', `The retained ${what} needs an ownership review before editing`);
  }
  return stored;
}

/** Signs an edit. Each field keeps the stamp of its last edit, so that those of several devices can be merged. */
function stampEdit(local: LocalBook, stored: SqlRow | undefined, fields: Fields) {
  const before: Record<string, string> = stored ? JSON.parse(String(stored.field_hlc)) : {};
  const edited = Object.keys(stored ? given(fields) : fields);
  for (const name of edited) {
    // The new stamp must be later than the one that it replaces, even if this device's clock is slow.
    const replaced = decodeHlc(before[name] ?? '');
    if (replaced) local.hlc.resumeAfter(replaced);
  }
  const signed = devicePosting(local).sign();
  return { signed, stamps: { ...before, ...Object.fromEntries(edited.map((name) => [name, signed.hlc])) } };
}

function update(db: SqliteLike, table: 'parties' | 'products', id: string, row: Record<string, SqlValue>): void {
  const columns = Object.keys(row);
  db.run(`UPDATE ${table} SET ${columns.map((column) => `${column} = ?`).join(', ')} WHERE id = ?`, [
    ...Object.values(row),
    id,
  ]);
}

const price = (value: number | string | null | undefined, what: string) =>
  value === undefined ? undefined : exactMinorInput(value, what);

const quantityText = (scaled: SqlValue | undefined) => (scaled == null ? null : scaledToQty(BigInt(String(scaled))));
