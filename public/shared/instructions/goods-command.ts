/*
 * Turns a sentence about goods into a command for a sale, purchase, invoice, order or stock
 * change, or into a question where the wording is unclear. Stock wording is tried first, then the
 * wording of papers, then a plain trade. For a trade the text is rewritten in steps: prices become
 * marked numbers, payment words are cut out, and what remains is split into pieces that are
 * gathered into lines, a total and buyers. A string result is a question to the user, null means
 * that the sentence was not recognised here, and anything else is a command.
 */
import { asGiven, type Clause, clauseOf, nameGiven, type Piece, type Role, UNIT_WORDS, type Verb } from './clause.ts';
import { blankCommand, blankCommandLine, type Command, type CommandLine } from './command.ts';
import { personNamed } from './person-movement.ts';
import { type Answer, ASK_ONE, type Sentence } from './sentence.ts';
import { isCost } from './word-order.ts';
import type { Operation } from './workflows.ts';

const ASK_PRICE = 'Say whether that is the price of one, as in "at 500 each", or of all, as in "for 2500".';
const ASK_GOODS = 'Say how many of what, for example "5 bags cement".';
const ASK_PARTY = 'Say one customer or supplier, for example "sold 5 bags to Bilal".';
const ASK_PAID = 'Say either cash, bank or credit.';

/** Goods that are sold, bought, moved, counted or lost. */
export function readGoods({ original, text }: Sentence): Answer {
  const stock = readStock(text, original);
  if (stock) return stock;
  const paper = PAPERS.find(([, words]) => words.test(text));
  if (paper) {
    const [operation, words, verb] = paper;
    const answer = readTrade(text.replace(words, `${verb} `), original);
    // A wording from PAPERS settles the operation by itself, so a question or null from readTrade
    // is dropped and a blank command of that operation is returned instead.
    return answer && typeof answer === 'object' ? { ...answer, operation } : blankCommand(operation);
  }
  return readTrade(text, original);
}

/** They say what was sold or bought, and mean its paper. */
const PAPERS: readonly (readonly [Operation, RegExp, string])[] = [
  ['invoice.create', /^(?:please )?(?:make|create|write|prepare|new) (?:an? |new )?invoice (?:for|to) /, 'sold to'],
  ['purchase.order', /^(?:please )?order(?:ed)? /, 'bought'],
];

function readTrade(text: string, original: string): Answer {
  // The order matters: paidAtOnce must see "rest on credit" before settlementIn deletes the credit
  // words, or PART could no longer match.
  const { paid, rest } = paidAtOnce(marked(text));
  const settled = settlementIn(rest);
  const clause = clauseOf(settled.rest.replace(/(?<=^|\s)(?:an?|one) (?=[a-z\u0600-\u06ff]{2})/g, '1 '));
  const isSale = tradeOf(clause);
  if (isSale === null) return null;
  if (clause.verbs.length > 1) return ASK_ONE;
  if (settled.method === 'both') return ASK_PAID;

  // A sale finds its party behind "to" or right behind the verb, a purchase behind "from". A
  // phrase in the opposite role, or one with "by" or "ne", leads to ASK_PARTY, as do two parties.
  const [own, others]: [Role[], Role[]] = isSale ? [['to'], ['from', 'ne']] : [['from'], ['to', 'ne']];
  const goods = goodsOf(clause);
  if (typeof goods === 'string') return goods;
  const people = [...phrases(clause, ...own), ...(isSale ? goods.buyers : [])];
  const person = people[0] ? personNamed(people[0]) : null;
  const isOdd = people.length > 1 || phrases(clause, ...others, 'by').length > 0 || (people[0] && !person);
  if (isOdd) return ASK_PARTY;
  const { lines, total, buyers } = goods;
  // "Bought petrol for 500" is an expense.
  if (!isSale && buyers.length > 0) return !person && lines.length === 0 && buyers.every(isCost) ? null : ASK_GOODS;
  // A total alone is enough and gives a command without lines.
  if (lines.length === 0 && !total) return ASK_GOODS;
  const method = paid ? 'split' : settled.method;
  // A part payment makes the method "split", so the settlement is filled only if the paid part
  // named cash or bank; otherwise it stays null.
  const way = paid?.method ?? (method === 'cash' || method === 'bank' ? method : null);
  return {
    ...blankCommand(isSale ? 'sale.create' : 'purchase.create'),
    party_name: person && nameGiven(original, person),
    total,
    lines: lines.map((line) => ({ ...line, item_name: line.item_name && asGiven(original, line.item_name) })),
    payment_method: method,
    ...(paid && { paid: paid.amount }),
    settlement: way && { method: way, source_name: null },
  };
}

const phrases = ({ pieces }: Clause, ...roles: Role[]): string[] =>
  pieces.flatMap((piece) => ('role' in piece && roles.includes(piece.role) ? [piece.words] : []));

/** True for a sale, false for a purchase. "Kamrel se 10 bori 5000 mein li" buys, "kamrel se 5000 liye" is money alone. */
function tradeOf(clause: Clause): boolean | null {
  const has = (verb: Verb) => clause.verbs.includes(verb);
  // If both verbs occur this says sale, but readTrade then counts two verbs and asks ASK_ONE, so
  // the guess has no effect.
  if (has('sell')) return true;
  if (has('buy')) return false;
  // Without a selling or buying verb the numbers decide. An unmarked number with a unit means
  // goods, a marked one means a price. Taking needs either of them and a "from" phrase; paying
  // needs both and a "to" phrase, because it could otherwise be plain money.
  const isGoods = clause.pieces.some((piece) => 'number' in piece && !piece.mark && UNITS.test(piece.words));
  const isPriced = clause.pieces.some((piece) => 'number' in piece && piece.mark);
  if (!isGoods && !isPriced) return null;
  if (has('take') && phrases(clause, 'from').length > 0) return false;
  return has('pay') && isGoods && isPriced && phrases(clause, 'to').length > 0 ? true : null;
}

// Prices

const FIGURE = String.raw`(?:rs\.? )?(\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupay|rupaye|rupees))?`;
const EACH = `each|apiece|a piece|per (?!cent)[a-z]+|fi [a-z]+|(?:ka|ke) hisab se|ki rate|wal[aei]`;
const UNIT_PRICE = new RegExp(
  String.raw`(?<=^|\s)(?:(?:at|@|for) ?)?${FIGURE} (?:${EACH})(?=$|[\s,])|(?<=^|\s)(?:at |@ ?)${FIGURE}(?=$|[\s,])`,
  'g',
);
const TOTAL = new RegExp(
  String.raw`(?<=^|\s)(?:for|worth|total(?: of)?) ${FIGURE}(?=$|[\s,])|(?<=^|\s)${FIGURE} (?:mein|ka|ki|ke)(?=$|[\s,])|(?<=\b(?:sale|purchase)s? of )${FIGURE}(?= (?:to|from|cash)\b|$)`,
  'g',
);

/** Writes "@500" for the price of one and "=2500" for that of all. */
const marked = (text: string): string =>
  text
    .replace(UNIT_PRICE, (_, one?: string, other?: string) => `@${one ?? other}`)
    .replace(TOTAL, (_, one?: string, two?: string, three?: string) => `=${one ?? two ?? three}`)
    .replace(/ of =/g, ' =');

// How it is paid

const CREDIT = /(?<=^|\s)(?:on (?:credit|account)|credit|udh?a+r(?: (?:par|mein))?)(?=$|[\s,])/g;
const BANK = /(?<=^|\s)(?:(?:by|through|via|in|from) )?(?:bank(?: transfer)?|online|cheque)(?: se)?(?=$|[\s,])/g;
const CASH = /(?<=^|\s)(?:(?:in|by|from) )?(?:cash|naqd|naqad)(?: (?:se|mein))?(?=$|[\s,])/g;

function settlementIn(text: string): { method: 'credit' | 'bank' | 'cash' | 'both' | null; rest: string } {
  // `search` starts from the beginning whatever the pattern's lastIndex is. With these global
  // patterns `test` would carry a position over from one sentence to the next.
  const found = (
    [
      ['credit', CREDIT],
      ['bank', BANK],
      ['cash', CASH],
    ] as const
  ).filter(([, words]) => text.search(words) >= 0);
  // The preposition goes together with the word, so "from bank" leaves no "from" behind to be read
  // as a supplier. The space keeps the neighbouring words apart.
  const rest = [CREDIT, BANK, CASH].reduce((left, words) => left.replace(words, ' '), text);
  return { method: found.length > 1 ? 'both' : (found[0]?.[0] ?? null), rest };
}

const PART = new RegExp(
  `,? ?(?:(?:and|aur) )?(?:received|paid|got|took|advance)? ?${FIGURE} (cash|bank|online|naqd)?(?: (?:received|paid|diye|mile|liye))?,? ?(?:(?:and|aur) )?(?:the )?(?:rest|remaining|balance|baqi|baaqi|باقی) (?:is )?(?:on )?(?:credit|udh?a+r)`,
);

/** "…, received 4000 cash rest on credit". */
function paidAtOnce(text: string): { paid: { amount: string; method: 'cash' | 'bank' | null } | null; rest: string } {
  // "received 4,000 cash rest on credit" gives the amount "4000" and the method "cash". "Online"
  // counts as bank, and a part without such a word has the method null.
  const [part, amount = '', way] = PART.exec(text) ?? [];
  if (part === undefined) return { paid: null, rest: text };
  const method = way === undefined ? null : way === 'cash' || way === 'naqd' ? 'cash' : 'bank';
  return { paid: { amount: amount.replaceAll(',', ''), method }, rest: text.replace(part, ' ') };
}

// Lines

const UNITS = new RegExp(`^(?:${UNIT_WORDS})(?= |$)`);
/**
 * Needs a space behind the unit. "Bags of cement" becomes "cement", but a lone "bags" is kept and
 * serves as the item name, so "sold 5 bags" still gives a line.
 */
const UNIT_OF = new RegExp(`^(?:${UNIT_WORDS}) (?:of )?`);

interface Goods {
  lines: CommandLine[];
  total: string | null;
  /** Named right behind the verb: "sold Kamrel 5 bags". */
  buyers: string[];
}

function goodsOf({ pieces }: Clause): Goods | string {
  const lines: CommandLine[] = [];
  const totals: string[] = [];
  const buyers: string[] = [];
  let owner = '';
  for (const piece of pieces) {
    if ('role' in piece) {
      // An "of" phrase waits for the next number, as in "cement ki 5 bori", and is cleared once a
      // number has been taken, so it can't name a second line.
      if (piece.role === 'of') owner = piece.words;
      else if (piece.role === 'after' && !GOODS.test(piece.words)) buyers.push(piece.words);
      else if (piece.role === 'before' || piece.role === 'for' || piece.role === 'into') return ASK_GOODS;
      continue;
    }
    const added = add(piece, lines, totals, owner);
    if (added) return added;
    owner = '';
  }
  if (totals.length > 1) return ASK_ONE;
  const [total = null] = totals;
  const [line, ...others] = lines;
  // Only a single line without a price can take its share of the total. With several lines the
  // total stands alone, since nothing says how it divides.
  if (line && total && others.length === 0 && !line.unit_price) line.unit_price = share(total, line.quantity ?? '');
  return { lines, total, buyers };
}

/** Takes a number into the lines. Gives a question where it is neither a quantity nor a price. */
function add(
  { number, mark, words }: Extract<Piece, { number: string }>,
  lines: CommandLine[],
  totals: string[],
  owner: string,
) {
  const last = lines.at(-1);
  // Words behind a price, unless they are general ones such as "maal", could mean that the number
  // is really a quantity.
  if (mark && words && !GOODS.test(words)) return ASK_PRICE;
  if (mark === '=') totals.push(number);
  else if (mark === '@') {
    // A unit price belongs to the line just before it, so it can't come first or follow another
    // price for the same line.
    if (!last || last.unit_price) return ASK_PRICE;
    last.unit_price = number;
  } else {
    const item = owner && UNITS.test(words) ? owner : words.replace(UNIT_OF, '');
    // A bare number may be a quantity or a price.
    if (!item) return ASK_PRICE;
    if (DOZEN.test(item)) return 'Say how many pieces.';
    lines.push({ ...blankCommandLine(), item_name: item, quantity: number });
  }
  return null;
}

/** Said for anything. */
const GOODS = /^(?:stock|goods|items?|maal|saman|samaan)$/;
const DOZEN = /^(?:dozens?|darjan|gross|pairs?)\b/;

/** The price of one, where the total can be shared out exactly. */
function share(total: string, quantity: string): string | null {
  // Counts in whole cents to avoid rounding. 2500 for 5 is 250000 / 5 = 50000 cents, written
  // "500.00" and trimmed to "500". 1000 for 3 leaves a remainder and gives null, as does a
  // quantity like "2.5".
  const [whole = '', fraction = ''] = total.split('.');
  if (!/^[1-9]\d*$/.test(quantity) || fraction.length > 2) return null;
  const cents = BigInt(whole + fraction.padEnd(2, '0'));
  if (cents % BigInt(quantity) !== 0n) return null;
  // Padding to three digits keeps one before the point: 5 cents become "005" and then "0.05".
  const one = String(cents / BigInt(quantity)).padStart(3, '0');
  return `${one.slice(0, -2)}.${one.slice(-2)}`.replace(/\.?0+$/, '');
}

// Stock

const LOST = /\b(?:damaged|expired|broken|broke|lost|stolen|wasted|spoiled|kharab|toot|tooti|gum|zaya|chori)\b/;
const LOST_REST = /\b(?:ho|hogay[aei]|gay[aei]|hain|hue|hui|are|is|got|were|was)\b/g;

function readStock(text: string, original: string): Answer {
  // "Increase stock of cement by 10 bags" gives "increase", "cement" and "10"; a single word
  // behind the count is dropped. The word "stock" must occur somewhere, or the sentence is left to
  // the checks below.
  const changed =
    /^(?:please )?(increase|decrease|reduce|add|remove) (?:(?:the )?stock of )?(.+?)(?: stock)? (?:by )?(\d\S*)(?: \S+)?$/.exec(
      text,
    );
  const isStock = /\bstock\b/.test(text);
  if (changed && isStock) {
    const [, how = '', item = '', count = ''] = changed;
    const line = { ...blankCommandLine(), item_name: asGiven(original, item), quantity: count };
    return stockCommand(/increase|add/.test(how) ? 'increase' : 'decrease', [line]);
  }
  const isCount = /^(?:i |we )?(?:counted|count)\b/.test(text);
  const isLost = LOST.test(text);
  const clause = clauseOf(text.replace(LOST, ' ').replace(isLost ? LOST_REST : /^(?:i |we )?count(?:ed)?/, ' '));
  const [from, to] = [phrases(clause, 'from')[0], phrases(clause, 'to', 'into')[0]];
  const isMove =
    clause.verbs.length === 1 &&
    (clause.verbs[0] === 'move' || clause.verbs[0] === 'pay') &&
    phrases(clause, 'ne').length === 0;
  // Only numbers and "of" phrases are passed on, because goodsOf answers an "into" or "for" phrase
  // with a question, and here such phrases may name the place.
  const goods = isMove || isLost || isCount ? goodsOf({ ...clause, pieces: clause.pieces.filter(isNumber) }) : null;
  // A loss or a count is certainly about stock, so unclear goods lead to a question. A supposed
  // move gives null and can still be read as a trade.
  if (!goods || typeof goods === 'string' || goods.total) return isLost || isCount ? goods && ASK_GOODS : null;
  const lines = goods.lines.map((line) => ({
    ...line,
    item_name: line.item_name && asGiven(original, line.item_name),
  }));
  if (lines.length === 0) return isLost || isCount ? ASK_GOODS : null;
  // An adjustment concerns one place, kept in the "from" slot whichever way the sentence named it.
  if (isLost || isCount) return stockCommand(isLost ? 'decrease' : 'count', lines, from ?? to);
  // Moving "5000 rupees" between two places is a transfer of money, not of stock.
  const isMoney = lines.some(({ item_name }) => /^(?:cash|rupees|rupay|rs)$/.test(item_name ?? ''));
  return from && to && !isMoney ? stockCommand('transfer', lines, from, to) : null;
}

const isNumber = (piece: Piece): boolean => 'number' in piece || piece.role === 'of';

const stockCommand = (mode: string, lines: CommandLine[], from?: string, to?: string): Command => ({
  ...blankCommand(mode === 'transfer' ? 'inventory.transfer' : 'inventory.adjust'),
  lines,
  stock: { mode, from_location_name: from ?? null, to_location_name: to ?? null },
});
