import { actionButton } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { element } from '../../core/element.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { type OrderRow, readOrder } from './rows.ts';

/**
 * Tells the kitchen of orders that were cancelled while they were being cooked: they would only be gone from its list. Takes the
 * list whenever it was read.
 */
export function watchCancelled(page: Page, above: Element): (orders: readonly OrderRow[]) => void {
  let cooking: readonly OrderRow[] = [];

  async function tell({ id }: OrderRow): Promise<void> {
    const { title, status } = readOrder(await page.get(`/orders/${id}`));
    if (status !== 'cancelled') return;
    const notice = element('p', { class: 'note', role: 'alert' });
    notice.innerHTML = html`<b>${inMarkup(['{title} was cancelled. Stop cooking it.', { title }])}</b> ${safeHtml(actionButton('seen', 'Dismiss'))}`;
    notice.addEventListener(
      'click',
      ({ target }) => target instanceof Element && target.closest('button') && notice.remove(),
    );
    above.after(notice);
  }

  return (orders) => {
    const gone = cooking.filter(({ id }) => !orders.some((order) => order.id === id));
    // One that can't be read now is nothing that somebody waits for.
    for (const order of gone) tell(order).catch((error) => console.warn('[kitchen]', error));
    cooking = orders;
  };
}
