/*
 * Calculates the figures of a sale with one of two calculators and brings both results into one
 * shape. The document calculation serves version 2 and sales with discounts on lines, the plain
 * one serves the rest. The results are BigInt and are turned into plain numbers only after the
 * choice of tax and total. Checking a tax claimed for the whole sale is a separate step that needs
 * the finished figures.
 */
import { calculateSale } from '../../accounting-core/calculators/sale.ts';
import { calculateSaleDocument } from '../../accounting-core/calculators/sale-document.ts';
import { OutboxError } from '../outbox-error.ts';
import { exactMinorInput, exactToNumber } from './exact-amounts.ts';
import { hasLineRates, isStated, linesOf, type SaleToPost } from './sale-terms.ts';

/** A sale's figures as they are posted. */
export interface PricedSale {
  subtotalMinor: number;
  discountMinor: number;
  taxMinor: number;
  totalMinor: number;
  /** The lines in the order of `linesOf`. */
  lines: PricedLine[];
}

export interface PricedLine {
  qtyScaled: bigint;
  /** Quantity times price. */
  subtotalMinor: number;
  /** What is left of it after all discounts, without tax. */
  netMinor: bigint;
  /**
   * The calculated tax of this line. An amount that is stated for the whole sale isn't spread over
   * the lines.
   */
  taxMinor: number;
  /** The line's weight in the revenue. */
  revenueWeight: bigint;
}

/** Prices a sale by the calculation that it asks for. A tax that it claims must be the calculated one. */
export function priceSale(sale: SaleToPost): PricedSale {
  const calculated = sale.calculationVersion === 2 || sale.hasLineDiscounts ? priceDocument(sale) : pricePlain(sale);
  const subtotalMinor = exactToNumber(calculated.subtotalMinor, 'A sale subtotal');
  const discountMinor = exactToNumber(calculated.discountMinor, 'A sale discount');
  const calculatedTax = exactToNumber(calculated.taxMinor, 'A sale tax');
  const isRated = isStated(sale.taxRatePpm) || hasLineRates(sale);
  // A stated amount becomes the tax only when neither the sale nor a line has a rate. Otherwise
  // the calculated tax stands, and the amount is merely a claim for `checkClaimedTax`.
  const taxMinor =
    isRated || !isStated(sale.taxMinor) ? calculatedTax : exactMinorInput(sale.taxMinor, "A sale's declared tax");
  // The total swaps the calculated tax for the chosen one. Goods of 1000 with a calculated tax of
  // 0 and a declared tax of 80 come to 1000 - 0 + 80 = 1080.
  return {
    subtotalMinor,
    discountMinor,
    taxMinor,
    totalMinor: exactToNumber(calculated.totalMinor - calculated.taxMinor + BigInt(taxMinor), 'A sale total'),
    lines: calculated.lines.map((line, at) => ({
      ...line,
      subtotalMinor: exactToNumber(line.subtotalMinor, `Line ${at + 1} subtotal`),
      taxMinor: exactToNumber(line.taxMinor, `Line ${at + 1} tax`),
    })),
  };
}

/** Refuses a stated document tax that the rates of the sale contradict. */
export function checkClaimedTax(sale: SaleToPost, { taxMinor }: PricedSale): void {
  if (!isStated(sale.taxMinor)) return;
  // Even an amount that equals the sum of the line taxes is refused here.
  if (hasLineRates(sale)) {
    throw new OutboxError(
      'AMBIGUOUS_TAX',
      'Use document tax or line tax, not both: this sale declares a document tax amount while its lines carry their own rates, and the server adds the two.',
    );
  }
  // Without any rate the stated amount is itself the tax, so there is nothing to compare it with.
  if (isStated(sale.taxRatePpm) && sale.taxMinor !== taxMinor) {
    throw new OutboxError('TAX_MISMATCH', `Claimed tax ${sale.taxMinor} does not match canonical tax ${taxMinor}`);
  }
}

function pricePlain(sale: SaleToPost) {
  const totals = calculateSale({
    discountMinor: sale.discountMinor,
    taxRatePpm: sale.taxRatePpm,
    lines: linesOf(sale).map(({ qty, unitPriceMinor, taxRatePpm }) => ({
      quantity: String(qty),
      unitPriceMinor,
      taxRatePpm,
    })),
  });
  // The weight is the amount before discount, since this calculation is given only a discount on
  // the whole sale, which falls on the lines in proportion.
  return {
    ...totals,
    lines: totals.lines.map(({ quantityScaled, subtotalMinor, taxableMinor, taxMinor }) => ({
      qtyScaled: quantityScaled,
      subtotalMinor,
      netMinor: taxableMinor,
      taxMinor,
      revenueWeight: subtotalMinor,
    })),
  };
}

function priceDocument(sale: SaleToPost) {
  // A tax that is stated by itself needs no rate.
  const isUnrated = sale.calculationVersion !== 2 && !isStated(sale.taxRatePpm) && !hasLineRates(sale);
  // The zero rate is only for sales outside version 2. A version 2 sale without a rate passes its
  // undefined rate on to the calculator.
  const totals = calculateSaleDocument({
    discountMinor: exact(sale.discountMinor, 'A sale discount'),
    ...taxRule(isUnrated ? { taxRatePpm: 0 } : sale),
    lines: linesOf(sale).map((line, at) => ({
      quantity: String(line.qty),
      unitPriceMinor: exact(line.unitPriceMinor, `Line ${at + 1} price`),
      discountMinor: exact(line.discountMinor, `Line ${at + 1} discount`),
      ...taxRule(line),
    })),
  });
  // Here the weight is the net amount: lines may have discounts of their own, and a heavily
  // discounted line must draw less of the revenue.
  return {
    ...totals,
    lines: totals.lines.map(({ quantityScaled, subtotalMinor, taxMinor, netMinor }) => ({
      qtyScaled: quantityScaled,
      subtotalMinor,
      netMinor,
      taxMinor,
      revenueWeight: netMinor,
    })),
  };
}

/**
 * A rate of 0 is a stated rate and is passed on as such; only a missing one stays undefined.
 */
const taxRule = ({ taxRatePpm, priceMode }: Pick<SaleToPost, 'taxRatePpm' | 'priceMode'>) => ({
  taxRatePpm: isStated(taxRatePpm) ? exact(taxRatePpm, 'A tax rate') : undefined,
  priceMode: priceMode ?? undefined,
});

/**
 * The input check comes first because `BigInt` throws its own error on a fraction, without saying
 * which value was wrong.
 */
const exact = (value: unknown, what: string) => BigInt(exactMinorInput(value, what));
