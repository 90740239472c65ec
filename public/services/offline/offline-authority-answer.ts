import type { LocalBook, OutboxOperation } from '../../../packages/database/open-book.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { isDocumentId, type OfflineCreateAnswer } from '../document-identity.ts';
import type { OfflineKind } from './offline-body-map.ts';
import { type Body, isPresent, majorToMinor, offlineMoney } from './offline-body-map-values.ts';

interface Posted {
  /** The document as the book has it now; whole amounts are text. */
  row: SqlRow;
  operation: OutboxOperation;
  body: Body;
  /** Writes minor units as the server does. What is absent is never shown as zero. */
  money(minor: unknown): string;
}

interface Answer {
  /** What to read of the document. */
  columns: string;
  amounts: readonly string[];
  members(posted: Posted): Record<string, unknown>;
}

const ANSWERS: Readonly<Record<OfflineKind, Answer>> = {
  offlineSale: {
    // What was paid for the sale in whose place this one is pays for this.
    columns: `invoice_no, customer_id, currency, (SELECT CAST(SUM(a.amount_minor) AS TEXT) FROM payment_allocations a
      JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted' WHERE a.sale_id = sales.id) AS paid FROM sales`,
    amounts: ['total_minor', 'subtotal_minor', 'discount_minor', 'tax_minor'],
    members({ row, body, money }) {
      const total = BigInt(String(row.total_minor));
      const received = row.customer_id ? BigInt(majorToMinor(body.amount_received, String(row.currency))) : total;
      return {
        invoice_no: row.invoice_no,
        total: money(total),
        subtotal: money(row.subtotal_minor),
        discount: money(row.discount_minor),
        tax_amount: money(row.tax_minor),
        amount_received: money(received),
        balance_due: money(total - (row.customer_id ? BigInt(String(row.paid ?? 0)) : received)),
        payment_id: isDocumentId(body.payment_id) ? body.payment_id : null,
        currency: row.currency,
      };
    },
  },
  offlinePurchase: {
    columns: 'bill_no, currency FROM purchases',
    amounts: ['total_minor', 'subtotal_minor'],
    members: ({ row, operation, money }) => ({
      bill_no: row.bill_no,
      total: money(row.total_minor),
      inventory_cost: money(acquisitionCost(operation) ?? row.subtotal_minor),
      currency: row.currency,
    }),
  },
  offlineExpense: {
    columns: 'expense_no, currency FROM expenses',
    amounts: ['amount_minor'],
    members: ({ row, money }) => ({ expense_no: row.expense_no, amount: money(row.amount_minor) }),
  },
  offlinePayment: {
    columns: 'payment_no, currency FROM payments',
    amounts: ['amount_minor'],
    members: ({ row, money }) => ({
      payment_no: row.payment_no,
      amount: money(row.amount_minor),
      currency: row.currency,
    }),
  },
  offlineJournal: {
    columns: 'currency FROM journal_entries',
    amounts: [],
    members: ({ operation }) => ({ entry_id: operation.entity_id }),
  },
};

/** Answers a posted document as the server answers the same request. */
export function presentCreate(
  book: LocalBook,
  kind: OfflineKind,
  operation: OutboxOperation,
  body: Body,
): OfflineCreateAnswer {
  const { columns, amounts, members } = ANSWERS[kind];
  const id = operation.entity_id;
  const exact = amounts.map((name) => `CAST(${name} AS TEXT) AS ${name}, `).join('');
  const row = book.raw().get(`SELECT ${exact}${columns} WHERE id = ?`, [id]);
  if (!row) throw unavailable();
  const money = (minor: unknown) => {
    if (!isPresent(minor)) throw unavailable();
    return offlineMoney().format(String(minor), String(row.currency));
  };
  return { id, ...members({ row, operation, body, money }) };
}

/** What the goods cost with the tax that can't be claimed back; known while the purchase waits for its upload. */
function acquisitionCost({ payload }: OutboxOperation): unknown {
  return JSON.parse(payload).client_computed?.acquisition_cost_minor;
}

const unavailable = () => new Error('Required offline financial amount is unavailable');
