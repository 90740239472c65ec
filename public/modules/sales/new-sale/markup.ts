/*
 * Builds the form for a sale as one string of HTML. An outer frame with the head, the notices and
 * the save button takes in two halves, the catalogue and the invoice, which follow the same
 * rights. Nothing here listens or computes: ids and data attributes are the hooks by which other
 * modules, such as receipts.ts and references.ts, find their places, so a renamed hook breaks
 * them.
 */
import { actionButton } from '../../../components/actions.ts';
import { wordOptions } from '../../../components/filters.ts';
import { pageHead } from '../../../components/page-head.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { html, icons, safeHtml } from '../../../core.ts';
import { narrowingField } from '../../../services/dialogs/narrow-choices.ts';
import { amount, COMING_GOODS, emptyCart, figures, payment } from '../../pos/markup.ts';
import { screenLink, taxSettingsLink } from '../../pos/page.ts';

/**
 * Beyond the drawing, goods and services decide in references.ts which lists are read at all. The
 * two rights to add count only beside them: New Item needs goods as well, and New Service stands
 * in a heading that is drawn only with services.
 */
export interface SaleRights {
  readonly addsGoods: boolean;
  readonly addsServices: boolean;
  readonly goods: boolean;
  /** The business has goods, and this person doesn't sell them. */
  readonly othersGoods: boolean;
  readonly services: boolean;
}

/**
 * The values exempt and outside_scope are also what replaced.ts gives as the treatment of a sale
 * whose lines were all untaxed in that way, so both places must spell them alike.
 */
const TREATMENTS = [
  ['auto', 'Use saved product tax classes'],
  ['standard', 'Taxable / standard (0% is not zero-rated)'],
  ['zero', 'Zero-rated (0%)'],
  ['exempt', 'Exempt from tax'],
  ['outside_scope', 'Not subject to tax'],
  ['not_registered', 'No tax: no registration recorded'],
] as const;

interface Surroundings {
  /**
   * Goes straight into the value of a date input, so it must have the form YYYY-MM-DD; with
   * another form the browser leaves the field empty.
   */
  readonly today: string;
  readonly prints: boolean;
  readonly rights: SaleRights;
  /** It takes the place of another sale. */
  readonly isReplacing: boolean;
}

export function newSaleMarkup({ today, prints, rights, isReplacing }: Surroundings): string {
  const head = pageHead({
    title: isReplacing ? 'Enter it rightly' : 'New Sale',
    about: 'Pick products, take payment, save the invoice',
    buttons:
      (prints ? actionButton('preview', 'Preview draft', { icon: 'printer', id: 'printDraftBtn', isOff: true }) : '') +
      screenLink('/sales', 'Cancel'),
  });
  // The total stands twice under the same data-figure name, beside the save button and as tTotal
  // in the invoice, so whoever fills it must reach both. The goods and the sale sit in fieldsets,
  // where one disabled attribute locks all controls inside; the retry notice, the edit button and
  // the save button stand outside of that. The attribute aria-keyshortcuts only announces
  // Control+Enter and doesn't handle the key.
  return html`<div class="till new-sale">
    ${safeHtml(head)}
    <p class="note" data-instruction hidden></p>
    <section id="saleReferenceStatus" class="new-sale__references">
      <p id="saleReferenceSource" class="muted"></p>
      <button type="button" class="icon-btn" id="refreshSaleReferences" title="Load the lists again" aria-label="Load the lists again">${safeHtml(icons.refresh)}</button>
    </section>
    <div class="sale-grid">
      <fieldset class="panel" data-goods>${safeHtml(catalogue(rights))}</fieldset>
      <section class="panel" data-bill>
        <h2>${inMarkup('Invoice')}</h2>
        <fieldset class="till__sale" data-sale>${safeHtml(invoice(rights, today))}</fieldset>
        <p class="note" role="status" id="saleRetryNotice" data-retry hidden></p>
        <button type="button" class="btn btn--ghost" data-act="edit-unposted" hidden>${inMarkup('Edit only if this ticket was never posted')}</button>
        <div data-asked></div>
        <p class="till__problem" id="saleTotalsProblem" role="alert" data-problem></p>
        <p id="saleSaveStatus" role="status" aria-live="polite" hidden></p>
        <div class="till__done">
          <p class="new-sale__unusual" data-unusual hidden></p>
          <button type="button" class="till__sum" data-to-bill><span class="sr-only">${inMarkup('Invoice')}</span>
            <b class="num" data-figure="total"></b>
            <small><span data-credit hidden>${inMarkup('On A/c')}</span> <bdi data-buyer data-no-i18n></bdi></small></button>
          <button type="button" class="btn btn--primary btn--wide" id="saveSale" data-complete disabled aria-keyshortcuts="Control+Enter"></button>
        </div>
      </section>
    </div>
  </div>`;
}

function catalogue({ goods, services, addsGoods, addsServices }: SaleRights): string {
  const scan = html`<button type="button" class="btn" id="camScanBtn" data-scan title="Scan physical label with camera">${safeHtml(icons.camera)}<span>Scan</span></button>`;
  const add = addsServices ? actionButton('new-service', 'New Service', { icon: 'plus', id: 'newSaleService' }) : '';
  const title = html`<h2>${inMarkup('Services')}</h2>`;
  const heading = add ? html`<div class="totals__row">${safeHtml(title + add)}</div>` : title;
  // One search field serves both kinds: products where the person sells goods, otherwise services.
  // Somebody who sells both gets the product wording.
  const [label, hint] = goods
    ? (['Search products', 'Search product or scan barcode/SKU…'] as const)
    : (['Search services', 'Name or code'] as const);
  // With goods the block waits for its tiles, with services alone it shows just the search field,
  // and with neither it is hidden. The search field and prodResults are in the page in all three
  // cases, so they can be looked up without asking for the rights; serviceResults exists only with
  // services.
  return html`<div ${safeHtml(goods ? 'data-coming' : services ? '' : 'hidden')}>
      <div class="field-row">
        <div class="search">${safeHtml(icons.search)}<input id="prodSearch" name="search" type="text" autocomplete="off"
          aria-label="${label}" placeholder="${hint}" data-no-voice /></div>
        ${safeHtml((goods ? scan : '') + (goods && addsGoods ? actionButton('new-item', 'New Item', { icon: 'plus', id: 'newSaleProduct' }) : ''))}
      </div>
      <div ${safeHtml(goods ? '' : 'hidden')}>
        <div class="pgrid" id="prodResults" data-tiles aria-busy="true">${safeHtml(COMING_GOODS)}</div>
      </div>
    </div>
    ${safeHtml(services ? html`${safeHtml(heading)}<div class="pgrid" id="serviceResults" data-coming><p class="muted">${inMarkup('Loading services…')}</p></div>` : '')}`;
}

function invoice({ goods, othersGoods }: SaleRights, today: string): string {
  // The note about other roles is reached only without goods. A business that has no goods gets
  // neither the location field nor the note.
  const place = goods
    ? html`<div id="saleLocationField" data-coming></div>`
    : othersGoods
      ? html`<p class="note">${inMarkup('Stock items are sold by the owner, a manager or a cashier. Your role can sell services here.')}</p>`
      : '';
  // The customer list starts disabled with walk-in as its one choice, whose empty value preview.ts
  // turns into null. Tax % is a text field because a number field would report an empty value for
  // anything half typed. The tax figure is the summary of its details, so it stays visible while
  // they are closed. The limit on the notes holds for typing; a longer text that is set by code
  // isn't cut.
  return html`<div class="f"><label for="saleCustomer">${inMarkup('Customer')}</label>
      <div data-customer-search hidden>${safeHtml(narrowingField('saleCustomer', 'Customer: Search…'))}</div>
      <select id="saleCustomer" name="customer" disabled aria-busy="true"><option value="" data-i18n="Walk-in customer">Walk-in customer</option></select>
      <small id="saleCustomerStatus" class="muted" role="status">${inMarkup('Loading customers…')}</small>
    </div>
    ${safeHtml(place)}
    <div class="fields">
      <label class="f">${inMarkup('Invoice date')}<input type="date" id="saleDate" name="date" data-tax-day required value="${today}"></label>
      <label class="f">${inMarkup('Due date')}<input type="date" id="saleDueDate" name="due"></label>
    </div>
    <div id="cartRows" data-cart>${safeHtml(emptyCart())}</div>
    <div data-waiting role="status"></div>
    <div>
      <label class="totals__row">${inMarkup('Discount')}${safeHtml(amount('discount', 'saleDiscount'))}</label>
      ${safeHtml(figures('subtotal', 'Subtotal', 'tSub') + figures('discount', 'Discount', 'tDisc'))}
      <details class="new-sale__tax" data-taxed>
        <summary>${safeHtml(figures('tax', 'Tax', 'tTax'))}</summary>
        <label class="f">${inMarkup('Tax classification')}<select id="saleTreatment">${wordOptions(TREATMENTS)}</select></label>
        <label class="totals__row">${inMarkup('Tax %')}<input id="saleTax" type="text" inputmode="decimal" autocomplete="off" value="0" data-no-voice></label>
        ${safeHtml(taxSettingsLink('Review registration, location and dated tax rules'))}
      </details>
      <div class="totals__row totals__row--total"><span>${inMarkup('Total')}</span><b class="num" id="tTotal" data-figure="total"></b></div>
    </div>
    <div data-receipts hidden></div>
    ${safeHtml(payment(true, { ways: 'payMethod', label: 'saleTenderLabel', tender: 'saleReceived', change: 'saleChange' }))}
    <div>
      ${safeHtml(figures('applied', 'Payment applied', 'saleApplied'))}
      ${safeHtml(figures('owed', 'Balance due', 'tDue'))}
    </div>
    <label class="f">${inMarkup('Notes')}<textarea id="saleNotes" rows="2" maxlength="2000" placeholder="Optional note…"></textarea></label>`;
}
