import { type Clause, phrasesOf } from './clause.ts';
import { blankCommand, blankCommandLine } from './command.ts';
import { type Answer, ASK_AMOUNT, amountIn } from './sentence.ts';

export const ASK_ACCOUNTS = 'Say which account the money moved from and to, for example "from cash to bank".';

/** Money that moves between the business's own accounts. Null where somebody else gave or got it. */
export function readTransfer(clause: Clause): Answer {
  const [verb] = clause.verbs;
  const defaults = OWN[verb ?? ''];
  if (!defaults || clause.verbs.length > 1) return null;
  const beside = clause.pieces.flatMap((piece) => ('number' in piece ? [piece.words] : []));
  const loose = [...phrasesOf(clause, 'before', 'after'), ...beside];
  const cash = loose.find((words) => /^(?:petty )?cash$/.test(words));
  if (phrasesOf(clause, 'ne', 'before').some((words) => words !== cash)) return null;

  const [saidFrom, saidTo] = [phrasesOf(clause, 'from')[0], phrasesOf(clause, 'to', 'into')[0]].map((words) =>
    words?.replace(DRAWER, 'cash'),
  );
  // "Transfer 5000 to Bilal" pays him.
  if (verb === 'move' && !saidFrom && !(cash && phrasesOf(clause, 'into')[0])) return null;
  const from = saidFrom ?? (verb === 'withdraw' ? undefined : cash) ?? defaults.from;
  const to = saidTo ?? defaults.to;
  // Other words beside the amount, such as "Ali's cheque", aren't cash of the business.
  const isOther = loose.some((words) => words !== '' && words !== cash);
  // "Ghar ke liye nikale" is no transfer, and "bilal ke khate mein" no account of the business.
  const isMore =
    phrasesOf(clause, 'from', 'to', 'into').length > 2 ||
    phrasesOf(clause, 'by', 'for', 'of').some((words) => !OWN_USE.test(words));
  if (!from || !to || from === to || clause.isJoined || isOther || isMore) return ASK_ACCOUNTS;
  const total = amountIn(clause);
  if (!total) return ASK_AMOUNT;
  const lines = [
    { ...blankCommandLine(), account_name: from, credit: total },
    { ...blankCommandLine(), account_name: to, debit: total },
  ];
  return { ...blankCommand('bank.transfer'), total, lines };
}

/** The drawer holds the cash: "galle se 2000 nikale" doesn't say where it went. */
const DRAWER = /^(?:(?:the|our) )?(?:cash )?(?:till|drawer|gall[ae]|گلے|گلّے)$/;

/** Places within the business: money for them is still a transfer. */
const OWN_USE = /^(?:the |our )?(?:office|shop|business|petty cash|till|counter)\b/;

/** The accounts that are meant where the sentence doesn't name them. */
const OWN: Readonly<Record<string, { from?: string; to?: string } | undefined>> = {
  deposit: { from: 'cash', to: 'bank' },
  withdraw: { from: 'bank', to: 'cash' },
  move: {},
};
