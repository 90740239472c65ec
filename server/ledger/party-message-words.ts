import { fillMessage, type MessageValues } from '../../public/shared/fill-message.ts';

/** Languages in which customers and suppliers can be written to. */
export const MESSAGE_LANGUAGES = ['en', 'ur'] as const;
export type MessageLanguage = (typeof MESSAGE_LANGUAGES)[number];

const URDU = {
  '{business} · Account statement for {name}': '{business} · {name} کا کھاتہ',
  'Latest entries:': 'آخری اندراج:',
  'Opening balance': 'شروع کا بقایا',
  'Hello {name}, please review your outstanding balance with {business} of {amount} as of {date}.':
    'السلام علیکم {name}، {date} تک {business} کا آپ کی طرف {amount} بقایا ہے۔ مہربانی کر کے دیکھ لیں۔',
  'Hello {name}, this is {business}.': 'السلام علیکم {name}، یہ {business} کی طرف سے ہے۔',
  'Please tell us if your books say otherwise.': 'آپ کے کھاتے میں کچھ اور ہو تو ہمیں بتا دیں۔',
  '{business} · Unpaid documents of {name}': '{business} · {name} کے باقی بل',
  'and {count} more': 'اور {count} مزید',
  'As of {date} the account is settled.': '{date} تک حساب برابر ہے۔',
  'As of {date} you owe us {amount}.': '{date} تک آپ نے ہمیں {amount} دینے ہیں۔',
  'As of {date} we owe you {amount}.': '{date} تک ہم نے آپ کو {amount} دینے ہیں۔',
} as const;

/** Writes the parts of a message in one language. */
export interface Letter {
  say(phrase: keyof typeof URDU, values?: MessageValues): string;
  day(day: unknown): string;
  /** An entry: its day, its number and its amount. */
  line(...parts: readonly string[]): string;
}

export function letterIn(language: MessageLanguage = 'en'): Letter {
  const isUrdu = language === 'ur';
  const days = isUrdu ? URDU_DAYS : ENGLISH_DAYS;
  // Among Urdu letters, the parts of a number or an amount would change places.
  const inOrder = (value: string) => (isUrdu ? `\u2068${value}\u2069` : value);
  return {
    say: (phrase, values = {}) =>
      fillMessage(
        phrase,
        isUrdu ? URDU[phrase] : phrase,
        Object.fromEntries(Object.entries(values).map(([name, value]) => [name, inOrder(String(value))])),
      ),
    day: (day) => days.format(new Date(`${day}T00:00:00Z`)),
    line: (...parts) => parts.map((part) => inOrder(isUrdu && isPhrase(part) ? URDU[part] : part)).join(' · '),
  };
}

const isPhrase = (text: string): text is keyof typeof URDU => Object.hasOwn(URDU, text);

const DAY = { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' } as const;
const ENGLISH_DAYS = new Intl.DateTimeFormat('en-GB', DAY);
const URDU_DAYS = new Intl.DateTimeFormat('ur-PK', { ...DAY, calendar: 'gregory', numberingSystem: 'latn' });
