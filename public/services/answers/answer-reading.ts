import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { amountMinor, financialDate, summaryCurrency } from '../financial-summary.ts';

/**
 * What all readers of server answers share. A page describes a record once, by a table with a check for each name that it
 * reads, and the server's side is held to that:
 *
 * ```ts
 * const readLot = recordOf({ id: known, quantity: known, ...asSent('expires_on') }, 'The lots are unavailable.');
 * export type Lot = ReturnType<typeof readLot>;
 *
 * // in server/ledger
 * const tellLot = (row: SqlRow) => tell(row, 'id quantity expires_on') satisfies ReadAs<Lot>;
 * ```
 *
 * Readers never fill in, round or repair: an answer is read whole or refused with one sentence for the person at the screen.
 * The cause of the refusal tells the developer where in the answer it arose, as in "rows[3] (0198…) > lines[0] > quantity".
 * Days are read by `financialDate`, amounts in major units by `amountMinor` and quantities by `saleQuantity`; their refusals
 * pass as they are.
 */

export type Fields = Readonly<Record<string, unknown>>;

/** Gives the value of a field in the form in which it is kept, or refuses it. */
export type Check<Value> = (value: unknown) => Value;

/** The checks of a record by the names of its fields, in the order in which they are made. */
export type FieldTable = Readonly<Record<string, Check<unknown>>>;

/** What a table of checks makes of a record. */
export type FieldsRead<Table extends FieldTable> = { [Name in keyof Table]: ReturnType<Table[Name]> };

/**
 * What the server has to tell for a page to read it so: all names of the page's table, however deep. What lacks one, or calls
 * it otherwise, doesn't compile. Further names are fine; rows in it that have a type of their own are a `type`, for an
 * `interface` doesn't fit.
 */
export type ReadAs<Read> = Read extends null | undefined
  ? Read
  : Read extends readonly (infer Row)[]
    ? readonly ReadAs<Row>[]
    : Read extends object
      ? Fields & { readonly [Name in keyof Read]-?: ReadAs<Read[Name]> }
      : unknown;

export function refuse(sentence: string): never {
  throw new Error(sentence);
}

/** A new record of the fields in the table and no others. */
export function readFields<Table extends FieldTable>(source: Fields, table: Table): FieldsRead<Table> {
  const fields = Object.entries(table).map(([name, check]) => [name, at(name, () => check(source[name]))]);
  return Object.fromEntries(fields) as FieldsRead<Table>;
}

/** For records that are handed on as they came. */
export function checkFields<Table extends FieldTable>(
  source: Fields,
  table: Table,
): asserts source is Fields & FieldsRead<Table> {
  readFields(source, table);
}

/**
 * A check of a whole record that is handed on as it came. The sentence is for what is no record. Pages see the fields that
 * the table names and no others: what needs no check stands there by `asSent`.
 */
export function recordOf<Table extends FieldTable>(table: Table, sentence: string): Check<FieldsRead<Table>> {
  return (value) => {
    const record: Fields = must(isRecord, sentence)(value);
    checkFields(record, table);
    return record;
  };
}

/** Reads a list in its order. `isNew` is false for an id that stood in a row above. */
export function readRows<Row, Reading>(
  rows: readonly Row[],
  read: (row: Row, isNew: (id: unknown) => boolean) => Reading,
  name = 'rows',
): Reading[] {
  const seen = new Set<unknown>();
  const isNew = (id: unknown) => seen.size < seen.add(id).size;
  return rows.map((row, index) => {
    const { id } = fieldsOf(row);
    return at(`${name}[${index}]${typeof id === 'string' ? ` (${id})` : ''}`, () => read(row, isNew));
  });
}

/** For lists that are handed on as they came. */
export function checkRows<Row>(
  rows: readonly unknown[],
  read: (row: unknown, isNew: (id: unknown) => boolean) => Row,
): asserts rows is Row[] {
  readRows(rows, read);
}

/**
 * A field that the server may send under several names, the preferred one first. All that are there must read alike,
 * and null beside a value contradicts it. Nothing when no name has a value.
 */
export function readAlias<Value>(
  source: Fields,
  names: readonly string[],
  read: Check<Value>,
  contradiction: () => never,
): { sent: unknown; reading: Value } | undefined {
  return at(names.join(' / '), () => {
    const sent = names.map((name) => source[name]).filter(isPresent);
    if (sent.length === 0) return undefined;
    if (names.some((name) => source[name] === null)) contradiction();
    const [reading, ...others] = sent.map((value) => read(value)) as [Value, ...Value[]];
    if (others.some((other) => other !== reading)) contradiction();
    return { sent: sent[0], reading };
  });
}

/** The part of a table with the fields that are taken as they come, or not there at all: `...asSent('notes', 'memo')`. */
export const asSent = <Name extends string>(...names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, (value: unknown) => value])) as Record<Name, Check<unknown>>;

/** A check by a test alone. */
export function must<Value>(
  test: (value: unknown) => value is Value,
  sentence: string,
  fail: (sentence: string) => never = refuse,
): Check<Value> {
  return (value) => (test(value) ? value : fail(sentence));
}

/** A list whose rows are read one by one. The sentence is for what is no list. */
export const listOf =
  <Row>(read: (row: unknown) => Row, sentence: string): Check<Row[]> =>
  (value) =>
    must(isList, sentence)(value).map(read);

/** A field that may be absent or null. */
export function optional<Value>(check: Check<Value>): Check<Value | null | undefined> {
  return (value) => (value === undefined || value === null ? value : check(value));
}

/** The day of a date or timestamp. The sentence is for one that is missing. */
export function dayOr(sentence: string): Check<string> {
  return (value) => financialDate(value) ?? refuse(sentence);
}

/** An amount as it was sent. */
export function amountIn(currency: string, day?: string): Check<string> {
  return (value) => {
    amountMinor(value, currency, day);
    return String(value);
  };
}

export const isOneOf =
  <const Values extends readonly unknown[]>(...values: Values) =>
  (value: unknown): value is Values[number] =>
    values.includes(value);

export function isPresent<Value>(value: Value): value is NonNullable<Value> {
  return value !== undefined && value !== null;
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isFilledText(value: unknown): value is string {
  return isText(value) && value !== '';
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

export function isList(value: unknown): value is unknown[] {
  return Array.isArray(value);
}

export function isFilledList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length > 0;
}

/** Ids are the same whatever the case of their letters; what has not the form of an id is the same as nothing. */
export function sameId(one: unknown, other: unknown): boolean {
  return isUuid(one) && isUuid(other) && one.toLowerCase() === other.toLowerCase();
}

/** Text that names something: a number, a party, an account. It is kept as sent, spaces included. */
export function isIdentityText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

export function isCurrencyCode(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Z]{3}$/.test(value);
}

/** A whole number of things, none included. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

/** A SHA-256 fingerprint as the server writes it. */
export function isDigest(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

/** The exact amount of a field that was sent or saved, in the business's currency unless one is named. */
export function minorOf(amount: unknown, currency: unknown, day: unknown): bigint {
  return amountMinor(amount, currency ?? summaryCurrency(), typeof day === 'string' ? day : undefined);
}

/** Equal as JSON, whatever the order of their members. */
export function sameJson(one: unknown, other: unknown): boolean {
  return sortedJson(one) === sortedJson(other);
}

/** The fields of a record; anything else has none. */
export function fieldsOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

/** Reads one part of an answer, so that a refusal knows where it arose. */
function at<Value>(place: string, read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    if (error instanceof Error) {
      const inner = error.cause instanceof AnswerPlace ? ` > ${error.cause.place}` : '';
      error.cause = new AnswerPlace(place + inner);
    }
    throw error;
  }
}

class AnswerPlace extends Error {
  override readonly name = 'AnswerPlace';
  readonly place: string;

  constructor(place: string) {
    super(`The answer was refused at ${place}`);
    this.place = place;
  }
}

/** JSON text that is the same for equal values: members stand in the order of their names. */
export function sortedJson(value: unknown): string | undefined {
  return JSON.stringify(value, (_, member: unknown) =>
    isRecord(member)
      ? Object.fromEntries(Object.entries(member).sort(([one], [other]) => (one < other ? -1 : 1)))
      : member,
  );
}
