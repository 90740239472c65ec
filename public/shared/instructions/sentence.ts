import type { Clause } from './clause.ts';
import type { Command } from './command.ts';

/** A sentence on its way to a command: its day and its document are taken out already. */
export interface Sentence {
  /** The sentence as it was given. */
  readonly original: string;
  /** The sentence with one spelling for the little words. */
  readonly text: string;
  /** The goods in the sentence that the business has on its list, in lower case. */
  readonly goods?: readonly string[];
  /** The things on the asset register that the sentence may name, in lower case. */
  readonly assets?: readonly string[] | undefined;
  /** YYYY-MM-DD: the day on which it is said. */
  readonly today: string;
}

/** A command, a question to the person, or null for a sentence about something else. */
export type Answer = Command | string | null;

export const ASK_AMOUNT = 'Say one exact amount, for example 5000.';
export const ASK_ONE = 'Say one entry at a time, with one amount and one name, so that nothing is mixed up.';

const DOCUMENT =
  /(?<=^|\s)(?:(?:against|for|of|towards|from) )?(?:the )?(?:([a-z]{2,}-\d[\w/-]*)|(?:invoice|bill|inv)(?: ?(?:no\.?|number|#))? ?([a-z]*-?\d[\w/-]*))(?: (?:ka|ke|ki|keliye|mein|par))?(?=$|\s|,(?!\d))/g;

/** The numbers of the documents that a sentence names, and what is left of it. */
export function documentsIn(text: string): { references: readonly string[]; rest: string } {
  const references = [...text.matchAll(DOCUMENT)].flatMap(([, number, code]) => number ?? code ?? []);
  return { references, rest: text.replace(DOCUMENT, ' ').replace(/\s+/g, ' ').trim() };
}

/** The amount of a sentence that has no other number. One that begins with a zero is a telephone's. */
export function amountIn({ pieces }: Clause): string | null {
  const [amount, ...others] = pieces.flatMap((piece) => ('number' in piece ? [piece.number] : []));
  return amount && others.length === 0 && /^(?:[1-9]|0(?:\.|$))/.test(amount) && /[1-9]/.test(amount) ? amount : null;
}

/** Words that leave in doubt whether something has happened, such as "not", "or" and "will". */
export const DOUBTS =
  /(?<=^|\s)(?:not|never|dont|don't|didnt|didn't|nahi|nahin|nai|or|ya|if|agar|will|shall|should|tomorrow|maybe|perhaps|shayad|about|around|approx|taqr[ei]+ban|takreeban|se (?:zi?yaa?da|kam)|owes?|den[aei]|denay|len[aei]|lenay|dunga|denge|dega|lunga|lenge|chahiye|cancel|undo|must|asked?|remind|needs?|wants?|promised?|(?:has|have|going)? ?to (?:be (?:paid|given|received)|pay|give|send|receive|collect))(?=$|\s)/;
