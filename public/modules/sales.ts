import { actionButton, serveActions } from '../components/actions.ts';
import { dateRange, filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import type { Register } from '../components/register.ts';
import { tabBar, watchTabs } from '../components/tabs.ts';
import { setHidden } from '../core/attributes.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { inMarkup, tell } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import type { Desk } from './sales/desk.ts';
import { openInvoice, openNewCustomerPOModal, openNewDeliveryChallanModal } from './sales/hand-offs.ts';
import { invoiceList } from './sales/invoice-list.ts';
import { orderList } from './sales/order-list.ts';
import { ORDER_STATES } from './sales/order-states.ts';

const TABS = [
  ['cpo', 'Customer Purchase Orders (PO)'],
  ['invoices', 'Sales Invoices'],
] as const;

const LISTS: Readonly<Record<string, (desk: Desk, host: HTMLElement) => Register>> = {
  cpo: orderList,
  invoices: invoiceList,
};

/** The paperwork of sales that are not made at the till. */
export const salesPage = definePage(async (page) => {
  const { root, params } = page;
  const asked = params.get('tab') ?? '';
  const first = Object.hasOwn(LISTS, asked) ? asked : 'cpo';
  root.innerHTML = deskMarkup(first, params.get('q') ?? '');

  let list: Register;
  const desk: Desk = {
    page,
    filters: watchFilters(part(root, 'form'), () => list.load()),
    tellCount(found, one, many) {
      if (!found) return;
      const count = found.total ?? found.rows.length;
      tell(part(root, '.page-sub'), [count === 1 ? one : many, { count: fmt.num(count) }]);
    },
  };
  const show = (tab: string) => {
    const host = element('section', { class: 'card' });
    part(root, '[data-list]').replaceChildren(host);
    setHidden(part(root, '[name="status"]'), tab !== 'cpo');
    list = (LISTS[tab] ?? orderList)(desk, host);
    return list.load();
  };

  watchTabs(part(root, '.tabs'), show);
  serveActions(page, root, {
    'new-order': () => openNewCustomerPOModal(page, '', () => list.reload()),
    'new-challan': () => openNewDeliveryChallanModal(page, '', () => list.reload()),
  });
  await show(first);
  const id = params.get('id');
  if (id && page.active()) await openInvoice(page, id, () => list.reload());
}, fromServer);

function deskMarkup(tab: string, q: string): string {
  const head = pageHead({
    title: 'Sales & Delivery Desk',
    about: 'Manage purchase orders, partial deliveries, challans, and invoices',
    buttons:
      actionButton('new-order', 'New Customer PO', { icon: 'plus', isMain: true }) +
      actionButton('new-challan', 'New Delivery Challan', { icon: 'truck' }) +
      html`<a class="btn" href="#/sales/new">${inMarkup('POS / Direct Sale')}</a>`,
  });
  const toolbar = filterBar(
    searchField('Search', 'Search PO #, invoice #, customer, vehicle…', q),
    filterChoice('status', 'Filter orders by status', [
      ['', 'All Statuses'],
      ...ORDER_STATES.map((state) => [state, state] as const),
    ]),
    dateRange(),
  );
  return html`${safeHtml(head + tabBar('Sales & Delivery Desk', TABS, tab) + toolbar)}<div data-list></div>`;
}
