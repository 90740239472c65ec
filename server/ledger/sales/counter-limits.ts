import { priceWithoutTax } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import { exactMoneyTimesQty, qtyToScaled } from '../../../packages/database/offline/frame-amounts.ts';
import { priceSale } from '../../../packages/database/offline/sale-pricing.ts';
import { type OfflineSale, type ProductLine, taxCodeOf } from '../../../packages/database/offline/sale-terms.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import type { Phrase } from '../../../public/shared/fill-message.ts';
import { worksAtCounter } from '../../../public/shared/roles.ts';
import { storedSetting } from '../../business/settings.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { owedByCustomer } from '../parties.ts';
import { readGoods } from '../stock/stock-moves.ts';
import { taxRuleOn } from '../tax/tax-rates.ts';

const DEFAULT_DISCOUNT_BPS = 1000;
/** For so long a till may go on selling at a price that it shows and that has been raised since. */
const OLD_PRICE_MS = 24 * 60 * 60 * 1000;

/** Holds whoever sells at the counter to the business's limits, from wherever the sale comes. `hlc` is that of the device that sold. */
export function checkCounterLimits(call: LedgerCall, sale: OfflineSale, hlc?: string): void {
  if (!worksAtCounter(call.session?.role)) return;
  const { subtotalMinor, discountMinor, lines } = priceSale(sale);
  const soldAt = decodeHlc(hlc ?? '')?.physical ?? call.now.getTime();
  // A lower price is a discount, too.
  const lowered = sum((sale.items ?? []).map((line) => BigInt(belowPrice(call, sale, line, soldAt))));
  // A discount is given on the prices that people read, also where these hold their tax.
  const atPrices = sum(lines.map((line) => BigInt(line.subtotalMinor))) + lowered;
  const maxBps = Number(storedSetting(call.book, 'counter_max_discount_bps') ?? DEFAULT_DISCOUNT_BPS);
  if ((BigInt(discountMinor) + lowered) * 10_000n > atPrices * BigInt(maxBps)) {
    refuse(409, 'DISCOUNT_LIMIT', [
      'You may give a discount of up to {percent} per cent. Ask a manager for more.',
      { percent: String(maxBps / 100) },
    ]);
  }
  if (storedSetting(call.book, 'counter_allow_below_cost') === 'true') return;
  let costMinor = 0;
  for (const { productId, qty, unitPriceMinor, ...line } of sale.items ?? []) {
    const { name, unitCostMinor } = readGoods(call, productId);
    const price = priceWithoutTax(BigInt(unitPriceMinor), {
      taxRatePpm: BigInt(line.taxRatePpm ?? sale.taxRatePpm ?? 0),
      priceMode: line.priceMode ?? sale.priceMode ?? undefined,
    });
    if (price < unitCostMinor) belowCost(['{name} would be sold below its cost. Ask a manager to sell it.', { name }]);
    costMinor += exactMoneyTimesQty(unitCostMinor, qtyToScaled(qty));
  }
  if (subtotalMinor - discountMinor < costMinor)
    belowCost('This bill would be sold below its cost. Ask a manager to sell it.');
}

/** What the goods of a line would come to more at their own price. */
function belowPrice(call: LedgerCall, sale: OfflineSale, line: ProductLine, soldAt: number): number {
  const own = priceAt(call, line.productId, soldAt);
  if (own <= line.unitPriceMinor) return 0;
  // What was agreed before prices held their tax, or after, has it on top.
  const rule = taxRuleOn(call, taxCodeOf(sale, line), sale.saleDate ?? call.today);
  const isWithoutTax = rule?.mode === 'inclusive' && (line.priceMode ?? sale.priceMode) !== 'inclusive';
  const terms = { taxRatePpm: BigInt(Number(rule?.rate_ppm ?? 0)), priceMode: 'inclusive' as const };
  const less = (isWithoutTax ? Number(priceWithoutTax(BigInt(own), terms)) : own) - line.unitPriceMinor;
  return less > 0 ? exactMoneyTimesQty(less, qtyToScaled(line.qty)) : 0;
}

/** The lowest price that a product had shortly before it was sold. */
function priceAt({ book, tenant }: LedgerCall, productId: string, soldAt: number): number {
  const { price } =
    book.get(
      `SELECT MIN(price) AS price FROM (
         SELECT selling_price_minor AS price FROM products WHERE id = ?1 AND tenant_id = ?2
         UNION ALL
         SELECT CAST(json_extract(payload, '$.selling_price_minor') AS INTEGER) FROM server_feed
         WHERE kind = 'product' AND entity_id = ?1 AND seq >= COALESCE(
           (SELECT MAX(seq) FROM server_feed WHERE kind = 'product' AND entity_id = ?1 AND received_at <= ?3), 0))`,
      [productId, tenant.id, new Date(soldAt - OLD_PRICE_MS).toISOString()],
    ) ?? {};
  return Number(price ?? 0);
}

/** A customer gets no more credit at the counter than the owner's own till gives. */
export function checkCounterCredit(call: LedgerCall, customerId: string | null | undefined, owedMinor: number): void {
  if (!customerId || !worksAtCounter(call.session?.role)) return;
  const owed = BigInt(owedMinor);
  const limit = BigInt(String(findMaster(call, 'party', customerId)?.credit_limit_minor ?? 0));
  if (owed <= 0n || owedByCustomer(call, customerId) + owed <= limit) return;
  refuse(
    409,
    'CREDIT_LIMIT',
    limit === 0n
      ? 'This customer has no credit limit set. Set one on the customer to sell on account, or take payment.'
      : 'Credit limit exceeded — take payment, or ask a manager',
  );
}

const belowCost = (phrase: Phrase): never => refuse(409, 'BELOW_COST', phrase);
