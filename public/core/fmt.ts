import { isCalendarDay } from '../../packages/shared/calendar-day.ts';
import { groupThousands } from '../shared/group-thousands.ts';
import { esc } from './markup.ts';
import { dayIn } from './messages.ts';
import { type Settings, state } from './state.ts';

/** An amount as its decimal text. A number is taken by its shortest text. */
export type Amount = string | number | bigint | null | undefined;

/**
 * Writes values for the eye. Figures look the same on every page, device and paper, as the application's languages write them
 * where it is used: 1,234.50, and below zero -1,234.50. `groupThousands` sets the commas, for the server, too. Nothing here throws,
 * and money is never rounded.
 */
export const fmt = { money, amount, num, qty, date, time, moment, esc };

const UNKNOWN = '—';
const AMOUNT = /^(-?)(\d+)(?:\.(\d+))?$/;
const CODE = /^[A-Z]{3}$/;
/** The parts of a day, four hours each. */
const PARTS_OF_DAY = [
  'at night',
  'in the morning',
  'in the morning',
  'in the afternoon',
  'in the evening',
  'at night',
] as const;
const MOMENT = /^(\d{4}-\d\d-\d\d)(?:(T\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:\d\d)?)?$/;

/**
 * An amount with its currency: the business's own, or the one given. "—" when it can't be shown exactly at the decimals
 * that the currency has on the accounting day `asOf`.
 */
function money(value: Amount, currency?: string, asOf?: string): string {
  return moneyAs(state.settings, value, currency, asOf);
}

export type MoneyLook = Pick<Settings, 'currency_symbol' | 'currency_format'>;

/** As `fmt.money`, written in the way of these settings. */
export function moneyAs(
  { currency_symbol: own, currency_format: format }: MoneyLook,
  value: Amount,
  currency?: string,
  asOf?: string,
): string {
  const exact = exactFigure(value, currency, asOf);
  if (!exact) return UNKNOWN;
  const { sign, figure, code, isHome } = exact;
  return sign + withSymbol(figure, (isHome && own) || code, code, format);
}

/** A figure that is written already, with the code of its currency. A minus stands before both. */
export const withCode = (code: string, figure: string): string =>
  figure.startsWith('-') ? `-${code} ${figure.slice(1)}` : `${code} ${figure}`;

/** The figure alone, for a statement that names its currency once. "—" exactly when `money` is. */
function amount(value: Amount, currency?: string, asOf?: string): string {
  const exact = exactFigure(value, currency, asOf);
  return exact ? exact.sign + exact.figure : UNKNOWN;
}

/** A grouped number with at most three decimals. */
function num(value: unknown): string {
  return NUMBER.format(asNumber(value));
}

/** A quantity as a person would type it. */
function qty(value: unknown): string {
  return String(asNumber(value));
}

/** "5 Jan 2026", on every device alike; other languages have words of their own. Text that names no date comes back as it is. */
function date(value: unknown): string {
  if (!value) return UNKNOWN;
  const moment = readMoment(value);
  if (!moment) return String(value);
  return dayIn(globalThis.ZarlenI18n?.language() ?? 'en', dayOf(moment));
}

/** Hour and minute, by 12 or 24 hours as on this device. Empty when the text holds no time. */
function time(value: unknown): string {
  const moment = readMoment(value);
  if (!moment?.hasTime) return '';
  const { at, zone } = moment;
  const hour = zone ? at.getUTCHours() : at.getHours();
  return times(zone)
    .formatToParts(at)
    .map(({ type, value }) => (type === 'dayPeriod' ? partOfDay(hour, value) : value))
    .join('');
}

/** "AM" or "PM", as the device says, where the person's language has no words of its own. */
function partOfDay(hour: number, inEnglish: string): string {
  const part = PARTS_OF_DAY[Math.floor(hour / 4)] ?? '';
  const said = globalThis.ZarlenI18n?.translate(part) ?? part;
  return said === part ? inEnglish : said;
}

/** The day, and the time where there is one. */
function moment(value: unknown): string {
  return [date(value), time(value)].filter(Boolean).join(' ');
}

interface ExactFigure {
  sign: '-' | '';
  figure: string;
  code: string;
  isHome: boolean;
}

function exactFigure(value: Amount, currency?: string, asOf?: string): ExactFigure | null {
  const home = globalThis.Money?.functionalCurrency() || state.settings.functional_currency;
  const code = currency || home;
  const decimals = code ? decimalsOf(code, asOf) : undefined;
  const [, minus, whole, fraction = ''] = AMOUNT.exec(String(value)) ?? [];
  if (!code || decimals === undefined || !whole || /[1-9]/.test(fraction.slice(decimals))) return null;

  const shown = fraction.slice(0, decimals);
  const isZero = !/[1-9]/.test(whole + shown);
  const figure = groupThousands(`${BigInt(whole)}${decimals > 0 ? `.${shown.padEnd(decimals, '0')}` : ''}`);
  return { sign: minus && !isZero ? '-' : '', figure, code, isHome: code === home };
}

/** Undefined when nobody can say how many decimals the currency has. */
function decimalsOf(code: string, asOf?: string): number | undefined {
  try {
    return globalThis.Money?.currencyExponent(code, asOf);
  } catch {
    return undefined;
  }
}

function withSymbol(figure: string, symbol: string, code: string, format: string | undefined): string {
  switch (format) {
    case 'prefix_space':
      return `${symbol} ${figure}`;
    case 'prefix_nospace':
      return symbol + figure;
    case 'suffix':
    case 'suffix_space':
      return `${figure} ${symbol}`;
    case 'code_suffix':
      return `${figure} ${code}`;
    default:
      // The owner has not chosen: a sign stands close to the figure, a code apart.
      return CODE.test(symbol) ? `${symbol} ${figure}` : symbol + figure;
  }
}

function asNumber(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}

interface Moment {
  at: Date;
  /** The zone in which `at` reads as the text does; undefined is the device's own. */
  zone: 'UTC' | undefined;
  hasTime: boolean;
}

/** A day or a time without an offset is shown as it is written, wherever the device is. */
function readMoment(value: unknown): Moment | null {
  const text = String(value ?? '');
  const [, day, clock = '', offset] = MOMENT.exec(text.includes('T') ? text : text.replace(' ', 'T')) ?? [];
  if (!isCalendarDay(day)) return null;
  const at = new Date(`${day}${clock || 'T00:00'}${offset ?? 'Z'}`);
  return Number.isNaN(at.getTime()) ? null : { at, zone: offset ? undefined : 'UTC', hasTime: clock !== '' };
}

/** "2026-03-10". No language writes it so in every browser: Safari has 10/03/2026 where Chrome has 2026-03-10. */
const dayOf = ({ at, zone }: Moment): string =>
  new Date(zone ? at : at.getTime() - at.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);

const NUMBER = new Intl.NumberFormat('en', { maximumFractionDigits: 3 });

/** Whether the device counts 12 hours or 24. */
const ownHours = () => new Intl.DateTimeFormat(undefined, { hour: 'numeric' }).resolvedOptions().hourCycle;

/** Making a formatter costs far more than using it, and tables use them by the thousand. */
const times = kept(
  (timeZone: string | undefined) =>
    new Intl.DateTimeFormat('en', { hour: '2-digit', minute: '2-digit', timeZone, hourCycle: ownHours() }),
);

function kept<Choice extends readonly unknown[], Formatter>(make: (...choice: Choice) => Formatter) {
  const made = new Map<string, Formatter>();
  return (...choice: Choice): Formatter => {
    const key = choice.join();
    const formatter = made.get(key) ?? make(...choice);
    made.set(key, formatter);
    return formatter;
  };
}
