/*
 * Proposes a two-line journal entry for one spoken or typed sentence about money, and lists in
 * words what the user still has to settle. The sentence is normalised and its amount taken out.
 * Then owner's money, loans, bank charges and movements with a person are tried, before what
 * remains is read as a payment, transfer or receipt. The readers share one Reading, whose problems
 * array they add to and whose matcher is used again when the two sides are settled. An unknown or
 * ambiguous account never gets a code; it comes back as missing or as a choice.
 */
import { isWayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isLoanAccount, LOAN_ACCOUNT } from '../account-classes.ts';
import type { Phrase } from '../fill-message.ts';
import type { SpokenAccount, SpokenEntry, SpokenSide } from '../voice-entry.ts';
import { type AccountMatch, accountMatch } from './account-match.ts';
import { numbersIn, plainSentence, positive, readAmount, spokenNumbers } from './amounts.ts';
import { takenBy } from './bank-charge.ts';
import { countsThings, withoutSpan } from './counted-things.ts';
import { inWholeMoney, isInRupees, namesOtherCurrency } from './currency-words.ts';
import { folded, inKilos } from './grammar-words.ts';
import { ASK_LENT, isPaidBack, LOANED, readLoan } from './loan-command.ts';
import {
  ASK_DIRECTION,
  ASK_PAID,
  ASK_PRIVATE,
  comesFrom,
  isOtherIncome,
  isUnpaid,
  leavesOpen,
  toldOf,
} from './money-command.ts';
import { DRAWINGS, isForFamily, ownerMoney } from './owner-command.ts';
import { activeVoice, type PersonMovement, personMovement, WORKER } from './person-movement.ts';
import { DOUBTS } from './sentence.ts';
import { withoutDay } from './some-day.ts';
import { readStock } from './stock-command.ts';
import { readTrade } from './trade-command.ts';
import { usualExpense, withFares } from './usual-expenses.ts';
import { accountWords, fromUrdu, isBankOrCash } from './word-order.ts';
import { significant, title, wordsOf } from './words.ts';

/**
 * Reads one sentence about money into a journal entry of two lines: "paid 1000 to Kamrel for stationery from petty cash". It
 * only proposes. An account that the chart lacks is named as missing, one of several that fit is never picked.
 */
export function readEntry(sentence: string, accounts: readonly SpokenAccount[] | null, currency: string): SpokenEntry {
  // An account without a code or a name can't be proposed, so it is dropped before any matching. A
  // null chart counts as empty.
  const chart = (accounts ?? []).filter(({ c, n }) => c && n);
  const { text, isOther } = withoutDay(inWholeMoney(plainSentence(sentence), currency));
  const heard = spokenNumbers(text);
  const spoken = { ...heard, text: withoutSpan(inKilos(heard.text)) };
  // The rest of the reading works on this text in its rearranged word order, while `told` further
  // down keeps the order of the sentence for the readers of instructions.
  const working = fromUrdu(withFares(activeVoice(spoken.text)), chart)
    .replace(/\s+/g, ' ')
    .trim();
  if (!working) return { kind: null, amount: null, problems: ['Say or type the entry first.'] };

  const { raw, amount } = readAmount(` ${working} `);
  const told = withoutSpan(folded(text));
  const isCount = amount !== null && (countsThings(told, amount, currency) || isOnlyGoods(sentence, told));
  const problems: Phrase[] = currencyProblems(spoken.text, currency);
  // Put in front of any currency problem, because the user has to say which number counts before
  // anything else makes sense.
  if (numbersIn(spoken.text).length > 1) problems.unshift(SEVERAL_NUMBERS);
  // Set before the problems about the amount are added. So an amount heard in words is kept and
  // merely has to be checked, while several numbers, a currency problem or a count of things leave
  // it null.
  const isClear = problems.length === 0 && !isCount;
  if (!raw || isCount) problems.push(NO_AMOUNT);
  else if (amount === null) problems.push(['The amount "{words}" is not a positive number.', { words: raw }]);
  else if (spoken.fromWords) {
    problems.push(['Heard "{words}" as {amount}. Check the amount.', { words: spoken.heard, amount }]);
  }
  if (isOther) problems.push('The words name another day. Set the date of the entry.');
  // `head` and `reading` hold the same problems array. What the readers push later therefore
  // appears in the result, and replacing the array instead of adding to it would lose those
  // messages.
  const head = {
    amount: isClear ? amount : null,
    problems,
    amountFromWords: spoken.fromWords,
    heard: spoken.heard,
  };

  const money = chart.filter(isBankOrCash);
  const plain = told.replace(OWN_WORDS, '');
  // `rest` begins and ends with one space. Several patterns rely on it, such as those that start
  // with "^ " or end with " $".
  const reading: Reading = {
    isPrivate: isForFamily(plain),
    sentence,
    chart,
    money,
    problems,
    match: accountMatch(),
    rest: ` ${raw === null ? working : working.replace(raw, ' ')} `.replace(/\s+/g, ' '),
  };
  // These go first because their sentences also contain words like "paid" or "received", and would
  // otherwise be booked as an expense or income.
  const own = fundsIn(plain, reading) ?? paidBack(plain, reading) ?? bankCharge(plain, reading);
  if (own) return { ...head, ...own, problems };
  // A movement found by the person reader is taken as it is. The test for unpaid bills and the
  // readers of instructions are asked only when it finds none.
  const movement = personMovement(spoken.text) ?? (isUnpaid(plain) ? 'unpaid' : toldIn(plain, reading));
  if (movement === 'cost') {
    // An expense told with a word like "transferred" is still money spent, so it goes to `payment`
    // and not to `transfer`.
    return { ...head, ...(kindOf(reading.rest) === 'transfer' ? payment : entryOf)(reading), problems };
  }
  if (movement === 'open' || movement === 'unpaid') {
    // Neither side is proposed while it is open which way the money went or whether it was paid at
    // all.
    const none = { kind: null, debit: null, credit: null, narration: sentence.trim() };
    return { ...head, ...none, problems: [...problems, movement === 'open' ? ASK_DIRECTION : ASK_PAID] };
  }
  // "5000 from HBL" is the business's own money.
  const isOwn =
    movement &&
    (NO_VERB.test(spoken.text) || TRANSFER.test(reading.rest)) &&
    reading.match.find(movement.person, money);
  if (movement && !isOwn) {
    // The amount that the person reader found fills in when none was read above, but not when the
    // sentence has several numbers, a currency problem or a count.
    const amount = isClear ? positive(movement.amount) : null;
    return withPerson(movement, money, { ...head, amount: head.amount ?? amount });
  }
  // Money "to" an account of the business is a transfer. Money "from" one goes by its verb, and
  // without a verb kindOf makes it a payment out of that account.
  return { ...head, ...(isOwn && movement.kind === 'payment' ? transfer(reading) : entryOf(reading)), problems };
}

/** "Sold 500 soap", "30 eggs toot gaye": how many there were doesn't say what they came to. */
function isOnlyGoods(original: string, text: string): boolean {
  const said = { original, text, today: '' };
  const goods = readStock(said) ?? readTrade(said);
  // "Put 50000 capital in cash" only looks like goods that go from one place to another.
  if (!(goods instanceof Object) || goods.operation === 'inventory.transfer') return false;
  // A quantity without a total: in "sold 500 soap" the 500 is the number of pieces, and the entry
  // still needs an amount.
  return !goods.total && goods.lines.some(({ quantity }) => quantity);
}

/**
 * Asks the readers of instructions about sentences that would be mistaken here: money from or to a person, an expense (`cost`)
 * or something that isn't clear (`open`).
 */
function toldIn(text: string, { sentence, rest, money, match }: Reading): PersonMovement | 'open' | 'cost' | null {
  if (LOANED.test(text)) return null;
  // Rent and the like from a customer are income, and pay nothing that they owe.
  if (kindOf(rest) === 'receipt' && isOtherIncome(text)) return null;
  if (leavesOpen(text)) return 'open';
  const said = { original: sentence, text, today: '' };
  const trade = readTrade(said);
  const isReceipt = kindOf(rest) === 'receipt';
  // In "Ali ne 3000 ka maal liya" the goods were sold to him, and "maal aaya" brings no money.
  const isSale = trade instanceof Object && trade.operation === 'sale.create';
  // The verb and the direction contradict each other here: money came in but something was bought,
  // or it seems to go out though goods were sold. The user is asked instead.
  if (isReceipt ? /\bkhareeda\b/.test(text) : isSale || /\bbecha\b/.test(text)) return 'open';
  // The callback tells toldOf whether a name is one of the business's own money accounts, and so
  // no person.
  const told = toldOf(said, (name) => match.find(name, money) !== null);
  if (told && DOUBTS.test(text)) return 'open';
  // "Collected rent from Ali" is clear: the money came in.
  const payer = isReceipt ? nameAfter(rest, PAYER) : '';
  if (told === 'open' && payer) return null;
  // Whoever got 500 on credit is no cost.
  if (!told && /\budh?aa?r\b/.test(text)) return 'open';
  if (!told || told === 'open') return told;
  const { operation, party_name: person, total: amount, payment_method: way } = told;
  const tenant = comesFrom(text, told);
  if (tenant && !match.find(tenant, money)) return 'open';
  if (operation === 'expense.create') return 'cost';
  // Null hands the sentence on to the ordinary reading. That happens too when the person is the
  // one after "from", whom `receipt` finds by itself.
  if (operation !== 'receipt.create' || !person || !amount || person.toLowerCase() === payer) return null;
  return { kind: 'receipt', person, amount, method: isWayToPay(way) ? way : null };
}

/**
 * What the readers of one sentence share. They don't change its text, but they do add to
 * `problems`.
 */
interface Reading {
  /** The whole sentence as it was given, with its capitals. */
  sentence: string;
  /** The sentence without the amount. */
  rest: string;
  /** The money may have been spent on the owner's family. */
  isPrivate: boolean;
  chart: readonly SpokenAccount[];
  money: readonly SpokenAccount[];
  problems: Phrase[];
  /**
   * One matcher for the whole sentence. `among` is given a name and no accounts, so it depends on
   * earlier calls of `find` on the same object; a fresh matcher in `settled` would know nothing of
   * them.
   */
  match: AccountMatch;
}

type Side = 'debit' | 'credit';
type Sides = Required<Pick<SpokenEntry, 'kind' | 'debit' | 'credit' | 'payee' | 'narration'>>;

const SEVERAL_NUMBERS = 'More than one number was heard. Say which is the amount.';
const NO_AMOUNT = 'Say the amount, for example Rs 1000.';

function currencyProblems(text: string, currency: string): Phrase[] {
  // Without a currency for the books there is nothing to compare with, so no problem is raised.
  if (!currency) return [];
  const isOther = namesOtherCurrency(text, currency) || (text.includes('$') && currency !== 'USD');
  const isRupee = /\b(?:rs|rupees?)\b/.test(text) && !isInRupees(currency);
  return [
    ...(isOther ? [OTHER_CURRENCY(currency)] : []),
    ...(isRupee ? ['Your books aren’t in rupees. Say the currency, too.'] : []),
  ];
}

const OTHER_CURRENCY = (currency: string): Phrase => [
  'Your books are in {currency}. Write what it came to in {currency}.',
  { currency },
];

function withPerson(
  { kind, person, method }: PersonMovement,
  money: readonly SpokenAccount[],
  head: Pick<SpokenEntry, 'amount' | 'problems'>,
): SpokenEntry {
  const name = title(person);
  const isReceipt = kind === 'receipt';
  // An account's own way to pay decides if it has one; otherwise the method has to be a word of
  // its name. Without a method no account fits.
  const sources = money.filter(({ m, n }) => method && (m ? m === method : wordsOf(n).includes(method)));
  // Two accounts for the same method leave the side null, since picking either would be a guess.
  const source = sources[0] && sources.length === 1 ? sideOf(sources[0]) : null;
  const khata = isReceipt
    ? '{name} paid you: record it as their payment from their khata (Receive payment / Make payment), so their balance changes. It is not income or an expense.'
    : 'You paid {name}: record it as their payment from their khata (Receive payment / Make payment), so their balance changes. It is not income or an expense.';
  // Just the money side is filled in, the debit for a receipt and the credit for a payment. The
  // other stays null, and the added problem sends the user to the person's khata. The problems are
  // copied here, so later pushes to the shared array wouldn't show.
  return {
    ...head,
    kind,
    payee: name,
    person: name,
    debit: isReceipt ? source : null,
    credit: isReceipt ? null : source,
    narration: `${isReceipt ? 'Received from' : 'Paid to'} ${name}`,
    problems: [...head.problems, [khata, { name }]],
  };
}

/**
 * Fits sentences that begin with the amount and go straight to "from" or "to", such as "rs 5000
 * from hbl".
 */
const NO_VERB = /^(?:(?:rs|pkr) )?(?:\d\S* )?(?:from|to) /;

/** The currency of the amount, and what ends a sentence. */
const OWN_WORDS = /(?<=^|\s)(?:rs|pkr|rupees?|rupay)\s+|[.!?]+$/g;

/** What the owner brings or takes home, and what is borrowed or paid back: none of it is income or a cost. */
function fundsIn(text: string, reading: Reading): Sides | null {
  const own = ownerMoney(text);
  if (own) {
    const { isTaken, method } = own;
    const [name, sub] = isTaken ? [title(DRAWINGS), 'Drawings'] : ['Capital', 'Capital'];
    // If no equity account fits, the proposal is to add "Owner Capital", or the drawings account
    // named in the same way.
    const against = { names: [name, 'Capital'], missing: missing(`Owner ${name}`, 'equity', sub) };
    return funded(reading, !isTaken, method, against, isTaken ? 'Taken by the owner from' : 'Capital brought into');
  }
  const loan = readLoan({ original: reading.sentence, text, today: '' });
  // readLoan may also return a question or null. Both become an empty object here, so `kind` is
  // undefined and the sentence is passed on.
  const { kind, account_name: lender, source_name: place, interest } = (loan instanceof Object && loan.liability) || {};
  if (!kind || kind === 'interest' || interest || STAFF.test(text)) return null;
  const loans = reading.chart.filter(({ k, s, n }) => k === 'liability' && isLoanAccount(s, n));
  // Without a lender the loan account is taken only if the chart has exactly one. With two or more
  // it is reported as missing under the name "Loan".
  const owed = lender ? reading.match.find(lender, loans) : loans.length === 1 ? loans[0] : null;
  const name = owed?.n ?? `${lender ?? ''} Loan`.trim();
  const against = { names: [name], missing: missing(name, 'liability', LOAN_ACCOUNT) };
  return funded(
    reading,
    kind === 'borrow',
    place,
    against,
    kind === 'borrow' ? 'Loan received in' : 'Loan paid back from',
  );
}

/** Money that the business had lent comes back. The person has to choose the account of that loan. */
function paidBack(text: string, reading: Reading): Sides | null {
  if (!isPaidBack(text)) return null;
  // "Paid back by Ali" names the payer after "by", but `receipt` looks for one after "from".
  const sides = receipt({ ...reading, rest: reading.rest.replace(/ by /, ' from ') });
  reading.problems.push(ASK_LENT);
  // Replaces whatever income `receipt` proposed, because the return of lent money earns nothing.
  return { ...sides, credit: { code: '' } };
}

function bankCharge(text: string, reading: Reading): Sides | null {
  const bank = reading.match.find(takenBy(text)?.name ?? '', reading.money, true);
  if (!bank || bank.m === 'cash') return null;
  // The sentence is replaced by a fixed one that `payment` can read. "Bank charges" becomes the
  // purpose and the bank's name the source, so matching and narration need no code of their own.
  return payment({ ...reading, rest: ` paid bank charges from ${bank.n.toLowerCase()} ` });
}

/** A loan to staff is no debt of the business. */
const STAFF = /\b(?:staff|employees?|workers?)\b/;
const LENT = /\b(?:gave|given|lent)\b|^ loan to\b/;

interface Against {
  /** Names for the account against which the money stands, the likeliest first. */
  names: readonly string[];
  missing: SpokenSide;
}

function funded(
  reading: Reading,
  isIn: boolean,
  place: string | null | undefined,
  against: Against,
  action: string,
): Sides {
  const { chart, money, match, problems } = reading;
  const account = place ? match.find(place, money) : null;
  const held = account ? sideOf(account) : place ? missingMoney(place) : { code: '' };
  if (!place) problems.push('Choose the exact source account before saving.');
  // The search stays within the kind that a missing account would have, so a loan can't land on an
  // equity account whose name looks alike.
  const pool = chart.filter(({ k }) => k === against.missing.missing?.kind);
  const known = against.names.map((name) => match.find(name, pool, true)).find(Boolean);
  const other = known ? sideOf(known) : against.missing;
  const narration = `${action} ${nameOf(held) || 'cash or bank'}`;
  // Money that comes in debits the money account and credits capital or the loan. Money that goes
  // out swaps the two: drawings from cash debit the drawings and credit cash.
  const [debit, credit] = isIn ? [held, other] : [other, held];
  return { kind: isIn ? 'receipt' : 'payment', payee: '', narration, ...settled(reading, debit, credit) };
}

const RECEIPT = /\b(?:received?|receipt|got|collected|earned)\b/;
const SPENDING = /\b(?:paid|pay|spent|spend|gave|given)\b/;
/** "Sales tax", "cash sales return", "for sale" and "delivery of sold goods" bring nothing. */
const SOLD =
  /\btakings\b|(?<!\b(?:of|on|for) (?:\S+ )?)\bsold\b|\b(?:bech[aei]y?|farokht)\b|\bcash sales?\b(?! (?:returns?|refunds?|discounts?|tax|commission)\b)|^ (?:(?!for )\S+ )?sales?(?: (?:of|in|by|cash|bank)\b.*)? $/;
const TRANSFER = /\b(?:deposit(?:ed)?|withdr[ae]wn?|transfer(?:red)?|moved?)\b/;
const DEPOSIT =
  /\bdeposit|^ (?:(?:cash|sent) )*to (?:the |my |our )?bank\b|\bput (?:in )?(?:cash )?in(?:to)? (?:the |my )?(?:\S+ )?bank\b/;

/**
 * The order decides sentences with several verbs. "Paid the transfer fee" has both a spending and
 * a transfer word and is a payment. A sentence with no known word counts as a payment as well.
 */
function kindOf(rest: string): NonNullable<SpokenEntry['kind']> {
  if (SPENDING.test(rest)) return 'payment';
  if (TRANSFER.test(rest) || DEPOSIT.test(rest)) return 'transfer';
  return RECEIPT.test(rest) || SOLD.test(rest) ? 'receipt' : 'payment';
}

const entryOf = (reading: Reading): Sides => ({ payment, transfer, receipt })[kindOf(reading.rest)](reading);

// Names

const NAME = String.raw`(?<name>[a-z\u0600-\u06ff][a-z\u0600-\u06ff.' -]*?)`;
const STOPWORDS_AFTER = 'for|as|from|by|through|via|using|out of|on|to|into|with|being|rs|rupees?|pkr';
/**
 * A name stops before one of the given words, a number, punctuation or the end. NAME is lazy, so
 * the first of these ends it.
 */
const endsAt = (words: string) => String.raw`(?=\s(?:${words})\b|\s\d|\s?[,.;]|\s*$)`;
const after = (prepositions: string, skipped: string, ends = `${STOPWORDS_AFTER}|in`) =>
  new RegExp(String.raw`\b(?<word>${prepositions})\s(?:(?:${skipped})\s)?${NAME}${endsAt(ends)}`, 'g');

/**
 * matchAll needs the g flag that `after` sets. It works on a copy of the pattern, so these shared
 * constants carry no position over from one sentence to the next.
 */
const nameAfter = (text: string, phrase: RegExp): string =>
  text.matchAll(phrase).next().value?.groups?.name?.trim() ?? '';

const PERSON = String.raw`mr\.?|ms\.?`;
const PAYEE = after('to', PERSON);
const PAYER = after('from', PERSON);
const PURPOSE = after('for|on|as|towards', 'the|an?');
/**
 * "in" can start a source but doesn't end one, which keeps "from cash in hand" whole. The other
 * patterns use the default, where "in" does end a name.
 */
const SOURCE = after('from|by|through|via|using|out of|in', 'the|my', STOPWORDS_AFTER);
const DESTINATION = after('into|in|to', 'the|my');
const TRANSFER_FROM = after('from', 'the|my', 'to|into|in|for|on|as|by|via|through');
const TRANSFER_TO = after('to|into|in', 'the|my', 'from|for|on|as|by|via|through');

const sideOf = ({ c, n }: SpokenAccount): SpokenSide => ({ code: c, name: n });
/**
 * An empty code marks a side that isn't settled. `missing` says which account, of which kind,
 * would have to be added.
 */
const missing = (name: string, kind: SpokenAccount['k'], sub: string): SpokenSide => ({
  code: '',
  missing: { name, kind, sub },
});
const missingMoney = (name: string) => missing(title(name), 'asset', 'Bank & Cash');
const nameOf = ({ name, missing }: SpokenSide): string => name ?? missing?.name ?? '';
const expenseName = (purpose: string) => title(significant(purpose).join(' '));

// Kinds

function transfer(reading: Reading): Sides {
  const { rest, money, match, problems } = reading;
  const isDeposit = DEPOSIT.test(rest);
  const isWithdrawal = /\bwithdr/.test(rest);
  const has = (word: string) => new RegExp(String.raw`\b${word}\b`).test(rest);
  const cash = has('cash') ? (has('petty cash') ? 'petty cash' : 'cash') : '';
  const bank = has('bank') ? 'bank' : '';
  // Accounts that are named win. Otherwise a deposit goes from cash to bank and a withdrawal from
  // bank to cash, but only if the sentence has that word: "withdrew 5000 from bank" leaves the
  // target empty and gets the question.
  const from = nameAfter(rest, TRANSFER_FROM) || (isDeposit ? cash : isWithdrawal ? bank : '');
  const to = nameAfter(rest, TRANSFER_TO) || (isDeposit ? bank : isWithdrawal ? cash : '');
  const [credit, debit] = [from, to].map((name): SpokenSide => {
    // The strict search goes first, so that a looser fit can't displace it.
    const account = match.find(name, money, true) ?? match.find(name, money);
    return account ? sideOf(account) : name ? missingMoney(name) : { code: '' };
  }) as [SpokenSide, SpokenSide];
  if (!from || !to) {
    // The first test on the code matters: two sides without an account both have an empty code and
    // aren't the same account.
    problems.push('Say which account the money moved from and to, for example "from cash to bank".');
  } else if (debit.code && debit.code === credit.code) {
    problems.push('The money has to move between two different accounts.');
  }
  const [source, target] = [nameOf(credit), nameOf(debit)];
  const narration = isDeposit
    ? `${source} deposited in ${target}`
    : `${isWithdrawal ? 'Withdrawn' : 'Transfer'} from ${source} to ${target}`;
  return { kind: 'transfer', payee: '', narration, ...settled(reading, debit, credit) };
}

const COMMAND =
  /^\s*(?:please )?(?:book|record|add|enter|post|make|create|new|log|write)\b(?: (?:an?|the|new)\b)?(?: (?:expenses?|payment|receipt|entry|journal|voucher)\b)?/;
const FILLER =
  /\b(?:amount|cash paid|paid|pay|paying|spent|spend|gave|given|payment|bills?|charges|please|today|for|on|as|towards|the|an?|i|we|rs|rupees?|pkr)\b/g;

function payment(reading: Reading): Sides {
  const { sentence, chart, isPrivate, match, problems } = reading;
  const source = sourceOf(reading);
  const credit = source.account ? sideOf(source.account) : source.name ? missingMoney(source.name) : { code: '' };
  if (!source.name) problems.push('Choose the exact source account before saving.');

  // The source has to go before the payee and the purpose are looked for, or the account that paid
  // would be read as what the money was for.
  let rest = reading.rest.replace(source.phrase, ' ').replace(/\b(?:in|by|from) cash\b/g, ' ');
  rest = rest.replace(/\bcash\s*$/, ' ');
  const named = nameAfter(rest, PAYEE);
  // "5000 to charity"
  const isCost = WORKER.test(named);
  // After "to" there may be a cost and not a person. Then the payee stays empty, and the "to" is
  // dropped below so that the word is left over as the purpose.
  const payee = isCost
    ? ''
    : title(named) ||
      namedInCapitals(sentence, (name) => match.find(name, chart) === null && !WORKER.test(name.toLowerCase()));
  if (isCost) rest = rest.replace(` to ${named}`, ` ${named}`);
  if (payee) rest = withoutPayee(rest, payee.toLowerCase());

  rest = rest.replace(/\s+/g, ' ').replace(COMMAND, ' ');
  const stated = [...rest.matchAll(PURPOSE)].map(({ groups }) => groups?.name?.trim() ?? '');
  const leftover = rest.replace(FILLER, ' ').replace(/\s+/g, ' ').trim();
  // A purpose after "for", "on", "as" or "towards" goes first, then whatever is left without the
  // filler words. Either has to contain a significant word.
  const purpose = [stated.find((name) => !/^(?:amount|paid)\b/.test(name)) ?? '', leftover].find(
    (words) => significant(words).length > 0,
  );
  const others = chart.filter((account) => !isBankOrCash(account) && account.k !== 'revenue');
  const expenses = others.filter(({ k }) => k === 'expense');
  const likely = DUTY.test(purpose ?? '') ? others : expenses;
  // From the surest to the widest: bank charges by name, the purpose as said, its account words,
  // the usual expense for it, and last the accounts that aren't expenses. If several accounts fit
  // the purpose, the usual expense is skipped, because it would hide a choice that is the user's.
  const account =
    purpose &&
    (match.find(BANK_CHARGES.exec(rest)?.[0] ?? '', expenses) ??
      match.find(purpose, likely) ??
      match.find(accountWords(purpose), likely) ??
      (match.among(purpose) ? null : match.find(usualExpense(accountWords(purpose))?.name ?? '', likely)) ??
      match.find(purpose, others));
  // "Loan" in the purpose counts as lending when no account fits or the verb says that money was
  // given. Otherwise it may be the name of an account that was found.
  const isLent =
    /\b(?:lent|borrowed)\b/.test(reading.rest) || (LOANED.test(purpose ?? '') && (!account || LENT.test(reading.rest)));
  const head = account
    ? sideOf(account)
    : purpose && missing(`${expenseName(purpose)} Expense`, 'expense', 'Operating Expense');
  // For lent or possibly private money the debit stays blank even if an account was found, and the
  // user is asked.
  const debit = (!isLent && !isPrivate && head) || { code: '' };
  if (isLent) problems.push(ASK_LENT);
  if (isPrivate) problems.push(ASK_PRIVATE);
  if (!purpose) problems.push('Say what the money was for, for example "for entertainment".');

  const isCash = /cash/i.test(nameOf(credit));
  // For cash the narration already begins with "Cash paid", so the source isn't named a second
  // time.
  const [to, from] = [payee && ` to ${payee}`, isCash || !source.name ? '' : ` from ${nameOf(credit) || source.name}`];
  const narration = `${isCash ? 'Cash paid' : 'Paid'}${to} as ${(nameOf(debit) || 'expense').toLowerCase()}${from}`;
  return { kind: 'payment', payee, narration, ...settled(reading, debit, credit) };
}

/** A tax is hardly ever an expense, and several accounts may be meant. */
const DUTY = /^(?:sales |income )?tax$/;

const BANK_CHARGES = /\bbank (?:charges?|fees?)\b/;
/**
 * These ways to pay name no account, but the money leaves a bank, so an account that fits "bank"
 * is looked for.
 */
const BY_BANK = /^(?:cheque|bank transfer|online(?: transfer)?)$/;

interface Source {
  name: string;
  account: SpokenAccount | null;
  /** The words to take out of the sentence, because they only name the source. */
  phrase: string;
}

function sourceOf({ rest, money, match }: Reading): Source {
  for (const { 0: phrase, groups } of rest.matchAll(SOURCE)) {
    const name = groups?.name?.trim() ?? '';
    const account = match.find(name, money, true) ?? (BY_BANK.test(name) ? match.find('bank', money, true) : null);
    const isMoney = /\b(?:cash|bank|wallet|jazzcash|easypaisa|till)\b/.test(name);
    // After "from", "by" or "using" even an unknown name is taken as the source and later reported
    // as missing. After "in" it has to be an account or a word for money, since "in" often
    // introduces something else.
    if (account || isMoney || groups?.word !== 'in')
      return { name: name.replace(/\b(?:account|a\/c)\b/g, '').trim(), account, phrase };
  }
  const wallet = /\b(?:wallet|card|jazzcash|easypaisa)\b/.exec(rest)?.[0];
  if (wallet) return { name: wallet, account: null, phrase: '' };
  const words = wordsOf(rest);
  const named = money
    .map((account) => ({ account, own: significant(account.n) }))
    .sort((one, other) => other.own.length - one.own.length)
    .find(({ own }) => own.length > 0 && own.every((word) => words.includes(word)))?.account;
  // If the chart has no petty cash account, it is reported as missing instead of being booked
  // against plain cash.
  if (/\bpetty cash\b/.test(rest) && !/petty/i.test(named?.n ?? '')) {
    return { name: 'petty cash', account: null, phrase: 'petty cash' };
  }
  if (named) return { name: named.n.toLowerCase(), account: named, phrase: named.n.toLowerCase() };
  const name = moneyWord(rest);
  // "Bank charges" say what it was for, too.
  const phrase = BANK_CHARGES.test(rest) ? '' : name;
  return { name, account: match.find(name, money, true), phrase };
}

const moneyWord = (rest: string): string => ['bank', 'cash'].find((word) => wordsOf(rest).includes(word)) ?? '';

/** "Paid Kamrel Khan 500 …": the names behind the verb, unless they are an account or the "Rs" of the amount. */
function namedInCapitals(sentence: string, isNoAccount: (name: string) => boolean): string {
  // Works on the sentence as it was given, because capitals are the only sign of a name here. It
  // takes one or two capitalised words, after an optional "Mr" or "Ms".
  const name =
    /\b(?:[Pp]aid|[Pp]ay|[Gg]ave|[Gg]iven)\s+(?!(?:Rs|Rupees?)\b)((?:M[rs]\.?\s+)?[A-Z][a-z]*(?:\s+(?!Rs\b)[A-Z][a-z]*)?)(?![A-Za-z])/.exec(
      sentence,
    )?.[1] ?? '';
  return name && isNoAccount(name) ? title(name) : '';
}

function withoutPayee(rest: string, payee: string): string {
  // Of the characters a payee can have here, only the dot is special in a pattern, so it alone is
  // escaped. The lookahead keeps "ali" from matching inside "alina".
  const at = rest.search(new RegExp(String.raw`(?<=\s)${payee.replaceAll('.', String.raw`\.`)}(?![a-z\u0600-\u06ff])`));
  if (at < 0) return rest;
  return `${rest.slice(0, at).replace(/\b(?:to )?(?:m[rs]\.? )?$/, '')} ${rest.slice(at + payee.length)}`;
}

function receipt(reading: Reading): Sides {
  const { rest, chart, money, match, problems } = reading;
  const place = nameAfter(rest, DESTINATION);
  // "Sold rice to Ali"
  const isBuyer = SOLD.test(rest) && !moneyWord(place) && !match.find(place, money);
  const named = (isBuyer ? '' : place) || moneyWord(rest);
  const target = match.find(named, money);
  const debit = target ? sideOf(target) : named ? missingMoney(named) : { code: '' };
  const payee = title(nameAfter(rest, PAYER) || (isBuyer ? nameAfter(rest, PAYEE) : ''));
  const said = nameAfter(rest, PURPOSE);
  // "Sold it for 5000 cash"
  const purpose = /^(?:cash|bank)$/.test(said) ? '' : said;
  const isLent = LOANED.test(purpose);
  const income = match.find(
    purpose,
    chart.filter(({ k }) => k === 'revenue'),
  );
  // An unknown purpose proposes a new income account, so "consulting" becomes "Consulting Income".
  // Lent money or no purpose leaves the side blank.
  const credit = income
    ? sideOf(income)
    : significant(purpose).length > 0 && !isLent
      ? missing(`${expenseName(purpose)} Income`, 'revenue', 'Other Income')
      : { code: '' };
  if (isLent) problems.push(ASK_LENT);
  else if (!nameOf(credit)) problems.push('Say what the money was received for, for example "for repair service".');
  const isCash = /cash/i.test(debit.name ?? '');
  const from = payee && ` from ${payee}`;
  const narration = `${isCash ? 'Cash received' : 'Received'}${from} as ${(nameOf(credit) || 'income').toLowerCase()}`;
  return { kind: 'receipt', payee, narration, ...settled(reading, debit, credit) };
}

/** A name that fits several accounts, or none, becomes a question. */
function settled({ match, problems }: Reading, debit: SpokenSide, credit: SpokenSide): Record<Side, SpokenSide> {
  const settle = (side: SpokenSide, line: Side): SpokenSide => {
    const name = side.missing?.name;
    // Sides with an account, and blank ones, pass unchanged. Their questions were added where they
    // arose.
    if (!name) return side;
    // Several fits come back as `ambiguous`, and the proposal of a new account is dropped. Without
    // any fit the missing account stays on the side, so it can still be added.
    const names = match.among(name);
    if (!names) {
      problems.push([`Your chart has no "{name}" account for the ${line} line.`, { name }]);
      return side;
    }
    problems.push([`Choose the exact ${line} account: {names}`, { names: names.join(', ') }]);
    return { code: '', ambiguous: names };
  };
  return { debit: settle(debit, 'debit'), credit: settle(credit, 'credit') };
}
