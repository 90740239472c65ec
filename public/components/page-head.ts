import type { TrustedMarkup } from '../core/markup.ts';
import { inMarkup, type Phrase } from '../core/phrases.ts';
import { html, icons, safeHtml } from '../core.ts';
import { PAGES, type PageId } from '../shared/pages.ts';

/** What a page is called, in the words of the menu by which its person came. */
export function pageName(id: PageId): string {
  const { label, staff } = PAGES[id];
  return globalThis.DodevaVhell?.owns === true ? label : (staff?.label ?? label);
}

export interface PageHead {
  readonly title: string;
  /** The line below: what the page is for, or which record it shows. */
  readonly about: Phrase | TrustedMarkup;
  /** Markup of the buttons for the whole page. */
  readonly buttons?: string;
  /** A record's page leads back to its list, by the action `back`. */
  readonly hasBack?: boolean;
}

/** What every page begins with. */
export function pageHead({ title, about, buttons = '', hasBack = false }: PageHead): string {
  const back = html`<button type="button" class="mini-btn" data-act="back" aria-label="Back">${safeHtml(icons.arrowLeft)}</button>`;
  const line = typeof about === 'object' && 'markup' in about ? about : inMarkup(about);
  return html`<header class="page-head">
    <div>
      ${safeHtml(hasBack ? back : '')}
      <h1 class="page-title">${inMarkup(title)}</h1>
      <p class="page-sub">${line}</p>
    </div>
    ${safeHtml(buttons && html`<div class="page-head__actions">${safeHtml(buttons)}</div>`)}
  </header>`;
}
