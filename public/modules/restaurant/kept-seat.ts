/*
 * Asks for another table when the server refused a kept order because of its table, and stores the
 * choice with seatOfflineOrder. needsTable decides whether the question makes sense, and
 * openKeptSeat asks it with the tables as they are now, occupied ones included.
 */
import { type Choice, recordChoice } from '../../components/choices.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import {
  type OfferedTable,
  type OfflineRestaurantOrder,
  seatOfflineOrder,
} from '../../services/offline/restaurant-offline-orders.ts';
import { readActiveTables } from './order-fields.ts';
import { namesTable } from './rows.ts';

/**
 * Holds unknown values so that an order without an error code can be tested as well.
 */
const REFUSED_FOR_TABLE: ReadonlySet<unknown> = new Set(['TABLE_OCCUPIED', 'TABLE_ARCHIVED', 'TABLE_NOT_FOUND']);

/** The server took none of it, for nothing but its table. */
export const needsTable = ({ state, server_id, error_code: code }: OfflineRestaurantOrder): boolean =>
  state === 'review' && server_id === null && REFUSED_FOR_TABLE.has(code);

/** Sends an order whose table somebody else took meanwhile: after the one of its guests, or for another table. */
export async function openKeptSeat(page: Page, order: OfflineRestaurantOrder, changed: () => unknown): Promise<void> {
  const { title, table_name, error } = order;
  const dialog = page.dialog();
  const tables = await readActiveTables(dialog);
  // A table that has an open order is marked, since choosing it joins its guests instead of
  // seating new ones.
  const textOf = ({ name, order_id: guests }: Choice) => (guests ? say(['{name} · further order', { name }]) : name);
  // Undefined if the order's table is no longer among the active ones, and then no table is passed
  // as the saved choice.
  const own = tables.find(({ id }) => id === order.table_id);
  openRecordDialog(dialog, {
    isNew: false,
    title: 'Where do the guests sit?',
    fields: html`<p>${ownText(namesTable(title, table_name) ? '' : `${title} · `)}${inMarkup(error ?? '')}</p>
      ${safeHtml(recordChoice('table_id', 'Dining table', tables, { none: 'Choose table', isRequired: true, textOf, saved: { id: own?.id } }))}
      <p class="note">${inMarkup('If they belong to the guests of the open order, this becomes a further order of that table. Otherwise choose a free one.')}</p>`,
    submit: 'Send order',
    bodyOf(typed): OfferedTable {
      // Looked up among the tables offered, so an empty choice ends in the error below. The whole
      // record goes on, because its order_id tells an occupied table from a free one.
      const table = tables.find(({ id }) => id === typed.get('table_id'));
      if (!table) throw new Error('Choose table');
      return table;
    },
    save: (table) => seatOfflineOrder(order, table),
    changed,
  });
}
