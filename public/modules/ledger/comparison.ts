/*
 * Builds the side-by-side profit and loss section as an HTML string, from compared rows or from
 * the error that kept them from being made. The error is looked at first, then missing data, so a
 * caller gets an alert, an empty string or the full table. Nothing is calculated here: variance
 * and percentage arrive ready in each row, and only days and amounts are formatted.
 */
import { cellAmount } from '../../components/statements/statement-header.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { DayRange, ProfitLossComparison } from '../../services/report-comparison.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** How a period did beside an earlier one, or why that can't be told. */
export function comparisonMarkup(comparison: ProfitLossComparison | undefined, error?: unknown): string {
  const text = (words: Phrase) => html`<p class="muted">${inMarkup(words)}</p>`;
  // An error wins even if a comparison is passed along with it.
  if (error !== undefined) {
    return html`<section class="report-error" role="alert">
      <h3>${inMarkup('Comparison unavailable')}</h3>
      <p>${inMarkup(reasonOf(error))}</p>
      <p>${inMarkup('Current-period figures remain available. Refresh figures to retry, or choose No comparison to export.')}</p>
    </section>`;
  }
  // With neither error nor rows no comparison was asked for, and the empty string can be joined
  // into the page as it is.
  if (!comparison) return '';
  const { range, priorRange, currency, rows } = comparison;
  const days = ({ from, to }: DayRange) => ownText(`${fmt.date(from)} – ${fmt.date(to)}`);
  // A null amount is told in a word, so it can't be mistaken for zero. Each amount is formatted
  // for the last day of its own period: the earlier one for priorRange.to, the current one and the
  // variance for range.to.
  const amountOn = (amount: string | null, day: string) =>
    amount === null ? inMarkup('Unavailable') : ownText(cellAmount(amount, currency, day));
  // The order must match the arguments given to cells below, which finds the label of a figure by
  // its position: the third figure gets columns[2], 'Variance'. Measure is not in the list, so
  // data-columns adds one and says 5.
  const columns = ['Current period', 'Prior period', 'Variance', 'Variance %'];
  // A phone shows the figures below each other.
  const cells = (...figures: readonly TrustedMarkup[]) =>
    figures
      .map(
        (figure, at) =>
          html`<td class="num"><span class="report-cell-label" aria-hidden="true">${inMarkup(columns[at] ?? '')}</span> ${figure}</td>`,
      )
      .join('');
  return html`<section>
    <h3>${inMarkup('Comparative P&L')}</h3>
    <p>${inMarkup('Current period')}: ${days(range)}<br>${inMarkup('Prior period')}: ${days(priorRange)}<br>
      ${inMarkup('Amounts in')} ${ownText(currency)}</p>
    ${safeHtml(text('Last loaded figures. Refresh after new postings.'))}
    <div class="table-wrap" data-columns="${columns.length + 1}" role="region" tabindex="0" aria-label="Comparative P&L">
      <table class="table mobile-report-table">
        <thead><tr><th scope="col">${inMarkup('Measure')}</th>${safeHtml(
          columns.map((title) => html`<th scope="col" class="num">${inMarkup(title)}</th>`).join(''),
        )}</tr></thead>
        <tbody>${safeHtml(
          rows
            .map(
              ({ label, current, previous, variance, percent }) => html`<tr>
                <th scope="row">${inMarkup(label)}</th>
                ${safeHtml(
                  cells(
                    amountOn(current, range.to),
                    amountOn(previous, priorRange.to),
                    amountOn(variance, range.to),
                    ownText(percent ?? '—'),
                  ),
                )}
              </tr>`,
            )
            .join(''),
        )}</tbody>
      </table>
    </div>
    ${safeHtml(
      text(
        'Variance is current minus prior. Variance % uses the absolute prior value; a zero or unavailable prior value has no percentage.',
      ) +
        text(
          'Previous period has the same number of days. Previous year uses the same calendar dates, with 29 February shown as 28 February.',
        ),
    )}
  </section>`;
}
