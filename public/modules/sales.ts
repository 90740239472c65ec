/*
 * Draws the sales desk: a page head, a row of tabs, a filter bar and, below them, one list at a
 * time. Opening a tab puts a fresh card into `[data-list]` and builds that tab's register in it,
 * which reads the filters and writes its count through the `desk` object lent to it. The variable
 * `list` is what the parts share: the filters and the callbacks of the dialogs go through it, so
 * they reach the tab that is open at that moment. Records named in the address are opened last,
 * over the list.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { dateRange, filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import type { Register } from '../components/register.ts';
import { openTabs, tabBar } from '../components/tabs.ts';
import { setHidden } from '../core/attributes.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { tell } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { shellOwnsPage } from '../services/staff/hosted-menu.ts';
import { ORDER_WORDS } from '../shared/order-states.ts';
import { screenLink } from './pos/page.ts';
import { challanList } from './sales/challan-list.ts';
import { openDeliveryChallanDetail } from './sales/challan-view.ts';
import type { Desk } from './sales/desk.ts';
import { invoiceList } from './sales/invoice-list.ts';
import { openInvoice } from './sales/invoice-view.ts';
import { openNewDeliveryChallanModal } from './sales/new-challan.ts';
import { openNewCustomerPOModal } from './sales/new-customer-order.ts';
import { openNewSalesOrderModal } from './sales/new-sales-order.ts';
import { openCustomerPODetail } from './sales/order-detail.ts';
import { customerOrderList, salesOrderList } from './sales/order-list.ts';
import { openSalesOrderDetail } from './sales/sales-order-detail.ts';

/**
 * Each key has to stand in `LISTS` too: for a key that it doesn't find there, `show` falls back to
 * the customer orders.
 */
const TABS = [
  ['cpo', 'Customer Purchase Orders (PO)'],
  ['so', 'Sales Orders'],
  ['invoices', 'Sales Invoices'],
  ['dc', 'Delivery Challans'],
] as const;

/** What most people begin beside the list. */
const mainButton = (tab: string | null) =>
  tab === 'so'
    ? actionButton('new-sales-order', 'New Sales Order', { icon: 'plus', isMain: true, posts: '/sales-orders' })
    : actionButton('new-order', 'New Customer PO', { icon: 'plus', isMain: true, posts: '/customer-pos' });

const LISTS: Readonly<Record<string, (desk: Desk, host: HTMLElement) => Register>> = {
  cpo: customerOrderList,
  so: salesOrderList,
  invoices: invoiceList,
  dc: challanList,
};

/** What an address may name, by its parameter. */
const RECORDS: Readonly<Record<string, (page: Page, id: string, changed: () => unknown) => Promise<void>>> = {
  // The openers below take the callback itself as third argument. `openInvoice` takes options
  // there, so it needs this wrapper.
  id: (page, id, changed) => openInvoice(page, id, { changed }),
  customerOrder: openCustomerPODetail,
  salesOrder: openSalesOrderDetail,
  challan: openDeliveryChallanDetail,
};

/** The paperwork of sales that are not made at the till. */
export const salesPage = definePage(async (page) => {
  // The markup has to be in place before `part` looks for the form and the tabs in it.
  const { root, params } = page;
  root.innerHTML = deskMarkup(params.get('tab'), params.get('q') ?? '', params.get('status') ?? '');

  // Unset until `show` first runs. The callbacks name the variable instead of holding a register,
  // because every change of tab puts another one here.
  let list: Register;
  const desk: Desk = {
    page,
    filters: watchFilters(part(root, 'form'), () => list.load()),
    // A total that came with the list wins over the rows in hand, which may be one page only: with
    // a total of 45 and 30 rows it says 45. One record takes the singular, none takes the plural,
    // and without a list the old text stays.
    tellCount(found, one, many) {
      if (!found) return;
      const count = found.total ?? found.rows.length;
      const about = part(root, '.page-sub');
      // It is shorter than what stood there, and the buttons stay where they are.
      about.style.minHeight = `${about.offsetHeight}px`;
      tell(about, [count === 1 ? one : many, { count: fmt.num(count) }]);
    },
  };
  const show = (tab: string) => {
    const host = element('section', { class: 'card' });
    part(root, '[data-list]').replaceChildren(host);
    // Both choices are hidden for invoices and challans. Those lists name no `state`, so a status
    // still set in a hidden choice doesn't narrow them.
    setHidden(part(root, '[name="status"]'), tab !== 'cpo');
    setHidden(part(root, '[name="so_status"]'), tab !== 'so');
    // This puts a new element in place of the button, so it is looked up afresh each time. The new
    // one must match the same selector, or the next change of tab would look for it in vain.
    part(root, '.page-head .btn--primary').outerHTML = mainButton(tab);
    list = (LISTS[tab] ?? customerOrderList)(desk, host);
    return list.load();
  };

  serveActions(page, root, {
    'new-order': () => openNewCustomerPOModal(page, () => list.reload()),
    'new-sales-order': () => openNewSalesOrderModal(page, () => list.reload()),
    'new-challan': () => openNewDeliveryChallanModal(page, {}, () => list.reload()),
  });
  // The tabs come first, because a record opened below gets a callback that uses `list`.
  await openTabs(part(root, '.tabs'), show);
  for (const [name, open] of Object.entries(RECORDS)) {
    // With `tab=so` and `salesOrder=7` in the address, order 7 opens over the sales orders.
    // Several names open one after another, in the order of `RECORDS`, and the page is asked
    // before each whether it is still active, since the waits leave time to go elsewhere.
    const id = params.get(name);
    // A page that is drawn anew doesn't open it again.
    params.delete(name);
    if (id && page.active()) await open(page, id, () => list.reload());
  }
}, fromServer);

/**
 * The main button drawn here suits the tab named in the address; `show` replaces it when a tab
 * opens.
 */
function deskMarkup(tab: string | null, q: string, state: string): string {
  // The one `status` of the address is offered to both choices, and the empty value in front
  // stands for no restriction.
  const states = (name: string, words: readonly string[]) =>
    filterChoice(name, 'Filter orders by status', [['', 'All Statuses'], ...words], state);
  const head = pageHead({
    title: pageName('salesorders'),
    about: 'Manage purchase orders, partial deliveries, challans, and invoices',
    buttons:
      mainButton(tab) +
      actionButton('new-challan', 'New Delivery Challan', { icon: 'truck', posts: '/delivery-challans' }) +
      // The owner's till is no page of this kind.
      ((!shellOwnsPage() && screenLink('/pos', 'POS / Direct Sale')) || screenLink('/sales/new', 'New Sale')),
  });
  const toolbar = filterBar(
    searchField('Search', 'Search PO #, invoice #, customer, vehicle…', q),
    states('status', ORDER_WORDS.customer_po),
    states('so_status', ORDER_WORDS.sales_order),
    dateRange(),
  );
  return html`${safeHtml(head + tabBar('Sales & Delivery Desk', TABS, tab) + toolbar)}<div data-list></div>`;
}
