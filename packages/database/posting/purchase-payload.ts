import type { WholeRow } from '../../shared/whole.ts';
import { qtyToScaled, scaledToQty } from './exact-amounts.ts';
import { replacedPayload } from './instead.ts';
import { ifStated } from './posting.ts';
import type { PurchasePlan } from './purchase-posting.ts';
import type { PurchaseToPost } from './purchase-terms.ts';

/** What isn't always sent. */
type SentApart =
  | ('id' | 'pharmacyPolicy' | 'keepsCount' | 'replaces')
  | ('warehouseId' | 'purchaseDate' | 'currency')
  | ('taxRatePpm' | 'taxMinor');

/**
 * What the server is sent: the purchase as it was stated, from which the server calculates again, and the device's
 * figures for comparison. Members that are undefined aren't sent. Without a plan it has only the stated terms, with which
 * a repeat is compared.
 */
export function purchasePayload(purchase: PurchaseToPost, plan?: PurchasePlan): Record<string, unknown> {
  const sendsModes = Boolean(purchase.priceMode) || plan?.documentRatePpm === undefined;
  return {
    ...(plan && { id: plan.id }),
    supplier_id: purchase.supplierId || null,
    ...replacedPayload(purchase.replaces),
    ...(plan
      ? {
          warehouse_id: plan.warehouseId,
          purchase_date: plan.date,
          currency: plan.currency,
          pharmacy_policy: purchase.pharmacyPolicy ?? undefined,
          tax_rate_ppm: plan.documentRatePpm,
          keeps_count: purchase.keepsCount,
        }
      : ifStated({
          warehouse_id: purchase.warehouseId,
          purchase_date: purchase.purchaseDate,
          tax_rate_ppm: purchase.taxRatePpm,
        })),
    tax_code: purchase.taxCode ?? undefined,
    price_mode: purchase.priceMode || undefined,
    items: purchase.items.map((item, at) => ({
      ...(plan && { id: plan.lines[at]?.id }),
      product_id: item.productId,
      qty: scaledToQty(qtyToScaled(item.qty)),
      unit_cost_minor: item.unitCostMinor,
      tax_rate_ppm: item.taxRatePpm ?? undefined,
      tax_code: item.taxCode || undefined,
      ...(plan && sendsModes && { price_mode: plan.lines[at]?.priceMode }),
    })),
    ...(plan && {
      client_computed: {
        total_minor: plan.totalMinor,
        tax_minor: plan.taxMinor,
        acquisition_cost_minor: plan.acquisitionMinor,
      },
    }),
  } satisfies WholeRow<PurchaseToPost, SentApart>;
}
