import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { insert } from '../../packages/database/insert.ts';
import { negated } from '../../packages/database/posting/exact-amounts.ts';
import { laterOf } from '../../packages/shared/calendar-day.ts';
import { refuse } from '../http/refusal.ts';
import { type ReversalTerms, reversalOf, reverseJournalEntry } from './accounts/journal.ts';
import { reversalDay } from './accounts/reversal-day.ts';
import { type DocumentKind, entriesOf, findDocument } from './documents.ts';
import { type LedgerCall, publishChange, stamp } from './feed.ts';
import { costPostedTogether, postDifference } from './stock/late-costs.ts';
import { keepLatestCost } from './stock/stock-cost.ts';

export type Voidable = Exclude<DocumentKind, 'journal_entry'>;

/** A document that was taken back. */
export interface Voided {
  readonly id: string;
  /** One for each entry that the document had brought. */
  readonly reversalIds: readonly string[];
  /** The document had been taken back before; nothing was posted again. */
  readonly replayed: boolean;
}

/** Sales and purchases stay, marked as void. Of payments and expenses devices keep nothing but the entries. */
const KEEPS_STATUS: readonly Voidable[] = ['sale', 'purchase'];

/**
 * Takes a document back: its entries by their opposites, its stock by opposite movements, and what was paid for it
 * becomes the party's credit. `reversalId` is the id that the screen gave to the first reversing entry.
 */
export function voidDocument(
  call: LedgerCall,
  kind: Voidable,
  id: string,
  { reversalId, ...terms }: { reversalId?: string | undefined } & Omit<ReversalTerms, 'id'> = {},
): Voided {
  const document =
    findDocument(call, kind, id) ?? refuse(404, 'DOCUMENT_NOT_FOUND', ['There is no such {kind}.', { kind: [kind] }]);
  const entries = entriesOf(call, kind, id);
  if (document.status === 'void' || document.sync_state === 'deleted') {
    return { id, reversalIds: entries.flatMap((entry) => reversalOf(call, entry) ?? []), replayed: true };
  }
  returnStock(call, kind, id);
  releasePayments(call, kind, id);
  const reversalIds = entries.map(
    (entry, index) => reverseJournalEntry(call, entry, { ...terms, id: index === 0 ? reversalId : undefined }).id,
  );
  if (!KEEPS_STATUS.includes(kind)) {
    publishChange(call, kind, 'DELETE', id);
  } else {
    call.book.run(`UPDATE ${kind === 'sale' ? 'sales' : 'purchases'} SET status = 'void' WHERE id = ?`, [id]);
    if (kind === 'purchase') {
      const items = call.book.all('SELECT DISTINCT product_id FROM purchase_items WHERE purchase_id = ?', [id]);
      for (const { product_id } of items) keepLatestCost(call, String(product_id));
    }
    publishChange(call, kind, 'UPDATE', id);
  }
  return { id, reversalIds, replayed: false };
}

/**
 * Takes back the movements of a document, under the ids that devices give to the same movements, at what they cost: it never happened.
 * Whatever took its goods gets the cost of others.
 */
export function returnStock(call: LedgerCall, kind: string, id: string): void {
  const { book, tenant } = call;
  // The last one first, as the goods come back. With a count goes what it has found late.
  const movements = book.all(
    `SELECT * FROM stock_movements
     WHERE tenant_id = ? AND source_type IN (?, ?) AND source_id = ? AND sync_state <> 'deleted' ORDER BY +rowid DESC`,
    [tenant.id, kind, kind === 'stock_adjustment' ? 'stock_count' : kind, id],
  );
  const dates = new Map(
    movements.map(({ movement_date }) => [movement_date, reversalDay(call, String(movement_date))] as const),
  );
  const hlc = stamp(call);
  for (const movement of movements) {
    const qty = -Number(movement.qty_delta_scaled);
    insert(book, 'stock_movements', {
      ...movement,
      movement_type: 'reversal',
      qty_delta_scaled: qty,
      id: `${id}:void:${String(movement.id).split(':').at(-1)}`,
      movement_date: dates.get(movement.movement_date) ?? null,
      total_cost_minor: movement.total_cost_minor == null ? null : negated(Number(movement.total_cost_minor)),
      hlc,
      server_seq: null,
      server_moment: null,
    });
  }
  // The entries of a document are taken back as they were posted. Some of its cost may be posted together with that of others.
  if (kind === 'sale') {
    const [entry = null] = entriesOf(call, kind, id);
    const posted = book.get('SELECT reference FROM journal_entries WHERE id = ?', [entry]);
    postDifference(call, {
      date: [...dates.values()].reduce(laterOf, ''),
      more: costPostedTogether(call, id),
      other: AccountCode.CostOfGoodsSold,
      ...(posted && { reference: String(posted.reference) }),
      source: { type: 'stock_cost', id },
    });
  }
}

/**
 * A payment stays when its document goes: it no longer settles it. What was paid ahead waits on its own account again, for
 * the next document. One that was taken back before keeps what it had settled: past days are aged by it, on devices too.
 */
function releasePayments(call: LedgerCall, kind: Voidable, id: string): void {
  if (kind === 'payment') return;
  const [table, column] =
    kind === 'expense' ? ['payment_document_allocations', 'document_id'] : ['payment_allocations', `${kind}_id`];
  const parts = call.book.all(
    `SELECT a.id, a.payment_id FROM ${table} a
     JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted' WHERE a.${column} = ?`,
    [id],
  );
  for (const part of parts) {
    call.book.run(`DELETE FROM ${table} WHERE id = ?`, [String(part.id)]);
    for (const entry of entriesOf(call, 'advance_applied', String(part.id))) reverseJournalEntry(call, entry);
  }
  for (const payment of new Set(parts.map(({ payment_id }) => String(payment_id)))) {
    publishChange(call, 'payment', 'UPDATE', payment);
  }
}
