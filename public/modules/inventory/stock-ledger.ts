/*
 * Fills a page with the present stock of one item and its movements, or with a failure card that
 * offers a retry. `load` draws a placeholder, lets `readLedger` check and fetch everything, and
 * then replaces the whole content of the root. The checks in `readLedger` end in an error on
 * refusal, which `load` turns into the card.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import { leaveRecord } from '../../components/leave-record.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, icons, isOffline, safeHtml, ui } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { movementQuantity } from '../../services/inventory-values.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { drawMovements, movementsPath, readMovements } from './stock-history.ts';

/** What there is of one item now, and how it came to that. Only the server's own answer counts here. */
export async function stockLedgerPage(page: Page, id: string): Promise<void> {
  const { root } = page;
  root.dataset.productId = id;
  // Bound once to the root, which stays while each load replaces its content. The names match
  // those of the buttons in both markups.
  serveActions(page, root, {
    back: () => leaveRecord('#/inventory'),
    retry: load,
  });

  async function load(): Promise<void> {
    root.innerHTML = html`<p role="status">${inMarkup('Loading selected stock ledger…')}</p>${safeHtml(ui.skeleton())}`;
    try {
      // Both answers are in before anything is drawn, so the stock figure doesn't appear without
      // its movements.
      const { product, movements } = await readLedger(page, id);
      root.innerHTML = ledgerMarkup(product);
      drawMovements(part(root, '[data-movements]'), movements);
    } catch (error) {
      // The person may have left while the request ran; the card must not overwrite what the root
      // shows by then.
      if (page.active()) root.innerHTML = failureMarkup(reasonOf(error));
    }
  }

  await load();
}

async function readLedger(page: Page, id: string) {
  // Checked before the id goes into a path, and before the connection is looked at.
  if (!isDocumentId(id)) refuse('This item can’t be opened now. Open Stock again.');
  if (isOffline()) refuse(OFFLINE);
  const {
    id: found,
    name,
    sku,
    active,
    stock_qty_exact,
  } = fieldsOf(await page.get(`/products/${encodeURIComponent(id)}`));
  const isNamed = typeof name === 'string' && name.trim() !== '' && typeof sku === 'string';
  // The answer must carry the very id that was asked for. `active` counts as archived when it is
  // false or 0; an item without that field passes. An empty `sku` passes as well, a blank name
  // doesn't.
  if (found !== id || !isNamed || active === false || active === 0) {
    return refuse('This item isn’t there any more, or it is archived.');
  }
  const product = { name, sku, stock: movementQuantity(stock_qty_exact) };
  // Asked for after the item has passed, so a refused item costs no second request.
  return { product, movements: readMovements(await page.get(movementsPath(id))) };
}

const OFFLINE = 'The history of this item needs a connection.';

/**
 * The time is taken from the browser's clock when the markup is made, so a retry shows a new one.
 */
const ledgerMarkup = ({ name, sku, stock }: Readonly<Record<'name' | 'sku' | 'stock', string>>) => html`
  <header class="page-head">
    <div><h1 class="page-title">${ownText(name)}</h1><p class="page-sub">${ownText(sku)}</p></div>
    <div class="page-head__actions">${safeHtml(actionButton('back', 'Back', { icon: 'arrowLeft' }))}</div>
  </header>
  <p class="muted" role="status">${inMarkup('In stock now · as of')} <time>${fmt.moment(browserPlatform().clock.iso())}</time></p>
  <section class="card">
    <p>${inMarkup('Stock quantity:')} <b class="num" data-no-i18n>${stock}</b></p>
    <p class="muted">${inMarkup('Everything that came in and went out of this item.')}</p>
  </section>
  <section class="card" data-movements><h2>${inMarkup('Stock movements')}</h2></section>`;

const failureMarkup = (reason: string) => html`<section class="card">
    <h2>${safeHtml(icons.alert)} ${inMarkup('Stock ledger unavailable')}</h2>
    <p role="alert">${inMarkup(reason)}</p>
    ${safeHtml(actionButton('retry', 'Retry current item', { icon: 'refresh' }) + actionButton('back', 'Back'))}
  </section>`;
