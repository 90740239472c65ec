import { nameKey } from '../own-codes.ts';
import type { SyncMarks } from '../shell-records.ts';

/**
 * A list of the shell's book with an index of its rows by their values. Screens hold the list, so it is changed in place.
 * Nothing else may change it while this is in use.
 */
export class HeldRows<Row extends SyncMarks = SyncMarks> {
  /** How many rows were added, removed or changed. The marks of their upload (`PROGRESS`) don't count. */
  changes = 0;
  /** Gets each row that is added, removed or changed here, so that the next save needs to look at no others. */
  touched: Set<unknown> | undefined;
  readonly #list: Row[];
  readonly #found = new Map<string, Found<Row>>();
  /** As `#found`, for a few values only. Others may change the list before it is used again, so it isn't kept until then. */
  readonly #sought = new Map<string, Found<Row>>();
  #withoutId: Row[] | undefined;
  #ids: Ids<Row> | undefined;
  /** The rows as this knows them, and by which values they are found: others may have changed the list since. */
  readonly #rows: Row[];
  readonly #values = new Map<string, unknown[]>();

  constructor(list: Row[]) {
    this.#list = list;
    this.#rows = [...list];
  }

  /** Keeps this index for the next use of the list. Until then others may change the list: `stillFits` finds that out. */
  putAside(): void {
    const own = this as unknown as HeldRows;
    putAside.set(this.#list, this.#ids ? own : new WeakRef(own));
  }

  /**
   * Notes the ids of a long list of documents, step by step: each sale looks for its own among those of many years. They stay noted,
   * as a document keeps the id that it once has.
   */
  *learnIds(): Generator<void> {
    if (this.#rows.length < LONG || this.#found.has('uid')) return;
    this.#ids ??= { rows: [new Map()], without: [], left: [...this.#rows] };
    const ids = this.#ids;
    this.putAside();
    while (ids.left.length > 0 && ids === this.#ids) {
      if (Number(ids.rows.at(-1)?.size) >= MOST_IDS) ids.rows.push(new Map());
      for (const row of ids.left.splice(0, LEARNED_AT_ONCE)) noteId(ids, row);
      yield;
    }
  }

  /** Undefined until all ids are noted. */
  #learned(): Ids<Row> | undefined {
    return this.#ids?.left.length === 0 ? this.#ids : undefined;
  }

  /**
   * Whether the index still fits: the list is the same, and nobody else has changed an indexed value. Checking is far quicker
   * than indexing anew. A few new rows at the beginning, such as the latest sales, are taken over.
   */
  stillFits(list: readonly Row[]): boolean {
    this.#sought.clear();
    const rows = this.#rows;
    const added = list.length - rows.length;
    if (list !== this.#list || added < 0 || added > MOST_ADDED) return false;
    for (let at = 0; at < rows.length; at += 1) if (rows[at] !== list[at + added]) return false;
    for (const [field, values] of this.#values) {
      for (let at = 0; at < rows.length; at += 1) if (values[at] !== fieldOf(rows[at] as Row, field)) return false;
    }
    // Another one may have got its id, or lost it.
    if (added > 0 || !this.#values.has('uid')) this.#withoutId = undefined;
    if (added > 0) this.#addFirst(list.slice(0, added));
    return true;
  }

  #addFirst(added: readonly Row[]): void {
    this.#rows.unshift(...added);
    if (this.#ids) for (const row of added.toReversed()) noteId(this.#ids, row, true);
    for (const [field, values] of this.#values) values.unshift(...added.map((row) => fieldOf(row, field)));
    for (const [field, rows] of this.#found) {
      for (const row of added.toReversed()) rememberFirst(rows, keyOf(field, fieldOf(row, field)), row);
    }
  }

  /** The rows with this value in a field, in the order of the list. No row is found by an empty value. */
  find(field: string, value: unknown): readonly Row[] {
    const key = keyOf(field, value);
    const rows = (key && (this.#sought.get(field)?.get(key) ?? this.#rowsBy(field).get(key))) || [];
    return Array.isArray(rows) ? rows : [rows];
  }

  /**
   * Call it before a few rows are looked for by these values: indexing the sales of years for them would keep a phone busy for
   * a second.
   */
  lookFor(field: string, values: Iterable<unknown>): void {
    if (this.#rows.length < LONG || this.#found.has(field)) return;
    const sought: Found<Row> = new Map();
    const ids = field === 'uid' ? this.#learned() : undefined;
    for (const value of values) {
      const key = keyOf(field, value);
      sought.set(key, ids?.rows.flatMap((some) => some.get(key) ?? []) ?? []);
    }
    this.#sought.set(field, sought);
    // Until the browser has compiled it, `for` holds up a phone twice as long.
    (ids?.without ?? this.#rows).forEach((row) => {
      const key = keyOf(field, fieldOf(row, field));
      if (sought.has(key)) remember(sought, key, row);
    });
  }

  /** `change` puts the row where it is found by this value, or takes it away from there. */
  #note(change: typeof remember<Row>, row: Row, field: string, value: unknown): void {
    const [found, sought] = [this.#found.get(field), this.#sought.get(field)];
    if (!found && !sought) return;
    const key = keyOf(field, value);
    if (found) change(found, key, row);
    if (sought?.has(key)) change(sought, key, row);
  }

  /** Finds rows by a field, as `find` does, among the few that have no id yet. */
  findNew(field: string, value: unknown): readonly Row[] {
    this.#withoutId ??= this.#learned()?.without ?? this.#list.filter(({ uid }) => !uid);
    const key = keyOf(field, value);
    return this.#withoutId.filter((row) => !row.uid && key && keyOf(field, fieldOf(row, field)) === key);
  }

  add(row: Row): void {
    this.touched?.add(row);
    this.#list.push(row);
    this.#rows.push(row);
    const learned = this.#learned();
    if (learned) noteId(learned, row);
    else if (!row.uid) this.#withoutId?.push(row);
    if (!learned) this.#ids?.left.push(row);
    this.changes += 1;
    for (const field of this.#fields()) this.#note(remember, row, field, fieldOf(row, field));
    for (const [field, values] of this.#values) values.push(fieldOf(row, field));
  }

  /** Fields that are undefined stay as they are. */
  update(row: Row, fields: object): void {
    const altered = Object.entries(fields).filter(
      ([field, value]) => value !== undefined && !isSame(fieldOf(row, field), value),
    );
    // A new `sy` alone is no change. Otherwise the whole part of the book with this row would be saved again.
    if (altered.every(([field]) => field === 'sy') && fieldOf(row, 'sy')) return;
    // A document may come in two ways, and one brings more fields. Filling in what was missing doesn't count as a change,
    // and neither does an amount that is only written differently.
    const isNews = ([field, value]: [string, unknown]) => {
      const held = fieldOf(row, field);
      return !PROGRESS.has(field) && held !== undefined && !(typeof value === 'number' && Number(held) === value);
    };
    // Only a document that was made here gets another number, the server's. Its other changes come with that and don't count.
    const isOwn = altered.some(([field]) => field === 'no');
    if (!isOwn && altered.some(isNews)) this.changes += 1;
    if (row.uid && altered.some(([field]) => field === 'uid')) this.#ids = undefined;
    for (const [field, value] of altered) {
      this.#note(forget, row, field, fieldOf(row, field));
      this.#note(remember, row, field, value);
      this.#values.get(field)?.splice(this.#rows.indexOf(row), 1, value);
    }
    Object.assign(row, Object.fromEntries(altered));
    this.touched?.add(row);
  }

  remove(row: Row): void {
    const at = this.#list.indexOf(row);
    this.touched?.add(row);
    for (const rows of [this.#list, this.#rows, ...this.#values.values()]) rows.splice(at, 1);
    this.#withoutId = undefined;
    const learned = this.#learned();
    if (row.uid) for (const some of learned?.rows ?? []) forget(some, row.uid, row);
    // Without one when it was noted, it may be in either place.
    if (!learned || learned.without.includes(row)) this.#ids = undefined;
    this.changes += 1;
    for (const field of this.#fields()) this.#note(forget, row, field, fieldOf(row, field));
  }

  #fields(): Iterable<string> {
    return new Set([...this.#found.keys(), ...this.#sought.keys()]);
  }

  /** Indexes the list by a field; false if it was already. For a large list, a phone takes as long as for merging many rows. */
  indexBy(field: string): boolean {
    if (this.#found.has(field)) return false;
    this.#rowsBy(field);
    return true;
  }

  #rowsBy(field: string): Found<Row> {
    let rows = this.#found.get(field);
    if (!rows) {
      rows = new Map();
      this.#found.set(field, rows);
      this.#values.set(
        field,
        this.#list.map((row) => fieldOf(row, field)),
      );
      for (const row of this.#list) remember(rows, keyOf(field, fieldOf(row, field)), row);
    }
    return rows;
  }
}

/** Shorter lists are indexed at once. */
const LONG = 2_000;

/** How many new rows are taken over. A busy till adds fewer between two syncs. */
const MOST_ADDED = 100;

/** How many rows' ids a slow phone notes before a tap has waited too long. */
const LEARNED_AT_ONCE = 4_000;

/** After so many the next ones go into another map: whenever one of a hundred thousand grew, it would hold up a phone for half a second. */
const MOST_IDS = 16_000;

const putAside = new WeakMap<object, HeldRows | WeakRef<HeldRows>>();

/** The rows of a list by their fields. An index that was put aside is used again if it still fits. */
export function heldRows<Row extends SyncMarks>(list: Row[]): HeldRows<Row> {
  const aside = putAside.get(list);
  const known = (aside instanceof HeldRows ? aside : aside?.deref()) as HeldRows<Row> | undefined;
  return known?.stillFits(list) ? known : new HeldRows(list);
}

/** The marks that a record gets on its way to the server. */
const PROGRESS: ReadonlySet<string> = new Set(['sy', 'fresh']);

/** Rows by what stands in one of their fields. Most values stand in one row only. */
type Found<Row> = Map<string, Row | Row[]>;

const keyOf = (field: string, value: unknown): string => (field === 'n' ? nameKey(value) : String(value ?? ''));

const fieldOf = (row: object, field: string): unknown => (row as Readonly<Record<string, unknown>>)[field];

const isSame = (held: unknown, value: unknown): boolean =>
  held === value || (typeof value === 'object' && value !== null && JSON.stringify(held) === JSON.stringify(value));

function remember<Row>(found: Found<Row>, key: string, row: Row): void {
  if (!key) return;
  const same = found.get(key);
  if (same === undefined) found.set(key, row);
  else found.set(key, Array.isArray(same) ? [...same, row] : [same, row]);
}

function rememberFirst<Row>(found: Found<Row>, key: string, row: Row): void {
  const same = found.get(key);
  if (key) found.set(key, same === undefined ? row : [row, ...(Array.isArray(same) ? same : [same])]);
}

interface Ids<Row> {
  /** By their ids, in the order of the list. */
  readonly rows: Found<Row>[];
  /** Those that had no id when they were noted. */
  readonly without: Row[];
  /** Those that aren't noted yet. */
  readonly left: Row[];
}

function noteId<Row extends SyncMarks>({ rows, without }: Ids<Row>, row: Row, isFirst = false): void {
  const some = rows.at(isFirst ? 0 : -1);
  if (!row.uid || !some) without.push(row);
  else if (isFirst) rememberFirst(some, row.uid, row);
  else remember(some, row.uid, row);
}

function forget<Row>(found: Found<Row>, key: string, row: Row): void {
  const same = found.get(key);
  if (Array.isArray(same))
    found.set(
      key,
      same.filter((other) => other !== row),
    );
  else if (same === row) found.delete(key);
}
