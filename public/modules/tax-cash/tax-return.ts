/*
 * Turns the server's tax answer into the sales tax panel and its export rows. One checked summary
 * feeds both, so the page and the file show the same rates, totals and differences. The country
 * decides the title and whether the panel points to the nine boxes of a UK return. Tax that was
 * withheld has its own markup, columns and handlers, which are joined in here.
 */
import { isUnderUKLaw } from '../../../packages/shared/countries.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { readTaxCashTax, type TaxRate, type TaxSide, type TaxSummary } from '../../services/tax-cash-contract.ts';
import { classificationLabel } from '../../services/tax-review-policy.ts';
import { taxReturnTitle } from '../../services/taxes/tax-country-catalogue.ts';
import { taxSettingsLink } from '../pos/page.ts';
import { figures, headings, type PeriodReport, reportHead, tableMarkup } from './report-panel.ts';
import { serveWithheld, withheldCells, withheldColumns, withheldMarkup } from './withheld-tax.ts';

/** The tax on what was sold and bought, by its rates. */
export const taxReturn: PeriodReport = {
  heading: 'Sales tax return',
  path: '/reports/tax',
  source: 'tax-sum',
  read(answer, currency, period) {
    const report = readTaxCashTax(answer, currency, period);
    const fileName = `sales-tax-${report.from}-to-${report.to}`;
    // The page calls serve with the panel after the markup is in place, and again after each
    // redraw.
    return { markup: markupOf(report), fileName, rows: rowsOf(report), serve: serveWithheld };
  },
};

function markupOf(report: TaxSummary): string {
  const { currency, to, output, input, net_tax, ledger, reconciled, tax_country } = report;
  const hasBoxes = isUnderUKLaw({ country_code: tax_country });
  // Under UK law the title speaks of documents, because the return itself is in the nine boxes.
  // Otherwise the country's own title is used, or the general heading where no country is given.
  const title = hasBoxes ? 'VAT on your documents' : tax_country ? taxReturnTitle(tax_country) : taxReturn.heading;
  const money = (amount: string) => fmt.money(amount, currency, to);
  const sideRows = (name: string, { rates }: TaxSide) => {
    const side = html`<th scope="row">${inMarkup(name)}</th>`;
    // A side without rates still gets a row, so that it doesn't look forgotten. Its name and the
    // four spanned columns fill the five of the table.
    if (rates.length === 0) {
      return html`<tr>${safeHtml(side)}<td colspan="4" class="muted">${inMarkup('None in this period')}</td></tr>`;
    }
    return rates
      .map(
        ({ taxable, tax, documents, ...row }) =>
          html`<tr>${safeHtml(side + figures([rateText(row, say), money(taxable), money(tax), fmt.num(documents)]))}</tr>`,
      )
      .join('');
  };
  // The name spans side, rate and taxable value, which puts the amount under Tax; the last cell
  // fills the Documents column.
  const total = (name: string, cells: string) =>
    html`<tr><th scope="row" colspan="3">${inMarkup(name)}</th>${safeHtml(cells)}<td></td></tr>`;
  const table = html`${safeHtml(headings('Side', 'Tax rate', 'Taxable value', 'Tax', 'Documents'))}
    <tbody>${safeHtml(sideRows('Output (sales)', output) + sideRows('Input (purchases, expenses)', input))}</tbody>
    <tfoot>${safeHtml(
      total('Net tax for the period', figures([money(net_tax)], 0)) +
        total('Tax paid and adjustments (journal)', figures([money(ledger.paid_and_adjusted)])),
    )}</tfoot>`;
  const difference = (name: string, amount: string) => safeHtml(html`${inMarkup(name)}: ${ownText(money(amount))}`);
  // When the report and the ledger disagree, both differences are shown, even if one of them is
  // zero.
  const state = reconciled
    ? html`<p>${inMarkup('Agrees with the tax accounts (2100 output, 1300 input).')}</p>`
    : html`<p class="report-error" role="alert" data-finding><b>${inMarkup('Tax report differences need review')}</b>.
        ${difference('Output difference', report.output_difference)} · ${difference('Input difference', report.input_difference)}</p>`;
  // Where taxSettingsLink gives no text, the NINE_BOXES sentence stands in the link's place and
  // tells who can open them.
  return (
    reportHead(title, hasBoxes ? BY_DOCUMENTS : 'The tax on what you sold and bought on these days.', report) +
    (hasBoxes
      ? html`<p data-screen-only>${safeHtml(taxSettingsLink('The nine boxes of the return: UK VAT, in the tax settings') || inMarkup(NINE_BOXES).markup)}</p>`
      : '') +
    tableMarkup(say(title), table) +
    state +
    apartMarkup(report, money) +
    withheldMarkup(report) +
    html`<p class="muted">${inMarkup('This report does not supply a statutory filing or payment deadline.')}</p>`
  );
}

/** A return states zero-rated, exempt and other untaxed sales apart. */
function rateText(
  { rate, classification }: Pick<TaxRate, 'rate' | 'classification'>,
  inWords: (label: string) => string = String,
): string {
  // A rate of 0 labelled Exempt reads "0 · Exempt", and without a label just "0". The page passes
  // say for the label, while the export keeps the label as it is.
  const label = classificationLabel(classification);
  return label ? `${rate} · ${inWords(label)}` : rate;
}

/** Taxes that go to several authorities, each with its own amount: what one owes can't be set off against another. */
const apartMarkup = ({ output_accounts: accounts }: TaxSummary, money: (amount: string) => string): string =>
  !accounts
    ? ''
    : html`<p class="note">${inMarkup(PAID_APART)} ${accounts.map(({ name, tax }) => `${name}: ${money(tax)}`).join(' · ')}</p>`;

const PAID_APART =
  'The tax on sales stands on more than one account, because each is paid separately, such as the tax on services to its province:';

/** Nobody may pay by these figures: a return also has its adjustments, its tax points and its scheme. */
const BY_DOCUMENTS =
  'Your documents, each by its date. This is not the return: what you pay or get back is what the nine boxes say.';

const NINE_BOXES =
  'The nine boxes of the return: the owner or an administrator opens them in the tax settings, under UK VAT.';

/**
 * Flattens the summary into rows that share one set of columns, so the rates, the totals and the
 * tax withheld fit in one file. The withheld columns are spread into each row for that reason.
 */
function rowsOf(report: TaxSummary) {
  const { from, to, currency, output, input, reconciled, withheld } = report;
  const row = (side: string, tax: string, rate = '', taxable = '', documents = '') => ({
    From: from,
    To: to,
    Currency: currency,
    Side: side,
    Rate: rate,
    'Taxable value': taxable,
    Tax: tax,
    Documents: documents,
    Reconciled: String(reconciled),
    ...withheldColumns(report),
  });
  // What is left in one after the amounts are taken out still holds the rate and its
  // classification, which rateText joins.
  const rates = (side: string, { rates: all }: TaxSide) =>
    all.map(({ taxable, tax, documents, ...one }) => row(side, tax, rateText(one), taxable, String(documents)));
  // The two differences are exported even when the report agrees with the ledger. For tax
  // withheld, the cells are spread last so that they replace the values that row filled in.
  return [
    ...rates('Output', output),
    ...rates('Input', input),
    row('Net tax', report.net_tax),
    row('Tax paid and adjustments', report.ledger.paid_and_adjusted),
    row('Output difference', report.output_difference),
    row('Input difference', report.input_difference),
    ...(withheld ? withheldCells(withheld).map((cells) => ({ ...row('Withheld', cells.Tax), ...cells })) : []),
  ];
}
