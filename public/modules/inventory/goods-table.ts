import { rowAction, rowActions } from '../../components/actions.ts';
import { productCell } from '../../components/product-cell.ts';
import { recordTable } from '../../components/record-table.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { inventoryAmount, movementQuantity } from '../../services/inventory-values.ts';
import type { Fields } from '../../services/values/answer-reading.ts';
import type { Goods } from './goods.ts';

/** An item on the page that is shown, and the place whose stock was asked for. */
export type ShownGoods = Goods & { readonly place?: Fields | undefined };

export const goodsTable = (currency: string, categories: readonly Fields[]) =>
  recordTable<ShownGoods>('Inventory', [
    {
      title: 'Product',
      cell: ({ name, record }) => productCell({ name, image: textOf(record.image) }, aboutOf(record)),
    },
    {
      title: 'Category',
      isExtra: true,
      cell: ({ record: { category_id } }) =>
        textOf(categories.find(({ id }) => String(id) === String(category_id))?.name) || '—',
      // Only named once somebody has chosen one, so it takes no room from the names of the goods.
      below: { title: 'Location', cell: ({ place }) => (place ? placeMarkup(place) : '') },
    },
    {
      title: 'Selling',
      isFigure: true,
      cell: ({ record }) => fmt.money(inventoryAmount(record.selling_price_exact ?? record.selling_price, currency)),
    },
    { title: 'Stock', isFigure: true, cell: stockMarkup },
    {
      title: 'Min',
      isFigure: true,
      isExtra: true,
      cell: ({ record }) => movementQuantity(record.min_stock_exact ?? record.min_stock ?? '0'),
    },
    { title: 'Status', cell: ({ isArchived }) => (isArchived ? badge('Archived') : badge('Active', 'ok')) },
    {
      title: 'Actions',
      isCode: true,
      cell: ({ isArchived }) =>
        rowActions(
          rowAction('edit', 'Edit', { icon: 'edit', hint: 'Edit', posts: '/products' }),
          rowAction('adjust', 'Adjust stock', { icon: 'adjust', hint: 'Adjust stock', posts: '/stock-adjustments' }),
          rowAction('history', 'Stock history', { icon: 'history', hint: 'Stock history' }),
          rowAction('duplicate', 'Duplicate', { icon: 'copy', hint: 'Duplicate', posts: '/products' }),
          isArchived
            ? rowAction('restore', 'Restore', { icon: 'restore', hint: 'Restore', posts: '/products' })
            : rowAction('archive', 'Archive', { icon: 'archive', hint: 'Archive', posts: '/products' }),
          rowAction('delete', 'Delete', { icon: 'trash', hint: 'Delete', posts: '/products' }),
        ),
    },
  ]);

const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));

function aboutOf({ sku, barcode, brand }: Fields) {
  const code = textOf(sku) || textOf(barcode);
  const maker = brand ? ` · ${brand}` : '';
  return safeHtml(html`${code ? ownText(code) : inMarkup('no SKU')}${maker}`);
}

const placeMarkup = ({ name, code }: Fields) =>
  safeHtml(html`<span class="chip" title="${textOf(code)}" data-no-i18n>${textOf(name)}</span>`);

function stockMarkup({ stock, minimum, place, record }: ShownGoods) {
  const [exact, plain] = place ? ['sellable_qty_exact', 'sellable_qty'] : ['stock_qty_exact', 'stock_qty'];
  const tone: BadgeTone = stock <= 0n ? 'danger' : stock <= minimum ? 'warn' : 'ok';
  return safeHtml(
    html`<span class="badge badge--${tone}" data-no-i18n>${movementQuantity(record[exact] ?? record[plain])}</span>`,
  );
}
