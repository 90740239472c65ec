/*
 * Holds the fixed phrases of messages to customers and suppliers, and writes them in one chosen
 * language. The English phrase is both the key of the table and the English text, so callers name
 * a phrase by its English words and the type check catches a phrase that is not there. A letter is
 * made once for a language and keeps its wording and its date format. Whoever composes the message
 * asks it for sentences, days and entry lines and joins these. Nothing here reads the books or
 * keeps state between letters.
 */
import { fillMessage, type MessageValues } from '../../public/shared/fill-message.ts';
import type { LanguageCode, Translated } from '../../public/shared/languages.ts';

/**
 * Every language of Translated is required, so a phrase that lacks one of them fails the type
 * check instead of reaching a reader half translated.
 */
type Words = Readonly<Record<Translated, string>>;

/**
 * Changing the English text changes the key, so each caller that names the phrase must change with
 * it. The placeholders in braces keep their English names in every translation, though their order
 * may differ.
 */
const WORDS = {
  '{business} · Account statement for {name}': {
    ur: '{business} · {name} کا کھاتہ',
    ar: '{business} · كشف حساب {name}',
    pa: '{business} · {name} دا کھاتہ',
    ps: '{business} · د {name} کھاته',
    sd: '{business} · {name} جو کاتو',
  },
  'Latest entries:': {
    ur: 'آخری اندراج:',
    ar: 'آخر القيود:',
    pa: 'آخری اندراج:',
    ps: 'وروستي ثبتونه:',
    sd: 'تازا داخلا:',
  },
  'Opening balance': {
    ur: 'شروع کا بقایا',
    ar: 'الرصيد الافتتاحي',
    pa: 'شروع دا بقایا',
    ps: 'د پیل پاتې حساب',
    sd: 'شروع جو بقايا',
  },
  'Hello {name}, please review your outstanding balance with {business} of {amount} as of {date}.': {
    ur: 'السلام علیکم {name}، {date} تک {business} کا آپ کی طرف {amount} بقایا ہے۔ مہربانی کر کے دیکھ لیں۔',
    ar: 'مرحبًا {name}، المبلغ المستحق عليك لدى {business} حتى {date} هو {amount}. نرجو مراجعته.',
    pa: 'السلام علیکم {name}، {date} تک {business} دا تہاڈی طرف {amount} بقایا اے۔ مہربانی کر کے ویکھ لوو۔',
    ps: 'سلام {name}، تر {date} پورې د {business} {amount} پر تاسو پاتې دي. مهرباني وکړئ، ویې ګورئ.',
    sd: 'السلام عليڪم {name}، {date} تائين توهان کي {business} جا {amount} ڏيڻا آهن. مهرباني ڪري ڏسي وٺو.',
  },
  'Hello {name}, this is {business}.': {
    ur: 'السلام علیکم {name}، یہ {business} کی طرف سے ہے۔',
    ar: 'مرحبًا {name}، هذه رسالة من {business}.',
    pa: 'السلام علیکم {name}، ایہ {business} ولوں اے۔',
    ps: 'سلام {name}، دا پیغام د {business} له خوا دی.',
    sd: 'السلام عليڪم {name}، هي نياپو {business} پاران آهي.',
  },
  'Please tell us if your books say otherwise.': {
    ur: 'آپ کے کھاتے میں کچھ اور ہو تو ہمیں بتا دیں۔',
    ar: 'إن كان في دفاتركم غير ذلك فنرجو إبلاغنا.',
    pa: 'تہاڈے کھاتے وچ کجھ ہور ہووے تے سانوں دس دیو۔',
    ps: 'که ستاسو په کھاته کې بل څه وي، موږ ته ووایئ.',
    sd: 'توهان جي کاتي ۾ ڪجهه ٻيو هجي ته اسان کي ٻڌايو.',
  },
  '{business} · Unpaid documents of {name}': {
    ur: '{business} · {name} کے باقی بل',
    ar: '{business} · مستندات {name} غير المدفوعة',
    pa: '{business} · {name} دے رہندے بل',
    ps: '{business} · د {name} پاتې بیلونه',
    sd: '{business} · {name} جا رهيل بل',
  },
  'and {count} more': {
    ur: 'اور {count} مزید',
    ar: 'و{count} أخرى',
    pa: 'تے {count} ہور',
    ps: 'او {count} نور',
    sd: '۽ ٻيا {count}',
  },
  'As of {date} the account is settled.': {
    ur: '{date} تک حساب برابر ہے۔',
    ar: 'حتى {date} الحساب مسدَّد بالكامل.',
    pa: '{date} تک حساب برابر اے۔',
    ps: 'تر {date} پورې حساب برابر دی.',
    sd: '{date} تائين حساب برابر آهي.',
  },
  'As of {date} you owe us {amount}.': {
    ur: '{date} تک آپ نے ہمیں {amount} دینے ہیں۔',
    ar: 'حتى {date} المستحق لنا عليكم: {amount}.',
    pa: '{date} تک تسی سانوں {amount} دینے نیں۔',
    ps: 'تر {date} پورې زموږ {amount} پر تاسو پاتې دي.',
    sd: '{date} تائين توهان کي اسان جا {amount} ڏيڻا آهن.',
  },
  'As of {date} we owe you {amount}.': {
    ur: '{date} تک ہم نے آپ کو {amount} دینے ہیں۔',
    ar: 'حتى {date} المستحق لكم علينا: {amount}.',
    pa: '{date} تک اسی تہانوں {amount} دینے نیں۔',
    ps: 'تر {date} پورې ستاسو {amount} پر موږ پاتې دي.',
    sd: '{date} تائين اسان کي توهان جا {amount} ڏيڻا آهن.',
  },
} as const satisfies Readonly<Record<string, Words>>;

/** Writes the parts of a message in one language. */
export interface Letter {
  say(phrase: keyof typeof WORDS, values?: MessageValues): string;
  day(day: unknown): string;
  /** An entry: its day, its number and its amount. */
  line(...parts: readonly string[]): string;
}

export function letterIn(language: LanguageCode = 'en'): Letter {
  const isEnglish = language === 'en';
  const wordsFor = (phrase: keyof typeof WORDS) => (isEnglish ? phrase : WORDS[phrase][language]);
  // Calendar and digits are fixed because a locale may bring its own: every language gets
  // Gregorian dates in the digits 0 to 9, like the amounts beside them.
  const days = new Intl.DateTimeFormat(DAYS_AS_IN[language] ?? 'ur-PK', {
    ...DAY,
    calendar: 'gregory',
    numberingSystem: 'latn',
  });
  // Among Arabic letters, the parts of a number or an amount would change places.
  const inOrder = (value: string) => (isEnglish ? value : `\u2068${value}\u2069`);
  return {
    // Each value is turned into text and isolated before it is filled in, so a count may be passed
    // as a number.
    say: (phrase, values = {}) =>
      fillMessage(
        phrase,
        wordsFor(phrase),
        Object.fromEntries(Object.entries(values).map(([name, value]) => [name, inOrder(String(value))])),
      ),
    // Expects a plain date such as 2025-03-01. Anything that makes no valid date throws a
    // RangeError when it is formatted.
    day: (day) => days.format(new Date(`${day}T00:00:00Z`)),
    // A part that is exactly a known phrase, such as the memo 'Opening balance', is translated;
    // other parts stay as they were written.
    line: (...parts) => parts.map((part) => inOrder(isPhrase(part) ? wordsFor(part) : part)).join(' · '),
  };
}

/**
 * Looks at own keys only, so a memo such as 'toString' is not taken for a phrase.
 */
const isPhrase = (text: string): text is keyof typeof WORDS => Object.hasOwn(WORDS, text);

/** The other languages of Pakistan write their days as Urdu does. */
const DAYS_AS_IN: Partial<Record<LanguageCode, string>> = { en: 'en-GB', ar: 'ar' };
/**
 * UTC matches the midnight UTC that a day is read as. In a zone west of it, 2025-03-01 would be
 * written as 28 February.
 */
const DAY = { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' } as const;
