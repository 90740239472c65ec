import { isOtherIncome } from '../../accounting-core/chart.ts';
import { sum } from '../../shared/decimal.ts';
import { lateList } from '../../shared/late-list.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { lateRows } from './late-rows.ts';
import { minorColumn } from './ledger-columns.ts';
import { accountTotals } from './ledger-totals.ts';
import { SOLD_WITHOUT_COST } from './unknown-costs.ts';

/** What all sales of the book come to, item by item. */
export interface GoodsSold {
  /** Those first that brought most. */
  readonly items: readonly ItemSold[];
  /** What the items come to. */
  readonly total: ItemSums;
  /**
   * What sales brought after all discounts and before tax, as it was posted: the items come to more where a whole bill had a
   * discount.
   */
  readonly revenue: bigint;
}

export interface ItemSold extends ItemSums {
  /** The product or service. */
  readonly id: string;
  readonly name: string;
  readonly isService: boolean;
}

interface ItemSums {
  /** In ten-thousandths. */
  readonly quantity: bigint;
  /** What the item brought after the discounts of its lines and before tax. */
  readonly revenue: bigint;
  /** Null where nobody knows yet what some of it had cost. */
  readonly cost: bigint | null;
}

/** What was sold on a day, less what came back: its revenue. `groupOf`: the group of an account in the chart, by its code. */
export function salesOn(db: SqliteLike, day: string, groupOf?: (code: string) => unknown): bigint {
  const posted = accountTotals(db, { to: day, since: day });
  return -sum(
    posted
      .filter(({ code, type }) => type.toLowerCase() === 'income' && !isOtherIncome({ code, group: groupOf?.(code) }))
      .map(({ periodNet }) => BigInt(periodNet)),
  );
}

const TAKEN_BACK = "(status = 'void' OR sync_state = 'deleted')";

/**
 * Sales that were taken back on a later day than their own: their month was closed by then. They stay in what is said of it, and come
 * off on that day.
 */
const TAKEN_BACK_LATER = `
  SELECT s.*, MAX(r.entry_date) AS taken_back_on FROM sales s
  CROSS JOIN journal_entries e ON e.source_type = 'sale' AND e.source_id = s.id
  CROSS JOIN journal_entries r ON r.source_type = 'reversal' AND r.source_id = e.id AND r.entry_date > s.sale_date
  WHERE (s.status = 'void' OR s.sync_state = 'deleted') GROUP BY s.id`;

/** On which day each of these formal invoices was taken back: devices know them by their entries alone. */
export function invoicesTakenBackOn(db: SqliteLike, ids: readonly string[]): Map<string, string> {
  const rows = db.all(
    `SELECT e.source_id AS id, MAX(r.entry_date) AS day FROM json_each(?) asked
     CROSS JOIN journal_entries e ON e.source_type = 'invoice' AND e.source_id = asked.value
     CROSS JOIN journal_entries r ON r.source_type = 'reversal' AND r.source_id = e.id GROUP BY 1`,
    [JSON.stringify(ids)],
  );
  return new Map(rows.map(({ id, day }) => [String(id), String(day)]));
}

/** The sales that count for a business (?1) in the days from ?2 to ?3, and how often: once, or once less where one is taken back. */
export const SOLD_IN_DAYS = `
  SELECT id, 1 AS times FROM sales WHERE tenant_id = ?1 AND sale_date BETWEEN ?2 AND ?3 AND NOT ${TAKEN_BACK}
  UNION ALL
  SELECT * FROM (
    SELECT id, (sale_date BETWEEN ?2 AND ?3) - (taken_back_on BETWEEN ?2 AND ?3) AS times FROM (${TAKEN_BACK_LATER}))
  WHERE times <> 0`;

/** What the sales of a day came to, with tax and before returns. */
export interface SalesDay {
  readonly day: string;
  readonly count: number;
  readonly gross: bigint;
  readonly tax: bigint;
}

/** All days on which something was sold, the first one first. `takenBack`: sales that count no more, also where the book doesn't know it yet. */
export function salesByDay(db: SqliteLike, takenBack: readonly string[] = []): SalesDay[] {
  const found = db.get(
    `
    SELECT json_group_array(json_array(sale_date, sales, CAST(gross AS TEXT), CAST(tax AS TEXT)) ORDER BY sale_date) AS days
    FROM (
      SELECT sale_date, SUM(sales) AS sales, SUM(subtotal_minor - discount_minor + tax_minor) AS gross, SUM(tax_minor) AS tax
      FROM (
        SELECT sale_date, sales, subtotal_minor, discount_minor, tax_minor FROM sales_days
        UNION ALL
        SELECT iif(times = 1, sale_date, taken_back_on), times, times * subtotal_minor, times * discount_minor, times * tax_minor
        FROM (${TAKEN_BACK_LATER}) CROSS JOIN (SELECT 1 AS times UNION ALL SELECT -1)
        UNION ALL
        SELECT sale_date, -1, -subtotal_minor, -discount_minor, -tax_minor FROM sales
        WHERE id IN (SELECT value FROM json_each(?)) AND NOT ${TAKEN_BACK})
      GROUP BY sale_date)
    WHERE sales <> 0 OR gross <> 0`,
    [JSON.stringify(takenBack)],
  );
  const days: [day: string, count: number, gross: string, tax: string][] = JSON.parse(String(found?.days));
  return days.map(([day, count, gross, tax]) => ({ day, count, gross: BigInt(gross), tax: BigInt(tax) }));
}

/** Lines with how often each counts. */
const ofAllTime = (table: Lines) =>
  `(SELECT 1 AS times) CROSS JOIN ${table} WHERE sale_id NOT IN (SELECT id FROM sales WHERE ${TAKEN_BACK})`;
const ofSomeDays = (table: Lines) => `(${SOLD_IN_DAYS}) sold CROSS JOIN ${table} l ON l.sale_id = sold.id`;

const linesBy = (lines: string, id: string, cost: string) => `
  SELECT ${id} AS id, SUM(times * qty_scaled) AS quantity, SUM(times * line_total_minor) AS listed,
    SUM(times * discount_minor) AS discount, SUM(times * tax_minor) AS tax,
    iif(COUNT(${cost}) = COUNT(*), SUM(times * ${cost}), NULL) AS cost
  FROM ${lines} GROUP BY ${id}`;
type Lines = 'sale_items' | 'sale_service_items';

/** The book keeps the sums of all time (`migrations/sold.ts`). */
const GOODS_OF_ALL_TIME = `
  SELECT product_id AS id, qty_scaled AS quantity, line_total_minor AS listed, discount_minor AS discount, tax_minor AS tax,
    iif(costed_lines = lines, cogs_minor, NULL) AS cost
  FROM goods_sold WHERE lines > 0`;

/** All as one text: row by row they would take twice as long. A cost is null as soon as one of them is. */
const sumsOf = (sold: string) => `
  SELECT json_group_array(json_array(id, quantity, listed - discount, cost)) AS sums, CAST(SUM(listed) AS TEXT) AS listed
  FROM (${sold})`;

/** Reads the tax of each item, where all prices hold theirs. */
const taxesOf = (goods: string, services: string) => `
  SELECT json_group_object(id, tax) AS taxes, '[]' AS mixed
  FROM (SELECT id, tax FROM (${goods}) UNION ALL SELECT id, tax FROM (${services}))`;

/**
 * Where prices hold their tax, the lines of a sale come to its subtotal and that tax; elsewhere to the subtotal alone. One bill may
 * have both kinds: then all its lines are given.
 */
const taxesInSome = (sales: string) => {
  const total = (table: Lines) =>
    `COALESCE((SELECT SUM(line_total_minor) FROM ${table} l WHERE l.tenant_id = s.tenant_id AND l.sale_id = s.id), 0)`;
  const linesIn = (table: Lines, id: string) => `
    SELECT h.*, ${id} AS item, line_total_minor AS amount, l.discount_minor AS off, l.tax_minor AS tax
    FROM holding h JOIN ${table} l ON l.tenant_id = h.tenant_id AND l.sale_id = h.id`;
  return `
    WITH holding AS MATERIALIZED (
      SELECT * FROM (
        SELECT s.id, times, tenant_id, tax_minor AS charged, discount_minor AS discount,
          ${total('sale_items')} + ${total('sale_service_items')} - subtotal_minor AS inside
        FROM ${sales} AND tax_minor > 0)
      WHERE inside > 0
    ), lines AS (${linesIn('sale_items', 'product_id')} UNION ALL ${linesIn('sale_service_items', 'service_id')})
    SELECT (SELECT json_group_object(item, tax) FROM (
        SELECT item, SUM(times * tax) AS tax FROM lines WHERE inside = charged GROUP BY item)) AS taxes,
      (SELECT json_group_array(json_array(id, inside, discount, item, amount, off, tax, times)) FROM lines
        WHERE inside <> charged) AS mixed`;
};

/** A sum that a number can't hold exactly fails once it is read. */
type Sums = [id: string, quantity: number, revenue: number, cost: number | null];
const REVENUE = 2;
const COST = 3;

const SALES_OF_SOME_DAYS = `(${SOLD_IN_DAYS}) sold CROSS JOIN sales s ON s.id = sold.id`;
const SALES_OF_ALL_TIME = `(SELECT 1 AS times) CROSS JOIN sales s WHERE NOT ${TAKEN_BACK}`;

const serviceNamesOf = (lines: string) => `
  SELECT service_id AS id, MIN(description) AS description, (SELECT notes FROM sales WHERE id = sale_id) AS notes
  FROM ${lines} GROUP BY service_id`;

/** Billed work follows the name of its service: with its day, or with its project, which the sale notes too. */
function serviceName(description: string, notes: string): string {
  const about = ` · ${notes}`;
  const said = notes && description.endsWith(about) ? description.slice(0, -about.length) : description;
  return said.replace(/ · \d{1,2} [A-Z][a-z]+ \d{4}\b.*$/s, '');
}

type MixedLine = [
  sale: string,
  inside: number,
  allDiscounts: number,
  item: string,
  amount: number,
  discount: number,
  tax: number,
  times: number,
];

/**
 * Adds the tax in the prices of each item, of bills on which only some prices hold it. How much it is in all was posted. Which lines
 * it is of show their rates: a tax of 5 is 5% of 100, or in 105.
 */
function addMixed(taxes: Map<string, number>, lines: readonly MixedLine[]): void {
  const bills = new Map<string, MixedLine[]>();
  for (const line of lines) {
    const bill = bills.get(line[0]);
    if (bill) bill.push(line);
    else bills.set(line[0], [line]);
  }
  for (const bill of bills.values()) {
    const [[, inside, allDiscounts] = ['', 0, 0]] = bill;
    const times = bill[0]?.[7] ?? 1;
    const before = bill.reduce((total, [, , , , amount, discount]) => total + amount - discount, 0);
    const after = before - allDiscounts + bill.reduce((total, [, , , , , discount]) => total + discount, 0);
    let left = inside;
    const byRate = bill
      .map(([, , , item, amount, discount, tax]) => {
        const paid = ((amount - discount) * after) / before;
        return { item, tax, likely: oddness(tax, paid) - oddness(tax, paid - tax) };
      })
      .sort((one, other) => other.likely - one.likely);
    for (const { item, tax } of byRate) {
      if (tax > left) continue;
      left -= tax;
      taxes.set(item, (taxes.get(item) ?? 0) + times * tax);
    }
    // Of very small amounts no rate can be told. The sum is right all the same.
    const [first] = byRate;
    if (first) taxes.set(first.item, (taxes.get(first.item) ?? 0) + times * left);
  }
}

/** How far a tax is from what the nearest half of a percent would be. */
function oddness(tax: number, base: number): number {
  const halves = base > 0 ? Math.round((tax / base) * 200) : 0;
  return Math.abs((base * halves) / 200 - tax);
}

/** What was sold in all time, or on some days, both ends included. */
export const goodsSold = (db: SqliteLike, tenantId: string, days?: { from: string; to: string }): GoodsSold =>
  (days ? undefined : lateGoodsSold(db)) ?? wholeGoodsSold(db, tenantId, days);

/**
 * Reads each item when somebody looks at it: those of a large shop take a phone half a second, and people look at what sold best.
 * Undefined where an item's revenue has to be worked out, because only some prices hold their tax, and for who sells services.
 */
function lateGoodsSold(db: SqliteLike): GoodsSold | undefined {
  const all = db.get(`
    SELECT COUNT(*) AS items, COUNT(cost) AS costed, ${['quantity', 'listed', 'discount', 'tax', 'cost'].map(asText)},
      EXISTS (SELECT 1 FROM sale_service_items) AS services
    FROM (${GOODS_OF_ALL_TIME})`);
  const bills = db.get(`SELECT ${['subtotal_minor', 'discount_minor', 'tax_minor'].map(asText)} FROM sales_days`);
  const [listed, tax, subtotal] = [all?.listed, all?.tax, bills?.subtotal_minor].map(minorColumn) as [
    bigint,
    bigint,
    bigint,
  ];
  const taxInside = listed - subtotal;
  const isTaxInside = taxInside !== 0n;
  if (all?.services || (isTaxInside && taxInside !== minorColumn(bills?.tax_minor))) return undefined;

  const read = (direction: 'DESC' | 'ASC', count: number): Sums[] => {
    const idDirection = direction === 'DESC' ? 'ASC' : 'DESC';
    const found = db.get(
      `SELECT json_group_array(json_array(id, quantity, revenue, cost)) AS sums FROM (
         SELECT id, quantity, listed - discount ${isTaxInside ? '- tax' : ''} AS revenue, cost FROM (${GOODS_OF_ALL_TIME})
         ORDER BY revenue ${direction}, id ${idDirection} LIMIT ?)`,
      [count],
    );
    const sums: Sums[] = JSON.parse(String(found?.sums));
    const ids = sums.map(([id]) => id);
    const uncosted = count === WITHOUT_LIMIT ? uncostedOf(db) : uncostedOf(db, ids);
    for (const one of sums) if (uncosted.has(one[0])) one[COST] = null;
    return sums;
  };
  const length = Number(all?.items);
  let best: readonly Sums[] = [];
  const sumsAt = lateRows(() => length, {
    first(count) {
      best = read('DESC', count);
      return best;
    },
    last: (count) => read('ASC', count),
    all() {
      // Others may have sold since: an item that is now among the best would be missing from what follows them.
      const told = new Set(best.map(([id]) => id));
      return [...best, ...read('DESC', WITHOUT_LIMIT).filter(([id]) => !told.has(id))];
    },
  });
  const productName = productNames(db);
  return {
    revenue: subtotal - minorColumn(bills?.discount_minor),
    items: lateList(length, (at) => new Sold(sumsAt(at) ?? TAKEN_BACK_SINCE, false, productName)),
    total: {
      quantity: minorColumn(all?.quantity),
      revenue: listed - minorColumn(all?.discount) - (isTaxInside ? tax : 0n),
      // The last to be looked at: to find out reads all goods.
      get cost() {
        return all?.costed !== all?.items || uncostedOf(db).size > 0 ? null : minorColumn(all?.cost);
      },
    },
  };
}

/** How much was sold of each product in all time, by id, in ten-thousandths. */
export function quantitiesSold(db: SqliteLike): Map<string, bigint> {
  const found = db.get(`SELECT json_group_array(json_array(id, quantity)) AS sums FROM (${GOODS_OF_ALL_TIME})`);
  const sums: [string, number][] = JSON.parse(String(found?.sums));
  return new Map(sums.map(([id, quantity]) => [id, minorColumn(quantity)]));
}

const WITHOUT_LIMIT = -1;

/** Of which goods nobody knows what they cost: of all that were sold, or of some. */
function uncostedOf(db: SqliteLike, ids?: readonly string[]): ReadonlySet<unknown> {
  const found = ids
    ? db.all(`${SOLD_WITHOUT_COST} AND p.id IN (SELECT value FROM json_each(?))`, [JSON.stringify(ids)])
    : db.all(SOLD_WITHOUT_COST);
  return new Set(found.map(({ id }) => id));
}

/** Where the list was longer when it was counted: whoever shows it hears of that change, and reads it anew. */
const TAKEN_BACK_SINCE: Sums = ['', 0, 0, 0];

const asText = (column: string) => `CAST(SUM(${column}) AS TEXT) AS ${column}`;

function wholeGoodsSold(db: SqliteLike, tenantId: string, days?: { from: string; to: string }): GoodsSold {
  const linesOf = days ? ofSomeDays : ofAllTime;
  const given = days ? [tenantId, days.from, days.to] : [];
  const goodsOf = days ? linesBy(linesOf('sale_items'), 'product_id', 'cogs_minor') : GOODS_OF_ALL_TIME;
  const servicesOf = linesBy(linesOf('sale_service_items'), 'service_id', '0');
  let listed = 0n;
  const sumsIn = (sold: string): Sums[] => {
    const found = db.get(sumsOf(sold), given);
    listed += minorColumn(found?.listed);
    return JSON.parse(String(found?.sums));
  };
  const goods = sumsIn(goodsOf);
  const uncosted = uncostedOf(db);
  for (const sums of goods) if (uncosted.has(sums[0])) sums[COST] = null;
  const services = sumsIn(servicesOf);
  const described = services.length > 0 ? db.all(serviceNamesOf(linesOf('sale_service_items')), given) : [];
  const serviceNames = new Map(
    described.map(({ id, description, notes }) => [id, serviceName(String(description ?? ''), String(notes ?? ''))]),
  );
  const all = db.get(
    `SELECT CAST(SUM(times * (subtotal_minor - discount_minor)) AS TEXT) AS revenue,
       CAST(SUM(times * subtotal_minor) AS TEXT) AS subtotal, CAST(SUM(times * tax_minor) AS TEXT) AS tax
     FROM ${days ? SALES_OF_SOME_DAYS : '(SELECT 1 AS times) CROSS JOIN sales_days'}`,
    given,
  );
  const taxInside = listed - minorColumn(all?.subtotal);
  if (taxInside !== 0n) {
    const isEverywhere = taxInside === minorColumn(all?.tax);
    const found = db.get(
      isEverywhere
        ? taxesOf(goodsOf, servicesOf)
        : taxesInSome(days ? `${SALES_OF_SOME_DAYS} WHERE TRUE` : SALES_OF_ALL_TIME),
      given,
    );
    const taxes = new Map<string, number>(Object.entries(JSON.parse(String(found?.taxes))));
    addMixed(taxes, JSON.parse(String(found?.mixed)));
    for (const sums of [...goods, ...services]) sums[REVENUE] -= taxes.get(sums[0]) ?? 0;
  }
  const productName = productNames(db);
  const serviceNameOf = (id: string) => serviceNames.get(id) ?? '';
  // As plain numbers they are put in order and added up in a fraction of the time.
  const sold = [...goods, ...services].sort((one, other) => other[REVENUE] - one[REVENUE]);
  const isService = new Set(services);
  return {
    revenue: minorColumn(all?.revenue),
    items: sold.map((sums) =>
      isService.has(sums) ? new Sold(sums, true, serviceNameOf) : new Sold(sums, false, productName),
    ),
    total: {
      quantity: totalOf(sold.map(([, quantity]) => quantity)),
      revenue: totalOf(sold.map(([, , revenue]) => revenue)),
      cost: sold.some(([, , , cost]) => cost === null) ? null : totalOf(sold.map(([, , , cost]) => cost ?? 0)),
    },
  };
}

/** Numbers hold nearly every such sum. */
function totalOf(amounts: readonly number[]): bigint {
  let total = 0;
  for (const amount of amounts) {
    total += amount;
    if (!Number.isSafeInteger(amount) || !Number.isSafeInteger(total)) return sum(amounts.map(minorColumn));
  }
  return BigInt(total);
}

/** Few of them are looked at. */
class Sold implements ItemSold {
  readonly #sums: Sums;
  readonly #nameOf: (id: string) => string;

  constructor(
    sums: Sums,
    readonly isService: boolean,
    nameOf: (id: string) => string,
  ) {
    this.#sums = sums;
    this.#nameOf = nameOf;
  }

  get id(): string {
    return this.#sums[0];
  }

  get name(): string {
    return this.#nameOf(this.id);
  }

  get quantity(): bigint {
    return minorColumn(this.#sums[1]);
  }

  get revenue(): bigint {
    return minorColumn(this.#sums[REVENUE]);
  }

  get cost(): bigint | null {
    const [, , , cost] = this.#sums;
    return cost === null ? null : minorColumn(cost);
  }
}

/** How many names a screen shows. */
const FEW = 100;

/**
 * Tells the names of products. Few of thousands are looked at: they are read one by one, and all at once only for who wants
 * more.
 */
function productNames(db: SqliteLike): (id: string) => string {
  const names = new Map<string, string>();
  let hasAll = false;
  return (id) => {
    if (!hasAll && !names.has(id) && names.size >= FEW) {
      hasAll = true;
      const all = db.get('SELECT json_group_array(json_array(id, name)) AS names FROM products');
      for (const [product, name] of JSON.parse(String(all?.names))) names.set(product, name);
    }
    if (!hasAll && !names.has(id))
      names.set(id, String(db.get('SELECT name FROM products WHERE id = ?', [id])?.name ?? ''));
    return names.get(id) ?? '';
  };
}

/** What each supplier is owed, by id; below zero where the business has paid ahead. */
export function owedToSuppliers(db: SqliteLike, tenantId: string): Map<string, bigint> {
  const rows = db.all(
    `SELECT s.party_id AS id, CAST(-SUM(s.net_minor) AS TEXT) AS owed
     FROM accounts a CROSS JOIN party_sums s ON s.account_id = a.id AND s.lines > 0
     JOIN parties p ON p.id = s.party_id AND p.tenant_id = ? AND p.party_type = 'supplier'
     WHERE a.is_control = 1 GROUP BY s.party_id`,
    [tenantId],
  );
  return new Map(rows.map(({ id, owed }) => [String(id), minorColumn(owed)]));
}

/** The lines of a sale or purchase, by the SQL of its tenant and its id. `amount` is less the discount of the line. */
export const linesOfTrade = (tenant: string, document: string): string => `
  SELECT 1 AS part, line_no, (SELECT name FROM products WHERE id = product_id) AS name, qty_scaled AS quantity,
    unit_price_minor AS price, line_total_minor - discount_minor AS amount
  FROM sale_items WHERE tenant_id = ${tenant} AND sale_id = ${document}
  UNION ALL
  SELECT 2, line_no, description, qty_scaled, unit_price_minor, line_total_minor - discount_minor
  FROM sale_service_items WHERE tenant_id = ${tenant} AND sale_id = ${document}
  UNION ALL
  SELECT 3, line_no, (SELECT name FROM products WHERE id = product_id), qty_scaled, unit_cost_minor, line_total_minor
  FROM purchase_items WHERE tenant_id = ${tenant} AND purchase_id = ${document}`;
