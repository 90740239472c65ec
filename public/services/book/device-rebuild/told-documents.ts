import { AccountCode } from '../../../../packages/accounting-core/chart.ts';
import { quantityText } from '../../../../packages/database/posting/exact-amounts.ts';
import { linesOfTrade } from '../../../../packages/database/reads/trade.ts';
import type { SqliteLike, SqlRow } from '../../../../packages/database/sqlite-like.ts';

/**
 * A document of the old book with all that somebody needs to enter it again, in the words of that book: the next one may know
 * neither the goods nor the customer.
 */
export interface ToldDocument {
  readonly id: string;
  /** As operations name it; of an entry that belongs to a document, the kind of that. */
  readonly kind: string;
  /** The document to which an entry belongs. */
  readonly of?: string | null;
  readonly number: string | null;
  readonly day: string;
  readonly party: string | null;
  readonly items: readonly { name: string; qty: string; price?: string | null }[];
  /** Accounts, with what came in, or less than 0 what went out. */
  readonly accounts: readonly { name: string; amount: string }[];
  readonly notes: string | null;
  readonly discount?: string | null;
  readonly total: string | null;
  readonly currency: string;
}

/** So many of each kind, from the latest on: more than a shop enters between two copies of its books. */
const LATEST = 2_000;

const TRADED = `(
    SELECT json_group_array(json_object('name', name, 'qty', CAST(quantity AS TEXT), 'price', CAST(price AS TEXT)))
    FROM (${linesOfTrade('d.tenant_id', 'd.id')}))`;

/** Where the money went, or who owes it now. */
const posted = (amount: string, where: string) => `(
    SELECT json_group_array(json_object('name', a.name, 'amount', CAST(${amount} AS TEXT)))
    FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id JOIN accounts a ON a.id = l.account_id
    WHERE ${where})`;
const OF_DOCUMENT = "e.tenant_id = d.tenant_id AND e.source_id = d.id AND e.state <> 'superseded'";

// A large book lies packed, and is read from its end.
const latest = (table: string, where = '', limit = LATEST) =>
  `(SELECT * FROM (SELECT * FROM ${table} ORDER BY rowid DESC LIMIT ${limit}) WHERE sync_state <> 'deleted' ${where}) d`;

/** Until the server has numbered a document, only the till's receipt has a number that people know. */
const numberIn = (column: string) => `IIF(d.${column}_provisional, NULL, d.${column}) AS number`;

/** The stock, its cost and the equity of the first day: nobody enters what goes there. */
const BY_ITSELF = `'${AccountCode.Inventory}', '${AccountCode.CostOfGoodsSold}', '${AccountCode.OpeningBalanceEquity}'`;

const KINDS: readonly string[] = [
  `SELECT 'sale' AS kind, d.id, ${numberIn('invoice_no')}, d.sale_date AS day, p.display_name AS party, d.notes, d.currency,
    CAST(d.total_minor AS TEXT) AS total, CAST(d.discount_minor AS TEXT) AS discount,
    ${TRADED} AS items,
    ${posted('l.debit_minor', `${OF_DOCUMENT} AND e.source_type = 'sale' AND l.debit_minor > 0 AND LOWER(a.type) = 'asset'`)} AS accounts
   FROM ${latest('sales')} LEFT JOIN parties p ON p.id = d.customer_id`,
  `SELECT 'purchase' AS kind, d.id, ${numberIn('bill_no')}, d.purchase_date AS day, p.display_name AS party, d.currency,
    CAST(d.total_minor AS TEXT) AS total, CAST(d.discount_minor AS TEXT) AS discount,
    ${TRADED} AS items,
    ${posted('-l.credit_minor', `${OF_DOCUMENT} AND e.source_type = 'purchase' AND l.credit_minor > 0`)} AS accounts
   FROM ${latest('purchases')} LEFT JOIN parties p ON p.id = d.supplier_id`,
  `SELECT 'payment' AS kind, d.id, ${numberIn('payment_no')}, d.payment_date AS day, p.display_name AS party, d.currency,
    d.reference AS notes, json_array(json_object('name', COALESCE(a.name, d.method), 'amount',
      CAST(d.amount_minor * CASE d.direction WHEN 'receipt' THEN 1 ELSE -1 END AS TEXT))) AS accounts
   FROM ${latest('payments', "AND method <> 'document settlement'")} LEFT JOIN parties p ON p.id = d.party_id LEFT JOIN accounts a ON a.id = d.cash_account_id`,
  `SELECT 'expense' AS kind, d.id, ${numberIn('expense_no')}, d.expense_date AS day, d.notes, d.currency,
    ${posted('l.debit_minor - l.credit_minor', `${OF_DOCUMENT} AND e.source_type = 'expense'`)} AS accounts
   FROM ${latest('expenses')}`,
  // What only the server enters, such as a return, stands in the book as its entry and the goods that it moved.
  `SELECT COALESCE(d.source_type, 'journal_entry') AS kind, d.id, d.source_id AS "of", d.reference AS number, d.entry_date AS day,
    d.memo AS notes, d.currency,
    (SELECT json_group_array(json_object('name', i.name, 'qty', CAST(ABS(m.qty_delta_scaled) AS TEXT),
       'price', CASE d.source_type WHEN 'opening_balance' THEN CAST(m.unit_cost_minor AS TEXT) END))
     FROM stock_movements m JOIN products i ON i.id = m.product_id WHERE m.source_id = d.source_id) AS items,
    ${posted('l.debit_minor - l.credit_minor', `e.id = d.id AND (e.source_type = 'manual' OR a.code NOT IN (${BY_ITSELF}))`)} AS accounts
   FROM ${latest(
     'journal_entries',
     "AND state <> 'superseded' AND COALESCE(source_type, '') NOT IN ('sale', 'sale_cogs', 'purchase', 'payment', 'expense')",
     5 * LATEST,
   )}`,
];

/** The latest documents of an open book. */
export const toldDocuments = (db: Pick<SqliteLike, 'all'>): ToldDocument[] =>
  KINDS.flatMap((sql) => {
    try {
      return db.all(sql).map(toldDocument);
    } catch (error) {
      // A later release may have written the book, and have other columns. Then the lists tell what they know.
      console.warn('[rebuild] The old documents cannot be told:', error);
      return [];
    }
  });

function toldDocument({ items, accounts, ...row }: SqlRow): ToldDocument {
  return {
    ...(row as unknown as ToldDocument),
    items: listIn<{ name: string; qty: string }>(items).map((line) => ({
      ...line,
      qty: quantityText(BigInt(line.qty)),
    })),
    accounts: listIn(accounts),
  };
}

const listIn = <Row>(text: unknown): Row[] => (typeof text === 'string' ? JSON.parse(text) : []);

/** What the server has posted names the number of its document. Whoever writes a voucher names it as they like. */
const NUMBERS = `
  SELECT reference FROM journal_entries WHERE state = 'final' AND source_type IS NOT 'manual' ORDER BY rowid DESC LIMIT ${5 * LATEST}`;

/** The series in which the server numbers documents, with the last numbers that the book knows of them. */
export function lastNumbersIn(db: Pick<SqliteLike, 'all'>): Record<string, number> {
  const last: Record<string, number> = {};
  for (const { reference } of db.all(NUMBERS)) {
    const [, series, digits] = /^(.{1,30})-(\d{6,9})$/.exec(String(reference)) ?? [];
    if (series) last[series] = Math.max(last[series] ?? 0, Number(digits));
  }
  return last;
}
