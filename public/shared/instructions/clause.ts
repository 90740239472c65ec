import { spokenNumbers } from './amounts.ts';
import { alone, title, UNIT_WORDS } from './words.ts';

/** What somebody did, in any of the languages. */
export type Verb = 'receive' | 'pay' | 'take' | 'spend' | 'deposit' | 'withdraw' | 'move' | 'sell' | 'buy';

/**
 * How a phrase belongs to the sentence. English says so before it ("to Bilal"), Urdu behind it ("bilal ko"); `before` and
 * `after` stand beside the verb without such a word.
 */
export type Role = 'from' | 'to' | 'into' | 'for' | 'by' | 'ne' | 'of' | 'before' | 'after';

export interface Clause {
  verbs: readonly Verb[];
  /** Numbers and phrases in their order. */
  pieces: readonly Piece[];
  /** Whether two things are joined by "and" or a comma. */
  isJoined: boolean;
  /** As in Urdu, the verb stands behind the number. What is before it is then no subject. */
  isVerbLast: boolean;
}

export type Piece =
  | { readonly role: Role; readonly words: string }
  /** With the words behind it, as far as the next little word: "5 bags cement". Prices are marked by who reads them. */
  | { readonly number: string; readonly words: string; readonly mark: '' | '@' | '=' };

const VERB_WORDS: readonly (readonly [Verb, string])[] = [
  ['receive', 'received receive recieved recieve recived receved recd rcvd got get collected collect recvd'],
  ['receive', 'aa aagaye aagai wasool wasul vasool wusool mile mila mili mil milay miley aaye aye aya aaya aayi'],
  [
    'pay',
    'paid pay payed payd pd cleared settled gave give given sent send diye diya di dia dye diay do dein bheje bheja bheji bhej ada dedo dediye dedia dedi',
  ],
  ['take', 'liye liya li lia lie lo took taken'],
  ['spend', 'spent spend kharch kharcha kharche lage laga lag'],
  ['deposit', 'deposited deposit jama'],
  ['withdraw', 'withdrew withdraw withdrawn nikale nikala nikali nikalwaye'],
  ['move', 'transferred transfer moved move shifted shift put'],
  ['sell', 'sold sell sale becha beche bechi bechay bechdi farokht'],
  ['buy', 'bought buy purchased purchase khareeda khareede khareedi kharida kharide kharidi khareeday'],
];
const VERBS = new Map(VERB_WORDS.flatMap(([verb, words]) => words.split(' ').map((word) => [word, verb] as const)));

const BEFORE = new Map<string, Role>([
  ...'for on as against towards'.split(' ').map((word) => [word, 'for'] as const),
  ...'by through via using'.split(' ').map((word) => [word, 'by'] as const),
  ...'into in at'.split(' ').map((word) => [word, 'into'] as const),
  ...([
    ['from', 'from'],
    ['to', 'to'],
  ] as const),
]);
const BEHIND = new Map<string, Role>([
  ...([
    ['ko', 'to'],
    ['se', 'from'],
    ['ne', 'ne'],
    ['mein', 'into'],
    ['par', 'for'],
    ['keliye', 'for'],
  ] as const),
  ...'ka ki ke kay k'.split(' ').map((word) => [word, 'of'] as const),
]);

/** They add nothing where they stand alone or at the end of a phrase. */
const SILENT = new Set(
  `hain hai hen ha tha the thay thi hue hui hua huay huye ho gaye gaya gayi gai gae kiye kiya kie kar kardo kardi kardiye karo karaye
karwaye de den le has have had been was were i we us please only just already rupay rupaye rupe rupye rupees rupee rs pkr paise`.split(
    /\s/,
  ),
);
const JOINS = new Set(['and', 'aur', '&&', ',', ';']);

/** In Latin letters, so that one grammar reads both scripts. Names stay as they are. */
const SCRIPT: readonly (readonly [words: string, roman: string])[] = [
  ['کے لیے|کے لئے|کیلئے|کیلیے|کے واسطے', 'keliye'],
  ['کو', 'ko'],
  ['سے', 'se'],
  ['نے', 'ne'],
  ['میں', 'mein'],
  ['پر', 'par'],
  ['کا|کی|کے', 'ka'],
  ['اور', 'aur'],
  ['یا', 'ya'],
  ['نہیں|مت', 'nahi'],
  ['دیے|دیئے|دیا|دی|دو|ادا|بھیجے|بھیجا', 'diye'],
  ['ملے|ملا|ملی|مل|آئے|آیا|وصول', 'mile'],
  ['لیے|لیا|لی', 'liye'],
  ['خرچ', 'kharch'],
  ['جمع', 'jama'],
  ['نکالے|نکالا|نکلوائے', 'nikale'],
  ['بیچا|بیچے|بیچی|فروخت', 'becha'],
  ['خریدا|خریدے|خریدی|خریدیں', 'khareeda'],
  ['کیے|کئے|کیا|ہیں|ہے|تھے|تھا|گئے|گیا|گئی|ہوئے|ہوا|ہوئی|کر|دیں', 'hain'],
  ['نقد|نقدی|کیش', 'cash'],
  ['بینک', 'bank'],
  ['ادھار', 'udhaar'],
  ['روپے|روپیہ|روپیے', 'rupay'],
  ['بل', 'bill'],
  ['کھاتہ|کھاتا|حساب', 'khata'],
  ['گاہک', 'customer'],
  ['سپلائر', 'supplier'],
  ['نیا|نئی', 'new'],
  ['منافع|نفع', 'profit'],
  ['میں نے|ہم نے', 'i'],
];

/** "Ali and Sons" are one party. */
const FIRM = / and (?=(?:sons?|co|company|brothers|bros|partners|associates)(?:$|[ ,.]))/g;

const FOLDS = [
  ...SCRIPT.slice(-1),
  ...SCRIPT.slice(0, -1),
  ...([
    ['(?:ke|kay|k|ki) (?:liye|liay|liey|lye|lie)', 'keliye'],
    ['(?:main|mein|mai|hum|ham) ne|maine|mene|humne|hamne', 'i'],
    ['mujhe|mujhay|hamen|humein|hamein|humko|hamko|to (?:me|us)', 'us'],
    ['(?<=(?:paid|gave|sent|give|owes?|transferred) )me', 'us'],
    ['mein|main|mei|men|me', 'mein'],
    [String.raw`rs\.`, 'rs'],
    ['(?:ki|kee|ka) (?:taraf|tarf|طرف) se', 'se'],
    ['sey', 'se'],
    ['frm', 'from'],
    ['pe|per(?= \\d)', 'par'],
  ] as const),
].map(([words, means]) => [alone(words), means] as const);

/** Takes a plain sentence. Number words become digits, and the little words have one spelling. */
export const folded = (plain: string): string =>
  FOLDS.reduce((text, [words, means]) => text.replace(words, means), spokenNumbers(plain).text).replace(FIRM, ' and_');

const UNIT = new RegExp(`^(?:${UNIT_WORDS})$`);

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
      isVerbLast ||= verbs.size === 0 && pieces.some((piece) => 'number' in piece);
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
      words.push(token);
    }
  }
  close();
  return { verbs: [...verbs], pieces, isJoined, isVerbLast };

  /** The number has no part in "5000 bilal ko", and all but the last word in "10 bori cement dukan mein". */
  function closeBehind(as: Role): void {
    if (number !== null && words.length > 0) {
      const own = UNIT.test(words[0] ?? '') ? words.slice(0, -1) : [];
      pieces.push({ ...number, words: own.join(' ') });
      words = words.slice(own.length);
      number = null;
    }
    close(as);
  }
}

/** What belongs to the sentence in one of these ways. */
export const phrasesOf = ({ pieces }: Clause, ...roles: readonly Role[]): string[] =>
  pieces.flatMap((piece) => ('role' in piece && roles.includes(piece.role) ? [piece.words] : []));

/** Words in the letters in which they were given. */
export function asGiven(sentence: string, words: string): string {
  const pattern = words
    .replaceAll('_', ' ')
    .replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)
    .replaceAll(' ', String.raw`\s+`);
  return (new RegExp(pattern, 'i').exec(sentence)?.[0] ?? words.replaceAll('_', ' ')).replace(/\s+/g, ' ');
}

/** A name; one in small letters gets its capitals. */
export const nameGiven = (sentence: string, name: string): string => title(asGiven(sentence, name));
