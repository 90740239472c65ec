import { AccountCode } from '../../accounting-core/chart.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import { isBroughtIn } from '../brought-in.ts';
import { insert } from '../insert.ts';
import { OutboxError } from '../outbox-error.ts';
import { compareText } from '../reads/ageing-values.ts';
import type { SqliteLike, SqlRow } from '../sqlite-like.ts';
import { exactToNumber } from './exact-amounts.ts';

/** The part of a payment that settles one document. `bill_id` names an expense that is owed to a supplier. */
export interface Allocation {
  sale_id?: string;
  purchase_id?: string;
  bill_id?: string;
  amount_minor: number;
}

type Column = Exclude<keyof Allocation, 'amount_minor'>;

export interface OutstandingDocument {
  id: string;
  /** The member by which an allocation names the document. */
  column: Column;
  number: string;
  notes: string | null;
  date: string;
  outstandingMinor: number;
}

/**
 * Expenses that are owed to a supplier. Older ones, whose entry isn't marked as a bill, are left out: payments on account have
 * settled them, and no payment can name them.
 */
export const OWED_EXPENSES = `
  SELECT x.id, x.tenant_id, x.expense_no AS number, NULL AS notes, x.expense_date AS date, l.party_id, x.currency, x.amount_minor AS total_minor,
    x.created_at, iif(x.sync_state = 'deleted', 'void', 'posted') AS status
  FROM expenses x
  JOIN journal_entries e ON e.tenant_id = x.tenant_id AND e.source_type = 'expense' AND e.source_id = x.id
  JOIN journal_aging_context c ON c.entry_id = e.id AND c.context ->> 'target_id' = x.id
  JOIN journal_lines l ON l.journal_entry_id = e.id AND +l.party_id IS NOT NULL`;

/** Void and deleted documents owe nothing. */
const OF_SALES = `SELECT id, tenant_id, invoice_no AS number, notes, sale_date AS date, customer_id AS party_id, currency, total_minor,
  created_at FROM sales WHERE status <> 'void' AND sync_state <> 'deleted'`;
const OF_PURCHASES = `SELECT id, tenant_id, bill_no AS number, NULL AS notes, purchase_date AS date, supplier_id AS party_id, currency,
  total_minor, created_at FROM purchases WHERE status <> 'void' AND sync_state <> 'deleted'`;

const SOURCES: Readonly<Record<Column, string>> = {
  sale_id: OF_SALES,
  purchase_id: OF_PURCHASES,
  bill_id: `SELECT * FROM (${OWED_EXPENSES}) WHERE status <> 'void'`,
};

/** The query for what is owed on documents. Deleted payments don't count. */
const due = (column: Column) => {
  const [table, condition] =
    column === 'bill_id'
      ? ['payment_document_allocations', "a.document_kind = 'bill' AND a.document_id = d.id"]
      : ['payment_allocations', `a.${column} = d.id`];
  return `
  SELECT d.id, d.number, d.notes, d.date, d.created_at, CAST(d.total_minor AS TEXT) AS total, CAST(COALESCE((
    SELECT SUM(a.amount_minor) FROM ${table} a
    JOIN payments p ON p.id = a.payment_id AND p.tenant_id = a.tenant_id AND p.sync_state <> 'deleted'
    WHERE a.tenant_id = d.tenant_id AND ${condition}
  ), 0) AS TEXT) AS allocated
  FROM (${SOURCES[column]}) d WHERE d.tenant_id = ?`;
};

const outstandingOf = ({ total, allocated }: SqlRow) =>
  exactToNumber(BigInt(String(total)) - BigInt(String(allocated)), 'An outstanding balance');

/** The documents on which a customer still owes, or a supplier is owed, oldest first. */
export function outstandingDocuments(
  db: SqliteLike,
  partyId: string,
  isCustomer: boolean,
  tenantId: string,
  currency: string,
): OutstandingDocument[] {
  const columns: Column[] = isCustomer ? ['sale_id'] : ['purchase_id', 'bill_id'];
  const asked = [tenantId, partyId, currency];
  return columns
    .flatMap((column) =>
      db.all(`${due(column)} AND d.party_id = ? AND d.currency = ?`, asked).map((row) => ({ ...row, column })),
    )
    .map((row: SqlRow & { column: Column }) => ({
      document: {
        id: String(row.id),
        column: row.column,
        outstandingMinor: outstandingOf(row),
        number: String(row.number),
        notes: row.notes == null ? null : String(row.notes),
        date: String(row.date),
      },
      place: [row.date, row.created_at, row.id].map(String),
    }))
    .filter(({ document }) => document.outstandingMinor > 0)
    .sort((one, other) => one.place.reduce((order, part, at) => order || compareText(part, other.place[at] ?? ''), 0))
    .map(({ document }) => document);
}

/** The opening balance of a party. It is settled in its turn among the documents, but no payment can name it. */
interface BroughtForward {
  readonly date: string;
  readonly outstandingMinor: number;
}

/** The documents by date, with the rest of an opening balance among them. `documentsMinor` is what is due on all documents. */
export function inTurn<Document extends { readonly date: string }>(
  db: SqliteLike,
  { tenantId, partyId, isCustomer }: { tenantId: string; partyId: string; isCustomer: boolean },
  documents: readonly Document[],
  documentsMinor: number,
): (Document | BroughtForward)[] {
  const sums = db.get(
    `SELECT CAST(SUM(net) AS TEXT) AS balance, CAST(SUM(iif(is_opening, net, 0)) AS TEXT) AS opening,
       MIN(iif(is_opening, entry_date, NULL)) AS date
     FROM (SELECT (l.debit_minor - l.credit_minor) * ?1 AS net, ${isBroughtIn('e')} AS is_opening, e.entry_date
       FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
       WHERE l.party_id = ?2 AND +l.account_id = (SELECT id FROM accounts WHERE tenant_id = ?3 AND code = ?4))`,
    [isCustomer ? 1 : -1, partyId, tenantId, isCustomer ? AccountCode.AccountsReceivable : AccountCode.AccountsPayable],
  );
  const outstandingMinor = Math.min(Number(sums?.opening ?? 0), Number(sums?.balance ?? 0) - documentsMinor);
  if (outstandingMinor <= 0) return [...documents];
  const date = String(sums?.date);
  const isEarlier = (one: Document) => one.date < date;
  return [...documents.filter(isEarlier), { date, outstandingMinor }, ...documents.filter((one) => !isEarlier(one))];
}

/** Spreads the amount over the documents in their order, but first over those that it settled `before`. */
export function spread(
  amountMinor: number,
  documents: readonly (Pick<OutstandingDocument, 'id' | 'column' | 'outstandingMinor'> | BroughtForward)[],
  before: ReadonlyMap<string, number> = new Map(),
): Allocation[] {
  let left = amountMinor;
  const take = (mostMinor: number) => {
    const part = Math.max(0, Math.min(left, mostMinor));
    left -= part;
    return part;
  };
  const settledBefore = (one: (typeof documents)[number]) => ('id' in one && before.get(one.id)) || 0;
  const again = documents.map((one) => take(Math.min(settledBefore(one), one.outstandingMinor)));
  return documents.flatMap((one, at) => {
    const settled = again[at] ?? 0;
    const part = settled + take(one.outstandingMinor - settled);
    return 'id' in one && part > 0 ? [{ [one.column]: one.id, amount_minor: part }] : [];
  });
}

/** What is due on a document at this moment. */
export function dueOn(
  db: SqliteLike,
  tenantId: string,
  { sale_id, purchase_id, bill_id }: Omit<Allocation, 'amount_minor'>,
) {
  const column = sale_id ? 'sale_id' : bill_id ? 'bill_id' : 'purchase_id';
  const document = db.get(`${due(column)} AND d.id = ?`, [tenantId, sale_id ?? bill_id ?? purchase_id ?? null]);
  return document ? outstandingOf(document) : 0;
}

/** Writes an allocation against what is due on its document at this moment. */
export function allocate(
  db: SqliteLike,
  tenantId: string,
  payment: { id: string; currency: string },
  { amount_minor, ...document }: Allocation,
): void {
  if (amount_minor > dueOn(db, tenantId, document)) {
    throw new OutboxError(
      'OVER_ALLOCATED_DOCUMENT',
      'That is more than is due now. Enter less, or enter the rest separately',
    );
  }
  const { sale_id = null, purchase_id = null, bill_id } = document;
  const [table, named] = bill_id
    ? ['payment_document_allocations', { document_kind: 'bill', document_id: bill_id }]
    : ['payment_allocations', { sale_id, purchase_id }];
  insert(db, table, {
    id: uuidv7(),
    tenant_id: tenantId,
    payment_id: payment.id,
    ...named,
    amount_minor,
    currency: payment.currency,
  });
}
