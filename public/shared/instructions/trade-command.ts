import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { asGiven, type Clause, clauseOf, nameGiven, phrasesOf } from './clause.ts';
import { blankCommand, blankCommandLine, type Command } from './command.ts';
import { ASK_GOODS, GOODS, goodsIn } from './goods-lines.ts';
import { VERBS, type Verb } from './grammar-words.ts';
import { PARTY_WORDS, personNamed, walletIn } from './person-movement.ts';
import { type Answer, ASK_ONE, type Sentence } from './sentence.ts';
import { isCost } from './word-order.ts';
import { alone, isKnownParty, UNIT_WORDS } from './words.ts';
import type { Operation } from './workflows.ts';

const ASK_PARTY = 'Say one customer or supplier, for example "sold 5 bags to Bilal".';
const ASK_PAID = 'Say either cash, bank or credit.';

/** Goods that are sold, bought or ordered. */
export function readTrade(sentence: Sentence): Answer {
  const { text } = sentence;
  const paper = PAPERS.find(([, words]) => words.test(text));
  if (!paper) return traded(sentence);
  const [operation, words, verb] = paper;
  // "For 5 bags" is no price.
  const plain = text
    .replace(words, `${verb} `)
    .replace(/ for (?=\d[\d.]* (?!(?:cash|on|by|each|rs|rupees|only)\b)\p{L})/u, ' ');
  const answer = traded({ ...sentence, text: plain });
  if (answer && typeof answer === 'object') return { ...answer, operation };
  return (operation === 'invoice.create' && readWork(sentence, text.replace(words, ''))) || blankCommand(operation);
}

const FIGURE_OF_WORK = String.raw`(?:rs )?(?<amount>\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupees))?`;
/** "Invoice Bilal 5000 for consulting": work without a quantity. */
const WORK = [
  new RegExp(String.raw`^(?<name>(?:(?! for )\D)+?) (?:for )?${FIGURE_OF_WORK} (?:for|of) (?<work>\D+)$`),
  new RegExp(String.raw`^(?<name>\D+?) for (?<work>\D+?) (?:for |of |at )?${FIGURE_OF_WORK}$`),
];

function readWork({ original }: Sentence, text: string): Command | undefined {
  const { name, work, amount } = WORK.map((words) => words.exec(text.trim())?.groups).find(Boolean) ?? {};
  if (!name || !work || !amount) return undefined;
  const line = { item_name: asGiven(original, work.trim()), quantity: '1', unit_price: amount.replaceAll(',', '') };
  return {
    ...blankCommand('invoice.create'),
    party_name: nameGiven(original, name),
    lines: [{ ...blankCommandLine(), ...line }],
  };
}

/** Sentences that ask for an invoice or an order, and the verb with which they are read as a sale or purchase. */
const PAPERS: readonly (readonly [Operation, RegExp, string])[] = [
  [
    'invoice.create',
    /^(?:please )?(?:(?:make|create|write|prepare|new) (?:an? |new )?)?invoice (?:(?:for|to) )?(?=\D)/,
    'sold to',
  ],
  // Only before a known customer, whose name ends with "_".
  ['invoice.create', /^(?:please )?bill (?=\S+_ )/, 'sold to'],
  ['purchase.order', /^(?:please )?order(?:ed)? /, 'bought'],
];

function traded({ original, text, goods: known = [] }: Sentence): Answer {
  const { terms, rest: priced } = termsIn(text);
  const { payments, rest: unpaid } = paidInTwoWays(marked(priced.replace(WALK_IN, ' ')));
  const { paid, rest } = payments ? { paid: null, rest: unpaid } : paidAtOnce(unpaid);
  const { method, rest: plain } = settlementIn(rest);
  const clause = clauseOf(plain.replace(FEW, (word) => FEW_WORDS.get(word) ?? '1'));
  const isOurSale = tradeOf(clause, method);
  if (isOurSale === null) return null;
  if (clause.verbs.length > 1) return ASK_ONE;
  if (method === 'both') return ASK_PAID;
  if (SHARE.test(text)) return ASK_DISCOUNT;

  // What Bilal bought was sold to him.
  const subjects = subjectsOf(clause);
  // The first word of "total sale" doesn't say who bought.
  if (subjects.length > 0 && /\b(?:sale|purchase)\b/.test(plain)) return ASK_PARTY;
  const isSale = isOurSale !== subjects.length > 0;
  const pieces = clause.pieces.filter((piece) => 'number' in piece || !subjects.includes(piece.words));
  const goods = goodsIn(
    pieces.filter((piece) => 'number' in piece || ['of', 'before', 'after'].includes(piece.role)),
    original,
    isSale,
  );
  if (typeof goods === 'string') return goods;
  const { lines, total, others } = goods;
  const isNamed = subjects.length > 0 || !isOurSale || phrasesOf(clause, 'to').length > 0;
  // "Sold Bilal 5 bags" and "sold sugar 5 bags" look the same.
  const isGoods = lines.every(({ item_name }) => known.includes(item_name?.toLowerCase() ?? ''));
  if (!isNamed && goods.isItemBefore && !isGoods) return ASK_GOODS;
  const named = [...subjects, ...phrasesOf(clause, isOurSale ? 'to' : 'from')];
  // "Sold Kamrel 5 bags"
  if (isOurSale && named.length === 0 && lines.length > 0) named.push(...others);
  else if (others.length > 0)
    return named.length === 0 && others.every((words) => isCost(words) || personNamed(words) === null)
      ? null
      : ASK_GOODS;
  const person = personNamed(named[0] ?? '');
  const isOdd = named.length > 1 || phrasesOf(clause, isOurSale ? 'from' : 'to', 'by', 'for', 'into').length > 0;
  if (isOdd || (named[0] && !person)) return ASK_PARTY;
  // In "scrap sold 3000" the first word is what was sold, not who bought.
  const isThing = subjects.length > 0 && !subjects.some(isKnownParty) && clause.verbs.includes('sell');
  if (lines.length === 0 && (!total || isThing)) return ASK_GOODS;

  // Only the form of a sale takes two payments.
  if (payments && !isSale) return ASK_PAID;
  const way = paid ? paid.method : method === 'credit' ? null : method;
  return {
    ...blankCommand(isSale ? 'sale.create' : 'purchase.create'),
    ...terms,
    party_name: person && nameGiven(original, person),
    total,
    lines,
    payment_method: paid || payments ? 'split' : method,
    ...(payments && { payments }),
    ...(paid && { paid: paid.amount }),
    settlement: way && { method: way, source_name: null },
  };
}

/** Number words that count goods in front of them: "do sabun" is two soaps, while the "do" of "de do" (give) is no number. */
const FEW_WORDS = new Map(
  ['ek aik ایک', 'do دو', 'teen تین', 'char chaar چار', 'panch paanch پانچ', 'chay chhe چھ'].flatMap((words, at) =>
    words.split(' ').map((word) => [word, String(at + 1)] as const),
  ),
);
const FEW = new RegExp(
  `(?<=^|\\s)(?:an?|one|${[...FEW_WORDS.keys()].join('|')})(?= (?!(?:hain?|do|dein|${[...VERBS.keys()].join('|')})(?:$|\\s))[a-z\\u0600-\\u06ff]{2})`,
  'g',
);

/** True for a sale, false for a purchase. "Kamrel se 10 bori 5000 mein li" buys, "kamrel se 5000 liye" is money alone. */
function tradeOf(clause: Clause, method: string | null): boolean | null {
  const isOwed = method === 'credit';
  const has = (verb: Verb) => clause.verbs.includes(verb);
  if (has('sell')) return true;
  if (has('buy')) return false;
  const numbers = clause.pieces.flatMap((piece) => ('number' in piece ? [piece] : []));
  const isGoods = numbers.some(({ mark, words }) => !mark && words !== '');
  const isPriced = numbers.some(({ mark }) => mark !== '');
  // Goods that came are bought. "Received 5000 advance" is money.
  const counted = numbers.filter(({ mark, words }) => !mark && words !== '' && !MONEY.test(words) && !isCost(words));
  const isCounted = counted.length > 0;
  const isUnit = numbers.some(({ words }) => UNIT.test(words));
  if (has('receive') && isCounted && (isPriced || isOwed || isUnit) && phrasesOf(clause, 'from').length > 0)
    return false;
  const takers = subjectsOf(clause);
  if (has('take') && (isGoods || isPriced) && [...takers, ...phrasesOf(clause, 'from')].length > 0) return false;
  // "Gave Bilal 5 bags on credit", "2 kilo chawal bilal ko udhaar"
  const givenTo = [...phrasesOf(clause, 'to'), ...phrasesOf(clause, 'after').filter(isKnownParty)];
  const isGiven = has('pay') ? [...takers, ...givenTo].length > 0 : clause.verbs.length === 0 && givenTo.length > 0;
  // "Ali ko 700 ka maal diya" is a sale, "maal ke 700 diye" a payment for goods.
  const isStuff =
    (isOwed || clause.isVerbLast) &&
    phrasesOf(clause, 'before', 'after', ...(isOwed ? (['of'] as const) : []))
      .concat(numbers.map(({ words }) => words))
      .some((words) => words !== '' && GOODS.test(words));
  // "Ali ko 100 ki cheeni udhaar di"
  const isWorth = numbers.some(({ mark, words }) => mark === '=' && words && !MONEY.test(words));
  const isTrade = isPriced
    ? isGoods || isStuff || (isOwed && isWorth)
    : isCounted && (isOwed || ((isUnit || counted.length > 1) && method !== null));
  return isGiven && isTrade ? true : null;
}

/** Who did it. Urdu says so by "ne", English before the verb. */
const subjectsOf = (clause: Clause): string[] => {
  const isUrdu = clause.isVerbLast || phrasesOf(clause, 'to').length > 0;
  return [
    ...phrasesOf(clause, 'ne'),
    ...phrasesOf(clause, 'before').filter((words) => isKnownParty(words) || !(isUrdu || GOODS.test(words))),
  ];
};

const MONEY =
  /\b(?:advance|payments?|balance|cheques?|cash|deposit|dues|install?ments?|wapis|rupees|paise|paisay|peshgi)\b/;
const UNIT = new RegExp(`^(?:${UNIT_WORDS})(?: |$)`);

/** Words for a customer or supplier whom nobody knows. */
const WALK_IN = alone(
  `(?:(?:to|for) )?(?:an? |the )?walk-?(?: ?in)(?: customers?)?(?: ko)?|(?:(?:to|for|from|an?|ek|aik|ایک) )+(?:${PARTY_WORDS})(?: ko| se|(?= (?:for|at|on|by|in|cash|\\d)|,|$))`,
);

// Discounts and taxes

const DISCOUNT =
  /(?:,? (?:with|less|minus|and|aur))? (?:rs )?(\d[\d,]*(?:\.\d+)?) (?:rs |rupay )?(?:ka |ki )?(?:discount|riayat)(?= |,|$)/;
/** "At 100, discount 20". A number with an item behind it isn't the discount. */
const DISCOUNT_OF =
  /,?(?: (?:with|less|minus|and|aur))?(?: an?)? (?:discount|riayat)(?: of)?(?: rs)? (\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupees|rupay))?(?=$|,| (?:to|from|on|in|by|with|and|aur|cash|credit|bank|online|udh?a+r|paid|received|ke sath)(?: |$))/;
const PERCENT = String.raw`\d+(?:\.\d+)? ?(?:%|percent|fisad|فیصد)`;
const SHARE = new RegExp(
  `${PERCENT} (?:ka |ki )?(?:discount|riayat)(?= |,|$)|(?:discount|riayat)(?: of)? ${PERCENT}(?! ?(?:sales )?(?:tax|gst|vat))`,
);
const ASK_DISCOUNT = 'Say the discount as an amount, for example "discount 20".';
const TAX =
  /(?:,? (?:with|plus|and|aur|\+))? (\d+(?:\.\d+)?) ?(?:%|percent|fisad|فیصد) ?(?:sales )?(?:tax|gst|vat|ٹیکس)(?: (?:ke )?sath)?(?= |,|$)/;

/** Takes the discount and the tax out of the sentence. One that isn't there is missing in `terms`. */
function termsIn(text: string): { terms: Pick<Command, 'discount' | 'tax_percent'>; rest: string } {
  const reduced = DISCOUNT_OF.test(text) ? DISCOUNT_OF : DISCOUNT;
  const [[, discount] = [], [, tax] = []] = [reduced, TAX].map((words) => words.exec(text) ?? []);
  return {
    terms: { ...(discount && { discount: discount.replaceAll(',', '') }), ...(tax && { tax_percent: tax }) },
    rest: text.replace(reduced, ' ').replace(TAX, ' '),
  };
}

// Prices

const FIGURE = String.raw`(?:rs\.? )?(\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupay|rupaye|rupees))?`;
const EACH = `each|apiece|a piece|per (?!cent)[a-z\\u0600-\\u06ff]+|fi [a-z]+|(?:ka|ke) (?:hisab|khata) se|ki rate|wal[aei]|k[aie] (?:${UNIT_WORDS})`;
const [START, END] = [String.raw`(?<=^|\s)`, String.raw`(?=$|[\s,])`];
const UNIT_PRICE = new RegExp(
  `${START}(?:(?:at|@|for) ?)?${FIGURE} (?:${EACH})${END}|${START}(?:at |@ ?)${FIGURE}${END}`,
  'g',
);
const TOTAL = new RegExp(
  `${START}(?:for|worth|total(?: of)?) ${FIGURE}${END}(?! (?:${UNIT_WORDS})(?: |$))|${START}${FIGURE} (?:mein|ka|ki|ke|total)${END}`,
  'g',
);

/** "Bought 5000 rupees stock" names no quantity. */
const WORTH =
  /(?<=^|[^\d\s] )(?:rs\.? (\d\S*)|(\d\S*) (?:rs|rupees|rupay)) (?:worth )?(?:of )?(?=(?:goods|stock|maal|saa?maa?n)(?:$|\s))/g;

/** Writes "@500" for the price of one and "=2500" for that of all. */
const marked = (text: string): string =>
  text
    .replace(/(\d)\/(?=[a-z])/g, '$1 per ')
    .replace(WORTH, (_, one?: string, other?: string) => `=${one ?? other} `)
    .replace(UNIT_PRICE, (_, one?: string, other?: string) => `@${one ?? other}`)
    .replace(TOTAL, (_, one?: string, other?: string) => `=${one ?? other}`)
    .replace(/\b(sales?|purchases?) of (?=\d)/g, '$1 ')
    .replace(/^(?:(?:total|net|daily|counter|shop) )+(?=(?:cash |credit )?(?:sales?|sold)\b)/, '');

// How it is paid

const WAYS = [
  ['credit', alone("(?:on )?\\d+ days?(?:'s?)? credit|on (?:credit|account)|credit|udh?a+r(?: (?:par|mein))?")],
  ['bank', alone('(?:paid )?(?:(?:by|through|via|in|from) )?(?:bank(?: transfer)?|online|cheque)(?: se)?')],
  ['cash', alone('(?:paid |received )?(?:(?:in|by|from) )?(?:cash|naqd|naqad)(?: (?:se|mein|paid|received))?')],
] as const;

function settlementIn(text: string): { method: 'credit' | 'bank' | 'cash' | 'both' | null; rest: string } {
  const [found, ...others] = WAYS.filter(([, words]) => text.search(words) >= 0);
  const rest = WAYS.reduce((left, [, words]) => left.replace(words, ' '), text);
  return { method: others.length > 0 ? 'both' : (found?.[0] ?? null), rest };
}

const [PAID, WAY] = [
  'received|paid|got|took|mile|diye|for',
  'cash|naqd|naqad|bank(?: transfer)?|online|card|cheque|jazz ?cash|easy ?pa[iy]sa',
];
const AMOUNT_FIRST = `(?:(?:${PAID}) )?${FIGURE}(?: (?:${PAID}))? (?:in |by |through |via )?(${WAY})(?: (?:se|mein))?(?: (?:${PAID}))?`;
const WAY_FIRST = `(?:(?:${PAID}) )?(?:in |by )?(${WAY}) ${FIGURE}(?: (?:${PAID}))?`;
const REST_OWED = '(?:(?:and|aur) )?(?:the )?(?:rest|remaining|balance|baa?qi|باقی) (?:is )?(?:on )?(?:credit|udh?a+r)';
const TWO_WAYS = [AMOUNT_FIRST, WAY_FIRST].map(
  (part) => new RegExp(`(?:^|,? )(?:(?:and|aur) )?${part},? (?:(?:and|aur) )?${part}(?:,? ${REST_OWED})?$`),
);
const methodOf = (way: string): WayToPay => (/^(?:cash|naq)/.test(way) ? 'cash' : 'bank');

/** "…, received 140 cash and 100 by bank" */
function paidInTwoWays(text: string): { payments: Command['payments'] | null; rest: string } {
  const [part, ...said] = TWO_WAYS.map((words) => words.exec(text)).find(Boolean) ?? [];
  if (part === undefined) return { payments: null, rest: text };
  const [amounts = [], ways = []] = [/^\d/, /^\D/].map((kind) => said.filter((words) => kind.test(words)));
  const payments = amounts.map((amount, at) => ({
    amount: amount.replaceAll(',', ''),
    source_name: walletIn(ways[at] ?? ''),
    method: methodOf(ways[at] ?? ''),
  }));
  return { payments, rest: text.replace(part, ' ').trim() };
}

const PART = new RegExp(
  `,? ?(?:(?:and|aur) )?(?:received|paid|got|took|advance)? ?${FIGURE}(?: (?:received|paid))?(?: (?:in |by )?(cash|bank|online|naqd))?(?: (?:received|paid|diye|mile|liye))?,? ?${REST_OWED}`,
);

/** "Sold 2 bags to Bilal, received 500 cash": what is left is owed. */
const atOnce = (verbs: string) =>
  new RegExp(
    `,? (?:(?:and|aur) )?(?:(?:${verbs}) )?${FIGURE}(?:(?<=(?:${verbs}) (?:rs )?\\S+)| (?:${verbs}))(?: (?:in |by )?(cash|bank|online|naqd))?$`,
  );
const GOTTEN = atOnce('received|mile|wasool');
const GIVEN = atOnce('paid|gave|diye');

/** "…, received 4000 cash rest on credit". */
function paidAtOnce(text: string): { paid: { amount: string; method: WayToPay | null } | null; rest: string } {
  const end = /\b(?:bought|buy|purchased?|khareed\w*|kharid\w*)\b/.test(text) ? GIVEN : GOTTEN;
  const [part, amount = '', how] = PART.exec(text) ?? end.exec(text) ?? [];
  if (part === undefined) return { paid: null, rest: text };
  return {
    paid: { amount: amount.replaceAll(',', ''), method: how ? methodOf(how) : null },
    rest: text.replace(part, ' '),
  };
}
