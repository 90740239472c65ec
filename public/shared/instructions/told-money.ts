import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { clauseOf, nameGiven } from './clause.ts';
import { BEFORE, BEHIND, JOINS, type Role, SILENT, VERBS } from './grammar-words.ts';
import { methodIn } from './money-command.ts';
import { WALLET_NAMED, WALLET_SENT, walletIn } from './person-movement.ts';
import { ASK_AMOUNT, ASK_ONE, amountIn } from './sentence.ts';
import { spaced } from './words.ts';

/** The one amount of a sentence, how it was paid, and who is named in it. */
export interface ToldMoney {
  readonly total: string | null;
  readonly method: WayToPay | null;
  /** A cash or bank account by its own name. */
  readonly source: string | null;
  readonly name: string | null;
}

/** Words that are no part of a name or an account. */
const LITTLE = new Set([
  ...[BEFORE, BEHIND, SILENT, VERBS, JOINS].flatMap((words) => [...words.keys()]),
  ...`a an the of his her their its my our this that last back salary staff advance loan interest tax mahine monthly apni
apna apne is us usa mere hamare please kindly set run kaat karo hai wapis payment new more full ho gaya gayi jo account
principal asal expense expenses accrued payable charged raqam amount paise shop business dukan dukaan karobar sab
tamam all everybody everyone half aadhi adhi remaining rest baqi baqaya pending week weekly`.split(/\s+/),
]);

/** "Meezan Bank" is an account or somebody who lends; "from the bank" only says how it was paid. */
const joinedBanks = (text: string) =>
  text.replace(/(\p{L}+) bank(?=$|\s)/gu, (said, word: string) => (LITTLE.has(word) ? said : `${word}_bank`));

/** `through`: the roles of phrases that name an account. Gives a question where there are several people or amounts. */
export function toldMoney(original: string, text: string, through: readonly Role[]): ToldMoney | string {
  const wallet = walletIn(text);
  const { method, rest } = methodIn(joinedBanks(text.replace(WALLET_SENT, 'diye').replace(WALLET_NAMED, ' ')));
  if (method === 'both') return ASK_ONE;
  const clause = clauseOf(rest);
  const [sources, names] = [true, false].map((isSource) =>
    clause.pieces
      .filter((piece) => ('role' in piece && through.includes(piece.role)) === isSource)
      .map(({ words }) => withoutLittle(words))
      .filter(Boolean),
  ) as [string[], string[]];
  const total = amountIn(clause);
  if (names.length > 1 || sources.length > 1) return ASK_ONE;
  if (!total && clause.pieces.some((piece) => 'number' in piece)) return ASK_AMOUNT;
  const [source, name] = [sources[0], names[0]].map((words) => (words ? nameGiven(original, words) : null)) as [
    string | null,
    string | null,
  ];
  return { total, method, source: source ?? wallet, name };
}

/** The words without those in `LITTLE`: what is left may be a name. */
export const withoutLittle = (words: string): string =>
  spaced(
    words
      .split(' ')
      .filter((word) => !LITTLE.has(word))
      .join(' '),
  );
