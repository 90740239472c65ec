import { BEFORE, BEHIND, JOINS, SILENT, VERBS } from './grammar-words.ts';
import { isCostWord } from './person-movement.ts';
import { UNIT_WORDS } from './words.ts';

/** The names of a sentence that the business has on its lists, as they are written there. */
export interface KnownNames {
  readonly parties: readonly string[];
  readonly goods: readonly string[];
  /** The assets of the business with at least one word in the sentence. */
  readonly assets?: readonly string[];
}

/**
 * Joins the words of each known name by `_`, so that "Rafiq Transport" isn't read as a cost, nor "Pepsi 1.5L" as a quantity.
 * The name of a customer or supplier also ends with `_`.
 */
export function withKnownNames(text: string, { parties, goods }: KnownNames): string {
  const names = [
    ...parties.filter(isName).map((name) => ({ name, end: '_' })),
    ...goods.filter((name) => isName(name) && isMisread(name)).map((name) => ({ name, end: '' })),
  ].sort((one, other) => other.name.length - one.name.length);
  return names.reduce(
    (said, { name, end }) => said.replace(whole(name), (match) => match.replace(/\s+/g, '_') + end),
    text,
  );
}

const whole = (name: string) =>
  new RegExp(
    String.raw`(?<![\p{L}\p{N}_])${name
      .trim()
      .replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)
      .replace(/\s+/g, String.raw`\s+`)}(?![\p{L}\p{N}_])`,
    'giu',
  );

const wordsOf = (name: string) => name.toLowerCase().trim().split(/\s+/);
const UNIT = new RegExp(`^(?:${UNIT_WORDS})$`);
const GENERAL = /^(?:cash|bank|online|credit|udh?a+r|walk-?in|customers?|suppliers?|counter|shop|home|owner|the|one)$/;
const isLittle = (word: string) => [BEFORE, BEHIND, JOINS, SILENT, VERBS].some((words) => words.has(word));

/** False for a name such as "Cash sale": in a sentence it says what happened, even if a customer is called so. */
const isName = (name: string) =>
  name.trim().length > 2 &&
  wordsOf(name).some(
    (word) => /\p{L}/u.test(word) && !isLittle(word) && !isCostWord(word) && !UNIT.test(word) && !GENERAL.test(word),
  );

const isMisread = (name: string) => wordsOf(name).some((word) => /\d/.test(word) || isLittle(word));
