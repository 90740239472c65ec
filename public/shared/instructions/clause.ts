import { BEFORE, BEHIND, JOINS, type Role, SILENT, VERBS, type Verb, WITHOUT_SUBJECT } from './grammar-words.ts';
import { isKnownParty, spaced, title, UNIT_WORDS } from './words.ts';

export interface Clause {
  verbs: readonly Verb[];
  /** Numbers and phrases in their order. */
  pieces: readonly Piece[];
  /** Whether two things are joined by "and" or a comma. */
  isJoined: boolean;
  /** The verb stands behind the number, as in Urdu, or its subject needs a "ne". Other words before it are no subject. */
  isVerbLast: boolean;
}

export type Piece =
  | { readonly role: Role; readonly words: string }
  /**
   * A number with the words behind it, as far as the next little word: "5 bags cement". `trade-command.ts` marks prices.
   */
  | { readonly number: string; readonly words: string; readonly mark: '' | '@' | '=' };

const UNIT = new RegExp(`^(?:${UNIT_WORDS})$`);

/** In "kiraya ali ko diya" it stands before whoever got it, and is no part of the name. */
const PAID_FIRST = /^(?:kiray[ae]|rent|کرایہ|bill)$/;

const NUMBER = /^([@=]?)(\d[\d,]*(?:\.\d+)?)$/;

export function clauseOf(text: string): Clause {
  const verbs = new Set<Verb>();
  const pieces: Piece[] = [];
  let isJoined = false;
  let isJoining = false;
  let isVerbLast = false;
  let words: string[] = [];
  let role: Role | null = null;
  let number: { number: string; mark: '' | '@' | '=' } | null = null;

  function close(as: Role | null = role): void {
    while (words.length > 0 && SILENT.has(words.at(-1) ?? '')) words.pop();
    while (words.length > 0 && role === null && SILENT.has(words[0] ?? '')) words.shift();
    const phrase = words.join(' ');
    if (number !== null || phrase) isJoined ||= isJoining && pieces.length > 0;
    if (number !== null || phrase) isJoining = false;
    if (number !== null) pieces.push({ ...number, words: phrase });
    else if (phrase) pieces.push({ role: as ?? (verbs.size > 0 ? 'after' : 'before'), words: phrase });
    words = [];
    number = null;
    role = null;
  }

  for (const token of text
    .replace(/([,;])(?=\s|$)/g, ' $1 ')
    .split(/\s+/)
    .filter(Boolean)) {
    const verb = VERBS.get(token);
    const behind = BEHIND.get(token);
    const before = BEFORE.get(token);
    const [, mark = '', digits] = NUMBER.exec(token) ?? [];
    if (digits) {
      close();
      number = { number: digits.replaceAll(',', ''), mark: mark as '' | '@' | '=' };
    } else if (verb) {
      close();
      isVerbLast ||= WITHOUT_SUBJECT.has(token) || (verbs.size === 0 && pieces.some((piece) => 'number' in piece));
      verbs.add(verb);
    } else if (JOINS.has(token)) {
      close();
      isJoining = true;
    } else if (behind) {
      closeBehind(behind);
    } else if (before) {
      close();
      role = before;
    } else {
      // In "5000 Bilal" the number doesn't count the customer.
      if (number !== null && isKnownParty(token)) close();
      words.push(token);
    }
  }
  close();
  return { verbs: [...verbs], pieces, isJoined, isVerbLast };

  /**
   * Ends a phrase at the little word behind it: "bilal" in "5000 bilal ko", and only "dukan" in "10 bori cement dukan mein",
   * where the other words say what is counted.
   */
  function closeBehind(as: Role): void {
    if (as === 'to' && words.length > 1 && PAID_FIRST.test(words[0] ?? '')) {
      const whom = words.splice(1);
      close();
      words = whom;
    }
    if (number !== null && words.length > 0) {
      // "60000 cash bank mein" is split like that, too: cash, into the bank.
      const own = UNIT.test(words[0] ?? '') || words[0] === 'cash' ? words.slice(0, -1) : [];
      pieces.push({ ...number, words: own.join(' ') });
      words = words.slice(own.length);
      number = null;
    }
    close(as);
  }
}

/** The phrases that have one of these roles. */
export const phrasesOf = ({ pieces }: Clause, ...roles: readonly Role[]): string[] =>
  pieces.flatMap((piece) => ('role' in piece && roles.includes(piece.role) ? [piece.words] : []));

/** The words with the capitals that they have in the sentence. */
export function asGiven(sentence: string, words: string): string {
  const pattern = spaced(words)
    .replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)
    .replaceAll(' ', String.raw`\s+`);
  return (new RegExp(pattern, 'i').exec(sentence)?.[0] ?? spaced(words)).replace(/\s+/g, ' ');
}

/** A name; one in small letters gets its capitals. */
export const nameGiven = (sentence: string, name: string): string => title(asGiven(sentence, name));
