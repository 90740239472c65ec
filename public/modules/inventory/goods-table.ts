/*
 * Describes the inventory table: how an item becomes a cell for the product, its price, its stock
 * and its actions. It changes no data and only names the actions. If an item comes with a place,
 * that place is shown as a chip and the quantity is read from the sellable fields instead of the
 * whole stock. Exact values are preferred to plain ones wherever both are looked up.
 */
import { moreRowActions, rowAction, rowActions } from '../../components/actions.ts';
import { productCell } from '../../components/product-cell.ts';
import { recordTable } from '../../components/record-table.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { inventoryAmount, movementQuantity } from '../../services/inventory-values.ts';
import type { Goods } from './goods.ts';

/** An item on the page that is shown, and the place whose stock was asked for. */
export type ShownGoods = Goods & { readonly place?: Fields | undefined };

export const goodsTable = (currency: string, categories: readonly Fields[]) =>
  recordTable<ShownGoods>('Inventory', [
    {
      title: 'Product',
      cell({ name, record, isArchived, place }) {
        // Compared as text, so that 7 and "7" are the same category. Without a match the name
        // becomes empty and is left out.
        const category = categories.find(({ id }) => String(id) === String(record.category_id));
        const marks = [isArchived ? badge('Archived').markup : '', place ? placeMarkup(place).markup : ''];
        const about = safeHtml(html`${aboutOf(record, textOf(category?.name))} ${safeHtml(marks.join(' '))}`);
        return productCell({ name, image: textOf(record.image) }, about);
      },
    },
    {
      title: 'Selling',
      isFigure: true,
      // The plain price steps in only if the exact one is null or missing; an exact price of zero
      // stands.
      cell: ({ record }) => fmt.money(inventoryAmount(record.selling_price_exact ?? record.selling_price, currency)),
    },
    { title: 'Stock', isFigure: true, cell: stockMarkup },
    {
      title: 'Actions',
      isCode: true,
      // An archived item gets Restore where the others get Archive; the remaining actions are the
      // same.
      cell: ({ isArchived }) =>
        rowActions(
          rowAction('edit', 'Edit', { posts: '/products' }),
          rowAction('adjust', 'Adjust stock', { posts: '/stock-adjustments' }),
          moreRowActions(
            rowAction('history', 'Stock history'),
            rowAction('duplicate', 'Duplicate', { posts: '/products' }),
            isArchived
              ? rowAction('restore', 'Restore', { posts: '/products' })
              : rowAction('archive', 'Archive', { posts: '/products' }),
            rowAction('delete', 'Delete', { posts: '/products' }),
          ),
        ),
    },
  ]);

/**
 * A zero stays visible as "0", which a plain test for truth would lose.
 */
const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));

/**
 * The barcode stands in for a missing item code, and empty parts take their dot with them:
 * PROD-001, Logi and Electronics give "PROD-001 · Logi · Electronics".
 */
function aboutOf({ sku, barcode, brand }: Fields, category: string) {
  const code = textOf(sku) || textOf(barcode);
  const others = [brand, category].flatMap((text) => (text ? [` · ${text}`] : []));
  return safeHtml(html`${code ? ownText(code) : inMarkup('no item code')}${others.join('')}`);
}

const placeMarkup = ({ name, code }: Fields) =>
  safeHtml(html`<span class="chip" title="${textOf(code)}" data-no-i18n>${textOf(name)}</span>`);

function stockMarkup({ stock, minimum, place, record }: ShownGoods) {
  const [exact, plain] = place ? ['sellable_qty_exact', 'sellable_qty'] : ['stock_qty_exact', 'stock_qty'];
  // The order matters: no stock is a danger even if the minimum is 0 too. With a minimum of 5, a
  // stock of 5 warns and 6 is fine.
  const tone: BadgeTone = stock <= 0n ? 'danger' : stock <= minimum ? 'warn' : 'ok';
  // Without a minimum above zero this is empty, and the line below the badge is left out.
  const least = minimum > 0n ? movementQuantity(record.min_stock_exact ?? record.min_stock) : '';
  const below = least && html`<div class="cell-below">${inMarkup(['Min {quantity}', { quantity: least }])}</div>`;
  return safeHtml(
    html`<span class="badge badge--${tone}" data-no-i18n>${movementQuantity(record[exact] ?? record[plain])}</span>${safeHtml(below)}`,
  );
}
