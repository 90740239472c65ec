/*
 * Holds the sentences of the daily briefing in each language and fills in their values. A caller
 * fixes the language once with `tellIn` and then asks for sentences by key. The types are derived
 * from the two constants, so the compiler reports an unknown key or a missing translation.
 */
import { fillMessage, type MessageValues } from '../../../public/shared/fill-message.ts';

/** The languages in which a day is told; Roman Urdu is how many write it on their phones. */
export const BRIEFING_LANGUAGES = ['en', 'ur', 'roman'] as const;
/**
 * Follows the list above: a language added there must then be given in every sentence, or
 * `SENTENCES` no longer compiles.
 */
export type BriefingLanguage = (typeof BRIEFING_LANGUAGES)[number];

type InEach = Readonly<Record<BriefingLanguage, string>>;

/** Each sentence in every language, with what changes in braces. */
const SENTENCES = {
  sales: {
    en: 'Net sales were {amount}.',
    ur: 'خالص فروخت {amount} رہی۔',
    roman: 'Khalis farokht {amount} rahi.',
  },
  noSales: {
    en: 'Nothing was sold.',
    ur: 'کوئی فروخت نہیں ہوئی۔',
    roman: 'Koi farokht nahin hui.',
  },
  moreReturned: {
    en: 'More came back than was sold: {amount}.',
    ur: 'فروخت سے زیادہ مال واپس آیا: {amount}۔',
    roman: 'Farokht se zyada maal wapas aaya: {amount}.',
  },
  received: {
    en: 'Customers paid {amount}.',
    ur: 'گاہکوں سے {amount} وصول ہوئے۔',
    roman: 'Gahkon se {amount} wasool hue.',
  },
  unpaid: {
    en: '{amount} of what was sold on credit was still unpaid at the end of the day.',
    ur: 'ادھار فروخت میں سے {amount} دن کے آخر تک باقی تھے۔',
    roman: 'Udhaar farokht mein se {amount} din ke aakhir tak baqi the.',
  },
  returned: {
    en: 'Goods for {amount} came back.',
    ur: '{amount} کا مال واپس آیا۔',
    roman: '{amount} ka maal wapas aaya.',
  },
  best: {
    en: '{name} brought the most: {amount}.',
    ur: 'سب سے زیادہ {name} سے آئے: {amount}۔',
    roman: 'Sab se zyada {name} se aaye: {amount}.',
  },
  collect: {
    en: 'Collect {amount} that customers are late with.',
    ur: 'گاہکوں سے {amount} وصول کریں جن کی تاریخ گزر گئی ہے۔',
    roman: 'Gahkon se {amount} wasool karein jin ki tareekh guzar gayi hai.',
  },
  pay: {
    en: 'Pay suppliers {amount} that is due today or late.',
    ur: 'سپلائروں کو {amount} ادا کریں جن کی تاریخ آج ہے یا گزر گئی ہے۔',
    roman: 'Suppliers ko {amount} ada karein jin ki tareekh aaj hai ya guzar gayi hai.',
  },
  reorder: {
    en: 'Reorder what runs out: {count}.',
    ur: 'جو مال ختم ہو رہا ہے وہ منگوائیں: {count}۔',
    roman: 'Jo maal khatam ho raha hai woh mangwaein: {count}.',
  },
} satisfies Readonly<Record<string, InEach>>;

/**
 * The exact keys are known here because `SENTENCES` is checked with `satisfies`; a plain
 * annotation would widen them to any string.
 */
export type BriefingSentence = keyof typeof SENTENCES;

/**
 * The English text goes along with the chosen one, and for 'en' both are the same. The types don't
 * tie a sentence to its values, so the caller must match the braces: `name` and `amount` for
 * 'best', `count` for 'reorder', nothing for 'noSales'.
 */
export const tellIn =
  (language: BriefingLanguage) =>
  (sentence: BriefingSentence, values: MessageValues = {}): string =>
    fillMessage(SENTENCES[sentence].en, SENTENCES[sentence][language], values);
