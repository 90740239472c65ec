import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { LONGEST_TEXT } from '../../packages/shared/text-lengths.ts';
import { searchedPhone, searchedText, textFinder } from '../../public/shared/search-text.ts';
import { day, digits, oneOf, optional, record, text } from './read.ts';
import type { Call, ReadCall, Reader } from './route.ts';

/**
 * How a family lists its records. What is listed is described once; every screen asks for it in the same words, and may leave
 * out each of them: `q`, `from` and `to`, the list's own filters, and `limit` with `offset` or `page` with `pageSize`.
 *
 * ```ts
 * const SALES = listOf(
 *   'sales',
 *   {
 *     columns: 'r.*, p.display_name AS customer_name',
 *     join: 'LEFT JOIN parties p ON p.id = r.customer_id',
 *     search: ['r.invoice_no', 'p.display_name'],
 *     day: 'r.sale_date',
 *     filters: { status: [oneOf('posted', 'void'), 'r.status = ?'] },
 *   },
 *   (call) => (row) => ({ id: row.id, customer_name: row.customer_name, … }),
 * );
 *
 * get('/sales', { query: SALES.query }, (call) => SALES.list(call, call.query));
 * ```
 *
 * The table is called `r`; a `?` takes what the filter's reader gave. An index on its `tenant_id`, if it has one, and the day, or
 * what else the list is ordered by, keeps it quick in a large book.
 */
export function listOf<Told, Filters extends Record<string, Filter> = Record<never, Filter>>(
  table: string,
  {
    columns = 'r.*',
    join = '',
    where = 'true',
    search = [],
    phone,
    texts,
    codes = [],
    filters,
    ...terms
  }: Terms<Filters>,
  tell: (call: ReadCall, asked: Asked<Filters>) => (row: SqlRow) => Told,
): Listing<Told, Filters> {
  const order = terms.order ?? `${terms.day} DESC, r.rowid DESC`;
  const orders = terms.orders ?? {};
  const own = Object.entries<Filter>(filters ?? {});
  const joined = search.map((field) => `COALESCE(${field}, '')`).join(` || ' ' || `);
  const isCode = `? COLLATE NOCASE IN (${codes.join(', ')})`;
  const isPhone = `instr(${phone ? phoneDigitsIn(phone) : "''"}, ?)`;

  /** A file holds one business. A table that names it nevertheless has indexes that begin with it. */
  function source({ book, tenant }: ListCall): Condition {
    const isNamed = book.get("SELECT 1 FROM pragma_table_info(?) WHERE name = 'tenant_id'", [table]);
    const all = `FROM ${table} r ${join} WHERE (${where})`;
    return isNamed ? [`${all} AND r.tenant_id = ?`, tenant.id] : [all];
  }

  /** The rows some thousand at a time, as `rowid` counts them. */
  function* partsOf({ book }: ListCall): Generator<Condition> {
    const next = `SELECT MIN(rowid) AS first FROM ${table} WHERE rowid > ?`;
    for (let last = -1, first: SqlValue | undefined; ; last = Number(first) + AT_ONCE) {
      first = book.get(next, [last])?.first;
      if (first == null) return;
      yield ['r.rowid BETWEEN ? AND ?', first, Number(first) + AT_ONCE];
    }
  }

  /** SQLite ignores the case of English letters only, so texts with other letters are searched here. */
  function textCondition(call: ListCall, q: string): Condition {
    const [wanted, holds] = [searchedText(q), textFinder(q)];
    const [all, ...business] = texts ? [`FROM ${texts} r WHERE true`] : source(call);
    const [key, searched] = texts ? ['r.id', 'r.text'] : ['r.rowid', joined];
    const found: SqlValue[] = [];
    for (const [part, ...ends] of texts ? [['true'] as const] : partsOf(call)) {
      // As one text, which the library hands over three times as quickly as the rows. All of them together may be too long for one.
      const read = call.book.get(
        `SELECT json_group_array(json_array(${key}, substr(${searched}, 1, ${LONGEST_TEXT}))) AS texts
         ${all} AND ${part} AND ${searched} GLOB '*[^ -~]*'`,
        [...business, ...ends],
      );
      const others: [key: SqlValue, text: string][] = JSON.parse(String(read?.texts));
      for (const [key, text] of others) if (holds(text)) found.push(key);
    }
    const values = [`%${wanted.replace(/[\\%_]/g, '\\$&')}%`, JSON.stringify(found)];
    const isLike = `${searched} LIKE ? ESCAPE '\\'`;
    const isOther = 'SELECT value FROM json_each(?)';
    // Its codes stand among the texts.
    if (texts) return [`r.id IN (SELECT r.id ${all} AND ${isLike} UNION ALL ${isOther})`, ...values];
    return [
      `(${isLike} OR r.rowid IN (${isOther}) OR ${isCode} OR ${isPhone})`,
      ...values,
      q.trim(),
      searchedPhone(wanted),
    ];
  }

  function matching(call: ListCall, asked: Asked<Filters>): Condition {
    const { q, from, to } = asked;
    const given: Readonly<Record<string, string | number | undefined>> = asked;
    const conditions = [source(call)];
    if (q && (texts || joined)) conditions.push(textCondition(call, q));
    if (from) conditions.push([`${terms.day} >= ?`, from]);
    if (to) conditions.push([`${terms.day} <= ?`, to]);
    for (const [name, [, sql, bind]] of own) {
      const value = given[name];
      if (!sql || value === undefined) continue;
      if (typeof sql === 'function') conditions.push(sql(String(value), given));
      else conditions.push([`(${sql})`, bind ? bind(call, String(value)) : value]);
    }
    return [conditions.map(([sql]) => sql).join(' AND '), ...conditions.flatMap(([, ...bound]) => bound)];
  }

  /** The rows are chosen first, so that costly columns are worked out for them alone. */
  function read({ book }: ListCall, asked: Asked, [found, ...values]: Condition, size: number, skip: number) {
    const { q, sort = '' } = asked;
    const isExact = q && codes.length > 0;
    const [chosen, ...bound] = orders[sort]?.(asked) ?? [];
    const ranked = [isExact && `${isCode} DESC`, chosen, order].filter(Boolean).join(', ');
    const rank = [...(isExact ? [q.trim()] : []), ...bound];
    return book.all(
      `SELECT ${columns} FROM ${table} r ${join}
       WHERE r.rowid IN (SELECT r.rowid ${found} ORDER BY ${ranked} LIMIT ? OFFSET ?) ORDER BY ${ranked}`,
      [...values, ...rank, size, skip, ...rank],
    );
  }

  function rows(call: ReadCall, asked: Asked<Filters> = {}): Told[] {
    const { limit = terms.day ? LATEST : ALL, pageSize = limit, offset = 0 } = asked;
    return read(call, asked, matching(call, asked), pageSize, offset).map(tell(call, asked));
  }

  const sum = ({ book }: ListCall, [sql, ...values]: Condition, figure: string) =>
    Number(book.get(`SELECT ${figure} AS n ${sql}`, values)?.n);

  function page(call: ReadCall, asked: Asked<Filters> = {}): Page<Told> {
    const { limit = LATEST, pageSize = limit, page = 1, offset = (page - 1) * pageSize } = asked;
    const found = matching(call, asked);
    const rows = read(call, asked, found, pageSize, offset);
    // A page that isn't full is the last one.
    const isLast = rows.length < pageSize && (rows.length > 0 || offset === 0);
    const total = isLast ? offset + rows.length : sum(call, found, 'COUNT(*)');
    const totals = Object.entries(terms.totals ?? {}).map(([name, figure]) => [name, sum(call, found, figure)]);
    return {
      rows: rows.map(tell(call, asked)),
      total,
      page: Math.floor(offset / pageSize) + 1,
      pageSize,
      ...(terms.totals && { totals: Object.fromEntries(totals) }),
    };
  }

  function groups(call: ReadCall, asked: Asked<Filters>, by: string, figures: string): SqlRow[] {
    const [found, ...values] = matching(call, asked);
    return call.book.all(`SELECT ${by}, ${figures} ${found} GROUP BY 1`, values);
  }

  return {
    query: record({
      q: optional(text(200)),
      ...(terms.day && { from: optional(day), to: optional(day) }),
      page: optional(digits({ min: 1, max: 1_000_000 })),
      pageSize: optional(size),
      limit: optional(size),
      offset: optional(digits()),
      ...(terms.orders && { sort: optional(oneOf(...Object.keys(orders))) }),
      ...Object.fromEntries(own.map(([name, [reader]]) => [name, optional(reader)])),
    }) as Reader<Asked<Filters>>,
    page,
    rows,
    groups,
    count: (call, asked = {}) => sum(call, matching(call, asked), 'COUNT(*)'),
    list: (call, asked = {}) => (asked.page === undefined ? rows(call, asked) : page(call, asked)),
    find(call, id) {
      const [all, ...business] = source(call);
      return call.book.get(`SELECT ${columns} ${all} AND r.id = ?`, [...business, id]);
    },
  };
}

/** A telephone number without the marks between its digits, in which `searchedPhone` is looked for. */
export const phoneDigitsIn = (column: string) =>
  `replace(replace(replace(replace(${column}, ' ', ''), '-', ''), '(', ''), ')', '')`;

interface Listing<Told, Filters extends Record<string, Filter>> {
  /** For the route: reads what stands behind the question mark. */
  readonly query: Reader<Asked<Filters>>;
  /** A plain list, or a page where one was asked for. */
  list(call: ReadCall, asked?: Asked<Filters>): Told[] | Page<Told>;
  /** Always a plain list. */
  rows(call: ReadCall, asked?: Asked<Filters>): Told[];
  /** Always a page: for screens that read `rows`. */
  page(call: ReadCall, asked?: Asked<Filters>): Page<Told>;
  /** What the records of all pages come to, for each value of `by`. Both are SQL over the list's tables. */
  groups(call: ReadCall, asked: Asked<Filters>, by: string, figures: string): SqlRow[];
  /** How many there are. */
  count(call: ReadCall, asked?: Asked<Filters>): number;
  /** The row of one record, with the same columns. */
  find(call: ListCall, id: string): SqlRow | undefined;
}

export interface Terms<Filters> {
  readonly columns?: string;
  readonly join?: string;
  readonly where?: string;
  /** What `q` is looked for in. */
  readonly search?: readonly string[];
  /** A column with telephone numbers, which are found however they were written and are typed. */
  readonly phone?: string;
  /** In place of `search`, for a large table: SQL that gives the `id` and `text` of each record from a smaller one. */
  readonly texts?: string;
  /** Columns with codes. If a whole code was typed or scanned, its record comes first. */
  readonly codes?: readonly string[];
  /** The record's day. A list that has one begins with the latest and, unless told otherwise, ends after a thousand. */
  readonly day?: string;
  /** For lists without a day. */
  readonly order?: string;
  /** Other orders that somebody may choose by `sort`, each before the usual one. */
  readonly orders?: Readonly<Record<string, (asked: Given) => Condition>>;
  readonly filters?: Filters;
  /** Further figures over all pages, by name: `{ posted: "COALESCE(SUM(r.total_minor), 0)" }`. */
  readonly totals?: Readonly<Record<string, string>>;
}

/**
 * `bind` turns the value into what the column holds, such as an amount into minor units. Without `sql`, the filter matters only
 * to what is told of a record. As a function, `sql` can use other filters, too.
 */
export type Filter = readonly [
  reader: Reader<string | number>,
  sql?: string | ((value: string, asked: Given) => Condition),
  bind?: (call: ListCall, text: string) => SqlValue,
];

type Asked<Filters extends Record<string, Filter> = Record<never, Filter>> = {
  readonly q?: string | undefined;
  readonly from?: string | undefined;
  readonly to?: string | undefined;
  readonly page?: number | undefined;
  readonly pageSize?: number | undefined;
  readonly limit?: number | undefined;
  readonly offset?: number | undefined;
  readonly sort?: string | undefined;
} & { readonly [Name in keyof Filters]?: ReturnType<Filters[Name][0]> | undefined };

interface Page<Row> {
  readonly rows: Row[];
  /** How many rows there are on all pages. */
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
  readonly totals?: Readonly<Record<string, number>>;
}

type ListCall = Pick<Call, 'book' | 'tenant'>;
/** What somebody asked for, by its name. */
export type Given = Readonly<Record<string, string | number | undefined>>;
export type Condition = readonly [sql: string, ...values: SqlValue[]];

const size = digits({ min: 1, max: 5000 });
const LATEST = 1000;
const AT_ONCE = 5000;
/** For a list with a day that is wanted whole. */
export const ALL = -1;
