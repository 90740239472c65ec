/*
 * Tries a fixed chain of readers on one sentence and takes the first answer that isn't null. An
 * answer is either a command or a string to show to the user, and a string ends the chain just as
 * a command does. Journal entries and parties are read before the imported readers. The route and
 * product patterns come last, because many of them look for a few words anywhere in the text and
 * would otherwise catch sentences meant for a more exact reader.
 */
import { readBookkeeping } from './bookkeeping-command.ts';
import { asGiven, nameGiven } from './clause.ts';
import { blankCommand, blankCommandLine, type Command } from './command.ts';
import { BEHIND, VERBS } from './grammar-words.ts';
import { readLoan } from './loan-command.ts';
import { readOwner } from './owner-command.ts';
import { readPayroll } from './payroll-command.ts';
import { PARTY_WORDS } from './person-movement.ts';
import { readDelivery, readProduction } from './production-command.ts';
import { type Answer, ASK_ONE, documentsIn, type Sentence } from './sentence.ts';
import { readStaffExpense } from './staff-expense-command.ts';
import type { Operation } from './workflows.ts';

const ASK_NAME = 'Say the name, for example "add customer Bilal Traders".';
const ASK_EVEN = 'Debits and credits must come to the same amount.';

/** New customers and suppliers, journal entries, and the work for which another page is opened. */
export const readOther = (sentence: Sentence): Answer =>
  readJournal(sentence) ??
  readParty(sentence) ??
  readOwner(sentence) ??
  readBookkeeping(sentence) ??
  readPayroll(sentence) ??
  readStaffExpense(sentence) ??
  readLoan(sentence) ??
  readProduction(sentence) ??
  readDelivery(sentence) ??
  readRoute(sentence) ??
  readList(sentence);

// "Debit rent 5000 credit cash 5000"

const ENTRY =
  /\b(debit|dr|credit|cr)\b:? (.+?)(?: (?:by |with |for |rs )?(\d[\d,]*(?:\.\d+)?))?(?=[\s,;]*(?:(?:and |aur )?(?:debit|dr|credit|cr)\b|$))/g;

/**
 * Once both sides are named, this no longer returns null: a sentence that doesn't fit gets the
 * question, and no later reader sees it.
 */
function readJournal({ text }: Sentence): Answer {
  if (!/\b(?:debit|dr)\b/.test(text) || !/\b(?:credit|cr)\b/.test(text)) return null;
  // matchAll works on a copy of the global pattern, so no search position is carried over to the
  // next sentence.
  const said = [...text.matchAll(ENTRY)].map(([, side = '', name = '', amount]) => ({
    isDebit: side.startsWith('d'),
    name: name.trim(),
    amount: amount?.replaceAll(',', ''),
  }));
  // Amounts are compared as text without commas, so "5,000" and "5000" count as one. A side
  // without an amount adds nothing: "debit rent credit cash 5000" leaves one amount, which then
  // holds for both sides.
  const amounts = new Set(said.flatMap(({ amount }) => amount ?? []));
  const [total] = amounts;
  // Just one debit and one credit are accepted, both with a letter in the name. "Debit rent 5000
  // credit cash 4000" leaves two amounts and is asked about, as is an entry with no amount.
  if (
    said.length !== 2 ||
    said.some(({ name }) => !/\p{L}/u.test(name)) ||
    said[0]?.isDebit === said[1]?.isDebit ||
    amounts.size > 1 ||
    !total
  )
    return ASK_EVEN;
  const lines = said.map(({ isDebit, name }) => ({
    ...blankCommandLine(),
    account_name: name,
    ...(isDebit ? { debit: total } : { credit: total }),
  }));
  return { ...blankCommand('journal.create'), total, lines };
}

// Customers and suppliers

/** "Naye customer ne 500 diye" tells of money. */
const WHO = `(?<who>${PARTY_WORDS})(?! (?:${[...BEHIND.keys()].join('|')}) )`;
const ORDER = '(?:add|create|make|register|open|save|new|nay[ai]|nai|banao)';
const ARTICLE = '(?:(?:an?|the|please|ek|aik) )*';
/**
 * After a digit, "do" and "diye" aren't dropped as closing words, because there they may belong to
 * an amount.
 */
const DONE = '(?: (?:add|create|banao|bana do|karo|kar do|karein|karain|hain|(?<!\\d )(?:do|diye)))*';
/**
 * Needs a space in front and at least ten characters from first to last digit, spaces and hyphens
 * included, so a plain amount of nine digits isn't taken for a phone.
 */
const PHONE = /(?:,? (?:phone|mobile|mob|contact|cell)?(?: (?:number|no\.?))?:? ?)(\+?\d[\d -]{8,}\d)\b/;

/**
 * The first shape is for "add customer Bilal Traders", the second for the name in front, as in
 * "Bilal naam ka customer banao". In the first the name may be absent, so that readParty can ask
 * for it.
 */
const ADDED = [
  new RegExp(
    `^(?:${ARTICLE}${ORDER} )+${ARTICLE}${WHO}(?: account)?(?: (?:named?|called|naam))?(?:[: ]+(?<name>.*?))?${DONE}$`,
  ),
  new RegExp(`^(?<name>.+?) (?:naam|name) (?:ka|ki) (?:${ARTICLE}${ORDER} )*${ARTICLE}${WHO}${DONE}$`),
];
const CHANGED = new RegExp(
  `^(?:please )?(?<how>update|edit|change|archive|delete|remove) (?:the )?${WHO} (?<name>.+)$`,
);

/**
 * The words count between spaces or at the ends, so a name like "Withers" passes.
 */
const MORE =
  /[,;]|(?<=^|\s)(?:with|opening|balance|owes?|limit|email|(?:and|aur) (?:add|create|new|naya|customer|supplier|vendor))(?=$|\s)/;
/**
 * A digit alone may be part of a name. Together with a verb it tells of money: "Ali 500 degaya".
 */
const isMore = (name: string): boolean =>
  MORE.test(name) || (/\d/.test(name) && name.split(' ').some((word) => VERBS.has(word) || word === 'degaya'));

/**
 * The phone is cut out before the shapes are tried; otherwise it would end up in the name.
 */
function readParty({ original, text }: Sentence): Answer {
  const plain = text.replace(PHONE, '');
  const phone = PHONE.exec(text)?.[1];
  const added = ADDED.map((words) => words.exec(plain)?.groups).find(Boolean);
  const changed = CHANGED.exec(plain)?.groups;
  const { who = '', name = '', how = '' } = added ?? changed ?? {};
  // "Add Bilal phone 0300 …" leaves open what he is.
  if (!who) return phone && /^(?:please )?(?:add|create|new|nay[ai]|update|change|save)\b/.test(text) ? ASK_NAME : null;
  if (!/\p{L}/u.test(name)) return ASK_NAME;
  // "Add customer Ali and received 500 from Ali" says two things.
  if (isMore(name)) return ASK_ONE;
  const kind = /supplier|vendor/.test(who) ? 'supplier' : 'customer';
  // "how" is filled by CHANGED alone, so an empty one means a new party. "Delete" and "remove"
  // also lead to archiving.
  const action = !how ? 'create' : /archive|delete|remove/.test(how) ? 'archive' : 'update';
  return {
    ...blankCommand(`${kind}.${action}`),
    party_name: nameGiven(original, name.trim()),
    ...(phone && { contacts: { phone } }),
  };
}

// Goods and prices

const ON_PRODUCTS = 'Products and their prices are entered under "Products and services".';
const LISTED =
  /^(?:please )?(?:(?:add|create|make|new|nay[ai]|nai) (?:an? |new |ek |nay[ai] )*(?:product|item)\b|(?:change|update|set|edit|increase|decrease|raise|reduce) .*\b(?:price|rate)\b)/;

const readList = ({ text }: Sentence): string | null => (LISTED.test(text) ? ON_PRODUCTS : null);

// Work that has a page of its own

const ROUTES: readonly (readonly [Operation, RegExp])[] = [
  ['period.close', /\bclose\b.*\b(?:period|month|year|books)\b/],
  ['period.lock', /\block\b.*\b(?:period|month|year|books)\b/],
  ['bank.reconcile', /\breconcil/],
  ['sale.reverse', /\b(?:reverse|void|correct)\b.*\b(?:sale|invoice)\b/],
  ['purchase.reverse', /\b(?:reverse|void|correct)\b.*\b(?:purchase|bill)\b/],
  ['inventory.transferreverse', /\breverse\b.*\bstock transfer\b/],
  ['inventory.reverse', /\breverse\b.*\bstock\b/],
  ['bank.reverse', /\breverse\b.*\b(?:bank|transfer|deposit|withdrawal)\b/],
  ['journal.correct', /\bcorrect\b.*\b(?:journal|entry|voucher)\b/],
  ['journal.reverse', /\breverse\b.*\b(?:journal|entry|voucher)\b/],
  ['purchase.return', /\breturn(?:ed)?\b.*\b(?:bill|purchase|to supplier)\b/],
  ['sale.return', /\breturn(?:ed)?\b.*\b(?:invoice|sale|from customer)\b/],
  ['invoice.create', /^(?:please )?(?:make|create|new|write|prepare) (?:an? |new )?invoice$/],
  ['administration.access', /\b(?:users?|permissions?|staff access)\b/],
  ['inventory.opening', /\bopening stock\b/],
  ['manufacturing.produce', /^(?:produce|manufacture|start production)\b/],
];

function readRoute({ original, text }: Sentence): Command | null {
  // The first row that matches wins, so narrow rows must stand above wide ones. "Reverse stock
  // transfer" fits the rows for stock transfer, stock and bank, and gets the first.
  const operation = ROUTES.find(([, words]) => words.test(text))?.[0];
  if (!operation) return null;
  // "Correct journal J-1"
  const [reference = /(?<=\s)[a-z]+-\d[\w/-]*$/.exec(text)?.[0]] = documentsIn(text).references;
  return { ...blankCommand(operation), reference: reference ? asGiven(original, reference) : null };
}
