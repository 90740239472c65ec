import type { Modal } from '../core/modal.ts';
import { part } from '../core/part.ts';
import { inMarkup, type Phrase } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { type Actions, serveActions } from './actions.ts';
import type { Dialog } from './page.ts';

export interface RecordView {
  readonly title: Phrase;
  /** Markup beside the title, such as the state of the record. */
  readonly state?: string;
  /** Fills the dialog: facts first, then lines. */
  draw(body: HTMLElement): void;
  /** Markup of the buttons at its end, and what they do. */
  readonly buttons?: string;
  readonly actions?: Actions<string>;
}

/**
 * Shows one record that was read for it:
 *
 *   const dialog = page.dialog();
 *   const order = readOrder(await dialog.get(`/customer-pos/${id}`));
 *   openRecordView(dialog, {
 *     title: ['Customer PO {number}', { number: order.number }],
 *     draw(body) {
 *       body.innerHTML = factList([['Delivery Date:', html`<time>${fmt.date(order.deliveryDate)}</time>`]]);
 *       lines.draw(body, { rows: order.items });
 *     },
 *   });
 *
 * A page of its own begins with `pageHead` instead.
 */
export function openRecordView(dialog: Dialog, { title, state, draw, buttons, actions = {} }: RecordView): Modal {
  const modal = dialog.open(html`<div class="dialog">
    <div class="dialog__head">
      <h2>${inMarkup(title)} ${safeHtml(state)}</h2>
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
    </div>
    <div class="dialog" data-body></div>
    ${safeHtml(buttons && html`<div class="dialog__actions">${safeHtml(buttons)}</div>`)}
  </div>`);
  draw(part(modal.el, '[data-body]'));
  serveActions(dialog, modal.el, actions);
  return modal;
}

/** Markup of what there is to know of a record: a name and the markup of its value each. */
export const factList = (facts: readonly (readonly [name: string, value: string])[]): string =>
  facts.map(([name, value]) => html`<p><b>${inMarkup(name)}</b> ${safeHtml(value)}</p>`).join('');
