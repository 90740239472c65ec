import { isRecord } from '../../../packages/shared/record.ts';
import { asciiText } from '../../shared/byte-text.ts';
import { textSharing } from '../../shared/pull-book/share-texts.ts';
import { putOff, unreadOf } from '../../shared/put-off.ts';

/**
 * A large book is stored in parts, some hundred records of one list each, so that a sale costs the few parts that it changed.
 * A row counts as the same while each of its fields holds the same: what is nested in a row is replaced, never changed in place.
 */
export interface Part {
  /** Another one for another content. */
  readonly name: string;
  readonly list: string;
  readonly rows: readonly Row[];
  /** How they were when the part was made: the names of each row's fields, and what these held. */
  readonly fields: readonly (readonly string[])[];
  readonly values: readonly (readonly unknown[])[];
}

type Row = Readonly<Record<string, unknown>>;

/** What is stored in place of a book in parts. Releases that know no parts take it for an unknown form, not for a smaller book. */
export interface BookHead {
  readonly v: 2;
  readonly data: Readonly<Record<string, readonly Row[]>>;
  /** The names of the parts of each list, in their order. */
  readonly parts: Readonly<Record<string, readonly string[]>>;
}

interface WholeBook extends Omit<BookHead, 'v' | 'parts'> {
  readonly v: 1;
}

/** Shorter lists stay in the head. */
const LONG = 1_000;
const PART_ROWS = 500;
/** What is sold goes on being sold: where a row has changed, the next save has less to write. */
const BUSY_ROWS = 100;
/** For the first screens and the till. */
const NEEDED_FIRST: ReadonlySet<string> = new Set(['accounts', 'customers', 'suppliers', 'items']);
/** Of these, the till begins with the first goods where there are many. The others follow at once. */
export const BEHIND_TILL: ReadonlySet<string> = new Set(['items', 'customers', 'suppliers']);
const MANY_PARTS = 20;

const isBook = (payload: unknown): payload is WholeBook =>
  isRecord(payload) && payload.v === 1 && isRecord(payload.data) && areLists(payload.data);

const areLists = (data: Readonly<Record<string, unknown>>): boolean =>
  Object.keys(data).every((list) => unreadOf(data, list) || Array.isArray(data[list]));

export const isHead = (payload: unknown): payload is BookHead =>
  isRecord(payload) && payload.v === 2 && isRecord(payload.data) && isRecord(payload.parts);

/**
 * Takes the book as it is now, with the parts of `before` in which nothing changed. Null for a book without long lists.
 * With `changed` only the parts of these rows are compared; the others are taken as they were then. A list that nobody has read
 * keeps its parts unread.
 */
export function takeParts(
  payload: unknown,
  before: readonly Part[] = [],
  newName: () => string,
  changed?: ReadonlySet<unknown>,
): { readonly head: BookHead; readonly parts: readonly Part[] } | null {
  if (!isBook(payload)) return null;
  const { data } = payload;
  const isLong = (list: string) => unreadOf(data, list) !== undefined || (data[list]?.length ?? 0) > LONG;
  const lists = Object.keys(data);
  const long = lists.filter(isLong);
  if (long.length === 0) return null;
  const parts = long.flatMap((list) => {
    const own = before.filter((part) => part.list === list);
    const found = unreadParts(data, list, own, changed) ?? partsOf(data[list] ?? [], own, changed);
    return found.map((part) => ('name' in part ? part : makePart(list, part, newName())));
  });
  const names = (list: string) => parts.filter((part) => part.list === list).map(({ name }) => name);
  const head: BookHead = {
    ...payload,
    v: 2,
    data: Object.fromEntries(lists.map((list) => [list, long.includes(list) ? [] : (data[list] ?? [])])),
    parts: Object.fromEntries(long.map((list) => [list, names(list)])),
  };
  return { head, parts };
}

/** Undefined where the list was read, or where it was stored otherwise since. */
function unreadParts(
  data: WholeBook['data'],
  list: string,
  before: readonly Part[],
  changed?: ReadonlySet<unknown>,
): (Part | readonly Row[])[] | undefined {
  const { ahead, parts } = unreadOf(data, list) ?? {};
  if (!ahead || !parts) return undefined;
  const from = before.length - parts.length;
  if (parts.some(({ name }, at) => name !== before[from + at]?.name)) return undefined;
  return [...partsOf(ahead as readonly Row[], before.slice(0, from), changed), ...(parts as readonly Part[])];
}

/** The names of the parts that nobody has read, so nothing in them has changed. */
export function unreadNames(payload: unknown): ReadonlySet<string> {
  const data = isBook(payload) ? payload.data : {};
  return new Set(Object.keys(data).flatMap((list) => unreadOf(data, list)?.parts.map(({ name }) => name) ?? []));
}

/**
 * Makes parts of the many rows that a download has brought and that are in none yet, one by one: `takeParts` then has little left
 * to do. A few rows are left to it, which joins them to small parts.
 */
export function* makePartsAhead(payload: unknown, before: readonly Part[] = [], newName: () => string): Iterable<Part> {
  if (!isBook(payload)) return;
  for (const list of Object.keys(payload.data)) {
    const rows = unreadOf(payload.data, list) ? [] : (payload.data[list] ?? []);
    if (rows.length <= LONG) continue;
    const known = new Map(before.filter((part) => part.list === list).map((part) => [part.rows[0], part]));
    for (let at = 0, from = 0; at < rows.length; ) {
      const part = known.get(rows[at]);
      at += part?.rows.length ?? 1;
      if (part) from = at;
      if (at - from < PART_ROWS) continue;
      yield makePart(list, rows.slice(from, at), newName());
      from = at;
    }
  }
}

export function makePart(list: string, rows: readonly Row[], name: string): Part {
  let last: readonly string[] = [];
  const fields = rows.map((row) => {
    const own = Object.keys(row);
    if (!areSame(own, last)) last = own;
    return last;
  });
  return { name, list, rows, fields, values: rows.map(Object.values) };
}

function areSame(some: readonly string[], others: readonly string[]): boolean {
  for (let at = 0; at < some.length; at += 1) if (some[at] !== others[at]) return false;
  return some.length === others.length;
}

/**
 * A part whose rows somebody waits for. To note how they were takes nearly as long again as to make them, so it is told from their
 * JSON once a save or a look asks.
 */
export function makeReadPart(list: string, rows: readonly Row[], json: Uint8Array, name: string): Part {
  let stored: Uint8Array | undefined = json;
  let noted: Pick<Part, 'fields' | 'values'> = { fields: [], values: [] };

  function asStored(): Pick<Part, 'fields' | 'values'> {
    if (!stored) return noted;
    const { fields, values } = makePart(list, JSON.parse(textOf(stored)), name);
    const held = (value: unknown, field: string, at: number) => {
      const now = rows[at]?.[field];
      return isStoredAs(value, now) ? now : value;
    };
    noted = { fields, values: values.map((own, at) => own.map((one, of) => held(one, fields[at]?.[of] ?? '', at))) };
    stored = undefined;
    return noted;
  }

  return {
    name,
    list,
    rows,
    get fields() {
      return asStored().fields;
    },
    get values() {
      return asStored().values;
    },
  };
}

const isStoredAs = (value: unknown, now: unknown): boolean =>
  value === now || (typeof value === 'object' && JSON.stringify(value) === JSON.stringify(now));

/** A part of which the rows are still JSON. They are made when somebody first asks for them, or some at a time. */
export interface LaterPart extends Part {
  /** Makes some more rows. False once all are there. */
  readSome(): boolean;
}

/** A slow phone makes rows of so much in 40 ms. Smaller pieces would come to their end later: each waits for a pause of the page. */
const SOME_BYTES = 80_000;

export function makeLaterPart(list: string, json: Uint8Array, name: string, readRows: ReadRows): LaterPart {
  const rows: Row[] = [];
  let left: Uint8Array | undefined = json;
  let made: Part | undefined;
  const isNeededFirst = NEEDED_FIRST.has(list);
  const toText = isNeededFirst ? decoded : textOf;

  function read(bytes: number): void {
    if (!left) return;
    const end = endOfRow(left, bytes);
    const isWhole = left === json && end + 1 === json.length;
    // To put brackets around a text copies it.
    const text = isWhole ? toText(json) : `[${toText(left.subarray(1, end))}]`;
    rows.push(...(readRows(text, list) as Row[]));
    left = end + 1 < left.length ? left.subarray(end) : undefined;
  }

  function part(): Part {
    read(Number.POSITIVE_INFINITY);
    made ??= isNeededFirst ? makeReadPart(list, rows, json, name) : makePart(list, rows, name);
    return made;
  }

  return {
    name,
    list,
    get rows() {
      return part().rows;
    },
    get fields() {
      return part().fields;
    },
    get values() {
      return part().values;
    },
    readSome() {
      read(SOME_BYTES);
      if (!left) part();
      return left !== undefined;
    },
  };
}

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const ROW = 0x7b;
const ROW_END = 0x7d;

/** Where the first row ends behind so many bytes of a list: at a comma, or at the bracket that closes the list. */
function endOfRow(json: Uint8Array, bytes: number): number {
  const last = json.length - 1;
  if (bytes >= last) return last;
  let depth = 0;
  let isText = false;
  for (let at = 1; at < last; at += 1) {
    const sign = json[at];
    if (sign === QUOTE) isText = !isText;
    else if (isText) at += sign === BACKSLASH ? 1 : 0;
    else if (sign === ROW) depth += 1;
    else if (sign === ROW_END) {
      depth -= 1;
      if (depth === 0 && at >= bytes) return at + 1;
    }
  }
  return last;
}

type ReadRows = (json: string, list: string) => unknown;

const textOf = (json: Uint8Array): string => asciiText(json) ?? decoded(json);

/** Sooner there than by `asciiText`, which is for the thousands of parts that nobody waits for: the till waits for a few. */
export const decoded = (json: Uint8Array): string => new TextDecoder().decode(json);

/** Reads the parts of one book. */
export function rowReader(): ReadRows {
  const shareTexts = textSharing();
  return (json, list) => {
    const rows: unknown = JSON.parse(json);
    // Goods and people have few texts in common, and the till waits for them.
    if (!NEEDED_FIRST.has(list) && Array.isArray(rows)) shareTexts(rows);
    return rows;
  };
}

/**
 * Whether a list can be read later: the till needs only the first goods, and no first page a document. Where one is long enough
 * for its reading to be felt, all of its kind wait.
 */
export const mayWait = ({ parts }: BookHead, list: string): boolean => {
  if (NEEDED_FIRST.has(list) && !BEHIND_TILL.has(list)) return false;
  const alike = Object.keys(parts).filter((name) => BEHIND_TILL.has(name) === BEHIND_TILL.has(list));
  return alike.includes(list) && alike.some((name) => (parts[name]?.length ?? 0) >= MANY_PARTS);
};

/** The rows as they were when the part was made. */
export function copiesOf({ fields, values }: Part): Row[] {
  return fields.map((own, of) => {
    const row: Record<string, unknown> = {};
    for (const [at, field] of own.entries()) row[field] = values[of]?.[at];
    return row;
  });
}

/** The book that a head and its parts stand for. A list that may wait is put together when somebody first reads it. */
export function joinParts(head: BookHead, parts: readonly Part[]): WholeBook {
  const { parts: names, ...rest } = head;
  const data: Record<string, readonly Row[]> = { ...head.data };
  for (const list of Object.keys(names)) {
    const own = parts.filter((part) => part.list === list);
    const join = () => own.flatMap(({ rows }) => rows);
    if (mayWait(head, list)) putOff(data, list, join, { ahead: [], parts: own });
    else data[list] = join();
  }
  return { ...rest, v: 1, data };
}

/** The rows in their order: parts that are as they were, and between them what belongs to none. */
function partsOf(
  rows: readonly Row[],
  before: readonly Part[],
  changed?: ReadonlySet<unknown>,
): (Part | readonly Row[])[] {
  const beginning = new Map(before.map((part) => [part.rows[0], part]));
  const isLeftAlone = changed ? leavesAlone(rows, changed) : () => false;
  const found: (Part | readonly Row[])[] = [];
  let loose: Row[] = [];
  // New records come one by one, at either end. They join parts no larger than themselves, so each is seldom written again.
  const fits = ({ rows: { length } }: Part) => length <= loose.length && length + loose.length <= PART_ROWS;
  const cut = (some: readonly Row[], size: number) => {
    for (let at = 0; at < some.length; at += size) found.push(some.slice(at, at + size));
  };
  const settle = () => {
    for (let last = found.at(-1); last && 'name' in last && fits(last); last = found.at(-1)) {
      found.pop();
      loose = [...last.rows, ...loose];
    }
    cut(loose, PART_ROWS);
    loose = [];
  };
  for (let at = 0; at < rows.length; ) {
    const row = rows[at] as Row;
    const part = beginning.get(row);
    if (!part || !isThere(part, rows, at)) {
      loose.push(row);
      at += 1;
      continue;
    }
    const from = at;
    at += part.rows.length;
    const isSame = isLeftAlone(part, from) || isAsItWas(part);
    if (isSame && fits(part)) {
      loose.push(...part.rows);
      continue;
    }
    settle();
    if (isSame) found.push(part);
    else cut(part.rows, BUSY_ROWS);
  }
  settle();
  return found;
}

/** Few rows are quickly found in the list; of many, each row of the list is asked for. */
const FEW = 30;

function leavesAlone(rows: readonly Row[], changed: ReadonlySet<unknown>): (part: Part, from: number) => boolean {
  if (changed.size > FEW) return (part) => !part.rows.some((row) => changed.has(row));
  const places = [...changed].map((row) => rows.indexOf(row as Row));
  return (part, from) => places.every((place) => place < from || place >= from + part.rows.length);
}

function isThere({ rows: own }: Part, rows: readonly Row[], from: number): boolean {
  for (let at = 0; at < own.length; at += 1) if (rows[from + at] !== own[at]) return false;
  return true;
}

/** Each save asks it of the whole book, so it makes nothing and looks nothing up. */
export function isAsItWas({ rows, fields, values }: Part): boolean {
  for (let at = 0; at < rows.length; at += 1) {
    const row = rows[at] as Row;
    const own = fields[at] as readonly string[];
    const held = values[at] as readonly unknown[];
    let count = 0;
    for (const field in row) {
      if (field !== own[count] || row[field] !== held[count]) return false;
      count += 1;
    }
    if (count !== own.length) return false;
  }
  return true;
}
