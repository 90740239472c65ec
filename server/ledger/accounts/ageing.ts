import { PAYABLES, RECEIVABLES } from '../../../public/shared/owed.ts';
import { readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';

/** What devices can't derive from the entry itself. */
export interface AgeingFacts {
  /** The day from which the entry's amount is late on a customer's or supplier's account; the entry's own when absent. */
  readonly dueDate?: string | null;
  /** The one document that this credit settles; payments say it by their allocations. An expense that is owed names itself. */
  readonly settles?: { readonly kind: DocumentKind; readonly id: string };
}

export type DocumentKind = 'sale' | 'purchase' | 'invoice' | 'bill';

const CONTROLS = `SELECT id, code FROM accounts WHERE tenant_id = ?
  AND code IN (${[...RECEIVABLES, ...PAYABLES].map((code) => `'${code}'`).join(', ')})`;

/** The cash-flow report reads of these what they were for. */
const NOTED_ALWAYS = ['payment', 'reversal'];

/** Keeps beside a posted entry how its amounts are aged. Devices refuse to age a party without it. */
export function keepAgeing(call: LedgerCall, entryId: string, { dueDate, settles }: AgeingFacts = {}): void {
  const { book, tenant } = call;
  const entry = book.get(
    `SELECT entry_date, source_type, source_id,
       EXISTS (SELECT 1 FROM journal_lines WHERE journal_entry_id = e.id AND party_id IS NOT NULL) AS of_party
     FROM journal_entries e WHERE id = ?`,
    [entryId],
  );
  const source = { type: String(entry?.source_type), id: String(entry?.source_id) };
  if (!entry?.of_party && !NOTED_ALWAYS.includes(source.type)) return;
  const accounts = book.all(CONTROLS, [tenant.id]);
  const idsOf = (codes: readonly string[]) =>
    accounts.filter(({ code }) => codes.includes(String(code))).map(({ id }) => id);
  const context = {
    version: 1,
    due_date: dueDate ?? dueDateOf(call, source) ?? entry?.entry_date,
    targets: source.type === 'payment' ? allocationsOf({ book, tenant }, source.id) : [],
    ar_accounts: idsOf(RECEIVABLES),
    ap_accounts: idsOf(PAYABLES),
    ...(source.type === 'reversal' && { reversal_of: source.id }),
    ...(settles && { target_kind: settles.kind, target_id: settles.id }),
    // Money that goes back was for the same as when it came.
    ...cashFlowOf({ book }, source.type === 'reversal' ? source.id : entryId),
  };
  book.run(
    `INSERT INTO journal_aging_context (entry_id, tenant_id, context) VALUES (?, ?, ?)
     ON CONFLICT (entry_id) DO UPDATE SET context = excluded.context`,
    [entryId, tenant.id, JSON.stringify(context)],
  );
}

type Source = { readonly type: string; readonly id: string };

function dueDateOf(call: LedgerCall, { type, id }: Source): unknown {
  if (type === 'sale') return call.book.get('SELECT due_date FROM sales WHERE id = ?', [id])?.due_date;
  return type === 'purchase' ? readDetails<{ due_date: string }>(call, id).due_date : undefined;
}

function allocationsOf({ book }: Pick<LedgerCall, 'book' | 'tenant'>, paymentId: string) {
  const rows = book.all(
    `SELECT CASE WHEN sale_id IS NULL THEN 'purchase' ELSE 'sale' END AS kind, COALESCE(sale_id, purchase_id) AS id,
       CAST(amount_minor AS TEXT) AS amount FROM payment_allocations WHERE payment_id = ?1
     UNION ALL
     SELECT document_kind, document_id, CAST(amount_minor AS TEXT) FROM payment_document_allocations
     WHERE payment_id = ?1`,
    [paymentId],
  );
  return rows.map(({ kind, id, amount }) => ({ kind, id, amount }));
}

/** What a payment was for, as the engine noted it. */
function cashFlowOf({ book }: Pick<LedgerCall, 'book'>, entryId: string) {
  const evidence = book.get('SELECT context FROM journal_cash_flow_evidence WHERE entry_id = ?', [entryId]);
  return evidence && { cash_flow_sources: JSON.parse(String(evidence.context)) };
}
