/*
 * Draws the table of tax kept back from suppliers, answers its certificate buttons, and turns the
 * same certificates into rows for the report's file. The table is built as text, so it has to
 * stand in the panel before serveWithheld looks for its data-withheld element and binds the
 * actions there. A summary without withheld gives no table, no actions and no further columns.
 */
import { rowAction, serveActions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { rateOf } from '../../services/papers/withholding-certificate.ts';
import type { TaxSummary } from '../../services/tax-cash-contract.ts';
import { figures, headings, tableMarkup } from './report-panel.ts';

/** What was kept back from the payments to suppliers, by its certificates. Empty for a business that withholds nothing. */
export function withheldMarkup({ withheld, currency, to }: TaxSummary): string {
  if (!withheld) return '';
  // Amounts are formatted as of the day in to, whatever the date of the single payment.
  const money = (amount: string) => fmt.money(amount, currency, to);
  const rows = withheld.certificates.map((certificate) => {
    const { payment_id, number, payment_date, supplier, section, gross, tax } = certificate;
    const button = rowAction('certificate', number, { hint: ['Withholding certificate {number}', { number }] });
    // The row carries the payment's id, which is what the certificate action below works with; the
    // button itself shows the certificate's number.
    return html`<tr data-record="${payment_id}">
      <th scope="row">${ownText(supplier.name)}<br><small class="muted">${ownText(`${payment_date} · ${section}`)}</small></th>
      <td class="num">${safeHtml(button)}</td>
      ${safeHtml(figures([rateOf(certificate), money(gross), money(tax)]))}</tr>`;
  });
  const sumOf = (name: Phrase, amount: string) =>
    html`<tr><th scope="row" colspan="4">${inMarkup(name)}</th>${safeHtml(figures([money(amount)], 0))}</tr>`;
  // Corrections get a row only if some digit is not zero: "0.00" leaves it out, "-12.50" shows it.
  // The test reads the text, so sign and number of decimals don't matter.
  const sums = [
    sumOf('Tax withheld', withheld.withheld),
    /[1-9]/.test(withheld.corrections) ? sumOf(CORRECTIONS, withheld.corrections) : '',
    sumOf(['Owed to the tax office on {date}', { date: to }], withheld.owed),
  ];
  // Five columns: the colspans of 4 plus one figure in the sums, and of 5 in the empty row, must
  // change with these headings. Without certificates the joined rows are an empty text, and the
  // placeholder stands in; the sums are still shown.
  const table = html`${safeHtml(headings('Supplier', 'Certificate', 'Tax rate', 'Payment', 'Tax withheld'))}
    <tbody>${safeHtml(rows.join('') || html`<tr><td colspan="5" class="muted">${inMarkup('None in this period')}</td></tr>`)}</tbody>
    <tfoot>${safeHtml(sums.join(''))}</tfoot>`;
  const title = 'Tax withheld from suppliers';
  return html`<div data-withheld><h3>${inMarkup(title)}</h3>${safeHtml(tableMarkup(say(title), table))}</div>`;
}

/** Those of earlier payments that were made in the period, and those of its own payments that came after it. */
const CORRECTIONS = 'Corrections between this period and others';

/**
 * Does nothing if the panel has no such table, as when withheldMarkup returned an empty text.
 */
export function serveWithheld(place: Place, panel: HTMLElement, reload: () => unknown): void {
  const host = panel.querySelector<HTMLElement>('[data-withheld]');
  if (!host) return;
  serveActions(place, host, {
    async certificate(paymentId) {
      // Loaded only once somebody asks for a certificate.
      const { viewCertificates } = await import('../parties/withholding-certificates.ts');
      await viewCertificates(place, paymentId, reload);
    },
  });
}

/**
 * The names must be spelled as in withheldCells, or one column of the file falls apart into two.
 */
const NONE = { Supplier: '', NTN: '', Section: '', Certificate: '' };

/** Columns of the report's file that only these rows fill. */
export const withheldColumns = ({ withheld }: TaxSummary) => (withheld ? NONE : {});

/**
 * Amounts stay as the summary gives them, without the formatting of the table. A supplier without
 * a tax number gets an empty cell.
 */
export const withheldCells = ({ certificates }: NonNullable<TaxSummary['withheld']>) =>
  certificates.map((certificate) => ({
    Rate: rateOf(certificate),
    'Taxable value': certificate.gross,
    Tax: certificate.tax,
    Supplier: certificate.supplier.name,
    NTN: certificate.supplier.tax_number ?? '',
    Section: certificate.section,
    Certificate: certificate.number,
  }));
