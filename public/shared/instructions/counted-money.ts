import { NUMBER } from './amounts.ts';
import { ownWords } from './currency-words.ts';
import type { Answer } from './sentence.ts';

const ASK_HOW_MUCH = 'Say how much it was, too, for example "2 kg sugar for 100".';

/** Decimals that nobody says. */
const TAIL = '0000007';
const isMarked = new RegExp(String.raw`\.\d*${TAIL}(?= |$)`);

/**
 * What `read` makes of a text, unless it takes a sum of money for a quantity: "100 rupees tea" may be any number of packets.
 * Where each reader finds its quantities is its own affair, so it reads the text once more with the sums marked.
 */
export function withoutCountedMoney(text: string, currency: string, read: (text: string) => Answer): Answer {
  const answer = read(text);
  if (!(answer instanceof Object) || answer.lines.every(({ quantity }) => !quantity)) return answer;
  const marked = text.replace(sums(currency), (sum) => sum + (sum.includes('.') ? TAIL : `.${TAIL}`));
  const checked = marked === text ? null : read(marked);
  const isCounted = checked instanceof Object && checked.lines.some(({ quantity }) => isMarked.test(quantity ?? ''));
  return isCounted ? ASK_HOW_MUCH : answer;
}

/** The numbers beside a word for the business's own currency. In "100 rupees 5 kg" that is the first. */
function sums(currency: string): RegExp {
  const money = `(?:${ownWords(currency)})`;
  const whole = String.raw`${NUMBER}(?![\d.,]*\d)`;
  return new RegExp(
    String.raw`(?<=(?:^|(?<!\d)\s)${money}\.? ?)${whole}|(?<=^|\s)${whole}(?= ${money}(?:$|[\s,]))`,
    'g',
  );
}
