import { fmt } from '../../core/fmt.ts';
import { esc, html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { state } from '../../core/state.ts';
import { pageMoney } from '../../shared/money.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { fiscalClock } from '../fiscal-date.ts';
import { invoicePaymentDue, type PayableSale } from '../split-payment.ts';
import {
  currentLetterhead,
  type DocumentIdentity,
  identityFooterHtml,
  identityHeaderHtml,
  type LetterheadSettings,
} from './letterhead.ts';
import { preparePrintArea, printArea } from './print-area.ts';
import { receivedOf } from './receipt-share.ts';
import { taxByRate, taxedLine, taxInPrices, taxLabel, withRates } from './tax-in-prices.ts';
import { writtenDay } from './written-document.ts';

/** A finished sale, as the till or the server has it. Of fields for the same thing, the first present counts. */
export interface ReceiptSale extends PayableSale {
  readonly invoice_no?: unknown;
  readonly customer_name?: unknown;
  readonly payment_method?: unknown;
  readonly subtotal_exact?: unknown;
  readonly subtotal?: unknown;
  readonly discount_exact?: unknown;
  readonly discount?: unknown;
  readonly tax_amount_exact?: unknown;
  readonly tax_amount?: unknown;
  /** What the customer got back of what he gave. */
  readonly change?: unknown;
  /** The part of what is paid that returns and credits took off. */
  readonly credited_exact?: unknown;
  readonly items?: readonly ReceiptItem[] | null;
}

export interface ReceiptItem {
  readonly product_name?: unknown;
  readonly service_name?: unknown;
  readonly name?: unknown;
  readonly qty_exact?: unknown;
  readonly qty?: unknown;
  readonly rate_exact?: unknown;
  readonly unit_price?: unknown;
  readonly rate?: unknown;
  readonly price?: unknown;
  readonly amount_exact?: unknown;
  readonly line_total?: unknown;
  readonly amount?: unknown;
  readonly tax_exact?: unknown;
  readonly tax_percent?: unknown;
}

/** The business's settings, as far as the receipt shows them. */
export type ReceiptSettings = LetterheadSettings & { readonly owner_name?: unknown; readonly [other: string]: unknown };

/** The receipt for a roll printer. It fits itself to the width of the paper. */
export function formatThermalReceipt(
  sale: ReceiptSale,
  given?: ReceiptSettings | null,
  confirmed?: DocumentIdentity,
): string {
  const settings: ReceiptSettings = given?.business_name ? given : state.settings;
  const identity = confirmed ?? currentLetterhead(settings);
  const day = financialDate(sale.sale_date);
  const currency = String(sale.currency ?? '');
  const { total, paid, due } = invoicePaymentDue(sale, currency);
  const exact = (value: unknown) => amountMinor(value, currency, day);
  const money = (value: unknown) => {
    exact(value);
    return figure(fmt.money(String(value), currency, day));
  };
  const subtotal = sale.subtotal_exact ?? sale.subtotal;
  const discount = sale.discount_exact ?? sale.discount;
  const tax = sale.tax_amount_exact ?? sale.tax_amount;
  const change = sale.change ?? '0';
  if ([subtotal, discount, tax].some((amount) => exact(amount) < 0n)) {
    throw new Error('Receipt totals must not be negative');
  }
  if (exact(change) < 0n) throw new Error('Receipt change must not be negative');

  const words = taxInPrices(
    (sale.items ?? []).map((item) => exact(amountOf(item))),
    exact(subtotal),
    exact(tax),
  );
  const taxed = (sale.items ?? []).map((item) => taxedLine(item, exact));
  const names = withRates(
    (sale.items ?? []).map((item, at) => ({
      name: String(item.product_name ?? item.service_name ?? item.name ?? ''),
      percent: taxed[at]?.percent,
    })),
  );
  const received = receivedOf({ paid_exact: paid, credited_exact: sale.credited_exact, change });
  const isVoid = sale.status === 'void';
  const number = String(sale.invoice_no || 'DRAFT');
  const method = inOwnLanguage(sale.payment_method || 'Cash');
  const ifAny = (amount: unknown, row: () => string) => (exact(amount) > 0n ? row() : '');

  return html`<article class="receipt">
    ${block(
      identityHeaderHtml(identity, esc),
      settings.owner_name ? html`<p>${inMarkup('Prop:')} ${ownText(settings.owner_name)}</p>` : '',
      isVoid ? html`<p><b>${inMarkup('Void receipt')}</b></p>` : '',
    )}
    ${block(
      row('Invoice:', bold(ownText(number))),
      row('Date:', ownText(writtenDay(String(sale.sale_date ?? fiscalClock(Date.now()))))),
      row('Customer:', sale.customer_name ? ownText(sale.customer_name) : inMarkup('Walk-in customer')),
      row('Payment:', ownText(method)),
    )}
    ${block(
      itemRow(inMarkup('Item'), inMarkup('Qty'), inMarkup('Price'), inMarkup('Total')),
      ...(sale.items ?? []).map((item, at) =>
        itemRow(
          bold(ownText(names[at])),
          figure(fmt.qty(item.qty_exact ?? item.qty)),
          money(item.rate_exact ?? item.unit_price ?? item.rate ?? item.price),
          bold(money(amountOf(item))),
        ),
      ),
    )}
    ${block(
      words.note && html`<p>${inMarkup(words.note)}</p>`,
      row(`${words.subtotal}:`, money(subtotal)),
      ifAny(discount, () => row('Discount:', figure(`-${fmt.money(String(discount), currency, day)}`))),
      ...taxByRate(taxed, exact(tax)).map(({ percent, tax: part }) =>
        part > 0n ? row(taxLabel(percent), money(pageMoney().format(part, currency, day))) : '',
      ),
      row('TOTAL:', bold(money(total)), 'receipt__total'),
      row(['Paid ({method}):', { method }], money(received.paid)),
      ifAny(change, () => row('Change:', money(change))),
      received.credited ? row('Returns and credits:', money(received.credited)) : '',
      // Nobody owes what was taken back.
      isVoid ? '' : ifAny(due, () => row('Balance Due:', bold(money(due)))),
    )}
    ${block(
      html`<p>${ownText(`*${number}*`)}</p>`,
      identityFooterHtml(identity, esc) || html`<p>${inMarkup('Thank you for your business!')}</p>`,
      html`<small data-no-i18n>RiridaRez POS Engine · Thermal Print</small>`,
    )}
  </article>`;
}

/** Prints the receipt. False when this page has nowhere to lay it out; a sale that doesn't add up is refused. */
export function printThermalReceipt(
  sale: ReceiptSale,
  settings?: ReceiptSettings | null,
  confirmed?: DocumentIdentity,
): boolean {
  const receipt = formatThermalReceipt(sale, settings, confirmed);
  if (!document.getElementById('print-area')) return false;
  preparePrintArea().innerHTML = receipt;
  printArea();
  return true;
}

const amountOf = (item: ReceiptItem) => item.amount_exact ?? item.line_total ?? item.amount;

/** Parts of the receipt; a rule divides them. */
const block = (...rows: string[]) => safeHtml(html`<section>${safeHtml(rows.join(''))}</section>`);

const row = (label: Phrase, value: TrustedMarkup, kind = '') =>
  html`<div class="receipt__row ${kind}"><span>${inMarkup(label)}</span><span>${value}</span></div>`;

const itemRow = (name: TrustedMarkup, ...figures: TrustedMarkup[]) =>
  html`<div class="receipt__item">
    <div>${name}</div>
    <div class="receipt__figures">${safeHtml(figures.map((value) => html`<span>${value}</span>`).join(''))}</div>
  </div>`;

const bold = (value: TrustedMarkup) => safeHtml(html`<b>${value}</b>`);
/** Business data: it is never translated, and keeps its own direction. */
const ownText = (value: unknown) => safeHtml(html`<bdi data-no-i18n>${value}</bdi>`);
const figure = (value: string) => safeHtml(html`<bdi class="num" dir="ltr" data-no-i18n>${value}</bdi>`);

const inOwnLanguage = (word: unknown) => globalThis.ZarlenI18n?.translate(String(word)) ?? String(word);
