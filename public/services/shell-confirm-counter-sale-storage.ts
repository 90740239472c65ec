import type { PersonsPlace } from '../core/persons-place.ts';
import { isStored, releaseUploads } from '../local/unconfirmed-saves.ts';
import { type CounterState, nextBill } from '../shared/counter-state.ts';
import type { SaleDraft } from '../shared/document-posting.ts';
import type { CounterSaleReview } from '../shared/events.ts';
import { publish } from '../shared/publish.ts';
import { putAhead } from '../shared/put-off.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../shared/shell-function-module.ts';
import type { BookDocument, ShellBook, StockItem } from '../shared/shell-records.ts';
import { bookHolds } from './offline/offline-stock-policy.ts';
import type { CounterReceipt, PostedAmounts } from './papers/shell-counter-receipt.ts';

/** A sale that the engine has posted, until this device has stored it. */
export interface PostedSale extends CounterSaleReview {
  /** The lines that were sold, as the bill held them: the very same list. */
  readonly cart: CounterState['cart'];
  /** Null when the engine's figures could not be read. */
  readonly amounts: PostedAmounts | null;
  readonly receipt: CounterReceipt;
  /** The sale as the shell's book will list it. */
  readonly sale: SaleDraft;
  /** The last row of the sales when it was posted: a download puts what it brings behind it. Null while they are still being read. */
  readonly lastListed: BookDocument | null | undefined;
  /** Lowers the stock by what was sold, and gives the goods. */
  readonly lowerStock: () => readonly StockItem[];
  /** Whether the person who sold still works for that business. */
  readonly owns: () => boolean;
  /** Where that person was when they completed it. */
  readonly place: PersonsPlace;
  /** The sale is being stored now. */
  busy: boolean;
}

export interface ConfirmSaleNeeds {
  P: CounterState;
  D: ShellBook;
  bookLocked(): boolean;
  captureWriteView(): () => boolean;
  /** Sends the sale, and saves the lists, in which these rows have changed. */
  queue(changed: readonly unknown[]): void;
  redrawPage(id: string): void;
  refreshOfflineSalesBook(): void;
  renderCounterSaleReview(): void;
  /** Tells the person and offers the receipt. */
  counterSaleStored(review: PostedSale, isShown: () => boolean): void;
  /** The book that is open now doesn't have the sale. */
  counterSaleLost(review: PostedSale): void;
}

type Confirm = (review: PostedSale | null) => Promise<void>;

declare global {
  var DodevaVhellConfirmCounterSaleStorage: ShellFunctionModule<ConfirmSaleNeeds, Confirm> | undefined;
}

/**
 * Makes sure that this device keeps a sale that was posted: once the device book has stored it, the shell's book lists it, the bill
 * is cleared and the sale may be sent. It never posts, so a retry can't sell twice.
 */
export const installConfirmCounterSaleStorage = () =>
  publish(
    'DodevaVhellConfirmCounterSaleStorage',
    shellFunctionModule<ConfirmSaleNeeds, Confirm>(
      {
        P: true,
        D: true,
        bookLocked: true,
        captureWriteView: true,
        queue: true,
        redrawPage: true,
        refreshOfflineSalesBook: true,
        renderCounterSaleReview: true,
        counterSaleStored: true,
        counterSaleLost: true,
      },
      (needs) => (review) => confirm(needs, review),
    ),
  );

async function confirm(needs: ConfirmSaleNeeds, review: PostedSale | null): Promise<void> {
  const { P } = needs;
  const isCurrent = () => P.saleReview === review;
  if (!review || !isCurrent() || review.busy || !review.owns() || needs.bookLocked()) return;
  const isShown = needs.captureWriteView();
  review.busy = true;
  needs.renderCounterSaleReview();

  const outcome = await store(needs, review, isCurrent);
  review.busy = false;
  if (!isCurrent()) return;
  if (outcome === 'unsure') return needs.renderCounterSaleReview();

  P.saleReview = null;
  releaseUploads(review.id);
  if (outcome === 'stored' && P.cart === review.cart) Object.assign(P, nextBill());
  // An undone step would put what was sold on the next bill.
  globalThis.ZarlenUndo?.clear('pos');
  // Nobody waits until the lists are saved, too: should the page end before, the next one takes the sale with its stock from the
  // device book.
  if (outcome === 'stored') needs.queue(list(needs.D, review));
  if (outcome === 'stored' && !review.amounts) needs.refreshOfflineSalesBook();
  needs.redrawPage('pos');
  if (outcome === 'lost') return needs.counterSaleLost(review);
  needs.counterSaleStored(review, isShown);
}

async function store(
  needs: ConfirmSaleNeeds,
  review: PostedSale,
  isCurrent: () => boolean,
): Promise<'stored' | 'unsure' | 'lost'> {
  const isOurs = () => isCurrent() && review.owns() && !needs.bookLocked();
  try {
    // The book may have been closed since and opened again, with or without the sale.
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (!book) return 'unsure';
    if (!bookHolds(book, 'sales', review.id)) return 'lost';
    return (await isStored(book)) && isOurs() ? 'stored' : 'unsure';
  } catch (error) {
    console.warn('[counter] the sale could not be stored:', error);
    return 'unsure';
  }
}

/**
 * Lists the sale once the device book has stored it: the shell's book must never know one that may still be lost. One of which
 * nobody could read the amounts is taken from there, with its stock. Gives the rows that it has changed.
 */
const list = (D: ShellBook, review: PostedSale): readonly unknown[] =>
  review.amounts ? [...review.lowerStock(), addSale(D, review)] : [];

/** Puts the sale on the list, and gives its row. A list that is still being read has it from the moment that it is there. */
function addSale(D: ShellBook, { id, sale, lastListed }: PostedSale): SaleDraft {
  if (putAhead(D, 'invoices', sale)) return sale;
  const known = D.invoices.at(-1) === lastListed ? undefined : documentIn(D.invoices, id);
  if (!known) D.invoices.unshift(sale);
  return known ? Object.assign(known, sale) : sale;
}

/** Looks through all documents of the shop while a person waits: a function for each would take three times as long. */
function documentIn<Entry extends { uid?: string }>(documents: readonly Entry[], id: string): Entry | undefined {
  for (const document of documents) if (document.uid === id) return document;
  return undefined;
}
