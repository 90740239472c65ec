import type { Place } from '../../components/page.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import type { ExportRow } from '../../services/files/export-file.ts';
import { fiscalMoment } from '../../services/fiscal-date.ts';
import type { Period } from '../../services/tax-cash-contract.ts';

/** One of the reports of the page. */
export interface PeriodReport {
  readonly heading: string;
  readonly path: string;
  /** Under which the rights for its export are known. */
  readonly source: string;
  /** Reads the server's answer, and refuses one that isn't what was asked for. */
  read(answer: unknown, currency: string, period: Period): DrawnReport;
}

export interface DrawnReport {
  readonly markup: string;
  /** Without its ending. */
  readonly fileName: string;
  readonly rows: readonly ExportRow[];
  /** Serves the buttons in it. */
  serve?(place: Place, panel: HTMLElement, reload: () => unknown): void;
}

/** What stands above the figures: of which days they are, when they were read, and from what. */
export function reportHead(
  title: string,
  about: string,
  { from, to, currency }: Period & { currency: string },
): string {
  const now = new Date().toISOString();
  const loaded = html`${inMarkup('Loaded')} <time datetime="${now}" data-no-i18n>${fiscalMoment()}</time><br>`;
  // The page says of when a saved copy is.
  return html`<h2 class="stmt-head">${inMarkup(title)}</h2>
    <p class="muted"><span data-no-i18n>${currency} · ${fmt.date(from)} – ${fmt.date(to)}</span><br>
      ${safeHtml(isOffline() ? '' : loaded)}
      ${inMarkup(about)}</p>`;
}

export const headings = (first: string, ...figures: readonly string[]): string =>
  html`<thead><tr><th scope="col">${inMarkup(first)}</th>${safeHtml(
    figures.map((title) => html`<th scope="col" class="num">${inMarkup(title)}</th>`).join(''),
  )}</tr></thead>`;

export const tableMarkup = (label: string, content: string): string =>
  html`<div class="table-wrap" role="region" tabindex="0" aria-label="${label}"><table class="table">${safeHtml(content)}</table></div>`;

/** Cells of figures; the one that a row is about is bold. */
export const figures = (texts: readonly string[], bold = -1): string =>
  texts
    .map((text, at) => {
      const figure = text && (at === bold ? safeHtml(html`<b>${ownText(text)}</b>`) : ownText(text));
      return html`<td class="num">${figure}</td>`;
    })
    .join('');
