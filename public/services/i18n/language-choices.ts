import type { MerchantI18n } from '../merchant-i18n.ts';

/** The languages whose dictionary there is. */
const SPOKEN: readonly string[] = ['en', 'ur'];

/** For who has chosen none yet: the first of the browser's languages that has a dictionary. */
export const browserLanguage = (): string | undefined =>
  (globalThis.navigator?.languages ?? [])
    .map((language) => SPOKEN.find((code) => language.toLowerCase().split('-')[0] === code))
    .find((code) => code !== undefined);

/** What a language picker offers, the language in force chosen. Who chose one without a dictionary before keeps it. */
export function languageChoices(i18n: MerchantI18n): readonly HTMLOptionElement[] {
  const spoken = i18n.language();
  return i18n.languages
    .filter(({ code }) => SPOKEN.includes(code) || code === spoken)
    .map(({ code, label }) => {
      const option = new Option(label, code, false, code === spoken);
      option.dataset.noI18n = '';
      return option;
    });
}
