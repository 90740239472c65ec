import { QTY_SCALE } from '../../packages/accounting-core/calculators/exact-units.ts';
import { scaleDecimal, writeShortDecimal } from '../../packages/shared/decimal.ts';
import { decimalUnits } from '../../packages/shared/exact-text.ts';
import { pageMoney } from '../shared/money.ts';
import { isText, refuse } from './answers/answer-reading.ts';
import { amountMinor, sumAmounts } from './financial-summary.ts';
import { percentage } from './ledger-summary-contract.ts';
import { compareQuantities, quantityTotal, saleQuantity } from './pos-cart-values.ts';

/** Texts as typed. */
export interface ProfitInput {
  cost: string;
  overhead: string;
  /** Whole units. */
  batch: string;
  price?: string | undefined;
  /** The margin to reach, in per cent. With one, the price is recommended. */
  target?: string | undefined;
}

export interface ProfitPreview {
  price: string;
  profit: string;
  batchProfit: string;
  batch: string;
  /** Profit as a share of the price; null without a price. */
  margin: string | null;
  /** Profit as a share of the cost; null without a cost. */
  markup: string | null;
  status: 'loss' | 'unavailable' | 'warn' | 'healthy';
}

/** Hundredths of a per cent. */
const WHOLE = 10_000n;
const HEALTHY_MARGIN_PERCENT = 20n;
const BATCH = /^(?=.*[1-9])\d{1,64}$/;

/** A price or cost with exactly the decimals of its currency. */
export function inventoryAmount(amount: unknown, currency: string): string {
  if (amountMinor(amount, currency) < 0n) refuse('Inventory prices cannot be negative');
  return sumAmounts([amount], currency);
}

export function inventoryProfit(input: ProfitInput, currency: string): ProfitPreview {
  const minorOf = (amount: unknown) => amountMinor(inventoryAmount(amount, currency), currency);
  const cost = minorOf(input.cost) + minorOf(input.overhead);
  if (!isText(input.batch) || !BATCH.test(input.batch)) refuse('Batch quantity must be a positive whole number');
  const batch = BigInt(input.batch);
  const price = input.target === undefined ? minorOf(input.price) : priceFor(cost, input.target);
  const profit = price - cost;
  const write = (minor: bigint) => pageMoney().format(minor, currency);
  return {
    price: write(price),
    profit: write(profit),
    batchProfit: write(profit * batch),
    batch: String(batch),
    margin: price === 0n ? null : percentage(profit, price),
    markup: cost === 0n ? null : percentage(profit, cost),
    status: statusOf(profit, price),
  };
}

/** How a stock adjustment changes the stock. */
export function adjustmentQuantity(quantity: unknown, direction: 1 | -1): string {
  if (direction !== 1 && direction !== -1) return refuse('Select a stock adjustment direction');
  const text = saleQuantity(quantity);
  return direction === 1 ? text : `-${text}`;
}

/** A quantity that may be negative, in its shortest form. */
export function movementQuantity(quantity: unknown): string {
  if (!isText(quantity) && !Number.isSafeInteger(quantity)) refuse('Exact stock movement quantity is unavailable');
  const [, minus, size] = /^(-?)(.*)$/s.exec(String(quantity)) ?? [];
  const text = quantityTotal([size]);
  return text === '0' ? text : minus + text;
}

/** How many there are after a change, which may be negative. Fails while one of them isn't a number. */
export const quantityAfter = (onHand: string, change: string): string =>
  writeShortDecimal(scaleDecimal(onHand, QTY_SCALE) + scaleDecimal(change, QTY_SCALE), 4);

export function compareStockQuantities(one: unknown, other: unknown): -1 | 0 | 1 {
  const [first, second] = [movementQuantity(one), movementQuantity(other)];
  const isNegative = first.startsWith('-');
  if (isNegative !== second.startsWith('-')) return isNegative ? -1 : 1;
  return isNegative ? compareQuantities(second.slice(1), first.slice(1)) : compareQuantities(first, second);
}

/** The lowest price that reaches the margin. */
function priceFor(cost: bigint, target: unknown): bigint {
  if (!isText(target)) return refuse('Enter an exact target percentage');
  const margin = /^\d{1,3}(?:\.|$)/.test(target) ? decimalUnits(target, 2) : undefined;
  if (margin === undefined) return refuse('Target margin permits at most two decimal places');
  if (margin >= WHOLE) return refuse('Target margin must be below 100 percent');
  const rest = WHOLE - margin;
  return (cost * WHOLE + rest - 1n) / rest;
}

function statusOf(profit: bigint, price: bigint): ProfitPreview['status'] {
  if (profit < 0n) return 'loss';
  if (price === 0n) return 'unavailable';
  return profit * 100n < price * HEALTHY_MARGIN_PERCENT ? 'warn' : 'healthy';
}
