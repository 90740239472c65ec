import { dayIn, valuesIn } from '../core/messages.ts';
import type { Platform } from '../platform/platform.ts';
import { send } from '../shared/events.ts';
import { fillMessage, type MessageValues, translationOf } from '../shared/fill-message.ts';
import { type Language, type LanguageCode, languages } from '../shared/languages.ts';
import { publish } from '../shared/publish.ts';
import { localKeys } from '../shared/storage-keys.ts';
import { firstLanguage, linkedLanguage } from './i18n/language-choices.ts';
import { createDictionaries, type Entries } from './i18n/merchant-i18n-dictionaries.ts';
import { createPageTranslator } from './i18n/merchant-i18n-page.ts';

/**
 * Speaks the languages of the people at the till. Screens are written in English, and each whole text is the key of its
 * translation; a text that nobody has translated stays English.
 */
export interface MerchantI18n {
  readonly languages: readonly Language[];
  /** The code of the language in force. */
  language(): LanguageCode;
  /** The translation of exactly this text, else the text itself. */
  translate(key: string): string;
  /** The translated message with its named slots filled. Fails where a value is missing or the translation lost a slot. */
  formatMessage(key: string, values?: MessageValues): string;
  /** A day such as 2026-03-02 as the language writes it; anything else as it came. */
  formatDate<Value>(day: Value): Value | string;
  /** For the language packs: adds translations, or replaces those that are there. */
  addTerms(code: string, entries: Entries): void;
  /** A copy of all that a language knows, for a paper in another language than the screen's. */
  termsFor(code: string): Map<string, string>;
  isPackLoaded(code: string): boolean;
  /** Fetches a language without choosing it. False when it could not be had; a later call tries again. */
  loadPack(code: string): Promise<boolean>;
  /** Translates a part of the page now, for who can't wait until the change was noticed. */
  applyTo(container: Node): void;
  /** Translates a part now and after every change. The page's body is observed from the start. */
  observe(container: Node): () => void;
  /** Switches the page's language and direction, and keeps the choice. */
  setLanguage(code: string): void;
}

declare global {
  var ZarlenI18n: MerchantI18n | undefined;
}

export function createMerchantI18n(platform: Platform): MerchantI18n {
  const { storage, page } = platform;
  const chosen = storage.local.read(localKeys.language);
  let current = firstLanguage(chosen);
  // Later visits don't come from there.
  if (current.code !== chosen && current.code === linkedLanguage())
    storage.local.write(localKeys.language, current.code);

  const dictionaries = createDictionaries(platform, (code) => {
    if (code === current.code) translator.refresh();
  });
  const find = (key: string) => dictionaries.of(current.code).get(key);
  const translate = (key: string) => find(String(key)) ?? String(key);
  const formatMessage: MerchantI18n['formatMessage'] = (key, values) =>
    fillMessage(String(key), translationOf(String(key), values, find), valuesIn(current.code, values));
  const formatDate: MerchantI18n['formatDate'] = (day) => dayIn(current.code, day);
  const translator = createPageTranslator({
    isEnglish: () => current.code === 'en',
    find,
    translate,
    formatMessage,
    formatDate,
  });

  /** Doesn't wait for the words: when they come, what is observed is translated again. */
  function speak(): void {
    void dictionaries.load(current.code);
    document.documentElement.lang = current.code;
    document.documentElement.dir = current.dir;
  }

  speak();
  globalThis.ZarlenEarlyShell?.returnToEnglish();
  translator.keep(document.body);

  return {
    languages: Object.freeze(languages.map((language) => ({ ...language }))),
    language: () => current.code,
    translate,
    formatMessage,
    formatDate,
    addTerms: dictionaries.add,
    termsFor: (code) => new Map(dictionaries.of(code)),
    isPackLoaded: dictionaries.isPackLoaded,
    loadPack: dictionaries.load,
    applyTo: translator.applyTo,
    observe: translator.observe,
    setLanguage(code) {
      const chosen = languages.find((language) => language.code === code);
      if (!chosen) throw new Error('Unsupported language');
      current = chosen;
      speak();
      translator.dropDetached();
      translator.refresh();
      storage.local.write(localKeys.language, code);
      send(page, 'zarlen:language-change');
    },
  };
}

export const installMerchantI18n = (platform: Platform) => publish('ZarlenI18n', createMerchantI18n(platform));
