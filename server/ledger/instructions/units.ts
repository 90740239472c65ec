import { UNITS } from '../../../public/shared/instructions/words.ts';

const PIECE = 'piece';

/** Goods are counted by the signs, too. In a sentence "5l" may be lakhs, and "5m" millions. */
const WORDS = Object.entries(UNITS).map(([unit, words]) => [unit, new RegExp(`^(?:${unit}|${words})$`)] as const);
const unitOf = (word: string) => WORDS.find(([, words]) => words.test(word.trim().toLowerCase()))?.[0];

/** How many of the second are in one of the first. */
const IN_ONE: Readonly<Record<string, number>> = {
  'g>kg': 0.001,
  'kg>g': 1000,
  'ml>l': 0.001,
  'l>ml': 1000,
  'maund>kg': 40,
  'ton>kg': 1000,
  'ton>maund': 25,
  [`${PIECE}>dozen`]: 1 / 12,
};

/** A product with what it is counted in; pieces, where nothing else is known. */
export interface Counted {
  readonly name: string;
  readonly unit?: string | null;
  /** One costs about what was said for one of the unit. */
  readonly isPriced?: boolean | undefined;
  /** Only a number was said, and one that people pay, too: "sold 300 sugar". */
  readonly mayBeMoney?: boolean | undefined;
}

/** Units that nobody counts singly, whatever else a product is counted in. */
const NEVER_ONE = new Set(['g', 'ml', 'carton', 'maund', 'ton', 'dozen']);
/** Of these, people ask for a sum of money as often: sugar for 100 rupees. */
const WEIGHED = new Set(['g', 'kg', 'ml', 'l']);
const PACKS = new Set(['bag', 'carton', 'box', 'packet', 'bundle', 'bottle', 'tin']);
/** Goods of which a bag holds many kilos. */
const LOOSE =
  /(?<![\p{L}])(?:sugar|cheeni|chini|flour|atta|aata|maida|rice|chawal|daa?l|lentils?|wheat|gandum|salt|namak|besan|چینی|آٹا|چاول|دال|نمک|میدہ)(?![\p{L}])/iu;

/** The size in a name: "Atta 20kg" is a pack, and "Eggs, one dozen" are twelve. */
function sizeIn(name: string): { unit: string; isOne: boolean } | undefined {
  for (const [, count = '', word = ''] of name.toLowerCase().matchAll(SIZE)) {
    const unit = unitOf(word);
    if (unit && (count || unit === 'dozen')) return { unit, isOne: /^(?:1|one|ek)?$/.test(count) };
  }
  return undefined;
}
const SIZE = /(?<![\p{L}\d.])(?:(\d+(?:\.\d+)?|one|ek|half|aadha)[ -]?)?(\p{L}+)/gu;

const IN_ITS_UNIT = 'Write each quantity in what the product is counted in, for example pieces or kilos.';
const IN_PACKS = 'This product is a pack of its own size. Write how many packs, for example 2.';
const IN_DOZENS = 'This product is counted in dozens. Write "2 dozen" or "24 pieces".';

/**
 * How many of what a product is counted in are in one of the unit that was said, if any: 0.001 for grams of sugar that is
 * counted in kilos. Where nobody can tell, as for cartons of what is counted in pieces, it is what the person has to write.
 */
export function shareOf(said: string, { unit, name, isPriced, mayBeMoney }: Counted): number | string {
  const one = unitOf(said) ?? PIECE;
  const known = unitOf(unit ?? '') ?? PIECE;
  const size = known === PIECE ? sizeIn(name) : undefined;
  const own = size?.unit === 'dozen' ? size.unit : known;
  if (own === 'dozen') return (said && (one === own ? 1 : IN_ONE[`${one}>${own}`])) || IN_DOZENS;
  if (!said && mayBeMoney && WEIGHED.has(own)) return IN_ITS_UNIT;
  if (!said || one === own) return size?.unit === PIECE && said && !size.isOne ? IN_PACKS : 1;
  // Two kilos of "Ghee 1kg" are two packs, whoever counts.
  if (size && size.unit !== PIECE && !PACKS.has(one)) return size.unit === one && size.isOne ? 1 : IN_PACKS;
  const isCalled = name.split(/\s+/).some((word) => unitOf(word) === one);
  if (one === PIECE || isCalled || (isPriced && PACKS.has(one))) return 1;
  if (own === PIECE) return NEVER_ONE.has(one) || (one === 'bag' && LOOSE.test(name)) ? IN_ITS_UNIT : 1;
  return IN_ONE[`${one}>${own}`] ?? IN_ITS_UNIT;
}
