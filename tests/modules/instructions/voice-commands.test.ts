// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseAndExecuteCommand, voiceFinancialCommand } from '../../../public/modules/instructions/voice-commands.ts';
import { moneyIn } from '../../shared/money/fixture.ts';

beforeEach(() => vi.stubGlobal('Money', moneyIn('PKR')));
afterEach(() => vi.unstubAllGlobals());

// Without a named method the money counts as cash. A known currency word is left out, while 'qqq'
// stays in the description. Words that do not ask for a record, or that name no amount, give null.
test.each([
  ['Record cash expense 50 for Stationery', 'expense cash 50 stationery'],
  ['record bank expense 500 for rent', 'expense bank 500 rent'],
  ['add expense 20.50 rupees on tea', 'expense cash 20.50 tea'],
  ['record expense 20 qqq for taxi', 'expense cash 20 qqq for taxi'],
  ['new card sale 500 pkr', 'sale card 500 '],
  ['paid 500 for tea', null],
  ['record expense', null],
])('dictated money is read as it was said: %s', (words, expected) => {
  const read = voiceFinancialCommand(words, 'PKR', '2026-12-28');
  expect(read && `${read.kind} ${read.method} ${read.amount} ${read.description}`).toBe(expected);
});

// The amount is never mended: a comma between thousands, a third decimal, zero and a minus sign
// are each refused. In '$20 rupees' the two currency labels contradict each other.
test.each([
  ['record expense $20 for lunch', 'This book uses PKR; the dictated currency was USD'],
  ['record expense $20 rupees for lunch', 'The dictated currency labels disagree'],
  ['record expense 1,000 for rent', 'Required financial amount is unavailable'],
  ['record expense 1.005 for rent', 'Financial amount exceeds its currency precision'],
  ['record expense 0 for rent', 'Dictate an exact positive amount in the book currency'],
  ['record expense -5 for rent', 'Dictate an exact positive amount in the book currency'],
  ['record expense 20 pkr', 'Give the expense a description'],
  ['record sale 500 sugar', 'Use a sale amount and currency without extra words'],
  [' ', 'No speech recognized'],
])('a command that does not fit says why: %s', (words, message) => {
  expect(parseAndExecuteCommand(words)).toEqual({ success: false, message });
});

test('a screen is opened only by its name alone', () => {
  // Capitals and double spaces do not matter.
  expect(parseAndExecuteCommand('Open  trial balance')).toEqual({ success: true, type: 'navigation' });
  expect(location.hash).toBe('#/ledger');
  // One word too many makes it a draft that keeps the words as they were said, and the screen
  // stays where it was.
  expect(parseAndExecuteCommand('open Sales now')).toMatchObject({
    type: 'draft',
    draft: { transcript: 'open Sales now' },
  });
  expect(location.hash).toBe('#/ledger');
});
