import { isRecord } from '../../packages/shared/record.ts';
import { pageMoney } from '../shared/money.ts';
import { calledSale } from '../shared/receipt-number.ts';
import {
  fieldsOf,
  isFilledText,
  isIdentityText,
  isList,
  isPresent,
  isText,
  must,
  readRows,
  refuse,
} from './answers/answer-reading.ts';
import { amountMinor, financialDate } from './financial-summary.ts';
import { invoicePaymentDue } from './split-payment.ts';

/** An open invoice that a customer can pay. */
export interface PaymentOption {
  id: string;
  invoiceNo: string;
  currency: string;
  due: string;
  /** The day of the sale, if it has one. */
  asOf: string | undefined;
  customerName: string;
}

const CLOSED = new Set(['void', 'draft', 'cancelled']);

/** The sales that something is due on. Those that can't be paid are left out before they are read. */
export function receivablePaymentOptions(answer: unknown): PaymentOption[] {
  const rows = must(isList, 'Unpaid invoice data is unavailable')(isList(answer) ? answer : fieldsOf(answer).rows);
  return readRows(rows, (row, isNew) => (CLOSED.has(String(fieldsOf(row).status)) ? undefined : readSale(row, isNew)))
    .filter(isPresent)
    .filter(({ due, currency, asOf }) => amountMinor(due, currency, asOf) > 0n);
}

/**
 * The text of a typed payment. How it is allocated is for the server to decide.
 * For other pages and the phone application: nothing here calls it.
 */
export function receivePaymentAmount(value: unknown, currency: string): string {
  if (!isText(value)) return refuse('Enter a payment amount');
  const text = value.trim();
  const decimals = /\.(\d+)$/.exec(text)?.[1]?.length ?? 0;
  if (decimals > pageMoney().currencyExponent(currency)) {
    refuse('Payment amount has more decimals than its currency');
  }
  if (amountMinor(text, currency) <= 0n) refuse('Enter an amount greater than zero');
  return text;
}

function readSale(row: unknown, isNew: (id: string) => boolean): PaymentOption {
  if (!isRecord(row)) return refuse('Invoice details are incomplete');
  const { id, currency, invoice_no: invoiceNo, status, customer_id: customer, customer_name: name } = row;
  if (!isFilledText(id) || !isNew(id) || !isText(currency) || !isFilledText(invoiceNo)) {
    return refuse('Invoice identity or currency is unavailable');
  }
  if (isPresent(status) && status !== 'posted') refuse('Invoice status is unavailable');
  if (isPresent(customer) && !isIdentityText(name)) refuse('Customer identity is unavailable');
  const { due } = invoicePaymentDue(row, currency);
  return {
    id,
    invoiceNo: calledSale(invoiceNo, row.notes),
    currency,
    due,
    asOf: financialDate(row.sale_date),
    customerName: isText(name) ? name : 'Walk-in',
  };
}
