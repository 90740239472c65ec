import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { decodeHlc } from '../../packages/shared/hlc.ts';
import { searchedPhone, searchedText, textFinder } from '../../public/shared/search-text.ts';
import { mayRead } from '../business/access.ts';
import { phoneDigitsIn } from '../http/list.ts';
import { oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, type ReadCall } from '../http/route.ts';
import { SEARCHED_GOODS } from '../ledger/goods-texts.ts';

/** The search field of the top bar: the business's records by number, name, phone or reference. */

interface Source {
  /** Where the records of this source are read: who may not read them doesn't find them either. */
  path: string;
  from: string;
  where?: string;
  /** The record's number or name. */
  label: string;
  /** What tells it apart from others of that name. */
  secondary: string;
  /** What is searched besides. */
  more?: string;
  /** Tells apart records that even the secondary text doesn't. */
  detail?(call: ReadCall, id: unknown): string;
}

const party = (type: string, isInUse = 'archived_at IS NULL'): Omit<Source, 'path'> => ({
  from: 'parties r',
  where: `party_type = '${type}' AND ${isInUse} AND sync_state <> 'deleted'`,
  label: 'display_name',
  secondary: 'phone',
  more: phoneDigitsIn('phone'),
});

const nameOf = (id: string) => `(SELECT display_name FROM parties WHERE parties.id = r.${id})`;

const ownDocument = (kind: string): Omit<Source, 'path'> => ({
  from: 'server_documents r',
  where: `kind = '${kind}'`,
  label: 'number',
  secondary: nameOf('party_id'),
});

/** Of notes like "Receipt A-12" only the number is shown, because the word would be English in every language. */
const SALE_NOTES = `iif(notes GLOB 'Receipt [A-Z]*-[0-9]*' AND notes NOT GLOB '* * *', substr(notes, 9), substr(notes, 1, 80))`;

/** The kinds of records in the order in which they are shown. */
const SOURCES: Readonly<Record<string, Source>> = {
  customers: { path: '/customers/-', ...party('customer') },
  suppliers: { path: '/suppliers/-', ...party('supplier') },
  products: {
    path: '/products/-',
    from: `${SEARCHED_GOODS} r`,
    where: 'is_in_use',
    label: 'name',
    secondary: 'sku',
    more: 'barcode',
  },
  sales: {
    path: '/sales/-',
    from: 'sales r',
    label: 'invoice_no',
    // Nobody is named on most receipts. The notes hold the number that the customer has on paper.
    secondary: `COALESCE(${nameOf('customer_id')} || COALESCE(' · ' || ${SALE_NOTES}, ''), ${SALE_NOTES})`,
    more: 'notes',
    // Two tills without a connection may give two receipts one number.
    detail: whenAndWhat,
  },
  purchases: {
    path: '/purchases/-',
    from: 'purchases r',
    label: 'bill_no',
    secondary: nameOf('supplier_id'),
    // The number on the supplier's own paper.
    more: "(SELECT details ->> 'supplier_bill_no' FROM server_document_details d WHERE d.id = r.id)",
  },
  invoices: { path: '/invoices/-', ...ownDocument('invoice') },
  bills: { path: '/bills/-', ...ownDocument('bill') },
  purchase_orders: { path: '/purchase-orders/-', ...ownDocument('purchase_order') },
  accounts: {
    path: '/accounts/-',
    from: 'accounts r',
    where: "sync_state <> 'deleted'",
    label: 'name',
    secondary: 'code',
  },
  journals: {
    path: '/journal/-',
    from: 'journal_entries r',
    // The entries of sales and purchases are found through their documents.
    where: "state = 'final' AND source_type NOT IN ('sale', 'sale_cogs', 'purchase')",
    label: "COALESCE(NULLIF(trim(reference), ''), NULLIF(trim(memo), ''), entry_date)",
    secondary: 'memo',
    // The opening stock of each item has an entry of its own. Only its goods tell these apart.
    detail: openedGoods,
  },
  production_orders: {
    path: '/production-orders/-',
    from: 'production_orders r',
    label: 'order_no',
    secondary: '(SELECT name FROM products WHERE products.id = r.product_id)',
  },
  jobs: { path: '/jobs/-', ...ownDocument('job'), more: "content ->> 'title'" },
  appointments: { path: '/appointments/-', ...ownDocument('booking') },
  fixed_assets: { path: '/fixed-assets/-', from: 'fixed_assets r', label: 'name', secondary: 'asset_code' },
};

/** Sources with archived people, too: whom the business no longer deals with may still ask what it keeps of them. */
const WITH_ARCHIVED: typeof SOURCES = {
  customers: { path: '/customers/-', ...party('customer', 'true') },
  suppliers: { path: '/suppliers/-', ...party('supplier', 'true') },
};

/** Pages of earlier releases refuse an answer with kinds that they don't know. These stand apart in it. */
const LATER_SOURCES: typeof SOURCES = {
  customer_orders: { path: '/customer-pos/-', ...ownDocument('customer_po') },
  sales_orders: { path: '/sales-orders/-', ...ownDocument('sales_order') },
  delivery_challans: { path: '/delivery-challans/-', ...ownDocument('delivery_challan') },
};

/** What customers bring to the workshop, by its registration. It stands apart for the same reason. */
const CUSTOMER_ASSETS: typeof SOURCES = {
  customer_assets: {
    path: '/vehicles/-',
    from: `(SELECT a.*, a.rowid, p.tenant_id, p.display_name FROM server_customer_assets a
      JOIN parties p ON p.id = a.customer_id) r`,
    label: 'identity',
    secondary: "display_name || ' · ' || description",
  },
};

const MOST_OF_A_KIND = 5;
const LEAST_QUERY = 2;
const LONGEST_LABEL = 600;
const AT_ONCE = 20_000;
const LONGEST_SEARCHED = 2000;

export default defineRoutes(
  get('/search', { query: record({ q: text(120), with_archived: optional(oneOf('true')) }) }, (call) => {
    const query = searchedText(call.query.q);
    const search = (sources: typeof SOURCES) =>
      query.length < LEAST_QUERY
        ? []
        : Object.entries(sources)
            .filter(([, { path }]) => mayRead(call, path))
            .flatMap(([kind, source]) =>
              tellApart(call, source, find(call, source, query)).map((row) => tellResult(kind, row)),
            );
    return {
      source: 'online',
      results: search(call.query.with_archived ? { ...SOURCES, ...WITH_ARCHIVED } : SOURCES),
      more: search(LATER_SOURCES),
      customer_assets: search(CUSTOMER_ASSETS),
    };
  }),
);

const tellResult = (kind: string, { id, label, secondary }: SqlRow) => ({
  id,
  kind,
  label: String(label).slice(0, LONGEST_LABEL),
  secondary,
});

/**
 * The records whose name or number begins with the query first, then the latest. All records are looked
 * through for it: the plus has SQLite read them as they lie, and not here and there in the order of an index.
 */
function find({ book, tenant }: ReadCall, source: Source, query: string): SqlRow[] {
  const { from, where = 'true', label, secondary, more = "''" } = source;
  const records = `SELECT r.id, ${label} AS label, ${secondary} AS secondary, r.rowid AS age,
    ${label} || ' ' || COALESCE(${secondary}, '') || ' ' || COALESCE(${more}, '') AS searched
    FROM ${from} WHERE +r.tenant_id = ?1 AND ${where}`;
  // Telephone numbers are typed and kept with all sorts of marks between the digits.
  const wanted = [query, searchedPhone(query)];

  const found = book.all(
    `SELECT * FROM (${records}) WHERE trim(label) <> '' AND (searched LIKE ? ESCAPE '\\' OR searched LIKE ? ESCAPE '\\')
     ORDER BY label LIKE ? ESCAPE '\\' DESC, age DESC LIMIT ${MOST_OF_A_KIND}`,
    [tenant.id, ...wanted.map((one) => `%${literal(one)}%`), `${literal(query)}%`],
  );
  if (found.length === MOST_OF_A_KIND) return found;

  // SQLite knows the letters of English only; the others are compared here. As one text they come more quickly than in rows, but all
  // of them may be too long for one.
  const known = new Set(found.map(({ id }) => id));
  const holds = wanted.map(textFinder);
  const alike: string[] = [];
  const last = Number(book.get(`SELECT MAX(age) AS last FROM (${records})`, [tenant.id])?.last ?? -1);
  for (let first = 0; first <= last; first += AT_ONCE) {
    const read = book.get(
      `SELECT json_group_array(json_array(id, substr(searched, 1, ${LONGEST_SEARCHED}))) AS texts FROM (${records})
       WHERE age >= ? AND age < ? AND trim(label) <> '' AND searched GLOB '*[^ -~]*'`,
      [tenant.id, first, first + AT_ONCE],
    );
    const others: [id: string, searched: string][] = JSON.parse(String(read?.texts));
    for (const [id, text] of others) if (!known.has(id) && holds.some((each) => each(text))) alike.push(id);
  }
  if (alike.length === 0) return found;
  const rest = book.all(
    `SELECT * FROM (${records}) WHERE id IN (SELECT value FROM json_each(?2)) ORDER BY age DESC LIMIT ?3`,
    [tenant.id, JSON.stringify(alike), MOST_OF_A_KIND - found.length],
  );
  return [...found, ...rest];
}

function tellApart(call: ReadCall, { detail }: Source, found: SqlRow[]): SqlRow[] {
  const isShared = (text: unknown) => found.filter(({ secondary }) => secondary === text).length > 1;
  return found.map((row) => {
    if (!detail || !isShared(row.secondary)) return row;
    const texts = [row.secondary, detail(call, row.id)].filter(Boolean);
    return { ...row, secondary: texts.join(' · ') || null };
  });
}

function openedGoods({ book }: ReadCall, id: unknown): string {
  const goods = book.all(
    `SELECT p.name FROM journal_entries e
     JOIN stock_movements m ON m.tenant_id = e.tenant_id AND m.source_type = e.source_type AND m.source_id = e.source_id
     JOIN products p ON p.id = m.product_id WHERE e.id = ? AND e.source_type = 'opening_balance' LIMIT 3`,
    [String(id)],
  );
  return goods.map(({ name }) => name).join(', ');
}

function whenAndWhat({ book, tenant }: ReadCall, id: unknown): string {
  const sale = book.get('SELECT hlc, sale_date FROM sales WHERE id = ?', [String(id)]);
  const lines = book.all(
    `SELECT printf('%.10g × ', i.qty_scaled / 10000.0) || p.name AS goods
     FROM sale_items i JOIN products p ON p.id = i.product_id WHERE i.sale_id = ? ORDER BY i.line_no LIMIT 3`,
    [String(id)],
  );
  const sold = decodeHlc(String(sale?.hlc));
  const time = { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' } as const;
  const when = sold && new Date(sold.physical).toLocaleString('en-GB', { ...time, timeZone: tenant.timezone });
  return `${when ?? sale?.sale_date} · ${lines.map(({ goods }) => goods).join(', ')}`;
}

const literal = (text: string) => text.replace(/[\\%_]/g, '\\$&');
