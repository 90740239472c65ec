import { clauseOf, nameGiven, phrasesOf } from './clause.ts';
import { blankCommand } from './command.ts';
import { ASK_GOODS, goodsIn } from './goods-lines.ts';
import { LOANED } from './loan-command.ts';
import { personNamed } from './person-movement.ts';
import { type Answer, documentsIn, type Sentence } from './sentence.ts';

const BACK = /(?<=^|\s)(?:returns?|returned|wapi?s|wapas|waapi?s|lauta(?:ya|ye|yi|i)?)(?=$|\s)/;
/** "Wapis" with verbs that add nothing: "wapis ki", but not "wapis liye", which says who took the goods. */
const DONE = new RegExp(String.raw`${BACK.source}(?: (?:ki|ka|ke|kiya|kiye|kie|hain|kar diye|kar di|karo))*(?=$|\s)`);
const TAKEN = /(?<=^|\s)(?:li|lia|liya|liye|aaye|aayi|aya|aaya|aye|mile|mila|mili|received|took|got)(?=$|\s)/;

export const ASK_RETURNED =
  'Say who returned what, for example "Bilal returned 2 bags cement" or "returned 2 bags to Al Noor".';

/** "Bilal returned 2 bags", "return 2 bags to Al Noor", "return 2 bags from INV-105": goods that come or go back. */
export function readReturn({ original, text }: Sentence): Answer {
  // Who returns "2000 of her advance" brings money.
  if (!BACK.test(text) || LOANED.test(text) || /\badvance$/.test(text)) return null;
  const { references, rest } = documentsIn(text);
  // A second verb, such as "liye", says that the business took the goods back.
  const isTaken = TAKEN.test(rest);
  const clause = clauseOf(rest.replace(DONE, isTaken ? ' ' : 'diye'));
  const goods = goodsIn(
    clause.pieces.filter((piece) => 'number' in piece || piece.role === 'of'),
    original,
  );
  if (typeof goods === 'string') return references.length > 0 ? goods : null;
  // "Bilal ne 5000 wapis kiye" is about money.
  if (goods.lines.length === 0) return goods.total ? null : ASK_GOODS;

  const [to] = phrasesOf(clause, 'to');
  const [from = isTaken ? undefined : phrasesOf(clause, 'ne', 'before')[0]] = phrasesOf(clause, 'from', 'by');
  if (to && from) return ASK_RETURNED;
  const person = personNamed(to ?? from ?? '');
  if (!person && references.length === 0) return ASK_RETURNED;
  const isBought = to !== undefined || /\b(?:bills?|purchases?)\b/.test(text) || /^bill/i.test(references[0] ?? '');
  return {
    ...blankCommand(isBought ? 'purchase.return' : 'sale.return'),
    party_name: person && nameGiven(original, person),
    lines: goods.lines,
  };
}
