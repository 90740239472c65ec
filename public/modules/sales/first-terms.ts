import { priceWithoutTax } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import type { Choice } from '../../components/choices.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { taxRatePercent } from '../../services/pos-cart-values.ts';
import { pageMoney } from '../../shared/money.ts';
import { taxRateOn } from '../trade/trade-line.ts';

/**
 * What a line for these goods begins with on a day: their price, and the tax that a sale would charge. An invoice charges what
 * its order says, so whoever overlooks the tax would pay it out of their own pocket. Orders add it to the price, also where
 * the price of the goods holds it.
 */
export function firstTerms(product: Choice, rates: Rows<TaxRateRow>, currency: string, day: string) {
  const unit_price = String(product.selling_price_exact ?? product.selling_price);
  const rate = product.tax_class === 'zero' ? undefined : taxRateOn(rates, 'STD', day);
  if (!rate) return { unit_price, tax_percent: '0' };
  const tax_percent = taxRatePercent(rate.rate_ppm);
  if (rate.mode !== 'inclusive') return { unit_price, tax_percent };
  const rule = { taxRatePpm: BigInt(rate.rate_ppm), priceMode: 'inclusive' } as const;
  const net = priceWithoutTax(amountMinor(unit_price, currency, day), rule);
  return { unit_price: pageMoney().format(net, currency, day), tax_percent };
}
