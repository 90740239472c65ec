import { divRoundHalfAwayFromZero, QTY_SCALE } from '../../accounting-core/calculators/exact-units.ts';
import { calculatePurchaseLine, type PriceMode } from '../../accounting-core/calculators/purchase-line.ts';
import { calculateSale } from '../../accounting-core/calculators/sale.ts';
import { isTaxCode } from '../../accounting-core/offline-sales-context.ts';
import { sum } from '../../shared/decimal.ts';
import { allocateBigInt } from '../../shared/money.ts';
import { OutboxError } from '../outbox-error.ts';
import { exactMinorInput, exactToNumber } from './exact-amounts.ts';
import type { PurchaseTaxRule } from './purchase-tax-rules.ts';
import type { PurchaseItem, PurchaseToPost } from './purchase-terms.ts';
import { isStated } from './sale-terms.ts';

/** A purchase's figures as they are posted: the payable total is what the goods cost and the tax to claim back. */
export interface PricedPurchase {
  subtotalMinor: number;
  taxMinor: number;
  totalMinor: number;
  /** What the goods cost, with the tax that can't be claimed back. */
  acquisitionMinor: number;
  recoverableTaxMinor: number;
  /** Present when one rule taxes the whole purchase. */
  documentRatePpm: number | undefined;
  /** The lines in the order of the purchase's items. */
  lines: PricedPurchaseLine[];
}

export interface PricedPurchaseLine {
  item: PurchaseItem;
  qtyScaled: bigint;
  netMinor: number;
  taxMinor: number;
  acquisitionMinor: number;
  acquisitionUnitMinor: number;
  priceMode: PriceMode;
}

/** How an amount is taxed. */
interface Treatment {
  ratePpm: bigint;
  priceMode: PriceMode;
  isRecoverable: boolean;
}

/** The rule that a code has on the day of the purchase; none for a code that the business doesn't have. */
export type TaxRules = (code: string) => PurchaseTaxRule | undefined;

type TaxTerms = Pick<PurchaseItem, 'taxCode' | 'taxRatePpm' | 'priceMode'>;

/** Codes that every business has: without a rule of their own they are taxed as the purchase says. */
const BUILT_IN_CODES = ['STD', 'ZERO'];

/** Prices a purchase by the tax rules that hold on its day. A tax that it claims must be the calculated one. */
export function pricePurchase(purchase: PurchaseToPost, taxRule: TaxRules): PricedPurchase {
  const { taxed, documentRatePpm } = taxPurchase(purchase, taxRule);
  const lines = taxed.map(costLine);
  for (const { item, taxMinor } of lines) refuseOtherTax(item.taxMinor, taxMinor);

  const total = (what: string, amount: (line: PricedPurchaseLine) => number) =>
    exactToNumber(sum(lines.map((line) => BigInt(amount(line)))), what);
  const subtotalMinor = total('Purchase subtotal', (line) => line.netMinor);
  const taxMinor = total('Purchase tax', (line) => line.taxMinor);
  const totalMinor = exactToNumber(BigInt(subtotalMinor) + BigInt(taxMinor), 'Purchase payable');
  const acquisitionMinor = total('Acquisition cost', (line) => line.acquisitionMinor);
  refuseOtherTax(purchase.taxMinor, taxMinor);
  return {
    subtotalMinor,
    taxMinor,
    totalMinor,
    acquisitionMinor,
    recoverableTaxMinor: totalMinor - acquisitionMinor,
    documentRatePpm,
    lines,
  };
}

interface QuotedLine {
  item: PurchaseItem;
  qtyScaled: bigint;
  /** Quantity times cost, as the bill has it. */
  quotedMinor: bigint;
}

interface TaxedLine extends QuotedLine {
  net: bigint;
  tax: bigint;
  treatment: Treatment;
}

function taxPurchase(purchase: PurchaseToPost, taxRule: TaxRules) {
  const { items, taxCode, priceMode } = purchase;
  const hasLineTax = items.some((item) => isStated(item.taxRatePpm) || item.taxCode);
  if (hasLineTax && isStated(purchase.taxRatePpm)) {
    throw new OutboxError('AMBIGUOUS_TAX', 'Use line tax or document tax, not both');
  }
  const quoted = quote(items);
  if (!hasLineTax) {
    const treatment = treatmentOf(purchase, taxRule);
    return { taxed: taxTogether(quoted, treatment), documentRatePpm: Number(treatment.ratePpm) };
  }
  const taxed = quoted.map((line) => {
    const { item } = line;
    const terms = { ...item, taxCode: item.taxCode || taxCode, priceMode: item.priceMode || priceMode };
    return taxAlone(line, treatmentOf(terms, taxRule));
  });
  return { taxed, documentRatePpm: undefined };
}

function quote(items: readonly PurchaseItem[]): QuotedLine[] {
  const { lines } = calculateSale({
    lines: items.map(({ qty, unitCostMinor }) => ({ quantity: String(qty), unitPriceMinor: unitCostMinor })),
  });
  return items.map((item, at) => {
    const line = lines[at];
    if (!line) throw new Error(`Line ${at + 1} has no price`);
    return { item, qtyScaled: line.quantityScaled, quotedMinor: line.subtotalMinor };
  });
}

/** Taxes the bill once, so that its tax is the supplier's, and gives each line its share. */
function taxTogether(lines: readonly QuotedLine[], treatment: Treatment): TaxedLine[] {
  const weights = lines.map(({ quotedMinor }) => quotedMinor);
  const { taxableMinor, taxMinor } = taxOnce('1', sum(weights), treatment);
  const nets = shareOut(taxableMinor, weights);
  const taxes = shareOut(taxMinor, weights);
  return lines.map((line, at) => ({ ...line, net: nets[at] ?? 0n, tax: taxes[at] ?? 0n, treatment }));
}

function taxAlone(line: QuotedLine, treatment: Treatment): TaxedLine {
  const { qty, unitCostMinor } = line.item;
  const { taxableMinor: net, taxMinor: tax } = taxOnce(String(qty), BigInt(unitCostMinor), treatment);
  return { ...line, net, tax, treatment };
}

const taxOnce = (quantity: string, unitPriceMinor: bigint, { ratePpm: taxRatePpm, priceMode }: Treatment) =>
  calculatePurchaseLine({ quantity, unitPriceMinor, discountBps: 0n, taxRatePpm, priceMode });

function costLine({ item, qtyScaled, net, tax, treatment }: TaxedLine): PricedPurchaseLine {
  const acquisition = treatment.isRecoverable ? net : net + tax;
  const unitCost = divRoundHalfAwayFromZero(acquisition * QTY_SCALE, qtyScaled);
  return {
    item,
    qtyScaled,
    netMinor: exactToNumber(net, 'Purchase line net'),
    taxMinor: exactToNumber(tax, 'Purchase line tax'),
    acquisitionMinor: exactToNumber(acquisition, 'Acquisition cost'),
    acquisitionUnitMinor: exactToNumber(unitCost, 'Acquisition unit cost'),
    priceMode: treatment.priceMode,
  };
}

/** Divides a total by weight. Lines that cost nothing get no part of it, not even of what rounding leaves over. */
function shareOut(total: bigint, weights: readonly bigint[]): bigint[] {
  const paid = weights.filter((weight) => weight > 0n);
  const shares = (paid.length > 0 ? allocateBigInt(total, paid) : []).values();
  return weights.map((weight) => (weight > 0n ? (shares.next().value ?? 0n) : 0n));
}

function treatmentOf(terms: TaxTerms, taxRule: TaxRules): Treatment {
  const code = terms.taxCode || 'STD';
  if (!isTaxCode(code)) throw new OutboxError('BAD_TAX_CODE', 'Invalid purchase tax code');
  const rule = taxRule(code);
  const declared = isStated(terms.taxRatePpm) ? exactMinorInput(terms.taxRatePpm, 'A tax rate') : undefined;
  if (rule && !rule.isAsStated && declared !== undefined && declared !== rule.rate_ppm) {
    throw new OutboxError('TAX_RATE_MISMATCH', 'Purchase rate differs from the cached dated tax rule');
  }
  // At a rate of 0 it makes no difference whether the price includes the tax.
  if (rule?.rate_ppm && terms.priceMode && terms.priceMode !== rule.mode) {
    throw new OutboxError('TAX_MODE_UNSUPPORTED', 'Purchase price mode differs from the cached tax rule');
  }
  if (!rule && !BUILT_IN_CODES.includes(code) && (declared ?? 0) > 0) {
    throw new OutboxError('TAX_RULE_UNAVAILABLE', 'Download the purchase tax rule before posting offline');
  }
  return {
    ratePpm: BigInt(declared ?? rule?.rate_ppm ?? 0),
    priceMode: terms.priceMode || rule?.mode || 'exclusive',
    isRecoverable: rule?.tax_type !== 'purchase' || rule.recoverable === 1,
  };
}

function refuseOtherTax(claimed: number | null | undefined, taxMinor: number): void {
  if (!isStated(claimed) || claimed === taxMinor) return;
  throw new OutboxError('TAX_MISMATCH', 'Supplier tax differs from calculated tax');
}
