/*
 * Checks where a text with several instructions is cut. splitAccountingInstructions returns the
 * parts or throws with a reason, while splitSpokenInstructions also takes the day and leaves a
 * sentence in one piece when some part of it could not stand alone. A table row gives the text and
 * then the exact parts, a piece of the refusal, or just the number of parts.
 */
import { expect, test } from 'vitest';
import {
  splitAccountingInstructions,
  splitSpokenInstructions,
} from '../../../public/shared/instructions/split-instructions.ts';

/**
 * The same day for the whole spoken table, so that a row with "yesterday" reads alike whenever the
 * tests run.
 */
const day = { today: '2026-12-28', currency: 'PKR' };

// A separator alone does not cut: "then 3 more" stays because no instruction starts there. A
// "then" inside a quoted name is part of the name, but an escaped quote as in 2\" opens no name,
// so the "then" after it still cuts.
test.each([
  ['sold 5 bags to the bakery, then paid supplier 2,000', ['sold 5 bags to the bakery,', 'paid supplier 2,000']],
  ['sold 5 bags then 3 more', ['sold 5 bags then 3 more']],
  ['sold 5 bags; then the rest', ['sold 5 bags', 'the rest']],
  ['sold 5 bags; the rest', ['sold 5 bags; the rest']],
  ['the first\n---\nthe second\r\n ---- \r\nthe third', ['the first', 'the second', 'the third']],
  ['the first\nNext instruction: the second\nnext instruction: sold 5', ['the first', 'the second', 'sold 5']],
  ['the first\nnext instruction: the second', ['the first\nnext instruction: the second']],
  ['sold 5 and then kindly, received 500', ['sold 5 and', 'kindly, received 500']],
  ['چائے 300 پھر بجٹ ورژن', ['چائے 300', 'بجٹ ورژن']],
  ['sold 5 to "Now then received" phir received 5', ['sold 5 to "Now then received"', 'received 5']],
  ['sold 5; then "Ali" paid', ['sold 5', '"Ali" paid']],
  [String.raw`2\" pipe then sold 5`, [String.raw`2\" pipe`, 'sold 5']],
  [Array(10).fill('sold 5').join(' then '), Array(10).fill('sold 5')],
])('a text is split only where an instruction begins: %s', (text, parts) => {
  expect(splitAccountingInstructions(text)).toEqual(parts);
});

// Ten instructions pass in the table above and eleven are refused here. The expected text need
// only be part of the error message.
test.each([
  [' ', 'at most 8,000 characters'],
  ['x'.repeat(8001), 'at most 8,000 characters'],
  ['sold 5 to "Ali', 'Close the quoted name'],
  ['then sold 5', 'Each instruction needs its own details.'],
  ['sold 5\n---', 'Complete the final instruction'],
  [Array(11).fill('sold 5').join(' then '), 'at most 10 separate instructions'],
])('no instruction is lost or cut: %s', (text, refusal) => {
  expect(() => splitAccountingInstructions(text)).toThrow(refusal);
});

test.each([
  ['received 5000 from Bilal and paid 2000 to Akram', ['received 5000 from Bilal', 'paid 2000 to Akram']],
  ['bilal ko 5000 diye aur kamrel se 3000 liye', ['bilal ko 5000 diye', 'kamrel se 3000 liye']],
  ['بلال سے 5000 ملے پھر اکرم کو 2000 دیے', ['بلال سے 5000 ملے', 'اکرم کو 2000 دیے']],
  ['received 5000 from Bilal, paid rent 2000\nchai par 300 kharch hue', 3],
  ['sold 2 kg sugar and 5 kg flour to bilal', 1],
  ['sold 4 chairs to Ali for 10000, received 4000 cash rest on credit', 1],
  // What can't stand alone is asked about with all the rest.
  ['paid 5000 to Bilal and Kamrel', 1],
  ['paid 500 and 700 for tea', 1],
  ['received 5000 from Bilal and paid to Akram', 1],
  ['received 5000 from Bilal and paid 2000 to Akram yesterday', 1],
  ['paid 5000 to Bilal and 3000 to Akram from Meezan', 1],
  ['HBL se kiraya 45000 aur bijli 4500 di', 1],
  ['paid 5000 to Bilal from petty cash and 3000 to Akram', 1],
  ['paid rent 45000 from HBL, electricity 4500 from cash', 2],
  ['received 5000 from Bilal and gave him 2000', 1],
  ['received 5000 from Bilal or paid 2000 to Akram', 1],
  ['sold 5 pens at 10. received 50', 1],
])('what was said in one breath is taken apart only into whole instructions: %s', (text, parts) => {
  const result = splitSpokenInstructions(text, day);
  // A bare number compares only the count; 1 means that nothing was taken apart.
  expect(typeof parts === 'number' ? result.length : result).toEqual(parts);
});
