import { nameGiven } from './clause.ts';
import { blankCommand, blankCommandLine } from './command.ts';
import { BEFORE, BEHIND, JOINS, VERBS } from './grammar-words.ts';
import type { Answer, Sentence } from './sentence.ts';
import { alone, isKnownParty } from './words.ts';

const ASK_CASH =
  'Say "opening balance cash 25000" for the cash with which the book began. The cash of a day is counted when its session begins.';
const ASK_ONCE =
  'Say either what was owed when the book began, for example "Bilal owed me 5000 when I started", or what was paid since, without "when" and "before".';
const ASK_SIDE = 'Say who owed whom, for example "Bilal owed me 5000 when I started".';

/** Words with which somebody tells what was there when the book began. */
const BEGINNING = alone(
  [
    '(?:(?:as|with|the|our|my) )*op[en]*ing (?:bal[an]*ces?|bal)(?: (?:of|for|is|was|in|ka|ki|ke))*',
    'op[en]*ing(?= (?:\\S+ )?(?:balance|bank|capital) (?:rs )?\\d)',
    '(?:when|before) (?:i|we) (?:first )?(?:started|start|began|opened|joined)(?: (?:the|my|our|this|using|business|shop|books?|app|work|working))*',
    '(?:at|in|from) the (?:start|beginning)|to (?:start|begin) with|from before',
    'pehl[ae]y? (?:se|ka|ke|ki)(?: hi)?|پہلے (?:se|ka)(?: ہی)?',
    'shuru (?:mein|se|ka|ke|ki)|شروع (?:mein|se|ka)',
    'jab (?:(?:i|hum|dukaa?n|kaam|karobar|business|hisaa?b|khata|book|app) )*(?:shuru|start|khol[ia]|open)(?: (?:kiya|ki|kia|hu[aie]|kar\\S*|tha|thi|the|to|tab))*',
    'جب (?:(?:i|ہم|دکان|کام|کاروبار|khata) )*(?:شروع|کھولی)(?: (?:hain|تو|کی|تھی))*',
  ].join('|'),
);
/** The cash in the till when a day begins. It isn't the opening balance of the book. */
const OF_DAY = /^(?:op[en]*ing cash|cash op[en]*ing) |^(?:shuru|شروع) mein (?:cash|gall[ae]) /;
const ENDS =
  /^(?:(?:i|we|us|(?:the |our )?(?:shop|business)(?= had)) (?!ow))+|(?: (?:hain|hai|tha|the|thay|thy|thi|was|were))+$/g;

const MONEY = String.raw`(?:rs )?(?<amount>\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupay|rupees))?`;
const WHO = String.raw`(?:(?<type>customer|client|gahak|supplier|vendor) )?(?<who>\p{L}.*?)`;
const SIDE = '(?: (?<sided>receivable|payable|debit|credit|dr|cr))?';
const [TAKE, GIVE] = ['(?:len[aei]y?|لین[ےاہ])', '(?:den[aei]y?|دین[ےاہ])'];
const LEFT = '(?:udh?a+r|ba+qi|baqaya|qarz|باقی|قرض)';

type Side = 'debit' | 'credit';

/** Who owed whom. "Bilal ka udhaar" may be either. */
const OWED: readonly (readonly [side: Side | null, words: string])[] = [
  ['credit', `(?:(?:i|we) )?(?:already )?ow(?:ed|e) (?:to )?(?:the )?${WHO} ${MONEY}`],
  ['credit', `(?:(?:i|we) )?(?:already )?ow(?:ed|e) ${MONEY} to (?:the )?${WHO}`],
  ['debit', `${WHO} ow(?:ed|es?)(?: (?:us|mein|me))? ${MONEY}(?: to us)?`],
  ['debit', `${MONEY} (?:receivable|due) from ${WHO}`],
  ['credit', `${MONEY} (?:payable|due|owed) to ${WHO}`],
  ['debit', `${WHO} ne (?:us )?${MONEY} ${GIVE}`],
  ['debit', `(?:${WHO} (?:se|ke|ka|par) ${MONEY}) ${TAKE}`],
  ['credit', `${WHO} (?:ko|ke|ka) ${MONEY} ${GIVE}`],
  ['debit', `${MONEY} ${WHO} se ${TAKE}`],
  ['credit', `${MONEY} ${WHO} ko ${GIVE}`],
  [null, `${WHO} ${MONEY} (?:${TAKE}|${GIVE})`],
  ['debit', `${WHO} par ${MONEY}(?: ${LEFT})?`],
  [null, `${WHO} (?:ka|ke|ki) ${MONEY} ${LEFT}`],
  [null, `${WHO} (?:ka|ke|ki) (?:${LEFT}|khata) ${MONEY}`],
];
/** The money that was there when the book began. */
const HELD = [
  `(?:(?:had|have|there (?:was|were)) )?${MONEY} (?:(?:in|into|mein|as|of) )+${WHO}`,
  `(?:(?:had|have|there (?:was|were)) )?${MONEY} (?:in )?(?<who>cash|naqa?d)`,
  `${WHO}(?: (?:mein|ka|ke|ki|account|balance|is|was))* ${MONEY}${SIDE}(?: (?:ka|ki|ke))?`,
  `(?:${WHO})?`,
  MONEY,
];
const whole = (words: string) => new RegExp(`^${words}$`, 'u');
const DEBTS = OWED.map(([side, words]) => [side, whole(words)] as const);
const BALANCES = HELD.map(whole);

const LOOKS = /^(?:show|open|view|see|dikh\S*|report|list)(?: |$)/;
const MONEY_PLACE = /(?:^| )(?:bank|jazz ?cash|easy ?pa[iy]sa|sada ?pay|nayapay)$/;
const CASH = /^(?:cash|naqa?di?|gall[ae]|till|cash in hand|haath|hand)$/;

/** Balances that a business brings into its new book: of money, of an account, of somebody who owed or was owed. */
export function readOpening({ original, text }: Pick<Sentence, 'original' | 'text'>): Answer {
  if (OF_DAY.test(text) && !/balance/.test(text)) return ASK_CASH;
  if (text.search(BEGINNING) < 0) return null;
  const rest = text
    .replace(BEGINNING, ' ')
    .replace(/[,:;](?=\s|$)/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  const plain = rest.replace(ENDS, '').trim();
  if (LOOKS.test(plain)) return blankCommand('opening.account');
  const debt = DEBTS.map(([side, words]) => ({ side, said: words.exec(plain)?.groups })).find(({ said }) => said);
  const said = debt?.said ?? BALANCES.map((words) => words.exec(plain)?.groups).find(Boolean);
  const name = said?.who?.replace(/ (?:balance|account)$/, '') ?? '';
  if (!said || name.split(' ').some(isOther)) return AT_FIRST.test(text) && isPaid(plain) ? ASK_ONCE : null;
  // "Bilal ke 5000 the" may have been his or ours.
  const isHis = !debt && / (?:ka|ke|ki) (?:rs )?\d/.test(plain) && !/ bal/.test(text);
  if (debt?.side === null || isHis) return ASK_SIDE;
  const total = said.amount?.replaceAll(',', '') ?? null;
  // "Shuru se" ("from the start") without an amount need not be about a balance.
  if (!total && !/\bbal/.test(text)) return null;
  const type = said.type && (/^[sv]/.test(said.type) ? 'credit' : 'debit');
  const side = debt ? debt.side : (sideNamed(said.sided) ?? type ?? null);
  if (debt || type || isKnownParty(name)) {
    const party_name = nameGiven(original, name);
    return { ...blankCommand('opening.party'), total, party_name, administration: { side } };
  }
  if (MONEY_PLACE.test(name) && !/loan|qarz|overdraft/.test(name)) {
    return { ...blankCommand('opening.bank'), total, lines: [{ ...blankCommandLine(), account_name: name }] };
  }
  const account_name = CASH.test(name) ? 'cash' : nameGiven(original, name);
  return { ...blankCommand('opening.account'), total, administration: { account_name: account_name || null, side } };
}

/** A payment from before the book began is already in the opening balance. */
const AT_FIRST = /\b(?:when|before) (?:i|we) (?:first )?(?:started|start|began|opened|joined)\b|\bfrom before\b/;
const isPaid = (text: string): boolean =>
  /\d/.test(text) && text.split(' ').some((word) => /^(?:pay|receive|take)$/.test(VERBS.get(word) ?? ''));

const sideNamed = (said: string | undefined): Side | undefined => {
  if (!said) return undefined;
  return /^(?:receivable|debit|dr)$/.test(said) ? 'debit' : 'credit';
};

/** Words that no account's name contains. "Deposit" isn't one: the landlord may hold it. */
const isOther = (word: string): boolean =>
  word !== 'deposit' &&
  ([VERBS, BEFORE, BEHIND, JOINS].some((words) => words.has(word)) || /\d|^ow(?:es?|ed)$/.test(word));

/** Takes "owes" and the like out of an opening balance. Elsewhere these words mean that nothing was paid yet. */
export const withoutOldDebts = (text: string): string =>
  readOpening({ original: text, text }) ? text.replace(DUE, ' ') : text;
const DUE = alone(`ow(?:es?|ed)|${TAKE}|${GIVE}`);
