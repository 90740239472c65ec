import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';

/** The list of the goods that were sold and of which nobody knows what they cost. Each can be opened there to enter it. */
export const UNCOSTED_GOODS = '#/inventory?stock=uncosted';

/** Said wherever a profit lacks the cost of some goods. */
export const costsUnknown = (count: number): Phrase => [count === 1 ? ONE : MORE, { count }];

/** The same with the way to them, for who may see them. */
export function unknownCosts(count: number, mayOpen = true): TrustedMarkup {
  if (count === 0) return safeHtml('');
  const told = inMarkup(costsUnknown(count));
  return safeHtml(mayOpen ? html`<a class="link" href="${UNCOSTED_GOODS}">${told}</a>` : html`<span>${told}</span>`);
}

/** The same below the figures of a page. */
export const unknownCostsNote = (count: number, mayOpen = true): TrustedMarkup =>
  safeHtml(count > 0 ? html`<p class="muted">${unknownCosts(count, mayOpen)}</p>` : '');

const ONE = 'The cost of {count} thing sold isn’t known yet';
const MORE = 'The cost of {count} things sold isn’t known yet';
