import type { Page } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { productionInputQuantity, remainingProductionQuantity } from '../../services/manufacturing-values.ts';
import { isOpen, readOrderDetail } from './order-row.ts';
import { bindProductionCommand } from './production-form.ts';

export const CLOSE = {
  title: 'Close this production order?',
  message: 'Nothing more is made of it. What it has cost beyond its finished goods is written off.',
  button: 'Close order',
} as const;

/**
 * Closes an order by a form that asks how many pieces were spoilt, where the books can't know it: their material would be taken
 * by itself, or nothing of the order was finished. False, with nothing asked, for any other.
 */
export async function asksForSpoilt(page: Page, id: string, changed: () => unknown): Promise<boolean> {
  const path = `/production-orders/${encodeURIComponent(id)}`;
  const { order, materials } = readOrderDetail(await page.get(path), id);
  const isUnknown = materials.some(({ isAutomatic, required, issued }) =>
    isAutomatic ? remainingProductionQuantity(required, issued) !== '0' : order.made === '0' && issued !== '0',
  );
  if (!isOpen(order) || !isUnknown) return false;
  await bindProductionCommand(page, {
    path: `${path}/close`,
    title: CLOSE.title,
    summary: CLOSE.button,
    send: CLOSE.button,
    fields: html`<p>${inMarkup(CLOSE.message)}</p>
      <label class="f">${inMarkup('Pieces that were begun and spoilt')}<input name="spoilt" required inputmode="decimal" autocomplete="off" dir="ltr" placeholder="0" autofocus></label>
      <p class="muted">${inMarkup('Their material leaves the stock, too.')}</p>`,
    bodyOf: (typed) => ({
      spoilt_qty: typed('spoilt') === '0' ? '0' : checked('spoilt', () => productionInputQuantity(typed('spoilt'), 4)),
    }),
    saved: () => 'Production order closed',
    changed,
  });
  return true;
}
