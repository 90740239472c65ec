import { folded } from './grammar-words.ts';
import { alone } from './words.ts';

/** What people call appointments and jobs, and what becomes of them, with the spellings and slips that are common. */
const WORDS = [
  ['app?[aou]?i?o?i?n?tm[ae]?nts?|appo?i?ntments?|appts?|اپائنٹمنٹ|اپوائنٹمنٹ|اپائنمنٹ|اپوائنمنٹ', 'appointment'],
  ['(?<=(?:baj[aeiy]+|بجے) ka )(?:time|waqt|وقت|ٹائم)', 'appointment'],
  ['bookings?|buk+ings?|بکنگ', 'booking'],
  ['buk|بک', 'book'],
  ['cancel(?:l?ed)?|cancell?|cancle|kencel|mansoo?kh|کینسل|منسوخ', 'cancel'],
  ['jobs|جاب', 'job'],
  ['re-schedule|shift(?:ed)?|badal|tabdeel|postponed?|prepone|delay|شفٹ|تبدیل|بدل', 'reschedule'],
  ['(?:(?:ke|ka|ki|kay|k) )?(?:saa?th|ساتھ)', 'with_'],
  ['finish(?:ed)?|completd|complete|done|closed?|mukamm?al|khatam|khatm|مکمل|ختم', 'completed'],
  ['starte?d?|begun|begin|began|shuru|شروع|in progress', 'started'],
  ['invoiced?|inv|انوائس', 'invoice'],
  ['ہو', 'ho'],
  ['نئی|naya|nay[ai]|nai', 'new'],
].map(([words = '', means = '']) => [alone(words), means] as const);

/** Takes a plain sentence; a colon behind the name stays. */
export const workSentence = (plain: string): string =>
  WORDS.reduce(
    (text, [words, means]) => text.replace(words, means),
    folded(plain.replace(/['’`]s(?=\s|$)/g, ' ka').replace(/:(?=\s|$)/g, ' : ')),
  )
    .replace(/\s+/g, ' ')
    .trim();

/** Polite words and helping verbs at the end, which don't say what is to be done. */
const TAIL =
  /(?: (?:please|plz|pls|zara|hain?|ho|gay[aei]|kar|karo|karna|kr|krdo|krdein|krna|kard[eo]i?n?|karein|karen|karain|karwa|karwao|do|de|dein|den|di?jiye|diye|diya|dia|lo|lein|na|rakho|rakh|کریں|کرو|دیجیے|دیجئے|جائے|thanks))+$/;
const COURTESY =
  /^(?:(?:please|plz|pls|kindly|zara|can you|could you|i want to|i would like to|we want to|let us|lets|براہ کرم|مہربانی کر کے) )+/;

export const withoutCourtesy = (text: string): string => ` ${text.replace(COURTESY, '')}`.replace(TAIL, '').trim();

const DOUBTS = alone(
  "not|never|dont|don't|didnt|didn't|isnt|isn't|nahi|nahin|nai|mat|or|ya|if|agar|will|should|maybe|perhaps|shayad|about|around|approx|taqreeban|asked?|remind|promised?",
);
/** "Will", "not" and "or" leave open what is to be done. */
export const isDoubtful = (text: string): boolean => text.search(DOUBTS) >= 0;

export const ASK_WORK =
  'Say one thing that is to be done, without "not", "or" and "if", for example "cancel Sana\'s appointment".';

/** Asks about the work. */
export const isQuestion = (original: string): boolean =>
  /[?؟]\s*$/.test(original) ||
  /^(?:is|are|has|have|did|was|were|when|why|who|how|what|which|kya|kab|kaun|کیا|کب)\s/i.test(original);
