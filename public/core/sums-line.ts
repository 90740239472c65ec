import { html, safeHtml, type TrustedMarkup } from './markup.ts';

/**
 * The figures above a list, in one line: a phone shows two of them, and the others with what is said about them when
 * somebody opens it. Each of them is an element of the class `kpi`.
 */
export function sumsLine(figures: readonly string[], more = ''): TrustedMarkup {
  const line = safeHtml(figures.join(''));
  return safeHtml(
    figures.length > 2 || more
      ? html`<details class="card sums"><summary>${line}</summary>${safeHtml(more)}</details>`
      : html`<div class="card sums"><div>${line}</div></div>`,
  );
}
