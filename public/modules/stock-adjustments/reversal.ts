/*
 * Opens a form that takes back a document which moved goods, by posting a reason to the `/reverse`
 * path of that document. `reverseAdjustment` only supplies the path and the words; `reverseGoods`
 * does the work for either kind of document and hands `changed` on to follow a saved reversal.
 */
import type { Page } from '../../components/page.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { isVoided, REVERSAL_REASON } from '../../services/reviews/document-reversal.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';

interface GoodsMoved {
  readonly id: string;
  readonly date: string;
}

interface GoodsReversal {
  /** Where the documents of the kind stand on the server. */
  readonly path: '/stock-adjustments' | '/delivery-challans';
  readonly title: Phrase;
  /** Says what the reversal does. */
  readonly note: Phrase;
  readonly done: Phrase;
}

/** Takes an adjustment back: the stock is again as if nobody had made it. */
export const reverseAdjustment = (page: Page, adjustment: GoodsMoved, changed: () => unknown): void =>
  reverseGoods(page, adjustment, changed, {
    path: '/stock-adjustments',
    title: 'Reason for reversing this adjustment',
    note: 'The stock is put back as it was. The adjustment stays visible.',
    done: 'Adjustment reversed',
  });

/** Takes back what moved goods and no money. */
export function reverseGoods(
  page: Page,
  { id, date }: GoodsMoved,
  changed: () => unknown,
  { path, title, note, done }: GoodsReversal,
): void {
  // The key joins the path without its slash and the id, as in `stock-adjustments-reversal:a1`, so
  // documents of two kinds never share a held reversal.
  openHeldForm(page.dialog(), heldRecord(`${path.slice(1)}-reversal:${id}`), {
    title,
    reason: REVERSAL_REASON,
    note: html`<p class="muted">${inMarkup(note)}</p>`,
    danger: true,
    takesBack: { day: date, id },
    texts: {
      send: 'Reverse',
      retry: 'Retry same correction',
      unconfirmed: 'It isn’t known whether this was saved. Look at the list before you try again.',
    },
    // Two ids: the one in the path names the document, the one in the body names this request.
    request: (_fields, reason) => ({
      path: `${path}/${encodeURIComponent(id)}/reverse`,
      body: { id: newRequestId(), reason },
    }),
    accepts: (answer) => isVoided(answer, id),
    // A document that had been reversed before counts as saved too: `changed` follows just the
    // same, and only the notice differs.
    saved: (answer) => ({
      notice:
        fieldsOf(answer).already_reversed === true ? 'This was already reversed. Nothing more was changed.' : done,
      after: changed,
    }),
  });
}
