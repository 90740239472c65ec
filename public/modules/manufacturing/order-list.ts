/*
 * Reads production orders a page at a time and draws them as a table whose row buttons depend on
 * the state of each order. The register and the view of a single order share one table and one set
 * of handlers, and differ in how they refresh: the first reloads its list, the second redraws the
 * page. The table decides which actions are offered, and `serveOrders` carries them out under the
 * same names, so a name has to be changed in both places.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { type Listed, openRegister, type Register, unavailable } from '../../components/register.ts';
import { element } from '../../core/element.ts';
import { inMarkup } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, readRows } from '../../services/answers/answer-reading.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { validators } from '../../services/response-validators.ts';
import { issueMaterial } from './issue-material.ts';
import { newOrder } from './new-order.ts';
import { isOpen, type ProductionOrderRow, readOrderRow, stateBadge } from './order-row.ts';
import { postingDialog } from './posting.ts';
import { asksForSpoilt, CLOSE } from './spoilt-pieces.ts';

interface OrderList extends Listed<ProductionOrderRow> {
  /** On all pages. */
  readonly open: number;
}

/** What is read of the orders at a time. */
export async function readOrders(page: Page, number: number, pageSize = 100): Promise<OrderList> {
  const name = 'GET /production-orders';
  const answer = await page.get(`/production-orders?page=${number}&pageSize=${pageSize}`);
  // Takes the raw rows out, so that `list` keeps the paging details alone. The rows go back in
  // once `readOrderRow` has read each of them.
  const { rows, ...list } = validators.paginated(answer, name);
  // The count comes from the totals in the answer, because the rows are one page at most: with 250
  // orders and 100 to a page, counting rows could never give it.
  const { open } = fieldsOf(fieldsOf(answer).totals);
  return { ...list, rows: readRows(rows, readOrderRow), open: Number(open) };
}

/** All orders to make goods, with what can be done next with each. `about` hears how many are open. */
export function renderOrders(
  page: Page,
  host: HTMLElement,
  ready: boolean,
  about: (list?: OrderList) => void,
): Register {
  const first = 'New production order: Save the accounts and a BOM first';
  // When `ready` is false the button is drawn switched off, and the sentence in `first` serves
  // twice, as its hint and as the text below it.
  const hint = ready ? {} : { isOff: true, hint: first };
  host.innerHTML = html`<div class="card__head"><h2>${inMarkup('Production orders')}</h2>
    ${safeHtml(actionButton('new-order', 'New production order', { icon: 'plus', isMain: true, posts: '/production-orders', ...hint }))}</div>
    ${safeHtml(ready ? '' : html`<p class="muted">${inMarkup(first)}</p>`)}`;
  // Has to be appended after `innerHTML` is set, which would otherwise wipe it out. The register
  // draws in here, so the heading and its button stay when the list changes.
  const place = element('div', { class: 'card__list' });
  host.append(place);
  const orders: Register = openRegister<OrderList>(page, place, {
    read: (number) => readOrders(page, number),
    draw: table.draw,
    empty: () => ({ icon: 'box', title: 'No production orders yet.' }),
    failure: unavailable('box', 'Manufacturing unavailable'),
    about,
  });
  serveOrders(page, host, () => orders.reload());
  serveActions(page, host, { 'new-order': () => newOrder(page, orders.reload) });
  return orders;
}

/** One order, as the list has it. */
export function renderOrder(page: Page, host: HTMLElement, order: ProductionOrderRow): void {
  host.innerHTML = html`<h2>${inMarkup('Production orders')}</h2>`;
  // The row comes from the caller and nothing is fetched here, so after an action it is
  // `page.redraw` that has to bring the new state.
  table.draw(host, { rows: [order] });
  serveOrders(page, host, page.redraw);
}

/**
 * Each request is awaited before the toast and `changed`. If it fails, neither runs, and the list
 * keeps showing what it had.
 */
function serveOrders(page: Page, host: HTMLElement, changed: () => Promise<void>): void {
  // Cancelling and closing both end here, with the same request to `/close`; only the wording of
  // the question differs. Unless the person confirms, nothing is sent.
  const end = async (id: string, question: Question) => {
    if (!(await confirmReviewedAction(page.active, { ...question, danger: true }))) return;
    await page.post(`/production-orders/${encodeURIComponent(id)}/close`, {});
    page.toast('Production order closed');
    await changed();
  };
  serveActions(page, host, {
    async release(id) {
      await page.post(`/production-orders/${encodeURIComponent(id)}/release`, {});
      page.toast('Released');
      await changed();
    },
    async cancel(id) {
      // A true answer ends the handler, so the plain question below is not asked as well and no
      // second request to close goes out from here.
      if (await asksForSpoilt(page, id, changed)) return;
      const title = 'Cancel this production order?';
      await end(id, { title, message: 'For an order that costs nothing yet.', confirmText: 'Cancel order' });
    },
    async close(id) {
      if (await asksForSpoilt(page, id, changed)) return;
      await end(id, { title: CLOSE.title, message: CLOSE.message, confirmText: CLOSE.button });
    },
    issue: (id) => issueMaterial(page, id, changed),
    labor: (id) => postingDialog(page, id, 'labor', changed),
    overhead: (id) => postingDialog(page, id, 'overhead', changed),
    complete: (id) => postingDialog(page, id, 'complete', changed),
  });
}

/**
 * The action name that `serveOrders` listens for, the label, and the last part of the path. Name
 * and part are kept apart because they can differ: `issue` posts to `material-issue`.
 */
const POSTINGS = [
  ['issue', 'Issue material', 'material-issue'],
  ['labor', 'Labour', 'labor'],
  ['overhead', 'Overhead', 'overhead'],
  ['complete', 'Complete', 'complete'],
] as const;

const table = recordTable<ProductionOrderRow>('Production orders', [
  {
    title: 'Order',
    cell: ({ id, order_no: number }) =>
      safeHtml(html`<a href="#/manufacturing?id=${encodeURIComponent(id)}"><b data-no-i18n>${number}</b></a>`),
    isCode: true,
  },
  { title: 'Product', cell: ({ product }) => product },
  { title: 'Made / planned', cell: ({ made, planned }) => `${made} / ${planned}`, isFigure: true },
  { title: 'Cost so far', cell: ({ cost }) => cost, isFigure: true },
  { title: 'Status', cell: stateBadge },
  {
    title: 'Actions',
    cell(order) {
      // A pattern with `:id` left in it, not an address to call. The handlers build the real path
      // from the id of the row.
      const path = '/production-orders/:id';
      // `made` is text, so any digit from 1 to 9 in it means that something was finished: "0.5"
      // offers closing, while "0" or "0.00" offers cancelling.
      const end = /[1-9]/.test(order.made)
        ? rowAction('close', 'Close order', { posts: `${path}/close` })
        : rowAction('cancel', 'Cancel order', { posts: `${path}/close` });
      // A planned order takes no postings yet; it can be released or ended.
      if (order.status === 'planned') {
        return rowActions(rowAction('release', 'Release', { posts: `${path}/release` }), end);
      }
      const postings = POSTINGS.map(([name, label, part]) => rowAction(name, label, { posts: `${path}/${part}` }));
      // A released or started order gets the four postings and then its ending. In any other state
      // the cell has no actions.
      return rowActions(...(isOpen(order) ? [...postings, end] : []));
    },
  },
]);
