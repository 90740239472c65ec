import { fmt } from './fmt.ts';
import { icons } from './icons.ts';
import { html, safeHtml } from './markup.ts';

/** Bars in the place of what is still loading. */
export function skeleton(rows = 6): string {
  const bars = '<span class="skeleton" aria-hidden="true"></span>'.repeat(rows);
  return html`<div class="skeletons" role="status" aria-label="Loading" aria-busy="true">${safeHtml(bars)}</div>`;
}

export interface EmptyState {
  icon?: string;
  title?: string;
  hint?: string;
  /** A link to the page where the missing records may be. */
  elsewhere?: { readonly href: string; readonly text: string } | undefined;
}

/** What stands in the place of an empty list. */
export function empty({ icon = 'box', title = 'Nothing here yet', hint = '', elsewhere }: EmptyState = {}): string {
  return html`<div class="empty" role="status" data-view-state="empty">
    ${safeHtml(icons[icon] ?? icons.box)}
    <h2>${title}</h2>
    ${safeHtml(hint && html`<p>${hint}</p>`)}
    ${safeHtml(elsewhere ? html`<a href="${elsewhere.href}">${elsewhere.text}</a>` : '')}
  </div>`;
}

export interface StockRow {
  stock_qty: number | string;
  min_stock?: number | string | null;
  unit?: string | null;
}

/** How much of a product is left, and whether that is enough. */
export function stockBadge({ stock_qty, min_stock, unit }: StockRow): string {
  const left = fmt.qty(stock_qty);
  if (Number(left) <= 0) return html`<span class="chip chip--out">Out of stock</span>`;
  if (Number(left) <= Number(min_stock)) {
    const pulse = safeHtml('<span class="chip__pulse" aria-hidden="true"></span>');
    return html`<span class="chip chip--low">${pulse}<span><span>Low</span> · ${left}</span></span>`;
  }
  return html`<bdi class="chip chip--ok">${unit ? `${left} ${unit}` : left}</bdi>`;
}
