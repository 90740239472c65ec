import { spokenNumbers } from './amounts.ts';
import { NUMBER_WORDS } from './number-words.ts';
import { alone, UNIT_WORDS, UNITS } from './words.ts';

/** The little words and verbs of English, Urdu and Roman Urdu, with the spellings and slips that are common. */

/** What somebody did, in any of the languages. */
export type Verb = 'receive' | 'pay' | 'take' | 'spend' | 'deposit' | 'withdraw' | 'move' | 'sell' | 'buy';

/**
 * How a phrase belongs to the sentence. English says so before it ("to Bilal"), Urdu behind it ("bilal ko"); `before` and
 * `after` stand beside the verb without such a word.
 */
export type Role = 'from' | 'to' | 'into' | 'for' | 'by' | 'ne' | 'of' | 'before' | 'after';

/** Behind these verbs only "ne" names who did it. In "qist di 5000" the first word is what was paid. */
const URDU_SPENDING = [
  ['pay', 'diye diya di dia dye diay do dein bhara bhare bhari bharwaya bhijwaye bhijwaya bheje bheja bheji bhej'],
  ['pay', 'ada dedo dediye dedia dedi'],
  ['deposit', 'jama dale dala dali daale daala daali dalwaye dalwaya'],
  ['buy', 'khareeda khareede khareedi kharida kharide kharidi khareeday'],
] as const;
export const WITHOUT_SUBJECT = new Set<string>(URDU_SPENDING.flatMap(([, words]) => words.split(' ')));

const VERB_WORDS: readonly (readonly [Verb, string])[] = [
  ['receive', 'received receive recieved recieve recived receved recd rcvd got get collected collect recvd'],
  ['receive', 'aa aagaye aagai wasool wasul vasool wusool mile mila mili mil milay miley aaye aye aya aaya aayi'],
  ['pay', 'paid pay payed payd pd cleared settled gave give given sent send delivered supplied issued clear'],
  ['take', 'liye liya li lia lie lo took taken uthaya uthaye uthayi'],
  ['spend', 'spent spend kharch kharcha kharche lage laga lag lagaye lagaya'],
  ['deposit', 'deposited deposit'],
  ['withdraw', 'withdrew withdraw withdrawn nikale nikala nikali nikalwaye'],
  ['move', 'transferred transfer moved move shifted shift put'],
  ['sell', 'sold sell sale sales becha beche bechi bechay bechdi farokht'],
  ['buy', 'bought buy purchased purchase'],
  ...URDU_SPENDING,
];
export const VERBS = new Map(
  VERB_WORDS.flatMap(([verb, words]) => words.split(' ').map((word) => [word, verb] as const)),
);

/** The English words for a role stand before the phrase. */
export const BEFORE = new Map<string, Role>([
  ...'for on as against towards'.split(' ').map((word) => [word, 'for'] as const),
  ...'by through via using vide'.split(' ').map((word) => [word, 'by'] as const),
  ...'into in at'.split(' ').map((word) => [word, 'into'] as const),
  ...([
    ['from', 'from'],
    ['off', 'from'],
    ['to', 'to'],
  ] as const),
]);
/** The Urdu ones stand behind it. */
export const BEHIND = new Map<string, Role>([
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

/** Words that add nothing where they stand alone or at the end of a phrase. */
export const SILENT = new Set(
  `hain hai hen ha tha the thay thi hue hui hua huay huye ho gaye gaya gayi gai gae kiye kiya kie kar kardo kardi kardiye karo karaye
karwaye karwaya karwayi karwai karaya karai de den le has have had been was were i we us please only just already rupay rupaye rupe rupye rupees rupee rs pkr paise`.split(
    /\s/,
  ),
);
export const JOINS = new Set(['and', 'aur', ',', ';']);

/** The little words of Urdu in Latin letters, so that one grammar reads both scripts. Names stay as they are. */
const SCRIPT: readonly (readonly [words: string, roman: string])[] = [
  ['واپس (?:کر )?(?:کیے|کئے|کیا|کی|دیے|دیئے|دیا|دی)', 'wapis kiye'],
  ['(?:ادائیگی|پیمنٹ) (?:کی|کر دی)(?= \\d|$)', 'payment kar di'],
  ['ڈالے|ڈالا|ڈال (?:دیے|دیئے|دیا)', 'dale'],
  // "کرائے کے 5000" is rent, "جمع کرائے" paid in.
  ['کرائے(?= (?:کا|کی|کے)(?:\\s|$))', 'kiraya'],
  ['کروائے|کرائے|کروایا|کروائی', 'karwaye'],
  ['میں نے|ہم نے', 'i'],
  ['کے لیے|کے لئے|کیلئے|کیلیے|کے واسطے', 'keliye'],
  ['سب سے زیادہ', 'sab se zyada'],
  ['کس', 'kis'],
  ['کو', 'ko'],
  ['سے', 'se'],
  ['نے', 'ne'],
  ['میں', 'mein'],
  ['پر', 'par'],
  ['فی', 'per'],
  ['(?<=کی |نقد |کیش )سیل|(?<=^)سیل', 'sale'],
  ['کا|کی|کے', 'ka'],
  ['اور', 'aur'],
  ['یا', 'ya'],
  ['نہیں|مت', 'nahi'],
  ['بیچ (?:دیے|دیئے|دیا|دی)', 'becha'],
  ['دیے|دیئے|دیا|دی|دو|ادا|بھیجے|بھیجا', 'diye'],
  ['ملے|ملا|ملی|مل|آئے|آیا|وصول', 'mile'],
  ['لیے|لیا|لی', 'liye'],
  ['خرچ', 'kharch'],
  ['جمع', 'jama'],
  ['نکالے|نکالا|نکلوائے', 'nikale'],
  ['ٹرانسفر|منتقل', 'transfer'],
  ['واپس', 'wapis'],
  ['پیشگی|ایڈوانس', 'advance'],
  ['بیچا|بیچے|بیچی|فروخت', 'becha'],
  ['خریدا|خریدے|خریدی|خریدیں', 'khareeda'],
  ['کیے|کئے|کیا|ہیں|ہے|تھے|تھا|گئے|گیا|گئی|ہوئے|ہوا|ہوئی|کر|دیں', 'hain'],
  ['نقد|نقدی|کیش', 'cash'],
  ['بینک', 'bank'],
  ['ادھار', 'udhaar'],
  ['روپے|روپیہ|روپیے', 'rupay'],
  ['بل', 'bill'],
  ['مجھے|ہمیں|مجھ کو|ہم کو', 'us'],
  ['ڈلوایا|ڈلوائے|ڈلوائی|بھروایا', 'dalwaya'],
  ['کتنا|کتنی|کتنے', 'kitna'],
  ['بڑھ|بڑھا|بڑھی', 'barh'],
  ['مہنگا|مہنگی|مہنگے', 'mehnga'],
  ['دینا|دینی|دینے', 'dena'],
  ['لینا|لینی|لینے', 'lena'],
  ['(?:دوں|دے|دیں|لوں|لے|لیں|کروں|کرے|کریں|ہو|ہوں) (?:گا|گے|گی)', 'will'],
  ['اگر', 'if'],
  ['شاید', 'maybe'],
  ['تقریباً|تقریبا|لگ بھگ', 'about'],
  ['چاہیے|چاہئے|چاہئیں', 'chahiye'],
  ['باقی|بقایا', 'baqaya'],
  ['ٹوٹا|ٹوٹے|ٹوٹی|ٹوٹ', 'toot'],
  ['خراب', 'kharab'],
  ['ہو', 'ho'],
  ['ضائع', 'zaya'],
  ['چوری', 'chori'],
  ['صرف', 'sirf'],
  ['خرچہ|خرچا', 'kharcha'],
  ['کھاتہ|کھاتا|حساب', 'khata'],
  ['کھاتے', 'khate'],
  ['لکھ (?:diye|دیں|لو|لیں|liye|دو)', 'likh do'],
  ['گاہک', 'customer'],
  ['سپلائر', 'supplier'],
  ['نیا|نئی', 'new'],
  ['منافع|نفع', 'profit'],
  ['مال|سامان', 'maal'],
  ['ادائیگی|پیمنٹ', 'payment'],
  ['پیسے|پیسہ', 'paise'],
  ['دکان(?= mein)', 'dukan'],
  ['مالک(?= ne)', 'malik'],
  ['گھر(?= (?:keliye|ka|par|mein))', 'ghar'],
  ['بچوں(?= (?:keliye|ka))', 'bachon'],
  ['بیوی(?= (?:keliye|ka))', 'biwi'],
  ['کاٹ', 'kaat'],
  ['ریفنڈ', 'refund'],
  ['انوائس', 'invoice'],
];

/** "Ali and Sons" are one party. */
const FIRM = / and (?=(?:sons?|co|company|brothers|bros|partners|associates)(?:$|[ ,.]))/g;

/** What is written down for somebody goes on their khata. */
const WRITTEN = '(?:udh?a+r )?(?:likh (?:do|lo|de?in|le?in|di|diy[ae]|liy[ae])|likho)';
const THEIRS = 'k[aei]y? (?:khat[ae]y?|naam|nam|نام|hisaa?b)(?: (?:mein|main|me|par|pe))?';
const FOR_THEM = `(?:^| )(?:ko|${THEIRS}) .*`;

const FOLDS = [
  ...SCRIPT,
  ...([
    ['[uo]d+h?a+r[iey]*|ادھاری|(?<!k[aei]y? |ap[nm][aei]y? )khat[ae]y? (?:par|pe)', 'udhaar'],
    // Whoever writes down 500 for somebody has given them goods for it.
    [`(?<=${FOR_THEM}\\d (?:rs |rupay )?)${WRITTEN}`, 'ka maal udhaar diye'],
    [`(?<=${FOR_THEM})${WRITTEN}`, 'udhaar diye'],
    [`(?<=\\d.* )${THEIRS}$`, 'ko udhaar diye'],
    [`${THEIRS}(?=.* udhaar diye$)`, 'ko'],
    ['(?:ke|kay|k|ki) (?:liye|liay|liey|lye|lie)', 'keliye'],
    ['(?:main|mein|mai|hum|ham) ne|maine|mene|humne|hamne', 'i'],
    ['mujhe|mujhay|hamen|humein|hamein|humko|hamko|to (?:me|us)', 'us'],
    ['(?<=(?:paid|gave|sent|give|owes?|transferred) )me', 'us'],
    ['mein|main|mei|men|me', 'mein'],
    [String.raw`rs\.`, 'rs'],
    ['(?:ki|kee|ka) (?:taraf|tarf|طرف) se', 'se'],
    ['sey', 'se'],
    ['an?(?= \\d)', ' '],
    ['frm', 'from'],
    // Behind a number, "form" is a misspelt "from".
    ['(?<=\\d )form', 'from'],
    ['sirf|poora|pura|kul', ' '],
    [`(?<=\\d )(?:rs|rupees?|rupay[ae]?|rupe|روپے)(?= (?:${UNIT_WORDS})(?:$|\\s))`, 'per'],
    [`(?:sawa|sava|سوا)(?= (?:${UNIT_WORDS})(?:$|\\s))`, '1.25'],
    [`(?:pau?n[aei]|پون[اےی])(?= (?:${UNIT_WORDS})(?:$|\\s))`, '0.75'],
    // Urdu often adds a second verb, which changes nothing here.
    ['jama (?:kar|karwa|karva|kara) (?:diy[ae]|di|liy[ae])', 'jama'],
    ['nikal(?:wa)? (?:liy[ae]|li)', 'nikale'],
    ['daa?l (?:diy[ae]|di)', 'dale'],
    ['mein se', 'se'],
    ['nikal kar', 'nikale'],
    ['bik ga(?:y[aei]|i|e)|bik[ai]|bike(?= (?:cash|naqd|hain?|udh?a+r)(?:$|\\s))', 'becha'],
    ['(?:pakra|thama|likh) (?:diy[ae]|di)', 'diye'],
    ['pakr[ae]y?', 'liye'],
    ["(?:banked|deposited)(?: (?:the|our|my|cash|today'?s))* takings", 'deposited'],
    ['banked', 'deposited'],
    ['takings', 'sales'],
    ['handed(?: over)?', 'gave'],
    ['full and final', 'full'],
    ['le ?(?:kar )?ga(?:y[aei]|i|e)', 'uthaya'],
    ['de ?(?:kar )?ga(?:y[aei]|i|e)', 'degaya'],
    ['bech (?:diy[ae]|di)', 'becha'],
    ['kh[au]reed (?:liy[ae]|li)|kharid (?:liy[ae]|li)', 'khareeda'],
    ['wasool (?:kar )?(?:liy[ae]|li)', 'wasool'],
    ['(?:bhar|clear kar|ada kar) (?:diy[ae]|di)', 'diye'],
    ['wapas|waapi?s|vapi?s', 'wapis'],
    ['(?:took|take|taken) out', 'withdrew'],
    // Only behind an amount of money: "3 bori wapis li" are goods.
    [String.raw`wapis (?:liy[ae]|li)(?<=\d{3} wapis \w+)`, 'wasool'],
    ['(?:maal|stock) (?:aaya|aya|mila|liya|uthaya)', 'khareeda'],
    ['pe|per(?= \\d)', 'par'],
  ] as const),
].map(([words, means]) => [alone(words), means] as const);

/** "1 kg 500 gram" */
const KILOS_AND_GRAMS = new RegExp(
  `(?<=^|\\s)(\\d+) (?:${UNITS.kg}) (?:(?:and|aur|اور) )?(\\d{1,3}) (?:${UNITS.g})(?=$|\\s)`,
  'g',
);
/** A quarter of a kilo: "pao", "teen pao" */
const PAO = /(?<=^|\s)(?:(\S+) )?(?:pao|pau|پاؤ)(?: (?:bhar|بھر))?(?=$|[\s,])/g;

export const inKilos = (text: string): string =>
  text
    .replace(KILOS_AND_GRAMS, (_, kilos: string, grams: string) => `${Number(kilos) + Number(grams) / 1000} kg`)
    .replace(PAO, (_, before = '') => {
      const number = NUMBER_WORDS.get(before);
      const count = number?.kind === 'value' ? number.value : Number(before);
      return count ? `${count / 4} kg` : `${before} 0.25 kg`.trim();
    });

/** Takes a plain sentence. Number words become digits, and the little words have one spelling. */
export const folded = (plain: string): string =>
  FOLDS.reduce((text, [words, means]) => text.replace(words, means), inKilos(spokenNumbers(plain).text)).replace(
    FIRM,
    ' and_',
  );
