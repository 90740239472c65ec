import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import type { Fields } from '../answers/answer-reading.ts';

/** The accounts among which a review lets the person choose, as the choices of its list. */
export const accountOptions = (accounts: readonly Fields[], chosen: unknown): TrustedMarkup =>
  safeHtml(
    accounts
      .map(({ id, name, code }) => {
        const selected = safeHtml(id === chosen ? 'selected' : '');
        return html`<option value="${id}" dir="auto" data-no-i18n ${selected}>${name} · ${code}</option>`;
      })
      .join(''),
  );
