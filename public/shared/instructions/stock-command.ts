import { asGiven, clauseOf, phrasesOf } from './clause.ts';
import { blankCommand, blankCommandLine, type Command, type CommandLine } from './command.ts';
import { ASK_GOODS, goodsIn } from './goods-lines.ts';
import type { Answer, Sentence } from './sentence.ts';
import { isCost } from './word-order.ts';

/** Goods that were counted, came, were lost, or go from one place to another. */
export function readStock({ original, text }: Sentence): Answer {
  const said = STATED.find(([, words]) => words.test(text));
  if (said) {
    const [how, words] = said;
    const { item = '', count = '', verb = '' } = words.exec(text)?.groups ?? {};
    const line = { ...blankCommandLine(), item_name: asGiven(original, item), quantity: count.replaceAll(',', '') };
    return changed(how ?? (LESS.test(verb) ? 'decrease' : 'increase'), [line]);
  }

  const isLost = LOST.test(text);
  const isCount = COUNTED.test(text);
  const clause = clauseOf(isLost ? text.replace(LOST, ' ').replace(LOST_REST, ' ') : text.replace(COUNTED, ' '));
  const [verb, ...verbs] = clause.verbs;
  const isSent = verb === 'pay' && phrasesOf(clause, 'ne').length === 0;
  if (!isLost && !isCount && (verbs.length > 0 || (verb !== 'move' && !isSent))) return null;
  const goods = goodsIn(
    clause.pieces.filter((piece) => 'number' in piece || piece.role === 'of'),
    original,
  );
  const lines = typeof goods === 'string' || goods.total ? [] : goods.lines;
  const [from, to] = [phrasesOf(clause, 'from')[0], phrasesOf(clause, 'to', 'into')[0]];
  if (isLost || isCount) {
    return lines.length > 0 ? changed(isLost ? 'decrease' : 'count', lines, from ?? to) : ASK_GOODS;
  }
  const isMoney = lines.some(
    ({ item_name: item, quantity: count }) =>
      /^(?:cash|rupees|rupay|rs|online|bank|cheque)\b/.test(item ?? '') ||
      // "Paid 15000 rent from the bank to Ali", but "gave 10 kg tea" and "sent 10 tea"
      (isSent && !/\bsen[dt]\b|bhej|بھیج/i.test(original) && /^\S+$/.test(count ?? '') && isCost(item ?? '')),
  );
  // "Sent 5 bags to X" may be a sale, so both places must be named. "Moved" is only said of own places.
  const isMoved = lines.length > 0 && !isMoney && (verb === 'move' ? (from ?? to) : from && to);
  return isMoved ? changed('transfer', lines, from, to) : null;
}

const COUNT = String.raw`(?<count>\d[\d,]*(?:\.\d+)?)`;
const LESS = /^(?:decrease|reduce|remove|kam)/;

/** "Reduce stock of cement by 20". Without a mode of its own the verb decides. */
const STATED: readonly (readonly [mode: 'count' | null, words: RegExp])[] = [
  [null, `(?<verb>increase|decrease|reduce|add|remove) (?:the )?stock of (?<item>.+?) by ${COUNT}`],
  [null, String.raw`(?<verb>increase|decrease|reduce|add|remove) (?<item>\D+?) stock by ${COUNT}`],
  [
    null,
    String.raw`(?<verb>add|remove) ${COUNT} (?:(?:bags|kg|pcs|pieces|boxes|cartons) )?(?:of )?(?<item>\D+?) (?:to|from|in) (?:the )?stock`,
  ],
  [null, String.raw`(?<item>\D+?) ka stock ${COUNT} (?<verb>kam|zyada)(?: \S+)?`],
  ['count', String.raw`(?:stock )?count(?:ed)? (?<item>\D+?) ${COUNT}`],
  ['count', String.raw`(?<item>\D+?) (?:stock )?count (?:is )?${COUNT}`],
  ['count', String.raw`(?<item>\D+?) ka stock ${COUNT} (?:hai|hain|he)`],
  ['count', String.raw`(?:the )?stock of (?<item>\D+?) is (?:now )?${COUNT}`],
  ['count', String.raw`(?:set )?(?:the )?(?<item>\D+?) stock (?:is|to)(?: now)? ${COUNT}`],
].map(([mode, words]) => [mode as 'count' | null, new RegExp(`^(?:please )?${words}(?: [a-z]+)?$`)]);

const LOST =
  /\b(?:(?:threw|thrown)(?: away)?|rotten|rotted|damaged|expired?|broken|broke|lost|stolen|missing|wasted|spoiled|kharab|toot|tooti|gum|zaya|chori)\b/;
const LOST_REST = /\b(?:ho|hogay[aei]|gay[aei]|hain|hue|hui|are|is|got|were|was)\b/g;
const COUNTED = /^(?:i |we )?count(?:ed)?\b/;

const changed = (mode: string, lines: CommandLine[], from?: string, to?: string): Command => ({
  ...blankCommand(mode === 'transfer' ? 'inventory.transfer' : 'inventory.adjust'),
  lines,
  stock: { mode, from_location_name: from ?? null, to_location_name: to ?? null },
});
