import type { Platform } from '../../platform/platform.ts';
import { type Language, type LanguageCode, languages } from '../../shared/languages.ts';
import { localKeys } from '../../shared/storage-keys.ts';

/** A customer reads a reminder in their own language, whatever the screen speaks. */

/** What every language has to say before a customer can be written to in it. */
const NEEDED = 'Earliest open document due date: {date}.';

/** Those in which a reminder can be written now. */
export function customerLanguages(): readonly (Language & { readonly code: LanguageCode })[] {
  return languages.filter(({ code }) => code === 'en' || globalThis.ZarlenI18n?.termsFor(code).has(NEEDED));
}

/** The one that was chosen last on this device, else that of the screen. */
export function customerLanguage({ storage }: Platform): LanguageCode {
  const chosen = storage.local.read(localKeys.customerLanguage);
  const known = customerLanguages().find(({ code }) => code === chosen);
  return known?.code ?? globalThis.ZarlenI18n?.language() ?? 'en';
}

export const keepCustomerLanguage = ({ storage }: Platform, code: LanguageCode) =>
  storage.local.write(localKeys.customerLanguage, code);

/** Gives the phrase of that language for an English one. */
export function wordsIn(code: LanguageCode): (phrase: string) => string {
  const terms = globalThis.ZarlenI18n?.termsFor(code);
  return (phrase) => terms?.get(phrase) ?? phrase;
}
