/*
 * Shows the restaurant orders that the device keeps and offers the actions that move, pay, send or
 * drop them. The functions inside mountKeptOrders share the last orders read, the notice and a
 * draw counter. A draw reads the stored orders, has them turned into markup and swaps this in if
 * it differs. Button handlers find their order in that shared list and end in a new draw, while an
 * upload replays the queue, makes a notice of its counts and draws too. Window events also redraw
 * while the page is active.
 */
import { actionButton, rowAction, serveActions } from '../../components/actions.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { element } from '../../core/element.ts';
import { keepingFocus } from '../../core/keep-focus.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText } from '../../services/answers/answer-reading.ts';
import {
  countUnreadableOrders,
  forgetOfflineOrder,
  listOfflineOrders,
  moveOfflineOrder,
  type OfflineRestaurantOrder,
  replayOfflineOrders,
  retryOfflineOrder,
  storageMode,
} from '../../services/offline/restaurant-offline-orders.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { listen, type ReplayCounts } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { isOrderStatus, KITCHEN_STEPS, nextStatuses, type OrderStatus } from '../../shared/restaurant-orders.ts';
import { openCashierSession } from '../pos/cashier-session.ts';
import { NOT_HERE, openNewKeptOrder } from './kept-order-form.ts';
import { openKeptPayment } from './kept-payment.ts';
import { needsTable, openKeptSeat } from './kept-seat.ts';
import type { Guests } from './order-fields.ts';
import { namesTable, seatOf, stateBadge } from './rows.ts';

interface KeptOrdersOptions {
  /**
   * In the kitchen only kitchen steps are offered; taking payment, choosing a table and ordering
   * more are left out.
   */
  readonly isKitchen: boolean;
  /**
   * Asked while the buttons are built, for kitchen.update, order.create and pos.use. A refusal
   * takes away a button, not the row.
   */
  readonly may: Permits;
  /** The server has more orders than the page shows. */
  changed(): unknown;
}

interface KeptOrders {
  /** Takes an order that the device keeps, maybe another one of guests who have ordered already. */
  open(guests?: Guests): Promise<void>;
}

/**
 * Adds the list "Orders kept on this device" below something: taken, cooked and paid without a connection, and what becomes of them when it
 * returns. What is there to be sent is sent at once.
 */
export function mountKeptOrders(
  page: Page,
  above: Element,
  { isKitchen, may, changed }: KeptOrdersOptions,
): KeptOrders {
  // Starts hidden, and draw reveals it once there is something to tell.
  const host = element('section', { class: 'card offline-changes', hidden: '' });
  above.after(host);
  // The full list of the last successful read, including orders that the kitchen doesn't show. The
  // button handlers search it, and a failed read leaves it as it was.
  let orders: readonly KeptOrder[] = [];
  let notice: readonly Phrase[] = [];
  // Number of the latest draw. Each draw compares its own number with it after reading, so a slow
  // older read can't cover a newer one: if draws 1 and 2 overlap and 2 ends first, 1 finds 2 here
  // and returns.
  let newest = 0;

  // Outside the kitchen every order is shown. The kitchen sees those at sent, preparing or ready,
  // and none that are uploaded already.
  const isShown = ({ state, status }: KeptOrder) =>
    !isKitchen || (state !== 'done' && ['sent', 'preparing', 'ready'].includes(status));

  // Builds the markup in a detached element, so the section keeps its old content until both reads
  // have ended. An error is drawn in place of the list instead of being thrown.
  async function draw(): Promise<void> {
    newest += 1;
    const own = newest;
    const next = element('div', {});
    try {
      const [kept, unreadable] = await Promise.all([listOfflineOrders(), countUnreadableOrders()]);
      if (own !== newest) return;
      orders = kept.map((order) => ({ ...order, id: order.local_id }));
      fill(next, orders.filter(isShown), unreadable);
    } catch (error) {
      if (own !== newest) return;
      next.innerHTML = html`<p role="alert">${inMarkup(CANT_READ)} ${inMarkup(reasonOf(error))}</p>`;
    }
    // What somebody reads or presses stays while nothing has changed.
    host.hidden = !next.hasChildNodes();
    // Moving the nodes empties next, so whether the section is hidden has to be decided before
    // this.
    if (host.innerHTML !== next.innerHTML) keepingFocus(host, () => host.replaceChildren(...next.childNodes));
  }

  function fill(place: HTMLElement, shown: readonly KeptOrder[], unreadable: number): void {
    const isAway = isOffline();
    // Leaves the place empty, which hides the section. Offline it goes on even without orders, so
    // that somebody can read what is possible without a connection.
    if (shown.length === 0 && !isAway && notice.length === 0 && unreadable === 0) return;
    // Several notes can appear together. With hosted access, offline, with no orders and none
    // unreadable, only NOT_HERE is left.
    const notes: Phrase[] = [
      ...(storageMode() === 'memory' && !isHostedAccess() ? [ONLY_IN_TAB] : []),
      ...(isAway ? [isHostedAccess() ? NOT_HERE : WHILE_OFFLINE] : []),
      ...(unreadable > 0 ? [[UNREADABLE, { count: unreadable }] as const] : []),
      ...(shown.length === 0 && !isHostedAccess() ? ['No orders taken on this device.'] : []),
    ];
    // Looks at all orders and not just the rows shown. One under review doesn't count, as it has
    // its own retry button.
    const waits = !isAway && orders.some(({ state }) => state === 'queued');
    place.innerHTML = html`<div class="card__head">
        <h2>${inMarkup('Orders kept on this device')}</h2>
        ${safeHtml(waits ? actionButton('upload', 'Upload now', { icon: 'upload', isMain: true }) : '')}
      </div>
      ${safeHtml(notes.map((note) => html`<p class="muted">${inMarkup(note)}</p>`).join(''))}
      ${safeHtml(notice.length > 0 ? html`<p role="status">${safeHtml(notice.map((phrase) => html`${inMarkup(phrase)}`).join(' '))}</p>` : '')}
      ${safeHtml(shown.length > 0 ? html`<ul class="offline-changes__list">${safeHtml(shown.map(rowOf).join(''))}</ul>` : '')}`;
  }

  // The id in data-record is the value by which forOrder finds the order again.
  const rowOf = (order: KeptOrder) => html`<li data-record="${order.id}">
    <div class="offline-changes__what">${safeHtml(aboutOrder(order))}</div>
    <div class="row-actions">${safeHtml(buttonsOf(order).join(''))}</div>
  </li>`;

  // Which buttons a row gets depends on its state and the connection. Uploaded orders can be
  // dismissed at any time. Online, an order under review can be seated, retried or given up, and a
  // queued one has no buttons because it only waits for the upload. Offline it is the other way
  // round: a queued order can be moved, paid or followed by another, and one under review has to
  // wait.
  function buttonsOf(order: KeptOrder): string[] {
    const { state, status, settle } = order;
    if (state === 'done') return [rowAction('dismiss', 'Dismiss')];
    const isAway = isOffline();
    if (state === 'review' && !isAway) {
      const maySeat = !isKitchen && needsTable(order);
      return [
        ...(maySeat ? [rowAction('seat', 'Choose table')] : []),
        rowAction('retry', 'Retry upload'),
        rowAction('give-up', 'Dismiss'),
      ];
    }
    if (state === 'review' || !isAway) return [];
    // The comparison splits the steps between the two views: the kitchen keeps those in
    // KITCHEN_STEPS, the other view keeps the rest, and each asks for its own permission.
    const steps = nextStatuses(order).filter(
      (step) => KITCHEN_STEPS.has(step) === isKitchen && may(isKitchen ? 'kitchen.update' : 'order.create'),
    );
    // A further round needs a table and an order that this person can still move, so a takeaway
    // order never offers it.
    const mayOrder = !isKitchen && order.table_id && steps.length > 0;
    // A payment is offered once the order is served, and settle keeps a second one from being
    // taken.
    const mayPay = !isKitchen && status === 'served' && !settle && may('pos.use');
    return [
      ...(mayPay ? [rowAction('pay', 'Take payment')] : []),
      ...(mayOrder ? [rowAction('more', 'Order more')] : []),
      ...steps.map((step) => rowAction(step, STEPS[step] ?? step)),
    ];
  }

  async function upload({ isQuiet = false } = {}): Promise<void> {
    if (isOffline()) return;
    const counts = await replayOfflineOrders();
    // A quiet upload speaks up only if something needs review. With 3 done and 0 for review it
    // says nothing; with 3 done and 1 for review it tells both.
    notice = isQuiet && counts.review === 0 ? [] : noticeOf(counts);
    await draw();
  }

  /** Each acts on the order as it is by then, and what became of it is shown. */
  const forOrder = (act: (order: KeptOrder) => unknown) => async (id: string) => {
    // An id that the latest read no longer holds runs nothing; the notice is cleared and the list
    // drawn again.
    const order = orders.find((one) => one.id === id);
    // Cleared before the action and not after it, because a retry sets a new notice through
    // upload, which the last draw has to show.
    notice = [];
    try {
      if (order) await act(order);
    } finally {
      // Also runs when the action throws, and the error still goes on to the caller.
      await draw();
    }
  };
  // Each key of STEPS becomes a handler under the same name that buttonsOf gives its button. A
  // status that nextStatuses may return needs an entry in STEPS, or its button has no handler.
  const steps = Object.keys(STEPS).filter(isOrderStatus);
  serveActions(page, host, {
    upload: () => upload(),
    dismiss: forOrder(forgetOfflineOrder),
    retry: forOrder(async (order) => {
      const sendAgain = async () => {
        await retryOfflineOrder(order);
        await upload();
      };
      // A payment waits for the till into which it goes.
      const isTillOpen = !order.settle || isIdentityText(fieldsOf(await page.get('/cashier-sessions/current')).id);
      // Only an order with a payment asks the server for the current cashier session; any other
      // counts as ready and goes out at once. If the answer has no usable id, sendAgain is handed
      // to the cashier session dialog.
      await (isTillOpen ? sendAgain() : openCashierSession(page.dialog(), sendAgain));
    }),
    seat: forOrder((order) => openKeptSeat(page, order, saved)),
    'give-up': forOrder(async (order) => (await confirmGivingUp(page, order)) && forgetOfflineOrder(order)),
    pay: forOrder((order) => openKeptPayment(page, order, saved)),
    more: forOrder(({ id, title, table_id, table_name }) =>
      openNewKeptOrder(page, saved, { id, title, table_id, table: { name: table_name ?? '' }, also_open: [] }),
    ),
    ...Object.fromEntries(steps.map((step) => [step, forOrder((order) => moveOfflineOrder(order, step))])),
  });

  /** The connection may have returned while somebody was typing. */
  async function saved(): Promise<void> {
    // Needed although upload draws as well: offline, upload returns before it draws, and what was
    // just saved would not appear.
    await draw();
    await upload();
  }

  const { signal } = page;
  const drawAgain = () => void (page.active() && draw());
  for (const event of ['online', 'offline', 'zarlen:server-reached', 'zarlen:book-lock'] as const) {
    listen(window, event, drawAgain, { signal });
  }
  listen(
    window,
    'zarlen:restaurant-queue',
    ({ done, review }) => {
      // The queue event redraws in any case, but the copies are fetched and the page is told only
      // if an order was uploaded or needs review. With done 0, review 0 and waiting 2 it stops
      // after the draw.
      if (!page.active()) return;
      void draw();
      if (done + review === 0) return;
      keepCopies();
      changed();
    },
    { signal },
  );
  /** For the time without a connection. */
  const keepCopies = () => {
    // The answers aren't used here. Each failure is caught by itself, so one path that can't be
    // read doesn't stop the others.
    for (const path of ['/menu', '/tables', '/tax/rates']) void page.get(path).catch(() => {});
  };
  void draw();
  if (!isOffline()) {
    // The draw above has already begun, so the kept orders appear without waiting for the server,
    // and an error of this upload is dropped.
    void upload({ isQuiet: true }).catch(() => {});
    keepCopies();
  }
  const open = (guests?: Guests) => openNewKeptOrder(page, saved, guests);
  return { open };
}

/**
 * The stored order with its local_id repeated as id, which draw adds.
 */
type KeptOrder = OfflineRestaurantOrder & { readonly id: string };

const CANT_READ = "The orders kept on this device can't be read.";
const ONLY_IN_TAB =
  'This browser keeps offline orders only until the tab closes. Set a book PIN in Settings to keep them safely.';
const WHILE_OFFLINE =
  'Taken while offline. They are sent to the server, step by step, when the connection returns; the sale is posted then.';
const UNREADABLE =
  'Orders on this device that an earlier PIN sealed, and that nobody can open any more: {count}. Enter again what the server lacks.';

const STEPS: Readonly<Partial<Record<OrderStatus, string>>> = {
  sent: 'Send to kitchen',
  preparing: 'Start preparation',
  ready: 'Mark ready',
  served: 'Mark served',
  cancelled: 'Cancel order',
};

/**
 * Typed by state, so a new state doesn't compile until it has a word and a tone here. The pair is
 * spread into badge as its arguments.
 */
const UPLOAD: Readonly<Record<KeptOrder['state'], readonly [word: string, tone: BadgeTone]>> = {
  queued: ['Waiting to upload', 'info'],
  review: ['Needs review', 'warn'],
  done: ['Uploaded', 'ok'],
};

function aboutOrder(order: KeptOrder): string {
  const { title, table_name, status, currency, net_minor, state, settle, sale, error, lines } = order;
  const money = (minor: string) => minorMoney(minor, currency);
  // Null without a payment. It is shown only until the order is uploaded, because "posted when
  // uploaded" is no longer true then.
  const paid: Phrase | null = settle && [
    settle.payment_method === 'cash'
      ? 'paid by cash {amount}, posted when uploaded'
      : 'paid by bank {amount}, posted when uploaded',
    { amount: fmt.money(settle.tendered, currency) },
  ];
  // An empty note is filtered out before the parts are joined, so that no separator is left at the
  // end.
  const ordered = lines.map(({ name, quantity, unit_minor, preparation_note: note }) => [
    name,
    `${quantity} × ${money(unit_minor)}`,
    note,
  ]);
  return html`<p><b>${ownText(title)}</b> · ${safeHtml(namesTable(title, table_name) ? '' : html`${ownText(seatOf(table_name))} · `)}${stateBadge(status)} · <span class="num">${ownText(money(net_minor))}</span></p>
    <p>
      ${badge(...UPLOAD[state])}
      ${paid && state !== 'done' ? inMarkup(paid) : ''}
      ${sale ? inMarkup(['sale {number}', { number: String(sale.invoice_no ?? sale.sale_id) }]) : ''}
    </p>
    ${safeHtml(error && html`<p class="offline-changes__problem" role="alert">${inMarkup(error)}</p>`)}
    ${safeHtml(ordered.map((line) => html`<p class="muted">${ownText(line.filter(Boolean).join(' · '))}</p>`).join(''))}`;
}

/**
 * Gives one sentence for each count above zero: done 2, review 1 and waiting 0 give two. If all
 * are zero the list is empty, and no notice is drawn.
 */
const noticeOf = ({ done, review, waiting }: ReplayCounts): Phrase[] => [
  ...(done > 0 ? [['{count} uploaded.', { count: done }] as const] : []),
  ...(review > 0 ? [['{count} need review.', { count: review }] as const] : []),
  ...(waiting > 0 ? ['The server could not be reached; the rest stay on this device.'] : []),
];

/** What the server will never take has to be put right there by hand. */
function confirmGivingUp(page: Page, order: KeptOrder): Promise<boolean> {
  const { title, settle, currency, error_code: code } = order;
  // With this code the server has the payment too, so the warning about money recorded only here
  // would be wrong.
  const isPaidThere = code === 'ALREADY_BILLED';
  const sentences: Phrase[] = [
    ['{title} is no longer sent from this device.', { title }],
    isPaidThere ? 'The server has the order, and its payment.' : whatServerHas(order),
  ];
  // An order with a payment gets three sentences, or two if it is billed on the server already.
  if (settle && !isPaidThere) {
    const amount = fmt.money(settle.tendered, currency);
    sentences.push([
      'A payment of {amount} is recorded here only. Record it on the server, or it is lost.',
      { amount },
    ]);
  }
  // Resolves to the person's answer, and the caller forgets the order only on true.
  return confirmReviewedAction(page.active, {
    title: say('Dismiss this order?'),
    message: sentences.map(say).join(' '),
    confirmText: say('Dismiss'),
    danger: true,
  });
}

/**
 * A server id shows that at least part of the order arrived. Its absence only shows that this
 * device has stored none, hence the careful wording.
 */
const whatServerHas = ({ server_id: id }: KeptOrder) =>
  id
    ? 'The server has the order as far as it was uploaded. Finish it on the Orders screen.'
    : 'As far as this device knows, the server does not have the order.';
