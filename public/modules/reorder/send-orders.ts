import { isRecord } from '../../../packages/shared/record.ts';
import type { Page } from '../../components/page.ts';
import { say } from '../../core/phrases.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { isPositiveDecimal } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { liveSaleReview } from '../../services/live-sale-review.ts';
import { orderConfirmation } from '../../services/order-preview.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { forgetSubmission } from '../../services/recovery/forget-submission.ts';
import { type ReviewIntent, sendThrough, submitHeld } from '../../services/reviews/held-submission.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { ReorderRow } from './reorder-row.ts';

const held = (supplierId: string) => liveSaleReview<ReviewIntent>(window, `reorder:${supplierId}`, signedIn());

/** The suppliers of whose last order nobody knows yet whether it arrived. It outlives the page, as the order does. */
export function unconfirmed(): Set<string> {
  const record = liveSaleReview<Set<string>>(window, 'reorder', signedIn());
  record.intent ??= new Set();
  return record.intent;
}

/** The ticked rows that can be ordered, by supplier, both as they stand in the list. */
export function ordersOf(rows: readonly ReorderRow[]): ReadonlyMap<string, readonly ReorderRow[]> {
  const orders = new Map<string, ReorderRow[]>();
  for (const row of rows) {
    const { name, isTicked, qty, supplierId } = row;
    if (!isTicked || !supplierId || !isPositiveDecimal(qty)) continue;
    // Refused before anything is sent.
    try {
      saleQuantity(qty);
    } catch (error) {
      throw new Error(`${name}: ${say(reasonOf(error))}`);
    }
    const order = orders.get(supplierId) ?? [];
    orders.set(supplierId, order);
    order.push(row);
  }
  return orders;
}

/**
 * Sends each supplier's order, one after the other, and gives how many were made. One whose answer was lost is sent again as it
 * was, whatever the rows say by now.
 */
export async function sendOrders(
  page: Page,
  orders: ReadonlyMap<string, readonly ReorderRow[]>,
  suppliers: ReadonlyMap<string, string>,
): Promise<number> {
  let made = 0;
  for (const [supplierId, rows] of orders) {
    const review = held(supplierId);
    const send = () =>
      submitHeld({
        review,
        active: page.active,
        offline: 'Reconnect to send purchase orders. Nothing was sent.',
        build: () => requestOf(supplierId, rows),
        send: (intent) => sendThrough(page, intent),
        accepts: (answer, { body }) => orderConfirmation(answer, String(body.id)) !== '',
        unconfirmed: 'The server’s answer was incomplete.',
      });
    const first = await send();
    // Until it is known what became of it, the next supplier's order isn't sent.
    const result = first.end === 'held' ? await send() : first;
    if (review.intent) unconfirmed().add(supplierId);
    else unconfirmed().delete(supplierId);
    if (result.end === 'saved') made += 1;
    if (!('message' in result)) continue;
    const values = { supplier: suppliers.get(supplierId) ?? '', reason: result.message };
    page.toast([result.end === 'held' ? HELD : '{supplier}: {reason}', values], 'error');
  }
  return made;
}

const HELD =
  'It isn’t known whether the order to {supplier} was saved: {reason} Tap Order again: it is never sent twice.';

/** Forgets those that arrived after all: what they order is on order already. Call it before the list is read. */
export async function settleArrived(page: Page): Promise<void> {
  for (const supplierId of [...unconfirmed()]) {
    const review = held(supplierId);
    const id = String(review.intent?.body.id);
    const order = await page.get(`/purchase-orders/${encodeURIComponent(id)}`).catch(() => null);
    if (review.busy || !isRecord(order) || order.id !== id) continue;
    if (review.intent) await forgetSubmission(window, review.intent);
    review.intent = null;
    unconfirmed().delete(supplierId);
  }
}

function requestOf(supplier_id: string, rows: readonly ReorderRow[]) {
  const id = newDocumentId();
  const items = rows.map(({ id: product_id, qty, price: unit_price }) => ({ product_id, qty: qty.trim(), unit_price }));
  return { path: '/purchase-orders', key: id, body: { id, supplier_id, order_date: fiscalToday(), items } };
}
