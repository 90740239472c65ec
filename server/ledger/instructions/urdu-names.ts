/**
 * Whether a word is this one in the other script: who speaks Urdu says بلال, and the list of customers has Bilal. Urdu leaves
 * short vowels out, and has several letters for one sound.
 */
export function soundsLike(word: string): (other: string) => boolean {
  if (!URDU.test(word)) return (other) => URDU.test(other) && isHeardAs(soundOf(other), word);
  const sound = soundOf(word);
  return (other) => isHeardAs(sound, other);
}

const URDU = /^[\u0621-\u06d3]+$/;

/** The ways to write one sound: each a row of letters, with `?`, `*` or `+` for how often they stand there. */
type Sound = readonly (readonly [letters: string, times: string][])[];

/** How each letter is written in Latin names. */
const LETTERS: Readonly<Record<string, Sound>> = {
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

function spell(letters: string, latin: string): Record<string, Sound> {
  return Object.fromEntries([...letters].map((letter) => [letter, waysOf(latin)]));
}

function waysOf(latin: string): Sound {
  const rows = latin.split('|').map((way) => [...way.matchAll(/(\[\w+\]|\w)([?*+]?)/g)]);
  return rows.map((row) => row.map(([, letters = '', times = '']) => [letters, times] as const));
}

const SHORT_VOWEL = waysOf('[aeiou]?');
const PLURAL = waysOf('[sz]?');
const BREATH = waysOf('h?');

function soundOf(urdu: string): readonly Sound[] {
  // "Traders" is compared without its plural.
  const [, word = urdu, plural = ''] = /^(.*(?:[رنلڈٹم](?=ز)|[کپٹ](?=س)))([زس])$/.exec(urdu) ?? [];
  const sounds = [...word].flatMap((letter) => [LETTERS[letter] ?? [], SHORT_VOWEL]);
  return [...sounds, ...(plural ? [PLURAL] : []), BREATH];
}

/** As many places as a number has bits. No name has a longer word. */
const LONGEST = 30;

/**
 * Whether a word is written in one of these ways. It never goes back, as a pattern would, for hours where many vowels meet: it
 * keeps all places to which the sounds so far may reach, as the bits of a number.
 */
function isHeardAs(sounds: readonly Sound[], word: string): boolean {
  if (word.length > LONGEST) return false;
  let places = 1;
  for (const ways of sounds) {
    let next = 0;
    for (const row of ways) next |= row.reduce((from, [letters, times]) => after(from, word, letters, times), places);
    if (next === 0) return false;
    places = next;
  }
  return places >> word.length === 1;
}

function after(from: number, word: string, letters: string, times: string): number {
  const isRepeated = times === '*' || times === '+';
  let reached = 0;
  for (let at = 0; at < word.length; at += 1) {
    const isHere = ((from | (isRepeated ? reached : 0)) >> at) & 1;
    if (isHere && letters.includes(word.charAt(at))) reached |= 2 << at;
  }
  return times === '?' || times === '*' ? from | reached : reached;
}
