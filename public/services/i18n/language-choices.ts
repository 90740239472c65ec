import { type Language, type LanguageCode, languages } from '../../shared/languages.ts';
import type { MerchantI18n } from '../merchant-i18n.ts';

/** Punjabi and Sindhi in the letters of India, which our dictionaries don't have. */
const OTHER_LETTERS = /^(?:pa(?!.*(?:arab|pk))|sd.*(?:deva|in)\b)/i;

/** For who has chosen none yet: the first of the browser's languages that we speak. */
const browserLanguage = (): string | undefined =>
  (globalThis.navigator?.languages ?? [])
    .filter((language) => !OTHER_LETTERS.test(language))
    .map((language) => languages.find(({ code }) => language.toLowerCase().split('-')[0] === code)?.code)
    .find((code) => code !== undefined);

/** Pages of the website lead on in their own language. */
export const linkedLanguage = (): string | null => new URLSearchParams(globalThis.location?.search).get('language');

/** The language with which the page begins: what was chosen on this device goes before what a link or the browser asks for. */
export const firstLanguage = (chosen: string | null | undefined): Language & { code: LanguageCode } =>
  [chosen, linkedLanguage(), browserLanguage()]
    .map((wanted) => languages.find(({ code }) => code === wanted))
    .find((known) => known !== undefined) ?? languages[0];

/** What a language picker offers: each by its own name, the one in force chosen. */
export const languageChoices = (i18n: MerchantI18n): readonly HTMLOptionElement[] =>
  i18n.languages.map(({ code, label }) => {
    const option = new Option(label, code, false, code === i18n.language());
    option.lang = code;
    option.dataset.noI18n = '';
    return option;
  });
