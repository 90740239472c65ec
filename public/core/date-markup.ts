import { fmt } from './fmt.ts';
import { html, safeHtml, type TrustedMarkup } from './markup.ts';

/** A day for markup: it stays on one line, and in its order where the line runs the other way. */
export const dateMarkup = (day: unknown): TrustedMarkup =>
  safeHtml(html`<time ${safeHtml(day ? '' : 'class="none"')}>${fmt.date(day)}</time>`);
