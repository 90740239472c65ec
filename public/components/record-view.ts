import type { TrustedMarkup } from '../core/markup.ts';
import type { Modal } from '../core/modal.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, type Phrase } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { type Actions, serveActions } from './actions.ts';
import type { Dialog } from './page.ts';

export interface RecordView {
  readonly title: Phrase;
  /** Stands beside the title: a `badge`. */
  readonly state?: TrustedMarkup;
  /** Fills the dialog: facts first, then lines. */
  draw(body: HTMLElement): void;
  /** Markup of the buttons at its end, and what they do. */
  readonly buttons?: string;
  readonly actions?: Actions<string>;
}

interface ShownRecord extends Modal {
  /**
   * What follows a step that has opened over the record, such as its delivery. Whoever thinks better of the step is back at the
   * record. Once something is saved, the record no longer shows how things stand: it closes first.
   */
  closing<Given extends unknown[]>(follows?: (...given: Given) => unknown): (...given: Given) => unknown;
}

/**
 * Shows one record that was read for it:
 *
 *   const dialog = page.dialog();
 *   const order = readOrder(await dialog.get(`/customer-pos/${id}`));
 *   openRecordView(dialog, {
 *     title: ['Customer PO {number}', { number: order.number }],
 *     draw(body) {
 *       body.innerHTML = factList([['Delivery Date:', dateMarkup(order.deliveryDate)]]);
 *       lines.draw(body, { rows: order.items });
 *     },
 *   });
 *
 * A page of its own begins with `pageHead` instead.
 */
export function openRecordView(dialog: Dialog, { title, state, draw, buttons, actions = {} }: RecordView): ShownRecord {
  const modal = dialog.open(html`<div class="dialog">
    <div class="dialog__head">
      <h2 class="stmt-head">${inMarkup(title)} ${state}</h2>
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
    </div>
    <div class="dialog" data-body></div>
    ${safeHtml(buttons && html`<div class="dialog__actions">${safeHtml(buttons)}</div>`)}
  </div>`);
  draw(part(modal.el, '[data-body]'));
  serveActions(dialog, modal.el, actions);
  return {
    ...modal,
    closing:
      (follows) =>
      (...given) => {
        modal.close();
        return follows?.(...given);
      },
  };
}

/** Markup of what there is to know of a record, each by its name. */
export const factList = (facts: readonly (readonly [name: string, value: string | TrustedMarkup])[]): string =>
  html`<div class="facts">${safeHtml(facts.map(([name, value]) => html`<p><b>${inMarkup(name)}</b> ${ownText(value)}</p>`).join(''))}</div>`;
