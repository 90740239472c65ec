/*
 * Checks whether a journal entry may be reversed at all, then runs three steps in order: the undo
 * that belongs to its source type, the reversal in the journal, and what follows from it. The undo
 * steps sit in a table keyed by source type; a type without a row there needs none. They run first
 * because they may refuse, and the reversal must not be posted then. Fees and the party's opening
 * balance come after it.
 */
import { negated } from '../../packages/database/posting/exact-amounts.ts';
import { isReversibleEntry } from '../../public/shared/reversible-entries.ts';
import { recordChange } from '../business/audit.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { type ReversalTerms, reversalOf, reverseJournalEntry } from './accounts/journal.ts';
import { hasOpeningStock } from './accounts/openings.ts';
import { postedOpenings } from './accounts/posted-openings.ts';
import { undoDepreciation, undoDisposal } from './asset-postings.ts';
import { editMaster } from './masters.ts';
import { undoSettlement } from './money/employee-advances.ts';
import { undoProductionCost } from './production/production-costs.ts';
import { undoRun } from './recurring-entries.ts';
import { reverseFees } from './reversals.ts';
import { undoRedemption } from './sales/credit-notes.ts';

/** Takes back an entry that has no document to do it: what the entry had brought elsewhere goes with it. */
export function reverseEntry(
  call: Call,
  id: string,
  { source_type, source_id }: { readonly source_type: unknown; readonly source_id: unknown },
  terms: ReversalTerms,
): ReturnType<typeof reverseJournalEntry> {
  // An entry without a source type counts as written by hand. The checks and the table below go by
  // this text.
  const [type, sourceId] = [String(source_type ?? 'manual'), String(source_id)];
  if (type === 'reversal') {
    refuse(409, 'IS_REVERSAL', 'This entry takes another one back. Enter that one anew instead.');
  }
  if (!isReversibleEntry(type)) {
    refuse(409, 'DOCUMENT_ENTRY', 'This entry belongs to a document. Take back the document instead.');
  }
  // An entry that was reversed before skips its undo, which would otherwise run a second time;
  // reverseJournalEntry then answers with replayed.
  if (!reversalOf(call, id)) BEFORE[type]?.(call, sourceId, id);
  const reversal = reverseJournalEntry(call, id, terms);
  if (reversal.replayed) return reversal;
  reverseFees(call, id, { memo: terms.memo });
  // Has to wait for the reversal, since the balance is read back from what is posted.
  if (type === 'opening_balance') followOpening(call, sourceId);
  recordChange(call, { entity: 'journal_entry', id: id, action: 'reverse' });
  return reversal;
}

/** What else there is of an entry, by its kind. Refuses while something newer rests on it. */
const BEFORE: Readonly<Record<string, (call: Call, sourceId: string, id: string) => void>> = {
  depreciation: undoDepreciation,
  asset_disposal: undoDisposal,
  employee_advance_write_off: undoSettlement,
  employee_advance_repayment: undoSettlement,
  credit_redemption: undoRedemption,
  recurring_journal: undoRun,
  production_issue: undoProductionCost,
  production_labor: undoProductionCost,
  production_overhead: undoProductionCost,
  // The id here is that of the source, the second argument, not that of the entry.
  opening_balance(call, id) {
    if (!hasOpeningStock(call, id)) return;
    refuse(
      409,
      'OPENING_STOCK',
      'This entry brought opening stock. If it was typed wrongly, open the item and correct it there.',
    );
  },
};

/** The opening balance that a customer or supplier is shown with is the one in the books. */
function followOpening(call: Call, id: string): void {
  // An opening balance whose source is no party has no shown balance to correct.
  const party = call.book.get('SELECT party_type FROM parties WHERE id = ?', [id]);
  if (!party) return;
  const net = postedOpenings(call).get(id) ?? 0;
  // Suppliers are shown with the opposite sign: a net of -5000 becomes 5000, while a customer's
  // 5000 stays 5000.
  editMaster(call, 'party', id, { opening_balance_minor: party.party_type === 'customer' ? net : negated(net) });
}
