/*
 * Two readers must agree on whether a number in a sentence is money. Each line of the tables is
 * read in the currency it stands under, once by readInstruction and once by readEntry, and sumsIn
 * puts both answers side by side. Counts must give null twice, and sums the same text twice.
 */
import { expect, test } from 'vitest';
import { readEntry } from '../../../public/shared/instructions/read-entry.ts';
import { readInstruction } from '../../../public/shared/instructions/read-instruction.ts';

/** What both readers, that of the server and that of the device, take for the sum. */
function sumsIn(words: string, currency: string) {
  const { command } = readInstruction(words, { today: '2026-12-28', currency });
  // The chart is empty, so the second reader has to tell the sum from the words and the currency
  // alone.
  return [command?.total ?? null, readEntry(words, [], currency).amount];
}

/**
 * Numbers of months, litres, workers, shops and years are no sums. "paid 2 months rent at 20000
 * each" gives nothing either: 2 × 20000 is not worked out.
 */
const COUNTS = {
  PKR: `
2 mahine ka kiraya diya
kiraya 2 mahine ka diya
do mahine ka kiraya diya
paid 3 months rent
paid rent for three months
3 bijli ke bill diye
paid 2 electricity bills cash
1 gas cylinder bharwaya
gas cylinder 2 cash
10 litre diesel cash
petrol 200 litre cash
5 dozen eggs cash
2 workers ko salary di
paid 24 workers
paid 30 days salary
ali ko 1 mahine ki tankhwah di
2 rickshaw ka kiraya diya
2 chai mangwayi
paid rent of shop 12
room 5 ka kiraya diya
bilal ne 2 cheque diye
deposited 2 cheques in bank
withdrew 2 times from bank
borrowed 2 bags from ali
ghar ke liye 2 kilo cheeni li
paid rent for march 2026
paid tax 2025
200 cups chai cash
500 samose mangwaye
365 days insurance paid
30 chai mangwayi
30 km petrol
paid 2 months rent at 20000 each
sold 500 soap cash
sold 3 pao cheeni cash
30 eggs toot gaye
دو مہینے کا کرایہ دیا
3 بجلی کے بل دیے
10 لیٹر ڈیزل نقد
2 مزدوروں کو تنخواہ دی`,
  GBP: `
paid 3 months rent
paid 2 parking tickets
paid 1 electricity bill
5 litres milk cash`,
};

/**
 * Many lines are near twins of the counts above: "2 chai mangwayi" has no sum, but "chai 10" has,
 * and 2025 is a year after "tax" but money in "bilal ne 2025 diye". Parts of a unit keep the
 * decimals of the currency: fifty pence is 0.50, and 1 rial with 500 baisa is 1.500.
 */
const SUMS = {
  PKR: `
paid 5000 rent => 5000
paid 40000 for 2 months rent => 40000
2 mahine ka kiraya 40000 diya => 40000
rent for march 2026 40000 paid cash => 40000
bilal ne 2025 diye => 2025
chai mangwayi 500 => 500
petrol 2026 => 2026
repair of shop 500 => 500
500 workers lunch => 500
paid 500 rent for last month => 500
5000 mahine ka kiraya diya => 5000
500 mazdoor ko diye => 500
paid 9000 electricity bills => 9000
paid 50 parking => 50
chai 10 => 10
paid Rs 2 parking => 2
15 rupay parking diye => 15
bilal ne 15 diye => 15
بجلی کا بل 8500 ادا کیا => 8500`,
  GBP: `
paid 12 parking => 12
8.50 lunch cash => 8.50
paid 15 to Harris => 15
paid 18 groceries cash => 18
paid fifty pence for parking => 0.50
paid two pounds fifty pence for parking => 2.50`,
  OMR: `
paid 3 omani rials for parking => 3
paid 1 rial and 500 baisa for parking => 1.500`,
  AED: `
paid 30 uae dirhams for parking => 30
paid Dhs 30 for parking => 30`,
};

/**
 * The tables open with a line break, and without the trim an empty sentence would become a row.
 */
const linesOf = (tables: Readonly<Record<string, string>>) =>
  Object.entries(tables).flatMap(([currency, lines]) =>
    lines
      .trim()
      .split('\n')
      .map((line) => [line, currency] as const),
  );

test.each(linesOf(COUNTS))('a count is no sum of money: %s (%s)', (words, currency) => {
  expect(sumsIn(words, currency)).toEqual([null, null]);
});

test.each(linesOf(SUMS))('%s (%s)', (line, currency) => {
  // A line without the arrow leaves the sum undefined, which matches neither null nor text, so the
  // row fails instead of passing unseen.
  const [words = '', sum] = line.split(' => ');
  expect(sumsIn(words, currency)).toEqual([sum, sum]);
});
