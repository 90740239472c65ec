import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { enabledModules } from '../session/enabled-modules.ts';
import { documentMoney } from '../values/shell-document-money.ts';

/** What can be tapped on to sell it, at every till. */
export interface GoodsTile {
  readonly name: string;
  /** Undefined where no price can be told. */
  readonly price: string | undefined;
  /** In ten-thousandths. Undefined where nobody knows it. */
  readonly stock: bigint | undefined;
  /** The item is sold beyond its stock, too: nobody has counted it yet, or nobody does. */
  readonly isFree: boolean;
  /** How much of it is on the bill. */
  readonly onBill?: string | undefined;
  /** What tells it from other goods, as markup. */
  readonly notes?: readonly string[];
  /** The attribute by which its till finds it. */
  readonly mark: TrustedMarkup;
}

/** Stock of five units is low at every till and on the owner's page of it. For its lists the server asks the item's minimum. */
export const LOW = 50_000n;
/** So many letters of a price fit into a tile on a small phone. */
const MOST_IN_TILE = 10;
/** A longer name may need more than three lines. */
const MOST_IN_NAME = 28;

export const isSoldOut = ({ stock, isFree }: Pick<GoodsTile, 'stock' | 'isFree'>): boolean =>
  stock === undefined || (stock <= 0n && !isFree);

/** Where things are made, what has no price is their material: a search or its group finds it, but nobody taps on it by mistake. */
export const hidesMaterial = (): boolean => enabledModules()?.includes('manufacturing') === true;

/** Draws a tile with stock, name and price. What is on the bill is green, with its quantity. */
export function goodsTile({ name, price, stock, isFree, onBill, notes = [], mark }: GoodsTile): string {
  const isOut = isSoldOut({ stock, isFree });
  const isUncounted = !isOut && stock !== undefined && stock <= 0n;
  let badge: unknown = inMarkup('Unavailable');
  if (stock !== undefined) badge = stock <= 0n ? inMarkup('Out') : documentMoney.quantityText(stock);
  const isLow = stock !== undefined && stock <= LOW;
  const state = isOut ? ' aria-disabled="true" tabindex="-1"' : '';
  return html`<button type="button" class="prod${isOut ? ' out' : ''}${onBill === undefined ? '' : ' chosen'}" ${mark}${safeHtml(state)}>
    <span class="sr-only">${inMarkup(['Add {item} to bill', { item: name }])}</span>
    <span class="bdg${isUncounted ? ' none' : isLow ? ' low' : ''}">${isUncounted ? '0' : badge}</span>
    <b dir="auto" data-no-i18n aria-hidden="true"${safeHtml(name.length > MOST_IN_NAME ? ' class="long"' : '')}>${name}</b>
    <span class="num${price && price.length > MOST_IN_TILE ? ' long' : ''}">${price ?? inMarkup('Unavailable')}</span>
    ${safeHtml(notes.length > 0 ? html`<small>${safeHtml(notes.join(' · '))}</small>` : '')}
    ${safeHtml(onBill === undefined ? '' : chosen(onBill, stock, isFree))}
  </button>`;
}

/** How much of the item is on the bill, and how much more there is. */
function chosen(quantity: string, stock: bigint | undefined, isFree: boolean): string {
  const free = stock === undefined ? undefined : stock - (quantityOf(quantity) ?? 0n);
  const left =
    free && free > 0n ? (['{quantity} left', { quantity: documentMoney.quantityText(free) }] as const) : 'max';
  const more = free === undefined || (isFree && free <= 0n) ? '' : html`<small>${inMarkup(left)}</small>`;
  return html`<span class="incart"><b>${quantity}</b>${safeHtml(more)}</span>`;
}

/** Reads a quantity; nothing while somebody is still typing it. */
function quantityOf(text: string): bigint | undefined {
  try {
    return documentMoney.quantity(text);
  } catch {
    return undefined;
  }
}
