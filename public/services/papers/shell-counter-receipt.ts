import type { WAY_NAMES, WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { SaleColumns } from '../../../packages/database/posting/sale-terms.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { say } from '../../core/phrases.ts';
import type { AccountingDocumentModel } from '../../shared/accounting-document.ts';
import { amountMinor } from '../financial-summary.ts';
import { factLines } from './paper-source.ts';
import { withoutColon } from './sale-pdf-words.ts';
import type { SavedSale } from './sale-reading.ts';
import type { TaxedLine } from './tax-in-prices.ts';
import { readReceipt, receiptSums } from './thermal-receipt.ts';

/** What the engine posted, in minor units and as the sale's record holds it. */
export interface PostedAmounts {
  readonly total: bigint;
  readonly tax: bigint;
  readonly fields: { readonly amt: string; readonly tax: string };
}

/** The bill as it was sold, in the counter's own exact figures. */
export interface CounterReceipt {
  readonly no: string;
  /** YYYY-MM-DD. */
  readonly date: string;
  /** On the business's clock: "19:27". */
  readonly time: string;
  /** Null: a customer who walked in. */
  readonly party: string | null;
  readonly payName: (typeof WAY_NAMES)[WayToPay] | 'On account';
  readonly currency: string;
  readonly lines: readonly ({ name: string; qty: string; rate: string; amount: string } & TaxedLine)[];
  readonly sub: string;
  readonly disc: string;
  readonly tax: string;
  readonly total: string;
  readonly totalMinor: bigint;
  /** Paid at once. */
  readonly cash: boolean;
  /** What the customer handed over; 0 when he pays later. */
  readonly tenderMinor: bigint;
}

/** The posted figures of the engine's answer; it fails, or gives null, when they aren't exact amounts of the business's currency. */
export function counterPostedAmounts(answer: unknown, currency: string): PostedAmounts | null {
  if (!isRecord(answer) || answer.currency !== currency) return null;
  const fields = { amt: String(answer.total), tax: String(answer.tax_amount) };
  const [total, tax] = [amountMinor(fields.amt, currency), amountMinor(fields.tax, currency)];
  return tax > total ? null : { total, tax, fields };
}

/** What the customer gets back of a sale that came to `total`. */
export const changeOf = ({ cash, tenderMinor }: CounterReceipt, total: bigint): bigint =>
  cash && tenderMinor > total ? tenderMinor - total : 0n;

type NotOnReceipt = 'id' | 'customerId' | 'warehouseId' | 'notes' | 'dueDate' | 'discountMinor' | 'taxMinor';

/** For the roll printer. `majorOf` writes minor units as plain decimals. */
export function counterReceiptSale(receipt: CounterReceipt, majorOf: (minor: bigint) => string): SavedSale {
  const { no, date, party, payName, currency, lines, sub, disc, tax, total, totalMinor, cash } = receipt;
  const change = changeOf(receipt, totalMinor);
  return {
    invoice_no: no,
    sale_date: `${date}T${receipt.time}`,
    customer_name: party,
    currency,
    payment_method: payName,
    items: lines.map(({ name, qty, rate, amount, tax, percent }) => ({
      ...{ name, qty, unit_price: rate, line_total: amount },
      ...{ tax_exact: majorOf(tax), tax_percent: percent },
    })),
    subtotal: sub,
    discount: disc,
    tax_amount: tax,
    total,
    paid: cash ? total : '0',
    ...(change > 0n && { change: majorOf(change) }),
  } satisfies SaleColumns<NotOnReceipt>;
}

/** For a PDF on plain paper. */
export function counterReceiptDocument(
  receipt: CounterReceipt,
  { business, online, majorOf }: { business: string; online: boolean; majorOf: (minor: bigint) => string },
): AccountingDocumentModel {
  const { no, date, party, payName, currency } = receipt;
  const read = readReceipt(counterReceiptSale(receipt, majorOf));
  const sums = receiptSums(read, say(payName)).filter(({ of }) => of !== 'balance');
  return {
    kind: 'invoice',
    business,
    title: say(['Sales receipt {number}', { number: no }]),
    party: party ?? say('Walk-in customer'),
    partyLines: factLines(read.facts),
    date: `${date}T${receipt.time}`,
    currency,
    columns: ['Item', 'Qty', 'Rate', 'Amount'],
    columnWidths: [223, 70, 115, 115],
    amountColumns: [2, 3],
    quantityColumns: [1],
    rows: read.lines.map(({ name, qty, rate, amount }) => [name, qty, rate, amount]),
    totals: sums.map(({ of, label, amount }) => [of === 'total' ? 'Total' : withoutColon(label), amount]),
    notes: [
      read.words.note && `${say(read.words.note)}.`,
      say(online ? 'Counter sale.' : 'Counter sale saved on this device; it uploads when the connection returns.'),
    ]
      .filter(Boolean)
      .join(' '),
  };
}

export const receiptFileName = ({ no }: CounterReceipt) => `receipt-${no.replace(/[^A-Za-z0-9-]/g, '')}.pdf`;
