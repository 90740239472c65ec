import { scaleDecimal, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { type Clause, clauseOf, phrasesOf } from './clause.ts';
import { blankCommand } from './command.ts';
import type { Role } from './grammar-words.ts';
import { type Answer, ASK_AMOUNT, type Sentence } from './sentence.ts';
import { toldMoney } from './told-money.ts';
import { alone, isKnownParty } from './words.ts';
import type { Operation } from './workflows.ts';

/**
 * What a sentence says of money that the business borrows and pays back. Its test has many more.
 *
 * | sentence | kind | of the loan | interest |
 * |---|---|---|---|
 * | "borrowed 50000 from Bilal", "bilal se 50000 qarz liya" | borrow | 50000 | |
 * | "paid 18000 of the loan and 2000 interest" | repay | 18000 | 2000 |
 * | "loan ki qist 20000 di jis mein 2000 sood tha" | repay | 18000 | 2000 |
 * | "paid loan installment 20000 with 2000 interest" | repay | asked: it may be in the 20000 | 2000 |
 * | "loan interest 2000": it is owed from now on, and nothing was paid | interest | | 2000 |
 *
 * "Gave a loan to Ali" and "Ali returned the loan" get a question: what others borrow is no debt of the business.
 */
export function readLoan({ original, text }: Sentence): Answer {
  const said = inOneSpelling(text);
  if (!/\bloan\b/.test(said) || clauseOf(said).verbs.some((verb) => verb === 'sell' || verb === 'buy')) return null;
  // In "20000 interest 2000" either number may be the interest.
  if (/\d (?:ka |of )?interest (?:of )?(?:rs )?\d/.test(said)) return ASK_PARTS;
  if (GOT_FOR_LOAN.test(said) || RETURNED_BY.test(text)) return ASK_LENT;

  const { interest, isWithin, rest } = interestIn(said);
  const kind = kindOf(rest, interest);
  if (!kind || (kind === 'borrow' && OWNERS_MONEY.test(rest))) return ASK_LENT;
  const told = toldMoney(original, rest.replace(/\b(?:loan|installment|wapis)\b/g, ' '), ACCOUNT_BEHIND[kind]);
  if (typeof told === 'string') return told;

  const { total, method, source, name } = told;
  const terms = { kind, account_name: name, source_name: source ?? method };
  if (kind === 'interest') return { ...blankCommand(LOAN), total: interest, liability: terms };
  if (kind === 'borrow') return { ...blankCommand(LOAN), total, liability: terms };
  const liability = { ...terms, interest };
  // "Paid loan interest 2000"
  if (!total) return interest ? { ...blankCommand(LOAN), total: '0', liability } : ASK_AMOUNT;
  if (!interest || isWithin === false) return { ...blankCommand(LOAN), total, liability };
  if (isWithin === null) return { ...blankCommand(LOAN), paid: total, liability };
  const principal = scaleDecimal(total, SCALE) - scaleDecimal(interest, SCALE);
  return principal > 0n
    ? { ...blankCommand(LOAN), total: writeShortDecimal(principal, PLACES), liability }
    : ASK_AMOUNT;
}

/** "Ali returned the loan 5000": what the business lent comes back. */
export function isPaidBack(text: string): boolean {
  const said = inOneSpelling(text);
  if (!/\bloan\b/.test(said)) return false;
  const clause = clauseOf(said);
  const isTaken = clause.verbs.some((verb) => verb === 'take' || verb === 'receive');
  return RETURNED_BY.test(text) || (!isTaken && /\b(?:wapis|installment|paid)\b/.test(said) && isByOther(clause));
}

const LOAN: Operation = 'liability.journal';
const PLACES = 4;
const SCALE = 10n ** BigInt(PLACES);

export const ASK_LENT =
  'Say what the business borrowed or paid back. Enter what somebody else borrowed from it under Journal.';

const ASK_PARTS =
  'Say how much was paid off and how much was interest, for example "paid 18000 of the loan and 2000 interest".';

// Spelling

const LOAN_WORDS = 'loans?|[qk]ar[zj](?:[ae]h?|on)?|قرض(?:ہ|ے|وں)?|لون';
export const LOANED = new RegExp(`(?<=^|\\s)(?:${LOAN_WORDS})(?=$|\\s)`);

/**
 * One word for each thing, in every language and spelling. "Wapis" (back) marks what is paid back, "paid" and "diye" are the
 * verbs that `clauseOf` knows.
 */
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

const inOneSpelling = (text: string): string =>
  CALLED.reduce((words, [pattern, one]) => words.replace(pattern, one), text.replace(/['’]s?(?=\s|$)/g, ' ka'))
    .replace(/\bborrowed\b/, 'took loan')
    .replace(/\blent (?:mein|me|us)\b/, 'gave loan');

// Whose loan it is, and which way the money goes

type Kind = 'borrow' | 'repay' | 'interest';

/** "Received 7000 from Ali for the loan": he pays back his own. */
const GOT_FOR_LOAN =
  /(?<=^|\s)(?:received?|got|mile)(?=\s).* (?:for|against|towards) (?:(?:the|his|her|their|old|a) )*loan(?=$|\s)/;
/** "Loan returned by Ali", but not "returned by cheque". */
const RETURNED_BY = /\breturned(?: back)? by (?!(?:the |our |my )?(?:\S+ )?(?:bank|cash|cheque|online|card)\b)/;
/** Money that the owner takes from the business isn't a loan to it. */
const OWNERS_MONEY =
  /\bfrom (?:my |our )?(?:shop|till|counter|business|company)\b|\b(?:dukaa?n|gall[ae]|shop|karobar|business) se\b/;

/** The roles that name the cash or bank account: "borrowed into HBL", "paid from HBL". */
const ACCOUNT_BEHIND = {
  borrow: ['into', 'by'],
  repay: ['from', 'by', 'into'],
  interest: ['by'],
} as const satisfies Readonly<Record<Kind, readonly Role[]>>;

/** Null where the business may be the one that lent the money. */
function kindOf(text: string, interest: string | null): Kind | null {
  const clause = clauseOf(text);
  const [verb] = clause.verbs;
  const isBack = /\b(?:wapis|installment)\b/.test(text);
  const isOther = isByOther(clause);
  if (!verb && !isBack) return interest ? 'interest' : LOAN_FROM.test(text) ? 'borrow' : null;
  if (verb === 'spend') return interest ? 'interest' : null;
  const isTaken = verb === 'receive' || verb === 'take';
  // In "Bilal gave us a loan" the business borrows. "Bilal paid a loan" may mean that he paid back his own.
  if (isOther) return isTaken || isBack || /\bpa(?:id|ys?)\b/.test(text) ? null : 'borrow';
  if (isTaken) return isBack || interest ? null : 'borrow';
  const isLent = !isBack && (/\b(?:gave|give|given|sent)\b/.test(text) || phrasesOf(clause, 'to').length > 0);
  return isLent && !/\bpaid\b/.test(text) ? null : 'repay';
}

/** "Loan from Rashid 5000" comes in; a loan from the bank account or the till is lent to somebody. */
const LOAN_FROM =
  /^(?:(?:new|an?) )?loan (?:(?:rs )?\d\S* )?from (?!(?:(?:the|my|our) )*(?:petty|cash|bank|till|counter|shop|business|account|online)\b)/;

/** Whether somebody else did it: "Bilal took a loan", "bilal ne qarz liya". */
function isByOther(clause: Clause): boolean {
  const subjects = [
    ...phrasesOf(clause, 'ne'),
    ...phrasesOf(clause, 'by').filter(isKnownParty),
    ...(clause.isVerbLast || clause.verbs.length === 0 ? [] : phrasesOf(clause, 'before')),
  ];
  return subjects.some((words) => !/^(?:(?:i|we|loan|installment|wapis|interest|ka|on|for) ?)+$/.test(words));
}

// Interest

const FIGURE = String.raw`(?:rs )?(\d(?:[\d,]*\d)?(?:\.\d+)?)(?: rupay)?`;
const JOINED = '(?:,? ?(with|plus|and|aur|including|incl\\.?|of which|jis mein|is mein)(?: se)? )?';
const INTEREST = [
  new RegExp(`${JOINED}${FIGURE} (?:ka |of )?interest(?: (?:tha|the|thi|shamil|included|bhi))*(?=$|[\\s,])`),
  new RegExp(`${JOINED}(?:the )?interest (?:of )?${FIGURE}(?=$|[\\s,])`),
];

const WITHOUT = /,? ?(?:and |aur )?(?:(?:with )?no|without|zero|bina|baghair) (?:any )?interest|,? ?interest free/;
interface Interest {
  readonly interest: string | null;
  /** Whether the other amount includes the interest; null where the sentence doesn't say. */
  readonly isWithin: boolean | null;
  /** The sentence without it. */
  readonly rest: string;
}

function interestIn(text: string): Interest {
  if (WITHOUT.test(text)) return { interest: '0', isWithin: false, rest: closeUp(text.replace(WITHOUT, ' ')) };
  const found = INTEREST.map((words) => words.exec(text)).find(Boolean);
  const [only, ...others] = text.match(/(?<=^|\s)\d[\d,.]*(?=$|\s)/g) ?? [];
  // "Interest on the HBL loan 2000"
  const isAlone = !found && /\binterest\b/.test(text) && only !== undefined && others.length === 0;
  const interest = (found?.[2] ?? (isAlone ? only : undefined))?.replaceAll(',', '') ?? null;
  const rest = text
    .replace(found?.[0] ?? (isAlone ? only : ''), ' ')
    .replace(/\b(?:accrued|of|the|an?|interest)\b/g, ' ');
  const joint = found?.[1] ?? '';
  const isApart = /^(?:and|plus|aur)$/.test(joint) || (!joint && !/\binstallment\b/.test(text));
  const isOpen = !joint || joint === 'with';
  return { interest, isWithin: isApart ? false : isOpen ? null : true, rest: closeUp(rest) };
}

const closeUp = (text: string): string => text.replace(/\s+/g, ' ').trim();
