import { isRecord } from '../../../packages/shared/record.ts';

/**
 * A large book is stored in parts, some hundred records of one list each, so that a sale costs the few parts that it changed.
 * A row counts as the same while each of its fields holds the same: what is nested in a row is replaced, never changed in place.
 */
export interface Part {
  /** Another one for another content. */
  readonly name: string;
  readonly list: string;
  /** The records themselves, and how they were when the part was made. */
  readonly rows: readonly Row[];
  readonly copies: readonly Row[];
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

const isBook = (payload: unknown): payload is WholeBook =>
  isRecord(payload) && payload.v === 1 && isRecord(payload.data) && Object.values(payload.data).every(Array.isArray);

export const isHead = (payload: unknown): payload is BookHead =>
  isRecord(payload) && payload.v === 2 && isRecord(payload.data) && isRecord(payload.parts);

/** Takes the book as it is now, with the parts of `before` in which nothing changed. Null for a book without long lists. */
export function takeParts(
  payload: unknown,
  before: readonly Part[] = [],
  newName: () => string,
): { readonly head: BookHead; readonly parts: readonly Part[] } | null {
  if (!isBook(payload)) return null;
  const long = Object.entries(payload.data).filter(([, rows]) => rows.length > LONG);
  if (long.length === 0) return null;
  const parts = long.flatMap(([list, rows]) => {
    const own = before.filter((part) => part.list === list);
    return partsOf(rows, own).map((part) => ('name' in part ? part : makePart(list, part, newName())));
  });
  const names = (list: string) => parts.filter((part) => part.list === list).map(({ name }) => name);
  const head: BookHead = {
    ...payload,
    v: 2,
    data: { ...payload.data, ...Object.fromEntries(long.map(([list]) => [list, []])) },
    parts: Object.fromEntries(long.map(([list]) => [list, names(list)])),
  };
  return { head, parts };
}

export const makePart = (list: string, rows: readonly Row[], name: string): Part => ({
  name,
  list,
  rows,
  copies: rows.map((row) => ({ ...row })),
});

/** The book that a head and its parts stand for. */
export function joinParts({ parts: names, ...head }: BookHead, parts: readonly Part[]): WholeBook {
  const lists = Object.keys(names).map((list) => [list, parts.filter((part) => part.list === list)] as const);
  const data = Object.fromEntries(lists.map(([list, own]) => [list, own.flatMap(({ rows }) => rows)]));
  return { ...head, v: 1, data: { ...head.data, ...data } };
}

/** The rows in their order: parts that are as they were, and between them what belongs to none. */
function partsOf(rows: readonly Row[], before: readonly Part[]): (Part | readonly Row[])[] {
  const beginning = new Map(before.map((part) => [part.rows[0], part]));
  const found: (Part | readonly Row[])[] = [];
  let loose: Row[] = [];
  // New records come one by one, at either end: they fill up a part before another begins.
  const fits = (part: Part) => loose.length > 0 && loose.length + part.rows.length <= PART_ROWS;
  const settle = () => {
    const last = found.at(-1);
    if (last && 'name' in last && fits(last)) loose = [...(found.pop() as Part).rows, ...loose];
    for (let at = 0; at < loose.length; at += PART_ROWS) found.push(loose.slice(at, at + PART_ROWS));
    loose = [];
  };
  for (let at = 0; at < rows.length; ) {
    const row = rows[at] as Row;
    const part = beginning.get(row);
    if (!part || !isAsItWas(part, rows, at)) {
      loose.push(row);
      at += 1;
      continue;
    }
    at += part.rows.length;
    if (fits(part)) loose.push(...part.rows);
    else {
      settle();
      found.push(part);
    }
  }
  settle();
  return found;
}

function isAsItWas({ rows: own, copies }: Part, rows: readonly Row[], from: number): boolean {
  for (let at = 0; at < own.length; at += 1) {
    const row = own[at] as Row;
    if (rows[from + at] !== row || !isSame(row, copies[at] as Row)) return false;
  }
  return true;
}

/** Each save asks it of every row. */
function isSame(row: Row, copy: Row): boolean {
  let fields = 0;
  for (const field in row) {
    const value = row[field];
    if (value !== copy[field] || (value === undefined && !(field in copy))) return false;
    fields += 1;
  }
  for (const _ in copy) fields -= 1;
  return fields === 0;
}
