import { isRecord } from '../../../packages/shared/record.ts';
import { createDraftKeeper } from '../../services/draft-keeper.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import type { OwnedWorkflow } from '../../services/view-workflow.ts';
import { CREDIT_DAYS, type TillReview } from './page.ts';
import { readProducts } from './products.ts';
import type { OpenTicket, PosCartLine } from './ticket.ts';

/** What is kept of a bill. Prices and stock are read anew. */
interface KeptBill extends Pick<OpenTicket, 'customerId' | 'discount' | 'method' | 'tender'> {
  readonly lines: readonly Pick<PosCartLine, 'product_id' | 'name' | 'qty'>[];
}

/**
 * Keeps the open bill for its cashier, whatever becomes of the page and the session, and gives the till the one that was
 * left. Belongs before the bill is made.
 */
export async function keepBill(review: TillReview, owner: OwnedWorkflow): Promise<void> {
  const keeper = createDraftKeeper('till-open-bill', () => {
    const ticket = review.openTicket?.();
    // What was sent must never lie there again.
    if (!ticket?.cart.length || review.intent || review.busy) return undefined;
    const { cart, customerId, discount, method, tender } = ticket;
    const lines = cart.map(({ product_id, name, qty }) => ({ product_id, name, qty }));
    return { customerId, discount, method, tender, lines } satisfies KeptBill;
  });
  review.keep = () => void keeper.keep();
  try {
    const kept = await keeper.load();
    if (review.openTicket || !isKeptBill(kept)) return;
    const cart = await Promise.all(kept.lines.map((line) => lineNow(line, owner)));
    const date = fiscalToday();
    const ticket = { ...kept, cart: cart.flat(), date, dueDate: addCalendarDays(date, CREDIT_DAYS), tax: null };
    review.openTicket = () => ticket;
  } catch (error) {
    console.warn('[till] the open bill of the last visit could not be read:', error);
  }
}

/** None when the product can't be sold any more. */
async function lineNow({ product_id, name, qty }: KeptBill['lines'][number], owner: OwnedWorkflow) {
  const found = readProducts(await owner.get(`/products?q=${encodeURIComponent(name)}`));
  return found
    .filter(({ id, isInStock }) => id === product_id && isInStock)
    .map(({ unit, stock, price, isZeroRated }): PosCartLine => {
      return { product_id, name, unit, stock, unit_price: price, zero_rated: isZeroRated, qty };
    });
}

const isKeptBill = (value: unknown): value is KeptBill => isRecord(value) && Array.isArray(value.lines);
