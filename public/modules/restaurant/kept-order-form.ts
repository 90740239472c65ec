/*
 * Opens the form for an order that is kept on this device until it can be uploaded. Menu and
 * tables come from the device's copies, and orders already kept here decide which tables are still
 * free. Lines left unfinished are brought back into the form, and on saving they get their names
 * and prices from that menu before takeOfflineOrder stores them. The awaited reads come before the
 * form is built, because its fields need their results.
 */
import type { Dialog, Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { savedHere } from '../../services/offline/kept-by-page.ts';
import {
  listOfflineOrders,
  type NewOfflineOrder,
  type OfflineRestaurantOrder,
  takeOfflineOrder,
} from '../../services/offline/restaurant-offline-orders.ts';
import { keepForm, tellUnfinished } from '../../services/reviews/kept-form.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { codeOf } from '../../shared/reason-of.ts';
import { type Guests, type OrderLine, orderFields, readOrderChoices } from './order-fields.ts';

/** The others have no copy of the menu. */
export const NOT_HERE = 'Without a connection, only an owner or accountant can take orders, on their own device.';

/** Takes an order without a connection, at the prices of the menu that this device saw last; maybe another one of the same guests. */
export async function openNewKeptOrder(page: Page, changed: () => unknown, again?: Guests): Promise<void> {
  // Stops before a dialog is opened, so the caller has only the error to show.
  if (isHostedAccess()) throw new Error(NOT_HERE);
  const dialog = page.dialog();
  const { menu, tables, seated } = await readKeptChoices(dialog);
  // The other orders kept for the same table join those the guests already had open. With "Round
  // 1" in also_open and "Round 2" kept here, the form gets both.
  const rounds = seated.filter(({ table_id }) => table_id === again?.table_id).map(({ title }) => title);
  const guests = again && { ...again, also_open: [...again.also_open, ...rounds] };
  // The whole order takes the currency of the first active item. With no active item there is
  // nothing to sell, and the order ends here.
  const currency = menu.find(({ active }) => active)?.currency;
  if (!currency) throw new Error('This device has no saved menu. Open the restaurant menu once while online.');
  const draft = await keepForm<OrderLine>('restaurant-kept-order-form', {
    of: guests?.id,
    isSent: false,
    // order is made further down, so this may only be called once the form exists.
    lines: () => order.lines(),
  });
  // The dialog may have been closed during the waiting above.
  dialog.assertActive();
  const order = orderFields({ menu, tables, guests }, draft.before?.lines);

  const form = openRecordDialog(dialog, {
    isNew: true,
    title: 'New order on this device',
    fields: html`${safeHtml(order.fields)}
      <p class="note">${inMarkup('Prices are the menu prices saved on this device. The server checks them when the order is uploaded.')}</p>`,
    submit: 'Save order on this device',
    draft,
    // Name, price and tax are copied onto the line, so the kept order doesn't depend on the menu
    // later. An item that doesn't say whether it is taxed counts as taxable.
    bodyOf(typed): NewOfflineOrder {
      const { title, table_id: id, joins, lines } = order.orderOf(typed);
      const priced = lines.map((line) => {
        const item = menu.find((one) => one.id === line.menu_id);
        if (!item) throw new Error('Choose a menu item on every line.');
        return { ...line, name: item.name, unit_minor: item.unit_minor, is_taxable: item.is_taxable ?? true };
      });
      // The guests' own table is missing from tables when a kept order holds it, so a further
      // round takes it from guests. A different table has to be in the list of free ones.
      const table = id && guests?.table ? { id, name: guests.table.name } : tables.find((one) => one.id === id);
      // Others were seated there since this order was begun.
      if (id && !table) throw new Error('Choose unoccupied table');
      return { title, table: table ?? null, joins, lines: priced, currency };
    },
    save: takeOfflineOrder,
    saved: savedHere('Order saved on this device.'),
    changed,
  });
  // Needs the finished form, so it can't move up to where order is made.
  order.ready(form);
  if (draft.before) tellUnfinished(form, 'New order on this device');
}

/**
 * Tables held by orders on this device are taken out of the choices, as the saved copy of the
 * tables can't know of them. Those orders are returned too, for the rounds of the same guests.
 */
async function readKeptChoices(dialog: Dialog) {
  try {
    const { menu, tables } = await readOrderChoices(dialog);
    const seated = (await listOfflineOrders()).filter(isSeated);
    const taken = new Set(seated.map(({ table_id }) => table_id));
    return { menu, tables: tables.filter(({ id }) => !taken.has(id)), seated };
  } catch (error) {
    // Only a missing copy is turned into advice on what to do. Other errors go on unchanged, since
    // opening the menu would not help against them.
    if (codeOf(error) !== 'OFFLINE_COPY_MISSING') throw error;
    throw new Error('Open the restaurant menu and tables once while online so this device keeps a copy.');
  }
}

/** Its guests are at their table, of which the server knows nothing yet. */
const isSeated = ({ state, status, settle }: OfflineRestaurantOrder) =>
  state !== 'done' && status !== 'cancelled' && !settle;
