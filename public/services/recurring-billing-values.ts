/*
 * Reads recurring schedules out of server answers, builds request lines from typed input, and
 * confirms that a saved schedule has the terms that were sent. Reading runs through tables of
 * field checks that share one message: a list row needs the schedule fields, a detail those first
 * and its terms after. Confirmation reduces the lines of both sides to comparable strings, so
 * spelling of decimals and order of lines don't matter.
 */
import type { PriceMode } from '../../packages/accounting-core/calculators/purchase-line.ts';
import { decimalUnits, isDigits } from '../../packages/shared/exact-text.ts';
import { pageMoney } from '../shared/money.ts';
import { SMALL_FREQUENCIES } from '../shared/recurrence.ts';
import {
  asSent,
  type Check,
  checkFields,
  checkRows,
  type Fields,
  type FieldsRead,
  isCount,
  isCurrencyCode,
  isDigest,
  isFilledList,
  isIdentityText,
  isList,
  isOneOf,
  isText,
  must,
  readRows,
  recordOf,
  refuse,
} from './answers/answer-reading.ts';
import { isDocumentId } from './document-identity.ts';
import { moneyString } from './exact-input.ts';
import { saleQuantity } from './pos-cart-values.ts';

/** Schedules of sales invoices or of supplier bills. */
export type RecurringKind = 'invoices' | 'bills';

/** A row of the list; its number template stands under the name of its kind. */
export type RecurringSchedule = FieldsRead<typeof SCHEDULE> & { readonly [Name in NumberTemplate]?: unknown };

export type NumberTemplate = (typeof TEMPLATES)[RecurringKind];

export type RecurringDetail = RecurringSchedule & FieldsRead<typeof TERMS>;

/** A line as the server keeps it. */
export type SavedRecurringLine = FieldsRead<typeof LINE>;

/** A line as it is sent. */
export interface RecurringLine {
  description: string;
  quantity: string;
  /**
   * A decimal amount in the schedule's currency. Saved lines carry `unit_price_minor` instead, so
   * this is converted before the two are compared.
   */
  unit_price: string;
  account_id: string;
  tax_percent: string;
  discount_percent: string;
  price_mode: PriceMode;
}

/** The terms of a new schedule as they are sent, with the number template of its kind. */
export interface RecurringBody {
  party_id: string;
  currency: string;
  recurrence_type: string;
  start_date: string;
  /**
   * Missing, null and empty all mean that the schedule has no end, and they compare as equal.
   */
  end_date?: string | null;
  due_days_offset: number;
  notes?: string | null;
  items: readonly RecurringLine[];
  invoice_number_template?: string;
  bill_number_template?: string;
}

const UNAVAILABLE = 'This schedule can’t be shown. Open it again.';
/**
 * Checks form, not the calendar: a month 13 would pass. The day must end the text or be followed
 * by "T".
 */
const DAY = /^(\d{4}-\d{2}-\d{2})(?:T|$)/;
const MAX_DUE_DAYS = 365;
const QUANTITY_DECIMALS = 4;
const TAX_DECIMALS = 4;
const DISCOUNT_DECIMALS = 2;

/**
 * The field that holds the number template of each kind. The literal types feed `NumberTemplate`,
 * and the same names are used to read answers and to compare terms.
 */
const TEMPLATES = { invoices: 'invoice_number_template', bills: 'bill_number_template' } as const;

const valid = <Value>(test: (value: unknown) => value is Value) => must(test, UNAVAILABLE);
const id = valid(isDocumentId);
const text = valid(isText);
const day = valid((value): value is string => recurringDay(value) !== null);
/**
 * Compares with `undefined` so that a zero percentage stays valid. The quantity of a line uses
 * `Boolean` instead, which refuses zero.
 */
const decimal = (decimals: number) => valid((value): value is string => decimalUnits(value, decimals) !== undefined);

const SCHEDULE = {
  id,
  status: valid(isOneOf('active', 'paused', 'cancelled')),
  recurrence_type: valid(isOneOf(...SMALL_FREQUENCIES, 'custom')),
  next_generation_date: day,
  generation_count: valid(isCount),
  ...asSent('end_date'),
};

const LINE = {
  id,
  account_id: id,
  description: text,
  account_name: valid(isIdentityText),
  account_code: text,
  quantity: valid((value): value is string => Boolean(decimalUnits(value, QUANTITY_DECIMALS))),
  unit_price_minor: valid(isDigits),
  tax_percent: decimal(TAX_DECIMALS),
  discount_percent: decimal(DISCOUNT_DECIMALS),
  // Older schedules don't say it.
  price_mode: (mode: unknown): PriceMode => (mode === 'inclusive' ? 'inclusive' : 'exclusive'),
};

/**
 * Fields that a detail has beyond a list row. The due offset may be at most `MAX_DUE_DAYS`: 365
 * passes, 366 does not.
 */
const TERMS = {
  party_id: id,
  currency: valid(isCurrencyCode),
  revision: valid(isDigest),
  start_date: day,
  ...asSent('party_name', 'notes'),
  due_days_offset: valid((value): value is number => isCount(value) && value <= MAX_DUE_DAYS),
  items: (items: unknown) => readRows(valid(isFilledList)(items), recordOf(LINE, UNAVAILABLE), 'items'),
};

export function recurringList(answer: unknown, kind: RecurringKind): RecurringSchedule[] {
  const rows = valid(isList)(answer);
  checkRows(rows, scheduleOf(kind));
  return rows;
}

export function recurringDetail(answer: unknown, kind: RecurringKind, expectedId: string): RecurringDetail {
  const schedule = scheduleOf(kind)(answer);
  // An answer about another schedule is refused before its terms are looked at. The ids must match
  // to the letter.
  if (schedule.id !== expectedId) refuse(UNAVAILABLE);
  checkFields(schedule, TERMS);
  return schedule;
}

/** One line of a new schedule from what was typed. */
export function recurringLine(typed: Fields, currency: string): RecurringLine {
  const { description, account_id } = typed;
  if (!isDocumentId(account_id) || !isIdentityText(description)) {
    return refuse('Choose an account and describe each line.');
  }
  // Both percentages are read before quantity and price, so a bad percentage is reported first.
  const tax_percent = typedPercent(typed.tax_percent, TAX_DECIMALS);
  const discount_percent = typedPercent(typed.discount_percent, DISCOUNT_DECIMALS);
  return {
    description: description.trim(),
    quantity: saleQuantity(typed.quantity),
    unit_price: moneyString(typed.unit_price, { currency }),
    account_id,
    tax_percent,
    discount_percent,
    price_mode: typed.price_mode === 'inclusive' ? 'inclusive' : 'exclusive',
  };
}

/** Proves that the saved schedule has the terms that were sent. Its lines may come back in any order. */
export function confirmRecurringTerms(
  saved: RecurringDetail,
  body: RecurringBody,
  kind: RecurringKind,
): RecurringDetail {
  const template = TEMPLATES[kind];
  // Saved days may be timestamps, so they are cut to the day before comparing. Missing, null and
  // empty notes count as the same.
  const isSame =
    saved[template] === body[template] &&
    saved.party_id === body.party_id &&
    saved.currency === body.currency &&
    saved.recurrence_type === body.recurrence_type &&
    recurringDay(saved.start_date) === body.start_date &&
    recurringDay(saved.end_date) === (body.end_date || null) &&
    saved.due_days_offset === body.due_days_offset &&
    (saved.notes || '') === (body.notes || '') &&
    sameLines(
      saved.items.map((line) => termsOf(line, line.unit_price_minor)),
      body.items.map((line) => termsOf(line, String(pageMoney().toMinorExact(line.unit_price, body.currency)))),
    );
  return isSame ? saved : refuse(UNAVAILABLE);
}

/** The day that a date or timestamp begins with, by its form alone. */
export function recurringDay(value: unknown): string | null {
  // Nothing is converted between time zones: a timestamp gives the day written in it. Other values
  // and texts of another form give null.
  return (isText(value) && DAY.exec(value)?.[1]) || null;
}

/** Its last document is made. */
export function isOver({ next_generation_date: next, end_date }: RecurringSchedule): boolean {
  const end = recurringDay(end_date);
  // Year, month and day have fixed widths, so text order is date order. A next day equal to the
  // end is not over yet. An unreadable next day becomes empty text, which sorts before each end,
  // so the schedule counts as not over.
  return end !== null && end < (recurringDay(next) ?? '');
}

function scheduleOf(kind: RecurringKind): Check<RecurringSchedule> {
  // The kind is checked at run time too: an unknown one would find no template and ask for a field
  // called "undefined".
  const template = TEMPLATES[valid(isOneOf('invoices', 'bills'))(kind)];
  return recordOf({ ...SCHEDULE, [template]: valid(isIdentityText) }, UNAVAILABLE);
}

function typedPercent(value: unknown, decimals: number): string {
  // A missing value turns into the text "undefined", which is no decimal, so it is refused instead
  // of being taken as zero.
  const percent = String(value).trim();
  if (decimalUnits(percent, decimals) === undefined) refuse('Enter each tax and discount percentage explicitly.');
  return percent;
}

/** What a line is compared by. Its decimals count by their value: "5.00" is "5". */
function termsOf(line: Omit<RecurringLine, 'unit_price'>, priceMinor: string): string {
  // Four places cover quantities and tax, which allow four, and discounts, which allow two. With a
  // smaller scale, values that can't be read would all become "undefined" and look equal.
  const value = (decimal: string) => String(decimalUnits(decimal, TAX_DECIMALS));
  const { description, quantity, account_id, tax_percent: tax, discount_percent: discount, price_mode: mode } = line;
  const holdsTax = mode === 'inclusive';
  // A JSON array keeps the borders between fields, so text in a description can't run into the
  // quantity beside it.
  return JSON.stringify([description, value(quantity), priceMinor, account_id, value(tax), value(discount), holdsTax]);
}

function sameLines(saved: readonly string[], sent: readonly string[]): boolean {
  // Sorts copies, leaving the callers' lists as they were. Repeats count: two equal lines sent
  // need two equal lines saved.
  return JSON.stringify([...saved].sort()) === JSON.stringify([...sent].sort());
}
