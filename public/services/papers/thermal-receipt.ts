/*
 * Builds the HTML receipt of a sale for a roll printer and prints it. readReceipt checks the
 * amounts and turns the sale into a reading; formatThermalReceipt lays that out in blocks for the
 * business, the sale, its items, its sums and the footer; printThermalReceipt puts the result into
 * the print area. Amounts stay text or bigint until fmt.money writes them. A sale that fails a
 * check is refused before markup of it exists.
 */
import { fmt } from '../../core/fmt.ts';
import { esc, html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { state } from '../../core/state.ts';
import { refuse } from '../answers/answer-reading.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { fiscalClock } from '../fiscal-date.ts';
import { invoicePaymentDue } from '../split-payment.ts';
import {
  currentLetterhead,
  type DocumentIdentity,
  identityFooterHtml,
  identityHeaderHtml,
  type LetterheadSettings,
} from './letterhead.ts';
import { preparePrintArea, printArea } from './print-area.ts';
import { readSale, type SaleReading, type SaleSum, type SavedSale, saleSums, saleTitle } from './sale-reading.ts';
import { writtenDay } from './written-document.ts';

/** The business's settings, as far as the receipt shows them. */
export type ReceiptSettings = LetterheadSettings & { readonly owner_name?: unknown; readonly [other: string]: unknown };

/** A finished sale, as the till or the server has it, with what its receipt says. */
export function readReceipt(sale: SavedSale): SaleReading {
  const day = financialDate(sale.sale_date);
  // Total and paid are taken from here and not from the sale's own exact fields, which they
  // replace below.
  const { total, paid } = invoicePaymentDue(sale, sale.currency);
  // Handed to readSale as its way to turn a value into minor units, so a negative amount is
  // refused wherever that reading uses it.
  const minor = (value: unknown) => {
    const amount = amountMinor(value, sale.currency, day);
    return amount < 0n ? refuse('Receipt totals must not be negative') : amount;
  };
  // Checked apart, as the change isn't passed through minor here. A sale without change counts as
  // "0" and passes.
  if (amountMinor(sale.change ?? '0', sale.currency, day) < 0n) refuse('Receipt change must not be negative');
  // The order counts: total and paid stand after the spread, so they win over fields of the same
  // name in the sale.
  const known = { ...sale, total_exact: total, paid_exact: paid };
  return readSale(known, 'receipt', { minor, name: (value) => String(value ?? ''), quantity: fmt.qty });
}

/** A receipt says nothing of tax or a balance of zero. `method` is how it was paid. */
export const receiptSums = (read: SaleReading, method: string): SaleSum[] =>
  saleSums(read).flatMap((sum) => {
    // Paid is handled before the test for zero, so a sale on credit still shows that nothing was
    // paid.
    if (sum.of === 'paid') return { ...sum, label: ['Paid ({method}):', { method }] };
    // Looks for a digit from 1 to 9 in the text: "0.00" has none and its row is left out, "0.05"
    // has one and stays. A total of zero is kept, since only tax and balance are dropped.
    if (!/[1-9]/.test(sum.amount) && (sum.of === 'tax' || sum.of === 'balance')) return [];
    return sum.of === 'balance' ? { ...sum, label: 'Balance Due:' } : sum;
  });

/** The receipt for a roll printer. It fits itself to the width of the paper. */
export function formatThermalReceipt(
  sale: SavedSale,
  given?: ReceiptSettings | null,
  confirmed?: DocumentIdentity,
): string {
  // Given settings count only if they hold a business name; otherwise the whole set from the state
  // is used. The two are never mixed field by field.
  const settings: ReceiptSettings = given?.business_name ? given : state.settings;
  // A confirmed identity goes before the one derived from the settings. The owner's name below
  // still comes from the settings.
  const identity = confirmed ?? currentLetterhead(settings);
  const day = financialDate(sale.sale_date);
  const read = readReceipt(sale);
  // Formats by the currency and day of the sale, not by those of today, so a reprint follows the
  // sale.
  const money = (amount: string) => figure(fmt.money(amount, String(sale.currency), day));
  // An empty number counts as missing, too, because of "||". The same text appears again between
  // asterisks in the footer.
  const number = String(sale.invoice_no || 'DRAFT');
  // Translated once here, then shown as it is both in the payment row and in the label of the paid
  // sum.
  const method = say(String(sale.payment_method || 'Cash'));

  return html`<article class="receipt">
    ${block(
      identityHeaderHtml(identity, esc),
      settings.owner_name ? html`<p>${inMarkup('Prop:')} ${ownText(settings.owner_name)}</p>` : '',
      read.isVoid ? html`<p><b>${inMarkup(saleTitle('receipt', true))}</b></p>` : '',
    )}
    ${block(
      row('Invoice:', bold(ownText(number))),
      row('Date:', ownText(writtenDay(String(sale.sale_date ?? fiscalClock(Date.now()))))),
      row('Customer:', sale.customer_name ? ownText(sale.customer_name) : inMarkup('Walk-in customer')),
      row('Payment:', ownText(method)),
      ...read.facts.map(([label, value]) => row(label, ownText(value))),
    )}
    ${block(
      itemRow(inMarkup('Item'), inMarkup('Qty'), inMarkup('Price'), inMarkup('Total')),
      ...read.lines.map(({ name, shownQty, rate, amount }) =>
        itemRow(bold(ownText(name)), figure(shownQty), money(rate), bold(money(amount))),
      ),
    )}
    ${block(
      read.words.note && html`<p>${inMarkup(read.words.note)}</p>`,
      ...receiptSums(read, method).map(({ of, label, amount }) =>
        row(
          label,
          of === 'total' || of === 'balance' ? bold(money(amount)) : money(amount),
          of === 'total' ? 'receipt__total' : '',
        ),
      ),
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
  sale: SavedSale,
  settings?: ReceiptSettings | null,
  confirmed?: DocumentIdentity,
): boolean {
  // Formatting comes first on purpose of order: if the sale is refused, the error leaves before
  // the print area is touched, whether or not the page has one.
  const receipt = formatThermalReceipt(sale, settings, confirmed);
  if (!document.getElementById('print-area')) return false;
  // The area must be filled before printArea is called, since that call takes no receipt of its
  // own.
  preparePrintArea().innerHTML = receipt;
  printArea();
  return true;
}

/** Parts of the receipt; a rule divides them. */
const block = (...rows: string[]) => safeHtml(html`<section>${safeHtml(rows.join(''))}</section>`);

/**
 * The label is a phrase and goes through inMarkup here; the value must already be markup, made by
 * ownText, figure or bold. That split keeps business data out of translation.
 */
const row = (label: Phrase, value: TrustedMarkup, kind = '') =>
  html`<div class="receipt__row ${kind}"><span>${inMarkup(label)}</span><span>${value}</span></div>`;

/**
 * Serves the heading and the items alike, so the figures keep the order quantity, price, total in
 * both.
 */
const itemRow = (name: TrustedMarkup, ...figures: TrustedMarkup[]) =>
  html`<div class="receipt__item">
    <div>${name}</div>
    <div class="receipt__figures">${safeHtml(figures.map((value) => html`<span>${value}</span>`).join(''))}</div>
  </div>`;

const bold = (value: TrustedMarkup) => safeHtml(html`<b>${value}</b>`);
/** Business data: it is never translated, and keeps its own direction. */
const ownText = (value: unknown) => safeHtml(html`<bdi data-no-i18n>${value}</bdi>`);
/**
 * Fixed to left-to-right, unlike ownText, so signs and digits of an amount keep their order inside
 * right-to-left text.
 */
const figure = (value: string) => safeHtml(html`<bdi class="num" dir="ltr" data-no-i18n>${value}</bdi>`);
