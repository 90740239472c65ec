import { priceWithoutTax } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import { exactMoneyTimesQty, qtyToScaled } from '../../../packages/database/posting/exact-amounts.ts';
import { priceSale } from '../../../packages/database/posting/sale-pricing.ts';
import {
  linesOf,
  type ProductLine,
  type SaleToPost,
  type ServiceLine,
  taxCodeOf,
} from '../../../packages/database/posting/sale-terms.ts';
import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { Phrase } from '../../../public/shared/fill-message.ts';
import { overLimitAtCounter, USUAL_DISCOUNT_BPS, worksAtCounter } from '../../../public/shared/roles.ts';
import { storedSetting } from '../../business/settings.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { owedByCustomer } from '../parties.ts';
import { readGoods } from '../stock/stock-moves.ts';
import { OF_RECORD, readTold } from '../sync/told.ts';
import { taxRuleOn } from '../tax/tax-rates.ts';

/**
 * Holds whoever sells at the counter to the business's limits, where they name the prices: in a sale or a customer's order. Bills
 * for what was agreed on before are asked only where something more comes off. A new lower price is a discount, too. The owner's till
 * has the same limits for discounts and costs in `counter-policy.ts`.
 */
export function checkCounterLimits(call: LedgerCall, sale: SaleToPost, hasNewPrices: boolean): void {
  if (!worksAtCounter(call.session?.role)) return;
  const { discountMinor, lines } = priceSale(sale);
  const typed = hasNewPrices ? linesOf(sale) : [];
  const lowered = sum(typed.map((line) => BigInt(belowPrice(call, line, sale))));
  // A discount is given on the prices that people read, also where these hold their tax.
  const atPrices = sum(lines.map((line) => BigInt(line.subtotalMinor))) + lowered;
  checkCounterDiscount(call, { discount: BigInt(discountMinor) + lowered, atPrices, isLowered: lowered > 0n });
  checkCosts(call, sale);
}

/**
 * Refuses a discount above what the business allows at the counter. Only the proportion of both amounts matters, so they may be
 * counted in any unit that they share.
 */
export function checkCounterDiscount(
  call: LedgerCall,
  { discount, atPrices, isLowered }: { discount: bigint; atPrices: bigint; isLowered?: boolean },
): void {
  const maxBps = Number(storedSetting(call.book, 'counter_max_discount_bps') ?? USUAL_DISCOUNT_BPS);
  if (discount * 10_000n <= atPrices * BigInt(maxBps)) return;
  refuse(409, 'DISCOUNT_LIMIT', [
    isLowered
      ? 'A lower price counts as a discount, and you may give up to {percent} per cent. For more, a manager enters this sale on their own device.'
      : 'You may give a discount of up to {percent} per cent. For more, a manager enters this sale on their own device.',
    { percent: String(maxBps / 100) },
  ]);
}

function checkCosts(call: LedgerCall, sale: SaleToPost): void {
  if (storedSetting(call.book, 'counter_allow_below_cost') === 'true') return;
  const { subtotalMinor, discountMinor } = priceSale(sale);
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

/** What a line would come to more at the usual price of its goods or its service. */
function belowPrice(call: LedgerCall, line: ProductLine | ServiceLine, sale: SaleToPost): number {
  const date = sale.saleDate ?? call.today;
  const since = calendarShift(date, -1);
  const usual =
    'productId' in line ? lowestPrice(call, line.productId, since) : lowestRate(call, line.serviceId, since);
  const isWithTax = (line.priceMode ?? sale.priceMode) === 'inclusive';
  const less = (isWithTax ? usual : withoutTax(call, usual, taxCodeOf(sale, line), date)) - line.unitPriceMinor;
  return less > 0 ? exactMoneyTimesQty(less, qtyToScaled(line.qty)) : 0;
}

/** A price of the business's lists as orders keep theirs. */
export function withoutTax(call: LedgerCall, listed: number, taxCode: string, date: string): number {
  const rule = taxRuleOn(call, taxCode, date);
  if (rule?.mode !== 'inclusive') return listed;
  return Number(priceWithoutTax(BigInt(listed), { taxRatePpm: BigInt(rule.rate_ppm), priceMode: rule.mode }));
}

/**
 * The lowest price that a product had since that day. A till may show one that has been raised meanwhile, and a sale without an
 * answer, or from a pile of paper, comes later than it was made.
 */
function lowestPrice(call: LedgerCall, productId: string, since: string): number {
  const told = call.book.all(
    `SELECT entity_id, payload FROM server_feed
     WHERE ${OF_RECORD} = 'product' AND entity_id = ?1 AND seq >= COALESCE(
       (SELECT MAX(seq) FROM server_feed
        WHERE ${OF_RECORD} = 'product' AND entity_id = ?1 AND received_at <= ?2), 0)`,
    [productId, since],
  );
  const prices = told.map((row) => Number(readTold(call, row).selling_price_minor ?? Infinity));
  return Math.min(Number(findMaster(call, 'product', productId)?.selling_price_minor ?? 0), ...prices);
}

/** The same of a service. Devices get the list of services as a whole, so only the trail knows what one cost before. */
function lowestRate({ book }: LedgerCall, serviceId: string, since: string): number {
  const service = book.get('SELECT * FROM server_services WHERE id = ?', [serviceId]);
  if (!service || service.pricing_model === 'quote') return 0;
  const price = service.pricing_model === 'hourly' ? 'hourly_rate_minor' : 'price_minor';
  const before = book.all(
    `SELECT before_state ->> ?1 AS price FROM server_audit
     WHERE entity_type = 'service' AND entity_id = ?2 AND created_at >= ?3 AND before_state ->> ?1 IS NOT NULL`,
    [price, serviceId, since],
  );
  return Math.min(Number(service[price]), ...before.map((row) => Number(row.price)));
}

/** A customer gets no more credit at the counter than the owner's own till gives, which `shell-pos-money.ts` tests. */
export function checkCounterCredit(call: LedgerCall, customerId: string | null | undefined, owedMinor: number): void {
  if (!customerId || !worksAtCounter(call.session?.role)) return;
  const owed = BigInt(owedMinor);
  const limit = BigInt(String(findMaster(call, 'party', customerId)?.credit_limit_minor ?? 0));
  if (owed <= 0n || owedByCustomer(call, customerId) + owed <= limit) return;
  refuse(409, 'CREDIT_LIMIT', overLimitAtCounter(limit));
}

const belowCost = (phrase: Phrase): never => refuse(409, 'BELOW_COST', phrase);
