import { html, safeHtml } from '../../core/markup.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { NONE } from '../../services/reports/report.ts';

/**
 * The figures of a line. A phone has no room for headings, so there each stands behind its name; the last one, which has
 * none, is what the line comes to.
 */
export const figureCells = (figures: readonly unknown[], names: readonly Phrase[]) =>
  safeHtml(
    figures
      .map((figure, at) => {
        const name = names[at];
        const side = name ? safeHtml(html`data-side="${say(name)}"`) : '';
        const kind = `num ${name ? '' : 'sum'} ${figure === NONE ? 'nil' : ''}`;
        return html`<td class="${kind}" dir="ltr" data-no-i18n ${side}>${String(figure)}</td>`;
      })
      .join(''),
  );
