import { nameGiven } from './clause.ts';
import { BEFORE, BEHIND, JOINS, SILENT, VERBS } from './grammar-words.ts';
import { alone, isKnownParty } from './words.ts';

/** An amount with words such as "for" and "rs" around it. The number in "2 laptops" doesn't count. */
const MONEY = alone(
  String.raw`(?:(?:for|worth|of|at|cost|costing|cost of|price|total) )?(?:rs )?(?<amount>(?!\d\d? \p{L})\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupay|rupees))?(?: (?:ka|ki|ke|mein))?`,
);

/**
 * Takes known phrases out of a sentence, one by one. What is left in the end is the name that the sentence is about. If two
 * pieces are left, it is about something else.
 */
export class PhrasesLeft {
  private text: string;

  constructor(text: string) {
    this.text = text
      .replace(/[,;.](?=\s|$)/g, ' ')
      .replace(/\s+/g, ' ')
      .trim();
  }

  /** Takes out the first of these phrases that the sentence has, and gives its named groups; null where it has none. */
  take(...phrases: readonly RegExp[]): Readonly<Record<string, string | undefined>> | null {
    for (const words of phrases) {
      const found = new RegExp(words.source, 'u').exec(this.text);
      if (!found) continue;
      const [before, after] = [this.text.slice(0, found.index), this.text.slice(found.index + found[0].length)];
      this.text = [before, after].map((part) => part.trim()).join(CUT);
      return found.groups ?? {};
    }
    return null;
  }

  /** Takes out the amount. If there is another one, `name` gives undefined. */
  amount(): string | null {
    return this.take(MONEY)?.amount?.replaceAll(',', '') ?? null;
  }

  /** The name that is left, or an empty text; undefined where the rest can't be a name. */
  name(original: string): string | undefined {
    const pieces = this.text.split(CUT.trim()).map(withoutLittle).filter(Boolean);
    const [name = '', ...others] = pieces;
    if (others.length > 0 || name.split(' ').some(isOther)) return undefined;
    return name && nameGiven(original, name);
  }
}

const CUT = ' | ';

const isSilent = (word = '') => SILENT.has(word) || /^(?:an?|ek|my|our|new|nay[ai]|is|of|for|ka|ki|ke)$/.test(word);

function withoutLittle(piece: string): string {
  const words = piece.split(' ').filter(Boolean);
  while (isSilent(words[0]) && words.length > 0) words.shift();
  while (isSilent(words.at(-1)) && words.length > 0) words.pop();
  return words.join(' ');
}

const isOther = (word: string): boolean =>
  [VERBS, BEFORE, BEHIND, JOINS].some((words) => words.has(word)) || /^\d[\d.,]{2,}$/.test(word) || isKnownParty(word);
