import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import type { Choice } from '../../components/choices.ts';
import { taxRatePercent } from '../../services/pos-cart-values.ts';
import { taxRateOn } from '../trade/trade-line.ts';

/**
 * What a line for these goods begins with on a day: their price, and the tax that a sale would charge. An invoice charges what
 * its order says, so whoever overlooks the tax would pay it out of their own pocket.
 */
export function firstTerms(product: Choice, rates: Rows<TaxRateRow>, day: string) {
  const unit_price = String(product.selling_price_exact ?? product.selling_price);
  const rate = product.tax_class === 'zero' ? undefined : taxRateOn(rates, 'STD', day);
  return { unit_price, tax_percent: rate ? taxRatePercent(rate.rate_ppm) : '0', price_mode: rate?.mode };
}
