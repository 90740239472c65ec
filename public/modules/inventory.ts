/*
 * Draws the register of products with its filters, paging and actions, or hands over to the stock
 * ledger when the address names one item. The filters, categories and places come first, then the
 * register, which reads the filters each time it fetches rows. Rows come from the server a page at
 * a time, or as a full list that is filtered and cut here, as is also done with the copy on the
 * device when offline. Dialogs for adding, editing and adjusting get the register's reload so that
 * the list follows their changes.
 */
import { actionButton, moreActions, serveActions } from '../components/actions.ts';
import {
  type Filters,
  filterBar,
  filterChoice,
  moreFilters,
  searchField,
  watchFilters,
} from '../components/filters.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { part } from '../core/part.ts';
import { say, tell } from '../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../core.ts';
import { type Fields, fieldsOf } from '../services/answers/answer-reading.ts';
import { unlessOff } from '../services/api/unless-off.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { loadAllFromOfflineStore } from '../services/older/offline-store.ts';
import { validators } from '../services/response-validators.ts';
import { adjustModal } from './inventory/adjust-stock.ts';
import { categoriesModal, readCategories } from './inventory/categories.ts';
import { csvImportModal } from './inventory/csv-import.ts';
import { chosenGoods, type Goods, readGoods } from './inventory/goods.ts';
import { goodsTable, type ShownGoods } from './inventory/goods-table.ts';
import { productChanges } from './inventory/product-changes.ts';
import { productModal } from './inventory/product-editor.ts';
import { profitCalculatorModal } from './inventory/profit-calculator.ts';
import { historyModal } from './inventory/stock-history.ts';
import { stockLedgerPage } from './inventory/stock-ledger.ts';

interface ShownList extends Listed<ShownGoods> {
  readonly total: number;
  /** As this device knows them. */
  readonly isLocal: boolean;
}

const PAGE_SIZE = 25;

/** What the business sells and has in stock. The address may name one item, whose movements are shown then. */
export const inventoryPage = definePage(async (page) => {
  const { root, params } = page;
  const id = params.get('id');
  // Leaves before categories, places or the list are asked for, as none of them is needed there.
  if (id) return stockLedgerPage(page, id);

  const currency = summaryCurrency() ?? '';
  // Both are asked for at once. They must be here before the markup is drawn, since the filters
  // list them as choices.
  const [categories = [], places] = await Promise.all([readCategories(page), readPlaces(page)]);
  root.innerHTML = pageMarkup(params, categories, places);
  const mainPlace = places.length > 1 ? String(places.find((place) => place.is_default)?.name) : undefined;
  const table = goodsTable(currency, categories);
  const count = part(root, '.page-sub');

  // Its functions use filters and reload, which are declared further down. That works because
  // nothing calls them until list.load() runs, after both have been set.
  const list: Register = openRegister<ShownList>(page, part(root, '[data-list]'), {
    async read(number) {
      // Separates the search text and the location from the remaining filters, because those two
      // are treated differently below.
      const { q = '', warehouse = '', ...choice } = filters();
      const isLocal = isOffline();
      // Refused rather than ignored: overall figures would otherwise stand under the name of one
      // location.
      if (isLocal && warehouse) throw new Error('Stock by location needs a connection. Choose all locations instead');
      const place = places.find((one) => String(one.id) === warehouse);
      const show = (goods: readonly Goods[], total: number) => {
        return { rows: goods.map((item) => ({ ...item, place })), total, pageSize: PAGE_SIZE, isLocal };
      };
      const answer = isLocal ? await loadAllFromOfflineStore('products') : await page.get(pathOf(filters(), number));
      // An answer that isn't a list holds one page with a total, already chosen by the server, and
      // is shown as it comes.
      if (!Array.isArray(answer)) {
        const { rows, total } = validators.paginated(answer, 'GET /products');
        return show(readGoods(rows, { isAtPlace: warehouse !== '' }), total);
      }
      // All of them: what was asked for is chosen here.
      const goods = readGoods(answer, { isAtPlace: warehouse !== '' });
      // Offline the search text is applied here. Online it went out with the request, so only the
      // remaining filters are applied to the full list.
      const found = chosenGoods(goods, isLocal ? { ...choice, q } : choice, currency);
      // Pages count from one: page 3 takes the items from index 50 up to, but not including, 75.
      // The total is that of all matches, not of the slice.
      return show(found.slice((number - 1) * PAGE_SIZE, number * PAGE_SIZE), found.length);
    },
    draw: table.draw,
    empty() {
      const { q, stock } = filters();
      // Only the search and the stock level count as reasons for an empty list here; with neither
      // set, the hint is to add a product.
      const hint = q || stock ? 'Try clearing the filters' : 'Add your first product to get started';
      return { icon: 'box', title: 'No products found', hint };
    },
    failure(place, error, retry) {
      // The line under the title would otherwise keep its loading text or an old count.
      tell(count, 'Inventory unavailable');
      unavailable('box', 'Inventory unavailable')(place, error, retry);
    },
    about(found) {
      // With nothing found to tell of, the line keeps what it says.
      if (!found) return;
      const about = found.total === 1 ? '{count} product' : '{count} products';
      tell(count, [found.isLocal ? `${about} (LOCAL)` : about, { count: fmt.num(found.total) }]);
    },
    actions: {
      edit: ({ id, record }) => productModal(page, { ...record, id }, reload),
      adjust: ({ id, name }) => adjustModal(page, { id, name, place: mainPlace }, reload),
      history: ({ id }) => historyModal(page, id),
      ...productChanges(page, () => reload()),
    },
  });
  // Set only after the register exists. The edit and adjust actions look it up when they are used,
  // but productChanges is called while the register is being built. It therefore gets an arrow
  // function: naming reload directly there would throw.
  const { reload } = list;
  let asked = '';
  const filters = watchFilters(part(root, 'form'), () => {
    // Compares the filters without the sort order. Changing just the order calls reload; a change
    // to any other filter calls load.
    const before = asked;
    asked = withoutOrder(filters());
    // Another order is no other question.
    return asked === before ? list.reload() : list.load();
  });
  // The starting point for that comparison. Left empty, the first change of order would pass for a
  // new question.
  asked = withoutOrder(filters());

  serveActions(page, root, {
    add: () => productModal(page, null, reload),
    // Redraws the whole page instead of the rows, since the category filter is part of the page's
    // markup.
    categories: () => categoriesModal(page, page.redraw),
    calculator: () => profitCalculatorModal(page),
    import: () => csvImportModal(page, reload),
  });
  await list.load();
  // Read after the first load, so a dialog opens over a filled list. Both parameters are removed
  // even though one dialog at most opens, and new comes before import when the address has both.
  const isNew = params.has('new');
  // A page that is drawn anew doesn't open it again.
  params.delete('new');
  const isImport = params.get('action') === 'import';
  params.delete('action');
  // The person may have left the page while the list was loading; no dialog is opened then.
  if (isNew && page.active()) await productModal(page, null, reload);
  else if (isImport && page.active()) csvImportModal(page, reload);
}, fromServer);

async function readPlaces(page: Page): Promise<Fields[]> {
  // When unlessOff yields nothing, an empty list takes its place: the page still works, with no
  // locations to choose from.
  const answer = (await unlessOff(page.get('/warehouses'))) ?? [];
  return validators.array(answer, 'GET /warehouses').map(fieldsOf);
}

/** Servers that give no pages of goods answer with all of them. */
function pathOf({ q = '', warehouse, status, ...choice }: Filters, page: number): string {
  // The search text and all are sent even when q is empty. Only the status active asks with all=0;
  // archived, all and a missing status ask with 1.
  const asked = new URLSearchParams({ q, all: status === 'active' ? '0' : '1' });
  const more = { location: warehouse, status, ...choice, page: String(page), pageSize: String(PAGE_SIZE) };
  // Filters without a value are left out. Searching active goods for tea on page 2 gives
  // /products?q=tea&all=0&status=active&page=2&pageSize=25.
  for (const [name, value] of Object.entries(more)) if (value) asked.set(name, value);
  return `/products?${asked}`;
}

/**
 * Turned into text so that two sets of filters can be compared by content; as objects they would
 * differ each time.
 */
const withoutOrder = ({ sort: _, ...question }: Filters) => JSON.stringify(question);

/**
 * Search, stock level, category and location are filled in from the address, so a link can open
 * the list already filtered. Status and order aren't taken from it.
 */
function pageMarkup(params: Page['params'], categories: readonly Fields[], places: readonly Fields[]): string {
  const asked = (name: string) => params.get(name) ?? '';
  const head = pageHead({
    title: pageName('inventoryregister'),
    about: 'Loading…',
    buttons:
      actionButton('add', 'Add Product', { icon: 'plus', isMain: true, posts: '/products' }) +
      actionButton('import', 'Import CSV', { icon: 'upload', posts: '/products' }) +
      moreActions(
        actionButton('categories', 'Categories', { icon: 'tag', posts: '/categories' }),
        actionButton('calculator', 'Profit Calculator', { icon: 'scale' }),
      ),
  });
  const toolbar = filterBar(
    searchField('Search', 'Search by name, item code, barcode, brand…', asked('q')),
    filterChoice('stock', 'Stock level', STOCK_LEVELS, asked('stock')),
    moreFilters(
      nameFilter('category', 'Category', 'All categories', categories, asked('category')),
      nameFilter('warehouse', 'Location', 'All locations', places, asked('warehouse')),
      filterChoice('status', 'Status', STATES),
      filterChoice('sort', 'Sort', ORDERS),
    ),
  );
  return html`${safeHtml(head + toolbar)}<section class="card goods-list" data-list></section>`;
}

/**
 * The empty value stands for no filter, and pathOf leaves it out of the request.
 */
const STOCK_LEVELS = [
  ['', 'All stock levels'],
  ['low', 'Low stock'],
  ['out', 'Out of stock'],
  ['uncosted', 'Sold, cost not known'],
] as const;
const STATES = [
  ['active', 'Active'],
  ['archived', 'Archived'],
  ['all', 'All'],
] as const;
const ORDERS = [
  ['name', 'Sort: Name'],
  ['selling_price', 'Sort: Price'],
  ['stock_qty', 'Sort: Stock'],
  ['created_at', 'Sort: Newest'],
] as const;

/** A filter by records that the business has named itself. */
function nameFilter(name: string, label: string, all: string, records: readonly Fields[], chosen: string): string {
  const options = records.map(({ id, name: called, code }) => {
    // Ids are compared as text because the chosen one comes from the address, where a 7 is the
    // string "7".
    const isChosen = safeHtml(String(id) === chosen ? 'selected' : '');
    // A record with a code shows it in brackets, so Main with code W1 reads "Main (W1)". Such
    // names are marked as not to be translated, unlike the option for all.
    const text = code ? `${called} (${code})` : String(called);
    return html`<option value="${String(id)}" data-no-i18n ${isChosen}>${text}</option>`;
  });
  return html`<select name="${name}" aria-label="${label}">
    <option value="" data-i18n="${all}">${say(all)}</option>${safeHtml(options.join(''))}</select>`;
}
