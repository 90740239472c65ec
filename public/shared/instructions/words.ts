const STOP = new Set('a an the of in on at and account a/c ac expense exp income bill'.split(' '));

/** The Latin words of a text, in lower case and in the singular, so that "Expenses" is "expense". */
export const wordsOf = (text: string): string[] =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9/ ]+/g, ' ')
    .split(' ')
    .filter(Boolean)
    .map(singular);

/** The words of a text that tell one account from another. */
export const significant = (text: string): string[] => wordsOf(text).filter((word) => !STOP.has(word));

/** "al noor" as "Al Noor". What is written in capitals stays so. */
export const title = (text: string): string =>
  text
    .trim()
    .split(/\s+/)
    .map((word, at) => (at > 0 && /^(?:and|of)$/.test(word) ? word : word.charAt(0).toUpperCase() + word.slice(1)))
    .join(' ');

export function singular(word: string): string {
  if (word.length >= 5 && word.endsWith('ies')) return `${word.slice(0, -3)}y`;
  return word.length >= 4 && /[^s]s$/.test(word) ? word.slice(0, -1) : word;
}

/** The words for each unit in which goods are counted. How much of another is in one: `server/ledger/instructions/units.ts`. */
export const UNITS = {
  g: 'g|gms?|grams?|گرام',
  kg: 'kgs?|kilos?|kilograms?|کلو',
  maund: 'maunds?|mann?|من',
  ton: 'tons?|tonnes?',
  ml: 'ml|millilit(?:er|re)s?',
  l: 'ltrs?|lit(?:er|re)s?|لیٹر',
  m: 'met(?:er|re)s?|gaz',
  ft: 'ft|feet|foot',
  bag: 'bags?|bori|boriyan|sacks?|بوری|بوریاں',
  carton: 'cartons?|ctns?|crates?|petis?|کارٹن|پیٹی|پیٹیاں',
  box: 'box(?:es)?',
  packet: 'packets?|packs?|pkts?|پیکٹ',
  bottle: 'bottles?|بوتل|بوتلیں',
  tin: 'tins?',
  roll: 'rolls?',
  bundle: 'bundles?',
  dozen: 'dozens?|dar[jz]an|درجن',
  piece: 'pcs?|pieces?|عدد',
} as const;
export const UNIT_WORDS = Object.values(UNITS).join('|');

/** Matches words where they stand alone, in any script: `\b` knows only Latin letters. */
export const alone = (words: string): RegExp => new RegExp(String.raw`(?<=^|[\s,])(?:${words})(?=$|[\s,])`, 'g');

/** The words of a name that was joined by `_`. */
export const spaced = (words: string): string => words.replace(/_+/g, ' ').trim();

/** Whether the words are one customer or supplier whom the business knows: see `withKnownNames`. */
export const isKnownParty = (words: string): boolean => /^[^\s_]\S*_$/.test(words);

/** Whether two words differ in one letter, or in the order of two. */
export function isSlip(one: string, other: string): boolean {
  const [short, long] = one.length <= other.length ? [one, other] : [other, one];
  if (long.length - short.length > 1) return false;
  let at = 0;
  while (at < short.length && short[at] === long[at]) at += 1;
  const isSwapped =
    short[at] === long[at + 1] && short[at + 1] === long[at] && short.slice(at + 2) === long.slice(at + 2);
  return isSwapped || short.slice(at + (short.length === long.length ? 1 : 0)) === long.slice(at + 1);
}
