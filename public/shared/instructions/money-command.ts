import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { type Clause, clauseOf, nameGiven, phrasesOf } from './clause.ts';
import { blankCommand, blankCommandLine, type Command } from './command.ts';
import { VERBS } from './grammar-words.ts';
import { isForFamily } from './owner-command.ts';
import {
  activeVoice,
  FEES,
  isAnybody,
  OWN_SHOP,
  personNamed,
  WALLET_NAMED,
  WALLET_SENT,
  WORKER,
  walletIn,
} from './person-movement.ts';
import { ASK_RETURNED } from './return-command.ts';
import { type Answer, ASK_AMOUNT, ASK_ONE, amountIn, type Sentence } from './sentence.ts';
import { readTransfer } from './transfer-command.ts';
import { withFares } from './usual-expenses.ts';
import { accountWords, isCost } from './word-order.ts';
import { alone, isKnownParty, spaced } from './words.ts';

export const ASK_DIRECTION = 'Say who paid whom, for example "received 5000 from Bilal" or "paid 5000 to Bilal".';
const ASK_PURPOSE = 'Say whom you paid or what it was for, for example "paid 5000 to Bilal" or "paid 5000 for rent".';
export const ASK_COST = 'Choose whether this is an expense. Goods for sale are entered as a purchase.';
const ASK_AHEAD = 'Choose whether this is an expense of now, or paid ahead for later months.';
export const ASK_PAID = 'Say whether it is paid, for example "paid 5000 for rent" or "rent 5000 on credit".';
const ASK_CHANGE =
  'Say what has happened, for example "paid 5000 for rent". What is posted already is corrected in its own entry, under Journal.';
export const ASK_PRIVATE =
  'Choose whether the business bears this cost. What the family spends is taken out by the owner.';
const ASK_TAKEN = 'What the family spends is taken out by the owner. Say so, for example "took 4000 for home".';
const ASK_WHENCE =
  'Say where the money was taken from, or for whom, for example "withdrew 5000 from bank" or "took 5000 for home".';
/** Unlike "withdrew", this is said of the till as well. */
const TAKEN_OUT = /\b(?:nikaa?l[aei]|(?:took|take|taken) out\b)|نکال/i;
const ASK_REFUND = 'Say who refunded whom, for example "refunded 500 to Bilal" or "Al Noor refunded 500".';
const ASK_METHOD = 'Say either cash or bank. Enter a payment that was split as two entries.';

/** Receipts, payments, expenses, and money that moves between the business's own accounts. */
export function readMoney({ original, text }: Sentence): Answer {
  const plain = withVerb(settling(activeVoice(text)));
  if (GOODS_BACK.test(text)) return ASK_RETURNED;
  if (NO_MONEY.test(text)) return ASK_DIRECTION;
  if (TO_CHANGE.test(text)) return ASK_CHANGE;
  // "Ali paid 3000 for me": to whom?
  if (/ (?:for|on behalf of) (?:mein|me|us)$/.test(text)) return ASK_DIRECTION;
  // With two known names, somebody paid for the other or passed money on: that is more than one entry.
  if (new Set(text.match(/\S+_(?=$|[\s'’])/g)).size > 1) return ASK_ONE;
  const charge = CHARGED.map((words) => words.exec(text)?.[1]).find(Boolean);
  if (charge) return { ...blankCommand('bank.charge'), total: charge.replaceAll(',', '') };
  const interest =
    /^(?:received )?bank interest (?:(?:received|earned|credited)(?: of)? )?(?:rs )?(\d\S*)(?: (?:received|earned|credited))?$/.exec(
      text,
    )?.[1];
  if (interest && /received|earned|credited/.test(text)) {
    return { ...blankCommand('bank.interest'), total: interest.replaceAll(',', '') };
  }
  const given = BANK_GAVE.exec(text);
  if (given) {
    const earned = given[1] ?? given[2];
    return earned ? { ...blankCommand('bank.interest'), total: earned.replaceAll(',', '') } : ASK_DIRECTION;
  }
  const whole = clauseOf(plain);
  if (whole.verbs.length > 1) return REFUND.test(text) ? ASK_REFUND : ASK_ONE;
  const transfer = readTransfer(whole);
  if (transfer) {
    const moved = transfer instanceof Object ? (withWallet(text) ?? transfer) : transfer;
    const isOpen = moved === transfer && phrasesOf(whole, 'from').length === 0;
    return isOpen && TAKEN_OUT.test(original) ? ASK_WHENCE : moved;
  }

  const { method, rest } = methodIn(plain);
  if (method === 'both') return ASK_METHOD;
  const settled = rest.replace(ON_ACCOUNT, ' ');
  const clause = clauseOf(settled);
  const movement = clause.isJoined && !isOneCost(clause) ? ASK_ONE : movementIn(clause);
  // Without a name, the refund may have come from a supplier.
  if (REFUND.test(text) && !(movement instanceof Object && movement.party)) return ASK_REFUND;
  if (!movement || typeof movement === 'string') return movement;
  const total = amountIn(clause);
  if (!total) return ASK_AMOUNT;

  const { operation, party, cost, source = walletIn(text) } = movement;
  const isAhead = operation === 'expense.create' && AHEAD.test(text);
  if (operation !== 'expense.create' && /\bon credit\b/.test(text)) return ASK_PAID;
  if (operation === 'expense.create' && isUnpaid(text)) return ASK_PAID;
  const isPrivate = isForFamily(text);
  // In "paid groceries for home" the groceries aren't a person who was paid.
  if (isPrivate && operation === 'payment.create' && !isKnownParty(party ?? '')) return ASK_TAKEN;
  const question = isAhead
    ? ASK_AHEAD
    : isPrivate && operation === 'expense.create'
      ? ASK_PRIVATE
      : (movement.question ?? null);
  const way = method ?? (movement.source ? (/\bcash\b/.test(movement.source) ? 'cash' : 'bank') : null);
  const isOwed = operation === 'expense.create' && ON_CREDIT.test(text);
  const isRefund = operation === 'payment.create' && REFUND.test(text);
  return {
    ...blankCommand(isRefund ? 'customer.refund' : operation),
    total,
    question,
    party_name: party ? nameGiven(original, party) : null,
    lines: cost ? [{ ...blankCommandLine(), account_name: cost }] : [],
    ...(settled !== rest && !isAhead && { payment: { document_reference: 'On account' } }),
    payment_method: isOwed ? 'credit' : way,
    settlement: isOwed ? null : way || source ? { method: way ?? 'bank', source_name: source } : null,
  };
}

const REFUND = /\brefund/;
/** With one of these words, the money may have gone either way. */
const BACK = /\b(?:refund(?:ed)?|wapis|returned|reversed|back)\b/;
const ON_CREDIT = alone('(?:on |in )?(?:credit(?! (?:card|se))|udh?a+r)(?: (?:par|mein))?');
/** Words of sentences about a bill that came, or about what something costs. */
const UNPAID =
  /\b(?:to be|to pay|due|outstanding|unpaid|pending|payable|came|comes|arrived|ba+qi|baqaya|is|are|was|were|now|price|rate|increased?|decreased?|raised|reduced|went|goes|barha?i?|badha?i?|mehng\w*|expected|estimated?|budget|next|every|monthly|agl[aei]y?|hoga|hogi|honge)\b|\d(?: (?:rs|rupay))? (?:ha[ie]?n?|hen|ho)(?= |$)/;
/** "Rent 45000 due" tells of no payment. */
export const isUnpaid = (text: string): boolean => UNPAID.test(text) && clauseOf(text).verbs.length === 0;
/** "Change the rent to 40000", "kiraya 40000 kar do": a second one would be posted beside the first. */
const TO_CHANGE =
  /^(?:please )?(?:change|correct|update|edit|fix|amend|modify|adjust|replace|delete|remove|reverse|void)\b|(?:\b(?:delete|remove|change|update|theek|thik|sahi|badal|khatam|hata)(?: kar)?|\d kar) (?:do|dein|den)$/;

/** Goods that are returned. Even without a quantity that is no payment: "maal wapis kiya Ali ko 700". */
const GOODS_BACK = /^(?=.*\b(?:maal|goods|saa?maa?n|sauda)\b).*\b(?:wapis|returned)\b/;

/** Reads "easypaisa se 5000 nikale" as a transfer from that account. Elsewhere a wallet only says how something was paid. */
function withWallet(text: string): Answer {
  const wallet = walletIn(text);
  if (!wallet) return null;
  const answer = readTransfer(clauseOf(withVerb(settling(activeVoice(text.replace(wallet, 'e-wallet'))))));
  if (!(answer instanceof Object)) return answer;
  const lines = answer.lines.map((line) =>
    line.account_name === 'e-wallet' ? { ...line, account_name: wallet } : line,
  );
  return { ...answer, lines };
}

/** The command for a sentence about money; `open` where it names somebody, but doesn't say who paid. */
export function toldOf(sentence: Sentence, isOwn: (account: string) => boolean): Command | 'open' | null {
  const answer = readMoney(sentence);
  if (answer instanceof Object) return answer;
  if (BACK.test(sentence.text)) return 'open';
  if (answer !== ASK_DIRECTION && answer !== ASK_PURPOSE) return null;
  const clause = clauseOf(methodIn(withVerb(settling(activeVoice(sentence.text)))).rest);
  const payers = phrasesOf(clause, 'from', 'by').filter(
    (words) => !isPurpose(words) && !PURSE.test(words) && !isOwn(words),
  );
  const people = clause.verbs.length > 0 && answer === ASK_DIRECTION ? [...payers, ...subjectsOf(clause)] : payers;
  return people.length > 0 && phrasesOf(clause, 'to').length === 0 ? 'open' : null;
}

/** Words for where one's own money may lie. */
const PURSE = /\b(?:wallet|safe|locker|pocket|jeb|account|card)\b/;

const CHARGED = [
  /\bbank (?:service |sms |account )?charge[sd]?(?: (?:us|mein|of|deducted|paid|kaa?t[aei]))* (?:rs )?(\d\S*)(?: (?:rs|rupay|diye|kaa?t[aei]|lage|paid|deducted|hain))*$/,
  /^(?:paid )?(?:rs )?(\d\S*) (?:rs |rupay )?(?:as |for |ke )?bank (?:service |sms |account )?charges?(?: (?:diye|kaa?t[aei]|lage|paid|deducted|hain))*$/,
  /^bank ne (?:rs )?(\d\S*) (?:rs |rupay )?(?:charges? )?(?:kaa?t[aei]|charge|kaat|deduct)(?: (?:kiye|liye|hain))*$/,
];

/** The groups hold the amount of interest, as in "bank ne 500 interest diya". Anything else that a bank gives isn't clear. */
const BANK_GAVE =
  /^bank ne (?:(?:rs )?(\d\S*) (?:rupay )?(?:ka )?(?:interest|sood|سود|profit|munafa) (?:diye|diya|dia|di)|(?:interest|sood|سود|profit|munafa) (?:diye|diya|dia|di) (?:rs )?(\d\S*)|.*(?:diye|diya|dia|di)(?: (?:rs )?\d\S*)?)$/;

/** Sentences that don't say that somebody paid: a bill that came, a discount, a deposit, or what somebody owes. */
const NO_MONEY = new RegExp(
  [
    String.raw`\bbill (?:mil[ae]\b|(?:(?:rs )?\d\S* (?:rupay )?)?(?:aaya|aya|mila|aa gaya|mil gaya)\b)`,
    String.raw`\b(?:received|got) (?:(?:an?|the|our) )?(?:[a-z]+ )?bills?\b(?! (?:payment|amount|money))`,
    String.raw`\bko (?:(?:rs )?\d\S* (?:rupay )?k[ae] )?bill (?:diya|bheja)\b`,
    String.raw`\b(?:received (?:goods|stock)|(?:goods|stock) received)\b`,
    String.raw`^interest (?:(?:rs )?\d\S* )?from `,
    String.raw`^(?:discounts? (?:(?:given|allowed|received|to|from|of) |(?:rs )?\d)|security deposit\b)`,
    // "Repaired the AC for Bilal 2000" isn't an expense: the work was done for a customer.
    String.raw`^(?:(?:i|we) )?(?:repaired|fixed(?! deposit| asset)|installed|delivered)(?: (?!paid|gave|spent)\S+)+ (?:for|to) (?!(?:(?:the|our|my) )?(?:shop|office|store|rs|\d))`,
    String.raw`\bowes?\b|\b[dl]en[aei]y? (?:hai|hain|tha|the|thi|hen)\b`,
  ].join('|'),
);

/** The name in "rent from Ali 5000" or "rent from HBL 5000". Unless it is an own account, the rent was received, not paid. */
export const comesFrom = (text: string, { operation, settlement }: Command): string | null =>
  operation === 'expense.create' &&
  /^(?:(?:the|an?|shop|office|house) )?(?:rent|commission|fees?) (?:(?:rs )?\d\S* )?from /.test(text)
    ? (settlement?.source_name ?? null)
    : null;

/** What somebody pays for beside goods and services: "for rent", "kiraye ke 5000". */
const OTHER_INCOME =
  /(?<=^|\s)(?:rent|kiray[ae]|کرای[ہےا]|commission|interest|sood|سود|dividends?|donations?|gift|capital|salary|wages|scrap)(?=$|\s)/;
export const isOtherIncome = (text: string): boolean =>
  phrasesOf(clauseOf(text), 'for', 'of').some((words) => OTHER_INCOME.test(words));

/** Whether it isn't clear that money was paid, or which way it went. */
export const leavesOpen = (text: string): boolean =>
  NO_MONEY.test(text) || TO_CHANGE.test(text) || BANK_GAVE.test(text);

/** Words for a debt. Money for one settles what is owed, and is no new expense. */
const OWED = '(?:bills?|invoices?|balance|dues|payments?|khata|udh?a+r|baqaya|install?ments?|qist|hisaa?b)';
const SETTLED = alone(
  `(?:(?:for|against|of|towards|as) )?(?:(?:the|his|her|their|its|my|our|first|second|third|final|old|previous|pending|full|part|partial|outstanding|remaining|due|purana|purane|puri|pura|poor[ai]|pichl[aei]|apn[aei]|(?:last|this) (?:week|month|time)(?:'?s)?|last) )+${OWED}(?: (?:ka|ki|ke|mein|par))?|outstanding(?: of)?|(?:for|against|towards) (?:balance|dues|bills?|invoices?)|baqaya(?: (?:ka|ki|ke|mein))?`,
);
/** "Al Noor ka bill 5000 diya", "paid Al Noor's bill 5000", where Al Noor is a known customer or supplier. */
const OWN_BILL = new RegExp(`(?<=^|\\s)(\\S+_)(?:['’]s?)?( (?:ka|ki|ke))? ${OWED}(?: (?:ka|ki|ke|mein))?(?=\\s|$)`);

/** "Bilal 5000 de gaya", "Bilal 5000 le gaya", "Bilal 5000 wasool" */
const [BROUGHT, TAKEN_ALONG, COLLECTED] = ['degaya', 'uthaya', 'wasool'].map(
  (verb) => new RegExp(String.raw`^(\D+?)(?<! ne| ko| se) ((?:rs )?\d\S*(?: (?:rs|rupay|cash|naqd))*) ${verb}\b`),
) as [RegExp, RegExp, RegExp];

function settling(text: string): string {
  // "Bilal ka khata clear 3500" doesn't say who paid.
  const done = text.replace(/\bclear\b(?! k)/, '');
  const isPaid = done.split(' ').some((word) => VERBS.get(word) === 'pay');
  const isReceived = /\b(?:mil[aei]|aay[aei]|aya|aye|aa|aagay[aei]|wasool|received?)\b/.test(text);
  // "Bilal ka udhaar 900" leaves open which way it went.
  const way = isReceived ? 'se' : isPaid ? 'ko' : '';
  return withFares(text)
    .replace(BROUGHT, '$1 ne $2 diye')
    .replace(COLLECTED, '$1 se $2 wasool')
    .replace(TAKEN_ALONG, '$1 ko $2 diye')
    .replace(/^((?:paid|pay|cleared|settled) )(?:the )?(?:dues|balance|bills?|invoices?|outstanding|account) of /, '$1')
    .replace(/^made (?:an? )?(?=payments?\b)/, '')
    .replace(/^paid in (?=(?:rs )?\d)/, 'deposited ')
    .replace(/^((?:paid|pay|settled|cleared) .+?)['’]s? invoices?\b/, '$1')
    .replace(
      /^(?:i |we )?(?:paid|put) ((?:cash )?(?:rs )?\d\S*(?: cash)?) into (?=(?:the |our |my )?bank\b)/,
      'deposited $1 into ',
    )
    .replace(isReceived ? /(?<=_ )ka (?=cheque|paise|paisay)/ : /^\b$/, 'se ')
    .replace(OWN_BILL, (said, party: string, of?: string) => {
      if (of && !way) return said;
      return of || (isReceived && / payments?$/.test(said)) ? `${party} ${way}` : party;
    })
    .replace(/(?<= ne )(?:bill|khata|udh?a+r)(?: (?:ka|ki|ke|mein))?(?= )/, '')
    .replace(SETTLED, ' ')
    .replace(/\b((?:paid|gave|given)(?: \D+?)?) back(?= (?:(?:rs )?\d|to )|$)/, '$1')
    .replace(/(?<= ko )udh?a+r (?=wapis )/, '')
    .replace(/\b(?:puran[aei]|pichh?l[aei]|ba+qi) (?=(?:rs )?\d)/, '')
    .replace(/\bwapis (?=aay|aya|aye|mil|li)/, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** "Record a receipt of 500 from Bilal" says the same as "received 500 from Bilal". */
const withVerb = (text: string): string =>
  text
    .replace(WALLET_SENT, 'diye')
    .replace(WALLET_NAMED, ' ')
    .replace(/\b(bank|online) transfer (?=kiy[ae]|ki\b|kar|hu)/, '$1 diye ')
    .replace(/\b(bank|online) transfer\b/g, '$1')
    .replace(ORDER, (_, expense?: string) => (expense ? 'spent ' : ''))
    .replace(PAYMENT_CAME, (said, whose: string) => (isPurpose(whose) ? said : `received from ${whose} `))
    .replace(/\b(?:ki )?payments? (?=(?:received|aa|mil|mili|wasool)\b)/, '')
    .replace(/^(\D+?)['’]s payments? (?:was )?made\b/, 'paid $1')
    // "Ali ki payment kar di"
    .replace(/^(\D+?) (?:ka|ki) payments? (?=(?:kar|ki|kiya|hain)\b)/, (said, whose: string) =>
      isPurpose(whose) ? said : `${whose} ko diye `,
    )
    .replace(/\b(?:ka |ki )?payments? (?=kar\b|ki\b|kiya|hain)/, 'diye ')
    .replace(/\b(?:receipt|payment)s?(?: of)?(?= (?:rs )?\d.* from | from )/, 'received')
    .replace(/\b(?:receipt|payment)s?(?: of)?(?= (?:rs )?\d.* to | to )/, 'paid')
    .replace(/\bpayments? of ((?:rs )?\d\S*) made (?=to )/, 'paid $1 ')
    .replace(/\bpayments? in (?=from )/, 'received ')
    .replace(
      /^(?:an? )?(?:((?:advance|cash|cheque) )|(?:recovery|money) )(?=(?:(?:of )?(?:rs )?\d\S* )?from )/,
      'received $1',
    )
    .replace(
      /(?:\b(?:received|got) )?(?:\ban? |\bthe )?\brefund(?:ed)?(?: of)? ((?:rs )?\d\S* )?(?:from|by) (?!(?:(?:the|our|my) )?(?:cash|bank|till|gall[ae]|counter|shop|petty|cheque|card|online)\b|.* to )/,
      'received $1from ',
    )
    .replace(/\bpayment made\b|\bmade (?:an? )?payment\b|\brefund(?:ed)?\b/, 'paid')
    .replace(/\b(?:an? |the )?(?:sum|amount)(?: of)? (?=(?:rs )?\d|paid\b|received\b)/, '')
    .replace(/\bwapis (?:kiy[ae]|kie|ki|kar diy[ae]|diy[ae])\b/, 'diye')
    .replace(/^(?:payments? )?(?:received|recd|rcvd) (?=[^\s\d]+_ )(?!.* (?:from|se) )/, 'received from ')
    .replace(/^(?=(?:rs )?\d\S* from )/, 'received ')
    .replace(/^(?=(?:rs )?\d\S* to )/, 'paid ')
    .replace(/(?<!(?:from|in|by|to|into|of) )petty cash$/, 'from petty cash')
    .replace(/\bm\/s\.? /, '')
    .replace(/ of (?=(?:rs )?\d)/g, ' ');

/** "Ali's payment received 5000", but not "final payment received 5000". */
const PAYMENT_CAME =
  /^(?!(?:full|final|first|second|last|half|part|partial|down|advance|pending|monthly|weekly|new|customer|cash|card|cheque|online|bank)\b)(\D+?)(?:['’]s)? payments? (?:was |has been )?received (?!.*\bfrom )/;

const ORDER =
  /^(?:please |kindly |being )?(?:(?:(?:record|enter|log|note)(?: down| that)?|(?:add|make|create|book|post|write)(?= (?:an? |the |new )?(?:payment|receipt|expense|entry)\b)) (?:an? |the |new )?)?(?:(expenses?)(?: of)? |entry (?:of )?)?/;

// How it was paid

const BANK = alone(
  '(?:(?:by|through|via|from|in|into|to|using) )?(?:(?:my|our|the) )?bank(?: account)?(?: (?:se|mein|ko))?|(?:by )?online|(?:by )?(?:an? )?(?:cheque|check)(?: se| of)?|(?:by|with|on|par) (?:an? |the |my )?(?:(?:debit|credit|bank|company|business) )?card|(?:debit|credit|company|business) card|card (?:se|par)|(?:(?:by|via|through) )?(?:bacs|direct debit|standing order|faster payment|ibft|raast)',
);
const CASH = alone(
  '(?:(?:in|by|from) )?(?:(?:the |my |our )?(?:shop|counter|till) )?(?:cash|naqd|naqad|naqdi)(?: (?:se|mein))?|from (?:the |my |our )?(?:till|gall[ae])|gall[ae] se',
);
/** An expense with one of these words may belong to later months. */
const AHEAD =
  /\b(?:advance|prepaid|prepay|peshgi|saa?l bhar)\b|\bfor (?:the |a |one |whole |full |entire |next |coming )+year\b|سال بھر/;
/** Money that settles no document yet. */
const ON_ACCOUNT = alone('(?:(?:in|as|an?) )*(?:on account|advance|prepaid|prepay|peshgi)');

/** How it was paid, and what is left of the sentence. */
export function methodIn(text: string): { method: WayToPay | 'both' | null; rest: string } {
  if (/\bpetty cash\b/.test(text)) return { method: null, rest: text };
  const withoutBank = text.replace(BANK, ' ');
  const rest = withoutBank.replace(CASH, ' ');
  const [isBank, isCash] = [withoutBank !== text, rest !== withoutBank];
  return { method: isBank && isCash ? 'both' : isBank ? 'bank' : isCash ? 'cash' : null, rest };
}

/** "Bijli aur gas ka bill 16000" is one expense on one account. */
function isOneCost(clause: Clause): boolean {
  const costs = clause.pieces.map(({ words }) => withoutBill(accountWords(words))).filter(Boolean);
  const isAll = (kind: RegExp) => costs.every((words) => kind.test(words));
  return amountIn(clause) !== null && (isAll(UTILITY) || isAll(FEES));
}
const UTILITY = /^(?:electricity|gas|water|internet|phone|mobile)$/;

// Who paid whom

interface Movement {
  operation: 'receipt.create' | 'payment.create' | 'expense.create';
  party?: string;
  /** What it was spent on. */
  cost?: string;
  question?: string | null;
  /** Where it came from or went to, by name. */
  source?: string | undefined;
}

/** A question where the sentence leaves a party or the direction open, null where it tells of no money. */
type Reading = Movement | string | null;

function movementIn(clause: Clause): Reading {
  const [verb] = clause.verbs;
  if (verb === 'receive' || verb === 'take') return received(clause);
  if (verb === 'pay' || verb === 'move' || verb === 'deposit') {
    return subjectsOf(clause).length > 0 ? broughtBy(clause) : paid(clause);
  }
  const costs = [...looseIn(clause), ...phrasesOf(clause, 'for', 'of')].map(withoutBill).filter(Boolean);
  const known = costs.filter((words) => isPurpose(words) && !TOO_LITTLE.test(words));
  const [source] = sourcesIn(clause);
  if (verb === 'spend' || verb === 'buy') {
    if (subjectsOf(clause).length > 0) return ASK_PURPOSE;
    return spent(costs, source, verb === 'buy');
  }
  if (verb || !amountIn(clause)) return null;
  // "Bilal ko 2500 cash" says which way the money went.
  if (phrasesOf(clause, 'to').length === 1 && phrasesOf(clause, 'from', 'before', 'after', 'of').length === 0)
    return paid(clause);
  // Without a verb, only a known kind of cost is read as an expense: "petrol 2000", "gaari ka petrol 2000".
  const isKnown =
    (known.length === 1 || (clause.isJoined && known.length > 0)) &&
    subjectsOf(clause).length === 0 &&
    costs.length - known.length <= phrasesOf(clause, 'of', 'for').length;
  return isKnown ? spent(known, source) : ASK_DIRECTION;
}

/** Who did it. In Urdu only "ne" makes a subject: "kiraya 5000 diya" has none, and neither has "rent paid 5000". */
const subjectsOf = (clause: Clause): string[] => [
  ...phrasesOf(clause, 'ne'),
  ...(clause.isVerbLast ? [] : phrasesOf(clause, 'before').filter((words) => !isPurpose(withoutBill(words)))),
];

/** Phrases without a little word for their role, such as "to" or "ko". */
const looseIn = (clause: Clause): string[] =>
  [
    ...phrasesOf(clause, 'after'),
    ...phrasesOf(clause, 'before').filter((words) => clause.isVerbLast || isPurpose(withoutBill(words))),
    ...clause.pieces.flatMap((piece) => ('number' in piece && piece.words ? [piece.words] : [])),
  ]
    // "Paid Bilal rent 15000"
    .flatMap((words) => words.split(/(?<=_) /));

const sourcesIn = (clause: Clause) => phrasesOf(clause, 'from', 'by').map(withoutBill).filter(Boolean);

/** The account that got the money: "in hbl", but not "at the shop". */
const accountInto = (clause: Clause) => phrasesOf(clause, 'into', 'by').find((words) => !OWN_SHOP.test(words));

function received(clause: Clause): Reading {
  const [payer = '', ...others] = phrasesOf(clause, 'from');
  const odd = [...others, ...subjectsOf(clause), ...looseIn(clause), ...phrasesOf(clause, 'to')];
  const party = partyNamed(payer);
  if (!party || OWN_SHOP.test(payer) || odd.length > 0) return ASK_DIRECTION;
  return { operation: 'receipt.create', party, source: accountInto(clause) };
}

/** "Bilal paid 5000": to the business, unless somebody else is named. */
function broughtBy(clause: Clause): Reading {
  const [payer = '', ...others] = subjectsOf(clause);
  const odd = [...others, ...looseIn(clause), ...phrasesOf(clause, 'to', 'from', 'for', 'of')];
  const party = partyNamed(payer);
  // "Employees paid 5000" may also mean that they were paid.
  if (!party || odd.length > 0 || /^(?:staff|employees?|workers?)$/.test(payer)) return ASK_DIRECTION;
  return { operation: 'receipt.create', party, source: accountInto(clause) };
}

function paid(clause: Clause): Reading {
  const loose = looseIn(clause);
  const [source, ...sources] = sourcesIn(clause);
  const people = [...phrasesOf(clause, 'to'), ...loose.filter((words) => !isPurpose(words))];
  // "Bilal 5000 diye" leaves open who gave.
  if (clause.isVerbLast && phrasesOf(clause, 'before').some((words) => !isPurpose(words))) return ASK_DIRECTION;
  if (people.length > 1 || sources.length > 0) return ASK_ONE;

  const owned = [...phrasesOf(clause, 'of'), ...loose.filter(isPurpose)].map(withoutBill).filter(Boolean);
  const costs = [...phrasesOf(clause, 'for'), ...owned];
  const known = costs.filter(isPurpose);
  // "Ali ko maal ke 5000 diye" pays what is owed to him.
  const isForGoods = people.length === 1 && known.length > 0 && known.every((words) => STOCK.test(words));
  if (known.length > 0 && !isForGoods) {
    const cost = spent(known, source);
    const party = partyNamed(people[0] ?? '');
    return party && cost instanceof Object ? { ...cost, party } : cost;
  }
  // "Bilal ka bill" is owed to him. If the sentence says who got the money, that person was paid, whatever it was for.
  if (owned.length > 0 && !isForGoods && phrasesOf(clause, 'to').length === 0) return ASK_PURPOSE;
  const [person] = people;
  // "Paid Bilal for cement" pays him, whatever it was for.
  if (!person) return spent(costs, source);
  if (WORKER.test(person)) return spent([person], source);
  const party = partyNamed(person);
  return party ? { operation: 'payment.create', party, source } : ASK_PURPOSE;
}

function spent(costs: readonly string[], source: string | undefined, isBought = false): Reading {
  const cost = accountWords(spaced(costs.join(' ')))
    .replace(/\b(?:bills?|the|my|our|an?|of)\b/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/\b(?:salary|salaries|wages?) (?=(?:software|app|slips?|books?|registers?|forms?|files?|system)\b)/, '')
    // Whose salary it is stands in the memo.
    .replace(/^.*\b(salary|salaries|wages)\b.*$/, '$1');
  if (!cost || OWN_MONEY.test(cost)) return ASK_PURPOSE;
  // The business can't pay from the account of a customer or supplier.
  if (source && isKnownParty(source)) return ASK_DIRECTION;
  // "Paid 5000 for cement" may have bought stock, and "for Bilal" is no cost at all.
  const isClear =
    costs.every((words) => isPurpose(words) || WORKER.test(words)) &&
    !DUTY.test(cost) &&
    !STOCK.test(cost) &&
    !(isBought && costs.some((words) => TELEPHONE.test(words)));
  const question = isClear ? null : ASK_COST;
  return { operation: 'expense.create', cost, question, source };
}

/** Once bought, it is no telephone bill. */
const TELEPHONE = /\b(?:mobiles?|(?:tele)?phones?)$/;

const STOCK = /^(?:the )?(?:maal|stock|goods|saa?maa?n|sauda|items?|purchases?)$/;

/** Where money lies is not what it was spent on. */
const DRAWER = 'petty(?: cash)?|gall[ae]y?|till|drawer|savings';
const OWN_MONEY = new RegExp(`^(?:${DRAWER})$`);

/** A tax that was collected from customers is no expense. */
const DUTY = /\b(?:gst|vat)\b|(?<!council |road |property )\btax\b/;

/** "Al Noor's invoice" is not his name. */
const partyNamed = (words: string) => (/\b(?:invoice|khata|balance|worth)\b/.test(words) ? null : personNamed(words));

/** Whether the words say what money was for. "5th installment" doesn't. */
const isPurpose = (words: string) =>
  isCost(words) || FEES.test(words) || (personNamed(words) === null && !isAnybody(words) && !/\d/.test(words));
/** With only an amount beside them, these words don't say what happened. */
const TOO_LITTLE = new RegExp(
  `\\b(?:${DRAWER}|sales?|purchase|stock|items?|maal|deposit|withdraw|bank|interest|commission|income|capital|(?<!council |road |property )tax|i|we|me|us)\\b`,
);

const withoutBill = (words: string) =>
  words
    .replace(/\bbills?\b/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
