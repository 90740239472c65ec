import { type Actions, actionButton, rowAction, serveActions } from '../components/actions.ts';
import type { Identified } from '../components/draw-rows.ts';
import { keepFresh } from '../components/keep-fresh.ts';
import { minorMoney } from '../components/operations/amounts.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { readPermissions } from '../components/permissions.ts';
import { type RecordCard, recordCards } from '../components/record-cards.ts';
import { openRegister, type Register, readListPage, unavailable } from '../components/register.ts';
import { badge } from '../core/badge.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { inMarkup, tell } from '../core/phrases.ts';
import { html, isOffline, safeHtml } from '../core.ts';
import { listen } from '../shared/events.ts';
import { isHostedAccess } from '../shared/offline-access.ts';
import type { PageFunction } from '../shared/page.ts';
import { mountKeptOrders } from './restaurant/kept-orders.ts';
import { openNewOrder } from './restaurant/order-form.ts';
import { openOrder } from './restaurant/order-view.ts';
import { readMenu, readOrders, readTables, seatOf, stateBadge } from './restaurant/rows.ts';
import { archiveSource, openNewMenuItem, openNewTable } from './restaurant/sources.ts';

/** Tables and menu, what guests order, and what the kitchen makes of it. Only payment posts anything. */

const TITLES = {
  '/tables': 'Restaurant tables',
  '/menu': 'Restaurant menu',
  '/orders': 'Restaurant orders',
  '/kitchen': 'Kitchen',
} as const;
type Path = keyof typeof TITLES;

export const restaurantTablesPage = definePage(async (page) => {
  const may = await readPermissions(page);
  const tables: Register = openList(page, '/tables', {
    read: readTables,
    cardOf: ({ name, active, order_id, seats }) => ({
      title: name,
      lines: [[stateOfTable(active, order_id), inMarkup(['{count} seats', { count: seats }])]],
      buttons: archiveButton(active && may('table.manage'), 'Archive table', name),
    }),
    actions: { archive: (table) => archiveSource(page, '/tables', table, tables.reload) },
    ...(!isOffline() && {
      add: ['Add restaurant table', may('table.manage') && (() => openNewTable(page, tables.load))],
    }),
  });
  await tables.load();
}, fromServer);

export const restaurantMenuPage = definePage(async (page) => {
  const may = await readPermissions(page);
  const menu: Register = openList(page, '/menu', {
    read: readMenu,
    cardOf: ({ name, active, unit_minor, currency }) => ({
      title: name,
      lines: [[active ? badge('Active', 'ok') : ARCHIVED, minorMoney(unit_minor, currency)]],
      buttons: archiveButton(active && may('menu.manage'), 'Archive menu item', name),
    }),
    actions: { archive: (item) => archiveSource(page, '/menu', item, menu.reload) },
    ...(!isOffline() && {
      add: ['Add restaurant menu item', may('menu.manage') && (() => openNewMenuItem(page, menu.load))],
    }),
  });
  await menu.load();
}, fromServer);

export const restaurantOrdersPage = ordersPage('/orders');
export const restaurantKitchenPage = ordersPage('/kitchen');

function ordersPage(path: '/orders' | '/kitchen'): PageFunction {
  return definePage(async (page) => {
    const may = await readPermissions(page);
    const add = () => (isOffline() ? kept.open() : openNewOrder(page, orders.load));
    const orders: Register = openList(page, path, {
      read: readOrders,
      cardOf: ({ title, status, table_name }) => ({
        title,
        lines: [[seatOf(table_name), stateBadge(status)]],
        buttons: rowAction('open', 'Open restaurant order', {
          hint: ['Open restaurant order: {name}', { name: title }],
        }),
      }),
      actions: { open: ({ id }) => openOrder(page, id, may, orders.reload) },
      ...(path === '/orders' && {
        add: [newOrderLabel(), may('order.create') && add],
      }),
    });
    const kept = mountKeptOrders(page, part(page.root, '.tabs'), {
      isKitchen: path === '/kitchen',
      may,
      changed: orders.reload,
    });
    const addLabel = page.root.querySelector('[data-act="add"] > span');
    for (const event of ['online', 'offline', 'zarlen:server-reached'] as const) {
      listen(window, event, () => tell(addLabel, newOrderLabel()), { signal: page.signal });
    }
    await orders.load();
    // Waiters and the kitchen see what the others do without touching the screen.
    keepFresh(page, () => isOffline() || orders.reload());
  }, fromServer);
}

const newOrderLabel = () => (isOffline() && !isHostedAccess() ? 'New order on this device' : 'New restaurant order');

interface ListParts<Row extends Identified> {
  read(answer: unknown): readonly Row[];
  cardOf(row: Row): RecordCard;
  readonly actions: Actions<Row>;
  /** The button that adds a record, and what it does for those who may. */
  readonly add?: readonly [label: string, open: false | (() => unknown)];
}

/** The list that a page of the restaurant consists of, below the ways to the others. */
function openList<Row extends Identified>(page: Page, path: Path, { read, cardOf, actions, add }: ListParts<Row>) {
  const { root } = page;
  const [label = '', open = false] = add ?? [];
  const addButton = add && actionButton('add', label, { icon: 'plus', isMain: true, isOff: !open });
  root.innerHTML =
    pageHead({
      title: TITLES[path],
      about: 'Saved menu prices, kitchen preparation and reviewed till checkout.',
      buttons: `${addButton ?? ''}${actionButton('refresh', 'Refresh', { icon: 'refresh' })}`,
    }) + waysMarkup(path);
  // On a phone the ways are wider than the screen.
  part(root, '[aria-current]').scrollIntoView({ block: 'nearest', inline: 'center' });
  const host = element('section', {});
  root.append(host);
  const list: Register = openRegister(page, host, {
    read: (number) => readListPage(page, path, number, read),
    draw: recordCards(cardOf).draw,
    empty: () => ({ icon: 'box', title: 'No restaurant records on this page.' }),
    failure: unavailable('box', 'Restaurant data is unavailable.'),
    actions,
  });
  serveActions(page, root, { refresh: list.reload, ...(open && { add: open }) });
  return list;
}

const waysMarkup = (here: Path) =>
  html`<nav class="tabs" aria-label="Restaurant workspaces">
    ${safeHtml(
      Object.entries(TITLES)
        .map(([path, title]) => {
          const mark = safeHtml(path === here ? 'aria-current="page"' : '');
          return html`<a class="tab-btn ${path === here ? 'on' : ''}" href="#${path}" ${mark}>${inMarkup(title)}</a>`;
        })
        .join(''),
    )}
  </nav>`;

const ARCHIVED = badge('Archived');

function stateOfTable(isActive: boolean, order: unknown) {
  if (!isActive) return ARCHIVED;
  return order ? badge('Occupied', 'warn') : badge('Available', 'ok');
}

/** Nothing can be archived without a connection. */
const archiveButton = (isOffered: boolean, label: string, name: string) =>
  isOffered && !isOffline() ? rowAction('archive', label, { hint: [`${label}: {name}`, { name }] }) : '';
