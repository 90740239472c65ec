/*
 * Builds the reorder rows from the server's goods and draws them as a table that can be edited in
 * place. readRow settles the starting quantity, tick and supplier, and the columns draw from that
 * state. The data-qty, data-cost and data-supplier marks are how the page's listeners find the
 * controls again. The supplier Map belongs to the caller and has to be filled before rows are read
 * or drawn.
 */
import { productCell } from '../../components/product-cell.ts';
import { recordTable } from '../../components/record-table.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, must, readFields } from '../../services/answers/answer-reading.ts';
import { quantityCost } from '../../services/financial-summary.ts';
import { compareStockQuantities, movementQuantity } from '../../services/inventory-values.ts';

/** What has to be bought again, with what the person has chosen for it. */
export interface ReorderRow {
  readonly id: string;
  readonly name: string;
  readonly image: string;
  readonly about: string;
  /**
   * Quantities are kept as text and compared with compareStockQuantities. A plain `<` would go by
   * characters and put '10' before '9'.
   */
  readonly stock: string;
  readonly least: string;
  /** Ordered already, and still to come. */
  readonly coming: string;
  readonly price: string;
  /** What ordering it as suggested costs. */
  readonly estimate: string;
  readonly lastSupplier: string;
  /**
   * This field and the two after it change while the person works; the rest stays as read.
   */
  isTicked: boolean;
  /**
   * The raw text of the input, possibly blank or half typed. Whoever uses it has to check it
   * first.
   */
  qty: string;
  supplierId: string;
}

const text = must(isIdentityText, 'Reorder product identity is unavailable');

/**
 * Only id and name go through a required check. A missing price, minimum or quantity on order
 * counts as '0', while the suggestion and the stock have no such default.
 */
export function readRow(row: unknown, suppliers: ReadonlyMap<string, string>, currency: string): ReorderRow {
  const product = fieldsOf(row);
  const { id, name } = readFields(product, { id: text, name: text });
  const price = String(product.purchase_price ?? '0');
  const qty = movementQuantity(product.suggest);
  // The tick below compares this with the text '0' and so relies on zero being written that way.
  // With 12 suggested and nothing on order the row starts ticked; with 5 on order it starts
  // unticked.
  const coming = movementQuantity(product.on_order ?? '0');
  // Preselected only if the Map knows this id. Otherwise the choice stays open, though the last
  // supplier's name is still shown beside it.
  const last = String(product.last_supplier_id ?? '');
  return {
    id,
    name,
    price,
    qty,
    coming,
    image: String(product.image ?? ''),
    about: [product.sku || '—', product.category_name].filter(Boolean).join(' · '),
    stock: movementQuantity(product.stock_qty),
    least: movementQuantity(product.min_stock ?? '0'),
    estimate: quantityCost(price, qty, currency),
    lastSupplier: String(product.last_supplier_name ?? ''),
    // Who has ordered some of it decides again whether that is enough.
    isTicked: compareStockQuantities(qty, '0') > 0 && coming === '0',
    supplierId: suppliers.has(last) ? last : '',
  };
}

/** "—" while the typed quantity can't be read. */
export function costOf({ price, qty }: ReorderRow, currency: string): string {
  // A blank field is priced as '0', so clearing it shows a zero cost and not the dash.
  try {
    return fmt.money(quantityCost(price, qty.trim() || '0', currency), currency);
  } catch {
    return '—';
  }
}

export const reorderTable = (suppliers: ReadonlyMap<string, string>, currency: string) =>
  recordTable<ReorderRow>('Reorder Desk', [
    {
      title: 'Product',
      cell: (row) => {
        const { name, image, about, isTicked } = row;
        const tick = html`<input type="checkbox" data-tick aria-label="${say(['Order {name}', { name }])}" ${safeHtml(isTicked ? 'checked' : '')}>`;
        return safeHtml(html`<label class="check">${safeHtml(tick)}${productCell({ name, image }, about)}</label>`);
      },
    },
    { title: 'On hand', cell: stockMarkup, isFigure: true },
    { title: 'Min', cell: ({ least }) => least, isFigure: true },
    {
      title: 'Order qty',
      cell: ({ name, qty }) =>
        safeHtml(
          html`<input data-qty inputmode="decimal" autocomplete="off" value="${qty}" aria-label="${say(['Order quantity of {name}', { name }])}">`,
        ),
      isFigure: true,
    },
    { title: 'Supplier', cell: (row) => supplierChoice(row, suppliers) },
    {
      title: 'Est. cost',
      // While somebody types, only the text of this span is replaced. The row isn't redrawn, so
      // the input keeps its focus.
      cell: (row) => safeHtml(html`<span data-cost data-no-i18n>${costOf(row, currency)}</span>`),
      isFigure: true,
      isExtra: true,
    },
  ]);

function stockMarkup({ stock, coming }: ReorderRow) {
  // '0' and '-3' are drawn as danger, '2' as warn.
  const tone = compareStockQuantities(stock, '0') <= 0 ? 'danger' : 'warn';
  const ordered =
    coming === '0' ? '' : html`<small class="muted">${inMarkup(['{count} on order', { count: coming }])}</small>`;
  return safeHtml(html`<span class="badge badge--${tone}" data-no-i18n>${stock}</span> ${safeHtml(ordered)}`);
}

/** The others come once somebody opens the list: a page of goods with all suppliers each would be slow. */
function supplierChoice({ name, supplierId, lastSupplier }: ReorderRow, suppliers: ReadonlyMap<string, string>) {
  // Undefined while no supplier is chosen; the select then starts with the blank option alone.
  const chosen = suppliers.get(supplierId);
  const option = chosen && html`<option value="${supplierId}" dir="auto" data-no-i18n selected>${chosen}</option>`;
  const last = lastSupplier && html` <small class="muted">${inMarkup('last:')} ${ownText(lastSupplier)}</small>`;
  return safeHtml(html`<select data-supplier aria-label="${say(['Supplier of {name}', { name }])}">
    <option value="" data-i18n="— choose —">${say('— choose —')}</option>${safeHtml(option)}</select>${safeHtml(last)}`);
}

/** Puts all suppliers into the list that somebody is about to open. */
export function offerSuppliers(select: HTMLSelectElement, suppliers: ReadonlyMap<string, string>): void {
  // A full list has one option more than there are suppliers, the blank one. With 5 suppliers a
  // fresh select has 1 or 2 options and is filled; the next time it has 6 and is left alone.
  if (select.options.length > suppliers.size) return;
  const { value } = select;
  const all = [...suppliers].map(([id, name]) => html`<option value="${id}" dir="auto" data-no-i18n>${name}</option>`);
  // Held before innerHTML throws the options away, so the same blank element can be put back in
  // front.
  const none = select.options[0];
  select.innerHTML = all.join('');
  if (none) select.prepend(none);
  // Rebuilding the options loses the selection, so the value noted above is set again.
  select.value = value;
}
