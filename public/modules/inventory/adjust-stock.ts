import { isRecord } from '../../../packages/shared/record.ts';
import type { Page } from '../../components/page.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { adjustmentQuantity } from '../../services/inventory-values.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';

interface AdjustedProduct {
  readonly id: string;
  readonly name: string;
  /** The main location, where there are others too. */
  readonly place?: string | undefined;
}

/** Puts right by how much an item's stock is off, in the main location. */
export function adjustModal(page: Page, { id, name, place }: AdjustedProduct, changed: () => unknown): void {
  openHeldForm(page.dialog(), heldRecord(`product-adjust:${id}`), {
    title: 'Adjust Stock',
    terms: html`<p><b>${ownText(name)}</b> ${place && inMarkup(['The stock in {place} is corrected here.', { place }])}</p>`,
    fields: html`<div class="toolbar" role="radiogroup" aria-label="Direction">
        <label class="check"><input type="radio" name="direction" value="1" checked><span>${inMarkup('Stock In (+)')}</span></label>
        <label class="check"><input type="radio" name="direction" value="-1"><span>${inMarkup('Stock Out (−)')}</span></label>
      </div>
      <label class="f">${inMarkup('Quantity *')}<input name="qty" inputmode="decimal" required placeholder="0" autocomplete="off" autofocus data-no-voice></label>
      <label class="f">${inMarkup('Adjustment date *')}<input type="date" name="date" required value="${fiscalToday()}"></label>
      <label class="f">${inMarkup('Reason / note *')}<input name="note" required maxlength="500" dir="auto"
        placeholder="e.g. stock take correction, damaged goods…"></label>`,
    texts: {
      send: 'Apply',
      retry: 'Retry same adjustment',
      held: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
    },
    request(fields) {
      const typed = (field: string) => String(fields.get(field) ?? '').trim();
      const direction = typed('direction') === '-1' ? -1 : 1;
      const delta = checked('qty', () => adjustmentQuantity(typed('qty'), direction));
      const [note, date] = [typed('note'), checked('date', () => financialDate(typed('date') || undefined))];
      if (!note || !date) throw new Error('Adjustment date and reason are required');
      return { path: `/products/${encodeURIComponent(id)}/adjust`, body: { id: newRequestId(), delta, note, date } };
    },
    accepts: (answer, { body }) =>
      isRecord(answer) &&
      answer.id === body.id &&
      typeof answer.adjustmentNo === 'string' &&
      answer.adjustmentNo.trim() !== '',
    saved: () => ({ notice: 'Stock updated', after: changed }),
  });
}
