import { quantityText } from '../../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { directionOf, NOBODY } from '../../../shared/pull-book/documents.ts';
import { HeldRows } from '../../../shared/pull-book/held-rows.ts';
import { type Incoming, putDoc, putRecord } from '../../../shared/pull-book/merge.ts';
import { receiptNumberIn } from '../../../shared/receipt-number.ts';
import type {
  BookDocument,
  BookPayment,
  JournalRow,
  PostedLine,
  PurchaseBill,
  SalesInvoice,
} from '../../../shared/shell-records.ts';
import { exactText, fromMinor } from './amounts.ts';
import { among, type Book, type Reading, read, textOf } from './read.ts';

/** The documents of a table with the names of their parties. `number`, `day`, `amount` and `party` are its columns. */
const documents =
  (table: string, columns: Record<'number' | 'day' | 'amount' | 'party', string>, more: string): Reading =>
  (isPart) =>
    `
  SELECT d.id, d.${columns.number} AS number, d.${columns.number}_provisional AS provisional, d.${columns.day} AS day,
    CAST(d.${columns.amount} AS TEXT) AS amount, d.currency, d.sync_state, d.sync_state = 'deleted' AS gone,
    d.${columns.party} AS party_id, p.display_name AS party, ${more}
  FROM ${table} d LEFT JOIN parties p ON p.id = d.${columns.party}
  ${isPart ? `WHERE ${among('d.rowid')}` : ''}`;

const SOLD = `(
    SELECT json_group_array(json_object('c', i.sku, 'n', i.name, 'scaled', CAST(l.qty_scaled AS TEXT)))
    FROM sale_items l CROSS JOIN products i ON i.id = l.product_id WHERE l.sale_id = d.id
  )`;

const salesWith = (sold: string) =>
  documents(
    'sales',
    { number: 'invoice_no', day: 'sale_date', amount: 'total_minor', party: 'customer_id' },
    `d.status, d.notes, d.due_date, CAST(d.tax_minor AS TEXT) AS tax, ${sold} AS sold`,
  );

/** The server tells what was sold with all the sales that it has, so that is read only where it doesn't know them yet. */
export const SALES = salesWith(`CASE WHEN d.invoice_no_provisional = 1 THEN ${SOLD} END`);

/**
 * The latest sales, whole, before the lists have them: all of their days, so that they stand there in the same order. Of the
 * invoices that stand between them in some shops, the device book has only the entries.
 */
const LATEST_SALES = `
  SELECT rowid AS row FROM sales WHERE sale_date >= (SELECT sale_date FROM sales ORDER BY sale_date DESC LIMIT 1 OFFSET ?)
    AND NOT EXISTS (SELECT 1 FROM journal_entries WHERE source_type = 'invoice')`;

export function latestSales(db: Book, least: number): SalesInvoice[] {
  const rows = read(db, LATEST_SALES, [least - 1]).map(({ row }) => Number(row));
  const invoices: SalesInvoice[] = [];
  const held = new HeldRows(invoices);
  const at = new Date().toISOString();
  for (const sale of rows.length > 0 ? read(db, salesWith(SOLD)(true), [JSON.stringify(rows)]) : []) {
    if (!sale.gone) mergeSale(held, sale, at);
  }
  return invoices;
}
export const PURCHASES = documents(
  'purchases',
  { number: 'bill_no', day: 'purchase_date', amount: 'total_minor', party: 'supplier_id' },
  'd.status',
);
export const PAYMENTS = documents(
  'payments',
  { number: 'payment_no', day: 'payment_date', amount: 'amount_minor', party: 'party_id' },
  'd.direction, d.method, d.reference, d.cash_account_id',
);

/** One pass over the lines: two questions for each entry would take half a minute in a book of ten thousand. */
export const ENTRIES: Reading = (isPart) => `
  SELECT e.id, e.reference, e.memo, e.currency, e.source_id, e.sync_state = 'deleted' OR e.state = 'superseded' AS gone,
    CAST(SUM(l.debit_minor) AS TEXT) AS debit, CAST(SUM(l.credit_minor) AS TEXT) AS credit
  FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
  ${isPart ? `WHERE ${among('e.rowid')}` : ''} GROUP BY e.id`;

export function mergeSale(invoices: HeldRows<SalesInvoice>, sale: SqlRow, at: string): number {
  const ref = receiptNumberIn(sale.notes);
  const row = {
    // As the till lists it: until the server has numbered the sale, the customer's paper has its only number.
    ...(sale.provisional && ref && { no: ref }),
    res: 'sale',
    ref,
    sln: soldLines(sale.sold),
    cust: textOf(sale.party_id),
    due: textOf(sale.due_date),
    tax: fromMinor(sale.tax, String(sale.day), sale.currency),
    taxm: exactText(sale.tax),
    st: textOf(sale.status) || 'Open',
    ...sentByEngine(sale, at),
  } as const;
  return mergeDocument(invoices, sale, row, ['no', 'sln']);
}

function soldLines(sold: unknown): PostedLine[] | undefined {
  if (typeof sold !== 'string') return undefined;
  const lines: { c: string; n: string; scaled: string }[] = JSON.parse(sold);
  return lines.map(({ c, n, scaled }) => {
    const qText = quantityText(BigInt(scaled));
    return { c, n, q: Number(qText), qText };
  });
}

export const mergePurchase = (bills: HeldRows<PurchaseBill>, purchase: SqlRow, sy: string) =>
  mergeDocument(bills, purchase, {
    res: 'purchase',
    sup: textOf(purchase.party_id),
    st: textOf(purchase.status) || 'Open',
    ...(purchase.sync_state === 'synced' ? { sy } : { v6: true }),
  });

export const mergePayment = (payments: HeldRows<BookPayment>, payment: SqlRow, at: string) =>
  mergeDocument(payments, payment, {
    mode: textOf(payment.method) ?? 'cash',
    reference: textOf(payment.reference),
    sourceId: textOf(payment.cash_account_id),
    dir: directionOf(payment.direction),
    ...sentByEngine(payment, at),
  });

export const mergeEntry = (journal: HeldRows<JournalRow>, entry: SqlRow, sy: string) =>
  putRecord(
    journal,
    {
      uid: String(entry.id),
      no: textOf(entry.reference),
      nar: textOf(entry.memo) || NOBODY,
      dr: fromMinor(entry.debit, undefined, entry.currency),
      cr: fromMinor(entry.credit, undefined, entry.currency),
      drm: exactText(entry.debit),
      crm: exactText(entry.credit),
      sy,
    },
    'no',
  );

/** The engine's queue sends the document, so the shell must not. Until the server has it, it has no `sy`. */
const sentByEngine = ({ sync_state }: SqlRow, at: string) => ({
  v6: true,
  sy: sync_state === 'synced' ? at : undefined,
});

/** Until the device book has the server's number, what the list has in the fields `asGood` is as good or better. */
function mergeDocument<Row extends BookDocument & { res?: string }>(
  rows: HeldRows<Row>,
  document: SqlRow,
  more: Incoming<Row>,
  asGood: readonly (keyof Row)[] = ['no'],
): number {
  const uid = String(document.id);
  const day = String(document.day);
  const [held] = rows.find('uid', uid);
  // Nobody edits a posted document. What the engine has sent waits for nothing here any more.
  if (held?.v6 && held.fresh && document.sync_state === 'synced') rows.update(held, { fresh: false });
  const row = {
    uid,
    no: String(document.number),
    party: textOf(document.party) || NOBODY,
    dt: day,
    amt: fromMinor(document.amount, day, document.currency),
    amtm: exactText(document.amount),
    ...more,
  };
  return putDoc(rows, row as Incoming<Row>, 'no', document.provisional ? asGood : []);
}
