/*
 * Reads the stock movements of an item from the server's answer and draws them as a table.
 * `historyModal` shows them in a dialog, while the path, the reader and the drawing are exported
 * for use elsewhere. Raw rows pass through `readMovements` first, so the table deals with prepared
 * words and quantities.
 */
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, safeHtml, ui } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { movementQuantity } from '../../services/inventory-values.ts';
import { validators } from '../../services/response-validators.ts';

type Movement = ReturnType<typeof readMovements>[number];

/** Shows how the stock of an item came to what it is. */
export async function historyModal(page: Page, productId: string): Promise<void> {
  const dialog = page.dialog();
  // Fetched and read before the view is opened, so a failure rejects the promise and no view is
  // drawn.
  const movements = readMovements(await dialog.get(movementsPath(productId)));
  openRecordView(dialog, { title: 'Stock History', draw: (body) => drawMovements(body, movements) });
}

export const movementsPath = (productId: string) => `/products/${encodeURIComponent(productId)}/history`;

/** The latest first. */
export const readMovements = (answer: unknown) =>
  validators.array(answer, 'Stock history').map((row, at) => {
    // `source_no` falls back to `source_id` when it is absent; a null stays null and ends as empty
    // text. For the quantity, null and absent alike make `qty` step in for `qty_exact`. The row's
    // position becomes its id, which holds within this one answer.
    const { date, type, qty_exact, qty, source_type, source_id, source_no = source_id } = fieldsOf(row);
    return {
      id: String(at),
      date,
      type: wordsOf(type),
      change: movementQuantity(qty_exact ?? qty),
      source: wordsOf(source_type),
      number: String(source_no ?? ''),
    };
  });

/**
 * Adds to the host and leaves what is there, such as a heading, when there are no rows.
 */
export function drawMovements(host: HTMLElement, rows: readonly Movement[]): void {
  if (rows.length > 0) table.draw(host, { rows });
  else host.insertAdjacentHTML('beforeend', ui.empty({ icon: 'history', title: 'No movements yet' }));
}

const table = recordTable<Movement>('Stock movements', [
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Type', cell: ({ type }) => inMarkup(type) },
  {
    title: 'Change',
    isFigure: true,
    // The sign is read off the text: "5" becomes "+5", "-3" stays as it is in the danger tone, and
    // "0" gets no plus but the ok tone.
    cell: ({ change }) => {
      const isLess = change.startsWith('-');
      const text = isLess || change === '0' ? change : `+${change}`;
      return safeHtml(html`<span class="badge badge--${isLess ? 'danger' : 'ok'}" data-no-i18n>${text}</span>`);
    },
  },
  { title: 'Source', cell: ({ source, number }) => safeHtml(html`${inMarkup(source)} ${ownText(number)}`) },
]);

/** What the server calls by a name of its own, as people read it. */
const wordsOf = (name: unknown) => String(name ?? '').replaceAll('_', ' ');
