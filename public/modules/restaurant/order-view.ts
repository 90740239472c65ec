/*
 * Shows one restaurant order in a dialog and offers what may be done with it: the next steps, a
 * further order, another table, payment, a receipt. `openOrder` reads the order afresh, collects
 * the offers as name, label and handler, and makes both the buttons and the actions from that one
 * list. Handlers that change the order share one `OrderChange`, whose `saved` refreshes the
 * caller's list and opens the order again, so that state and version on screen come from a new
 * answer. `openPayment` goes straight to the checkout and ends in the same view. `drawOrder` fills
 * the body from the order alone.
 */
import { wayName } from '../../../packages/accounting-core/ways-to-pay.ts';
import { actionButton, rowAction } from '../../components/actions.ts';
import { recordChoice } from '../../components/choices.ts';
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { namesIn, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { savedSalePapers } from '../../services/papers/saved-sale-papers.ts';
import { isTakenBack } from '../../shared/restaurant-orders.ts';
import { isCheckoutOpen, openCheckout } from './checkout.ts';
import { readFreeTables } from './order-fields.ts';
import { openNewOrder } from './order-form.ts';
import { openStep, STEPS, stepsFor } from './order-step.ts';
import { type Order, readOrder, seatOf, stateBadge, whereOf } from './rows.ts';

/** A change of an order that is shown. */
export interface OrderChange {
  readonly page: Page;
  readonly order: Order;
  /** Shows it anew, or the order that the answer tells of. */
  saved(answer?: unknown): unknown;
}

/** What isn't the next thing to do with an order. */
const ASIDE = ['cancelled', 'more', 'move'];

/** Takes the payment of an order from the list, and then shows what the guests get back. */
export async function openPayment(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  // The state is read anew because the caller's list may be older than the order. A served order
  // goes on to the checkout. In any other state that happens only if `isCheckoutOpen` already
  // knows this id; otherwise the order is merely shown.
  const order = readOrder(await page.get(`/orders/${encodeURIComponent(id)}`));
  const saved = () => Promise.all([changed(), openOrder(page, id, may, changed)]);
  // Another cashier was faster: nobody must be asked for the money again.
  if (order.status !== 'served' && !isCheckoutOpen(id)) return void (await saved());
  await openCheckout({ page, order, saved });
}

/**
 * Shows an order, and what the person may do with it now. Without a connection nothing of it changes, but its guests may order
 * more where `keepMore` keeps that on the device.
 */
export async function openOrder(
  page: Page,
  id: string,
  may: Permits,
  changed: () => unknown,
  keepMore?: (guests: Order) => unknown,
): Promise<void> {
  const dialog = page.dialog();
  const order = readOrder(await dialog.get(`/orders/${encodeURIComponent(id)}`));
  const { status } = order;

  // The handlers name `change` and `closing`, which are declared further down. That works because
  // they run on a click, after this function has passed those lines. Calling one while the list is
  // still being built would throw a ReferenceError.
  const offers: [name: string, label: Phrase, open: (change: OrderChange) => unknown][] = [];
  const mayMove = may('order.create');
  for (const next of stepsFor(order, may)) {
    offers.push([next, STEPS[next] ?? next, () => openStep(change, next)]);
  }
  const isOpen = status !== 'settled' && status !== 'cancelled';
  // An order without a table can be neither added to nor moved from here, and neither can one that
  // is settled or cancelled.
  if (isOpen && order.table_id && mayMove) {
    offers.push(['more', 'Order more', orderMore], ['move', 'Move restaurant table', openMove]);
  }
  // `unshift` puts the checkout before the steps gathered above, so its button comes first.
  if (status === 'served' && may('pos.use')) offers.unshift(['settle', 'Review restaurant checkout', openCheckout]);

  // The moment at which the guests leave.
  for (const round of status === 'settled' && may('pos.use') ? order.rounds : []) {
    // The id is part of the offer's name because the names become keys of `actions`. Two rounds
    // under one name would leave only the handler of the last.
    const pay = () => openPayment(page, round.id, may, closing(changed));
    offers.push([`pay:${round.id}`, ['Take payment: {title}', { title: round.title }], pay]);
  }

  // Before payment there is no settlement. The empty object then leaves these names undefined, and
  // the receipt isn't offered.
  const { sale_id: sale, invoice_no: number, status: posted, change_minor: back } = order.settlement ?? {};
  if (sale && number && posted === 'posted' && may('invoice.view')) {
    offers.push([
      'print',
      'Print receipt',
      () => {
        const change = majorText(back, order.currency);
        return savedSalePapers(dialog, { id: sale, number, noun: 'receipt', change }).print('thermal');
      },
    ]);
  }
  if (isTakenBack(status, posted) && may('pos.use')) offers.push(['settle', 'Take payment', openCheckout]);

  const isServed = isOpen && order.table_id && mayMove && keepMore;
  // For example, a served order at a table may offer `settle`, `more` and `move`. Offline just
  // `more` is left, and that only if the caller passed `keepMore` and the person may create
  // orders; otherwise no button remains.
  const offered = isOffline() ? offers.filter(([name]) => isServed && name === 'more') : offers;
  const { close, closing } = openRecordView(dialog, {
    title: ['{name}', { name: order.title }],
    state: stateBadge(status, posted),
    draw: (body) => drawOrder(body, order),
    buttons: offered.map(([name, label]) => actionButton(name, label, { isMain: !ASIDE.includes(name) })).join(''),
    actions: {
      ...Object.fromEntries(offered.map(([name, , open]) => [name, () => open(change)])),
      ...(isOffline() && {
        // Spread last, this replaces the `more` of the offers, which would open the order form.
        // The view closes once `keepMore` has finished; if that fails, it stays open.
        async more() {
          await keepMore?.(order);
          close();
        },
      }),
      async round(other) {
        // The other order is opened before this view closes, so a failed read leaves the present
        // one standing.
        await openOrder(page, other, may, changed, keepMore);
        close();
      },
    },
  });
  // If the answer carries an id, the order with that id is shown next; otherwise it is this one
  // again.
  const saved = closing((answer?: unknown) =>
    Promise.all([changed(), openOrder(page, String(fieldsOf(answer).id ?? id), may, changed)]),
  );
  const change: OrderChange = { page, order, saved };
}

type Term = Order['terms'][number] & { readonly id: string; readonly price: string };

const termsTable = (hasNotes: boolean) =>
  recordTable<Term>('Ordered', [
    {
      title: 'Menu item',
      cell: ({ name }) => name,
      ...(hasNotes && { below: { title: 'Preparation note', cell: ({ preparation_note: note }) => note ?? '' } }),
    },
    { title: 'Quantity', cell: ({ quantity }) => quantity, isFigure: true },
    { title: 'Unit Price', cell: ({ price }) => price, isFigure: true },
  ]);

/**
 * The order of steps matters: assigning `innerHTML` discards what the body held, so a second
 * drawing doubles nothing. The settlement and the notes are then appended, which leaves the
 * earlier parts in place.
 */
function drawOrder(body: HTMLElement, { table, currency, net_minor, settlement, ...order }: Order): void {
  const money = (minor: string) => minorMoney(minor, currency);
  body.innerHTML = factList([
    ['Dining table', seatOf(table?.name)],
    ['Saved net', money(net_minor)],
    ...(order.also_open.length > 0 ? [['Also to be paid at this table', roundsOf(order)] as const] : []),
    ...(order.status === 'cancelled' && order.status_reason ? [['Reason', order.status_reason] as const] : []),
  ]);
  // The terms have no id, but the rows of the table need one. Their position serves: the first two
  // become "0" and "1". The column for notes appears only if at least one term has a note that
  // isn't empty.
  const rows = order.terms.map((term, at) => ({ ...term, id: String(at), price: money(term.unit_minor) }));
  termsTable(rows.some(({ preparation_note: note }) => note)).draw(body, { rows });
  if (settlement) {
    const { invoice_no, status, total_minor, payment_method: method, change_minor } = settlement;
    // Only `void` reads as reversed; every other state of the sale is shown as posted.
    const facts = factList([
      ['Invoice', invoice_no],
      ['Status', inMarkup(status === 'void' ? 'Reversed' : 'Posted')],
      ['Total', money(total_minor)],
      ['Payment method', inMarkup(wayName(method))],
      ['Change due', money(change_minor)],
    ]);
    body.insertAdjacentHTML('beforeend', facts);
  }
  const note = settlement
    ? 'Posted corrections use the existing reviewed sale and receipt reversal or return workflow. This order stays linked and does not reopen automatically.'
    : 'Preparation does not issue stock. Cancellation does not record wastage automatically; review actual wastage through Inventory.';
  body.insertAdjacentHTML('beforeend', html`<p class="note">${inMarkup(note)}</p>`);
  if (!isOffline()) return;
  const offline =
    'Changes to this order need a connection. Orders taken on this device are listed above the saved orders.';
  body.insertAdjacentHTML('beforeend', html`<p class="note" role="status">${inMarkup(offline)}</p>`);
}

/** Copies of an earlier release know only what they are called. */
const roundsOf = ({ rounds, also_open: names }: Pick<Order, 'rounds' | 'also_open'>) =>
  rounds.length === 0
    ? ownText(names.join(', '))
    : safeHtml(
        rounds
          .map(
            ({ id, title }) =>
              html`<span data-record="${id}">${safeHtml(rowAction('round', ['{title}', { title }]))}</span>`,
          )
          .join(' '),
      );

/** An order stays as the kitchen has it: what the guests want besides is another one. */
const orderMore = ({ page, order, saved }: OrderChange) => openNewOrder(page, saved, order);

async function openMove({ page, order, saved }: OrderChange): Promise<void> {
  const { id, title, table, version } = order;
  const dialog = page.dialog();
  // The free tables are read before the form is built, since both the choice and the wording of
  // the review take the names from them.
  const tables = await readFreeTables(dialog);
  const choice = recordChoice('table_id', 'New dining table', tables, {
    none: 'Choose unoccupied table',
    isRequired: true,
  });
  return reviewedOperationForm(dialog, {
    title: 'Move restaurant table',
    key: `restaurant-move:${id}`,
    path: `/orders/${id}/move`,
    terms: html`<p>${safeHtml(whereOf(title, table?.name))}</p>`,
    fields: choice,
    sends: 'Move restaurant table',
    // The version is the one read with the order on screen. It tells the server which state the
    // person was looking at, in case the order has changed meanwhile.
    body: (typed) => ({
      expected_version: version,
      table_id: String(typed.get('table_id')),
      reason: say('Move restaurant table'),
    }),
    describe: ({ table_id: next, reason }) => [
      ['{title} → {state} · {reason}', { title: `${title} · ${table?.name}`, state: namesIn(tables)(next), reason }],
      'Move this order without changing its saved prices.',
    ],
    saved,
  });
}
