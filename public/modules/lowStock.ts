/*
 * Shows the items that have run out or run low, with a search, a choice of category, and three
 * counts above the table. Each load fetches the whole low stock report and then filters and cuts
 * it into pages here, so the counts can cover all items while the table shows only those found.
 * The page is drawn first with dashes for figures, and the register fills them in once its first
 * read is done.
 */
import { USUAL_UNIT } from '../../packages/shared/item-fields.ts';
import { rowActions } from '../components/actions.ts';
import { filterBar, searchField, watchFilters } from '../components/filters.ts';
import { laterFigure } from '../components/key-figures.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { productCell } from '../components/product-cell.ts';
import { recordTable } from '../components/record-table.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { badge } from '../core/badge.ts';
import { part } from '../core/part.ts';
import { inMarkup, say, tell } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, icons, safeHtml } from '../core.ts';
import { type Fields, fieldsOf } from '../services/answers/answer-reading.ts';
import { compareStockQuantities, movementQuantity } from '../services/inventory-values.ts';
import { validators } from '../services/response-validators.ts';
import { searchedText } from '../shared/search-text.ts';

/**
 * Taken from what `readItem` returns, so a new field there is known to the table and the filters
 * at once.
 */
type LowItem = ReturnType<typeof readItem>;

interface LowItems extends Listed<LowItem> {
  /** Those that are on no shelf, and all of them, whatever the filters show. */
  readonly out: number;
  /**
   * Both are counted before the filters apply; `total` is what the filters left, and serves the
   * paging.
   */
  readonly all: number;
}

/**
 * Page 2 is `slice(50, 100)` of what was found, so the items 51 to 100.
 */
const PAGE_SIZE = 50;

/** What has run out, or soon will. */
export const lowStockPage = definePage(async (page) => {
  // A failed or malformed answer for the categories gives an empty list and not a failed page: the
  // choice then offers only 'All Categories'.
  const { root } = page;
  // Without the categories, the goods are found by their names.
  const categories = await page.get('/categories').then(
    (answer) => validators.array(answer, 'GET /categories').map(fieldsOf),
    () => [],
  );
  root.innerHTML = pageMarkup(categories);
  const about = part(root, '.page-sub');

  // Its functions use `filters`, which is declared further down. That works because none of them
  // needs it before `list.load()` is called below.
  const list: Register = openRegister<LowItems>(page, part(root, '[data-list]'), {
    async read(number) {
      const items = validators.array(await page.get('/reports/lowstock'), 'GET /reports/lowstock').map(readItem);
      // The filters are read at each load, so paging and searching work from what the form holds
      // at that moment.
      const { q = '', category = '' } = filters();
      const wanted = searchedText(q);
      // Both conditions must hold. An empty category lets every item through; otherwise the ids
      // are compared as text, which is why `readItem` makes a string of them.
      const found = items.filter(
        (item) => item.searched.includes(wanted) && (category === '' || item.categoryId === category),
      );
      return {
        rows: found.slice((number - 1) * PAGE_SIZE, number * PAGE_SIZE),
        total: found.length,
        pageSize: PAGE_SIZE,
        out: items.filter(({ isOut }) => isOut).length,
        all: items.length,
      };
    },
    draw: table.draw,
    // No rows can mean two things: with a filter set, nothing matched; without one, nothing is
    // low, which is good news and gets the check mark.
    empty() {
      const { q, category } = filters();
      return q || category
        ? { icon: 'box', title: 'No matching low stock items', hint: 'Try adjusting your search filter' }
        : {
            icon: 'check',
            title: 'Nothing runs low.',
            hint: 'No products are currently below minimum stock thresholds.',
          };
    },
    failure: unavailable('alert', 'Error loading low stock items'),
    about(found) {
      // What was counted last stays until there is something newer.
      if (!found) return;
      const { all, out } = found;
      // Every item in the report is either out or low, so the rest is the low ones: of 12 items
      // with 5 out, 7 run low.
      const low = all - out;
      tell(about, [SUMMARY, { total: all, out, low }]);
      // These names must match those given to `laterFigure` in `pageMarkup`, since each figure is
      // found by its name.
      for (const [name, count] of Object.entries({ out, low, all })) {
        part(root, `[data-figure="${name}"]`).textContent = fmt.num(count);
      }
    },
  });
  // Watching starts only after the list exists, because a change of the form loads it.
  const filters = watchFilters(part(root, 'form'), () => list.load());
  await list.load();
});

/**
 * Used twice: with dashes when the page is first drawn, and with the counts after each successful
 * read.
 */
const SUMMARY = '{total} items to buy again ({out} sold out, {low} running low)';

function pageMarkup(categories: readonly Fields[]): string {
  const link = (path: string, label: string, kind: string) =>
    html`<a class="${kind}" href="#${path}">${inMarkup(label)}</a>`;
  const head = pageHead({
    title: 'Low Stock Inventory',
    // As long as it will be: what is below it stays in its place.
    about: [SUMMARY, { total: '—', out: '—', low: '—' }],
    buttons: link('/reorder', 'Go to Reorder Desk', 'btn btn--primary') + link('/inventory', 'Full Inventory', 'btn'),
  });
  const options = categories.map(({ id, name }) => html`<option value="${id}" data-no-i18n>${name}</option>`);
  const choice = html`<select name="category" aria-label="Filter low stock by category">
    <option value="" data-i18n="All Categories">${say('All Categories')}</option>${safeHtml(options.join(''))}</select>`;
  return html`${safeHtml(head)}
    ${safeHtml(filterBar(searchField('Search low stock', 'Filter low stock items by name, SKU, or barcode…'), choice))}
    ${sumsLine([laterFigure('out', 'Out of stock'), laterFigure('low', 'Low Stock Warning'), laterFigure('all', 'Total Critical Items')])}
    <section class="card" data-list></section>`;
}

const table = recordTable<LowItem>('Low Stock Inventory', [
  { title: 'Product', cell: ({ name, image, code }) => productCell({ name, image }, code || inMarkup('No item code')) },
  { title: 'Category', cell: ({ category }) => category || inMarkup('General'), isExtra: true },
  { title: 'Current Stock', cell: ({ stock, unit }) => `${stock} ${unit}`, isFigure: true },
  { title: 'Minimum', cell: ({ least, unit }) => `${least} ${unit}`, isFigure: true },
  { title: 'Unit Price', cell: ({ price }) => fmt.money(price), isFigure: true, isExtra: true },
  { title: 'Status', cell: ({ isOut }) => (isOut ? badge('Out of Stock', 'danger') : badge('Low Stock', 'warn')) },
  {
    title: 'Action',
    // The link is the same in every row: it opens the reorder desk and doesn't carry the item
    // along.
    cell: () =>
      rowActions(html`<a class="mini-btn" href="#/reorder">${safeHtml(icons.packageplus)}${inMarkup('Reorder')}</a>`),
  },
]);

/**
 * Turns a row of the report into what the table and the filters need. Missing texts become '', so
 * the fallbacks with `||` apply to empty and absent fields alike: an item without an id goes by
 * its SKU, then by its name. Stock at or below zero counts as out, so a negative quantity does
 * too. The searched text joins name, SKU and barcode, leaving out those that are absent.
 */
function readItem(row: unknown) {
  const item = fieldsOf(row);
  const text = (name: string) => String(item[name] ?? '');
  const stock = movementQuantity(item.stock_qty);
  return {
    id: text('id') || text('sku') || text('name'),
    name: text('name'),
    code: text('sku') || text('barcode'),
    image: text('image'),
    categoryId: text('category_id'),
    category: text('category_name'),
    stock,
    least: movementQuantity(item.min_stock ?? '0'),
    unit: text('unit') || USUAL_UNIT,
    price: text('selling_price'),
    isOut: compareStockQuantities(stock, '0') <= 0,
    searched: searchedText([item.name, item.sku, item.barcode].filter(Boolean).join(' ')),
  };
}
