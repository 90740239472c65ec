/*
 * Checks how amounts are found in English, Roman Urdu and Urdu sentences. Number words are first
 * rewritten as digits, and an amount is then picked from the cleaned sentence.
 */
import { expect, test } from 'vitest';
import { numbersIn, plainSentence, readAmount, spokenNumbers } from '../../../public/shared/instructions/amounts.ts';

const spoken = (words: string) => spokenNumbers(plainSentence(words)).text;

// Fractions work on what follows: sarhe teen hazar is 3 plus a half, times 1000, and paune do lakh
// is 2 less a quarter, times 100000. A word like "do" is a number only before another number word,
// since it is also a verb. Two numbers side by side are never added up.
test.each([
  ['one thousand', '1000'],
  ['twenty five', '25'],
  ['one thousand and fifty', '1050'],
  ['one hundred twenty five thousand', '125000'],
  ['two lakh fifty thousand', '250000'],
  ['5 lakh 50 hazar', '550000'],
  ['2.5 lakh', '250000'],
  ['1.25 crore', '12500000'],
  ['ek hazar', '1000'],
  ['do hazar', '2000'],
  ['derh lakh', '150000'],
  ['dhai hazar', '2500'],
  ['sawa sau', '125'],
  ['sawa lakh', '125000'],
  ['sarhe teen hazar', '3500'],
  ['paune do lakh', '175000'],
  ['sarhay teen hazar', '3500'],
  ['thirty-five thousand', '35000'],
  ['half a million', '500000'],
  ['aadha lakh', '50000'],
  ['10 k for tea', '10000 for tea'],
  ['do-teen hazar', '2 3000'],
  ['al-noor', 'al-noor'],
  ['ikkees hazar', '21000'],
  ['saath hazar', '60000'],
  ['5 so', '500'],
  ['panch so rupay', '500 rupay'],
  ['5k', '5000'],
  ['5 hzar', '5000'],
  ['ایک ہزار', '1000'],
  ['ڈھائی لاکھ', '250000'],
  ['۵۰۰', '500'],
  ['٤٫٧٥٠', '4.750'],
  ['١٬٢٥٠٫٥', '1,250.5'],
  ['hazar', '1000'],
  ['dhai', '2.5'],
  // Ends of sentences
  ['5 thousand, cash', '5000, cash'],
  ['ahmed ko 5 hazar do', 'ahmed ko 5000 do'],
  ['احمد کو 5 ہزار دو', 'احمد کو 5000 دو'],
  // Words that stay
  ['ek', 'ek'],
  ['do', 'do'],
  ['sawa', 'sawa'],
  ['1000 and 500', '1000 and 500'],
  ['one and', '1 and'],
  ['paid 50 so that he leaves', 'paid 50 so that he leaves'],
  ['constructor', 'constructor'],
  ['abdul sattar 5 hazar', 'abdul sattar 5000'],
  // Two numbers stay two
  ['two 500', '2 500'],
  ['two 5 thousand', '2 5000'],
  ['ek do hazar', '1 2000'],
  ['one thousand 5000', '1000 5000'],
])('%s', (words, text) => expect(spoken(words)).toBe(text));

// A number next to a currency beats an earlier one, as with the 7 before rs 500. Badly grouped
// digits such as 12,50 give nothing, whereas 0 and 05 are kept as raw text without an amount.
test.each([
  ['rs 500', '500', 'rs 500'],
  ['Rs.500/-', '500', 'rs. 500'],
  ['paid 1,00,000 to Ali', '100000', '1,00,000'],
  ['100,000', '100000', '100,000'],
  ['12,50', null, null],
  ['rs 12,50', null, null],
  ['rs 1,50,00', null, null],
  ['0.5', '0.5', '0.5'],
  ['0', null, '0'],
  ['05', null, '05'],
  ['on 7 paid rs 500', '500', 'rs 500'],
  ['500 usd', '500', '500 usd'],
  ['nothing', null, null],
])('the amount of %s', (words, amount, raw) => expect(readAmount(plainSentence(words))).toEqual({ amount, raw }));

// The four are 1,00,000 and then 2026, 10 and 20.
test('every number counts, also those of a date', () => expect(numbersIn('1,00,000 on 2026-10-20')).toHaveLength(4));
