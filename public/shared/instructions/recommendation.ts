/*
 * Turns a spoken or typed sentence into a proposed entry: a kind, a debit and a credit account, a
 * party, and the list of problems that the person still has to settle. The supplied parser gives
 * the amount and candidate accounts, while word lists over a normalised copy of the sentence
 * decide the kind. The kind comes first, because the type of party, the accounts that are allowed
 * and the wording of the problems follow from it. Nothing is saved here; a side or party that
 * fails its check becomes null, and a problem asks for it.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { Phrase } from '../fill-message.ts';
import type { SpokenAccount, SpokenEntry } from '../voice-entry.ts';
import type { NamedParty, ProposedAccount, VoiceDirectory, VoiceRecommendation } from '../voice-services.ts';
import { plainSentence } from './amounts.ts';
import { takenBy } from './bank-charge.ts';
import { folded } from './grammar-words.ts';
import { LOANED } from './loan-command.ts';
import { ASK_DIRECTION } from './money-command.ts';
import { ENTER_GOODS } from './read-entry.ts';
import { withoutDay } from './some-day.ts';
import { readTrade } from './trade-command.ts';

/**
 * Which accounts and which party of the book a sentence means. An account must have the right type for its line, and of several
 * parties none is chosen. Tax, advances and other days than today are left to the server.
 */
export function recommendEntry(
  text: string,
  { accounts, parties, currency, parse }: VoiceDirectory,
): VoiceRecommendation {
  // Inactive accounts are dropped before parsing, so neither the parser nor the lookups by code
  // below can propose one.
  const chart = accounts.filter(({ active }) => active);
  const read = (words: string) => parse(words, chart.map(spokenAccount), currency);
  const entry = read(text);
  // "… against invoice 22" is no account.
  const [plain] = text.split(/\sagainst\s/i);
  // Only the accounts come from the shortened text. The amount, kind and narration still come from
  // the whole sentence, and without "against" the first reading is used again.
  const { debit, credit } = plain === text ? entry : read(plain ?? text);

  const phrase = wordsIn(text);
  const named = partiesIn(phrase, parties);
  const kind = kindOf({ phrase, entry, isNamed: named.length > 0, debit: accountOf(chart, debit) });
  const type = kind === 'payment' || kind === 'purchase' ? 'supplier' : 'customer';
  const matches = named.filter((party) => party.type === type);
  // "Ali received 5000 cash" leaves open who paid.
  const isOpen = !entry.kind && (kind === 'receipt' || kind === 'payment');
  // The count is over both types. If a customer and a supplier are both called "Ali", named has
  // two entries and no party is chosen, though matches still offers the one of the right type.
  const party = named.length === 1 && !isOpen ? (matches[0] ?? null) : null;
  const sides = checked(kind, accountOf(chart, debit), accountOf(chart, credit), (code) => accountOf(chart, { code }));
  const [debitRole, creditRole] = ROLES[kind];
  const requiresOnline = isForServer(text, phrase, kind);
  const provisional = kind === 'sale' || kind === 'purchase';

  // Once the amount is clear, the parser's own problems are dropped and the list is built anew
  // from the checks below.
  const isClear = entry.amount || entry.problems.includes(ENTER_GOODS);
  const problems: Phrase[] = isClear
    ? []
    : [...entry.problems, ['Confirm one exact positive amount in {currency}.', { currency }]];
  if (isOpen && entry.amount) problems.push(ASK_DIRECTION);
  // Wages that are paid ahead are no expense, so no account would be right.
  const isNone = kind === 'expense' && !entry.kind && entry.amount !== null;
  // The parser's problems were left out above because there is an amount. They are the explanation
  // here, in place of a request for accounts.
  if (isNone) problems.push(...entry.problems);
  if (!(isNone || sides.debit)) problems.push(`Choose or add: ${debitRole}.`);
  if (!(isNone || sides.credit)) problems.push(`Choose or add: ${creditRole}.`);
  if (provisional || kind === 'receipt' || kind === 'payment') {
    problems.push(
      party
        ? ['Confirm {name} and whether this settles a balance or is an advance.', { name: party.name }]
        : `Choose the ${type}: a similar name may be somebody else.`,
    );
  }
  if (provisional) problems.push(NEEDS_ITEMS);
  // Compares codes, so money moved from an account to itself is refused as well as a transfer with
  // a missing side.
  const isMoved = sides.debit && sides.credit && sides.debit.code !== sides.credit.code;
  if (kind === 'transfer' && !isMoved) problems.push('Choose two different cash or bank accounts.');
  if (requiresOnline) problems.push(NEEDS_SERVER);
  return {
    text,
    kind,
    amount: entry.amount ?? null,
    currency,
    party,
    matches,
    ...sides,
    debitRole,
    creditRole,
    problems,
    narration: entry.narration || text,
    provisional,
    requiresOnline,
    documents: [],
    selectedDocument: null,
  };
}

type Kind = VoiceRecommendation['kind'];
type Account = ProposedAccount | null;

export const NEEDS_ITEMS = 'Choose the goods, how many, and the tax in the form.';
const NEEDS_SERVER = 'Tax, money paid ahead and other dates need the internet. Your words are kept.';

/** What the debit and the credit line must be. */
const ROLES: Readonly<Record<Kind, readonly [debit: string, credit: string]>> = {
  expense: ['Expense / destination', 'Cash / bank source'],
  transfer: ['Expense / destination', 'Cash / bank source'],
  income: ['Cash / bank destination', 'Income account'],
  receipt: ['Cash / bank destination', 'Accounts Receivable'],
  payment: ['Accounts Payable', 'Cash / bank source'],
  sale: ['Accounts Receivable', 'Sales income (tax/items required)'],
  purchase: ['Inventory / expense (actual items required)', 'Accounts Payable'],
};

/**
 * Sentences and party names both pass through this, so they can be compared: "Al-Noor" becomes "al
 * noor". Marks are kept because Urdu vowel signs are part of the word. Commas are lost, too, and
 * "5,000" becomes "5 000", so no amount may be read from the result.
 */
const wordsIn = (text: string): string =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

// Accounts

const isMoney = (account: Account): account is ProposedAccount => account?.money === true && !account.isControl;

function spokenAccount(account: ProposedAccount): SpokenAccount {
  const type = account.type.toLowerCase();
  const k = (type === 'income' ? 'revenue' : type) as SpokenAccount['k'];
  // Uses the same test as the check of the proposed sides, so a control account goes to the parser
  // as "unverified" even when it is flagged as money.
  const isSource = isMoney(account);
  const { code: c, name: n, moneyKind, isUsual: u = false } = account;
  return { c, n, k, s: isSource ? 'Bank & Cash' : '', m: isSource ? moneyKind : 'unverified', u };
}

/**
 * Gives null for a missing side, an empty code and a code that the chart lacks.
 */
const accountOf = (chart: readonly ProposedAccount[], side: { code: string } | null | undefined): Account =>
  (side?.code && chart.find(({ code }) => code === side.code)) || null;

/** Receivables (1100), payables (2000) and sales (4000) are fixed. Any other account must be of the right type. */
function checked(kind: Kind, debit: Account, credit: Account, coded: (code: string) => Account) {
  const money = (account: Account) => (isMoney(account) ? account : null);
  const ofType = (account: Account, types: RegExp) =>
    account && types.test(account.type) && !account.isControl ? account : null;
  if (kind === 'receipt') return { debit: money(debit), credit: coded(AccountCode.AccountsReceivable) };
  if (kind === 'payment') return { debit: coded(AccountCode.AccountsPayable), credit: money(credit) };
  if (kind === 'sale') return { debit: coded(AccountCode.AccountsReceivable), credit: coded(AccountCode.SalesRevenue) };
  // The debit is left empty whatever the parser found, so a purchase always asks for that account.
  if (kind === 'purchase') return { debit: null, credit: coded(AccountCode.AccountsPayable) };
  if (kind === 'transfer') return { debit: money(debit), credit: money(credit) };
  if (kind === 'expense') return { debit: ofType(debit, /^(?:expense|equity)$/i), credit: money(credit) };
  return { debit: money(debit), credit: ofType(credit, /^(?:revenue|income|equity)$/i) };
}

// Parties

/** The parties whose names are in the phrase. A short name inside a longer one doesn't count. */
function partiesIn(phrase: string, parties: readonly NamedParty[]): NamedParty[] {
  // The spaces at both ends make names match as whole words: "ali" is not found in "khalid".
  let rest = ` ${phrase} `;
  const named = new Map<string, NamedParty[]>();
  for (const party of parties) {
    const name = ` ${wordsIn(party.name)} `;
    if (name.trim() && rest.includes(name)) named.set(name, [...(named.get(name) ?? []), party]);
  }
  return [...named]
    .sort(([one], [other]) => other.length - one.length)
    .flatMap(([name, own]) => {
      // Needs the longest names first. In "paid 500 to ali traders", "ali traders" is found and
      // replaced by "|", so a party called "ali" no longer matches. wordsIn removes that sign from
      // names, so none can match across the gap.
      const isMeant = rest.includes(name);
      rest = rest.replaceAll(name, ' | ');
      return isMeant ? own : [];
    });
}

// What it is about

const oneOf = (words: string) => {
  // Compares whole words, so an entry of two words in a list could never match.
  const known = new Set(words.split(/\s+/));
  return (phrase: string) => phrase.split(' ').some((word) => known.has(word));
};

const sells = oneOf('sold sale sales bechi becha beche bechay farokht بیچا بیچے بیچی فروخت');
const buys = oneOf(
  'purchased purchase bought khareedi kharidi khareeda kharida khareede kharide خریدی خریدا خریدے خریدیں',
);
/** "Kamrel se 10 bori 5000 mein li", "kamrel se 10 bori li 5000 ki". */
const TAKES_GOODS = [
  /^\S.* (?:se|سے) \d+ .+ \d+ (?:mein|men|میں) (?:(?:udhaar|udhar|ادھار) )?(?:li|liye|liya|لی|لیے|لیا)$/,
  /^\S.* (?:se|سے) \d+ .+ (?:li|liye|liya) \d+ (?:ki|ka|ke|mein|men)$/,
];
const paysWages = oneOf('salary salaries tankhwah tankhah wages mazdoori تنخواہ اجرت');
const namesCost = oneOf(
  `rent kiraya electricity bijli utilities gas water pani paani internet fuel petrol diesel chai marammat safai rickshaw
کرایہ بجلی پیٹرول چائے مرمت صفائی`,
);
const namesParty = oneOf('supplier customer');
const namesDocument = oneOf('invoice bill balance');
/**
 * "Bill" is missing here on purpose of the rule for running costs: "paid 500 to Ali for the
 * electricity bill" can stay an expense, while "invoice" points to a debt.
 */
const isAboutDebt = oneOf('supplier customer invoice balance');
const needsServer = oneOf(
  'tax gst vat withholding advance prepayment yesterday tomorrow kal guzishta parson پیشگی ٹیکس گزشتہ کل پرسوں',
);

const TRADES: Readonly<Record<string, Kind | undefined>> = { 'sale.create': 'sale', 'purchase.create': 'purchase' };

interface Said {
  phrase: string;
  entry: SpokenEntry;
  isNamed: boolean;
  debit: Account;
}

/**
 * The first match wins, so the order matters: words of trade outrank a receipt or transfer found
 * by the parser, and wages outrank a named person.
 */
function kindOf({ phrase, entry, isNamed, debit }: Said): Kind {
  const isReceipt = entry.kind === 'receipt';
  // "Ali bought goods on credit" is a sale to him.
  const said = folded(phrase);
  const trade = takenBy(said) ? null : readTrade({ original: phrase, text: said, today: '' });
  // A question in words or no answer leaves this undefined, as does any operation outside TRADES.
  // The word lists then decide.
  const traded = trade instanceof Object ? TRADES[trade.operation] : undefined;
  if (traded) return traded;
  if (sells(phrase)) return 'sale';
  if (buys(phrase) || TAKES_GOODS.some((shape) => shape.test(phrase))) return 'purchase';
  if (entry.kind === 'transfer') return 'transfer';
  const isCost = paysWages(phrase) || /^expense$/i.test(debit?.type ?? '') || namesCost(phrase);
  const isRunning = isCost && /(?:^| )(?:for|on) \S/.test(phrase) && !isAboutDebt(phrase);
  // "Paid Ali 500 for rent" is an expense although Ali is a known party. With "received" it goes
  // on to the party check below.
  if ((paysWages(phrase) || isRunning) && !isReceipt) return 'expense';
  // "Electricity bill 8500" names a cost, so its "bill" does not make it a payment to a supplier;
  // "paid invoice 22" does become one.
  const isWithParty = entry.person || isNamed || namesParty(phrase) || (!isCost && namesDocument(phrase));
  if (isWithParty) return isReceipt ? 'receipt' : 'payment';
  return isReceipt ? 'income' : 'expense';
}

function isForServer(text: string, phrase: string, kind: Kind): boolean {
  // Takes the text as given, because the phrase has lost the punctuation that a date may need.
  const isDated = withoutDay(plainSentence(text)).isOther;
  // A loan doesn't pay what somebody owes.
  const isLoan = (kind === 'receipt' || kind === 'payment') && (LOANED.test(phrase) || oneOf('borrowed lent')(phrase));
  return isDated || isLoan || needsServer(phrase) || (kind !== 'transfer' && oneOf('deposit')(phrase));
}
