import { html, safeHtml, type TrustedMarkup } from '../core/markup.ts';
import { inMarkup, type Phrase } from '../core/phrases.ts';

interface FigureLook {
  /** An attribute by which the page finds the figure again, such as `data-figure="out"`. */
  readonly found?: TrustedMarkup;
  /** What is said below it. */
  readonly detail?: Phrase | undefined;
  /** The page that shows what it is made of. */
  readonly path?: string | undefined;
}

/** One of the figures with which a page begins. They stand together in an element of the class `kpis`. */
export function keyFigure(
  label: Phrase,
  figure: string | TrustedMarkup = '—',
  { found, detail, path }: FigureLook = {},
): string {
  const own = safeHtml(typeof figure === 'string' ? 'data-no-i18n' : '');
  const below = safeHtml(detail && html`<div class="kpi-d">${inMarkup(detail)}</div>`);
  const content = html`<div class="kpi-l">${inMarkup(label)}</div><div class="kpi-v" ${found} ${own}>${figure}</div>${below}`;
  return path
    ? html`<a class="kpi" href="#${path}">${safeHtml(content)}</a>`
    : html`<div class="kpi">${safeHtml(content)}</div>`;
}

/** One that is known later: the page finds it as `[data-figure="out"]`. */
export const laterFigure = (name: string, label: Phrase): string =>
  keyFigure(label, '—', { found: safeHtml(html`data-figure="${name}"`) });
