import { exponentOf } from '../../../packages/shared/currency.ts';
import { inWholeMoney, isUnread, NUMBER, plainSentence } from './amounts.ts';
import { withoutLife } from './asset-command.ts';
import { takenBy } from './bank-charge.ts';
import { readBooking } from './booking-command.ts';
import { asGiven, clauseOf } from './clause.ts';
import { blankCommand, type Command } from './command.ts';
import { withoutCountedMoney } from './counted-money.ts';
import { countsThings, withoutSpan } from './counted-things.ts';
import { isInRupees, moneyWords, namesOtherCurrency } from './currency-words.ts';
import { lacksYear, namedDays } from './days.ts';
import { folded } from './grammar-words.ts';
import { readJob } from './job-command.ts';
import { type KnownNames, withKnownNames } from './known-names.ts';
import { ASK_COST, ASK_DIRECTION, comesFrom, isOtherIncome, readMoney } from './money-command.ts';
import { withoutOldDebts } from './opening-command.ts';
import { readOther } from './other-command.ts';
import { readAgreement } from './payroll-command.ts';
import { readQuestion } from './question-command.ts';
import { readReturn } from './return-command.ts';
import { type Answer, ASK_AMOUNT, DOUBTS, documentsIn, type Sentence } from './sentence.ts';
import { someDayIn, withoutPeriod } from './some-day.ts';
import { readStock } from './stock-command.ts';
import { readTrade } from './trade-command.ts';
import { ASK_ACCOUNTS } from './transfer-command.ts';
import { accountWords } from './word-order.ts';
import { alone, spaced } from './words.ts';

/**
 * What a sentence in English, Urdu or Roman Urdu asks for. The command has the names that the person used: the server finds the
 * records for them later. A sentence that can be read in two ways, or not at all, gives a question for the person instead.
 */
export type InstructionReading = { command: Command; question?: never } | { question: string; command?: never };

export interface ReadingDay {
  /** YYYY-MM-DD, in the business's time zone. */
  today: string;
  /** The currency of the book, in capitals. */
  currency: string;
  /** The time zone of the business, for the times of appointments. */
  timezone?: string;
  /** Names that the text may hold. Without them one such as "Rafiq Transport" can look like a cost. */
  names?: KnownNames;
  /** Whether the business has a bank account of that name, and knows nobody who is called so. */
  isOwnBank?: (name: string) => boolean;
  /** Whether a customer or supplier may be called so, also in part. */
  isParty?: (name: string) => boolean;
  /** Whether all who may be called so are suppliers to whom nothing is owed. */
  isPaidUp?: (name: string) => boolean;
}

const UNKNOWN =
  'This instruction is not understood. Say who, what and how much, for example "received 5000 from Bilal", or use the screen for it.';
const NOT_DONE =
  'Only what has happened can be recorded. Say it without "not", "or" and "will", for example "paid 5000 to Bilal".';
const NO_DAY = 'Say one day that has come already, for example "yesterday" or "20 december".';
const ASK_YEAR = 'Say the year, too, for example "5 january 2027".';
const ASK_INVOICE =
  'Say which invoice that pays, for example "received 5000 from Bilal for invoice 105". Enter other income under Journal.';
const ONE_DOCUMENT = 'Name one document at a time.';
const OTHER_CURRENCY = 'That is not the currency of this book. Write what it came to in the book’s own currency.';
const ASK_OWED =
  'Choose whether this is an expense of now, or pays what you owed them already. What you sold is entered as a sale.';
const ASK_SOLD =
  'Choose whether this is an expense. If you sold it, say "sold"; if you bought it to sell it, say "bought".';
const ASK_WHOM = 'Say the name itself: "him" or "them" may be anybody.';
const SCALE_UNCLEAR = 'Write the amount in full, for example 5000.';

export function readInstruction(text: string, day: ReadingDay): InstructionReading {
  const original = text.replace(/["“”]/g, ' ').trim();
  const known = day.names ? withKnownNames(original, day.names) : original;
  const said = inWholeMoney(plainSentence(known, day.currency), day.currency);
  const plain = said.replace(/(?:(?<=\d)\.|:)(?=\s)/g, ' ').replace(/[.۔!?؟\s]+$/, '');
  if (!plain) return { question: 'Say or type the entry first.' };
  if (plain.search(SOMEBODY) >= 0) return { question: ASK_WHOM };
  const question = readQuestion(plain, original, day.today);
  if (question) return { command: question };
  const answer = readAhead(said, original, day) ?? readStatement(plain, original, day) ?? UNKNOWN;
  // The person's own words become the memo of the entry.
  return typeof answer === 'string' ? { question: answer } : { command: { ...answer, memo: answer.memo ?? original } };
}

/** Appointments, jobs and agreements with staff, which may lie ahead. All other sentences must tell what has happened. */
function readAhead(said: string, original: string, { today, currency, timezone = 'UTC' }: ReadingDay): Answer {
  const sentence: Sentence = { original, text: said.replace(/[.۔!?؟\s]+$/, ''), today };
  const answer =
    readBooking(sentence, timezone) ??
    withoutCountedMoney(sentence.text, currency, (text) => readJob({ ...sentence, text })) ??
    readAgreement({ ...sentence, text: folded(sentence.text).replace(ownMoney(currency), '') });
  return answer && isOtherCurrency(folded(sentence.text), currency) ? OTHER_CURRENCY : answer;
}

function readStatement(plain: string, original: string, day: ReadingDay): Answer {
  const { today, currency, names, isOwnBank = () => false, isParty = () => false, isPaidUp = () => false } = day;
  const { text: undated, days } = namedDays(plain, today);
  const priced = folded(undated);
  if (isOtherCurrency(priced, currency)) return OTHER_CURRENCY;
  const [, note] = NOTED.exec(priced) ?? [];
  const withoutMoney = (words: string) =>
    words.replace(ownMoney(currency), '').replace(NOTED, ' ').replace(/\s+/g, ' ').trim();
  const text = withoutMoney(priced);
  if (DOUBTS.test(withoutOldDebts(withoutLife(text)))) return NOT_DONE;
  if (/\d k\b/.test(text) || UNEVEN.test(text) || isUnread(text)) return SCALE_UNCLEAR;
  const [date = null] = days;
  if (days.length > 1 || (days.length === 1 && (date === null || date > today))) return NO_DAY;
  if (date && lacksYear(plain, date, today)) return ASK_YEAR;

  const taken = takenBy(text);
  if (taken && (/\S bank$/.test(taken.name) || isOwnBank(taken.name))) {
    const settlement = { method: 'bank', source_name: asGiven(original, taken.name) } as const;
    return { ...blankCommand('bank.charge'), date, total: taken.amount, settlement };
  }
  // "Ali ne 500 kaat liye" means that he paid 500 less.
  if (taken?.isDeducted && taken.name !== 'bank') return ASK_DIRECTION;

  const { references } = documentsOf(text);
  if (references.length > 1) return ONE_DOCUMENT;
  const [reference] = references.map((number) => asGiven(original, number));
  const goods = names?.goods.map((name) => name.toLowerCase()) ?? [];
  const answer = withoutCountedMoney(priced, currency, (words) =>
    readEvent({ original, text: withoutMoney(words), today, goods, assets: names?.assets }),
  );
  if (!answer || typeof answer === 'string') return answer;
  // "5.000" may be 5 or 5000.
  const amounts = [answer.total, ...answer.lines.map(({ unit_price }) => unit_price)];
  if (amounts.some((amount) => (amount?.split('.')[1]?.length ?? 0) > exponentOf(currency))) return SCALE_UNCLEAR;
  const isGoods = answer.lines.some(({ quantity }) => quantity);
  if (answer.total && !isGoods && countsThings(priced, answer.total, currency)) return ASK_AMOUNT;
  const payer = comesFrom(text, answer);
  if (payer && !isOwnBank(payer)) return ASK_DIRECTION;
  const isSettled = answer.operation === 'receipt.create' || answer.operation === 'payment.create';
  // In "paid rent this month" the month is what the rent was for. In "received 5000 from Noor this month" it is the time.
  const timed = answer.operation === 'expense.create' ? withoutPeriod(text) : text;
  if (ON_A_DAY.test(answer.operation) && !answer.date && someDayIn(timed)) return NO_DAY;
  if (answer.operation === 'receipt.create' && !reference && isOtherIncome(text)) return ASK_INVOICE;
  const isSpent = answer.operation === 'expense.create';
  const taker = answer.party_name ?? '';
  const isWithParty = isSpentOn(answer) && (KNOWN_PARTY.test(text) || (taker !== '' && isParty(taker)));
  if (isWithParty && !taker) return ASK_DIRECTION;
  const cost = answer.lines[0]?.account_name;
  // "Tea 300" may be what was sold or bought to sell; "paid tea 300" is a cost.
  const [verb] = clauseOf(text).verbs;
  const isForSale = isSpent && (!verb || verb === 'buy') && goods.some((name) => accountWords(name) === cost);
  const isOpen = isWithParty && !isPaidUp(taker);
  const doubt = isForSale ? (verb ? ASK_COST : ASK_SOLD) : isOpen && ASK_OWED;
  // "5000 from HBL Bank" is the business's own money.
  if (isSettled && isOwnBank(answer.party_name ?? '')) return ASK_ACCOUNTS;
  // "Paid rent 45000 HBL", "HBL bank charges 250"
  const isPaidFrom =
    /^(?:expense\.create|bank\.charge)$/.test(answer.operation) &&
    !answer.settlement?.source_name &&
    (answer.payment_method ?? 'bank') === 'bank';
  const bank = isPaidFrom && text.split(' ').find((word) => /^(?!bank$)[^\d]{3,}$/.test(word) && isOwnBank(word));
  const isCharge = bank && cost === `${bank} charges`;
  return {
    ...answer,
    // Whoever is on no list has only taken the money.
    ...(isSpent && !isWithParty && { party_name: null }),
    ...(doubt && { question: answer.question ?? doubt }),
    ...(bank && { payment_method: 'bank', settlement: { method: 'bank', source_name: asGiven(original, bank) } }),
    ...(isCharge && { operation: 'bank.charge' }),
    lines: isCharge
      ? []
      : answer.lines.map((line) => ({ ...line, account_name: line.account_name && spaced(line.account_name) })),
    // "For november" is a day, too.
    date: date ?? answer.date,
    ...(note && { reference: asGiven(original, note) }),
    ...(reference && (isSettled ? { payment: { document_reference: reference } } : { reference })),
  };
}

const readEvent = (whole: Sentence): Answer => {
  const sentence = { ...whole, text: documentsOf(whole.text).rest };
  return (
    readReturn(whole) ??
    readOther(whole) ??
    readStock(sentence) ??
    readTrade(sentence) ??
    readMoney({ ...sentence, text: withoutSpan(sentence.text) })
  );
};

/** "Bijli ka bill 8500" names no document: without that number no amount would be left. */
function documentsOf(text: string): ReturnType<typeof documentsIn> {
  const documents = documentsIn(text);
  return /\d/.test(documents.rest) ? documents : { references: [], rest: text };
}

const SOMEBODY = alone(
  'him|them|he|she|they|her(?= (?:rs |pkr )?\\d|$)|(?:us|un|is|in) ?(?:ko|ne|se)|usay|unhon ?ne|unhein|inhein|اس نے|اس کو|اسے|اس سے|ان کو|ان سے|انہیں|انہوں نے',
);

const ON_A_DAY = /^(?:receipt|payment|expense|sale|purchase|bank|journal|inventory|liability|customer\.refund)\b/;
/** Whether it is an expense. Salaries don't count: their names are looked up in the list of staff. */
const isSpentOn = ({ operation, lines }: Command) =>
  operation === 'expense.create' && !/salary|wages/.test(lines[0]?.account_name ?? '');
/** A known customer or supplier. Beside one, the words for an expense may say what was sold, or what they were paid for. */
const KNOWN_PARTY = /(?<=^|\s)[^\s_]\S*_(?=$|[\s,'’])/;

/** The bank's number for a payment: "ref 12345", "cheque no 445566". The word "cheque" itself stays in the sentence. */
const NOTED =
  /(?<=^|\s)(?:(?:with )?(?:ref(?:erence)?|txn|trx|transaction|slip)\.?(?: (?:no\.?|number|id))?|(?<=cheque )(?:no\.?|number)|(?<=cheque )#) ?[:#]? ?([a-z]*-?\d[\w/-]*)(?=$|[\s,])/;

/** "5,00" may be 500 or 5. */
const UNEVEN = new RegExp(String.raw`(?<=^|\s)(?!${NUMBER}(?:$|\s|,(?:\s|$)))\d[\d.]*,[\d.,]*\d`);

/** Takes out the words for the business's own currency, which an amount doesn't need. */
const ownMoney = (currency: string) => {
  const words = [currency.toLowerCase(), moneyWords(currency)].filter(Boolean).join('|');
  return new RegExp(String.raw`(?<=^|\s)(?:${words})(?:\s+|$|(?=\d))`, 'g');
};

function isOtherCurrency(text: string, currency: string): boolean {
  const isRupee = /\b(?:rs|rupees?|rupay)\b/.test(text) && !isInRupees(currency);
  return isRupee || namesOtherCurrency(text, currency);
}
