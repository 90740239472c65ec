import { NUMBER_WORDS } from './number-words.ts';
import { UNIT_WORDS } from './words.ts';
import { HOUR } from './worked-time.ts';

const [START, END] = [String.raw`(?<=^|\s)`, String.raw`(?=$|[\s,.])`];
const SCALES = [...NUMBER_WORDS].flatMap(([word, { kind }]) => (kind === 'scale' ? [word] : [])).join('|');
/** A unit behind a fraction, but not two: "2 1/2 kg bags" are two bags of half a kilo. */
const OF_UNIT = `(?= (?:(?:${UNIT_WORDS})${END}(?! (?:${UNIT_WORDS})${END})|(?:${SCALES}|${HOUR}|pao|پاؤ)${END}))`;
const AND = '(?:and|aur|اور) (?:an? )?';

const PARTS = [
  { sign: '½', value: 0.5, digits: '1/2', words: 'half|aa?dh[aiy]|آدھا|آدھی' },
  { sign: '¼', value: 0.25, digits: '1/4', words: 'quarter' },
  { sign: '¾', value: 0.75, digits: '3/4', words: '(?:three|3)[ -]quarters?' },
].map(({ sign, value, digits, words }) => ({
  sign,
  value,
  written: new RegExp(`(?<=^|\\s|\\d-)(?<!\\d{3} )${digits}${OF_UNIT}`, 'g'),
  /** "Half a kilo", "1 aadha kilo", but not "2 half kg": nobody knows whether that is one kilo or two bags. */
  alone: new RegExp(`${START}(?:(\\S+) )??(?:(?:an?|one|ek|1) )?(?:${words})(?: an?)?${OF_UNIT}`, 'g'),
  // Not behind a price, as in "sugar for 50 and half kg tea".
  behind: new RegExp(`${START}(?<!(?:for|at|rs|@) )(\\S+) ${AND}(?:${words})${END}`, 'g'),
  /** "A kilo and a half" */
  split: new RegExp(
    `${START}(\\S+) (${UNIT_WORDS}) ${AND}(?:${words})${END}(?! (?:${UNIT_WORDS})${END})(?: of${END})?`,
    'g',
  ),
}));
/** Greater numbers hardly ever have a half. */
const MOST = 20;

/**
 * Writes "1 1/2 kg" and "2 and a half" as decimals. Behind a number word the part becomes a sign, which is itself read as a
 * number word: "two ½ lakh".
 */
export function withFractions(text: string): string {
  let said = text.replace(/(?<=\d)(?=[½¼¾])/g, ' ');
  for (const { sign, written, split, behind, alone } of PARTS) {
    said = said
      .replace(split, (all, count: string, unit: string) => (isFew(count) ? `${count} ${sign} ${unit}` : all))
      .replace(behind, (all, count: string) => (isFew(count) ? `${count} ${sign}` : all))
      .replace(alone, (all, before = '') => (isCount(before) ? all : `${before} ${sign}`.trim()))
      .replace(written, sign);
  }
  return said.replace(/(?<=^|\s)(?:(\S+)[ -])?([½¼¾])(?=$|[\s,.])/g, (all, count: string | undefined, sign: string) => {
    const value = PARTS.find((part) => part.sign === sign)?.value ?? 0;
    if (count && NUMBER_WORDS.has(count)) return all;
    return /^(?:\d\d?|an?)$/.test(count ?? '')
      ? String((Number(count) || 1) + value)
      : `${count ?? ''} ${value}`.trim();
  });
}

const isCount = (word: string) => /^\d/.test(word) || NUMBER_WORDS.get(word)?.kind === 'value';

function isFew(count: string): boolean {
  const number = NUMBER_WORDS.get(count);
  const value =
    number?.kind === 'value' ? number.value : /^an?$/.test(count) ? 1 : /^\d+$/.test(count) ? Number(count) : 0;
  return value > 0 && value <= MOST;
}
