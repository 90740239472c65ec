import type { Dialog } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, isList } from '../../services/answers/answer-reading.ts';

/** What an order says where nobody chose a place. */
export const MAIN_WAREHOUSE = 'Main Warehouse';

/**
 * The field for the place that an order's goods leave from. Its paper holds a text. Where the business has several places, one
 * of their names is chosen: the server takes the goods from the place of that name, and from the main one otherwise.
 */
export async function dispatchField({ get }: Dialog, written = ''): Promise<string> {
  const answer = await get('/locations').catch(() => []);
  const places = (isList(answer) ? answer : []).map(fieldsOf).filter(({ name }) => isIdentityText(name));
  if (places.length < 2) {
    return html`<label class="f">${inMarkup('Dispatch Warehouse')}<input name="warehouse" maxlength="500" value="${written || MAIN_WAREHOUSE}"></label>`;
  }
  const isWritten = ({ name }: { name?: unknown }) => String(name).toLowerCase() === written.trim().toLowerCase();
  const chosen = places.find(isWritten) ?? places.find(({ is_default }) => is_default);
  const options = places.map((place) => {
    const isChosen = safeHtml(place === chosen ? 'selected' : '');
    return html`<option value="${place.name}" dir="auto" data-no-i18n ${isChosen}>${place.name}</option>`;
  });
  return html`<label class="f">${inMarkup('Dispatch Warehouse')}<select name="warehouse">${safeHtml(options.join(''))}</select></label>`;
}
