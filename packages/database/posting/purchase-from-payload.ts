/*
 * Turns an untyped pushed document into purchase terms by way of the checked accessors of
 * `readPayload`, so a member of the wrong kind throws instead of ending up in the terms. Only
 * kinds are checked here; whether the terms make sense is for `writePurchase` and the pricing to
 * decide.
 */
import type { Whole } from '../../shared/whole.ts';
import { replacedIn } from './instead.ts';
import type { PurchaseToPost } from './purchase-terms.ts';
import { readPayload } from './read-payload.ts';

/** The terms of a purchase that a device pushed: what `purchasePayload` wrote, read back. */
export function purchaseFromPayload(payload: unknown): PurchaseToPost {
  const purchase = readPayload(payload);
  // Required members that are absent become '' or 0, optional ones stay undefined. Without `items`
  // the list is empty, which `writePurchase` refuses for a new purchase.
  const items = purchase.list('items').map((line) => ({
    id: line.text('id'),
    productId: line.text('product_id') ?? '',
    qty: line.text('qty') ?? '',
    unitCostMinor: line.whole('unit_cost_minor') ?? 0,
    taxRatePpm: line.whole('tax_rate_ppm'),
    taxCode: line.text('tax_code'),
    priceMode: line.oneOf('price_mode', 'exclusive', 'inclusive'),
  }));
  // `taxMinor` isn't carried over, so `pricePurchase` has no claimed tax to compare with its own.
  return {
    id: purchase.text('id'),
    supplierId: purchase.text('supplier_id'),
    warehouseId: purchase.text('warehouse_id'),
    purchaseDate: purchase.day('purchase_date'),
    currency: purchase.text('currency'),
    taxCode: purchase.text('tax_code'),
    taxRatePpm: purchase.whole('tax_rate_ppm'),
    priceMode: purchase.oneOf('price_mode', 'exclusive', 'inclusive'),
    keepsCount: purchase.answer('keeps_count'),
    replaces: replacedIn(purchase),
    items,
  } satisfies Whole<PurchaseToPost, 'taxMinor' | 'pharmacyPolicy'>;
}
