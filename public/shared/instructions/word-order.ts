/*
 * Turns an Urdu or Roman Urdu sentence into an English one by replacing words and then moving
 * them. Regex tables give account words and verbs in English and turn postpositions into the
 * markers KO, SE, MEIN and KELIYE; `reordered` reads these tokens once, ties the words before a
 * marker to a preposition, and places the rest at the end as purpose or as source of money. The
 * patterns know lower-case letters only, so text is expected in lower case. The name tables also
 * serve `accountWords` and `isCost`, which need no chart.
 */
import type { SpokenAccount } from '../voice-entry.ts';
import { significant, singular } from './words.ts';

/**
 * Brings an Urdu or Roman Urdu sentence into the order of an English one: "kiraya 5000 bank se diya" becomes "paid rs 5000
 * from bank for rent". Common words for accounts are given in English; names stay as they are.
 */
export function fromUrdu(text: string, chart: readonly SpokenAccount[]): string {
  const isRoman = ROMAN_MARKS.test(text);
  if (!isRoman && !/[\u0600-\u06ff]/.test(text)) return text;
  let plain = ` ${text} `;
  for (const [words, means] of URDU_RULES) plain = plain.replace(words, ` ${means} `);
  if (isRoman) for (const [words, means] of ROMAN_RULES) plain = plain.replace(words, ` ${means} `);
  return reordered(
    plain
      .replace(/\bdi\b/g, 'paid')
      .split(/\s+/)
      .filter(Boolean),
    chart,
  );
}

/** Phrases and what replaces them. A phrase stands before the single words in it. */
type Meanings = readonly (readonly [words: string, means: string])[];

/**
 * These words also reach `accountWords`, so verbs and postpositions belong in the grammar tables
 * instead.
 */
const URDU_NAMES: Meanings = [
  ['پیٹی کیش', 'petty cash'],
  ['کیش|نقدی|نقد', 'cash'],
  ['بینک', 'bank'],
  // Not "جمع کرائے", which is paid in.
  ['کرای[ہے]|کرائے(?= ک[اےی] )', 'rent'],
  ['تنخواہیں|تنخواہ', 'salary'],
  ['بجلی', 'electricity'],
  ['گیس', 'gas'],
  ['پانی', 'water'],
  ['تفریح', 'entertainment'],
  ['چائے', 'tea'],
  ['کھانا', 'food'],
  ['پٹرول', 'petrol'],
  ['ڈیزل', 'diesel'],
  ['مرمت', 'repair'],
  ['ٹرانسپورٹ', 'transport'],
  ['سٹیشنری|اسٹیشنری', 'stationery'],
  ['انٹرنیٹ', 'internet'],
  ['موبائل|فون', 'phone'],
  ['اشتہارات|اشتہار', 'advertising'],
  ['صفائی', 'cleaning'],
  ['دفتر', 'office'],
  ['فروخت', 'sales'],
  ['سود', 'interest'],
  ['کمیشن', 'commission'],
  ['مزدوری', 'wages'],
  ['ٹیکس', 'tax'],
  ['اخراجات|خرچہ', 'expense'],
  ['آمدنی|آمدن', 'income'],
  ['سرمایہ', 'capital'],
  ['روپے|روپیہ', 'rs'],
];

/**
 * The markers are in capitals so that the lower-case Roman rules, which may run afterwards, can't
 * match them again.
 */
const URDU_GRAMMAR: Meanings = [
  [String.raw`(?<=میں (?:[\d,.]+ )?)(?:ڈالے|ڈالا|ڈال (?:دیے|دیئے|دیا))`, 'deposited'],
  ['ادا کیے|ادا کیا|ادا کی|خرچ کیے|خرچ کیا|دیئے|دیے|دیا', 'paid'],
  ['وصول کیے|وصول ہوئے|وصول|ملے|ملا|ملی|آئے|آیا|آئی', 'received'],
  ['جمع کروائے|جمع کرائے|جمع کیے|جمع', 'deposited'],
  ['نکلوائے|نکالے|نکالا', 'withdrew'],
  ['کے لیے|کے لئے|کیلئے|کیلیے|کے واسطے', 'KELIYE'],
  ['کو', 'KO'],
  ['سے', 'SE'],
  ['میں', 'MEIN'],
  ['کے|کا|کی', 'KELIYE'],
  ['نے', ''],
];

/**
 * The first rule looks back for a plain "mein", so it has to run before the rule that turns "mein"
 * into MEIN.
 */
const ROMAN_GRAMMAR: Meanings = [
  // "5000 bank mein dale", but not "petrol dala".
  [String.raw`(?<=\bmein (?:[\d,.]+ )?(?:cash )?)(?:daal diy[ae]|daa?l[ae])`, 'deposited'],
  ['(?:ke|kay|k|ki|kai) ?(?:liye|liay|liey|lye|lie)|keliye', 'KELIYE'],
  ['ada kiye|ada kiya|ada ki|de diye|de diya|diye|diya|kharch kiye|kharch kiya|kharche', 'paid'],
  ['wasool kiye|wasool|wasul|mile|mila|mili|aaye|aye|aaya|aayi', 'received'],
  ['jama karaye|jama karwaye|jama kiye|jama', 'deposited'],
  ['nikalwaye|nikale|nikala', 'withdrew'],
  ['ko', 'KO'],
  ['se|say|sey', 'SE'],
  ['mein|main|men', 'MEIN'],
  ['ke|ka|ki|kay', 'KELIYE'],
];

const ROMAN_NAMES: Meanings = [
  ['kiraa?y[ae]', 'rent'],
  ['tankhwah|tankhuwah|tankha|tankhwa', 'salary'],
  ['bijli', 'electricity'],
  ['chai|chaey?|chaye', 'tea'],
  ['khana', 'food'],
  ['marammat|murammat', 'repair'],
  ['tafreeh|tafrih', 'entertainment'],
  ['naqd|naqad|naqdi', 'cash'],
  ['paani|pani', 'water'],
  ['aamdani|amdani', 'income'],
  ['rupay|rupaye|rupey', 'rs'],
];

/**
 * Some Roman patterns, such as "main", "men" and "say", are English words too. Without one of
 * these marks the Roman rules don't run, and a sentence in Latin letters comes back unchanged.
 */
const ROMAN_MARKS =
  /\b(?:ko|se|ke liye|keliye|diye|diya|di|mile|mila|aaya|aaye|aayi|jama|nikale|liye|daa?le|daa?la|daal diy[ae])\b/;
const rules = (meanings: Meanings, edge: (words: string) => string) =>
  meanings.map(([words, means]) => [new RegExp(edge(words), 'g'), means] as const);
/**
 * The lookarounds leave the spaces unconsumed, so two neighbouring words can both match.
 */
const inUrdu = (meanings: Meanings) => rules(meanings, (words) => `(?<=^|\\s)(?:${words})(?=\\s|$)`);
const inRoman = (meanings: Meanings) => rules(meanings, (words) => `\\b(?:${words})\\b`);
/**
 * Names go first: the rule for "کرائے" as rent looks ahead for a "کا", "کے" or "کی" that the
 * grammar rules would already have replaced.
 */
const URDU_RULES = inUrdu([...URDU_NAMES, ...URDU_GRAMMAR]);
const ROMAN_RULES = inRoman([...ROMAN_GRAMMAR, ...ROMAN_NAMES]);
const NAMES = [...inUrdu(URDU_NAMES), ...inRoman(ROMAN_NAMES)];

/** Gives the common words for accounts in English: "bijli" is electricity. */
export const accountWords = (text: string): string =>
  NAMES.reduce((words, [urdu, english]) => words.replace(urdu, english), text);

const VERBS = new Set(['paid', 'received', 'deposited', 'withdrew']);
/**
 * Holds the English words that the tables above produce. A new meaning has to be added here as
 * well, or `reordered` takes it for a person's name before KO and `isCost` denies it.
 */
const GLOSSARY_EN =
  `advertising bank capital cash cleaning commission deposited diesel electricity entertainment expense food gas income interest internet office paid petrol petty phone received rent repair rs salary sales stationery tax tea transport wages water withdrew`.split(
    ' ',
  );
const MONEY = ['cash', 'bank', 'petty', 'till', 'wallet', 'jazzcash', 'easypaisa'];
/**
 * Both sides of the lookup are made singular, so "wages" and "wage" are the same cost.
 */
const COSTS = new Set(GLOSSARY_EN.filter((word) => !VERBS.has(word) && !MONEY.includes(word)).map(singular));

/** True for words that name what money is spent on, and never a person. */
export const isCost = (text: string): boolean =>
  accountWords(text)
    .split(' ')
    .every((word) => COSTS.has(singular(word)));

/** Little words follow their noun, so what stands before one belongs to it. */
function reordered(tokens: readonly string[], chart: readonly SpokenAccount[]): string {
  const money = new Set([...MONEY, ...chart.filter(isBankOrCash).flatMap(({ n }) => significant(n))]);
  const known = new Set([...GLOSSARY_EN, ...chart.flatMap(({ n }) => significant(n))]);
  const verbs: string[] = [];
  const parts: string[] = [];
  const loose: string[] = [];
  let amount = '';
  let chunk: string[] = [];
  let isForPending = false;

  const part = (preposition: string, words: readonly string[]) => parts.push(`${preposition} ${words.join(' ')}`);

  // Ends the words gathered since the last marker or amount and files them under the marker that
  // follows them.
  function close(marker: string): void {
    const words = chunk;
    chunk = [];
    // "Cash bank mein" names where it was and where it went.
    if (marker === 'MEIN' && words.at(-1) === 'bank' && words.at(-2) === 'cash') loose.push(...words.splice(-2, 1));
    if (words.length === 0) {
      // "Cash se 5000 ka petrol" has nothing between the amount and "ka", so the purpose is still
      // to come: the words left at the end become "for petrol".
      isForPending ||= marker === 'KELIYE';
    } else if (marker === 'KELIYE') {
      part('for', words);
    } else if (marker === 'KO') {
      // "Bijli ali ko 500 diye" gives "to ali"; electricity is a known word, goes to the loose
      // ones and ends as "for electricity".
      const person = words.filter((word) => !known.has(word));
      if (person.length > 0) part('to', person);
      loose.push(...words.filter((word) => known.has(word)));
    } else {
      // Where money words are present, they alone are the place and the others become loose.
      // Without them the whole phrase stays, as in "ali se", which is "from ali".
      const source = words.filter((word) => money.has(word));
      part(marker === 'SE' ? 'from' : 'into', source.length > 0 ? source : words);
      if (source.length > 0) loose.push(...words.filter((word) => !money.has(word)));
    }
  }

  for (const token of tokens) {
    if (/^(?:KO|SE|MEIN|KELIYE)$/.test(token)) {
      close(token);
    } else if (VERBS.has(token)) {
      verbs.push(token);
    } else if (token === 'rs' || /^\d/.test(token)) {
      // Words before an amount have no marker of their own. The first number is the amount; later
      // ones don't replace it.
      loose.push(...chunk);
      chunk = [];
      if (token !== 'rs') amount ||= token;
    } else {
      chunk.push(token);
    }
  }
  if (isForPending && chunk.length > 0) part('for', chunk);
  else loose.push(...chunk);

  const purpose = loose.filter((word) => !money.has(word));
  const causes = parts.filter((words) => words.startsWith('for '));
  const isKnown = (words: readonly string[]) => words.some((word) => known.has(word));
  // With no "for" part yet, the loose words become the purpose. "Dukaan ka kiraya 5000 diya"
  // already has "for dukaan", so the known word goes in front: "paid rs 5000 for rent for dukaan".
  if (purpose.length > 0 && causes.length === 0) part('for', purpose);
  // "Dukaan ka kiraya" is rent.
  else if (isKnown(purpose) && !isKnown(causes.join(' ').split(' '))) parts.unshift(`for ${purpose.join(' ')}`);
  const source = loose.filter((word) => money.has(word));
  // "Bank se 5000 cash nikala" brings cash.
  const isBrought =
    verbs[0] === 'received' || (verbs[0] === 'withdrew' && parts.some((words) => words.startsWith('from ')));
  // Loose money words are the source unless money came in: "5000 cash bank mein jama" becomes
  // "deposited rs 5000 into bank from cash", but "5000 cash mila" becomes "received rs 5000 into
  // cash".
  if (source.length > 0) part(isBrought ? 'into' : 'from', source);
  return [...verbs, ...(amount ? ['rs', amount] : []), ...parts].join(' ');
}

/** The accounts that money can come from and go to. */
export const isBankOrCash = ({ k, s, n }: SpokenAccount): boolean => k === 'asset' && /bank|cash/i.test(`${s} ${n}`);
