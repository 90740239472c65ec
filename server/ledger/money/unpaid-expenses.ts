import { randomUUID } from 'node:crypto';
import type { Migration } from '../../store/migrations.ts';

/**
 * Expenses that were owed to a supplier before payments could name them. Only where the supplier has had nothing since but what
 * was taken back, and no money of theirs is on account, is it sure that they are unpaid. All others stay as they were aged and reported.
 */
const UNPAID = `
  SELECT e.id, x.id AS expense_id FROM expenses x
    JOIN journal_entries e ON e.source_type = 'expense' AND e.source_id = x.id
    JOIN journal_aging_context c ON c.entry_id = e.id AND c.context ->> 'target_id' IS NULL
    JOIN journal_lines l ON l.journal_entry_id = e.id AND l.party_id IS NOT NULL
  WHERE x.sync_state <> 'deleted'
    AND NOT EXISTS (SELECT 1 FROM journal_lines d JOIN journal_entries later ON later.id = d.journal_entry_id
      WHERE d.party_id = l.party_id AND d.debit_minor > 0 AND later.entry_date >= x.expense_date AND later.source_type <> 'reversal'
        AND NOT EXISTS (SELECT 1 FROM journal_entries
          WHERE tenant_id = later.tenant_id AND source_type = 'reversal' AND source_id = later.id))
    AND NOT EXISTS (SELECT 1 FROM payments p WHERE p.party_id = l.party_id AND p.sync_state <> 'deleted' AND p.amount_minor >
      (SELECT COALESCE(SUM(amount_minor), 0) FROM payment_allocations WHERE payment_id = p.id)
      + (SELECT COALESCE(SUM(amount_minor), 0) FROM payment_document_allocations WHERE payment_id = p.id))`;

/** Makes unpaid expenses bills, which payments can name. Devices hear of it as of any other change. */
export const unpaidExpenses: Migration = {
  id: '2026-12-30 unpaid expenses as bills',
  run(book) {
    for (const { id = null, expense_id = null } of book.all(UNPAID)) {
      book.run(
        `UPDATE journal_aging_context SET context = json_set(context, '$.target_kind', 'bill', '$.target_id', ?)
         WHERE entry_id = ?`,
        [expense_id, id],
      );
      book.run(
        `INSERT INTO server_feed (kind, operation, entity_id, op_id, hlc, payload, received_at)
         SELECT kind, 'UPDATE', entity_id, ?, (SELECT hlc FROM server_feed ORDER BY seq DESC LIMIT 1),
           json_set(payload, '$.aging_context', (SELECT json(context) FROM journal_aging_context WHERE entry_id = entity_id)), ?
         FROM server_feed WHERE kind = 'journal_entry' AND entity_id = ? AND operation <> 'DELETE' ORDER BY seq DESC LIMIT 1`,
        [randomUUID(), new Date().toISOString(), id],
      );
    }
  },
};
