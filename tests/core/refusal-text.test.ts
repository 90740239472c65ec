import { expect, test, vi } from 'vitest';
import { refusalText } from '../../public/core/refusal-text.ts';
import { fillMessage, type MessageValues } from '../../public/shared/fill-message.ts';
import { refusalOf } from '../../server/http/errors.ts';
import { refuse } from '../../server/http/refusal.ts';

const terms = new Map<string, string>();
vi.stubGlobal('ZarlenI18n', {
  addTerms: (_code: string, entries: Record<string, string>) => {
    for (const [english, urdu] of Object.entries(entries)) terms.set(english, urdu);
  },
  translate: (text: string) => terms.get(text) ?? text,
  formatMessage: (text: string, values: MessageValues) => fillMessage(text, terms.get(text) ?? text, values),
});
await import('../../public/services/i18n/ur.ts');

/** What a page gets for it. */
function answerOf(work: () => never): unknown {
  try {
    return work();
  } catch (error) {
    const { message, code, details } = refusalOf(error);
    return JSON.parse(JSON.stringify({ ...details, error: message, code }));
  }
}

test('a refusal with values is read in Urdu, and still holds its English sentence', () => {
  const answer = answerOf(() =>
    refuse(409, 'RETURN_EXCEEDS_SOURCE', [
      'Of {name} no more than {count} can still be returned.',
      { name: 'Soap', count: '2' },
    ]),
  );
  expect(answer).toMatchObject({ error: 'Of Soap no more than 2 can still be returned.' });
  expect(refusalText(answer)).toBe('Soap میں سے اب زیادہ سے زیادہ 2 واپس ہو سکتے ہیں۔');
});

test.each([
  ['one without values', { error: 'Closed.' }, 'Closed.'],
  ['one whose values are unreadable', { error: 'Closed.', phrase: ['{name} is archived.', { name: {} }] }, 'Closed.'],
  ['an answer without words', { code: 'X' }, undefined],
])('%s', (_what, answer, text) => expect(refusalText(answer)).toBe(text));

// One that lost a value can't be said at all.
test('every Urdu message holds the values of the English one', () => {
  const slots = (text: string) => (text.match(/\{[a-z_]+\}/g) ?? []).sort().join();
  expect([...terms].filter(([english, urdu]) => slots(english) !== slots(urdu))).toEqual([]);
});
