/*
 * Checks that a sentence kept with its values already filled in can still be said in another
 * language. The sentence has to be matched back to a template, its values read out and put into
 * the translation, where they may stand in another order.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { sayFilled } from '../../public/core/phrases.ts';
import { fillMessage, type MessageValues } from '../../public/shared/fill-message.ts';

/**
 * Templates overlap: `{name}: {left}` also fits the whole sentence about soap, yet the more
 * specific template must win.
 */
const TERMS = new Map([
  ['There is not enough of {name} in {place}.', '{place} میں {name} کافی نہیں ہے۔'],
  ['There is not enough of {name} here. Left: {left}.', 'یہاں {name} کافی نہیں ہے۔ باقی: {left}۔'],
  ['{name}: {left}', '{name}: {left}'],
  ['Ask a manager.', 'مینیجر سے کہیں۔'],
  ['{count} rows need a price', '{count} قطاروں کی قیمت لکھیں'],
]);

afterEach(() => void vi.unstubAllGlobals());

// The row about one price is kept in the singular and must still find the plural template.
test.each([
  ['There is not enough of Soap (large) here. Left: 5.', 'یہاں Soap (large) کافی نہیں ہے۔ باقی: 5۔'],
  ['There is not enough of Tea in Main store.', 'Main store میں Tea کافی نہیں ہے۔'],
  ['Ask a manager.', 'مینیجر سے کہیں۔'],
  ['Rice: 5', 'Rice: 5'],
  ['1 row needs a price', '1 قطاروں کی قیمت لکھیں'],
])('%s', (kept, said) => {
  const of = (text: string) => TERMS.get(text) ?? text;
  vi.stubGlobal('ZarlenI18n', {
    language: () => 'ur',
    termsFor: () => TERMS,
    translate: of,
    formatMessage: (message: string, values: MessageValues) => fillMessage(message, of(message), values),
  });
  expect(sayFilled(kept)).toBe(said);
});
