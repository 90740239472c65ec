/*
 * Works out what an order will come to while it is being edited, in exact minor units held as
 * bigint. Each line goes from typed text to price, quantity, discount and tax rate, and then to
 * one of two calculators, depending on whether its price holds the tax. The order's totals add up
 * the lines and apply one discount and one tax amount for the whole. Input that can't be read
 * exactly throws instead of being rounded. A separate check reads the order number out of the
 * server's answer.
 */
import { BPS } from '../../packages/accounting-core/calculators/exact-units.ts';
import { orderLineHoldingTax } from '../../packages/accounting-core/calculators/order-line.ts';
import { sum } from '../../packages/shared/decimal.ts';
import { decimalUnits } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { pageMoney } from '../shared/money.ts';
import { amountMinor, financialDate } from './financial-summary.ts';
import { saleQuantity } from './pos-cart-values.ts';

/** A line as the order editors hold it: texts as typed. */
export interface OrderLine {
  qty: string | number;
  unit_price: string;
  /** Off each unit. */
  discount?: string | undefined;
  tax_percent?: string | number | undefined;
  /** "inclusive" where price and discount hold their tax. */
  price_mode?: string | undefined;
}

/** Minor units, and the total as text. */
export interface OrderLinePreview {
  gross: bigint;
  net: bigint;
  tax: bigint;
  total: bigint;
  display: string;
}

export interface OrderPreview {
  /** With the tax of the lines. */
  subtotal: string;
  total: string;
}

export function orderPreviewLine(line: OrderLine, currency: string, orderDay: string | undefined): OrderLinePreview {
  const day = financialDate(orderDay || undefined);
  if (!day) throw new Error('Choose the order date');
  // Both globals are looked up at each call, so they need to be there only when a line is worked
  // out. Without them there is no approximate fallback, just the error.
  const money = globalThis.Money;
  const commitmentLine = globalThis.ZarlenV6OfflineEngine?.orderCommitmentLine;
  if (!money || !commitmentLine) throw new Error('Exact order authority is unavailable');

  const quantity = saleQuantity(line.qty);
  const price = amountMinor(line.unit_price, currency, day);
  const unitDiscount = amountMinor(line.discount ?? '0', currency, day);
  // Compared per unit, before the quantity comes in: with a price of 500 minor units, 500 off is
  // allowed and 501 is refused.
  if (unitDiscount < 0n || unitDiscount > price) throw new Error('Per-unit discount exceeds the order price');
  // The calculators take the discount of the whole line: 50 minor units off each of 3 pieces makes
  // 150.
  const discount = money.timesQtyExact(unitDiscount, quantity);
  const terms = [price, quantity, discount, taxBps(line), currency, day] as const;
  const amounts = line.price_mode === 'inclusive' ? orderLineHoldingTax(...terms) : commitmentLine(...terms);
  return { ...amounts, display: money.format(amounts.total, currency, day) };
}

/** The totals of an order. Its tax is either on the lines or one amount for all of it. */
export function orderPreview(
  lines: readonly OrderLine[],
  discount: string,
  tax: string,
  currency: string,
  orderDay: string | undefined,
): OrderPreview {
  // One line that can't be worked out throws here, so there are no totals for part of an order.
  const previews = lines.map((line) => orderPreviewLine(line, currency, orderDay));
  const day = financialDate(orderDay || undefined);
  const net = sum(previews.map((line) => line.net));
  const subtotal = sum(previews.map((line) => line.total));
  const headerDiscount = amountMinor(discount, currency, day);
  const headerTax = amountMinor(tax, currency, day);
  // The limit is the net sum, although the subtotal shown includes tax. Lines with net 1000 and
  // tax 150 show 1150 but allow a discount of at most 1000.
  if (headerDiscount < 0n || headerDiscount > net) throw new Error('Header discount exceeds the order net subtotal');
  if (headerTax < 0n) throw new Error('Tax amount cannot be negative');
  // A rate on a single line is enough to rule out a header tax, since that line would otherwise be
  // taxed twice.
  if (headerTax > 0n && lines.some((line) => taxBps(line) > 0n)) {
    throw new Error('Use either line tax rates or a header tax amount');
  }
  const write = (minor: bigint) => pageMoney().format(minor, currency, day);
  // With a net of 1000, untaxed lines, a discount of 100 and a header tax of 50, the total is 950.
  return { subtotal: write(subtotal), total: write(subtotal - headerDiscount + headerTax) };
}

/** The number of a saved order. Throws unless the server's answer proves that this very order was saved. */
export function orderConfirmation(answer: unknown, id: string): string {
  if (!isRecord(answer)) throw new Error('Order confirmation is unavailable; keep the form and retry');
  const { order_no: number } = answer;
  // The id has to match exactly, so an answer about another order isn't taken for this one. A
  // blank number is refused, but a good one is returned untrimmed.
  if (answer.id !== id || typeof number !== 'string' || number.trim() === '') {
    throw new Error('Order confirmation is incomplete; keep the form and retry');
  }
  return number;
}

/**
 * Gives the rate in hundredths of a percent: "12.5" becomes 1250. A missing rate counts as 0. A
 * rate given as a number has to be whole; a fraction is accepted only as text, which is exact.
 */
function taxBps({ tax_percent: percent = '0' }: OrderLine): bigint {
  if (typeof percent !== 'string' && !Number.isSafeInteger(percent)) {
    throw new Error('Tax requires exact percentage text');
  }
  const bps = decimalUnits(String(percent), 2);
  if (bps === undefined) throw new Error('Order tax permits at most two decimal places');
  if (bps > BPS) throw new Error('Order tax exceeds 100 percent');
  return bps;
}
