import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';

/** Whether the person may change what is settled for the whole business. The server decides; this is for what is offered. */
export const mayChangeSettings = (): boolean =>
  globalThis.ZarlenBusinessAccess?.snapshot()?.permissions?.includes('settings.manage') ?? true;

export const readOnlyNote = (): string =>
  html`<p class="note">${inMarkup('You can read these settings. Only the owner or an administrator can change the settings of the business.')}</p>`;

/** Markup of such settings, for who may not change them with its fields closed, and why. */
export function settingsMarkup(markup: string): string {
  if (mayChangeSettings()) return markup;
  const drawn = document.createElement('template');
  drawn.innerHTML = markup;
  for (const control of drawn.content.querySelectorAll('input, select, button')) control.setAttribute('disabled', '');
  return html`${safeHtml(readOnlyNote())}${safeHtml(drawn.innerHTML)}`;
}
