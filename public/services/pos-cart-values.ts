/*
 * Does the exact arithmetic of a sale: quantities, line totals, tender and change, the check of
 * the server's confirmation, and the tax rate of the day. Quantities are read into bigint
 * ten-thousandths and money into minor units, worked on there, and written back as text, so no
 * floating-point rounding gets in. Input that can't be used mostly throws with a message, while a
 * tender problem comes back as text. The functions keep no state between calls.
 */
import { QTY_SCALE } from '../../packages/accounting-core/calculators/exact-units.ts';
import type { TenderMethod } from '../../packages/accounting-core/ways-to-pay.ts';
import { divRound, writeShortDecimal } from '../../packages/shared/decimal.ts';
import { isDigits } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { say } from '../core/phrases.ts';
import { pageMoney } from '../shared/money.ts';
import { commaAsPoint } from './exact-input.ts';
import { amountMinor, financialDate } from './financial-summary.ts';

export interface Tender {
  total: string;
  tender: string;
  method: TenderMethod;
  /** A sale that isn't paid in full goes on this customer's account. */
  customerId?: string | null | undefined;
  currency: string;
  asOf?: string | undefined;
}

export interface CartChange {
  /** The received amount pays the sale. */
  covered: boolean;
  /**
   * Also true for a part payment, so it says nothing about whether the sale is covered.
   */
  hasTender: boolean;
  /** What to hand back. */
  amount: string;
}

const QUANTITY_DECIMALS = 4;
const MAX_QUANTITY_TEXT = 64;
/**
 * No sign is accepted, so every quantity read with this is zero or more.
 */
const QUANTITY = /^\d+(?:\.\d{1,4})?$/;
/**
 * One percent is 10,000 parts per million, so moving the point four places turns parts into
 * percent: 75000 becomes 7.5.
 */
const PPM_PER_PERCENT = 4;
const WHOLE_PPM = 1_000_000n;

export function quantityTotal(quantities: readonly unknown[]): string {
  // The sum starts at zero, so an empty list gives a zero total instead of failing.
  return writeQuantity(quantities.reduce<bigint>((sum, quantity) => sum + readQuantity(quantity), 0n));
}

export function compareQuantities(one: unknown, other: unknown): -1 | 0 | 1 {
  // Compared as units, not as text: "1.50" equals "1.5", and "10" is more than "9".
  const difference = readQuantity(one) - readQuantity(other);
  if (difference === 0n) return 0;
  return difference < 0n ? -1 : 1;
}

export function quantityRemaining(ordered: unknown, received: unknown): string {
  const remaining = readQuantity(ordered) - readQuantity(received);
  if (remaining < 0n) throw new Error('Received quantity exceeds the ordered quantity');
  return writeQuantity(remaining);
}

/** The quantity to send of a line, or nothing for a line that is skipped. */
export function fulfilmentQuantity(quantity: unknown, available: unknown): string | undefined {
  const wanted = readQuantity(quantity);
  // Checked before the zero case, so an unreadable available quantity throws even for a line that
  // would be skipped.
  if (wanted > readQuantity(available)) throw new Error('That is more than is still to deliver');
  return wanted === 0n ? undefined : writeQuantity(wanted);
}

/** How much of the order is delivered, in whole percent from 0 to 100. */
export function quantityProgress(ordered: unknown, delivered: unknown): number {
  const whole = readQuantity(ordered);
  const part = readQuantity(delivered);
  // A zero order would divide by zero below, and a part above the whole would give more than 100.
  if (whole === 0n || part > whole) throw new Error('Order fulfilment evidence is unavailable');
  // Multiplied by 100 before the division to keep the precision: 1 of 3 is 1000000 / 30000, which
  // gives 33.
  return Number(divRound(part * 100n, whole));
}

/** The common check of a typed or received quantity: exact, above zero, written without needless zeros. */
export function saleQuantity(quantity: unknown): string {
  const units = readQuantity(quantity);
  if (units === 0n) throw new Error('Enter a quantity above zero');
  return writeQuantity(units);
}

export function cartQuantity(quantity: unknown, stock: unknown): string {
  // The outcome is only noted here and used after the next check, so a zero quantity is told to be
  // above zero, whatever the stock.
  const isInStock = compareQuantities(quantity, stock) <= 0;
  const text = saleQuantity(quantity);
  if (!isInStock) throw new Error('Quantity exceeds available stock');
  return text;
}

/** One whole unit more or less; nothing when none is left and the line goes. */
export function stepSaleQuantity(quantity: unknown, step: 1 | -1): string | undefined {
  const units = readQuantity(quantity);
  if (step !== 1 && step !== -1) throw new Error('Quantity step is unavailable');
  // From "1.5", a step down gives 15000 - 10000 = 5000, or "0.5". A further step gives -5000, and
  // the line goes.
  const stepped = units + BigInt(step) * QTY_SCALE;
  return stepped > 0n ? writeQuantity(stepped) : undefined;
}

export function stepCartQuantity(quantity: unknown, step: 1 | -1, stock: unknown): string | undefined {
  const stepped = stepSaleQuantity(quantity, step);
  // The stock limit holds for a step down too: from 5 to 4 with 3 in stock still throws.
  return stepped && cartQuantity(stepped, stock);
}

export function saleLineTotal(price: unknown, quantity: unknown, currency: string, asOf?: string): string {
  const count = saleQuantity(quantity);
  const minor = amountMinor(price, currency, asOf);
  if (minor < 0n) throw new Error('A sale price cannot be negative');
  const money = pageMoney();
  // The price is in minor units and the count is decimal text: 250 times "1.5" is 375, formatted
  // for the currency and day.
  return money.format(money.timesQtyExact(minor, count), currency, asOf);
}

/** What a line comes to. For other pages and the phone application: nothing here calls it. */
export function cartLineTotal(
  price: unknown,
  quantity: unknown,
  stock: unknown,
  currency: string,
  asOf?: string,
): string {
  return saleLineTotal(price, cartQuantity(quantity, stock), currency, asOf);
}

export function cartChange(total: unknown, received: unknown, currency: string, asOf?: string): CartChange {
  const { due, paid } = readTender(total, received, currency, asOf);
  const covered = paid >= due;
  // With 500 due and 800 paid the change is 300. When the payment falls short the amount is zero,
  // not the missing part; `covered` tells the two apart.
  return { covered, hasTender: paid > 0n, amount: pageMoney().format(covered ? paid - due : 0n, currency, asOf) };
}

/** What the sale records as received: never the change that goes back over the counter. */
export function cartPaymentAmount(
  total: string,
  tender: string,
  method: TenderMethod,
  currency: string,
  asOf?: string,
): string {
  // Read before the method is looked at, so a negative amount is refused for a credit sale as
  // well.
  const { due, paid } = readTender(total, tender, currency, asOf);
  if (method === 'Credit') return '0';
  // A part or exact payment is recorded just as it was entered. Only cash may exceed the total,
  // and then the total is recorded: 20 given for 12 records 12.
  if (paid <= due) return tender;
  if (method === 'Cash') return total;
  throw new Error('Payment exceeds this sale. Review the payment amount before saving.');
}

/** Why the till can't post this tender, or empty text. */
export function cartTenderProblem({ total, tender, method, customerId, currency, asOf }: Tender): string {
  const due = amountMinor(total, currency, asOf);
  const paid = amountMinor(tender, currency, asOf);
  if (method === 'Credit') return customerId ? '' : 'Select a customer for this credit sale.';
  // Applies even when a customer is selected: with nothing received, the sale has to be entered as
  // credit. A sale with nothing due passes.
  if (due > 0n && paid === 0n) {
    return 'Enter the amount received, or choose On A/c and select the customer. The sale is not posted.';
  }
  if (paid < due && !customerId) {
    return 'Enter full payment, or select the customer for the unpaid balance. The sale is not posted.';
  }
  return '';
}

/** Throws unless the server's answer proves that this very sale was saved. Only a reviewed total may be zero. */
export function validateCartReceipt(
  answer: unknown,
  id: string,
  currency: string,
  asOf?: string,
  expectedTotal?: string,
): void {
  if (!isRecord(answer)) throw new Error('Sale confirmation is unavailable; keep this ticket and retry');
  const { invoice_no: number } = answer;
  const expected = expectedTotal === undefined ? undefined : amountMinor(expectedTotal, currency, asOf);
  const identified = answer.id === id && typeof number === 'string' && number.trim() !== '';
  // -1 marks an answer with the wrong id, invoice number or currency. Its total isn't read, and
  // the next check refuses it together with negative totals.
  const total = identified && answer.currency === currency ? amountMinor(answer.total, currency, asOf) : -1n;
  // Without an expected total, `expected` is undefined and so differs from 0n, which refuses a
  // zero total.
  if (total < 0n || (total === 0n && expected !== 0n)) {
    throw new Error('Sale confirmation is incomplete; keep this ticket and retry');
  }
  if (expected !== undefined && total !== expected) {
    throw new Error('Sale confirmation differs from the reviewed total; keep this ticket and retry');
  }
}

/** The standard tax rate in force on the day of the sale, as percent text. */
export function saleTaxPercent(rates: unknown, saleDay: unknown): string {
  const day = financialDate(saleDay);
  if (!day || !Array.isArray(rates)) throw new Error('Dated tax rates are unavailable');
  // The code is tested first, so a bad date in a rate of another code can't stop the sale.
  const inForce = rates.filter(isRecord).filter((rate) => rate.tax_code === 'STD' && isInForce(rate, day));
  const [rate] = inForce;
  // Two overlapping rates throw, since picking either would be a guess.
  if (!rate || inForce.length > 1) throw new Error('The invoice date requires one applicable standard tax rate');
  return taxRatePercent(rate.rate_ppm);
}

/** A tax rate in parts per million as percent text. */
export function taxRatePercent(rate: unknown): string {
  const ppm = readPartsPerMillion(rate);
  if (ppm > WHOLE_PPM) throw new Error('Tax rate exceeds 100 percent');
  return writeShortDecimal(ppm, PPM_PER_PERCENT);
}

function readQuantity(value: unknown): bigint {
  // A number must be a safe integer; a fraction has to come as text, because a floating-point
  // value may already be inexact.
  if (typeof value !== 'string' && !Number.isSafeInteger(value)) {
    throw new Error('Stock quantity is unavailable or inexact');
  }
  const text = String(value).trim();
  if (text.length > MAX_QUANTITY_TEXT || !QUANTITY.test(text)) {
    throw new Error(say(commaAsPoint(text) ?? 'Use an exact quantity with at most four decimal places'));
  }
  // Multiplying the scale by the text gives the units: "1.5" becomes 15000.
  return pageMoney('Exact quantity authority is unavailable').timesQtyExact(QTY_SCALE, text);
}

function writeQuantity(units: bigint): string {
  return writeShortDecimal(units, QUANTITY_DECIMALS);
}

function readTender(total: unknown, received: unknown, currency: string, asOf?: string): { due: bigint; paid: bigint } {
  const due = amountMinor(total, currency, asOf);
  const paid = amountMinor(received, currency, asOf);
  if (due < 0n || paid < 0n) throw new Error('Sale total and received amount cannot be negative');
  return { due, paid };
}

function isInForce(rate: Record<string, unknown>, day: string): boolean {
  const from = financialDate(rate.valid_from);
  const to = financialDate(rate.valid_to);
  if (!from) throw new Error('Tax effective date is unavailable');
  // Both end days count as in force, and a rate without an end date stays open.
  return from <= day && (!to || to >= day);
}

function readPartsPerMillion(value: unknown): bigint {
  const text = typeof value === 'string' || Number.isSafeInteger(value) ? String(value) : '';
  // Checked before the conversion, so text that isn't plain digits gets this message instead of
  // BigInt's own error.
  if (!isDigits(text)) throw new Error('Exact tax rate is unavailable');
  return BigInt(text);
}
