import { sum } from '../../shared/decimal.ts';
import { allocateProportionalMinor } from './allocation.ts';
import type { Quantity } from './exact-units.ts';
import { calculatePurchaseLine, type PriceMode } from './purchase-line.ts';
import { calculateSale, SaleCalculationError } from './sale.ts';

interface TaxRule {
  taxRatePpm?: bigint | undefined;
  /** "exclusive" when absent. */
  priceMode?: PriceMode | undefined;
}

export interface SaleDocumentLine extends TaxRule {
  quantity: Quantity;
  unitPriceMinor: bigint;
  discountMinor?: bigint | undefined;
}

/** Either the document has a tax rule or each of its lines has one. */
export interface SaleDocument extends TaxRule {
  lines: readonly SaleDocumentLine[];
  /** Comes off after the discounts of the lines. */
  discountMinor?: bigint | undefined;
}

export interface SaleDocumentTotals {
  /** The net amount and all discounts. */
  subtotalMinor: bigint;
  /** All discounts: those of the lines and that on the whole sale. */
  discountMinor: bigint;
  netMinor: bigint;
  taxMinor: bigint;
  totalMinor: bigint;
  lines: SaleDocumentLineTotals[];
}

export interface SaleDocumentLineTotals {
  quantityScaled: bigint;
  /** Quantity times price. */
  subtotalMinor: bigint;
  discountMinor: bigint;
  /** The line's share of the document's discount. */
  headerDiscountMinor: bigint;
  netMinor: bigint;
  taxMinor: bigint;
  totalMinor: bigint;
}

/**
 * Prices a sale of calculation version 2: discounts on lines and document, prices with or without their tax.
 * The total is never rounded to coins, so "Round off" at the till is always 0 (`quote` in `shell-calc.ts`). To round it, its entry
 * needs a line for the rest (`postSaleEntries`), papers need one (`saleSums`), and returns have to share it (`returnable.ts`).
 */
export function calculateSaleDocument(document: SaleDocument): SaleDocumentTotals {
  const { lines, discountMinor: documentDiscount = 0n } = document;
  const priced = calculateSale({
    lines: lines.map(({ quantity, unitPriceMinor, taxRatePpm }) => ({ quantity, unitPriceMinor, taxRatePpm })),
  }).lines;
  const lineDiscounts = lines.map((line) => line.discountMinor ?? 0n);
  const bases = priced.map(({ subtotalMinor }, at) => afterDiscount(subtotalMinor, lineDiscounts[at] ?? 0n));
  if (documentDiscount < 0n || documentDiscount > sum(bases)) {
    throw new SaleCalculationError('BAD_DISCOUNT', 'Document discount exceeds its remaining amount');
  }
  const documentShares = allocateProportionalMinor(documentDiscount, bases);
  const amounts = bases.map((base, at) => base - (documentShares[at] ?? 0n));
  const taxed = taxAmounts(amounts, document);

  const net = sum(taxed.map((line) => line.netMinor));
  const tax = sum(taxed.map((line) => line.taxMinor));
  const discount = documentDiscount + sum(lineDiscounts);
  return {
    subtotalMinor: net + discount,
    discountMinor: discount,
    netMinor: net,
    taxMinor: tax,
    totalMinor: net + tax,
    lines: priced.map(({ quantityScaled, subtotalMinor }, at) => {
      const { netMinor = 0n, taxMinor = 0n } = taxed[at] ?? {};
      return {
        quantityScaled,
        subtotalMinor,
        discountMinor: lineDiscounts[at] ?? 0n,
        headerDiscountMinor: documentShares[at] ?? 0n,
        netMinor,
        taxMinor,
        totalMinor: netMinor + taxMinor,
      };
    }),
  };
}

function afterDiscount(subtotal: bigint, discount: bigint): bigint {
  if (discount < 0n || discount > subtotal) {
    throw new SaleCalculationError('BAD_DISCOUNT', 'Line discount exceeds its amount');
  }
  return subtotal - discount;
}

interface TaxedAmount {
  netMinor: bigint;
  taxMinor: bigint;
}

/** Each amount by the rule of its line; or all of them together, once, by the document's rule. */
function taxAmounts(amounts: readonly bigint[], { lines, ...rule }: SaleDocument): TaxedAmount[] {
  if (lines.some((line) => line.taxRatePpm !== undefined)) {
    if (rule.taxRatePpm !== undefined) {
      throw new SaleCalculationError('AMBIGUOUS_TAX', 'Use one document rule or a rule on every line');
    }
    return amounts.map((amount, at) => taxAmount(amount, lines[at] ?? rule));
  }
  const { netMinor, taxMinor } = taxAmount(sum(amounts), rule);
  const taxes = allocateProportionalMinor(taxMinor, amounts);
  return allocateProportionalMinor(netMinor, amounts).map((net, at) => ({ netMinor: net, taxMinor: taxes[at] ?? 0n }));
}

function taxAmount(amount: bigint, { taxRatePpm, priceMode }: TaxRule): TaxedAmount {
  if (taxRatePpm === undefined) {
    throw new SaleCalculationError('MISSING_TAX_RATE', 'A configured document tax rule is required');
  }
  const line = { quantity: '1', unitPriceMinor: amount, discountBps: 0n, taxRatePpm, priceMode };
  const { taxableMinor, taxMinor } = calculatePurchaseLine(line);
  return { netMinor: taxableMinor, taxMinor };
}
