import { NUMBER } from './amounts.ts';
import { ownWords } from './currency-words.ts';
import { ASK_HOW_MUCH } from './goods-lines.ts';
import type { Answer } from './sentence.ts';

/** Decimals that mark a sum of money: nobody says them. */
const TAIL = '0000007';
const isMarked = new RegExp(String.raw`\.\d*${TAIL}(?= |$)`);

/**
 * The answer of `read`, or a question if it took a sum of money for a quantity: "100 rupees tea" doesn't say how many packets.
 * To find out, `read` gets the text again with the sums marked: a mark that comes back in a quantity shows the mistake.
 */
export function withoutCountedMoney(text: string, currency: string, read: (text: string) => Answer): Answer {
  const answer = read(text);
  if (!(answer instanceof Object) || answer.lines.every(({ quantity }) => !quantity)) return answer;
  const marked = withMarks(text, currency);
  const checked = marked === text ? null : read(marked);
  const isCounted = checked instanceof Object && checked.lines.some(({ quantity }) => isMarked.test(quantity ?? ''));
  return isCounted ? ASK_HOW_MUCH : answer;
}

/**
 * Marks the numbers beside a word for the business's own currency. Where the word stands between two numbers, the greater one
 * is the sum: "1 rs 500 shirt", "500 rupees 2 shirts".
 */
function withMarks(text: string, currency: string): string {
  const money = `(?:${ownWords(currency)})`;
  const whole = String.raw`${NUMBER}(?![\d.,]*\d)`;
  const sums = new RegExp(
    String.raw`(?<=(?:^|\s)(?:(?<other>\d\S*) )?${money}\.? ?)${whole}|(?<=^|\s)${whole}(?= ${money}(?:$|[\s,]))`,
    'g',
  );
  return text.replace(sums, (sum: string, ...rest) => {
    const { other } = rest.at(-1) as { other?: string };
    if (other && numberOf(other) >= numberOf(sum)) return sum;
    return sum + (sum.includes('.') ? TAIL : `.${TAIL}`);
  });
}

const numberOf = (number: string) => Number(number.replaceAll(',', ''));
