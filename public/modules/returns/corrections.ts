/*
 * Opens the forms that take back a posted return or void a credit note, and words the notice that
 * follows. Each form works on a held record whose key contains the document's id, so a submission
 * whose answer was lost is met again for that same document. An answer only counts once it names
 * the document that was meant, and the caller's `changed` is handed on to run afterwards. Voiding
 * first asks the server how the note stands if a submission is still held.
 */
import type { Page } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import {
  confirmCreditVoid,
  confirmReturnReversal,
  type ReturnType as Kind,
  readCreditNote,
} from '../../services/answers/return-values.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { REVERSAL_REASON } from '../../services/reviews/document-reversal.ts';
import { type FormTexts, heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { sendThrough } from '../../services/reviews/held-submission.ts';
import { type SaysReason, SHORTEST_REASON } from '../../shared/written-reasons.ts';

const TEXTS: FormTexts = {
  send: 'Reverse',
  retry: 'Retry same correction',
  offline: 'Reconnect before saving to the book.',
  unconfirmed: 'It isn’t known whether this was saved. Look at the list before you try again.',
};

/** Takes a posted return back: the goods and the money are again where they were. */
export function reverseReturn(
  page: Page,
  { id, type, date }: { readonly id: string; readonly type: Kind; readonly date: string },
  changed: () => unknown,
): void {
  const root = type === 'supplier' ? '/purchase-returns' : '/returns';
  openHeldForm(page.dialog(), heldRecord(`return-reversal:${id}`), {
    title: 'Reason for reversing this return',
    reason: REVERSAL_REASON,
    note: html`<p class="muted">${inMarkup('This correction reverses the posted return. The original record remains visible.')}</p>`,
    danger: true,
    takesBack: { day: date, id },
    texts: TEXTS,
    // The new id names this reversal. The return itself is named by the path, such as
    // `/purchase-returns/r1/reverse` for a supplier return `r1`.
    request: (_fields, reason) => ({
      path: `${root}/${encodeURIComponent(id)}/reverse`,
      body: { id: newRequestId(), reason },
    }),
    // Compares with the return's own id, not with the one that `request` made for the reversal.
    accepts: (answer) => confirmReturnReversal(answer, id).id === id,
    saved: (answer) => ({
      notice: confirmReturnReversal(answer, id).already_reversed
        ? 'This was already reversed. Nothing more was changed.'
        : 'Return reversed',
      after: changed,
    }),
  });
}

/**
 * `satisfies` has the compiler check the wording against `SaysReason` and keeps the literal type.
 */
const TOO_SHORT = 'Enter at least 8 characters' satisfies SaysReason;
const CANCELS = 'Enter at least 8 characters. The remaining credit balance will be cancelled.' satisfies SaysReason;

/** Takes back what is left of a credit. */
export async function voidCreditNote(
  page: Page,
  { id, number, openSince }: { readonly id: string; readonly number: string; readonly openSince: string },
  changed: () => unknown,
): Promise<void> {
  const path = `/credit-notes/${encodeURIComponent(id)}`;
  const currency = summaryCurrency() ?? '';
  const held = heldRecord(`credit-void:${id}`);
  // Its answer was lost, and it may have gone through.
  if (held.intent && readCreditNote(await page.get(path), id, number, currency).status === 'void') {
    // Finds the answer on the server, so that nothing of it is left under "Pending submissions" either.
    await sendThrough(page, held.intent).catch(() => {});
    // Cleared even if sending again failed, as that error is swallowed above: the server has
    // already said that the note is void, so nothing is left to retry.
    held.intent = null;
    page.toast('Credit note is already voided. Nothing more was changed.');
    await changed();
    return;
  }
  // Also reached with a submission still held, if the note isn't void yet. The form then gets that
  // same record, not a fresh one.
  openHeldForm(page.dialog(), held, {
    title: 'Void this credit note?',
    reason: { min: SHORTEST_REASON, refusal: TOO_SHORT },
    note: html`<p class="muted">${inMarkup(CANCELS)}</p>`,
    danger: true,
    takesBack: { day: openSince },
    texts: TEXTS,
    request: (_fields, reason) => ({ method: 'PATCH', path: `${path}/void`, body: { reason } }),
    // The fiscal day is taken when the answer is checked, not when the form was opened.
    accepts: (answer) => confirmCreditVoid(answer, id, number, currency, fiscalToday()).id === id,
    saved: () => ({ notice: 'Credit note voided', after: changed }),
  });
}
