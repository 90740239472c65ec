import type { LocalBook } from '../../../packages/database/open-book.ts';
import { exactMinorInput } from '../../../packages/database/posting/exact-amounts.ts';
import { decimalParts } from '../../../packages/shared/decimal.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { ExactMoney } from '../../shared/money.ts';

/** How the body maps read what a screen would send to the server. Nothing is rounded, and nothing is guessed. */
export type Body = Readonly<Record<string, unknown>>;

/** What a map knows beside the body. */
export interface MapContext {
  /** The only currency in which the device posts. */
  currency: string;
  book: Pick<LocalBook, 'identity' | 'raw'>;
  path: string;
}

/** A number's digits beyond these may be binary noise. */
const EXACT_DIGITS = 15;

export const isPresent = (value: unknown) => value !== undefined && value !== null;

/** True when one of the members says something: forms send the names of all their fields, also of those left empty. */
export const says = (body: Body, ...names: string[]): boolean =>
  names.some((name) => {
    const value = body[name];
    return Array.isArray(value) ? value.length > 0 : Boolean(value);
  });

/** The first of the members that is there. */
export const pick = (body: Body, ...names: string[]): unknown => names.map((name) => body[name]).find(isPresent);

export const pickText = (body: Body, ...names: string[]): string | undefined => textOf(pick(body, ...names));

/** What somebody has said of a stock count; null where they can be asked. */
export const saidOfCount = ({ keeps_count: keepsCount }: Body) =>
  keepsCount === null || typeof keepsCount === 'boolean' ? { keepsCount } : {};

/** One of the words that the writer knows; it refuses all others itself, in its own terms. */
export const pickWord = <Word extends string>(body: Body, ...names: string[]) =>
  pickText(body, ...names) as Word | undefined;

/** Parts per million. */
export function pickRate(body: Body, ...names: string[]): number | undefined {
  const rate = pick(body, ...names);
  return isPresent(rate) ? exactMinorInput(rate, 'A tax rate') : undefined;
}

/** Minor units from the member that holds them, else from the first of those in major units; undefined without any. */
export function pickAmount(body: Body, currency: string, minor: string, ...major: string[]): number | undefined {
  if (isPresent(body[minor])) return exactMinorInput(body[minor], 'An amount');
  const amount = pick(body, ...major);
  return isPresent(amount) ? majorToMinor(amount, currency) : undefined;
}

/** The lines of a document. What is no record is kept as an empty line, for the writer to refuse. */
export const linesIn = (value: unknown): Body[] =>
  Array.isArray(value) ? value.map((line) => (isRecord(line) ? line : {})) : [];

export const textOf = (value: unknown): string | undefined => (isPresent(value) ? String(value) : undefined);

/** Absent and empty are 0. An amount with more decimals than its currency has is refused. */
export function majorToMinor(value: unknown, currency: string): number {
  const money = offlineMoney();
  if (!isPresent(value) || String(value).trim() === '') return 0;
  const isInexact = typeof value === 'number' && !Number.isInteger(value);
  const amount = isInexact ? Number(value.toPrecision(EXACT_DIGITS)) : String(value);
  const minor = money.toMinor(amount, currency);
  if (/[1-9]/.test(decimalParts(amount).fraction.slice(money.currencyExponent(currency)))) {
    throw new Error('Financial amount exceeds its currency precision');
  }
  return minor;
}

/** Refuses a purchase that says more than a device can keep: nothing of it may be lost on the way. */
export function checkPurchaseTerms(body: Body, currency: string): void {
  const refusal = (message: string) =>
    new ApiError(message, { status: 409, code: 'OFFLINE_PURCHASE_TERMS_UNSUPPORTED' });
  const hasDiscount = (pickAmount(body, currency, 'discount_minor', 'discount') ?? 0) !== 0;
  if (hasDiscount || says(body, 'initial_payment', 'service_items', 'notes')) {
    throw refusal(
      'This purchase has payment, service, note or discount terms that need online review. Keep this original draft; nothing was posted.',
    );
  }
  if (says(body, 'due_date', 'supplier_bill_no')) {
    throw refusal(
      'The due date and the supplier bill number need a connection. Reconnect before recording this purchase; your draft is kept.',
    );
  }
}

export function offlineMoney(): ExactMoney {
  if (globalThis.Money) return globalThis.Money;
  throw new ApiError(
    'Exact offline money authority is unavailable. Reconnect/reload before recording financial data.',
    { status: 503, code: 'OFFLINE_MONEY_AUTHORITY_MISSING' },
  );
}
