import { isRecord } from '../../../packages/shared/record.ts';
import type { Page } from '../../components/page.ts';
import type { Platform } from '../../platform/platform.ts';
import { restoreDocumentId, stickyDocumentId } from '../../services/document-identity.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { createDraftKeeper } from '../../services/recovery/draft-keeper.ts';
import { isOnlyTab } from '../../services/recovery/only-tab.ts';
import { ApiError } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { Bill } from './bill.ts';
import { awhile, hasOpenSale, leftSale, letWait, patiently } from './left-sale.ts';
import type { TillPage } from './page.ts';
import { productLine, readProducts } from './products.ts';
import { type OpenTicket, type PosCartLine, type PosSaleIntent, soldId } from './ticket.ts';

/** What is kept of a bill. Prices and stock are read anew. */
interface KeptBill extends Pick<OpenTicket, 'customerId' | 'discount' | 'method' | 'tender'> {
  /** The id of the bill's sale, by which the server knows a repeat. Bills of earlier releases have none. */
  readonly id?: string;
  /** What went out of it, or may have: until the outcome is known, it can only be sent again as it is. */
  readonly sent?: PosSaleIntent | undefined;
  /** The day that the cashier has chosen. Without it, the bill is sold on the day on which it is taken up again. */
  readonly date?: string | undefined;
  readonly dueDate?: string | undefined;
  readonly lines: readonly Pick<PosCartLine, 'product_id' | 'name' | 'qty'>[];
}

type Surroundings = Pick<Platform, 'locks' | 'page' | 'timers'>;

interface Left {
  readonly bill: KeptBill | undefined;
}

const WAITS = 'An earlier bill waits on this device. Finish this one, then open the till again.';

/**
 * Keeps the open bill for its cashier, whatever becomes of the page and the session, and gives the till the one that was
 * left. Call it before the bill is made. Fails as the till does when its goods can't be read: the bill waits for the next try.
 * What it gives back belongs after the till is complete: it takes up what the storage answers only then.
 */
export async function keepBill(
  page: TillPage,
  platform: Surroundings,
): Promise<(open: Pick<Bill, 'takeUp'>) => Promise<void>> {
  const { review } = page;
  const { timers } = platform;
  // An earlier visit of the till has set this up, and it outlives the page.
  if (review.keep) return async () => undefined;
  let sent: PosSaleIntent | undefined;
  const keeper = createDraftKeeper('till-open-bill', () => {
    const ticket = review.openTicket?.();
    if (!ticket?.cart.length) return undefined;
    const id = stickyDocumentId(review);
    // It goes with its bill: once the answer is there, that is still to be emptied.
    sent = [review.intent, sent].find((one) => one?.body.id === id) ?? undefined;
    const { cart, customerId, discount, method, tender, dueDate } = ticket;
    const date = ticket.date === fiscalToday() ? undefined : ticket.date;
    const lines = cart.map((line) => ({ product_id: soldId(line), name: line.name, qty: line.qty }));
    return { id, sent, customerId, discount, method, tender, date, dueDate, lines } satisfies KeptBill;
  });

  async function read(): Promise<Left> {
    if (!(await isOnlyTab(platform, 'zarlen-open-bill'))) {
      throw new Error('This person has the till open in another tab');
    }
    const bill = await keeper.load();
    return { bill: isKeptBill(bill) ? bill : undefined };
  }
  const reading = patiently(read).catch((error: unknown) => {
    console.warn('[till] the open bill of the last visit could not be read:', error);
    return undefined;
  });

  async function takeUp(left: Left, show: (ticket: OpenTicket) => void): Promise<void> {
    const { bill } = left;
    const ticket = bill && !hasOpenSale(review) ? (bill.sent?.ticket ?? (await ticketNow(bill, page))) : undefined;
    // Somebody may have begun another one meanwhile.
    if (bill && hasOpenSale(review)) return letWait(page, WAITS);
    review.isKept = keeper.isKept;
    review.keep = async () => {
      await awhile(timers, keeper.keep());
    };
    if (!bill || !ticket?.cart.length) return;
    if (bill.id) restoreDocumentId(review, bill.id);
    if (bill.sent) {
      review.sentId = bill.sent.body.id;
      review.intent = { ...bill.sent, uncertain: true };
    }
    show(ticket);
  }

  const answer = await leftSale(page, timers, reading);
  if (answer.inTime) {
    await takeUp(answer.inTime, (ticket) => {
      review.openTicket = () => ticket;
    });
  }
  return async (open) => {
    const left = await answer.late();
    if (!left) return;
    try {
      await takeUp(left, open.takeUp);
      review.refresh?.();
    } catch (error) {
      letWait(page, reasonOf(error));
    }
  };
}

/** The bill at the prices of the day. */
async function ticketNow({ lines, ...kept }: KeptBill, page: Page): Promise<OpenTicket> {
  const cart = await Promise.all(lines.map((line) => lineNow(line, page)));
  const date = kept.date || fiscalToday();
  // Those of earlier releases have an empty one where the till showed none.
  const dueDate = kept.dueDate || undefined;
  return { ...kept, cart: cart.flat(), date, dueDate, tax: null, notes: 'POS' };
}

/** The line at today's price; nothing when the product isn't sold any more. */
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
