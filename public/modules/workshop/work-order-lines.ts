/*
 * Builds the two line lists of a work order, labour and parts, from one description of each kind.
 * `linesField` writes the empty place and the add button, and `editLines` later finds both by the
 * same id and fills them, so the markup must be in the form first. Amounts stay text while they
 * are edited; `netOf` turns a line into minor units for the discount check and the order total.
 */
import { type Choice, offered } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { majorText } from '../../components/operations/amounts.ts';
import { type PricedWork, workNet } from '../../components/operations/work-lines.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import type { FindChoices } from '../../services/dialogs/narrow-choices.ts';
import { moneyString } from '../../services/exact-input.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { pageMoney } from '../../shared/money.ts';
import type { SavedLine } from './rows.ts';

/** A line of labour or parts, as somebody enters it. */
export interface OrderLine extends PricedWork {
  /** Of the service or the product. */
  item: string;
  /** What the item was called when it was saved: it may be gone from the lists. */
  name: string;
}

interface LineKind {
  /** Names its place in the form. */
  readonly id: string;
  readonly title: string;
  /**
   * The number of the line goes in the place of {number}.
   */
  readonly label: string;
  readonly add: string;
}

export const LABOUR: LineKind = { id: 'labour', title: 'Labour', label: 'Labour {number}', add: 'Add labour line' };
export const PARTS: LineKind = { id: 'parts', title: 'Parts', label: 'Part {number}', add: 'Add part line' };

/**
 * A new line has no item, and the check of the item column refuses it until one is chosen.
 */
export const EMPTY: OrderLine = { item: '', name: '', quantity: '1', unit_price: '', discount: '0' };

/** A line of an order that is replaced. */
export const lineAgain = (saved: SavedLine, currency: string): OrderLine => ({
  item: saved.id,
  name: saved.name,
  quantity: saved.quantity,
  unit_price: majorText(saved.unit_minor, currency),
  discount: majorText(saved.discount_minor, currency),
});

/**
 * When `isOff` is set no line can be added by hand, but lines that the form starts with still
 * appear in the place above the button.
 */
export const linesField = ({ id, title, add }: LineKind, isOff: boolean): string =>
  html`<h3>${inMarkup(title)}</h3>
    <div data-lines="${id}"></div>
    <div class="row-actions">
      <button type="button" class="btn" data-add="${id}" ${isOff ? 'disabled' : ''}>${inMarkup(add)}</button>
    </div>`;

interface Offer {
  readonly items: readonly Choice[];
  readonly find?: FindChoices;
  /**
   * Gets undefined when the chosen item isn't among the items, and must still return text.
   */
  priceOf(item: Choice | undefined): string;
}

export function editLines(
  form: HTMLFormElement,
  { id, label }: LineKind,
  lines: readonly OrderLine[],
  { items, find, priceOf }: Offer,
): LineEditor<OrderLine> {
  const editor = lineEditor<OrderLine>(part(form, `[data-lines="${id}"]`), {
    name: label,
    columns: [
      {
        label: 'Item or service',
        field: 'item',
        // The saved item is offered along with the list, under its old name if it has one, so that
        // a line keeps an item that is gone from the list.
        choices: ({ item, name }) => [
          ['', say('Choose actual item')],
          ...offered(items, { saved: { id: item, name: name || undefined } }),
        ],
        ...(find && { find }),
        check({ item }) {
          if (!item) throw new Error('Choose an item or service on every line.');
        },
      },
      { label: 'Quantity', field: 'quantity', check: ({ quantity }) => saleQuantity(quantity) },
      { label: 'Unit price', field: 'unit_price', check: ({ unit_price }) => moneyString(unit_price) },
      {
        label: 'Discount amount',
        field: 'discount',
        check(line) {
          // Must come before the comparison: `netOf` gives zero for an amount it can't read, and
          // that would pass. A discount equal to the price passes as well, with a net of zero; one
          // of 12.00 on a price of 10.00 is refused.
          moneyString(line.discount);
          if (netOf(line) < 0n) throw new Error('The discount exceeds the price.');
        },
      },
      { label: 'Line Total', show: (line) => fmt.money(pageMoney().format(workNet(line))) },
    ],
    lines,
    remove: 'Remove line',
    entered(line, field) {
      // Choosing another item replaces the unit price, even one typed by hand. Changes to other
      // fields leave it alone.
      if (field === 'item') line.unit_price = priceOf(items.find((one) => one.id === line.item));
    },
  });
  part(form, `[data-add="${id}"]`).addEventListener('click', () => editor.add(EMPTY));
  return editor;
}

/** Nothing for a line that isn't complete yet. */
export function netOf(line: OrderLine): bigint {
  try {
    return workNet(line);
  } catch {
    // Zero keeps the sum over all lines going while one of them is half typed.
    return 0n;
  }
}
