import { isSlip } from '../../../public/shared/instructions/words.ts';
import { searchedText } from '../../../public/shared/search-text.ts';
import { STAPLES } from './staples.ts';
import { soundsLike } from './urdu-names.ts';

/** A record as people name it. */
export interface Named {
  readonly id: string;
  readonly name: string;
  /** Tells it apart from others of that name. */
  readonly secondary?: string | null;
  /** What names it as well: a code, a number, a name of its group. */
  readonly codes?: readonly unknown[];
}

export interface Found<Row> {
  /** The rows that may be meant, the likeliest first. */
  readonly likely: readonly Row[];
  /** The only one that the words fit. Nobody is chosen among several, and nobody for a similar name. */
  readonly meant: Row | undefined;
  /** The only one of a similar name, or of one that sounds so in Urdu: the person has to say whether it is meant. */
  readonly guess?: Row | undefined;
  /** The name was said as it is written, and not in part. */
  readonly isWhole?: boolean;
}

const MOST_LIKELY = 20;

/** Finds the record that somebody named in passing: "Bilal" is Bilal Ahmed as long as there is no other Bilal. */
export function findNamed<Row extends Named>(said: string, rows: readonly Row[]): Found<Row> {
  const words = wordsOf(said);
  const plain = words.filter((word) => !TITLES.has(word));
  const found = rank(words, rows);
  return found.likely.length > 0 || plain.length === words.length ? found : rank(plain, rows);
}

/** Called after a name, and seldom written down with it. */
const TITLES = new Set(
  'sahib saab sahab bhai jee ji janab wala wale waale wali mr mrs ms صاحب بھائی جی جناب والا والے'.split(' '),
);

function rank<Row extends Named>(said: readonly string[], rows: readonly Row[]): Found<Row> {
  if (said.length === 0) return { likely: [], meant: undefined };
  const whole = said.join(' ');
  // Of thousands of goods only a few hold the words at all.
  const written = rows.filter((_, at) => said.every((word) => textsOf(rows)[at]?.includes(word)));
  const isCalled = ({ name, codes = [] }: Row) => [name, ...codes].some((one) => wordsOf(one).join(' ') === whole);
  const tiers = [written.filter(isCalled), fitting(said.map(asWritten), written)];
  // "Cheeni" is sugar.
  if (tiers.flat().length === 0) {
    const other = said.map((word) => STAPLES.get(word) ?? word);
    const found = other.join(' ') === whole ? undefined : rank(other, rows);
    if (found?.meant) return { ...found, isWhole: false };
  }
  // What only sounds alike is looked for once nothing is written alike.
  if (tiers.flat().length === 0) tiers.push(fitting(said.map(asHeard), rows));
  if (tiers.flat().length === 0) tiers.push(...asOneWord(said).map((words) => fitting(words.map(asHeard), rows)));
  if (tiers.flat().length === 0) tiers.push(fitting(said.map(asMistyped), rows));
  const best = tiers.find((tier) => tier.length > 0) ?? [];
  const only = best.length === 1 ? best[0] : undefined;
  const isWritten = tiers.length === WRITTEN;
  const likely = [...new Set(tiers.flat())].slice(0, MOST_LIKELY);
  return isWritten ? { likely, meant: only, isWhole: best === tiers[0] } : { likely, meant: undefined, guess: only };
}

/** How many of the ways to look for a name are sure; the others are guesses. */
const WRITTEN = 2;

/** Whether a word of a name is the one that was said. */
type Fits = (own: string) => boolean;

/** The rows in whose name every word is found. */
function fitting<Row extends Named>(said: readonly Fits[], rows: readonly Row[]): Row[] {
  return rows.filter(({ name }) => {
    const own = wordsOf(name);
    return said.every((fits) => own.some(fits));
  });
}

const asWritten = (word: string): Fits => {
  return (own) => own === word;
};

function asHeard(word: string): Fits {
  const sounds = soundsLike(word);
  return (own) => own === word || sounds(own);
}

function asMistyped(word: string): Fits {
  const isHeard = asHeard(word);
  return (own) => isHeard(own) || isSimilar(word, own);
}

/** Urdu writes "Bibi" as two words. */
const asOneWord = (said: readonly string[]): string[][] =>
  said.slice(1).map((word, at) => [...said.slice(0, at), `${said[at]}${word}`, ...said.slice(at + 2)]);

/** The names and codes of each row, as long as a list is looked through. */
function textsOf(rows: readonly Named[]): readonly string[] {
  const known = texts.get(rows);
  if (known) return known;
  const all = rows.map(({ name, codes = [] }) => searchedText(`${name} ${codes.join(' ')}`));
  texts.set(rows, all);
  return all;
}

const texts = new WeakMap<readonly Named[], readonly string[]>();

/** "Harris and Sons" are Harris & Sons. */
const wordsOf = (text: unknown): string[] =>
  (searchedText(text).match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).filter((word) => word !== 'and').map(singular);

/** "Bags" are the same goods as "bag". */
const singular = (word: string): string =>
  word.endsWith('s') && word.length > 3 && !word.endsWith('ss')
    ? word.replace(/(?:(?<=ss|x|z|[cs]h|to)e)?s$/, '')
    : word;

/** One letter more, less or other in a word of four and more, or the beginning of a longer one. Numbers are no words. */
function isSimilar(one: string, other: string): boolean {
  if (/\d/.test(one + other)) return false;
  const [short, long] = one.length <= other.length ? [one, other] : [other, one];
  if (short.length < 4 || long.length - short.length > 1) return short.length >= 3 && long.startsWith(short);
  return isSlip(one, other);
}
