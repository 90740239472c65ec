/*
 * Reverses stock adjustments and transfers through one dialog, with `source_kind` choosing between
 * them. That choice sets the path, the operation, the statuses that can be reversed, whether a
 * reason is asked, and how the answer is recognised. The record comes out of a search by its
 * number, and its id then picks the right row.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import type { Modal } from '../../core/modal.ts';
import { financialDate } from '../financial-summary.ts';
import { validators } from '../response-validators.ts';
import { isVoided, openReversalReview, type ReversalDraft, reversalReason } from './document-reversal.ts';
import { newRequestId } from './held-form.ts';

export interface StockReversalDraft extends ReversalDraft {
  source_kind: 'adjustment' | 'transfer';
}

const EFFECT = 'The stock is as it was before. The old entry stays in the list. Enter the right one anew.';
const LAYERS = 'That works only while the goods are still there.';

/** Takes back one adjustment or transfer of stock. */
export function reviewStockReversal(given: StockReversalDraft): Promise<Modal> {
  const isTransfer = given.source_kind === 'transfer';
  // Serves the search, the posting and the link to the list alike.
  const path = isTransfer ? '/stock-transfers' : '/stock-adjustments';
  return openReversalReview(given, {
    noun: 'stock',
    operation: isTransfer ? 'inventory.transferreverse' : 'inventory.reverse',
    async read({ source_id: id, source_reference: q }, get) {
      // Its number finds it among thousands of others.
      const movements = validators.array(await get(`${path}?${new URLSearchParams({ q })}`), `GET ${path}`);
      // The search may return other rows too, so the id decides; without a match the result is
      // undefined.
      return movements.find((movement) => isRecord(movement) && movement.id === id);
    },
    // Goods without a cost are committed: nothing of them is posted.
    reversible: isTransfer ? ['posted'] : ['posted', 'draft', 'committed'],
    // Falls back to the transfer's number where the row has no adjustment number.
    isMeant: (movement, { source_reference }) => (movement.adjustment_no ?? movement.transfer_no) === source_reference,
    form(movement, { source_id: id, source_reference: q, currency, date: day }) {
      const date = financialDate(movement.date ?? movement.transfer_date);
      if (!date) throw new Error('The original stock date is unavailable.');
      return {
        figures: [fmt.date(date), currency],
        effect: [EFFECT],
        ...(isTransfer ? {} : { reason: reversalReason(day) }),
        note: isTransfer ? ['The reversal retains the original transfer reason and linkage.', LAYERS] : [LAYERS],
        // Each call makes a new id for the reversal. A transfer sends no reason, as its form has
        // none.
        request: (_, reason) => ({
          path: `${path}/${id}/reverse`,
          body: { id: newRequestId(), ...(!isTransfer && { reason }), expected_reversal_date: day },
        }),
        // A transfer's answer must carry the id sent in the body, while an adjustment's is checked
        // against the original's id.
        accepts: (answer, { body }) => (isTransfer ? isRecord(answer) && answer.id === body.id : isVoided(answer, id)),
        href: `#${path}?${new URLSearchParams({ id, q })}`,
      };
    },
  });
}
