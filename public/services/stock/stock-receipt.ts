import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { calculatePurchaseLine, type PriceMode } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import type { PurchaseTaxRule } from '../../../packages/database/posting/purchase-tax-rules.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import type { StockItem } from '../../shared/shell-records.ts';
import { documentMoney } from '../values/shell-document-money.ts';

/** What goods will come to, before they are posted. In minor units. */
export interface ReceiptQuote {
  /** What they are worth in stock: a tax that can't be claimed back is part of it. */
  stockValue: bigint;
  tax: bigint;
  /** What the supplier gets. */
  owed: bigint;
}

export interface ReceiptTerms {
  /** Quantity times quoted price. */
  goods: bigint;
  ratePpm: number;
  priceMode: PriceMode;
  rule: Pick<PurchaseTaxRule, 'tax_type' | 'recoverable'> | undefined;
}

export function quoteReceipt({ goods, ratePpm, priceMode, rule }: ReceiptTerms): ReceiptQuote {
  const line = { quantity: '1', unitPriceMinor: goods, discountBps: 0n, taxRatePpm: BigInt(ratePpm), priceMode };
  const { taxableMinor, taxMinor, totalMinor } = calculatePurchaseLine(line);
  const isClaimedBack = rule?.tax_type !== 'purchase' || rule.recoverable !== 0;
  const stockValue = isClaimedBack ? taxableMinor : taxableMinor + taxMinor;
  return { stockValue, tax: taxMinor, owed: totalMinor };
}

/**
 * Stock and average unit cost of an item after goods came in. Quantities in ten-thousandths, costs in minor units. Fails when
 * what it had before can't be read.
 */
export function afterReceipt(
  { s }: Pick<StockItem, 's'>,
  unitCost: () => bigint,
  received: { quantity: bigint; cost: bigint },
): { stock: bigint; unitCost: bigint } {
  const before = documentMoney.signedQuantity(s ?? 0);
  const stock = before + received.quantity;
  if (stock <= 0n) return { stock, unitCost: unitCost() };
  // What was sold before it came has no cost of its own to be averaged.
  if (before <= 0n) return { stock, unitCost: divRound(received.cost * QTY_SCALE, received.quantity) };
  const held = divRound(before * unitCost(), QTY_SCALE);
  return { stock, unitCost: divRound((held + received.cost) * QTY_SCALE, stock) };
}
