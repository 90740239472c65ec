import { isWayToPay, type WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import { isCalendarDay } from '../../packages/shared/calendar-day.ts';
import { sum } from '../../packages/shared/decimal.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { pageMoney } from '../shared/money.ts';
import { amountMinor, financialDate } from './financial-summary.ts';

/** What a server's answer says of a sale that is to be paid. Of fields for the same thing, the first present counts. */
export interface PayableSale {
  id?: unknown;
  status?: unknown;
  currency?: unknown;
  sale_date?: unknown;
  total_exact?: unknown;
  total?: unknown;
  paid_exact?: unknown;
  amount_received?: unknown;
  paid?: unknown;
  balance_due?: unknown;
  balance?: unknown;
}

export interface PaymentDue {
  total: string;
  paid: string;
  due: string;
}

export interface SplitSummary {
  total: string;
  totalMinor: bigint;
  /** What is left to pay, never below zero. */
  remaining: string;
}

export interface BankSource {
  id: string;
  name: string;
  currency: string;
}

/** One source of a payment. */
export interface PaymentSplit {
  amount: string;
  payment_method: WayToPay;
  /** The account that the money goes to; the method's own when absent. */
  bank_account_id?: string | null | undefined;
}

export interface PaymentReview {
  id: string;
  sale: PayableSale;
  date: string;
  splits: readonly PaymentSplit[];
  banks: readonly BankSource[];
  /** Why the bank sources could not be read, or empty. */
  bankProblem?: string | undefined;
}

/** The request that pays a sale. It never changes, so that a retry sends the very same payment. */
export interface ReviewedSalePayment {
  readonly id: string;
  readonly amount: string;
  readonly currency: string;
  readonly payment_date: string;
  readonly splits: readonly Readonly<PaymentSplit>[];
}

const MAX_SPLITS = 20;
const CURRENCY_CODE = /^[A-Z]{3}$/;

/** What is left to pay of a sale. A balance that the server names itself must agree. */
export function invoicePaymentDue(sale: PayableSale, currency: unknown): PaymentDue {
  const { day, total, paid, due } = readDue(sale, currency);
  const write = (minor: bigint) => pageMoney().format(minor, String(currency), day);
  return { total: write(total), paid: write(paid), due: write(due) };
}

/** What the amounts add up to as they are typed. */
export function splitPaymentSummary(
  amounts: readonly string[],
  due: string,
  currency: string,
  day?: string,
): SplitSummary {
  const dueMinor = amountMinor(due, currency, day);
  if (dueMinor < 0n) throw new Error('Invoice balance must not be negative');
  const entered = amounts.map((amount) => amountMinor(amount.trim() || '0', currency, day));
  if (entered.some((amount) => amount < 0n)) throw new Error('Payment amounts must not be negative');
  const totalMinor = sum(entered);
  const write = (minor: bigint) => pageMoney().format(minor, currency, day);
  return { total: write(totalMinor), totalMinor, remaining: write(totalMinor < dueMinor ? dueMinor - totalMinor : 0n) };
}

/** The bank accounts that can take money for a sale in this currency. One damaged row refuses the whole list. */
export function paymentBankSources(answer: unknown, saleCurrency: string, businessCurrency: string): BankSource[] {
  if (!Array.isArray(answer)) throw new Error('Bank sources are unavailable');
  const sources = answer.map(readBankSource);
  if (new Set(sources.map((source) => source.id)).size < sources.length) throw damagedBankSource();
  return sources.filter(({ currency }) => currency === saleCurrency || currency === businessCurrency);
}

/** Checks what the person entered and fixes it as the payment to send. */
export function reviewedSalePayment(review: PaymentReview): ReviewedSalePayment {
  const { id, sale, date } = review;
  const { currency } = sale;
  if (!id || !sale.id || typeof sale.id !== 'string' || sale.status !== 'posted' || typeof currency !== 'string') {
    throw new Error('Select a posted sale with a balance due');
  }
  if (!isCalendarDay(date)) throw new Error('Choose a valid payment date');
  const { day, due } = readDue(sale, currency);
  const money = pageMoney();
  if (money.currencyExponent(currency, day) !== money.currencyExponent(currency, date)) {
    throw new Error('Dated payment currency needs a confirmed backend contract');
  }

  const amountOf = (split: PaymentSplit) => amountMinor(split.amount, currency, date);
  const splits = review.splits.filter((split) => amountOf(split) !== 0n);
  for (const split of splits) checkSplit(split, amountOf(split), review);
  if (splits.length < 1 || splits.length > MAX_SPLITS) {
    throw new Error('Choose between one and twenty payment sources');
  }
  const amount = sum(splits.map(amountOf));
  if (amount > due) {
    throw new Error('This payment exceeds the invoice balance. Record an advance from the customer payment screen.');
  }
  return Object.freeze({
    id,
    amount: money.format(amount, currency, date),
    currency,
    payment_date: date,
    splits: Object.freeze(splits.map((split) => Object.freeze({ ...split }))),
  });
}

/** Throws unless the server's answer proves that this very payment was recorded. */
export function paymentConfirmation(answer: unknown, id: string, amount: string, currency: string, day?: string): void {
  if (!isRecord(answer)) throw new Error('Payment confirmation is unavailable; keep this payment and retry');
  const { payment_no: number } = answer;
  const isNumbered = typeof number === 'string' && number.trim() !== '';
  if (
    answer.id !== id ||
    !isNumbered ||
    answer.currency !== currency ||
    amountMinor(answer.amount, currency, day) !== amountMinor(amount, currency, day)
  ) {
    throw new Error('Payment confirmation is incomplete; keep this payment and retry');
  }
}

function readDue(sale: PayableSale, currency: unknown) {
  const day = financialDate(sale.sale_date);
  const read = (amount: unknown) => amountMinor(amount, currency, day);
  const total = read(sale.total_exact ?? sale.total);
  const paid = read(sale.paid_exact ?? sale.amount_received ?? sale.paid);
  if (total < 0n || paid < 0n) throw new Error('Invoice total and payments must not be negative');
  const due = total - paid;
  if (due < 0n) throw new Error('Invoice payment exceeds its total');
  const balance = sale.balance_due ?? sale.balance;
  if (balance !== undefined && balance !== null && read(balance) !== due) {
    throw new Error('Invoice balance disagrees with its total and payments');
  }
  return { day, total, paid, due };
}

function checkSplit(split: PaymentSplit, amount: bigint, { banks, bankProblem }: PaymentReview): void {
  const { payment_method: method, bank_account_id: account } = split;
  if (amount < 0n || !isWayToPay(method)) {
    throw new Error('Choose cash or bank and enter a positive exact amount');
  }
  if (bankProblem && (method !== 'cash' || account)) {
    throw new Error('Bank sources are unavailable; reconnect before choosing this source');
  }
  if (account && (method === 'cash' || !banks.some((bank) => bank.id === account))) {
    throw new Error('Choose an available bank account');
  }
}

function readBankSource(row: unknown): BankSource {
  const { id, name, currency } = isRecord(row) ? row : {};
  if (typeof id !== 'string' || typeof name !== 'string' || typeof currency !== 'string') throw damagedBankSource();
  if (!id || !name.trim() || !CURRENCY_CODE.test(currency)) throw damagedBankSource();
  return { id, name, currency };
}

function damagedBankSource(): Error {
  return new Error('Bank source identity or currency is unavailable');
}
