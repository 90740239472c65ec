import { pageHead } from '../../components/page-head.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, icons, safeHtml, ui } from '../../core.ts';
import { narrowingField } from '../../services/dialogs/narrow-choices.ts';
import type { TenderMethod } from '../../services/pos-cart-values.ts';
import { hasScreen } from '../../services/staff/hosted-menu.ts';
import type { TillProduct } from './products.ts';
import { type CartLine, isService, soldId } from './ticket.ts';

/** What the till is drawn with. Names and units are the business's own words. */

/** In the khata these words mean something else, so at the till they have translations of their own. */
export const atTill = (word: string) => inMarkup([`${word}{till}`, { till: '' }]);

/** What a customer takes along unpaid. */
export const OWED = '⚠ Outstanding balance';

const idMark = (id: string) => safeHtml(id && html`id="${id}"`);

export const figures = (name: string, label: string | TrustedMarkup, id = '') =>
  html`<div class="totals__row"><span>${label}</span><b class="num" data-figure="${name}" ${idMark(id)}></b></div>`;

export const method = (name: TenderMethod, label: string | TrustedMarkup) =>
  html`<button type="button" class="seg__btn" data-method="${name}" aria-pressed="${name === 'Cash'}">${label}</button>`;

const day = (name: string, value: string) => html`<input name="${name}" type="date" required value="${value}" />`;

export const amount = (name: string, id = '') =>
  html`<input name="${name}" ${idMark(id)} type="text" inputmode="decimal" autocomplete="off" value="0" data-no-voice />`;

/** `links` are the ways to other screens. */
export const tillMarkup = ({ today, due, links }: Record<'today' | 'due' | 'links', string>) =>
  html`<div class="till">
    ${safeHtml(
      pageHead({
        title: 'Point of Sale',
        about: 'Tap to add · scan a barcode to jump straight to a product',
        buttons: links,
      }),
    )}
    <div class="sale-grid">
      <fieldset class="panel" data-goods>
        <div class="field-row">
          <div class="search">${safeHtml(icons.search)}<input id="posSearch" name="search" type="text" autocomplete="off"
            aria-label="Search products" placeholder="Scan barcode or search…" data-no-voice /></div>
          <button type="button" class="btn" id="posCamBtn" data-scan title="Scan barcode with camera">${safeHtml(icons.camera)}<span>Scan</span></button>
        </div>
        <div class="f"><label for="posCustomer">Customer</label>
          <div data-customer-search hidden>${safeHtml(narrowingField('posCustomer', 'Customer: Search…'))}</div>
          <select id="posCustomer" name="customer"><option value="" data-i18n="Walk-in">Walk-in</option></select></div>
        <div class="tiles" data-tiles aria-busy="true">${safeHtml('<span class="tile skeleton" aria-hidden="true"></span>'.repeat(8))}</div>
      </fieldset>
      <section class="panel" data-bill>
        <h2>Current Sale</h2>
        <fieldset class="till__sale" data-sale>
          <div data-cart></div>
          <div>
            <label class="totals__row"><span>Discount</span>${safeHtml(amount('discount'))}</label>
            ${safeHtml(figures('subtotal', 'Subtotal') + figures('discount', 'Discount') + figures('tax', 'Tax'))}
            <div class="totals__row totals__row--total"><span>Total</span><b class="num" data-figure="total"></b></div>
            <label class="totals__row"><span>Sale date</span>${safeHtml(day('date', today))}</label>
            <label class="totals__row" data-credit hidden><span>Due date</span>${safeHtml(day('due', due))}</label>
          </div>
          <div class="seg seg--wide" role="group" aria-label="Payment method">
            ${safeHtml(method('Cash', 'Cash') + method('Bank', 'Bank') + method('Credit', atTill('Credit')))}
          </div>
          <div class="field-row" data-paid>
            <label class="f"><span data-tender-label></span>${safeHtml(amount('tender'))}</label>
            <button type="button" class="btn" data-exact>EXACT</button>
          </div>
          <div>
            ${safeHtml(figures('applied', 'Payment applied') + figures('change', atTill('Change')))}
            <div data-owed hidden>${safeHtml(figures('owed', OWED))}</div>
          </div>
          <p class="note" data-credit hidden><b>⚠ <span>Credit Sale:</span></b> <span>Payment due from customer. No cash received now.</span></p>
        </fieldset>
        <p class="note" role="status" data-retry hidden></p>
        <p class="till__problem" id="till-problem" role="alert" data-problem></p>
        <div class="till__done">
          <button type="button" class="till__sum" data-to-bill><span class="sr-only">Current Sale</span>
            <b class="num" data-figure="total"></b>
            <small><span data-credit hidden>${atTill('Credit')}</span> <bdi data-buyer data-no-i18n></bdi></small></button>
          <button type="button" class="btn btn--primary btn--wide" id="posPayBtn" data-complete disabled aria-keyshortcuts="Control+Enter"></button>
        </div>
      </section>
    </div>
  </div>`;

export function productTile(product: TillProduct): string {
  const { id, name, sku, image, price, isInStock } = product;
  const face = image
    ? html`<img src="${image}" alt="" loading="lazy" />`
    : html`<span aria-hidden="true">${[...name][0]?.toUpperCase() ?? '?'}</span>`;
  return html`<button type="button" class="tile" data-product="${id}"${safeHtml(isInStock ? '' : ' disabled')}>
    <b data-no-i18n><bdi>${name}</bdi></b>
    <small data-no-i18n><bdi>${sku}</bdi></small>
    <span class="num">${fmt.money(price)}</span>
    <span class="till__left">${safeHtml(leftOf(product))}<span class="till__face" data-no-i18n>${safeHtml(face)}</span></span>
  </button>`;
}

function leftOf({ stock, unit, isInStock }: TillProduct): string {
  if (!isInStock) return html`<span class="chip chip--out">Out</span>`;
  if (stock === undefined) return html`<span class="chip">${inMarkup('Non-stock item')}</span>`;
  return html`<bdi class="chip" data-no-i18n>${fmt.qty(stock)} ${say(unit)}</bdi>`;
}

export function noProducts(search: string, toAdd?: string): string {
  const elsewhere = hasScreen('/inventory') ? 'Add products in Inventory' : 'The owner adds goods under Stock & Items.';
  const addThem = toAdd ?? elsewhere;
  return ui.empty({ title: 'No products', hint: search ? 'Try another search' : addThem });
}

/** Whoever reaches the end of the tiles would think that the shop has nothing else. */
export const moreGoods = (search: string) =>
  html`<p class="tiles__end">${inMarkup(search ? 'More goods may have these words. Search more exactly.' : 'Search for the other goods.')}</p>`;

export const emptyCart = () => html`<p class="till__empty">Tap a product to add it</p>`;

export function cartRow(line: CartLine, day: string, total: string, hasRate: boolean): string {
  const { name, unit, unit_price, qty, stock } = line;
  const price = hasRate ? '' : `${fmt.money(unit_price, undefined, day)} / `;
  const kind = isService(line) ? 'Service · no stock' : 'Non-stock item';
  const isUncounted = hasRate && stock === undefined;
  const about = isUncounted ? inMarkup(kind) : safeHtml(html`<bdi class="num" data-no-i18n>${price}${say(unit)}</bdi>`);
  const rate = html`<input class="rate-in num" type="text" inputmode="decimal" autocomplete="off" aria-label="Rate" value="${unit_price}" data-no-voice />`;
  return html`<div class="cart-row" data-line="${soldId(line)}">
    <span class="cart-row__name"><b data-no-i18n><bdi>${name}</bdi></b>
      <small>${about}</small></span>
    <b class="cart-row__total num">${total}</b>
    ${safeHtml(hasRate ? rate : '')}
    <span class="stepper">
      <button type="button" data-step="-1" aria-label="Decrease quantity">${safeHtml(icons.minus)}</button>
      <input type="text" inputmode="decimal" autocomplete="off" aria-label="Quantity" value="${qty}" data-no-voice />
      <button type="button" data-step="1" aria-label="Increase quantity">${safeHtml(icons.plus)}</button>
    </span>
    <button type="button" class="icon-btn rm" data-remove aria-label="Remove product">${safeHtml(icons.x)}</button>
  </div>`;
}
