import { CodedError } from '../../../packages/shared/coded-error.ts';
import { powerOfTen, scaleDecimal, sum, writeDecimal } from '../../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import type { ExactMoney } from '../money.ts';

/** A record as the server tells it. */
export type Payload = Readonly<Record<string, unknown>>;

/**
 * The shell shows amounts as numbers and keeps the exact minor units beside them. An amount becomes such a number exactly
 * or not at all: none is ever taken for zero, and none loses a digit.
 */

/** Whole minor units as text, as the value has them; nothing when it isn't exact. */
export function minorText(value: unknown): string | undefined {
  if (typeof value === 'bigint' || Number.isSafeInteger(value)) return String(value);
  const text = typeof value === 'string' ? value.trim() : '';
  return isSignedDigits(text) && Number.isSafeInteger(Number(text)) ? text : undefined;
}

/** The exact text that is kept beside a number. An `optional` amount that isn't there is "0". */
export function minorIfExact(value: unknown, optional = false): string | undefined {
  if (isAbsent(value)) return optional ? '0' : undefined;
  return minorText(value);
}

/** Minor units to calculate with; an amount that isn't there is 0. */
export function wholeMinor(value: unknown, complaint = `Not whole minor units: ${value}`): bigint {
  const text = minorIfExact(value, true);
  if (text === undefined) throw new CodedError('PULL_AMOUNT_MALFORMED', complaint);
  return BigInt(text);
}

/** A number for the screen from whole minor units. An `optional` amount that isn't there is 0 on the server too. */
export function fromMinor(value: unknown, currency?: string, optional = false): number {
  if (isAbsent(value)) {
    if (optional) return 0;
    throw new CodedError('PULL_AMOUNT_MISSING', 'A required amount is missing');
  }
  const text = minorText(value);
  if (text === undefined) throw new CodedError('PULL_AMOUNT_MALFORMED', `Not whole minor units: ${value}`);
  const figure = majorFigure(text, currency ?? currencyOf({}));
  if (figure === undefined) {
    throw new CodedError('PULL_AMOUNT_UNREPRESENTABLE', `Amount ${text} cannot be shown exactly on this device`);
  }
  return figure;
}

/** An amount of the record, in the record's own currency. */
export const money = (record: Payload, value: unknown, optional = false): number =>
  fromMinor(value, currencyOf(record), optional);

const EXACT_DIGITS = 15;

/** The number that stands for so many minor units; nothing when a number can't hold all their digits. */
export function majorFigure(minor: string, currency: string, asOf?: string): number | undefined {
  const exponent = moneyAuthority().currencyExponent(currency, asOf);
  const units = BigInt(minor);
  // With so few digits, dividing gives the same number as the decimal text below.
  if (minor.length <= EXACT_DIGITS) return Number(units) / 10 ** exponent;
  const figure = Number(writeDecimal(units, exponent));
  const isExact = Math.abs(figure) <= Number.MAX_SAFE_INTEGER && scaleDecimal(figure, powerOfTen(exponent)) === units;
  return isExact ? figure : undefined;
}

/** The currency that a record names, else the business's own. */
export function currencyOf(record: Payload): string {
  const code = record.currency || record.currency_code;
  if (typeof code === 'string' && /^\s*[A-Za-z]{3}\s*$/.test(code)) return code.trim().toUpperCase();
  const own = moneyAuthority().functionalCurrency();
  if (!own) throw new CodedError('OFFLINE_FUNCTIONAL_CURRENCY_MISSING', 'Functional currency is unavailable');
  return own;
}

/** Debits and credits of a journal entry, which must agree. The server sends the lines; older ones sent the totals. */
export function journalTotals(entry: Payload): { dr: string; cr: string } {
  const { reference, total_debit_minor: debit, total_credit_minor: credit, lines } = entry;
  if (!isAbsent(debit) || !isAbsent(credit)) {
    const [dr, cr] = [minorIfExact(debit), minorIfExact(credit)];
    if (dr === undefined || cr === undefined) {
      throw new CodedError('PULL_AMOUNT_MALFORMED', 'Malformed journal totals');
    }
    needBalance(reference, BigInt(dr), BigInt(cr));
    return { dr, cr };
  }
  if (!Array.isArray(lines) || lines.length === 0) {
    throw new CodedError('PULL_AMOUNT_MISSING', `Journal ${reference} arrived without lines`);
  }
  const total = (side: string) => sum(lines.map((line) => wholeMinor(line?.[side], 'Malformed journal line amount')));
  const [dr, cr] = [total('debit_minor'), total('credit_minor')];
  needBalance(reference, dr, cr);
  return { dr: String(dr), cr: String(cr) };
}

export const isAbsent = (value: unknown): value is null | undefined | '' =>
  value === undefined || value === null || value === '';

function needBalance(reference: unknown, debits: bigint, credits: bigint): void {
  if (debits !== credits) throw new CodedError('PULL_JOURNAL_UNBALANCED', `Journal ${reference} does not balance`);
}

export function moneyAuthority(): ExactMoney {
  const { Money } = globalThis;
  if (Money) return Money;
  throw new CodedError('OFFLINE_MONEY_AUTHORITY_MISSING', 'Exact currency authority is unavailable');
}
