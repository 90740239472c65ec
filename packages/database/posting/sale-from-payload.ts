/*
 * Rebuilds the terms of a sale from a pushed document, with the kind of each member checked by
 * `readPayload` as it is read. Goods and service lines share `lineTerms`, which also fills in a
 * missing tax rate where the document allows it. The receipt is put together from payment members
 * that lie at the top level of the document.
 */
import { WAYS_TO_PAY } from '../../accounting-core/ways-to-pay.ts';
import type { Whole } from '../../shared/whole.ts';
import { replacedIn } from './instead.ts';
import { type PayloadReader, readPayload } from './read-payload.ts';
import type { SaleToPost } from './sale-terms.ts';

/**
 * The terms of a sale that a device pushed: what `salePayload` wrote, read back, so that the server posts the same
 * figures. `rateOf` gives the rate of a tax code on a day: a plain sale names only the codes of its lines.
 */
export function saleFromPayload(
  payload: unknown,
  rateOf: (taxCode: string, date: string | undefined) => number | undefined,
): SaleToPost {
  const sale = readPayload(payload);
  const version = sale.whole('calculation_version');
  // Read once for two uses: the sale's own date and the day for which `rateOf` is asked. It may be
  // undefined, so `rateOf` has to cope with that.
  const date = sale.day('sale_date');

  // A rate that was sent wins, even 0. Otherwise `rateOf` is asked, but only for a line with a
  // code in a document without a calculation version. A line with code "STD" and no rate gets
  // 100000 if `rateOf` says so; with version 2 its rate stays undefined, for the writer to deal
  // with.
  const lineTerms = (line: PayloadReader) => {
    const taxCode = line.text('tax_code');
    const ratePpm = line.whole('tax_rate_ppm');
    return {
      id: line.text('id'),
      qty: line.text('qty') ?? '',
      unitPriceMinor: line.whole('unit_price_minor') ?? 0,
      discountMinor: line.whole('discount_minor'),
      priceMode: line.oneOf('price_mode', 'exclusive', 'inclusive'),
      taxCode,
      taxRatePpm: ratePpm ?? (taxCode && version === undefined ? rateOf(taxCode, date) : undefined),
    };
  };
  // Both members are needed for a receipt. An amount of 0 still makes one, because only undefined
  // counts as missing. Without a receipt `payment_splits` isn't read at all, so even a malformed
  // one goes unnoticed.
  const paymentId = sale.text('payment_id');
  const received = sale.whole('amount_received_minor');

  // Unlike a purchase, a sale keeps the tax that the document claims.
  return {
    id: sale.text('id'),
    // The writer refuses any other version.
    calculationVersion: version as 2 | undefined,
    currency: sale.text('currency'),
    saleDate: date,
    customerId: sale.text('customer_id'),
    paymentMethod: sale.oneOf('payment_method', ...WAYS_TO_PAY),
    cashAccountId: sale.text('cash_account_id'),
    warehouseId: sale.text('warehouse_id'),
    notes: sale.text('notes'),
    dueDate: sale.day('due_date'),
    discountMinor: sale.whole('discount_minor'),
    taxRatePpm: sale.whole('tax_rate_ppm'),
    taxCode: sale.text('tax_code'),
    priceMode: sale.oneOf('price_mode', 'exclusive', 'inclusive'),
    taxMinor: sale.whole('tax_minor'),
    keepsCount: sale.answer('keeps_count'),
    replaces: replacedIn(sale),
    items: sale.list('items').map((line) => ({ ...lineTerms(line), productId: line.text('product_id') ?? '' })),
    serviceLines: sale.list('service_items').map((line) => ({
      ...lineTerms(line),
      serviceId: line.text('service_id') ?? '',
      description: line.text('description'),
      revenueAccountId: line.text('revenue_account_id'),
    })),
    receipt:
      paymentId === undefined || received === undefined
        ? undefined
        : {
            id: paymentId,
            amountMinor: received,
            splits: sale.list('payment_splits').map((source) => ({
              id: source.text('id') ?? '',
              amountMinor: source.whole('amount_minor') ?? 0,
              method: source.oneOf('payment_method', ...WAYS_TO_PAY) ?? 'cash',
              cashAccountId: source.text('cash_account_id') ?? '',
            })),
          },
  } satisfies Whole<SaleToPost, 'hasLineDiscounts' | 'pharmacyPolicy'>;
}
