import { asGiven, type Piece } from './clause.ts';
import { blankCommandLine, type CommandLine } from './command.ts';
import { ASK_ONE } from './sentence.ts';
import { UNIT_WORDS, UNITS } from './words.ts';

export const ASK_GOODS = 'Say how many of what, for example "5 bags cement".';
export const ASK_HOW_MUCH = 'Say how much it was, too, for example "2 kg sugar for 100".';
const ASK_PART = 'Write the quantity as one number, for example "1.5 kg".';
const ASK_PRICE = 'Say whether that is the price of one, as in "at 500 each", or of all, as in "for 2500".';

export interface Goods {
  lines: CommandLine[];
  /** The price for all of them together. */
  total: string | null;
  /** What was named without a quantity: a buyer, or goods that nobody counted. */
  others: readonly string[];
  /** An item stands before its quantity: "sugar 10 kg". */
  isItemBefore: boolean;
}

/**
 * The goods of a sentence with their quantities and prices; a question where a number may be either. With `isOnPriceList` a
 * bare amount is the total for now: the usual prices tell later whether it is the price of one.
 */
export function goodsIn(pieces: readonly Piece[], original: string, isOnPriceList = false): Goods | string {
  const lines: CommandLine[] = [];
  const others: string[] = [];
  const bare: string[] = [];
  const totals: string[] = [];
  let isItemBefore = false;
  // "100 ki cheeni"
  const isUncounted = pieces.every((piece) => 'role' in piece || piece.mark === '=');
  for (const [at, piece] of pieces.entries()) {
    if ('role' in piece) {
      if (!GOODS.test(piece.words)) others.push(piece.words);
      continue;
    }
    const { number, mark, words } = piece;
    const last = lines.at(-1);
    const before = pieces[at - 1];
    // "Cheeni 10 kilo", "cement ki 5 bori"
    const owner = UNIT.test(words) && before && 'role' in before && others.at(-1) === before.words ? before.role : null;
    isItemBefore ||= owner !== null && owner !== 'of';
    const item = owner ? others.pop() : words.replace(UNIT_OF, '');
    const [unit = ''] = owner ? [words] : (UNIT_SAID.exec(words) ?? []);
    if (mark && words && !GOODS.test(words)) return isUncounted ? ASK_HOW_MUCH : ASK_PRICE;
    if (mark === '=') totals.push(number);
    else if (mark === '@' && last && !last.unit_price) last.unit_price = number;
    else if (mark === '@') return ASK_PRICE;
    else if (!item) bare.push(number);
    else if (PART.test(item)) return ASK_PART;
    else if (SEVERAL.test(words)) return 'Say how many pieces.';
    else
      lines.push({ ...blankCommandLine(), item_name: asGiven(original, item), quantity: `${number} ${unit}`.trim() });
  }
  // "Sale 5000" has no other number.
  if (lines.length === 0 && bare.length === 1 && totals.length === 0) totals.push(...bare.splice(0));
  // For a single thing, price and total are the same.
  if (lines.length === 1 && /^1(?= |$)/.test(lines[0]?.quantity ?? '') && bare.length === 1 && totals.length === 0) {
    totals.push(...bare.splice(0));
  }
  const [all = null] = bare;
  // "2 shampoo 640": the price list tells whether that is for both.
  if (isOnPriceList && bare.length === 1 && totals.length === 0 && lines.every(({ unit_price }) => !unit_price)) {
    return { lines, total: all, others, isItemBefore };
  }
  if (bare.length > 0) return ASK_PRICE;
  if (totals.length > 1) return ASK_ONE;
  const [total = null] = totals;
  // In "3 soap at 30 each and 1 tea for 50" the last price may be that of the tea, or of all.
  if (total && lines.length > 1 && lines.some(({ unit_price }) => unit_price)) return ASK_PRICE;
  const [line] = lines;
  if (line && total && lines.length === 1 && !line.unit_price) line.unit_price = priceOfOne(total, line.quantity);
  return { lines, total, others, isItemBefore };
}

const UNIT = new RegExp(`^(?:${UNIT_WORDS})$`);
/** The unit before the item, as in "5 bags cement". The quantity keeps it: how much a bag holds depends on the goods. */
const UNIT_SAID = new RegExp(`^(?:${UNIT_WORDS})(?= )`);
const UNIT_OF = new RegExp(`^(?:${UNIT_WORDS}) (?:of )?`);
/** Words that may stand for any goods. */
export const GOODS = /^(?:stock|goods|items?|maal|saman|samaan)$/;
/** "2 half kg", "1 3/8 kg" */
const PART = new RegExp(String.raw`^(?:\d+/\d+|(?:half|quarter|aa?dh[aiy]|آدھا|آدھی) (?:${UNIT_WORDS}))(?= |$)`);
/** "2 pairs socks", "2 dozen bottles juice" */
const SEVERAL = new RegExp(`^(?:gross|pairs?|(?:${UNITS.dozen}) (?:${UNIT_WORDS}))(?= |$)`);

/** The price of one, where the total can be shared out exactly. */
export function priceOfOne(total: string, quantity: string | null): string | null {
  const [whole = '', fraction = ''] = total.split('.');
  const [count] = /^[1-9]\d*(?= |$)/.exec(quantity ?? '') ?? [];
  if (!count || fraction.length > 2) return null;
  const cents = BigInt(whole + fraction.padEnd(2, '0'));
  if (cents % BigInt(count) !== 0n) return null;
  const one = String(cents / BigInt(count)).padStart(3, '0');
  return `${one.slice(0, -2)}.${one.slice(-2)}`.replace(/\.?0+$/, '');
}
