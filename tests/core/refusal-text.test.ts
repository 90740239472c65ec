/*
 * Follows a refusal from the server's `refuse` through JSON to the text a person reads in Urdu.
 * The answer carries the finished English sentence and, beside it, the phrase with its values,
 * from which `refusalText` builds the translation. The stubbed `ZarlenI18n` uses the real table,
 * so the last tests can also search the server's sources for messages the table lacks.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { fmt } from '../../public/core/fmt.ts';
import { valuesIn } from '../../public/core/messages.ts';
import { reasonText, refusalText } from '../../public/core/refusal-text.ts';
import { fillMessage, type MessageValues, type Reason } from '../../public/shared/fill-message.ts';
import { refusalOf } from '../../server/http/errors.ts';
import { refuse } from '../../server/http/refusal.ts';
import { entriesOf } from '../../tools/texts/packs.ts';
import { readTable } from '../../tools/texts/table.ts';

const terms = new Map(Object.entries(entriesOf('ur', readTable())));
vi.stubGlobal('ZarlenI18n', {
  language: () => 'ur',
  translate: (text: string) => terms.get(text) ?? text,
  formatMessage: (text: string, values: MessageValues) =>
    fillMessage(text, terms.get(text) ?? text, valuesIn('ur', values)),
});

/** What a page gets for it. */
function answerOf(work: () => never): unknown {
  try {
    return work();
  } catch (error) {
    // The same step from error to answer as on the server. The round trip through JSON drops
    // whatever a page couldn't receive.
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

test('words of ours within it are translated, and days are written as on the screen', () => {
  // A value in an array is a phrase of its own and gets translated, so "approved" turns into Urdu
  // while the plain string INV-7 stays.
  const answer = answerOf(() =>
    refuse(409, 'X', ['{number} is {status} already.', { number: 'INV-7', status: ['approved'] }]),
  );
  expect(answer).toMatchObject({ error: 'INV-7 is approved already.' });
  expect(refusalText(answer)).toMatch(/^INV-7 .*منظور/);
  expect(refusalText({ error: 'On 2026-03-12.', phrase: ['On {date}.', { date: '2026-03-12' }] })).toBe(
    `On ${fmt.date('2026-03-12')}.`,
  );
  // An amount within a phrase is written anew for the screen, with a thousands separator and a
  // space that doesn't break.
  const owed = { error: 'Owes PKR 1700.00.', phrase: ['Owes {amount}.', { amount: 'PKR 1700.00' }] };
  expect(refusalText(owed), 'amounts, too').toBe('Owes PKR\u00a01,700.00.');
});

test('why this device holds a record back is read in Urdu, with the reason for what it waits on', () => {
  const noCost = 'no unit cost recorded for {name} — set it under + > Value stock, then sync again';
  // A reason can hold another reason as a value. Both levels have to be translated, as one Latin
  // small letter would fail the match.
  const waits: Reason = [
    '{number} waits on {name} — {reason}',
    { number: 'B-7', name: 'نمک', reason: [noCost, { name: 'نمک' }] },
  ];
  expect(reasonText(waits)).toMatch(/^B-7 [^a-z]+$/);
  expect(reasonText('this invoice records a total, not the goods sold')).not.toMatch(/[a-z]/);
});

test.each([
  ['one without values', { error: 'Closed.' }, 'Closed.'],
  ['one whose values are unreadable', { error: 'Closed.', phrase: ['{name} is archived.', { name: {} }] }, 'Closed.'],
  ['an answer without words', { code: 'X' }, undefined],
])('%s', (_what, answer, text) => expect(refusalText(answer)).toBe(text));

// One that lost a value can't be said at all.
test('every Urdu message holds the values of the English one', () => {
  // The slots are sorted because Urdu may name them in another order: "{name} {count}" gives
  // "{count},{name}" from either side.
  const slots = (text: string) => (text.match(/\{[a-z_]+\}/g) ?? []).sort().join();
  expect([...terms].filter(([english, urdu]) => slots(english) !== slots(urdu))).toEqual([]);
});

// The workspaces for the United Kingdom stay English.
const sources = readdirSync('server', { recursive: true, encoding: 'utf8' }).filter(
  (path) => path.endsWith('.ts') && !/\buk\b/.test(path),
);
/**
 * Finds the message that directly follows the status and code of a refusal, or opens a `Misfit`,
 * with or without the array around it. Each kind of quotation mark has its own group.
 */
const REFUSAL =
  /\b(?:Misfit\(|(?:refuse|Refusal)\(\s*\d+,\s*'\w+',)\s*\[?\s*(?:'((?:[^'\\]|\\.)+)'|"([^"]+)"|(`[^`]*`))/g;

test('no refusal is without Urdu', () => {
  // A template literal is caught with its backticks, so it is looked up as written in the source,
  // not as the sentence it yields.
  const messages = sources.flatMap((path) =>
    [...readFileSync(`server/${path}`, 'utf8').matchAll(REFUSAL)].map(
      ([, single, double, built]) => single?.replaceAll("\\'", "'") ?? double ?? built ?? '',
    ),
  );
  // Guards the search itself: a pattern that no longer matched the sources would find nothing, and
  // the check below would pass on an empty list.
  expect(messages.length).toBeGreaterThan(400);
  expect(messages.filter((message) => !terms.has(message))).toEqual([]);
});
