import { WAY_NAMES } from '../../../packages/accounting-core/ways-to-pay.ts';
import { writeDecimal } from '../../../packages/shared/decimal.ts';
import { decimalsIn, decimalUnits } from '../../../packages/shared/exact-text.ts';
import { say } from '../../core/phrases.ts';
import { isText } from '../answers/answer-reading.ts';

/** A saved sale, as the server answers it. */
export interface SharedSale {
  readonly invoice_no?: unknown;
  readonly currency?: unknown;
  readonly customer_id?: unknown;
  readonly customer_name?: unknown;
  readonly total_exact?: unknown;
  readonly paid_exact?: unknown;
  /** The part of it that no money came for. A device's own book doesn't tell it. */
  readonly credited_exact?: unknown;
  /** What the customer got back of what he gave, on a receipt. */
  readonly change?: unknown;
}

/** How a sale was settled when it was made, by the server's word for that. */
export const SETTLED_BY: Readonly<Record<string, string>> = {
  ...WAY_NAMES,
  split: 'Cash and bank',
  credit: 'On account',
};

const INCOMPLETE = 'A complete sale is required to share a receipt';

const RECEIPT =
  '{business} · Receipt {number} · {customer} · {currency} {total} · Paid {currency} {paid} · Balance due {currency} {balance}';
const INVOICE =
  '{business} · Invoice {number} · {customer} · {currency} {total} · Paid {currency} {paid} · Balance due {currency} {balance}';

/** What is left to pay, with as many decimals as the finer of the two amounts has. */
export function receiptBalanceExact({ total_exact, paid_exact }: SharedSale): string {
  const decimals = Math.max(decimalsOf(total_exact), decimalsOf(paid_exact));
  const [total, paid] = [decimalUnits(total_exact, decimals), decimalUnits(paid_exact, decimals)];
  if (total === undefined || paid === undefined) throw new Error(INCOMPLETE);
  if (paid > total) throw new Error('Receipt payment exceeds the sale total');
  return writeDecimal(total - paid, decimals);
}

/**
 * What came in as money, and what returns and credits took off beside it, if they did. Where change went back, it is what the
 * customer gave: only that adds up with the change.
 */
export function receivedOf({ paid_exact: settled, credited_exact: credited, change }: SharedSale): {
  paid: string;
  credited?: string;
  change?: string;
} {
  const paid = isSome(credited) ? receiptBalanceExact({ total_exact: settled, paid_exact: credited }) : String(settled);
  return {
    paid: isSome(change) ? plus(paid, String(change)) : paid,
    ...(isSome(credited) && { credited: String(credited) }),
    ...(isSome(change) && { change: String(change) }),
  };
}

function plus(one: string, other: string): string {
  const decimals = Math.max(decimalsOf(one), decimalsOf(other));
  const [units, more] = [one, other].map((amount) => decimalUnits(amount, decimals));
  if (units === undefined || more === undefined) throw new Error(INCOMPLETE);
  return writeDecimal(units + more, decimals);
}

const isSome = (amount: unknown) => /[1-9]/.test(String(amount ?? ''));

/** A proposal: the person reads and changes it before anything is sent. */
export const buildReceiptShareText = (sale: SharedSale, settings: { business_name?: unknown } = {}): string =>
  shareText(RECEIPT, sale, settings);

export const buildInvoiceShareText = (sale: SharedSale, settings: { business_name?: unknown } = {}): string =>
  shareText(INVOICE, sale, settings);

/**
 * The chat link that the server suggested, with the text as the person changed it.
 * For other pages and the phone application: nothing here calls it.
 */
export function reviewedWhatsAppUrl(suggested: string, message: string): string {
  const messages = globalThis.ZarlenManualMessage;
  if (!messages) throw new Error('Sending by chat is unavailable. Copy the text instead.');
  return messages.whatsAppUrl(suggested, message);
}

function shareText(pattern: string, sale: SharedSale, settings: { business_name?: unknown }): string {
  const { invoice_no: number, currency, customer_id, customer_name, total_exact } = sale;
  if (!number || !currency) throw new Error(INCOMPLETE);
  const balance = receiptBalanceExact(sale);
  const business = String(settings.business_name ?? '').trim();
  if (!business) throw new Error('Business identity is unavailable for sharing');
  const unnamed = customer_id ? 'Customer name unavailable' : 'Walk-in customer';
  const { paid, credited } = receivedOf(sale);
  const text = say([
    pattern,
    {
      business,
      number: String(number),
      customer: customer_name ? String(customer_name) : say(unnamed),
      currency: String(currency),
      total: String(total_exact),
      paid,
      balance,
    },
  ]);
  return credited ? `${text} · ${say('Returns and credits')} ${currency} ${credited}` : text;
}

const decimalsOf = (value: unknown) => (isText(value) ? decimalsIn(value) : 0);
