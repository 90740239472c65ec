import { isRecord } from '../../../packages/shared/record.ts';
import type { Page } from '../../components/page.ts';
import type { Platform } from '../../platform/platform.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import { createDraftKeeper } from '../../services/recovery/draft-keeper.ts';
import { recordOwner } from '../../services/recovery/sealed-store.ts';
import { ApiError } from '../../shared/api-error.ts';
import { onRelease } from '../../shared/release-events.ts';
import { CREDIT_DAYS, type TillPage } from './page.ts';
import { productLine, readProducts } from './products.ts';
import { type OpenTicket, type PosCartLine, soldId } from './ticket.ts';

/** What is kept of a bill. Prices and stock are read anew. */
interface KeptBill extends Pick<OpenTicket, 'customerId' | 'discount' | 'method' | 'tender'> {
  readonly lines: readonly Pick<PosCartLine, 'product_id' | 'name' | 'qty'>[];
}

type Surroundings = Pick<Platform, 'locks' | 'page' | 'timers'>;

/** Some browsers give no answer from their storage, and the till must open and sell all the same. */
const LONGEST_WAIT_MS = 1_000;

/**
 * Keeps the open bill for its cashier, whatever becomes of the page and the session, and gives the till the one that was
 * left. Belongs before the bill is made. Fails as the till does when its goods can't be read: the bill waits for the next try.
 */
export async function keepBill(page: TillPage, platform: Surroundings): Promise<void> {
  const { review } = page;
  const { timers } = platform;
  const keeper = createDraftKeeper('till-open-bill', () => {
    const ticket = review.openTicket?.();
    // What was sent must never lie there again.
    if (!ticket?.cart.length || review.intent || review.busy) return undefined;
    const { cart, customerId, discount, method, tender } = ticket;
    const lines = cart.map((line) => ({ product_id: soldId(line), name: line.name, qty: line.qty }));
    return { customerId, discount, method, tender, lines } satisfies KeptBill;
  });

  async function read(): Promise<unknown> {
    if (!(await isOnlyTill(platform))) throw new Error('This person has the till open in another tab');
    return keeper.load();
  }
  const giveUp = () => Promise.reject(new Error('The storage gives no answer'));
  let kept: unknown;
  try {
    kept = await Promise.race([read(), timers.wait(LONGEST_WAIT_MS).then(giveUp)]);
  } catch (error) {
    console.warn('[till] the open bill of the last visit could not be read:', error);
    return;
  }

  if (!review.openTicket && isKeptBill(kept)) {
    const cart = await Promise.all(kept.lines.map((line) => lineNow(line, page)));
    const date = fiscalToday();
    const ticket = {
      ...kept,
      cart: cart.flat(),
      date,
      dueDate: addCalendarDays(date, CREDIT_DAYS),
      tax: null,
      notes: 'POS',
    };
    review.openTicket = () => ticket;
  }
  review.isKept = keeper.isKept;
  review.keep = () => Promise.race([keeper.keep(), timers.wait(LONGEST_WAIT_MS)]);
}

/** The locks that this tab holds. */
const held = new Set<string>();

/** Two tabs would sell one bill twice: it belongs to the first, until that one is closed or its person has gone. */
export async function isOnlyTill({ locks, page }: Surroundings, kind = 'zarlen-open-bill'): Promise<boolean> {
  const name = `${kind}:${recordOwner()?.scope}`;
  if (!locks || held.has(name)) return true;
  const release = await locks.take(name);
  if (!release) return false;
  held.add(name);
  const stop = onRelease(page, 'record', () => {
    stop();
    held.delete(name);
    release();
  });
  return true;
}

/** None when the product isn't sold any more. */
async function lineNow({ product_id, name, qty }: KeptBill['lines'][number], { get, toast }: Page) {
  const found = await get(`/products/${encodeURIComponent(product_id)}`).catch((error) => {
    if (error instanceof ApiError && error.status === 404) return null;
    throw error;
  });
  const [product] = readProducts(found ? [found] : []);
  if (!product) {
    toast(['No active product matching "{code}"', { code: name }], 'warn');
    return [];
  }
  return [{ ...productLine(product), qty }];
}

const isKeptBill = (value: unknown): value is KeptBill => isRecord(value) && Array.isArray(value.lines);
