/*
 * Draws the four restaurant pages, which share one frame: a head, the tabs, perhaps filters, and a
 * list of cards. A page reads the permissions first, then describes its list to openList, and
 * loads it last. Answers go through a reader into rows, rows through cardOf into cards, and the
 * act named on a button picks the handler in actions. Handlers open dialogs and pass on reload or
 * load of the same list, so that what was saved can show up. Orders and kitchen are one page in
 * two forms, joined there by the orders kept on this device.
 */
import { type Actions, actionButton, rowAction, serveActions } from '../components/actions.ts';
import type { Identified } from '../components/draw-rows.ts';
import { filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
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
import { fmt, html, isOffline, safeHtml } from '../core.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { listen } from '../shared/events.ts';
import { isHostedAccess } from '../shared/offline-access.ts';
import type { PageFunction } from '../shared/page.ts';
import { KITCHEN_STEPS, ORDER_STATUSES } from '../shared/restaurant-orders.ts';
import { watchCancelled } from './restaurant/cancelled-orders.ts';
import { mountKeptOrders } from './restaurant/kept-orders.ts';
import { openNewOrder } from './restaurant/order-form.ts';
import { openStep, STEPS, stepsFor } from './restaurant/order-step.ts';
import { openOrder, openPayment } from './restaurant/order-view.ts';
import {
  namesTable,
  type OrderRow,
  readMenu,
  readOrders,
  readTables,
  seatOf,
  stateBadge,
  stateWord,
} from './restaurant/rows.ts';
import { archiveSource, openNewMenuItem, openNewPrice, openNewTable } from './restaurant/sources.ts';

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
  // The handlers speak of tables before it has its value. That works because they run on a click,
  // long after openList has returned.
  const tables: Register = openList(page, '/tables', {
    read: readTables,
    empty: ['No tables yet', 'Orders can name a table once it is here. Takeaway needs none.'],
    cardOf: ({ name, active, order_id: order, seats }) => ({
      title: name,
      lines: [
        [stateOfTable(active, order), inMarkup([seats === 1 ? '{count} seat' : '{count} seats', { count: seats }])],
      ],
      // What guests sit at stays.
      buttons: order
        ? namedAction('open', 'Open restaurant order', name)
        : archiveButton(active && may('table.manage'), 'Archive table', name),
    }),
    actions: {
      // The open button is drawn only for a table with an order, so the empty text merely
      // satisfies the type.
      open: ({ order_id: order }) => openOrder(page, order ?? '', may, tables.reload),
      archive: (table) => archiveSource(page, '/tables', table, tables.reload),
    },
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
    empty: ['The menu is empty', 'Add each dish at its price. Orders can be taken then.'],
    // An archived item keeps its card and price but gets no buttons, since isOffered is false for
    // it.
    cardOf: ({ name, active, unit_minor, currency }) => ({
      title: name,
      lines: [[active ? badge('Active', 'ok') : ARCHIVED, minorMoney(unit_minor, currency)]],
      buttons: menuButtons(active && may('menu.manage'), name),
    }),
    actions: {
      price: (item) => openNewPrice(page, item, menu.reload),
      archive: (item) => archiveSource(page, '/menu', item, menu.reload),
    },
    ...(!isOffline() && {
      add: ['Add restaurant menu item', may('menu.manage') && (() => openNewMenuItem(page, menu.load))],
    }),
  });
  await menu.load();
}, fromServer);

export const restaurantOrdersPage = ordersPage('/orders');
export const restaurantKitchenPage = ordersPage('/kitchen');

/**
 * isKitchen decides which steps a card offers, and whether there are payment, filters and an add
 * button.
 */
function ordersPage(path: '/orders' | '/kitchen'): PageFunction {
  const isKitchen = path === '/kitchen';
  return definePage(async (page) => {
    const may = await readPermissions(page);
    // The connection is looked at on the click, not when the page is drawn, so the same button
    // goes on working after it changes.
    const add = () => (isOffline() ? kept.open() : openNewOrder(page, orders.load));
    // Takes the first step that this person may do and that belongs to this page: kitchen steps in
    // the kitchen, the others among the orders. Cancelling is passed over, so it does not become
    // the main button of a card.
    const stepOf = (order: OrderRow) =>
      stepsFor(order, may).find((step) => step !== 'cancelled' && KITCHEN_STEPS.has(step) === isKitchen);
    const mayPay = ({ status }: OrderRow) => !isKitchen && !isOffline() && status === 'served' && may('pos.use');
    // Stays undefined on the orders page. In the kitchen it is set before the first load, so that
    // the first list is already what later ones are compared with.
    let watch: ((orders: readonly OrderRow[]) => void) | undefined;
    const orders: Register = openList(page, path, {
      read(answer) {
        const rows = readOrders(answer);
        watch?.(rows);
        return rows;
      },
      empty: isKitchen
        ? ['Nothing to cook', 'An order is here as soon as somebody sends it to the kitchen.']
        : ['No orders yet', 'Take the first one with the button above.'],
      // Without a connection neither step nor payment is offered. A button that doesn't apply is
      // false or undefined and is filtered out before the join, which would print "false"
      // otherwise.
      cardOf(order) {
        const { title, status, billing_status: sale, table_name: table, created_at: taken, terms } = order;
        const step = isOffline() ? undefined : stepOf(order);
        return {
          title,
          lines: [
            [
              namesTable(title, table) ? '' : seatOf(table),
              (isOfToday(taken) ? fmt.time : fmt.moment)(taken),
              stateBadge(status, sale),
            ],
            ...(terms ?? []).map(({ name, quantity, preparation_note: note }) => [`${quantity} × ${name}`, note]),
          ],
          buttons: [
            mayPay(order) && namedAction('pay', 'Take payment', title),
            step && namedAction('step', STEPS[step] ?? step, title),
            namedAction('open', 'Open restaurant order', title),
          ]
            .filter(Boolean)
            .join(''),
        };
      },
      actions: {
        // With hosted access the last argument is left out, as orders can't be kept on the device
        // there.
        open: ({ id }) => openOrder(page, id, may, orders.reload, isHostedAccess() ? undefined : kept.open),
        pay: ({ id }) => openPayment(page, id, may, orders.reload),
        // The step is worked out again from the row that was clicked, by the same rule that
        // labelled its button. If none is left, nothing opens.
        step(order) {
          const step = stepOf(order);
          return step && openStep({ page, order, saved: orders.reload }, step);
        },
      },
      ...(!isKitchen && {
        // Waiters need those of now, near the top of their phone.
        filters: may('invoice.view') ? orderFilters() : '',
        add: [newOrderLabel(), may('order.create') && add],
      }),
    });
    // Must stand after openList, which puts the tabs into the page, and before orders.load. The
    // add and open handlers use kept, but only once somebody clicks.
    const kept = mountKeptOrders(page, part(page.root, '.tabs'), { isKitchen, may, changed: orders.reload });
    if (isKitchen) watch = watchCancelled(page, part(page.root, '.tabs'));
    // The kitchen has no add button, so this is null there.
    const addLabel = page.root.querySelector('[data-act="add"] > span');
    for (const event of ['online', 'offline', 'zarlen:server-reached'] as const) {
      // The label depends on the connection and has to follow it. The signal of the page ends
      // these listeners together with the page.
      listen(window, event, () => tell(addLabel, newOrderLabel()), { signal: page.signal });
    }
    await orders.load();
  }, fromServer);
}

const orderFilters = () =>
  filterBar(
    searchField('Search orders', 'Search table or order…'),
    filterChoice('status', 'Order status', [
      ['', 'All statuses'],
      ...ORDER_STATUSES.map((status) => [status, stateWord(status)] as const),
    ]),
  );

/** An order of yesterday that nobody has paid must not look like one of now. */
const isOfToday = (moment: string | null | undefined) => !!moment && fiscalToday(Date.parse(moment)) === fiscalToday();

/**
 * Hosted access keeps the usual label even when offline, since it has no orders on the device.
 */
const newOrderLabel = () => (isOffline() && !isHostedAccess() ? 'New order on this device' : 'New restaurant order');

interface ListParts<Row extends Identified> {
  /** Markup of what finds one among years of others. */
  readonly filters?: string;
  read(answer: unknown): readonly Row[];
  /** What is said where there is nothing, and what to do then. */
  readonly empty: readonly [title: string, hint: string];
  cardOf(row: Row): RecordCard;
  /**
   * A handler gets the row of the card whose button was clicked.
   */
  readonly actions: Actions<Row>;
  /** The button that adds a record, and what it does for those who may. */
  readonly add?: readonly [label: string, open: false | (() => unknown)];
}

/** The list that a page of the restaurant consists of, below the ways to the others. */
function openList<Row extends Identified>(
  page: Page,
  path: Path,
  { filters = '', read, empty, cardOf, actions, add }: ListParts<Row>,
) {
  const { root } = page;
  // Without add there is no button. With false in place of a function the button is drawn but
  // switched off, and no handler is registered for it below.
  const [label = '', open = false] = add ?? [];
  const addButton = add && actionButton('add', label, { icon: 'plus', isMain: true, isOff: !open });
  // Replaces what the root held, so whatever is looked up or inserted in it has to come
  // afterwards.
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
  // Puts the filters between the tabs and the list. They stay outside the host, which belongs to
  // the register.
  host.insertAdjacentHTML('beforebegin', filters);
  // Filters left empty are dropped: "All statuses" has the value '' and asks for nothing, while
  // served gives ?status=served. asked gets its value further down, so this must not run before
  // openList is through; the pages load only after that.
  const wanted = () => {
    const given = Object.entries(asked?.() ?? {}).filter(([, value]) => value !== '');
    return given.length > 0 ? `?${new URLSearchParams(given)}` : '';
  };
  const list: Register = openRegister(page, host, {
    // The filters are read anew for each page of the list, so turning pages keeps them.
    read: (number) => readListPage(page, path + wanted(), number, read),
    draw: recordCards(cardOf).draw,
    // An empty list under a filter needs other advice than one that has no records yet.
    empty() {
      const [title, hint] = wanted() ? ['No such orders', 'Try another word or status.'] : empty;
      return { icon: 'box', title, hint };
    },
    failure: unavailable('box', 'Restaurant data is unavailable.'),
    actions,
  });
  // Looks for a form in the root, so markup given as filters has to contain one. A change loads
  // the list again.
  const asked = filters ? watchFilters(part(root, 'form'), list.load) : undefined;
  serveActions(page, root, { refresh: list.reload, ...(open && { add: open }) });
  return list;
}

/**
 * The tabs follow the order of TITLES. openList looks for aria-current to scroll to it, so exactly
 * one tab must carry it.
 */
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

/**
 * Archived goes before occupied: an archived table that still has an order says Archived, yet its
 * card keeps the button that opens the order.
 */
function stateOfTable(isActive: boolean, order: unknown) {
  if (!isActive) return ARCHIVED;
  return order ? badge('Occupied', 'warn') : badge('Available', 'ok');
}

const menuButtons = (isOffered: boolean, name: string) =>
  isOffered && !isOffline()
    ? namedAction('price', 'Change price', name) + namedAction('archive', 'Archive menu item', name)
    : '';

/** Nothing can be archived without a connection. */
const archiveButton = (isOffered: boolean, label: string, name: string) =>
  isOffered && !isOffline() ? namedAction('archive', label, name) : '';

/**
 * Cards repeat the same labels, so the hint adds whose button it is: "Take payment: Table 4". The
 * name is filled in as a value, which keeps the phrase the same for every card.
 */
const namedAction = (act: string, label: string, name: string) =>
  rowAction(act, label, { hint: [`${label}: {name}`, { name }] });
