/*
 * Lists the stock on hand by product and location, page by page. The register asks for a page, the
 * filter text and page number go to the server, and the answer's rows pass through readRow before
 * the table draws them. The filter is read anew at each request, so the caller need only change
 * what filters() returns.
 */
import type { Filters } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { fmt } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { movementQuantity } from '../../services/inventory-values.ts';
import { pagedList } from '../../services/response-validators.ts';

type Holding = ReturnType<typeof readRow>;

const PAGE_SIZE = '50';

/** How much of each product lies where. */
export const stockByLocation = (page: Page, host: HTMLElement, filters: () => Filters): Register =>
  openRegister(page, host, {
    async read(number) {
      const asked = new URLSearchParams({ q: filters().q ?? '', page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`/stock/by-location?${asked}`), 'GET /stock/by-location', readRow);
    },
    draw: table.draw,
    // Tells a search without a match apart from a list that is really empty, since the hint to
    // clear the filters helps only in the first case.
    empty: () =>
      filters().q
        ? { icon: 'box', title: 'No products found', hint: 'Try clearing the filters' }
        : { icon: 'box', title: 'No stock on hand anywhere yet.' },
    failure: unavailable('box', 'Stock by location unavailable'),
  });

/**
 * Declared below its use: stockByLocation looks at table when it is called, by which time the
 * module has finished loading.
 */
const table = recordTable<Holding>('Stock by location', [
  { title: 'Product', cell: ({ name }) => name, below: { title: 'Item code', cell: ({ sku }) => sku } },
  { title: 'Location', cell: ({ location }) => location },
  { title: 'On hand', cell: ({ quantity }) => quantity, isFigure: true },
  { title: 'Value', cell: ({ value }) => fmt.money(value), isFigure: true },
]);

/**
 * One product can lie in several warehouses, so neither id alone would tell the rows apart:
 * product 7 in warehouse 2 becomes "7:2".
 */
function readRow(row: unknown) {
  const { product_id, warehouse_id, name, sku, location, qty, value } = fieldsOf(row);
  return {
    id: `${product_id}:${warehouse_id}`,
    name: String(name),
    sku: String(sku ?? ''),
    location: String(location ?? '—'),
    quantity: movementQuantity(qty),
    value: String(value),
  };
}
