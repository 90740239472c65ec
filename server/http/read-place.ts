import { Misfit, text } from './read.ts';
import type { Reader } from './route.ts';

const CURRENCIES = new Set(Intl.supportedValuesOf('currency'));
const COUNTRIES = new Intl.DisplayNames('en', { type: 'region', fallback: 'none' });

/** A currency that is in use somewhere, by its three letters. */
export const currency: Reader<string> = (value) => {
  const code = text(3)(value).toUpperCase();
  if (!CURRENCIES.has(code)) throw new Misfit('must be the code of a currency, like PKR');
  return code;
};

/** A country by its two letters. */
export const country: Reader<string> = (value) => {
  const code = text(2)(value).toUpperCase();
  if (!/^[A-Z]{2}$/.test(code) || code === 'ZZ' || !COUNTRIES.of(code)) {
    throw new Misfit('must be the code of a country, like PK');
  }
  return code;
};

/** Every country with its English name, in the order of the names. */
export function listCountries(): { code: string; name: string }[] {
  const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];
  return letters
    .flatMap((first) => letters.map((second) => first + second))
    .filter((code) => !NO_COUNTRIES.includes(code) && new Intl.Locale(`und-${code}`).region === code)
    .map((code) => ({ code, name: COUNTRIES.of(code) ?? '' }))
    .filter(({ name }) => name !== '')
    .sort((one, other) => one.name.localeCompare(other.name, 'en'));
}

/** Codes of unions, lone islands and tests; the codes of countries that are gone mean their successors. */
const NO_COUNTRIES = 'AC CP DG EU EZ IC QO TA UN XA XB ZZ'.split(' ');

/** A time zone by its place. An offset is none: it doesn't know about summer time. */
export const timeZone: Reader<string> = (value) => {
  const name = text(64)(value);
  try {
    if (/^[A-Za-z]/.test(name)) return new Intl.DateTimeFormat('en', { timeZone: name }) && name;
  } catch {}
  throw new Misfit('must be a time zone, like Asia/Karachi');
};

/** The time zone of a whole country; undefined where it has several, such as the United States. */
export function zoneOfCountry(code: string): string | undefined {
  const locale: Intl.Locale & Zones = new Intl.Locale(`und-${code}`);
  const [zone, another] = locale.getTimeZones?.() ?? locale.timeZones ?? [];
  return another ? undefined : zone;
}

/** Later versions of Node have the function alone. */
interface Zones {
  readonly timeZones?: readonly string[];
  getTimeZones?(): readonly string[];
}
