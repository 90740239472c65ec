import { esc } from '../../public/shared/escape.ts';
import { entriesOf } from '../texts/packs.ts';
import { readTable } from '../texts/table.ts';
import type { Language } from './page.ts';

/**
 * The help and the guides name buttons and pages of the application as `[Hold bill]`: in English, whatever the language of
 * the text. Readers get what stands on their screen, also after somebody has reworded it in `texts/`.
 */
export function withNames(markup: string, language: Language): string {
  const words = language === 'en' ? {} : entriesOf(language, readTable());
  return markup.replace(/\[([^\][]+)\]/g, (_all, name: string) => `<b class="named">${esc(words[name] ?? name)}</b>`);
}

/** Home differs between the views: where a way begins there, the text also says how it begins on a computer. */
export const WHERE_THINGS_ARE: Readonly<Record<Language, string>> = {
  en: 'What isn’t at Home is under [More], at the foot of the page. “On a computer” also means a phone in the [Professional] view.',
  ur: 'جو چیز ہوم پر نہ ملے وہ صفحے کے نیچے [More] میں ہے۔ ”کمپیوٹر پر“ کا مطلب [Professional] انداز والا موبائل بھی ہے۔',
};
