/**
 * Whether a word is this one in the other script: who speaks Urdu says بلال, and the list of customers has Bilal. Urdu leaves
 * short vowels out, and has several letters for one sound.
 */
export function soundsLike(word: string): (other: string) => boolean {
  if (!URDU.test(word)) return (other) => URDU.test(other) && soundOf(other).test(word);
  const sound = soundOf(word);
  return (other) => sound.test(other);
}

const URDU = /^[\u0621-\u06d3]+$/;

/** How each letter is written in Latin names. */
const LETTERS: Readonly<Record<string, string>> = {
  ...spell('ا', 'a+|u'),
  ...spell('آ', 'a+'),
  ...spell('ع', '[aiue]*'),
  ...spell('ءئؤ', '[aiey]*'),
  ...spell('ب', 'b+'),
  ...spell('پ', 'p+'),
  ...spell('تطٹ', 't+h?'),
  ...spell('ثسص', 's+|c'),
  ...spell('ج', 'j+'),
  ...spell('چ', 'c+h+'),
  ...spell('حہھۃ', 'h*'),
  ...spell('خ', 'k+h?'),
  ...spell('دڈ', 'd+h?'),
  ...spell('ذزضظ', 'z+'),
  ...spell('ژ', 'zh?'),
  ...spell('رڑ', 'r+h?'),
  ...spell('ش', 's+h'),
  ...spell('غگ', 'g+h?'),
  ...spell('ف', 'f+|ph'),
  ...spell('قک', 'k+|q+|c+'),
  ...spell('ل', 'l+'),
  ...spell('م', 'm+'),
  ...spell('نں', 'n+'),
  ...spell('و', 'w|v|o+u?|u+|au'),
  ...spell('یے', 'y|i+|e+|a|ai|ay|ei|ey|ee'),
};

function spell(letters: string, latin: string): Record<string, string> {
  return Object.fromEntries([...letters].map((letter) => [letter, `(?:${latin})`]));
}

const SHORT_VOWEL = '[aeiou]?';

function soundOf(urdu: string): RegExp {
  // "Traders" is compared without its plural.
  const [, word = urdu, plural = ''] = /^(.*(?:[رنلڈٹم](?=ز)|[کپٹ](?=س)))([زس])$/.exec(urdu) ?? [];
  const sound = [...word].map((letter) => LETTERS[letter] ?? '').join(SHORT_VOWEL);
  return new RegExp(`^${sound}${SHORT_VOWEL}${plural && '[sz]?'}h?$`);
}
