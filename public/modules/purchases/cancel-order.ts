/*
 * Asks for a reason and cancels one purchase order through a record dialog. `bodyOf` turns the
 * typed form into the request body or refuses it, `save` posts that body and checks the answer,
 * and the caller's `cancelled` is handed on as what follows a change.
 */
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { REASON_TOO_SHORT, SHORTEST_REASON } from '../../shared/written-reasons.ts';

/** Nothing more comes of an order. What came of it stays. */
export function cancelPOModal(page: Page, id: string, cancelled: () => unknown): void {
  const dialog = page.dialog();
  openRecordDialog(dialog, {
    isNew: false,
    title: 'Cancel purchase order',
    fields: html`<p>${inMarkup('Nothing more can come on this order. What has come stays in your books.')}</p>
      <label class="f">${inMarkup('Reason for cancellation')}<textarea name="reason" rows="3" required minlength="${SHORTEST_REASON}" maxlength="2000" dir="auto"></textarea></label>`,
    submit: 'Cancel order',
    ends: { leave: 'Keep order' },
    bodyOf(typed) {
      // Trimmed before it is measured: spaces count towards the field's own `minlength`, but not
      // here.
      const reason = String(typed.get('reason')).trim();
      if (reason.length >= SHORTEST_REASON) return { reason };
      throw new WrongField('reason', REASON_TOO_SHORT);
    },
    async save(body) {
      const answer = fieldsOf(await dialog.post(`/purchase-orders/${encodeURIComponent(id)}/cancel`, body));
      // An answer for another order or with another status counts as unknown, so success isn't
      // announced for it.
      if (answer.id === id && answer.status === 'cancelled') return;
      throw new Error('It isn’t known whether the order was cancelled. Open it again');
    },
    saved: 'Purchase order cancelled',
    changed: cancelled,
  });
}
