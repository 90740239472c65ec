import type { Phrase } from '../fill-message.ts';
import { isUnread, numbersIn, plainSentence, positive, spokenNumbers } from './amounts.ts';
import { asGiven } from './clause.ts';
import type { Command } from './command.ts';
import { namesPart } from './currency-words.ts';
import { lacksYear, namedDays } from './days.ts';
import { priceOfOne } from './goods-lines.ts';
import type { CommandReview, Selections } from './review.ts';
import { documentsIn } from './sentence.ts';
import { alone } from './words.ts';
import type { Adapter } from './workflows.ts';

interface Corrected {
  readonly command: Command;
  readonly selections: Selections;
}

/** A draft that has not been posted, as the person sees it. */
export interface DraftToCorrect extends Corrected {
  readonly review: Pick<CommandReview, 'workflow' | 'open_documents'>;
  /** YYYY-MM-DD, in the business's time zone. */
  readonly today: string;
}

/** `applied` says in a few words what has changed. */
export type Correction = { readonly error: Phrase } | (Corrected & { readonly applied: readonly Phrase[] });

/**
 * Puts a draft right in the person's own words: "1500 nahi 2000", "naam Quvan hai", "not cash, bank transfer", "invoice 105
 * mein dalo", "kal ki date". Changes all of what was said, or nothing.
 */
export function applyCommandCorrection(said: string, draft: DraftToCorrect): Correction {
  const text = simplified(said);
  if (!text) return { error: 'Say or type the correction.' };
  const name = 'party_name' in draft.command && nameIn(text);
  if (name) return named(asGiven(said, name), draft);

  const { text: undated, days } = namedDays(text, draft.today);
  const { references, rest } = documentsIn(undated);
  const command = structuredClone(draft.command);
  const selections = { ...draft.selections };
  const applied: Phrase[] = [];

  const { adapter } = draft.review.workflow;
  const figures = spokenNumbers(rest).text;
  const right = figures.replace(OLD_AMOUNT, ' ').trim();
  if (ABOUT_AMOUNT.test(figures) || ONLY_AMOUNT.test(right.replace(WAY, ' ').replace(/\s+/g, ' ').trim())) {
    const amount = exactAmount(right);
    const change = amount && setAmount(command, amount, exactAmount(OLD_AMOUNT.exec(figures)?.[0] ?? ''));
    if (!change) return { error: ASK_AMOUNT };
    applied.push(change);
  } else if (/\d/.test(figures)) {
    return { error: NOT_UNDERSTOOD };
  }

  // A transfer between own accounts has no way of payment.
  const way = adapter === 'bankmove' ? undefined : wayIn(text, OWED.has(adapter));
  if (way && way === command.payment_method) {
    applied.push(WAYS[way].already);
  } else if (way && references.length === 0) {
    payBy(command, way);
    // The chosen account belongs to the old way of payment.
    delete selections[adapter === 'payment' ? 'line:0' : 'payment'];
    applied.push(WAYS[way].now);
  }

  if (references.length > 0) {
    const document = documentCalled(references, draft.review);
    if ('error' in document) return document;
    selections.document = document.id;
    applied.push(['against {reference}', { reference: document.reference }]);
  } else if (adapter === 'payment' && /\b(?:on account|advance)\b/.test(text)) {
    selections.document = 'on_account';
    applied.push('kept on account');
  }

  if (DAY_WORDS.test(text) || (days.length > 0 && references.length === 0)) {
    const [date, ...others] = days;
    if (!date || others.length > 0 || lacksYear(text, date, draft.today)) return { error: ASK_DAY };
    command.date = date;
    applied.push(['dated {date}', { date }]);
  }
  return applied.length > 0 ? { command, selections, applied } : { error: NOT_UNDERSTOOD };
}

/** The one figure of a text, as exact decimal text; null where there is none above zero, or several. */
export function exactAmount(text: string): string | null {
  const figures = spokenNumbers(plainSentence(text)).text;
  const [figure, ...others] = numbersIn(figures);
  return !figure || others.length > 0 || namesPart(figures) || isUnread(figures) || /-\s*\d/.test(figures)
    ? null
    : positive(figure);
}

const ASK_AMOUNT = 'Say the corrected amount as a figure, for example "change amount to 12,000".';
const ASK_NAME = 'Say the corrected name, for example "naam Quvan hai".';
const ASK_DAY = 'Say the corrected date, for example "change date to yesterday" or 2026-10-20.';
const NOT_UNDERSTOOD =
  'That correction was not understood. Try "change amount to 12,000", "not cash, bank transfer", "allocate against invoice 105" or "change date to yesterday".';

/** One spelling for the little words, in Latin letters. Names stay as they are. */
const SPELLINGS = [
  ['رقم|rakam', 'raqam'],
  ['نہیں|نہ|nahin|nai|k[ie] (?:jag[ah]+|bajaye?)|کی جگہ|کے بجائے', 'nahi'],
  ['تھا|تھے|تھی', 'tha'],
  ['ہے|ہیں', 'hai'],
  ['کر (?:دیں|دو|دیجئے|دیجیے)|کریں|کرو|kar (?:do|dein|den)|kardo', 'karo'],
  ['نام', 'naam'],
  ['تاریخ|tareekh|tarikh', 'date'],
  ['نقدی?|کیش|naqa?d', 'cash'],
  ['بینک|online|cheque|(?:credit |debit )?card', 'bank'],
  ['ادھار|udh?a+r', 'credit'],
  ['انوائس', 'invoice'],
  ['بل', 'bill'],
].map(([words = '', means = '']) => [alone(words), means] as const);

const simplified = (said: string): string =>
  SPELLINGS.reduce(
    (text, [words, means]) => text.replace(words, means),
    plainSentence(said.replaceAll('،', ', ')).replace(/[.!?؟۔\s]+$/, ''),
  );

// Amounts

const FIGURE = String.raw`\d[\d,.]*`;
/** "1500 nahi 2000", "not 1500, 2000", "from 1500 to 2000", "2000 not 1500": the old amount beside the right one. */
const OLD_AMOUNT = new RegExp(
  String.raw`^.*?${FIGURE} nahi\b,?(?=.*\d)|\b(?:not|from) ${FIGURE}(?=\D.*\d)|(?<=\d\D*)\bnot ${FIGURE}$`,
);
const ONLY_AMOUNT = new RegExp(
  `^(?:(?:nahi|no),? )?(?:it (?:is|was|should be) )?(?:rs\\.? )?${FIGURE}(?: (?:karo|hai|tha|the|thay|thi|hain|rupay|rupaye|rupees|rs))*$`,
);

const ABOUT_AMOUNT = /\b(?:amount|raqam|total)\b|^(?:change|make|set) (?:it )?(?:to )?\d/;

/**
 * Changes the figure that was `old`: the total, or the price or quantity of a line, as in "100 nahi 90" for goods at 100 each.
 * Undefined where `old` fits none of them, or several.
 */
function setAmount(command: Command, amount: string, old: string | null): Phrase | undefined {
  const priced = command.lines.filter(({ unit_price: price }) => price);
  const counted = command.lines.filter(({ quantity }) => quantity);
  if (old && counted.length > 0 && !isSame(command.total, old)) {
    const prices = priced.filter(({ unit_price: price }) => isSame(price, old));
    const counts = counted.filter(({ quantity }) => isSame(quantity, old));
    const [line, ...others] = [...prices, ...counts];
    if (others.length > 0) return undefined;
    if (line && prices.length > 0) {
      line.unit_price = amount;
      return ['price {amount}', { amount }];
    }
    if (line) {
      line.quantity = (line.quantity ?? '').replace(COUNT, amount);
      return ['quantity {amount}', { amount }];
    }
    const [one, ...more] = priced;
    if (!one || more.length > 0 || !isSame(priceOfOne(old, one.quantity), one.unit_price)) return undefined;
  }
  command.total = amount;
  const [only] = priced;
  if (only && command.lines.length === 1) only.unit_price = priceOfOne(amount, only.quantity);
  return ['amount {amount}', { amount }];
}

const isSame = (one: string | null, other: string | null) => {
  const [first, second] = [one, other].map((said) => said && COUNT.exec(said)?.[0].replaceAll(',', ''));
  return Boolean(first && second) && Number(first) === Number(second);
};

/** The number in a quantity. The unit behind it is kept. */
const COUNT = /^[\d.,]+/;

// Names

const NAMES = [
  /\b(?:naam|name) (?:(?:is|to|hai) )?(.+?)(?: (?:hai|tha|he|karo))*$/,
  /^(.+?) (?:tha|hai),? .+ nahi$/,
  /^.* nahi, ?(.+?)(?: (?:tha|hai))?$/,
  /^not .*, ?(?:it (?:is|was) )?(.+)$/,
];
const NOT_A_NAME =
  /\d|\b(?:cash|bank|credit|transfer|amount|raqam|total|date|kal|aaj|today|yesterday|invoice|bill|advance|account)\b/;

function nameIn(text: string): string | undefined {
  if (NOT_A_NAME.test(text)) return undefined;
  return NAMES.map((shape) => shape.exec(text)?.[1]).find(Boolean);
}

/** The new name is matched against the actual records again. */
function named(name: string, draft: DraftToCorrect): Correction {
  if (!/\p{L}/u.test(name) || name.length > 80) return { error: ASK_NAME };
  const { entity: _, document: __, ...selections } = draft.selections;
  return { command: { ...draft.command, party_name: name }, selections, applied: [['name {name}', { name }]] };
}

// The way of payment, the document and the day

const WAYS = {
  cash: { now: 'paid in cash', already: 'already in cash' },
  bank: { now: 'paid by bank', already: 'already by bank' },
  credit: { now: 'on credit', already: 'already on credit' },
} as const;
type Way = keyof typeof WAYS;

const WAY = /,? ?(?:\b(?:by|in|on|from|not|paid) )*\b(?:cash|bank|credit)\b(?: (?:transfer|account|se|mein|nahi))*,?/g;
const DENIED = /\bnot (?:by |in |on )?(cash|bank|credit)\b|\b(cash|bank|credit)(?: mein| se)? nahi\b/g;
/** The drafts that may be on credit. */
const OWED: ReadonlySet<Adapter> = new Set(['sale', 'purchase', 'expense']);

/** "Not cash, credit": what is denied doesn't count, and without another word cash and bank stand for each other. */
function wayIn(text: string, mayOwe: boolean): Way | undefined {
  const words = mayOwe ? text.replace(/\bon account\b/, 'credit') : text;
  const denied = [...words.matchAll(DENIED)].map(([, before, behind]) => before ?? behind);
  const [way, ...others] = (['cash', 'bank', 'credit'] as const).filter((one) =>
    new RegExp(`\\b${one}\\b`).test(words.replace(DENIED, ' ')),
  );
  if (others.length > 0 || (way === 'credit' && !mayOwe)) return undefined;
  if (way) return way === 'cash' && denied.length === 0 && /\bamount\b/.test(text) ? undefined : way;
  const [wrong, ...more] = denied;
  if (more.length > 0 || !wrong || wrong === 'credit') return undefined;
  return wrong === 'cash' ? 'bank' : 'cash';
}

function payBy(command: Command, way: Way): void {
  command.payment_method = way;
  if (way !== 'credit') {
    if (command.settlement) command.settlement = { method: way, source_name: null };
    return;
  }
  command.settlement = null;
  if (command.paid) command.paid = null;
  if (command.payments) command.payments = [];
}

const DAY_WORDS = /\b(?:date|din)\b/;

/** "Invoice 105" is INV-000105, if no other ends so. */
function documentCalled(references: readonly string[], { open_documents: open = [] }: DraftToCorrect['review']) {
  const said = references.join(', ');
  const exact = open.filter(({ reference }) => reference?.toLowerCase() === said);
  const likely = open.filter(({ reference }) => reference && /\d/.test(said) && numberOf(reference) === numberOf(said));
  const [document, ...others] = exact.length > 0 ? exact : likely;
  if (document && others.length === 0) return document;
  const all = open.map(({ reference }) => reference).join(', ');
  const error: Phrase = all
    ? ['No open document {said} for this party. Open: {all}.', { said, all }]
    : 'This party has no open document to allocate against.';
  return { error };
}

const numberOf = (reference: string) => /0*(\d+)\D*$/.exec(reference)?.[1];
