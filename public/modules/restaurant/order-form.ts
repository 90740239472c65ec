/*
 * Takes a new order online and has it reviewed before it goes to the server. The choices are read
 * first, then a body that is already held or a draft is looked for, and its lines fill the fields
 * from orderFields. The reviewed form gets functions that build the body and describe it in words.
 */
import { heldBody, namesIn, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { type NewOrder, type OrderLine, orderFields, readOrderChoices, shortOf } from './order-fields.ts';
import { namesTable, type Order } from './rows.ts';

const KEY = 'restaurant-order';

/** Takes an order at the prices of the menu, maybe another one of guests who have ordered already. */
export async function openNewOrder(page: Page, saved: (answer?: unknown) => unknown, guests?: Order): Promise<void> {
  const dialog = page.dialog();
  // Each order that is followed by another has its own key, so a held body for one table can't
  // turn up in the form of another.
  const key = guests ? `${KEY}:${guests.id}` : KEY;
  const choices = { ...(await readOrderChoices(dialog)), guests };
  const { menu, tables } = choices;
  // Dishes that aren't active don't count, so a menu with only such dishes is refused as empty.
  if (!menu.some(({ active }) => active)) throw new Error('The menu is empty. Add each dish at its price first.');
  const sent = heldBody<NewOrder>(key);
  const draft = await keepForm<OrderLine>('restaurant-order-form', {
    of: guests?.id,
    isSent: sent !== undefined,
    // order is declared further down, so this must not be called before that line has run.
    lines: () => order.lines(),
  });
  dialog.assertActive();
  // A held body goes before the draft, and without either the form starts with one empty line.
  const order = orderFields(choices, (sent ?? draft.before)?.lines);
  const { fields, ready, orderOf } = order;
  // Guests who order again sit at an occupied table, which isn't among the free ones, so its name
  // comes from their order.
  const placeOf = (table: string | undefined) =>
    table ? (guests?.table?.name ?? namesIn(tables)(table)) : say('Takeaway');

  return reviewedOperationForm<NewOrder>(dialog, {
    title: 'New restaurant order',
    key,
    path: '/orders',
    fields,
    draft,
    note: html`<p class="note">${inMarkup('Save menu prices and unpriced preparation notes. Kitchen work does not post. Stock and cost are recorded on separately reviewed checkout. To change saved terms, cancel and create a new order.')}</p>`,
    ready,
    // By its id the server knows an order that comes again.
    body: (typed) => ({ id: newRequestId(), ...orderOf(typed) }),
    describe: ({ title, table_id: table, lines }) => [
      namesTable(title, placeOf(table)) ? title : `${title} · ${placeOf(table)}`,
      ...lines.map(
        ({ menu_id, quantity, preparation_note: note }): Phrase =>
          [`${quantity} × ${namesIn(menu)(menu_id)}`, note].filter(Boolean).join(' · '),
      ),
      ...shortOf(menu, lines),
      'Save the current menu prices. No stock, accounting or payment.',
    ],
    saved,
  });
}
