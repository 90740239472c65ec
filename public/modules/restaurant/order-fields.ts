/*
 * Supplies the fields with which an order is taken, along with what they offer and how they are
 * read back. The menu and the active tables are read first, and orderFields makes markup and
 * functions from them that share one line editor. The caller puts the markup into a form and calls
 * ready, which creates that editor; only then can lines and orderOf be used. While somebody types,
 * the net sum and the warning about short stock follow.
 */
import { type Choice, offered, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import { operationField } from '../../components/operations/operation-form.ts';
import type { Place } from '../../components/page.ts';
import { setHidden } from '../../core/attributes.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { lineNetMinor, netMinor, nextRound } from '../../shared/restaurant-orders.ts';
import { type DiningTable, type MenuItem, type Order, readMenu, readTables } from './rows.ts';

/** An order as the server takes it. */
export type NewOrder = {
  readonly title: string;
  /**
   * Left out for takeaway instead of being sent empty.
   */
  readonly table_id?: string;
  /** The order whose guests order again. */
  readonly joins?: string;
  /**
   * In the order of the editor, with each quantity passed through saleQuantity and each note
   * trimmed.
   */
  readonly lines: readonly OrderLine[];
};

/**
 * Everything is text because the editor also holds lines that are half typed.
 */
export interface OrderLine {
  readonly menu_id: string;
  readonly quantity: string;
  readonly preparation_note: string;
}

/**
 * The part of an order that a further round needs: id to join it, table_id to stay seated, and the
 * title, table and other open orders to name the round.
 */
export type Guests = Pick<Order, 'id' | 'title' | 'table_id' | 'table' | 'also_open'>;

interface OrderChoices {
  readonly menu: readonly MenuItem[];
  /** Where guests can be seated. */
  readonly tables: readonly DiningTable[];
  /** Some tables are missing here, because other guests sit there. */
  readonly hasTaken?: boolean;
  /** Guests who order again. They sit at their table already. */
  readonly guests?: Guests | undefined;
}

/** What a form for a new order offers. */
export async function readOrderChoices(place: Pick<Place, 'get'>): Promise<OrderChoices> {
  const [menu, tables] = await Promise.all([place.get('/menu').then(readMenu), readActiveTables(place)]);
  // With five active tables of which two have an order, three are offered and hasTaken is true.
  // Without any active table it is false, since every holds for an empty list.
  return { menu, tables: tables.filter(isFree), hasTaken: !tables.every(isFree) };
}

export const readFreeTables = async (place: Pick<Place, 'get'>): Promise<readonly DiningTable[]> =>
  (await readActiveTables(place)).filter(isFree);

/**
 * Tables with guests are included, which the choice of another table for a kept order relies on.
 * Callers that seat new guests have to filter with isFree.
 */
export const readActiveTables = async (place: Pick<Place, 'get'>) =>
  readTables(await place.get('/tables')).filter(({ active }) => active);

const isFree = ({ order_id: order }: DiningTable) => !order;

/** The fields of a form in which somebody takes an order, at the prices of the menu. */
export function orderFields({ menu, tables, hasTaken, guests }: OrderChoices, entered?: readonly OrderLine[]) {
  const currency = summaryCurrency() ?? '';
  const textOf = (item: Choice) => `${item.name} · ${minorMoney(item.unit_minor, String(item.currency))}`;
  const itemOf = ({ menu_id: id }: OrderLine) => menu.find((item) => item.id === id);
  let lines: LineEditor<OrderLine>;

  /** Nothing for a line that isn't complete yet. */
  function netOf(line: OrderLine): { net_minor: string }[] {
    const item = itemOf(line);
    try {
      // A list of one or none lets flatMap drop unfinished lines from the sum. A quantity that
      // saleQuantity refuses throws and ends in the empty list too, so typing never fails here.
      return item ? [{ net_minor: lineNetMinor(saleQuantity(line.quantity), item.unit_minor) }] : [];
    } catch {
      return [];
    }
  }

  return {
    fields: html`<div class="grid2">
        ${safeHtml(guests ? '' : recordChoice('table_id', 'Dining table', tables, { none: 'Takeaway / choose table' }))}
        ${safeHtml(operationField('Order title', html`<input name="title" required maxlength="200" autocomplete="off" value="${guests ? nextRound(guests.title, guests.table?.name, guests.also_open) : ''}">`))}
      </div>
      ${safeHtml(hasTaken && !guests ? html`<p class="muted">${inMarkup(ORDER_AGAIN)}</p>` : '')}
      <div data-lines></div>
      <div class="row-actions">
        <button type="button" class="btn" data-add>${inMarkup('Add menu line')}</button>
        <output data-net></output>
      </div>
      <p class="note" role="status" data-short hidden></p>`,

    // Has to run once the markup is in the form and before lines or orderOf are called, because it
    // assigns the editor that both use.
    ready(form: HTMLFormElement): void {
      // Guests who order again get no table select, and titleByTable needs one.
      if (!guests) titleByTable(form, tables);
      lines = lineEditor<OrderLine>(part(form, '[data-lines]'), {
        name: 'Menu line {number}',
        columns: [
          {
            label: 'Menu item',
            field: 'menu_id',
            choices: ({ menu_id: id }) => [['', say('Choose menu item')], ...offered(menu, { saved: { id }, textOf })],
            check({ menu_id: id }) {
              // The empty first choice has no id, so a line on which nothing was chosen is refused
              // here when the lines are checked.
              if (!id) throw new Error('Choose a menu item on every line.');
            },
          },
          { label: 'Quantity', field: 'quantity', check: ({ quantity }) => saleQuantity(quantity) },
          { label: 'Preparation note (no charge)', field: 'preparation_note', isText: true },
          {
            label: 'Line Total',
            show(line) {
              const [net] = netOf(line);
              return net ? minorMoney(net.net_minor, currency) : '—';
            },
          },
        ],
        lines: entered ?? [EMPTY],
        remove: 'Remove line',
        keepsOne: 'Add at least one menu line.',
      });
      part(form, '[data-add]').addEventListener('click', () => lines.add(EMPTY));
      const showNet = () => {
        // Unfinished lines add nothing, so the sum shown covers only what can be priced so far.
        const net = netMinor(lines.all().flatMap(netOf));
        tell(part(form, '[data-net]'), ['Order net {amount}', { amount: minorMoney(net, currency) }]);
        const short = shortOf(menu, lines.all());
        setHidden(part(form, '[data-short]'), short.length === 0);
        tell(part(form, '[data-short]'), ...short);
      };
      form.addEventListener('input', showNet);
      showNet();
    },

    lines: (): readonly OrderLine[] => lines.all(),

    orderOf(typed: FormData): NewOrder {
      // Throws on the first problem, before anything is built from the lines.
      lines.check();
      // Guests keep their table. If they have none, the form has no such field either, the value
      // becomes an empty string, and table_id is left out below.
      const table = guests?.table_id ?? String(typed.get('table_id') ?? '');
      return {
        title: String(typed.get('title')).trim(),
        ...(table && { table_id: table }),
        ...(guests && { joins: guests.id }),
        lines: lines.all().map(({ menu_id, quantity, preparation_note: note }) => ({
          menu_id,
          quantity: saleQuantity(quantity),
          preparation_note: note.trim(),
        })),
      };
    },
  };
}

/** What the kitchen hasn't in stock is ordered all the same, but somebody has to know of it before the guests want to pay. */
export function shortOf(menu: readonly MenuItem[], lines: readonly OrderLine[]): Phrase[] {
  // Without a connection nobody knows what is left.
  if (isOffline()) return [];
  return menu.flatMap(({ id, name, left }): Phrase[] => {
    // Adds up all lines with the same dish. With 3 left, two lines of 2 make 4 and are reported,
    // though neither would be alone.
    const ordered = lines
      .filter(({ menu_id }) => menu_id === id)
      .reduce((sum, { quantity }) => sum + Number(quantity), 0);
    // A dish whose left is null or empty is never reported, while the text "0" is. A quantity that
    // isn't a number makes the sum NaN, the comparison false and the warning disappear. Stock
    // below zero is shown as 0.
    return left && ordered > 0 && ordered > Number(left)
      ? [[SHORT, { name, left: fmt.qty(Math.max(0, Number(left))) }]]
      : [];
  });
}

const SHORT =
  'Left of {name}: {left}. Tell the guests, or add to the stock what is made: the bill can’t be paid without it.';

/** Most guests are known by their table, so it names the order until somebody does. */
function titleByTable(form: HTMLFormElement, tables: readonly DiningTable[]): void {
  const title = part<HTMLInputElement>(form, '[name="title"]');
  const table = part<HTMLSelectElement>(form, '[name="table_id"]');
  table.addEventListener('change', () => {
    // A title that somebody typed stays; an empty one, or one equal to a table's name, follows the
    // choice. "Table 4" becomes "Table 7" with the select, but "Birthday" doesn't change.
    if (title.value && !tables.some(({ name }) => name === title.value)) return;
    // Choosing takeaway finds no table, so the title becomes empty and has to be typed.
    title.value = tables.find(({ id }) => id === table.value)?.name ?? '';
  });
}

const ORDER_AGAIN = 'Guests who want more: open the order of their table and press “Order more”.';

/**
 * One frozen-by-use object serves each new line, so the editor's first line and those added later
 * start alike.
 */
const EMPTY: OrderLine = { menu_id: '', quantity: '1', preparation_note: '' };
