import { element } from '../../core/element.ts';
import { icons } from '../../core/icons.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { normalizeSearch } from '../../shared/search-text.ts';
import { shellOwnsPage } from '../staff/hosted-menu.ts';

/** What can be read beside the application in this release. The build names it. */
declare const WEBSITE_DOCUMENTS: readonly string[] | undefined;

export const documents = typeof WEBSITE_DOCUMENTS === 'undefined' ? [] : WEBSITE_DOCUMENTS;

const IN_URDU = '/guides/ur/free-pos-and-accounting-app-for-pakistani-shops.html';

/** A way to the help, in a window of its own: nobody loses a bill over it. Empty where the release has none. */
export function helpLink(look: string): string {
  if (!documents.includes('help.html')) return '';
  const address = globalThis.ZarlenI18n?.language() === 'ur' ? IN_URDU : '/help.html';
  // Staff have other screens than the owner, and a part of the help that begins there.
  const part = shellOwnsPage() ? '' : '#counter';
  return html`<a class="${look}" href="${address + part}" target="_blank" rel="noopener">${safeHtml(icons.book)}<span>${inMarkup('Help')}</span></a>`;
}

/** The way to the help, for whoever searches for it. */
export function helpFor(text: string): readonly HTMLElement[] {
  const isMeant = ['help', 'madad', say('Help')].map(normalizeSearch).includes(normalizeSearch(text));
  const place = element('div', {});
  place.innerHTML = isMeant ? helpLink('btn') : '';
  return [...place.querySelectorAll('a')];
}
