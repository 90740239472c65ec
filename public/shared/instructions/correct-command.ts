import type { Phrase } from '../fill-message.ts';
import { numbersIn, plainSentence, positive, spokenNumbers } from './amounts.ts';
import { asGiven } from './clause.ts';
import type { Command } from './command.ts';
import { namedDays } from './days.ts';
import { priceOfOne } from './goods-lines.ts';
import type { CommandReview, Selections } from './review.ts';
import { documentsIn } from './sentence.ts';
import { alone } from './words.ts';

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

  const figures = spokenNumbers(rest).text;
  const right = figures.replace(OLD_AMOUNT, ' ').trim();
  if (ABOUT_AMOUNT.test(figures) || ONLY_AMOUNT.test(right)) {
    const amount = exactAmount(right);
    if (!amount) return { error: ASK_AMOUNT };
    applied.push(setAmount(command, amount, exactAmount(OLD_AMOUNT.exec(figures)?.[0] ?? '')));
  }

  // Money between own accounts has none.
  const way = draft.review.workflow.adapter === 'bankmove' ? undefined : wayIn(text);
  if (way && way === command.payment_method) {
    applied.push(way === 'bank' ? 'already by bank' : 'already in cash');
  } else if (way && references.length === 0) {
    command.payment_method = way;
    if (command.settlement) command.settlement = { method: way, source_name: null };
    // The account was chosen for the other way.
    delete selections[draft.review.workflow.adapter === 'payment' ? 'line:0' : 'payment'];
    applied.push(way === 'bank' ? 'paid by bank' : 'paid in cash');
  }

  if (references.length > 0) {
    const document = documentCalled(references, draft.review);
    if ('error' in document) return document;
    selections.document = document.id;
    applied.push(['against {reference}', { reference: document.reference }]);
  } else if (/\b(?:on account|advance)\b/.test(text)) {
    selections.document = 'on_account';
    applied.push('kept on account');
  }

  if (DAY_WORDS.test(text) || (days.length > 0 && references.length === 0)) {
    const [date, ...others] = days;
    if (!date || others.length > 0) return { error: ASK_DAY };
    command.date = date;
    applied.push(['dated {date}', { date }]);
  }
  return applied.length > 0 ? { command, selections, applied } : { error: NOT_UNDERSTOOD };
}

/** The one figure of a text, as exact decimal text; null where there is none above zero, or several. */
export function exactAmount(text: string): string | null {
  const figures = spokenNumbers(plainSentence(text)).text;
  const [figure, ...others] = numbersIn(figures);
  return !figure || others.length > 0 || /-\s*\d/.test(figures) ? null : positive(figure);
}

const ASK_AMOUNT = 'Say the corrected amount as a figure, for example "change amount to 12,000".';
const ASK_NAME = 'Say the corrected name, for example "naam Quvan hai".';
const ASK_DAY = 'Say the corrected date, for example "change date to yesterday" or 2026-10-20.';
const NOT_UNDERSTOOD =
  'That correction was not understood. Try "change amount to 12,000", "not cash, bank transfer", "allocate against invoice 105" or "change date to yesterday".';

/** One spelling for the little words, in Latin letters. Names stay as they are. */
const SPELLINGS = [
  ['رقم|rakam', 'raqam'],
  ['نہیں|نہ|nahin|nai', 'nahi'],
  ['تھا|تھے|تھی', 'tha'],
  ['ہے|ہیں', 'hai'],
  ['کر (?:دیں|دو|دیجئے|دیجیے)|کریں|کرو|kar (?:do|dein|den)|kardo', 'karo'],
  ['نام', 'naam'],
  ['تاریخ|tareekh|tarikh', 'date'],
  ['نقدی?|کیش|naqa?d', 'cash'],
  ['بینک|online', 'bank'],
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

/** Of goods it may be the price of one: "100 nahi 90" where they were sold at 100 each. */
function setAmount(command: Command, amount: string, old: string | null): Phrase {
  const priced = command.lines.filter(({ unit_price: price }) => price);
  const [line, ...others] = priced.filter(({ unit_price: price }) => price === old);
  if (line && others.length === 0 && command.total !== old) {
    line.unit_price = amount;
    return ['price {amount}', { amount }];
  }
  command.total = amount;
  const [only] = priced;
  if (only && command.lines.length === 1) only.unit_price = priceOfOne(amount, only.quantity);
  return ['amount {amount}', { amount }];
}

// Names

const NAMES = [
  /\b(?:naam|name) (?:(?:is|to|hai) )?(.+?)(?: (?:hai|tha|he|karo))*$/,
  /^(.+?) (?:tha|hai),? .+ nahi$/,
  /^.* nahi, ?(.+?)(?: (?:tha|hai))?$/,
  /^not .*, ?(?:it (?:is|was) )?(.+)$/,
];
const NOT_A_NAME =
  /\d|\b(?:cash|bank|transfer|amount|raqam|total|date|kal|aaj|today|yesterday|invoice|bill|advance|account)\b/;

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

function wayIn(text: string): 'cash' | 'bank' | undefined {
  const [, before, behind] = /\bnot (?:by |in )?(cash|bank)\b|\b(cash|bank) nahi\b/.exec(text) ?? [];
  const wrong = before ?? behind;
  if (wrong) return wrong === 'cash' ? 'bank' : 'cash';
  const [isBank, isCash] = [/\bbank\b/.test(text), /\bcash\b/.test(text)];
  if (isBank === isCash) return undefined;
  if (isBank) return 'bank';
  return /\bamount\b/.test(text) ? undefined : 'cash';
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
