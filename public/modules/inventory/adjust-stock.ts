/*
 * Corrects the stock of one product by an amount in or out, with a date and a reason. The dialog
 * runs on a held form, which keeps the request so that an attempt with an unknown outcome can be
 * repeated instead of entered anew. Stock on hand is read separately after opening and serves only
 * the preview.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, tell } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { adjustmentQuantity, movementQuantity, quantityAfter } from '../../services/inventory-values.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';

interface AdjustedProduct {
  readonly id: string;
  readonly name: string;
  /** The main location, where there are others too. */
  readonly place?: string | undefined;
}

/** How many there are in the main location now. */
const readStock = async ({ get }: Pick<Page, 'get'>, id: string) => {
  const { sellable_qty_exact: here } = fieldsOf(await get(`/products/${encodeURIComponent(id)}`));
  return movementQuantity(here);
};

/** Puts right by how much an item's stock is off, in the main location. */
export function adjustModal(page: Page, { id, name, place }: AdjustedProduct, changed: () => unknown): void {
  const dialog = page.dialog();
  // The name includes the product's id, so a held adjustment of one product doesn't turn up in the
  // form of another.
  const held = heldRecord(`product-adjust:${id}`);
  // Undefined until readStock answers. The preview shows an ellipsis meanwhile and gives no figure
  // for afterwards.
  let onHand: string | undefined;
  openHeldForm(dialog, held, {
    title: 'Adjust Stock',
    terms: html`<p><b>${ownText(name)}</b> ${place && inMarkup(['The stock in {place} is corrected here.', { place }])}</p>`,
    fields: html`<div class="toolbar" role="radiogroup" aria-label="Direction">
        <label class="check"><input type="radio" name="direction" value="1" checked><span>${inMarkup('Stock In (+)')}</span></label>
        <label class="check"><input type="radio" name="direction" value="-1"><span>${inMarkup('Stock Out (−)')}</span></label>
      </div>
      <label class="f">${inMarkup('Quantity *')}<input name="qty" inputmode="decimal" required placeholder="0" autocomplete="off" autofocus data-no-voice></label>
      <p class="totals__row" role="status" data-stock></p>
      <label class="f">${inMarkup('Adjustment date *')}<input type="date" name="date" required value="${fiscalToday()}"></label>
      <label class="f">${inMarkup('Reason / note *')}<input name="note" required maxlength="500" dir="auto"
        placeholder="e.g. stock take correction, damaged goods…"></label>`,
    texts: {
      send: 'Apply',
      retry: 'Retry same adjustment',
      held: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
    },
    ready() {
      readStock(dialog, id).then(
        (stock) => {
          onHand = stock;
          // The figure arrives after the form was drawn, so the form is asked to refresh; the
          // person may have typed a quantity already.
          held.refresh?.();
        },
        // It can be put right without the figure.
        () => {},
      );
    },
    preview(form) {
      tell(part(form, '[data-stock]'), ['On hand: {quantity}', { quantity: onHand ?? '…' }], after(onHand, form));
      return true;
    },
    request(fields) {
      const typed = (field: string) => String(fields.get(field) ?? '').trim();
      // What is sent is the change, not the new total. A figure on hand that is outdated or never
      // arrived therefore can't distort the correction.
      const delta = checked('qty', () => adjustmentQuantity(typed('qty'), directionIn(fields)));
      // An empty date is passed on as undefined. If no date comes of it, the check below refuses
      // the request, as it does a note made of spaces.
      const [note, date] = [typed('note'), checked('date', () => financialDate(typed('date') || undefined))];
      if (!note || !date) throw new Error('Adjustment date and reason are required');
      return {
        path: `/products/${encodeURIComponent(id)}/adjust`,
        body: { id: newRequestId(), delta, note, date, ...CAN_BE_ASKED },
      };
    },
    // Success needs the id made for this request and an adjustment number that isn't blank. Any
    // other answer isn't accepted as proof that the stock was changed.
    accepts: (answer, { body }) =>
      isRecord(answer) &&
      answer.id === body.id &&
      typeof answer.adjustmentNo === 'string' &&
      answer.adjustmentNo.trim() !== '',
    saved: () => ({ notice: 'Stock updated', after: changed }),
  });
}

/**
 * Only "-1" means out; a missing direction counts as in, like the radio button ticked at the
 * start.
 */
const directionIn = (fields: FormData) => (fields.get('direction') === '-1' ? -1 : 1);

/** What there will be, once that can be said. */
function after(onHand: string | undefined, form: HTMLFormElement): Phrase {
  // Read anew for each preview. With 12 on hand and 5 going out it tells 7 afterwards. A stock of
  // "0" still gets its line, since that text isn't empty.
  const typed = new FormData(form);
  try {
    const change = adjustmentQuantity(typed.get('qty'), directionIn(typed));
    return onHand ? ['Afterwards: {quantity}', { quantity: quantityAfter(onHand, change) }] : '';
  } catch {
    // A quantity that is empty or half typed is normal while typing, so the preview goes blank;
    // the same error is reported on sending, by request.
    return '';
  }
}
