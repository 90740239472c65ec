/** The words in which people say numbers. A Map, because "constructor" is a word too. */

export type NumberWord =
  | { readonly kind: 'value'; readonly value: number; readonly language: 'en' | 'roman' | 'ur' }
  /** One and a half, two and a half: values in themselves. */
  | { readonly kind: 'half'; readonly quarters: number }
  /** Changes the number behind it by so many quarters. */
  | { readonly kind: 'quarter'; readonly quarters: number }
  | { readonly kind: 'hundred' }
  | { readonly kind: 'scale'; readonly value: number };

const ENGLISH = [
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen',
  'eighteen nineteen twenty',
]
  .join(' ')
  .split(' ');
const TENS = ['thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety'];

/** From 1 to 99, each number with its spellings. Urdu has a word of its own for every one of them. */
const URDU =
  `ek aik ایک|do دو|teen tin تین|char chaar چار|panch paanch پانچ|chay chhe chhay che چھ چھے|saat سات|aath ath آٹھ|nau نو|das dus دس
gyarah gyara گیارہ|barah bara بارہ|terah tera تیرہ|chaudah chauda چودہ|pandrah pandra پندرہ|solah sola سولہ|satrah satra سترہ|atharah athara اٹھارہ|unnees unnis انیس|bees bis بیس
ikkees ikees ikkis ikis اکیس|baees bais bayis baais بائیس|teis تئیس|chaubees chobees chaubis chobis چوبیس|pachees pachis پچیس|chabbees chabees chabbis chabis چھبیس|sattaees sattais satais ستائیس
atthaees athaees athais athaais اٹھائیس|untees untis انتیس|tees tis تیس|iktees ikattees اکتیس|battees battis بتیس|tentees taintees تینتیس|chauntees چونتیس
paintees پینتیس|chattees چھتیس|saintees سینتیس|artees اڑتیس|untalees انتالیس|chalees chalis چالیس|iktalees اکتالیس
bayalees بیالیس|taintalees تینتالیس|chawalees چوالیس|paintalees پینتالیس|chiyalees چھیالیس|saintalees سینتالیس
artalees اڑتالیس|unchas انچاس|pachas pachaas پچاس|ikyawan اکیاون|bawan باون|tirpan ترپن|chawan چون|pachpan پچپن
chappan چھپن|satawan ستاون|athawan اٹھاون|unsath انسٹھ|saath sath ساٹھ|iksath اکسٹھ|basath باسٹھ|tiresath تریسٹھ
chaunsath چونسٹھ|painsath پینسٹھ|chiyasath چھیاسٹھ|sarsath سڑسٹھ|arsath اڑسٹھ|unhattar انہتر|sattar ستر|ikhattar اکہتر
bahattar بہتر|tihattar تہتر|chauhattar چوہتر|pachattar pachhattar پچھتر|chihattar چھہتر|satattar ستتر|athattar اٹھتر
unasi اناسی|assi اسی|ikyasi اکیاسی|bayasi بیاسی|tirasi تراسی|chaurasi چوراسی|pachasi پچاسی|chiyasi چھیاسی|satasi ستاسی
athasi اٹھاسی|nawasi نواسی|nabbay nabbe نوے|ikanway اکانوے|banway بانوے|tiranway ترانوے|chauranway چورانوے
pachanway پچانوے|chiyanway چھیانوے|sattanway ستانوے|atthanway اٹھانوے|ninanway ننانوے`.split(/[|\n]/);

const SCALES: readonly (readonly [value: number, words: string])[] = [
  [1_000, 'thousand thousands thousnd thousend thousan hazar hazaar hajar hzar hazr hazzar ہزار'],
  [100_000, 'lakh lac lakhs lacs laakh lkh لاکھ'],
  [1_000_000, 'million millions milion mln mn'],
  [10_000_000, 'crore crores karor karod karore cror کروڑ'],
];

/** In quarters. */
const PARTS: readonly (readonly [kind: 'half' | 'quarter', quarters: number, words: string])[] = [
  ['half', 6, 'derh dedh dairh ڈیڑھ'],
  ['half', 10, 'dhai dhaai adhai ڈھائی'],
  ['quarter', 1, 'sawa sava سوا'],
  ['quarter', 2, 'sarhe sarhay saarhe saarhay sade saade sadhe saadhe ساڑھے'],
  ['quarter', -1, 'paune paunay pauna pone پونے'],
];

export const NUMBER_WORDS: ReadonlyMap<string, NumberWord> = new Map([
  ...ENGLISH.map((word, value): [string, NumberWord] => [word, { kind: 'value', value, language: 'en' }]),
  ...TENS.map((word, at): [string, NumberWord] => [word, { kind: 'value', value: 30 + 10 * at, language: 'en' }]),
  ...URDU.flatMap((words, at) =>
    words.split(' ').flatMap((word): [string, NumberWord][] => {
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
