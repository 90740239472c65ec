/** The words for each unit, the same in which a business may count its goods. */
const UNITS: readonly (readonly [unit: string, words: RegExp])[] = [
  ['g', /^(?:g|gm|gms|grams?|گرام)$/],
  ['kg', /^(?:kgs?|kilos?|kilograms?|کلو)$/],
  ['maund', /^(?:maunds?|mann?|من)$/],
  ['ton', /^(?:tons?|tonnes?)$/],
  ['ml', /^(?:ml|millilit(?:er|re)s?)$/],
  ['l', /^(?:l|ltrs?|lit(?:er|re)s?|لیٹر)$/],
  ['m', /^(?:m|met(?:er|re)s?|gaz)$/],
  ['ft', /^(?:ft|feet|foot)$/],
  ['bag', /^(?:bags?|bori|boriyan|sacks?|بوری|بوریاں)$/],
  ['carton', /^(?:cartons?|ctns?|crates?|petis?|کارٹن|پیٹی|پیٹیاں)$/],
  ['box', /^box(?:es)?$/],
  ['packet', /^(?:packets?|packs?|pkts?|پیکٹ)$/],
  ['bottle', /^(?:bottles?|بوتل|بوتلیں)$/],
  ['tin', /^tins?$/],
  ['roll', /^rolls?$/],
  ['bundle', /^bundles?$/],
];

/** How many of the second are in one of the first. */
const IN_ONE: Readonly<Record<string, number>> = {
  'g>kg': 0.001,
  'kg>g': 1000,
  'ml>l': 0.001,
  'l>ml': 1000,
  'maund>kg': 40,
  'ton>kg': 1000,
  'ton>maund': 25,
};

/** A product with what it is counted in; pieces, where nothing else is known. */
export interface Counted {
  readonly name: string;
  readonly unit?: string | null;
  /** One costs about what was said for one of the unit. */
  readonly isPriced?: boolean | undefined;
}

/** Units that nobody counts singly, whatever else a product is counted in. */
const NEVER_ONE = new Set(['g', 'ml', 'carton', 'maund', 'ton']);
const PACKS = new Set(['bag', 'carton', 'box', 'packet', 'bundle']);
/** Goods of which a bag holds many kilos. */
const LOOSE =
  /(?<![\p{L}])(?:sugar|cheeni|chini|flour|atta|aata|maida|rice|chawal|daa?l|lentils?|wheat|gandum|salt|namak|besan|چینی|آٹا|چاول|دال|نمک|میدہ)(?![\p{L}])/iu;

/** Undefined for pieces, and for what has no name here. */
const unitOf = (word: string) => UNITS.find(([, words]) => words.test(word.trim().toLowerCase()))?.[0];

/**
 * How many of what a product is counted in are in one of the unit that was said: 0.001 for grams of sugar that is counted in
 * kilos. Undefined where nobody can tell, as for cartons of what is counted in pieces.
 */
export function shareOf(said: string, { unit, name, isPriced }: Counted): number | undefined {
  const [one, own] = [unitOf(said), unitOf(unit ?? '')];
  const isCalled = name.split(/\s+/).some((word) => unitOf(word) === one);
  if (one === undefined || one === own || isCalled || (isPriced && PACKS.has(one))) return 1;
  if (own === undefined) return NEVER_ONE.has(one) || (one === 'bag' && LOOSE.test(name)) ? undefined : 1;
  return IN_ONE[`${one}>${own}`];
}
