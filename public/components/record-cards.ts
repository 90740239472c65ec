import { element } from '../core/element.ts';
import type { ListView } from '../core/long-list.ts';
import type { TrustedMarkup } from '../core/markup.ts';
import { ownText } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { drawRows, type Identified } from './draw-rows.ts';

export interface RecordCard {
  readonly title: string | TrustedMarkup;
  /** What else there is to know, line by line. Of a text that is missing nothing is shown. */
  readonly lines: readonly (readonly (string | TrustedMarkup | null | undefined)[])[];
  /** Markup of its buttons. */
  readonly buttons?: string;
}

/**
 * Records as cards, where a few words tell what each one is. More columns belong into a `recordTable`.
 *
 *   const jobs = recordCards<Job>(({ title, number, customer, state, total }) => ({
 *     title,
 *     lines: [[number, customer, badge(state)], [fmt.money(total)]],
 *     buttons: rowAction('open', 'Open job'),
 *   }));
 *   jobs.draw(place, { rows });
 */
export function recordCards<Row extends Identified>(cardOf: (row: Row) => RecordCard) {
  const markupOf = (row: Row): string => {
    const { title, lines, buttons = '' } = cardOf(row);
    return html`<article class="card" data-record="${row.id}">
      <h2>${ownText(title)}</h2>
      <p>${safeHtml(lines.map(lineOf).filter(Boolean).join('<br>'))}</p>
      ${safeHtml(buttons && html`<div class="card__actions">${safeHtml(buttons)}</div>`)}
    </article>`;
  };
  const view: ListView = {};
  return {
    /** Adds the cards to what the host holds. */
    draw(host: HTMLElement, { rows }: { readonly rows: readonly Row[] }): void {
      const cards = element('div', { class: 'grid2' });
      host.append(cards);
      drawRows(cards, rows, markupOf, { view });
    },
  };
}

const lineOf = (texts: RecordCard['lines'][number]): string =>
  texts.flatMap((text) => (text ? [html`${ownText(text)}`] : [])).join(' · ');
