/*
 * Checks the markup that shows how typed or spoken words would be booked before anyone confirms
 * them. Most cases go through `guess`, which sets up a fake parser with a prepared answer and
 * reduces the markup to plain text. The last test uses the real `readEntry` instead, so the
 * sheet's own examples are held against the reader that must understand them.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { guessMarkup } from '../../../public/services/commands/shell-qv-guess.ts';
import { QV_EXAMPLES } from '../../../public/services/commands/shell-qv-sheet.ts';
import { readEntry } from '../../../public/shared/instructions/read-entry.ts';
import type { SpokenEntry } from '../../../public/shared/voice-entry.ts';

afterEach(() => {
  vi.unstubAllGlobals();
});

/**
 * An Error given as `entry` is thrown by the parser; a partial entry gets an empty `problems`
 * unless it brings its own. Tags become blanks and runs of blanks become one, so texts can be
 * matched across elements, while escaped characters stay escaped.
 */
function guess(entry: Partial<SpokenEntry> | Error, { words = 'some words', isOnline = true } = {}): string {
  const parse = () => {
    if (entry instanceof Error) throw entry;
    return { problems: [], ...entry };
  };
  vi.stubGlobal('ZarlenVoiceEntry', { parse });
  const markup = guessMarkup(words, { accounts: () => [], currency: 'PKR', isOnline });
  return markup.replace(/<[^>]*>/g, ' ').replace(/\s+/g, ' ');
}

const cash = { code: '1000', name: 'Cash <b>' };

test.for<[Partial<SpokenEntry>, ...string[]]>([
  [
    { kind: 'receipt', amount: '5000', debit: cash, credit: { code: '' }, payee: 'Ahmed' },
    'Money received · PKR 5,000',
    'Debit Cash &lt;b&gt; (1000)',
    'Credit Customer receivable',
  ],
  [
    { kind: 'payment', amount: '20', debit: null, credit: cash, payee: 'Bilal' },
    'Money paid · PKR 20',
    'Debit Supplier payable',
  ],
  [{ kind: 'transfer', amount: '20', debit: null, credit: cash }, 'Money moved', 'Choose the account in the next step'],
  [
    { kind: 'payment', amount: null, problems: ['How much?', 'Who?', 'When?'] },
    'Needs clarification: How much? · Who?',
  ],
  [{}, 'Say how much, who paid whom, and what for'],
])('%o is shown as it would be entered', ([entry, ...texts]) => {
  for (const text of texts) expect(guess(entry)).toContain(text);
});

test('what cannot be read is left to the review', () => {
  expect(guess({}, { words: '' })).toContain('Type or record who');
  // An empty entry got another text above, so here it is the length of 1,001 characters that turns
  // the words away.
  expect(guess({}, { words: 'a'.repeat(1_001) })).toContain('You choose the accounts in the next step');
  expect(guess(new Error('No chart'))).toContain('This device can’t suggest accounts');
  expect(guess({ kind: 'transfer', amount: '1' }, { isOnline: false })).toContain('You are offline');
});

test.each(Object.values(QV_EXAMPLES).flat())('"%s", which the sheet itself proposes, is clear enough', (words) => {
  vi.stubGlobal('ZarlenVoiceEntry', { parse: readEntry });
  const markup = guessMarkup(words, { accounts: () => [], currency: 'PKR', isOnline: true });
  expect(markup).not.toMatch(/More than one number|Say the amount/);
});
