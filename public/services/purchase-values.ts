import { isDigits } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import type { Phrase } from '../core/phrases.ts';
import { pageMoney } from '../shared/money.ts';
import {
  checkFields,
  dayOr,
  type Fields,
  fieldsOf,
  isCurrencyCode,
  isFilledList,
  isFilledText,
  isIdentityText,
  isText,
  must,
  optional,
  readFields,
  readRows,
  refuse,
} from './answers/answer-reading.ts';
import { amountMinor, financialDate } from './financial-summary.ts';
import { quantityTotal, taxRatePercent } from './pos-cart-values.ts';

export { taxRatePercent as purchaseTaxPercent } from './pos-cart-values.ts';

/** What to do about a typed rate that isn't the one of the tax rule: no purchase is posted under it. */
export const otherTaxRate = (ruled: string | number): Phrase => [
  'The tax rule in force on that day says {rate}%. Enter {rate}. The owner sets up another rate under Settings → Accounting & Taxes.',
  { rate: taxRatePercent(ruled) },
];

/** The same of a price that is said to hold its tax, or not to, where the rule has it the other way. */
export const otherPriceMode = (ruled: 'exclusive' | 'inclusive'): Phrase =>
  ruled === 'exclusive'
    ? 'The tax rule in force on that day adds tax to the price. Choose "No · add tax", and enter the price without tax.'
    : 'By the tax rule in force on that day, tax is in the price. Choose "Yes · tax included", and enter the price with tax.';

/** What came in against a purchase, as the server has it. */
export interface GoodsReceivedNote {
  readonly id: string;
  readonly dn_no: string;
  readonly purchase_id: string;
  readonly order_no: string;
  readonly currency: string;
  readonly supplier_name?: string | null | undefined;
  readonly carrier_name?: string | null | undefined;
  readonly tracking_no?: string | null | undefined;
  readonly notes?: string | null | undefined;
  /** The day of the purchase. */
  readonly asOf: string;
  /** The day of the delivery. */
  readonly received: string;
  readonly lines: readonly ReceivedLine[];
  readonly [field: string]: unknown;
}

export interface ReceivedLine {
  readonly id: string;
  readonly product_name: string;
  readonly currency: string;
  readonly quantity: string;
  /** Of one unit. */
  readonly cost: string;
  readonly [field: string]: unknown;
}

const UNIDENTIFIED = 'Goods received note identity, date or currency is unavailable';
const identity = must(isIdentityText, UNIDENTIFIED);
const day = dayOr(UNIDENTIFIED);
const IDENTITY = {
  purchase_date: day,
  delivery_date: day,
  id: identity,
  dn_no: identity,
  purchase_id: identity,
  order_no: identity,
  currency: must(isCurrencyCode, UNIDENTIFIED),
  items: must(isFilledList, UNIDENTIFIED),
};

const metadata = optional(must(isText, 'Goods received note metadata is unavailable'));
const METADATA = { supplier_name: metadata, carrier_name: metadata, tracking_no: metadata, notes: metadata };

/** The bill number of a saved purchase or receipt. Throws unless the answer proves that this very one was saved. */
export function purchaseConfirmation(answer: unknown, id: string, currency: string, date: unknown): string {
  const asOf = purchaseDay(date);
  if (!isRecord(answer))
    return refuse('It isn’t known whether this purchase was saved. Keep this form open and tap Retry');
  const number = answer.bill_no ?? answer.billNo;
  if (answer.id !== id || !isIdentityText(number) || answer.currency !== currency) {
    return refuse('It isn’t known whether this purchase was saved. Keep this form open and tap Retry');
  }
  if ('total' in answer) {
    if (amountMinor(answer.total, currency, asOf) < 0n) refuse('Purchase total cannot be negative');
  } else if (!isDigits(answer.totalMinor)) {
    refuse('Exact purchase total is unavailable; keep this form and retry');
  }
  return number;
}

/** The cost of one received unit, in the decimals that its currency had on the day of the purchase. */
export function deliveryUnitCost(minor: unknown, currency: string, date: unknown): string {
  const asOf = purchaseDay(date);
  if (!isDigits(minor)) return refuse('Delivery unit cost is unavailable');
  return pageMoney().format(minor, currency, asOf);
}

export function readGoodsReceivedNote(note: unknown): GoodsReceivedNote {
  if (!isRecord(note)) return refuse('Goods received note is unavailable');
  const { purchase_date: asOf, delivery_date: received, items, ...named } = readFields(note, IDENTITY);
  checkFields(note, METADATA);
  const lines = readRows(items, (item, isNew) => readItem(fieldsOf(item), named.currency, asOf, isNew), 'items');
  return { ...note, ...named, asOf, received, lines };
}

function readItem(item: Fields, currency: string, asOf: string, isNew: (id: string) => boolean): ReceivedLine {
  const { id, product_name, qty_received: received } = item;
  const isNamed = isFilledText(id) && isNew(id) && isFilledText(product_name);
  if (!isNamed || item.currency !== currency || !isText(received)) return refuse('Received goods are incomplete');
  const quantity = quantityTotal([received]);
  if (quantity === '0') refuse('Received quantity must be positive');
  return {
    ...item,
    id,
    product_name,
    currency,
    quantity,
    cost: deliveryUnitCost(item.unit_cost_minor, currency, asOf),
  };
}

function purchaseDay(date: unknown): string {
  return financialDate(date) ?? refuse('Purchase date is unavailable');
}
