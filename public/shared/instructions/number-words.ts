/** The words in which people say numbers. A Map, because "constructor" is a word too. */

export type NumberWord =
  | { readonly kind: 'value'; readonly value: number; readonly language: 'en' | 'roman' | 'ur' }
  /** One and a half, two and a half: values in themselves. */
  | { readonly kind: 'half'; readonly quarters: number }
  /** Changes the number behind it by so many quarters. */
  | { readonly kind: 'quarter'; readonly quarters: number }
  /** Adds so many quarters to the number before it. */
  | { readonly kind: 'part'; readonly quarters: number }
  | { readonly kind: 'hundred' }
  | { readonly kind: 'scale'; readonly value: number };

/**
 * A word's position is its value, so "zero" must stay first: "seventeen" ends the first string at
 * 17 and "eighteen" opens the second at 18. A word added or left out shifts the value of all that
 * follow. The join supplies the space between the two strings, without which those two words would
 * run together.
 */
const ENGLISH = [
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen',
  'eighteen nineteen twenty',
]
  .join(' ')
  .split(' ');
/**
 * Counted from 30 in steps of ten: "thirty" at 0 gives 30 and "ninety" at 6 gives 90. Twenty is
 * already the last word of ENGLISH. "Forty five" has no entry of its own, just one for either
 * word.
 */
const TENS = ['thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety'];
/**
 * Misspellings carry their value with them, since their order says nothing. With "as const" the
 * pairs stay tuples, so the map below gets a string and a number instead of a mix of both types.
 */
const SLIPS = [
  ['fourty', 40],
  ['ninty', 90],
  ['twelv', 12],
  ['fiveteen', 15],
] as const;

/** The numbers from 1 to 99, each with its spellings: Urdu has a word of its own for every one of them. */
const URDU =
  `ek aik ایک|do دو|teen tin تین|char chaar چار|panch paanch پانچ|chay chhe chhay che چھ چھے|saat سات|aath ath آٹھ|nau نو|das dus دس
gyarah gyara گیارہ|barah bara baara بارہ|terah tera تیرہ|chaudah chauda چودہ|pandrah pandra پندرہ|solah sola سولہ|satrah satra سترہ|atharah athara اٹھارہ|unnees unnis unees unis انیس|bees bis بیس
ikkees ikees ekees ikkis ikis اکیس|baees bais bayis baais بائیس|teis tayees taees تئیس|chaubees choubees chobees chaubis chobis چوبیس|pachees pachis پچیس|chabbees chhabbees chabees chabbis chabis چھبیس|sattaees sattais satais ستائیس
atthaees athaees athais athaais اٹھائیس|untees untis unattees انتیس|tees tis تیس|iktees ikattees اکتیس|battees batees battis بتیس|tentees taintees teintees tetees تینتیس|chauntees chountees chontees چونتیس
paintees pentees پینتیس|chattees chhattees chatees چھتیس|saintees sentees سینتیس|artees arhtees اڑتیس|untalees unchalees انتالیس|chalees chalis چالیس|iktalees اکتالیس
bayalees biyalees bialees بیالیس|taintalees tentalees تینتالیس|chawalees chavalees چوالیس|paintalees pentalees pintalees پینتالیس|chiyalees chialees چھیالیس|saintalees sentalees سینتالیس
artalees arhtalees اڑتالیس|unchas unchaas انچاس|pachas pachaas پچاس|ikyawan ikawan اکیاون|bawan باون|tirpan tirepan trepan ترپن|chawan chawwan چون|pachpan پچپن
chappan chhappan چھپن|satawan sattawan ستاون|athawan atthawan اٹھاون|unsath انسٹھ|saath sath ساٹھ|iksath اکسٹھ|basath باسٹھ|tiresath tirsath تریسٹھ ترسٹھ
chaunsath chonsath چونسٹھ|painsath pensath پینسٹھ|chiyasath چھیاسٹھ|sarsath سڑسٹھ|arsath اڑسٹھ|unhattar انہتر|sattar ستر|ikhattar اکہتر
bahattar بہتر|tihattar تہتر|chauhattar chohattar چوہتر|pachattar pachhattar pichattar pichhattar پچھتر|chihattar چھہتر|satattar ستتر|athattar athhattar اٹھتر اٹھہتر
unasi unaasi اناسی|assi اسی|ikyasi ikasi اکیاسی|bayasi biasi بیاسی|tirasi تراسی|chaurasi chorasi چوراسی|pachasi pichasi پچاسی|chiyasi chhiyasi چھیاسی|satasi ستاسی
athasi اٹھاسی|nawasi نواسی|nabbay nabbe nabbey nabay nawe nawway نوے|ikanway اکانوے|banway بانوے|tiranway ترانوے|chauranway چورانوے
pachanway pichanway پچانوے|chiyanway چھیانوے|sattanway ستانوے|atthanway اٹھانوے|ninanway ninyanve ننانوے`.split(
    /[|\n]/,
  );

/**
 * Spellings are split at single spaces, so a doubled space would add an empty word to the map. New
 * spellings belong in lower case: the map finds exact matches, and "Lakh" doesn't find "lakh".
 */
const SCALES: readonly (readonly [value: number, words: string])[] = [
  [1_000, 'thousand thousands thousnd thousend thousan hazar hazaar hajar hzar hazr hazzar ہزار'],
  [100_000, 'lakh lac lakhs lacs laakh lkh لاکھ'],
  [1_000_000, 'million millions milion mln mn'],
  [10_000_000, 'crore crores karor karod karore cror کروڑ'],
];

/** Words for halves and quarters, with what they are worth in quarters. */
const PARTS: readonly (readonly [kind: 'half' | 'quarter' | 'part', quarters: number, words: string])[] = [
  ['half', 6, 'derh dedh dairh ڈیڑھ'],
  ['half', 10, 'dhai dhaai adhai ڈھائی'],
  ['quarter', 1, 'sawa sava سوا'],
  ['quarter', 2, 'sarhe sarhay saarhe saarhay sade saade sadhe saadhe ساڑھے'],
  ['quarter', -1, 'paune paunay pauna pone پونے'],
  ['part', 1, '¼'],
  ['part', 2, '½'],
  ['part', 3, '¾'],
];

/**
 * Of two entries with the same key the Map keeps the later, so a spelling put in two groups
 * quietly takes its meaning from the lower one. Counting in quarters keeps fractions whole
 * numbers: "derh" is 6, which is 1.5, and "paune" is -1, a quarter less.
 */
export const NUMBER_WORDS: ReadonlyMap<string, NumberWord> = new Map([
  ...ENGLISH.map((word, value): [string, NumberWord] => [word, { kind: 'value', value, language: 'en' }]),
  ...TENS.map((word, at): [string, NumberWord] => [word, { kind: 'value', value: 30 + 10 * at, language: 'en' }]),
  ...SLIPS.map(([word, value]): [string, NumberWord] => [word, { kind: 'value', value, language: 'en' }]),
  ...URDU.flatMap((words, at) =>
    words.split(' ').flatMap((word): [string, NumberWord][] => {
      // The list has no zero, so a position is one less than its number: "gyarah" is at 10 and
      // gets 11. A group left out would lower all the numbers behind it. The first letter decides
      // between Latin and Urdu script. "Bees" yields "bees" and "bis", both 20; where a word has
      // no such ending, the two equal pairs become one entry.
      const number = { kind: 'value', value: at + 1, language: /^[a-z]/.test(word) ? 'roman' : 'ur' } as const;
      // "Paintalees" and "paintalis"
      return [word, word.replace(/ees$/, 'is')].map((spelling) => [spelling, number]);
    }),
  ),
  ...['hundred', 'hundrd', 'sau', 'سو'].map((word): [string, NumberWord] => [word, { kind: 'hundred' }]),
  ...SCALES.flatMap(([value, words]) =>
    words.split(' ').map((word): [string, NumberWord] => [word, { kind: 'scale', value }]),
  ),
  ...PARTS.flatMap(([kind, quarters, words]) =>
    words.split(' ').map((word): [string, NumberWord] => [word, { kind, quarters }]),
  ),
]);
