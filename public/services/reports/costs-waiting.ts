import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';

/** Said with every profit, cost of sales and stock value while the server still works out what thousands of sales have cost. */
export const COSTS_WAIT =
  'Some sales are still getting their cost: profit and stock value will be right in a few minutes.';

let isWaiting = false;

/** Call it at every answer of the server: those for a business say whether costs of its sales are still to come. */
export function noteCosts({ headers }: Response): void {
  const said = headers.get('x-costs');
  if (said) isWaiting = said === 'waiting';
}

export const costsWait = (): boolean => isWaiting;

/** The same as a line of a page, or nothing. */
export const costsWaitNote = (): TrustedMarkup =>
  safeHtml(isWaiting ? html`<p class="muted">${inMarkup(COSTS_WAIT)}</p>` : '');
