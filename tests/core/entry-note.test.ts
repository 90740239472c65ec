/*
 * Checks that notes of automatic entries, stored as English sentences, are recognised and said in
 * the reader's language. `entryNote` fills a template, and `sayNote` has to find the template and
 * its values again from the text alone. The stubbed `ZarlenI18n` answers from the real Urdu table,
 * and `language` is shared by the whole file.
 */
import { expect, test, vi } from 'vitest';
import { sayNote } from '../../public/core/entry-note.ts';
import { valuesIn } from '../../public/core/messages.ts';
import { ENTRY_NOTES, entryNote } from '../../public/shared/entry-notes.ts';
import { fillMessage, type MessageValues } from '../../public/shared/fill-message.ts';
import { entriesOf } from '../../tools/texts/packs.ts';
import { readTable } from '../../tools/texts/table.ts';

const terms = new Map(Object.entries(entriesOf('ur', readTable())));
let language = 'ur';
vi.stubGlobal('ZarlenI18n', {
  language: () => language,
  translate: (text: string) => terms.get(text) ?? text,
  formatMessage: (text: string, values: MessageValues) =>
    fillMessage(text, terms.get(text) ?? text, valuesIn('ur', values)),
});

test('what an automatic entry says is stored in English and read in Urdu; what people wrote stays', () => {
  const values = { name: 'Oven', month: 'December 2026', from: '1 Dec 2026', to: '31 Dec 2026', reference: 'JV-7' };
  for (const note of ENTRY_NOTES) {
    const stored = entryNote(note, { ...values, account: 'Cash', order: 'MO-1: late', number: 'INV-1' });
    expect(terms.has(note), note).toBe(true);
    // A month name or a small English word left over would mean that the template wasn't
    // recognised or a value stayed untranslated.
    expect(sayNote(stored), stored).not.toMatch(/December|\b(of|to|for|from)\b/);
  }
  expect(sayNote('Depreciation of Oven for December 2026')).toMatch(/^\u200fOven کی گھسائی.*دسمبر/);
  expect(sayNote('Rent')).toBe('کرایہ');
  expect(sayNote('Rent of the shop')).toBe('Rent of the shop');
  expect(sayNote(null)).toBe('');
  // The stub reads this variable at each call, so the switch takes effect at once.
  language = 'en';
  expect(sayNote('Wages from 1 Dec 2026 to 31 Dec 2026')).toBe('Wages from 1 Dec 2026 to 31 Dec 2026');
});
