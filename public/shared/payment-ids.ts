import { listedCountry } from '../../packages/shared/countries.ts';

/** The ids under which a business is paid, as they are written on reminders and checked on saving. */

/** The compact IBAN of a bank in one of our countries, with its check digits proved; nothing when the text isn't one. */
export function normaliseIban(value: unknown): string | undefined {
  const iban = String(value ?? '')
    .replace(/[\s-]/g, '')
    .toUpperCase();
  if (!/^\d\d$/.test(iban.slice(2, 4)) || !listedCountry(iban.slice(0, 2))?.iban.test(iban.slice(4))) return undefined;
  let remainder = 0;
  for (const character of iban.slice(4) + iban.slice(0, 4)) {
    for (const digit of String(Number.parseInt(character, 36))) remainder = (remainder * 10 + Number(digit)) % 97;
  }
  return remainder === 1 ? iban : undefined;
}

/** The mobile number behind a Raast ID, 03 and nine digits; nothing when the text isn't one. */
export function normaliseRaastId(value: unknown): string | undefined {
  const id = String(value ?? '')
    .replace(/[\s()-]/g, '')
    .replace(/^\+?92(?=3\d{9}$)/, '0');
  return /^03\d{9}$/.test(id) ? id : undefined;
}
