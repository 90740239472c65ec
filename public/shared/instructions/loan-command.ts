import { scaleDecimal, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { type Clause, clauseOf, phrasesOf } from './clause.ts';
import { blankCommand } from './command.ts';
import type { Role } from './grammar-words.ts';
import { type Answer, ASK_AMOUNT, type Sentence } from './sentence.ts';
import { toldMoney } from './told-money.ts';
import { alone, isKnownParty } from './words.ts';
import type { Operation } from './workflows.ts';

export const ASK_LENT =
  'Say what the business borrowed or paid back. Enter what somebody else borrowed from it under Journal.';

const ASK_PARTS =
  'Say how much was paid off and how much was interest, for example "paid 18000 of the loan and 2000 interest".';

const LOAN_WORDS = 'loans?|[qk]ar[zj](?:[ae]h?|on)?|قرض(?:ہ|ے|وں)?|لون';
export const LOANED = new RegExp(`(?<=^|\\s)(?:${LOAN_WORDS})(?=$|\\s)`);

/** One word for each, in every language and spelling. */
const CALLED = (
  [
    ['loan', LOAN_WORDS],
    ['interest', 'interest|mark ?up|sood|سود'],
    ['installment', 'instal+ments?|repayments?|[qk]is[ht]t?(?:ein|on)?|emi|قسط(?:یں)?'],
    ['wapis paid', 'returned(?: back)?'],
    ['wapis', 'wapis|back|lauta(?:ya|ye|yi)?'],
    ['wapis paid', 'repaid|repay'],
    ['wapis diye', 'utaa?r(?:a|e| diy[ae])|chuka(?:ya|ye| diy[ae])'],
  ] as const
).map(([one, words]) => [alone(words), one] as const);

const FIGURE = String.raw`(?:rs )?(\d(?:[\d,]*\d)?(?:\.\d+)?)(?: rupay)?`;
const JOINED = '(?:,? ?(with|plus|and|aur|including|incl\\.?|of which|jis mein|is mein)(?: se)? )?';
const INTEREST = [
  new RegExp(`${JOINED}${FIGURE} (?:ka |of )?interest(?: (?:tha|the|thi|shamil|included|bhi))*(?=$|[\\s,])`),
  new RegExp(`${JOINED}(?:the )?interest (?:of )?${FIGURE}(?=$|[\\s,])`),
];

/** Money that the business borrows, what it pays back, and the interest: "borrowed 5 lakh from Bilal". */
export function readLoan({ original, text }: Sentence): Answer {
  const said = inOneSpelling(text);
  if (!/\bloan\b/.test(said) || clauseOf(said).verbs.some((verb) => verb === 'sell' || verb === 'buy')) return null;
  // "Installment 20000 interest 2000": either may be the interest.
  if (/\d (?:ka |of )?interest (?:of )?(?:rs )?\d/.test(said)) return ASK_PARTS;

  // Whoever pays for a loan may pay theirs back.
  if (FOR_LOAN.test(said) || RETURNED_BY.test(text)) return ASK_LENT;
  const { amount: interest, how, rest } = interestIn(said);
  const kind = kindOf(rest, interest);
  if (!kind || (kind === 'borrow' && OWN.test(rest))) return ASK_LENT;
  const told = toldMoney(original, rest.replace(/\b(?:loan|installment|wapis)\b/g, ' '), SOURCES[kind]);
  if (typeof told === 'string') return told;
  const { total, method, source, name } = told;
  const terms = { kind, account_name: name, source_name: source ?? method };
  if (kind === 'interest') return { ...blankCommand(LOAN), total: interest, liability: terms };
  if (kind === 'borrow') return { ...blankCommand(LOAN), total, liability: terms };
  const liability = { ...terms, interest };
  // "Paid loan interest 2000"
  if (!total) return interest ? { ...blankCommand(LOAN), total: '0', liability } : ASK_AMOUNT;
  if (!interest || how === 'apart') return { ...blankCommand(LOAN), total, liability };
  if (how === 'open') return { ...blankCommand(LOAN), paid: total, liability };
  const principal = scaleDecimal(total, SCALE) - scaleDecimal(interest, SCALE);
  return principal > 0n
    ? { ...blankCommand(LOAN), total: writeShortDecimal(principal, PLACES), liability }
    : ASK_AMOUNT;
}

const inOneSpelling = (text: string): string =>
  CALLED.reduce((words, [pattern, one]) => words.replace(pattern, one), text.replace(/['’]s?(?=\s|$)/g, ' ka'))
    .replace(/\bborrowed\b/, 'took loan')
    .replace(/\blent (?:mein|me|us)\b/, 'gave loan');

/** "Ali returned the loan 5000": what the business lent comes back. */
export function isPaidBack(text: string): boolean {
  const said = inOneSpelling(text);
  if (!/\bloan\b/.test(said)) return false;
  const clause = clauseOf(said);
  const isTaken = clause.verbs.some((verb) => verb === 'take' || verb === 'receive');
  return RETURNED_BY.test(text) || (!isTaken && /\b(?:wapis|installment|paid)\b/.test(said) && isByOther(clause));
}

const LOAN: Operation = 'liability.journal';
const FOR_LOAN =
  /(?<=^|\s)(?:received?|got|mile)(?=\s).* (?:for|against|towards) (?:(?:the|his|her|their|old|a) )*loan(?=$|\s)/;
const RETURNED_BY = /\breturned(?: back)? by (?!(?:the |our |my )?(?:\S+ )?(?:bank|cash|cheque|online|card)\b)/;
const WITHOUT = /,? ?(?:and |aur )?(?:(?:with )?no|without|zero|bina|baghair) (?:any )?interest|,? ?interest free/;
const PLACES = 4;
const SCALE = 10n ** BigInt(PLACES);

/** What the owner takes from there is no loan of the business. */
const OWN =
  /\bfrom (?:my |our )?(?:shop|till|counter|business|company)\b|\b(?:dukaa?n|gall[ae]|shop|karobar|business) se\b/;

type Kind = 'borrow' | 'repay' | 'interest';

/** How the sentence names the account that the money comes from or goes to. */
const SOURCES = {
  borrow: ['into', 'by'],
  repay: ['from', 'by', 'into'],
  interest: ['by'],
} as const satisfies Readonly<Record<Kind, readonly Role[]>>;

/** Null for money that somebody else borrowed. */
function kindOf(text: string, interest: string | null): Kind | null {
  const clause = clauseOf(text);
  const [verb] = clause.verbs;
  const isBack = /\b(?:wapis|installment)\b/.test(text);
  const isOther = isByOther(clause);
  if (!verb && !isBack) return interest ? 'interest' : LOAN_FROM.test(text) ? 'borrow' : null;
  if (verb === 'spend') return interest ? 'interest' : null;
  const isTaken = verb === 'receive' || verb === 'take';
  // "Bilal gave us a loan", while he who paid one may have paid back his own.
  if (isOther) return isTaken || isBack || /\bpa(?:id|ys?)\b/.test(text) ? null : 'borrow';
  if (isTaken) return isBack || interest ? null : 'borrow';
  const isLent = !isBack && (/\b(?:gave|give|given|sent)\b/.test(text) || phrasesOf(clause, 'to').length > 0);
  return isLent && !/\bpaid\b/.test(text) ? null : 'repay';
}

/** Out of the business's own money it is lent to somebody. */
const LOAN_FROM =
  /^(?:(?:new|an?) )?loan (?:(?:rs )?\d\S* )?from (?!(?:(?:the|my|our) )*(?:petty|cash|bank|till|counter|shop|business|account|online)\b)/;

function isByOther(clause: Clause): boolean {
  const subjects = [
    ...phrasesOf(clause, 'ne'),
    ...phrasesOf(clause, 'by').filter(isKnownParty),
    ...(clause.isVerbLast || clause.verbs.length === 0 ? [] : phrasesOf(clause, 'before')),
  ];
  return subjects.some((words) => !/^(?:(?:i|we|loan|installment|wapis|interest|ka|on|for) ?)+$/.test(words));
}

/** `apart`: on top of what is paid off; `open`: it may be part of it. */
type Joined = 'apart' | 'within' | 'open';

function interestIn(text: string): { amount: string | null; how: Joined; rest: string } {
  if (WITHOUT.test(text))
    return { amount: '0', how: 'apart', rest: text.replace(WITHOUT, ' ').replace(/\s+/g, ' ').trim() };
  const found = INTEREST.map((words) => words.exec(text)).find(Boolean);
  const [only, ...others] = text.match(/(?<=^|\s)\d[\d,.]*(?=$|\s)/g) ?? [];
  // "Interest on the HBL loan 2000"
  const isAlone = !found && /\binterest\b/.test(text) && only !== undefined && others.length === 0;
  const amount = (found?.[2] ?? (isAlone ? only : undefined))?.replaceAll(',', '') ?? null;
  const rest = text
    .replace(found?.[0] ?? (isAlone ? only : ''), ' ')
    .replace(/\b(?:accrued|of|the|an?|interest)\b/g, ' ');
  const word = found?.[1] ?? '';
  const isApart = /^(?:and|plus|aur)$/.test(word) || (!word && !/\binstallment\b/.test(text));
  return {
    amount,
    how: isApart ? 'apart' : !word || word === 'with' ? 'open' : 'within',
    rest: rest.replace(/\s+/g, ' ').trim(),
  };
}
