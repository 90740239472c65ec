import { html, safeHtml } from '../../core/markup.ts';
import { state } from '../../core/state.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';

/**
 * Whether forms and bills show tax. A shop that isn't registered, or isn't sure yet, buys and sells at the prices that people say,
 * unless it has recorded a rate. Staff's pages have it from the server.
 */
export const asksForTax = (): boolean =>
  isHostedAccess() ? state.settings.asks_for_tax !== '0' : (globalThis.ZarlenOpeningBooks?.asksForTax() ?? true);

/** Fields for a tax. Where nobody asks for it they are out of sight, and say what they begin with. */
export const taxFields = (fields: string): string =>
  asksForTax() ? fields : html`<div hidden>${safeHtml(fields)}</div>`;
