import { type Choice, offered, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import {
  heldBody,
  namesIn,
  operationField,
  reviewedOperationForm,
} from '../../components/operations/operation-form.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { lineNetMinor } from '../../shared/restaurant-orders.ts';
import { readMenu, readTables } from './rows.ts';

interface OrderLine {
  readonly menu_id: string;
  readonly quantity: string;
  readonly preparation_note: string;
}

type NewOrder = {
  readonly title: string;
  readonly table_id?: string;
  readonly lines: readonly OrderLine[];
};

const KEY = 'restaurant-order';

/** Takes an order at the prices of the menu. */
export async function openNewOrder(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const [menu, tables] = await Promise.all([dialog.get('/menu').then(readMenu), readFreeTables(dialog)]);
  const textOf = (item: Choice) => `${item.name} · ${minorMoney(item.unit_minor, String(item.currency))}`;
  const held = heldBody<NewOrder>(KEY);
  let lines: LineEditor<OrderLine>;

  reviewedOperationForm<NewOrder>(dialog, {
    title: 'New restaurant order',
    key: KEY,
    path: '/orders',
    fields: html`<div class="grid2">
        ${safeHtml(operationField('Order title', '<input name="title" required maxlength="200" autocomplete="off">'))}
        ${safeHtml(recordChoice('table_id', 'Dining table', tables, { none: 'Takeaway / choose table' }))}
      </div>
      <div data-lines></div>
      <button type="button" class="btn" data-add>${inMarkup('Add menu line')}</button>`,
    note: html`<p class="note">${inMarkup('Save menu prices and unpriced preparation notes. Kitchen work does not post. Stock and cost are recorded on separately reviewed checkout. To change saved terms, cancel and create a new order.')}</p>`,
    ready(form) {
      lines = lineEditor<OrderLine>(part(form, '[data-lines]'), {
        name: 'Menu line {number}',
        columns: [
          {
            label: 'Menu item',
            field: 'menu_id',
            choices: ({ menu_id: id }) => [['', say('Choose menu item')], ...offered(menu, { saved: { id }, textOf })],
            check({ menu_id: id }) {
              if (!id) throw new Error('Choose a menu item on every line.');
            },
          },
          { label: 'Quantity', field: 'quantity', check: ({ quantity }) => saleQuantity(quantity) },
          { label: 'Preparation note (no charge)', field: 'preparation_note', isText: true },
          {
            label: 'Line Total',
            show({ menu_id: id, quantity }) {
              const item = menu.find((one) => one.id === id);
              return item ? minorMoney(lineNetMinor(saleQuantity(quantity), item.unit_minor), item.currency) : '—';
            },
          },
        ],
        lines: held?.lines ?? [EMPTY],
        remove: 'Remove line',
        keepsOne: 'Add at least one menu line.',
      });
      part(form, '[data-add]').addEventListener('click', () => lines.add(EMPTY));
    },
    body(typed) {
      lines.check();
      const table = String(typed.get('table_id') ?? '');
      return {
        title: String(typed.get('title')).trim(),
        ...(table && { table_id: table }),
        lines: lines.all().map(({ menu_id, quantity, preparation_note: note }) => ({
          menu_id,
          quantity: saleQuantity(quantity),
          preparation_note: note.trim(),
        })),
      };
    },
    describe: ({ title, table_id: table, lines: ordered }) => [
      `${title} · ${table ? namesIn(tables)(table) : say('Takeaway')}`,
      ...ordered.map(
        ({ menu_id, quantity, preparation_note: note }): Phrase =>
          [`${quantity} × ${namesIn(menu)(menu_id)}`, note].filter(Boolean).join(' · '),
      ),
      'Save the current menu prices. No stock, accounting or payment.',
    ],
    saved,
  });
}

const EMPTY: OrderLine = { menu_id: '', quantity: '1', preparation_note: '' };

/** Where guests can be seated. */
export const readFreeTables = async (dialog: Dialog): Promise<readonly Choice[]> =>
  readTables(await dialog.get('/tables')).filter(({ active, order_id: order }) => active && !order);
