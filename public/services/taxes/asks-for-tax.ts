import { html, safeHtml } from '../../core/markup.ts';

/**
 * Whether forms and bills show tax. A shop that isn't registered, or isn't sure yet, buys and sells at the prices that people say,
 * unless it has recorded a rate. Staff's pages don't know it, and show tax.
 */
export const asksForTax = (): boolean => globalThis.ZarlenOpeningBooks?.asksForTax() ?? true;

/** Fields for a tax. Where nobody asks for it they are out of sight, and say what they begin with. */
export const taxFields = (fields: string): string =>
  asksForTax() ? fields : html`<div hidden>${safeHtml(fields)}</div>`;
