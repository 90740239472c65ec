import { addStyle } from '../../core/add-style.ts';
import { fmt } from '../../core/fmt.ts';
import { esc, html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { pageMoney } from '../../shared/money.ts';
import look from '../../styles/sale-print.css';
import { isIdentityText } from '../answers/answer-reading.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { saleQuantity } from '../pos-cart-values.ts';
import { savedTaxLabel } from '../tax-review-policy.ts';
import { buyerLines } from './buyer-lines.ts';
import {
  currentLetterhead,
  type DocumentIdentity,
  identityFooterHtml,
  identityHeaderHtml,
  type LetterheadSettings,
} from './letterhead.ts';
import { preparePrintArea } from './print-area.ts';
import { receiptBalanceExact, receivedOf } from './receipt-share.ts';
import { type SavedSale, salePaper, saleTitle } from './sale-document.ts';
import { taxByRate, taxedLine, taxInPrices, taxLabel, withRates } from './tax-in-prices.ts';
import { writtenAmount, writtenDay } from './written-document.ts';

/** A sale as the server saved it, or a draft that is numbered "DRAFT". An exact field goes before its older name. */
export interface PrintedSale extends SavedSale {
  readonly subtotal?: unknown;
  readonly discount?: unknown;
  readonly tax_amount?: unknown;
}

export interface PrintOptions {
  /** The confirmed letterhead; without it, the one of the settings. */
  identity?: DocumentIdentity;
  /** An invoice on A4, or a receipt on a roll of 80 mm or 58 mm. */
  layout?: 'a4' | 'thermal' | 'thermal58';
}

/** Lays a sale out on the print area; the caller opens the print dialog. A sale that doesn't add up is refused. */
export function fillPrintArea(
  sale: PrintedSale,
  settings: LetterheadSettings | null | undefined,
  { identity = currentLetterhead(settings), layout = 'thermal' }: PrintOptions = {},
): void {
  const { kind } = salePaper(layout);
  const { items, invoice_no: number, currency, payment_method: method } = sale;
  if (!Array.isArray(items) || items.length === 0) throw new Error('Receipt lines are unavailable');
  const date = financialDate(sale.sale_date);
  const due = financialDate(sale.due_date);
  if (!date || !isIdentityText(number)) throw new Error('Receipt date or public number is unavailable');
  if (!identity.name) throw new Error('Business identity is unavailable');

  const minor = (value: unknown): bigint => {
    const amount = amountMinor(value, currency, date);
    if (amount < 0n) throw new Error('Receipt amount is invalid');
    return amount;
  };
  const exact = (value: unknown) => {
    minor(value);
    return figure(writtenAmount(String(value), { currency: String(currency), date }));
  };
  const isDraft = number === 'DRAFT';
  const isInvoice = kind === 'invoice';
  const isVoid = sale.status === 'void';
  const taxed = items.map((item) => taxedLine(item, minor));
  const names = withRates(
    items.map((item, at) => ({
      name: String(item?.product_name ?? item?.service_name ?? item?.name ?? ''),
      percent: taxed[at]?.percent,
    })),
  );
  const rows = items.map((item: Readonly<Record<string, unknown>> | null, at) => {
    const quantity = item?.qty_exact ?? item?.qty;
    if (typeof quantity !== 'string') throw new Error('Receipt quantity is unavailable');
    const figures = [
      figure(saleQuantity(quantity)),
      exact(item?.rate_exact ?? item?.price),
      exact(item?.amount_exact ?? item?.amount),
    ];
    const name = names[at];
    if (!isIdentityText(name)) throw new Error('Receipt line name is unavailable');
    const cells = [...(isInvoice ? [figure(at + 1)] : []), ownText(name), ...figures];
    return html`<tr>${all(cells.map((cell) => html`<td>${cell}</td>`))}</tr>`;
  });
  const [subtotal, tax] = [sale.subtotal_exact ?? sale.subtotal, sale.tax_amount_exact ?? sale.tax_amount];
  const amounts = items.map((item) => minor(item?.amount_exact ?? item?.amount));
  const words = taxInPrices(amounts, minor(subtotal), minor(tax));
  const discount = sale.discount_exact ?? sale.discount;
  const discounted = exact(discount);
  minor(sale.total_exact);
  const total = figure(fmt.money(String(sale.total_exact), String(currency), date));
  const { paid, credited } = receivedOf(sale);
  const totals = [
    row(`${words.subtotal}:`, exact(subtotal)),
    minor(discount) > 0n ? row('Discount:', safeHtml(html`<bdi dir="ltr">-${discounted}</bdi>`)) : '',
    ...taxByRate(taxed, minor(tax)).map(({ percent, tax: part }) =>
      row(taxLabel(percent), exact(percent ? pageMoney().format(part, String(currency), date) : tax)),
    ),
    row('TOTAL:', total, 'sale-paper__total'),
    row('Paid:', exact(paid)),
    credited ? row('Returns and credits:', exact(credited)) : '',
    // Nobody owes what was taken back.
    isVoid ? '' : row('Balance due:', exact(receiptBalanceExact(sale))),
  ];
  const about = (isInvoice ? buyerLines(sale) : []).map((line) => html`<br>${ownText(line)}`);
  const columns = [...(isInvoice ? ['#'] : []), 'Item', 'Qty', 'Rate', 'Amount'];

  const markup = html`<article class="sale-paper sale-paper--${layout}">
    <header>
      <div>${safeHtml(identityHeaderHtml(identity, esc))}</div>
      <div>
        <h2>${inMarkup(saleTitle(kind, isVoid))}</h2>
        <p>${isDraft ? inMarkup('Draft preview') : safeHtml(html`${inMarkup('No.')} ${ownText(number)}`)}</p>
        <p><time datetime="${date}" data-no-i18n>${isInvoice ? fmt.date(date) : writtenDay(String(sale.sale_date))}</time></p>
        ${safeHtml(!isInvoice && method ? html`<p>${inMarkup('Payment:')} ${inMarkup(String(method))}</p>` : '')}
        ${safeHtml(isInvoice && due ? html`<p>${inMarkup('Due:')} ${ownText(fmt.date(due))}</p>` : '')}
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
      <p>${taxStatus(sale, isDraft)}</p>
      ${safeHtml(words.note && html`<p>${inMarkup(words.note)}</p>`)}
      ${all(totals)}
    </section>
    ${safeHtml(identityFooterHtml(identity, esc))}
  </article>`;

  addStyle(look);
  preparePrintArea().innerHTML = markup;
  document.body.dataset.printSale = '';
}

const all = (pieces: readonly string[]) => safeHtml(pieces.join(''));

const row = (label: Phrase, value: TrustedMarkup, kind = '') =>
  html`<p class="sale-paper__row ${kind}"><span>${inMarkup(label)}</span> ${value}</p>`;

/** Business data is never translated, and keeps its own direction. */
const ownText = (value: unknown) => safeHtml(html`<bdi data-no-i18n>${value}</bdi>`);
const figure = (value: unknown) => safeHtml(html`<bdi class="num" dir="ltr" data-no-i18n>${value}</bdi>`);

function customerOf({ customer_id: id, customer_name: name }: PrintedSale): TrustedMarkup {
  if (isIdentityText(name)) return ownText(name);
  return inMarkup(id ? 'Name unavailable' : 'Walk-in customer');
}

function taxStatus({ tax_snapshot: snapshot }: PrintedSale, isDraft: boolean): TrustedMarkup {
  if (isDraft) return inMarkup('Draft tax classification — review before posting');
  const labels = savedTaxLabel(snapshot)
    .split(' · ')
    .map((label) => inMarkup(label).markup);
  return safeHtml(html`${inMarkup('Tax status:')} ${safeHtml(labels.join(' · '))}`);
}
