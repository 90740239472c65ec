/*
 * Shows the planned orders of a finished planning run in a dialog, one table row for each
 * suggestion. The answer is read in full first, then drawn from the values that came out of it,
 * and nothing is sent to the server from here.
 */
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRecordView } from '../../components/record-view.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, isList, must, readRows } from '../../services/answers/answer-reading.ts';
import { productionQuantityText } from '../../services/manufacturing-values.ts';

type Suggestion = ReturnType<typeof readSuggestion>;

/** Shows what a plan came to: what has to be made and what has to be bought, and from when on. Nothing is ordered by it. */
export function showPlan(page: Page, plan: unknown): void {
  // Read before the dialog opens, so an answer without a proper list fails without leaving an
  // empty dialog behind.
  const rows = readRows(must(isList, UNAVAILABLE)(fieldsOf(plan).planned_orders), readSuggestion);
  openRecordView(page.dialog(), {
    title: 'Material requirements plan',
    draw(body) {
      // An empty plan is a valid result and gets a sentence of its own in place of a bare table.
      if (rows.length > 0) table.draw(body, { rows });
      else body.innerHTML = html`<p>${inMarkup('Nothing has to be made or bought.')}</p>`;
    },
  });
}

const UNAVAILABLE = 'The planned orders are unavailable.';
/**
 * Has to stand below `UNAVAILABLE`, which it uses as soon as the module loads. `showPlan` may
 * stand above both, because it reads them only when called.
 */
const text = must(isIdentityText, UNAVAILABLE);

/**
 * Product, name and both dates are required, as the link and the date cells are built from them.
 * Any `kind` other than `make` is shown as something to buy.
 */
function readSuggestion(row: unknown) {
  const { id, product_id, product_name, kind, quantity, start_date, due_date } = fieldsOf(row);
  return {
    id: text(id),
    productId: text(product_id),
    name: text(product_name),
    isMade: kind === 'make',
    quantity: productionQuantityText(quantity),
    start: text(start_date),
    due: text(due_date),
  };
}

const table = recordTable<Suggestion>('Material requirements plan', [
  {
    title: 'Product',
    // Leads to the product in the inventory, not to the suggestion. The name is the business's own
    // text, so it is kept from translation and finds its own writing direction.
    cell: ({ productId, name }) =>
      safeHtml(html`<a href="#/inventory?id=${encodeURIComponent(productId)}" data-no-i18n dir="auto">${name}</a>`),
  },
  { title: 'Action', cell: ({ isMade }) => (isMade ? badge('Make', 'info') : badge('Buy')) },
  { title: 'Quantity', cell: ({ quantity }) => quantity, isFigure: true },
  { title: 'Start', cell: ({ start }) => dateMarkup(start) },
  { title: ['Due date', { meaning: 'of goods' }], cell: ({ due }) => dateMarkup(due) },
]);
