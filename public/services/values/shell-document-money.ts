import { writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { decimalUnits, isSignedDigits } from '../../../packages/shared/exact-text.ts';
import type { ExactMoney } from '../../shared/money.ts';
import { publish } from '../../shared/publish.ts';

type MoneyAt = Pick<ExactMoney, 'currencyExponent' | 'toMinorExact' | 'timesQtyExact'>;
type Fields = Readonly<Record<string, unknown>>;

/**
 * Reads the amounts, dates and quantities of the shell's documents without ever rounding. What can't be read exactly fails
 * with a sentence: no figure is shown or sent in its place. Quantities are counted in ten-thousandths.
 */
export interface DocumentMoney {
  /** For the eye: groups the thousands of a plain decimal, and changes nothing else. */
  amount(value: unknown): string;
  /** Whole minor units. */
  whole(value: unknown): bigint;
  /** An amount in major units, as older records hold it. */
  major(value: unknown, money: MoneyAt, currency: string, date?: string): bigint;
  /** The day of a document, if it has one. Fails when the currency had other decimals then. */
  date(document: object, money: Pick<MoneyAt, 'currencyExponent'>, currency: string): string | undefined;
  /** One amount: from its exact field `key`, or from the older field `alias` where there is no exact one. */
  document(document: object, key: string, alias: string, money: MoneyAt, currency: string): bigint;
  quantity(value: unknown): bigint;
  signedQuantity(value: unknown): bigint;
  quantityText(scaled: bigint): string;
  /** The shortest text of a quantity above zero. */
  positiveQuantity(value: unknown): string;
  /** `posted`: with the figures that the server gave the line. */
  line(
    line: object,
    money: MoneyAt,
    currency: string,
    posted: boolean,
  ): { quantity: bigint; revenue: bigint; cost: bigint };
}

declare global {
  var DodevaVhellDocumentMoney: DocumentMoney | undefined;
}

const QUANTITY_DECIMALS = 4;
const MAX_SAFE = BigInt(Number.MAX_SAFE_INTEGER);
const PLAIN = /^(-?)(\d+)(\.\d+)?$/;

export const documentMoney: DocumentMoney = {
  amount(value) {
    const text = String(value ?? '');
    const [, sign, whole, decimals = ''] = PLAIN.exec(text) ?? [];
    return whole === undefined ? text : `${sign}${whole.replace(/\B(?=(?:\d{3})+$)/g, ',')}${decimals}`;
  },

  whole(value) {
    if (typeof value === 'bigint') return value;
    if (isSignedDigits(value) || Number.isSafeInteger(value)) return BigInt(String(value));
    throw new Error('Exact document money is unavailable');
  },

  major(value, money, currency, date) {
    if (!isFigure(value)) throw new Error('Document amount is unavailable');
    const text = String(value);
    const [, , whole, decimals = ''] = PLAIN.exec(text) ?? [];
    if (whole === undefined || decimals.length - 1 > money.currencyExponent(currency, date)) {
      throw new Error('Document amount exceeds its currency precision');
    }
    const minor = money.toMinorExact(text, currency, date);
    if (typeof value === 'number' && isUnsafe(minor)) {
      throw new Error('Legacy document amount is unsafe; exact source money is required');
    }
    return minor;
  },

  date(document, money, currency) {
    const { dt } = document as Fields;
    const day = typeof dt === 'string' ? dt.slice(0, 10) : '';
    if (!day) return undefined;
    if (money.currencyExponent(currency, day) !== money.currencyExponent(currency)) {
      throw new Error('Document currency scale differs from the report; dated reporting policy is required');
    }
    return day;
  },

  document(document, key, alias, money, currency) {
    const day = documentMoney.date(document, money, currency);
    const fields = document as Fields;
    if (Object.hasOwn(fields, key)) return documentMoney.whole(fields[key]);
    return documentMoney.major(fields[alias], money, currency, day);
  },

  quantity(value) {
    if (!isFigure(value)) throw new Error('Document quantity is unavailable');
    const scaled = decimalUnits(String(value), QUANTITY_DECIMALS);
    if (scaled === undefined) throw new Error('Document quantity must have at most four decimals');
    if (typeof value === 'number' && isUnsafe(scaled)) {
      throw new Error('Legacy quantity is unsafe; exact quantity text is required');
    }
    return scaled;
  },

  signedQuantity(value) {
    if (typeof value === 'number' && value < 0) return -documentMoney.quantity(-value);
    if (typeof value === 'string' && value.startsWith('-')) return -documentMoney.quantity(value.slice(1));
    return documentMoney.quantity(value);
  },

  quantityText: (scaled) => writeShortDecimal(scaled, QUANTITY_DECIMALS),

  positiveQuantity(value) {
    const scaled = documentMoney.quantity(value);
    if (scaled === 0n) throw new Error('Document line quantity must be positive');
    return documentMoney.quantityText(scaled);
  },

  line(line, money, currency, posted) {
    const fields = line as Fields;
    const text = documentMoney.positiveQuantity(fields.qText ?? fields.q);
    const given = (exact: string, older: string) =>
      fields[exact] === undefined || fields[exact] === null
        ? documentMoney.major(fields[older], money, currency)
        : documentMoney.whole(fields[exact]);
    const extended = (price: string) => money.timesQtyExact(documentMoney.major(fields[price], money, currency), text);
    return {
      quantity: documentMoney.quantity(text),
      revenue: posted ? given('revm', 'rev') : extended('r'),
      cost: posted ? given('cogsm', 'cogs') : extended('k'),
    };
  },
};

export const installDocumentMoney = () => publish('DodevaVhellDocumentMoney', documentMoney);

const isFigure = (value: unknown): value is string | number => typeof value === 'string' || Number.isFinite(value);

const isUnsafe = (value: bigint): boolean => value > MAX_SAFE || value < -MAX_SAFE;
