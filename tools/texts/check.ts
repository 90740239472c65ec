import { type Area, CODES, type Code, splitMeaning } from './table.ts';

/** The letters of each language, beside those that all of them have. */
const SHARED = 'اآبتثجحخدذرزسشصضطظعغفقلمنو';
const LETTERS: Readonly<Record<Code, string>> = {
  ur: `${SHARED}پٹچڈڑژکگںہھیےئؤءۂۓ`,
  ar: `${SHARED}أإءؤئىيكهةـ`,
  pa: `${SHARED}پٹچڈڑژکگںہھیےئؤ`,
  ps: `${SHARED}پټچځڅډړږژښکګڼهھيیېۍئأؤ`,
  sd: `${SHARED}پڀٻٿٺٽڃچڄڇڌڏڊڍڙڦڪکگڳڱڻهيئءأؤ۽۾`,
};
/** Vowel signs and the like, which some words need. */
const MARKS = /[\u064b-\u0655\u0670]/;
/** Pashto joins a word and its ending without letting them touch. */
const ZERO_WIDTH: Readonly<Partial<Record<Code, string>>> = { ps: '\u200c' };
const DIRECTION_MARKS = '\u200e\u200f';
const SIGNS = '،؛؟';

/** What stays in Latin letters in every language: formats, protocols, codes, and names that people see elsewhere. */
const LATIN = words(`
  PDF CSV JSON XLSX csv xlsx db PNG JPEG UTF-8 UTC ISO API GET POST HTTPS https HMAC-SHA256 SHA-256 AES-256 SQLite
  YYYY-MM-DD PIN SMS SKU IBAN SWIFT BIC A4 USB MB FX STD FIFO LIFO ZERO EXEMPT OUTSIDE_SCOPE DC VAT TRN UK
  PK PKR USD EUR GBP AED SAR BHD KWD OMR QAR
  Zarlen WhatsApp Google Microsoft Authenticator authenticator
`);
const OWN_LATIN: Readonly<Record<Code, ReadonlySet<string>>> = {
  ur: words(
    'Excel Windows QuickBooks Online Xero webhooks headers bearer token event id GDN BOM STRN NTN GST POS FBR ICAP AFRS SSEs Retry-After',
  ),
  ar: words('PayPal Stripe QuickBooks Online Xero Windows Raast Webhooks FBR ICAP AFRS SSEs Retry-After'),
  pa: words('GRN GDN AI recovery Add account Enter a setup key Reverse'),
  ps: words('GRN GDN AI recovery Add account Enter a setup key Reverse GST EOBI NTN'),
  sd: words('GRN GDN AI recovery Add account Enter a setup key Reverse'),
};

const FULL_STOP: Readonly<Record<Code, string>> = { ur: '۔', ar: '.', pa: '۔', ps: '.', sd: '.' };

/** The sign with which a text ends, also inside quotation marks. */
const END = /(?:\.\.\.|[.۔:?؟…])(?=["”]?\s*$)/;
const SLOT = /\{\w+\}/g;
/** Something to type, an address or a code stays as it is, in both languages. */
const AS_TYPED = /"[^"]*"|“[^”]*”|\S*[@_/]\S*|\S*[A-Za-z]+-?\d\S*/g;
const LATIN_WORD = /[A-Za-z][A-Za-z0-9_-]*/g;
const NUMBER = /\d+(?:[.,:]\d+)*/g;

/** All that is wrong in the table, each with its place. */
export function faultsOfTable(table: readonly Area[]): string[] {
  const places = new Map<string, string>();
  return table.flatMap(({ rows }) =>
    rows.flatMap(({ english, texts, at }) => {
      const faults = CODES.flatMap((code) =>
        texts[code] === undefined ? [] : faultsOf(english, code, texts[code]).map((fault) => `${code} ${fault}`),
      );
      // Pages look a text up with single blanks.
      if (/\s\s|[^\S ]/.test(english)) faults.push('the English has other blanks than single ones');
      const first = places.get(english);
      if (first) faults.push(`stands at ${first}, too`);
      else places.set(english, at);
      return faults.map((fault) => `${at}: “${english}”: ${fault}`);
    }),
  );
}

/** What is wrong with a translation, each in a few words. */
export function faultsOf(key: string, code: Code, text: string): string[] {
  const english = splitMeaning(key).text;
  const faults: string[] = [];
  const same = (what: string, find: (from: string) => readonly string[]) => {
    const [wanted, found] = [english, text].map((from) => [...find(from)].sort().join(' '));
    if (wanted !== found) faults.push(`${what}: ${found || 'none'} instead of ${wanted || 'none'}`);
  };
  const all = (pattern: RegExp) => (from: string) => from.match(pattern) ?? [];

  if (text === english && latinOf(english, code).length > 0) faults.push('is still English');
  if (/\s\s|[^\S ]/.test(text) || edges(text) !== edges(english)) faults.push('has other blanks than the English');
  same('slots', all(SLOT));
  // People say zero as a word.
  same('numbers', (from) => all(NUMBER)(from.replace(SLOT, ' ')).filter((number) => number !== '0'));
  same('ellipses', all(/…|\.\.\./g));
  if (all(/[←→]/g)(text).some((arrow) => !english.includes(arrow === '←' ? '→' : '←'))) {
    faults.push('has an arrow that points as in English');
  }

  const [end = '', wanted = ''] = [text, english].map((from) => END.exec(from)?.[0]);
  const right = wanted === '.' ? FULL_STOP[code] : wanted === '?' ? '؟' : wanted;
  const isShort = wanted === '.' && english.split(' ').length < 3;
  // A heading may ask, and a piece before a value may need its colon. After a value, Latin letters or a figure a stop would
  // change places.
  const mayDiffer = isShort || (wanted === '' && /[:؟]/.test(end)) || (end === '' && /[}\w]$/.test(text));
  if (end !== right && !mayDiffer) faults.push(`ends in “${end}” instead of “${right}”`);

  const latinSigns = proseOf(text).match(/[,;?](?!\d)/g);
  if (latinSigns) faults.push(`has ${latinSigns.join(' ')} in Latin form`);
  if (FULL_STOP[code] !== '۔' && text.includes('۔')) faults.push('has the Urdu full stop');
  if (/<\/?[a-z]|&#?\w+;/i.test(text) && !/<\/?[a-z]|&#?\w+;/i.test(english)) faults.push('has markup');

  const known = LETTERS[code] + SIGNS + FULL_STOP[code] + DIRECTION_MARKS + (ZERO_WIDTH[code] ?? '');
  const strange = text
    .match(/[\p{Script=Arabic}\p{Cf}\p{Nd}]/gu)
    ?.filter((sign) => !/[0-9]/.test(sign) && !known.includes(sign));
  const foreign = new Set(strange?.filter((sign) => !MARKS.test(sign)));
  if (foreign.size > 0) faults.push(`has signs of another language: ${Array.from(foreign, named).join(', ')}`);

  const latin = latinOf(text, code);
  if (latin.length > 0) faults.push(`has Latin words: ${latin.join(', ')}`);
  if (/ \.\w+$/.test(english) && !/ \u200e\.\w+$/.test(text)) faults.push('lacks \\u200e before the ending');
  return faults;
}

const proseOf = (text: string) => text.replace(SLOT, ' ').replace(AS_TYPED, ' ');
const latinOf = (text: string, code: Code) =>
  (proseOf(text).match(LATIN_WORD) ?? []).filter((word) => !LATIN.has(word) && !OWN_LATIN[code].has(word));
const edges = (text: string) => `${/^\s*/.exec(text)?.[0]}|${/\s*$/.exec(text)?.[0]}`;
const named = (sign: string) => `${sign} (U+${sign.charCodeAt(0).toString(16).padStart(4, '0').toUpperCase()})`;

function words(list: string): ReadonlySet<string> {
  return new Set(list.split(/\s+/).filter(Boolean));
}
