/*
 * Makes two list pages from one recipe: work orders and customer assets differ only in the
 * Workspace that each hands over. A page reads the permissions, draws head, search and an empty
 * list, connects them and only then loads. Editors and detail views receive list.reload, so the
 * list follows whatever they change. An id in the page's parameters opens that record once the
 * list has loaded.
 */
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import type { Identified } from '../components/draw-rows.ts';
import { filterBar, searchField, watchFilters } from '../components/filters.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { definePage, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { type Permits, readPermissions } from '../components/permissions.ts';
import { type RecordCard, recordCards } from '../components/record-cards.ts';
import { openRegister, type Register, readListPage, unavailable } from '../components/register.ts';
import { badge } from '../core/badge.ts';
import { part } from '../core/part.ts';
import { html, safeHtml } from '../core.ts';
import { newStaffMember } from './calendar/staff.ts';
import { statusBadge } from './jobs/job-status.ts';
import { formModal } from './parties/party-form.ts';
import { assetEditor } from './workshop/asset-editor.ts';
import { assetDetail } from './workshop/assets.ts';
import { activeBadge, readAssets, readWorkOrders } from './workshop/rows.ts';
import { workDetail } from './workshop/work-detail.ts';
import { workEditor } from './workshop/work-editor.ts';

/**
 * What differs between the pages. Row ties the three functions together: what read returns is what
 * cardOf draws, and the id of such a row is what open receives.
 */
interface Workspace<Row> {
  readonly title: string;
  /**
   * Serves for the list and, with a q parameter added, for the search.
   */
  readonly path: '/job-cards' | '/vehicles';
  /** New work begins here. Customers' assets can be added on both pages. */
  readonly hasOrders?: true;
  read(answer: unknown): readonly Row[];
  cardOf(row: Row): RecordCard;
  /**
   * The view calls changed when something was altered; the page passes list.reload for it.
   */
  open(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void>;
}

/** Customers' vehicles and equipment, and the work on them. Only the invoice of completed work posts anything. */
const workspace = <Row extends Identified>({ title, path, hasOrders, read, cardOf, open }: Workspace<Row>) =>
  definePage(async (page) => {
    const { root } = page;
    const may = await readPermissions(page);
    // Entries that don't apply are false or undefined here and are filtered out before joining, or
    // their names would appear as text in the head. Where there are no orders, adding an asset
    // takes over the icon and the place of the main button.
    const buttons = [
      hasOrders &&
        actionButton('order', 'New workshop work order', { icon: 'plus', isMain: true, isOff: !may('jobcard.create') }),
      actionButton('asset', 'Add customer asset', {
        ...(!hasOrders && { icon: 'plus', isMain: true }),
        isOff: !may('asset.manage', 'customer.view'),
      }),
      hasOrders && may('staff.manage') && actionButton('staff', 'Add staff member'),
      !hasOrders && may('asset.manage', 'customer.edit') && actionButton('customer', 'Add Customer'),
      actionButton('refresh', 'Refresh', { icon: 'refresh' }),
    ];
    const head = pageHead({
      title,
      about: 'Customer asset history, approved estimates and separately reviewed labour/parts billing.',
      buttons: buttons.filter(Boolean).join(''),
    });
    const hint = hasOrders
      ? 'Search registration, customer, work or technician…'
      : 'Search registration, customer or work…';
    const toolbar = filterBar(searchField('Search workshop records', hint));
    root.innerHTML = html`${safeHtml(head)}<div data-offline></div>${safeHtml(toolbar)}<section data-list></section>`;

    // The callbacks refer to list itself and to filters, which is declared further down. That
    // works because they run only after both exist, so nothing may load before watchFilters has
    // returned.
    const list: Register = openRegister(page, part(root, '[data-list]'), {
      read(number) {
        // Filters are read at each request, so paging keeps the current search. A search for "AB
        // 12" asks for /vehicles?q=AB%2012, and an empty one for the bare path.
        const { q } = filters();
        return readListPage(page, q ? `${path}?q=${encodeURIComponent(q)}` : path, number, read);
      },
      draw: recordCards(cardOf).draw,
      empty: () => ({ icon: 'box', title: 'No workshop records on this page.' }),
      failure: unavailable('box', 'Workshop data is unavailable.'),
      actions: { open: ({ id }) => open(page, id, may, list.reload) },
    });
    const filters = watchFilters(part(root, 'form'), list.load);
    // All handlers are registered on both pages; which of them can be reached depends on the
    // buttons drawn above.
    serveActions(page, root, {
      order: () => workEditor(page, may, list.reload),
      asset: () => assetEditor(page, list.reload),
      // Whoever comes for the first time comes with a car.
      customer: () => formModal(page, 'customers', {}, (id) => assetEditor(page, list.reload, id)),
      // Technicians of the orders, also where nobody takes bookings.
      staff: () => newStaffMember(page, list.reload),
      refresh: list.reload,
    });
    showOfflineChanges(page, { 'work order': 'order', 'customer asset': 'asset' }, list.reload);
    await list.load();
    // Taken after the list has loaded, so the opened record lies over a finished page.
    const id = page.params.get('id');
    // A page that is drawn anew doesn't open it again.
    page.params.delete('id');
    // Loading takes time, and the person may have gone elsewhere meanwhile; then nothing is
    // opened.
    if (id && page.active()) await open(page, id, may, list.reload);
  });

export const workshopPage = workspace({
  title: 'Workshop work orders',
  path: '/job-cards',
  hasOrders: true,
  read: readWorkOrders,
  // An order without a technician leaves staff_name empty in the line, as an invoice that isn't
  // void leaves the last place undefined.
  cardOf: ({ title, customer_name, asset_identity, staff_name, status, billing_status }) => ({
    title,
    // Work whose invoice was taken back isn't billed.
    lines: [
      [
        customer_name,
        asset_identity,
        staff_name,
        statusBadge(status),
        billing_status === 'void' ? badge('Reversed', 'danger') : undefined,
      ],
    ],
    buttons: rowAction('open', 'Open work order', { hint: ['Open work order: {name}', { name: title }] }),
  }),
  open: workDetail,
});

export const workshopAssetsPage = workspace({
  title: 'Customer assets',
  path: '/vehicles',
  read: readAssets,
  // Assets have no title of their own, so the identity stands as heading and in the hint of the
  // button.
  cardOf: (asset) => ({
    title: asset.identity,
    lines: [[asset.customer_name, activeBadge(asset)]],
    buttons: rowAction('open', 'Open customer asset', {
      hint: ['Open customer asset: {name}', { name: asset.identity }],
    }),
  }),
  open: assetDetail,
});
