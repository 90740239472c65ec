import type { Page } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { isVoided, REVERSAL_REASON } from '../../services/reviews/document-reversal.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { fieldsOf } from '../../services/values/answer-reading.ts';

/** Takes an adjustment back: the stock is again as if nobody had made it. */
export function reverseAdjustment(
  page: Page,
  { id, date }: { readonly id: string; readonly date: string },
  changed: () => unknown,
): void {
  openHeldForm(page.dialog(), heldRecord(`adjustment-reversal:${id}`), {
    title: 'Reason for reversing this adjustment',
    reason: REVERSAL_REASON,
    note: html`<p class="muted">${inMarkup('The stock is put back as it was. The adjustment stays visible.')}</p>`,
    danger: true,
    takesBack: { day: date },
    texts: {
      send: 'Confirm correction',
      retry: 'Retry same correction',
      unconfirmed: 'The correction is unconfirmed. Review the actual record before retrying.',
    },
    request: (_fields, reason) => ({
      path: `/stock-adjustments/${encodeURIComponent(id)}/reverse`,
      body: { id: newRequestId(), reason },
    }),
    accepts: (answer) => isVoided(answer, id),
    saved: (answer) => ({
      notice:
        fieldsOf(answer).already_reversed === true
          ? 'This was already reversed. Nothing more was changed.'
          : 'Adjustment reversed',
      after: changed,
    }),
  });
}
