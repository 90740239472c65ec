/*
 * Builds the till's markup as text: the whole page once through `tillMarkup`, and the tiles, tabs,
 * cart rows and hints that are drawn again while selling. Figures and the inputs of a cart row are
 * left empty here; other modules find them by their data attributes, names and classes and write
 * into them, so these are a contract with that code. Markup that is already built goes through
 * `safeHtml` when it is put into another template.
 */
import { TENDER_METHODS, type TenderMethod } from '../../../packages/accounting-core/ways-to-pay.ts';
import { pageHead } from '../../components/page-head.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, icons, safeHtml, ui } from '../../core.ts';
import { narrowingField } from '../../services/dialogs/narrow-choices.ts';
import { hasScreen } from '../../services/staff/hosted-menu.ts';
import { goodsTile } from '../../services/till/goods-tile.ts';
import { HOW_MUCH, newItemParts, payTile, saleKinds } from '../../services/till/till-parts.ts';
import { documentMoney } from '../../services/values/shell-document-money.ts';
import { mayAddGoods } from './new-item.ts';
import type { TillProduct } from './products.ts';
import { type CartLine, isService, lineId } from './ticket.ts';

/** What the till is drawn with. Names and units are the business's own words. */

/** What a customer takes along unpaid. */
export const OWED = '⚠ Outstanding balance';

/**
 * Gives the whole attribute or nothing, so that an element without an id doesn't carry an empty
 * one. `tillMarkup` asks for `payment` without ids, and its parts are then found by their data
 * attributes alone.
 */
const idMark = (id: string) => safeHtml(id && html`id="${id}"`);

/**
 * The amount itself is left out. Whoever computes it looks for `data-figure`, so a name must stay
 * the same here and there.
 */
export const figures = (name: string, label: string | TrustedMarkup, id = '') =>
  html`<div class="totals__row"><span>${label}</span><b class="num" data-figure="${name}" ${idMark(id)}></b></div>`;

/**
 * The tile for credit reads "On A/c", but `data-method` keeps "Credit", the name that the rest of
 * the till compares with. A method that isn't open yet is drawn hidden rather than left out, so it
 * can be shown later without drawing the group again: `payment(false)` hides the credit tile and
 * no other.
 */
const method = (name: TenderMethod, isShown: boolean) =>
  payTile(
    name === 'Credit' ? 'On A/c' : name,
    name === 'Cash',
    safeHtml(html`data-method="${name}" ${safeHtml(isShown ? '' : 'hidden')}`),
  );

/** How a customer pays, and with how much. `mayOwe` false: they may only once the till has asked for an account. */
export const payment = (
  mayOwe: boolean,
  ids: { readonly ways?: string; readonly label?: string; readonly tender?: string; readonly change?: string } = {},
) =>
  html`<div class="paygrid" ${idMark(ids.ways ?? '')} role="group" aria-label="Payment method">
      ${safeHtml(TENDER_METHODS.map((name) => method(name, mayOwe || name !== 'Credit')).join(''))}
    </div>
    <div class="till__paid" data-paid>
      <label class="f"><span data-tender-label ${idMark(ids.label ?? '')}>${inMarkup('Cash tendered')}</span>${safeHtml(amount('tender', ids.tender))}</label>
      <div data-change>${safeHtml(figures('change', 'Change due', ids.change))}</div>
      <div class="chips" data-quick></div>
      <p class="muted" data-how-much hidden>${HOW_MUCH}</p>
    </div>`;

/**
 * A date field takes its value only as year, month and day, such as 2024-03-09; with anything else
 * it would start empty, and `required` would then object.
 */
const day = (name: string, value: string) => html`<input name="${name}" type="date" required value="${value}" />`;

/**
 * A text field and not a number field, because a browser may empty the value of a number field
 * when it can't read what was typed. `inputmode` still brings up the keys for figures on a phone.
 */
export const amount = (name: string, id = '') =>
  html`<input name="${name}" ${idMark(id)} type="text" inputmode="decimal" autocomplete="off" value="0" data-no-voice />`;

/** Stand where the goods will: as many as most shops show at once on a phone. */
export const COMING_GOODS = '<span class="prod skeleton" aria-hidden="true"></span>'.repeat(12);

/** `links` are the ways to other screens. `mayAdd`: the person may enter goods. */
export const tillMarkup = ({ today, due, links, mayAdd }: TillTerms) =>
  html`<div class="till counter">
    ${safeHtml(pageHead({ title: 'Point of Sale', about: 'Select items, customer and payment', buttons: links }))}
    <div class="sale-grid">
      <fieldset data-goods>
        <div class="pos-search"><input id="posSearch" name="search" type="text" autocomplete="off"
            aria-label="Search products" placeholder="Search item or scan barcode…" data-no-voice />
          <button type="button" class="icon-btn" id="posCamBtn" data-scan title="Scan" aria-label="Scan">${safeHtml(icons.scan)}</button>
        </div>
        <div class="tabs" data-categories>${safeHtml(categoryTab('', inMarkup('All'), true))}</div>
        <div class="pgrid" data-tiles aria-busy="true">${safeHtml(COMING_GOODS)}</div>
        ${safeHtml(mayAdd ? newItem() : '')}
      </fieldset>
      <section data-bill>
        <fieldset class="till__sale" data-sale>
          <h2><span>Current Bill</span> <span class="muted" data-lines></span></h2>
          <div class="card" data-cart>${safeHtml(emptyCart())}</div>
          <h2>Customer</h2>
          <div class="card">
            ${safeHtml(saleKinds)}
            <div class="f" data-buyers hidden><label for="posCustomer">Select customer</label>
              <div data-customer-search hidden>${safeHtml(narrowingField('posCustomer', 'Customer: Search…'))}</div>
              <select id="posCustomer" name="customer"><option value="" data-i18n="Select customer">Select customer</option></select></div>
          </div>
          <h2>Bill Summary</h2>
          <div class="card">
            ${safeHtml(figures('subtotal', 'Subtotal'))}
            <label class="totals__row"><span>Bill discount</span>${safeHtml(amount('discount'))}</label>
            <div data-taxed>${safeHtml(figures('taxable', 'Taxable value'))}</div>
            <div class="totals__row" data-taxed><span data-tax-name></span><b class="num" data-figure="tax"></b></div>
            <div class="totals__row totals__row--total"><span>Total</span><b class="num" data-figure="total"></b></div>
            <label class="totals__row"><span>Sale date</span>${safeHtml(day('date', today))}</label>
            <label class="totals__row" data-credit hidden><span>Due date</span>${safeHtml(day('due', due))}</label>
          </div>
          <h2>Receipt Mode</h2>
          <div class="card">
            ${safeHtml(payment(false))}
            <div data-owed hidden>${safeHtml(figures('owed', OWED))}</div>
            <p class="till__problem" id="till-problem" role="alert" data-problem></p>
          </div>
        </fieldset>
        <p class="note" role="status" data-retry hidden></p>
        <div class="till__done">
          <button type="button" class="btn" data-to-bill><span>Bill</span> <b data-count data-no-i18n></b></button>
          <button type="button" class="btn btn--primary btn--wide" id="posPayBtn" data-complete disabled aria-keyshortcuts="Control+Enter"></button>
        </div>
      </section>
    </div>
  </div>`;

interface TillTerms {
  readonly today: string;
  readonly due: string;
  readonly links: string;
  /**
   * False leaves the form for a new item out of the page altogether. `bindNewItem` then finds no
   * form and gives back an offer that does nothing.
   */
  readonly mayAdd: boolean;
}

/**
 * Starts hidden; `bindNewItem` shows it when nothing was found or when a name was typed and
 * entered. It looks both fields up by their names, and listens for the form's submit, so Enter in
 * a field works like the button.
 */
const newItem = () =>
  html`<form class="card" data-new-item data-no-draft hidden>${safeHtml(
    newItemParts(html`<div class="till__new">
      <label class="f"><span>Item name</span><input name="newName" required maxlength="200" autocomplete="off" data-no-voice></label>
      <label class="f"><span>Selling price</span><input name="newPrice" required inputmode="decimal" autocomplete="off" data-no-voice></label>
    </div>`),
  )}</form>`;

/**
 * The state is given twice, as a class for the eye and as `aria-pressed` for screen readers, and
 * both must change together. The name goes in as markup, so a caller with plain text has to turn
 * it into markup first.
 */
export const categoryTab = (id: string, name: TrustedMarkup, isOn: boolean) =>
  html`<button type="button" class="tab-btn${isOn ? ' on' : ''}" aria-pressed="${isOn}" data-category="${id}">${name}</button>`;

/** Two products of one name are told apart by their codes. */
export const productTile = ({ id, name, sku, price, stock }: TillProduct, onBill?: string, isTwin = false): string =>
  goodsTile({
    name,
    price: fmt.amount(price),
    stock: stock === undefined ? 0n : documentMoney.signedQuantity(stock),
    isFree: stock === undefined,
    onBill,
    notes: isTwin ? [html`<bdi data-no-i18n>${sku}</bdi>`] : [],
    mark: safeHtml(html`data-product="${id}"`),
  });

/**
 * The hint depends on whether something was sought and on who may add goods. Someone who may add
 * goods and sought "tea" reads "Try another search", even where `toAdd` is given. Without a search
 * `toAdd` comes first, and then `elsewhere`.
 */
export function noProducts(search: string, toAdd?: string): string {
  // A given `toAdd` counts as leave to add goods, and `mayAddGoods` isn't asked then.
  const mayAdd = toAdd !== undefined || mayAddGoods();
  // Being allowed isn't enough: without an inventory screen to go to, the hint names the owner
  // instead.
  const elsewhere =
    mayAdd && hasScreen('/inventory') ? 'Add products in Inventory' : 'The owner adds goods under Stock & Items.';
  return ui.empty({ title: 'No products', hint: search && mayAdd ? 'Try another search' : (toAdd ?? elsewhere) });
}

/** Whoever reaches the end of the tiles would think that the shop has nothing else. */
export const moreGoods = (search: string) =>
  html`<p class="tiles__end">${inMarkup(search ? 'More goods may have these words. Search more exactly.' : 'Search for the other goods.')}</p>`;

/**
 * Used for the first drawing and by `draw` in `lines.ts`, so that the bill looks the same before
 * its first item and after its last has been removed. The two sentences are looked up as phrases
 * of their own.
 */
export const emptyCart = () =>
  html`<p class="muted">${inMarkup('No items yet.')}<br>${inMarkup('Tap a product above to add it to the bill.')}</p>`;

/** As the bill has it while its quantity is typed, too. */
export const pricedLine = ({ unit_price, qty }: CartLine, day: string): string =>
  `${fmt.amount(unit_price, undefined, day)} × ${qty}`;

/**
 * Draws one line of the bill, with its inputs still empty. `draw` in `lines.ts` writes the rate
 * and the quantity afterwards; a caller that skips this step shows a row without them.
 */
export function cartRow(line: CartLine, day: string, total: string, hasRate: boolean): string {
  const { name, unit } = line;
  // A service is named as such first, whatever `is_non_stock` says. For goods that are neither,
  // this is no text, and the unit is shown instead.
  const kind = isService(line) ? 'Service · no stock' : line.is_non_stock && 'Non-stock item';
  // With a rate field the price can be read there, and the unit is enough. Without one, the price
  // and the quantity stand here: a rate of 45 and a quantity of 2 give the formatted 45, then "×
  // 2".
  const known = hasRate ? say(unit) : pricedLine(line, day);
  // The kind may take this place only where rates can be changed. Elsewhere `refresh` in
  // `lines.ts` rewrites `data-about` while a quantity is typed, and would not find it.
  const about =
    hasRate && kind ? inMarkup(kind) : safeHtml(html`<bdi class="num" data-about data-no-i18n>${known}</bdi>`);
  // The class `rate-in` is what tells this field from the quantity: the input listener in
  // `lines.ts` takes any other input in the row as the quantity.
  const rate = html`<input class="rate-in num" type="text" inputmode="decimal" autocomplete="off" aria-label="Rate" data-no-voice />`;
  // `data-line` leads from a tap or a key back to the line. The click listener in `lines.ts` steps
  // the quantity for a button with `data-step` and removes the line for any other button, so a
  // further button in this row would remove the line, too.
  return html`<div class="cart-row" data-line="${lineId(line)}" data-parts>
    <span class="cart-row__name"><b data-no-i18n><bdi>${name}</bdi></b>
      <small>${about}</small></span>
    <b class="cart-row__total num">${total}</b>
    ${safeHtml(hasRate ? rate : '')}
    <span class="stepper">
      <button type="button" data-step="-1" aria-label="Decrease quantity">${safeHtml(icons.minus)}</button>
      <input type="text" inputmode="decimal" autocomplete="off" aria-label="Quantity" data-no-voice />
      <button type="button" data-step="1" aria-label="Increase quantity">${safeHtml(icons.plus)}</button>
    </span>
    <button type="button" class="icon-btn rm" data-remove aria-label="Remove product">${safeHtml(icons.x)}</button>
  </div>`;
}
