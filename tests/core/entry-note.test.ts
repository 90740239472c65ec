import { expect, test, vi } from 'vitest';
import { sayNote } from '../../public/core/entry-note.ts';
import { valuesIn } from '../../public/core/messages.ts';
import { ENTRY_NOTES, entryNote } from '../../public/shared/entry-notes.ts';
import { fillMessage, type MessageValues } from '../../public/shared/fill-message.ts';

const terms = new Map<string, string>();
let language = 'ur';
vi.stubGlobal('ZarlenI18n', {
  addTerms: (_code: string, entries: Record<string, string>) => {
    for (const [english, urdu] of Object.entries(entries)) terms.set(english, urdu);
  },
  language: () => language,
  translate: (text: string) => terms.get(text) ?? text,
  formatMessage: (text: string, values: MessageValues) =>
    fillMessage(text, terms.get(text) ?? text, valuesIn('ur', values)),
});
await import('../../public/services/i18n/ur.ts');

test('what an automatic entry says is stored in English and read in Urdu; what people wrote stays', () => {
  const values = { name: 'Oven', month: 'December 2026', from: '1 Dec 2026', to: '31 Dec 2026', reference: 'JV-7' };
  for (const note of ENTRY_NOTES) {
    const stored = entryNote(note, { ...values, account: 'Cash', order: 'MO-1: late' });
    expect(terms.has(note), note).toBe(true);
    expect(sayNote(stored), stored).not.toMatch(/December|\b(of|to|for|from)\b/);
  }
  expect(sayNote('Depreciation of Oven for December 2026')).toMatch(/^\u200fOven کی گھسائی.*دسمبر/);
  expect(sayNote('Rent of the shop')).toBe('Rent of the shop');
  expect(sayNote(null)).toBe('');
  language = 'en';
  expect(sayNote('Wages from 1 Dec 2026 to 31 Dec 2026')).toBe('Wages from 1 Dec 2026 to 31 Dec 2026');
});
