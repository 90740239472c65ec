import { isRecord } from '../../../../packages/shared/record.ts';
import { bookHolds } from '../../../services/offline/offline-stock-policy.ts';
import { createDraftKeeper } from '../../../services/recovery/draft-keeper.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { type HeldBill, nextBill } from '../../../shared/counter-state.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';
import { findMeant, withIds } from './bill-codes.ts';
import { hideEnded, sayEnded } from './ended-sale.ts';

/**
 * The bills of the counter on disk: those on hold, and the open one, which the next visit finds as it was. While a bill is
 * being sold, it is kept with the id of its sale: the next visit asks the book whether there is one.
 */
export interface KeptBills {
  /** Those of the last visit are still to be read. */
  areComing(): boolean;
  /** The next visit would find all bills as they are. */
  areKept(): boolean;
  /** Keeps them as they are now. */
  keep(): void;
  /** Keeps them once the bill has been drawn. */
  keepSoon(): void;
  /** The id that the sale of the open bill gets. Each is given once. */
  takeSaleId(): string;
  /** Ends once the bill is on disk with the id of its sale, or after two seconds. */
  keepBillOfSale(saleId: string): Promise<void>;
  /** The sale is stored, or it is certain that there is none. */
  forgetBillOfSale(): void;
}

interface KeptBill extends HeldBill {
  /** The id that the bill's sale will get. If the book has a sale with it, the bill was sold and must not come back. */
  saleId?: string;
  /** The bill wasn't put on hold: it was open on the counter, and the next visit opens it there again. */
  wasOpen?: boolean;
}

const OPEN_AGAIN = 'The bill that was open when this page closed lies on the counter again: nothing was sold.';
const SHOWN_MS = 10_000;
const LONGEST_KEEP_MS = 2_000;
/** A changed bill is drawn first. It must be kept long before its sale, which would have to wait for that. */
const KEEP_AFTER_MS = 60;

/** The open bill as it would lie among those on hold. */
export function openBill({ COUNTER_STATE: bill }: Shell): HeldBill {
  const { cart, disc, cmode, cust, pay, bank, draft } = bill;
  return { cart: cart.map((line) => ({ ...line })), disc, cmode, cust, pay, bank, ...(draft && { draft }) };
}

/** `takeUp` puts the bill that was held last on the counter. */
export function createKeptBills(shell: Shell, takeUp: (bill: HeldBill) => void): KeptBills {
  const { COUNTER_STATE: bill, callIfThere, platform } = shell;
  /** Reads the bills of the last visit, once for each business; undefined until then. */
  let reading: Promise<boolean> | undefined;
  let isReading = false;
  let selling: KeptBill | undefined;
  /** The id that the sale of the open bill will get. */
  let nextSaleId: string | undefined;
  /** The bill that lay open when the last visit ended. */
  let interrupted: HeldBill | undefined;
  /** That bill, with the id that its sale would have, as long as nobody knows for certain that there is none. */
  let doubtful: { readonly held: HeldBill; readonly lines: string; readonly saleId: string } | undefined;
  let isKeptSoon = false;
  const keeper = createDraftKeeper('counter-held-bills', billsToKeep);

  // What the last visit left

  async function read(): Promise<boolean> {
    const owner = businessOwner();
    isReading = true;
    try {
      const [kept, unsent] = await Promise.all([keeper.load(), callIfThere('bookSessionOnly') ? leftUnsent() : []]);
      if (!owner.holds()) return false;
      const bills = Array.isArray(kept) ? kept.filter(isHeldBill) : [];
      bill.held = [...bills.flatMap((each) => settled(each, unsent)), ...bill.held];
      findMeant(shell);
      return true;
    } catch (error) {
      console.warn('[counter] held bills could not be read:', error);
      // Those of the business that is open by now may have been read meanwhile.
      if (!owner.holds()) return false;
      keeper.release();
      reading = undefined;
      return false;
    } finally {
      isReading = false;
      shell.posAll();
    }
  }

  /** The last visit may have ended while it stored a sale: what was sold lies on no counter. */
  function settled({ saleId, wasOpen, ...held }: KeptBill, unsent: readonly unknown[]): HeldBill[] {
    if (saleId && (unsent.includes(saleId) || isSold(saleId))) {
      sayEnded(shell);
      return [];
    }
    if (wasOpen) interrupted = held;
    if (saleId) doubtful = { held, lines: JSON.stringify(held.cart), saleId };
    return [held];
  }

  /** A slow storage may have lost that the sale was on its way. Its copy from the server comes after the bill then. */
  function takeBackSold(): void {
    if (!doubtful || bill.saleReview || !attempt(() => isSold(doubtful?.saleId))) return;
    const { held, lines } = doubtful;
    doubtful = undefined;
    if (bill.held.includes(held)) bill.held = bill.held.filter((other) => other !== held);
    else if (JSON.stringify(withIds(shell, openBill(shell)).cart) === lines) Object.assign(bill, nextBill());
    globalThis.ZarlenUndo?.clear('pos');
    shell.posAll();
    shell.withdraw(OPEN_AGAIN);
    sayEnded(shell);
  }

  async function showKept(): Promise<void> {
    if (reading) return;
    reading = read();
    if (!(await reading)) return;
    if (interrupted && interrupted === bill.held.at(-1)) {
      if (bill.cart.length === 0) {
        takeUp(interrupted);
        shell.toast(OPEN_AGAIN, SHOWN_MS);
      } else {
        // Another one was begun meanwhile, perhaps in the belief that it is this one.
        shell.toast(['Bill held · {count} on hold', { count: bill.held.length }], SHOWN_MS);
      }
    }
    interrupted = undefined;
  }

  // What this one leaves

  function billsToKeep(): readonly KeptBill[] | undefined {
    // Once the bill is being sold, `selling` alone says whether it is kept: as an open one it could be sold again after a reload.
    const isOpen = bill.cart.length > 0 && !bill.saleReview;
    const open = selling ?? (isOpen && billOfSale(saleIdOfBill()));
    const bills = open ? [...bill.held, open] : bill.held;
    return bills.length > 0 ? bills.map((each) => withIds(shell, each)) : undefined;
  }

  /** The open bill with the id of its sale from the start, so that it needn't be stored once more when it is sold. */
  const billOfSale = (saleId: string): KeptBill => ({ ...openBill(shell), wasOpen: true, saleId });

  function saleIdOfBill(): string {
    nextSaleId ??= platform.random.uuid();
    return nextSaleId;
  }

  function keepSoon(): void {
    if (isKeptSoon) return;
    isKeptSoon = true;
    platform.timers.after(KEEP_AFTER_MS, () => {
      isKeptSoon = false;
      void keeper.keep();
    });
  }

  async function keepOnceRead(): Promise<void> {
    reading ??= read();
    if (await reading) await keeper.keep();
  }

  listen(platform.page, 'zarlen:tenant-reset', () => {
    reading = undefined;
    selling = undefined;
    nextSaleId = undefined;
    doubtful = undefined;
    keeper.release();
    hideEnded(shell);
  });
  listen(platform.page, 'zarlen:book-ready', () => void showKept());
  // None are coming any more.
  listen(platform.page, 'zarlen:book-error', () => shell.redrawPage('pos'));
  listen(platform.page, 'zarlen:sync:complete', takeBackSold);

  return {
    areComing: () => isReading || (!reading && globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'initializing'),
    areKept: keeper.isKept,
    keep: () => void keeper.keep(),
    keepSoon,
    takeSaleId() {
      const id = saleIdOfBill();
      nextSaleId = undefined;
      doubtful = undefined;
      return id;
    },
    async keepBillOfSale(saleId) {
      selling = billOfSale(saleId);
      await Promise.race([keepOnceRead(), platform.timers.wait(LONGEST_KEEP_MS)]);
    },
    forgetBillOfSale() {
      if (!selling) return;
      selling = undefined;
      // Where no book is kept, the next visit knows of the sale only until that is sent.
      if (callIfThere('bookSessionOnly')) void keeper.keep();
      else keepSoon();
    },
  };
}

/** The ids of what waits for the server since the last visit, in a browser that keeps no book: see `unsent-records.ts`. */
async function leftUnsent(): Promise<readonly unknown[]> {
  const rows = await globalThis.ZarlenCommandDrafts?.loadCommandState('unsent-records');
  return Array.isArray(rows) ? rows.filter(isRecord).map((row) => row.entity_id) : [];
}

function isSold(saleId: string | undefined): boolean {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  if (!book) throw new Error('The book is not open yet');
  return bookHolds(book, 'sales', saleId);
}

const isHeldBill = (value: Partial<KeptBill> | null): value is KeptBill =>
  Array.isArray(value?.cart) && value.cart.every(({ c, q }) => typeof c === 'string' && typeof q === 'string');
