/*
 * Turns a saved sale into the HTML of one paper and puts it into the page's print area. The sale
 * must first have lines, a date, a number and a business name; readSale then reads it with checks
 * that throw this paper's own messages, and the reading is laid out as rows, sums and customer
 * details. The page is touched only after the whole markup exists, so a refused sale leaves the
 * print area as it was. Fixed wording goes through inMarkup to be translated, while business data
 * goes through ownText or figure, which exclude it from translation.
 */
import { addStyle } from '../../core/add-style.ts';
import { fmt } from '../../core/fmt.ts';
import { esc, html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import look from '../../styles/sale-print.css';
import { isIdentityText, isText, must } from '../answers/answer-reading.ts';
import { financialDate } from '../financial-summary.ts';
import { saleQuantity } from '../pos-cart-values.ts';
import {
  currentLetterhead,
  type DocumentIdentity,
  identityFooterHtml,
  identityHeaderHtml,
  type LetterheadSettings,
} from './letterhead.ts';
import { paperAmounts } from './paper-source.ts';
import { preparePrintArea } from './print-area.ts';
import { type PaperChoice, salePaper } from './sale-document.ts';
import { readSale, type SavedSale, saleSums, saleTitle } from './sale-reading.ts';
import { writtenAmount, writtenDay } from './written-document.ts';

export interface PrintOptions {
  /** The confirmed letterhead; without it, the one of the settings. */
  identity?: DocumentIdentity;
  /**
   * Decides through salePaper whether the sale is laid out as an invoice or a receipt, and also
   * becomes a class of the article.
   */
  layout?: PaperChoice;
}

/** Lays a sale out on the print area; the caller opens the print dialog. A sale that doesn't add up is refused. */
export function fillPrintArea(
  sale: SavedSale,
  settings: LetterheadSettings | null | undefined,
  { identity = currentLetterhead(settings), layout = 'thermal' }: PrintOptions = {},
): void {
  const { kind } = salePaper(layout);
  const { items, invoice_no: number, currency, payment_method: method } = sale;
  // readSale takes items that aren't a list for no lines at all, so without this check a paper
  // without rows could come out.
  if (!Array.isArray(items) || items.length === 0) throw new Error('Receipt lines are unavailable');
  const date = financialDate(sale.sale_date);
  if (!date || !isIdentityText(number)) throw new Error('Receipt date or public number is unavailable');
  if (!identity.name) throw new Error('Business identity is unavailable');

  // A draft carries the text 'DRAFT' in place of its number. The paper then says that it is a
  // preview, and asks for a review of the tax instead of stating the tax status.
  const isDraft = number === 'DRAFT';
  const isInvoice = kind === 'invoice';
  // readSale runs minor over each amount but keeps the saved text, so a bad amount throws here,
  // before anything is drawn.
  const read = readSale(sale, kind, {
    minor: paperAmounts(String(currency), date, 'Receipt amount is invalid').minor,
    name: must(isIdentityText, 'Receipt line name is unavailable'),
    quantity: (value) => saleQuantity(must(isText, 'Receipt quantity is unavailable')(value)),
  });
  const exact = (amount: string) => figure(writtenAmount(amount, { currency: String(currency), date }));
  // The cells must keep the order of `columns` below: five on an invoice, where the line at index
  // 0 is numbered 1, and four on a receipt, which has no number column.
  const rows = read.lines.map(({ name, shownQty, rate, amount }, at) => {
    const number = isInvoice ? [figure(at + 1)] : [];
    const cells = [...number, ownText(name), figure(shownQty), exact(rate), exact(amount)];
    return html`<tr>${all(cells.map((cell) => html`<td>${cell}</td>`))}</tr>`;
  });
  // Only the total goes through fmt.money and gets a class of its own; the other sums are written
  // like the amounts of the lines.
  const totals = saleSums(read).map(({ of, label, amount }) =>
    of === 'total'
      ? row(label, figure(fmt.money(amount, String(currency), date)), 'sale-paper__total')
      : row(label, exact(amount)),
  );
  const about = read.partyLines.map((line) => html`<br>${ownText(line)}`);
  const columns = [...(isInvoice ? ['#'] : []), 'Item', 'Qty', 'Rate', 'Amount'];

  // A receipt passes sale_date on as it came, because it may carry the hour, and says how it was
  // paid; an invoice shows the day alone and leaves the payment out.
  const markup = html`<article class="sale-paper sale-paper--${isInvoice ? 'a4' : 'thermal'} sale-paper--${layout}">
    <header>
      <div>${safeHtml(identityHeaderHtml(identity, esc))}</div>
      <div>
        <h2>${inMarkup(saleTitle(kind, read.isVoid))}</h2>
        <p>${isDraft ? inMarkup('Draft preview') : safeHtml(html`${inMarkup('No.')} ${ownText(number)}`)}</p>
        <p><time datetime="${date}" data-no-i18n>${isInvoice ? fmt.date(date) : writtenDay(String(sale.sale_date))}</time></p>
        ${safeHtml(!isInvoice && method ? html`<p>${inMarkup('Payment:')} ${inMarkup(String(method))}</p>` : '')}
        ${all(read.facts.map(([label, value]) => html`<p>${inMarkup(label)} ${ownText(value)}</p>`))}
      </div>
    </header>
    <p class="sale-paper__about">
      <span>${inMarkup('Customer')}: ${customerOf(sale)}${all(about)}</span>
      <span>${inMarkup('Amounts in')} <bdi data-no-i18n>${currency}</bdi></span>
    </p>
    <table>
      <thead><tr>${all(columns.map((column) => html`<th scope="col">${inMarkup(column)}</th>`))}</tr></thead>
      <tbody>${all(rows)}</tbody>
    </table>
    <section>
      <p>${isDraft ? inMarkup('Draft tax classification — review before posting') : safeHtml(html`${inMarkup('Tax status:')} ${ownText(read.taxStatus)}`)}</p>
      ${safeHtml(read.words.note && html`<p>${inMarkup(read.words.note)}</p>`)}
      ${all(totals)}
    </section>
    ${safeHtml(identityFooterHtml(identity, esc))}
  </article>`;

  addStyle(look);
  preparePrintArea().innerHTML = markup;
  document.body.dataset.printSale = '';
}

/**
 * Marks joined pieces as finished markup, so that html doesn't escape them again. Pass it only
 * what html or these helpers made, since raw text would reach the page unescaped.
 */
const all = (pieces: readonly string[]) => safeHtml(pieces.join(''));

const row = (label: Phrase, value: TrustedMarkup, kind = '') =>
  html`<p class="sale-paper__row ${kind}"><span>${inMarkup(label)}</span> ${value}</p>`;

/** Business data is never translated, and keeps its own direction. */
const ownText = (value: unknown) => safeHtml(html`<bdi data-no-i18n>${value}</bdi>`);
/**
 * The fixed direction keeps a minus sign in front of its digits on a right-to-left page too.
 */
const figure = (value: unknown) => safeHtml(html`<bdi class="num" dir="ltr" data-no-i18n>${value}</bdi>`);

/**
 * A sale with a customer id but no usable name must not pass for a walk-in: only when the id is
 * missing as well does it say 'Walk-in customer'.
 */
function customerOf({ customer_id: id, customer_name: name }: SavedSale): TrustedMarkup {
  if (isIdentityText(name)) return ownText(name);
  return inMarkup(id ? 'Name unavailable' : 'Walk-in customer');
}
