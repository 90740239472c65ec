import { part } from '../../core/part.ts';
import { html, safeHtml } from '../../core.ts';

/** Where a tab has its list: below what can be done there and what is said about it. */
export function listPlace(host: HTMLElement, buttons: string, about = ''): HTMLElement {
  host.innerHTML = html`<div class="card__actions">${safeHtml(buttons)}</div>
    ${safeHtml(about && html`<p class="muted">${safeHtml(about)}</p>`)}<div data-list></div>`;
  return part(host, '[data-list]');
}
