import { nameGiven } from './clause.ts';
import { BEFORE, BEHIND, JOINS, SILENT, VERBS } from './grammar-words.ts';
import { alone, isKnownParty } from './words.ts';

/** An amount with the words around it that only say that it is one. "2 laptops" is none. */
const MONEY = alone(
  String.raw`(?:(?:for|worth|of|at|cost|costing|cost of|price|total) )?(?:rs )?(?<amount>(?!\d\d? \p{L})\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupay|rupees))?(?: (?:ka|ki|ke|mein))?`,
);

/**
 * Takes known phrases out of a sentence, one by one. What is left is the name that it is about: a sentence of which two pieces
 * are left says something else.
 */
export class PhrasesLeft {
  private text: string;

  constructor(text: string) {
    this.text = text
      .replace(/[,;.](?=\s|$)/g, ' ')
      .replace(/\s+/g, ' ')
      .trim();
  }

  /** Gives what the first of these phrases that is there holds; null where none is. */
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

  /** The only amount. Another number is none of the name either. */
  amount(): string | null {
    return this.take(MONEY)?.amount?.replaceAll(',', '') ?? null;
  }

  /** Empty where nothing is left; undefined where that is no name. */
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
