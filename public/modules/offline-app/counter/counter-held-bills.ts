import { bookHolds } from '../../../services/offline/offline-stock-policy.ts';
import { createDraftKeeper } from '../../../services/recovery/draft-keeper.ts';
import { type HeldBill, nextBill } from '../../../shared/counter-state.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

/**
 * Parking one customer's bill to serve the next. The parked bills and the open one outlive the page and the session: whoever
 * comes back to this business finds them as they were.
 */
export interface HeldBillFunctions {
  /** Puts the bill aside. With an empty one, it brings back what waits. */
  holdBill(): void;
  /** Brings back the bill that was held last. */
  recallBill(): void;
  /** Belongs after every change of the bill. It is on the screen first, and then on disk. */
  keepOpenBill(): void;
  /** The next visit would find all bills as they are. */
  areBillsKept(): boolean;
  /** The id that the sale of the open bill gets. The bill is kept with it, long before the sale. Each is given once. */
  takeSaleId(): string;
  /**
   * Keeps the open bill while its sale is being stored: should the power fail now, the next visit finds out whether it was
   * sold, and says so; if it wasn't, the bill lies open again. Ends once that is on disk; a storage that fails or gives no
   * answer keeps nobody from selling.
   */
  keepBillOfSale(id: string): Promise<void>;
  /** The sale is stored, or it is certain that there is none. */
  forgetBillOfSale(): void;
  /** Does what may give items other codes. The lines of the bills go on meaning the same goods. */
  keepBillItems<Result>(change: () => Result): Result;
}

declare module '../context.ts' {
  interface ShellFunctions extends HeldBillFunctions {}
}

interface KeptBill extends HeldBill {
  /** The sale that it becomes. The book knows whether there is one. */
  saleId?: string;
  /** Nobody put it aside: it lies on the counter. */
  wasOpen?: boolean;
}

const ENDED = 'saleEnded';
const ENDED_MS = 10_000;
const OPEN_AGAIN = 'The bill that was open when this page closed lies on the counter again: nothing was sold.';
const LONGEST_KEEP_MS = 2_000;
/** The bill is drawn first. It must be kept long before its sale, which would have to wait for that. */
const KEEP_AFTER_MS = 60;

export function installHeldBills(shell: Shell): HeldBillFunctions {
  const { $, D, COUNTER_STATE: bill, callIfThere, platform } = shell;
  /** Reads the bills of the last visit, once for each business; undefined until then. */
  let reading: Promise<boolean> | undefined;
  let selling: KeptBill | undefined;
  /** Of the open bill. */
  let nextSaleId: string | undefined;
  let interrupted: HeldBill | undefined;
  const keeper = createDraftKeeper('counter-held-bills', billsToKeep);

  async function read(): Promise<boolean> {
    const owner = businessOwner();
    try {
      const kept = await keeper.load();
      if (!owner.holds()) return false;
      if (Array.isArray(kept)) bill.held = [...kept.filter(isHeldBill).flatMap(settled), ...bill.held];
      findMeant();
      return true;
    } catch (error) {
      console.warn('[counter] held bills could not be read:', error);
      // Those of the business that is open by now may have been read meanwhile.
      if (!owner.holds()) return false;
      keeper.release();
      reading = undefined;
      return false;
    }
  }

  /** The last visit may have ended while it stored a sale: what was sold lies on no counter. */
  function settled({ saleId, wasOpen, ...held }: KeptBill): HeldBill[] {
    if (saleId && isSold(saleId)) {
      sayEnded();
      return [];
    }
    if (wasOpen) interrupted = held;
    return [held];
  }

  function isSold(saleId: string): boolean {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (!book) throw new Error('The book is not open yet');
    return bookHolds(book, 'sales', saleId);
  }

  function sayEnded(): void {
    const text = 'The last sale was saved before this page closed. The search at the top finds it.';
    shell.toast(text, ENDED_MS);
    const run = () => {
      shell.go('invoices');
      $(`#${ENDED}`)?.remove();
    };
    showOnDashboard(shell, { id: ENDED, text, action: { label: 'Sales Invoices', run } });
  }

  async function showKept(): Promise<void> {
    if (reading) return;
    reading = read();
    if (!(await reading)) return;
    shell.posAll();
    if (interrupted && interrupted === bill.held.at(-1) && bill.cart.length === 0) {
      takeUp(interrupted);
      shell.toast(OPEN_AGAIN, ENDED_MS);
    }
    interrupted = undefined;
  }

  function billsToKeep(): readonly KeptBill[] | undefined {
    // What is being sold must never lie there again.
    const isOpen = bill.cart.length > 0 && !bill.saleReview;
    const open = selling ?? (isOpen && billOfSale(saleIdOfBill()));
    const bills = open ? [...bill.held, open] : bill.held;
    return bills.length > 0 ? bills.map(withIds) : undefined;
  }

  /** Another item or customer may have the code when the bill is read again. */
  const withIds = ({ cart, cust, ...kept }: KeptBill): KeptBill => ({
    ...kept,
    cart: cart.map((line) => ({ ...line, c: shell.item(line.c)?.uid ?? line.c })),
    cust: cust && (D.customers.find(({ c }) => c === cust)?.uid ?? cust),
  });

  /** Gives what bills name by an id its present code, as soon as it is there. */
  function findMeant(): void {
    for (const each of [bill, ...bill.held]) {
      for (const line of each.cart) {
        if (!shell.item(line.c)) line.c = D.items.find(({ uid }) => uid === line.c)?.c ?? line.c;
      }
      each.cust = D.customers.find(({ uid }) => uid && uid === each.cust)?.c ?? each.cust;
    }
  }

  let isKeptSoon = false;
  function keepSoon(): void {
    if (isKeptSoon) return;
    isKeptSoon = true;
    platform.timers.after(KEEP_AFTER_MS, () => {
      isKeptSoon = false;
      void keeper.keep();
    });
  }

  async function keep(): Promise<void> {
    reading ??= read();
    if (await reading) await keeper.keep();
  }

  function openBill(): HeldBill {
    const { cart, disc, cmode, cust, pay, bank, draft } = bill;
    return { cart: cart.map((line) => ({ ...line })), disc, cmode, cust, pay, bank, ...(draft && { draft }) };
  }

  /** As it lies open, so that it needn't be stored once more for its sale. */
  const billOfSale = (saleId: string): KeptBill => ({ ...openBill(), wasOpen: true, saleId });

  function saleIdOfBill(): string {
    nextSaleId ??= platform.random.uuid();
    return nextSaleId;
  }

  function park(): void {
    bill.held = [...bill.held, openBill()];
    Object.assign(bill, nextBill());
    globalThis.ZarlenUndo?.clear('pos');
  }

  function holdBill(): void {
    // Nothing else could be meant: the next customer's bill isn't begun, and one waits.
    if (bill.cart.length === 0 && bill.held.length > 0) {
      recallBill();
      return;
    }
    const refusal = callIfThere('counterDiscountRefusal') || callIfThere('counterPaymentRefusal');
    if (refusal || bill.cart.length === 0) {
      shell.toast(refusal || 'Nothing to hold');
      return;
    }
    park();
    shell.posAll();
    // On a phone the goods for the next customer are far above the button.
    $('#posQ')?.focus();
    shell.toast(['Bill held · {count} on hold', { count: bill.held.length }]);
  }

  function recallBill(): void {
    const last = bill.held.at(-1);
    if (!last || bill.cart.length > 0) {
      shell.toast(last ? 'Hold or clear the current bill before recalling another.' : 'No held bills');
      return;
    }
    takeUp(last);
    shell.toast('Held bill recalled');
  }

  function takeUp(last: HeldBill): void {
    const pay = last.cmode === 'credit' ? last.pay : 'cash';
    Object.assign(bill, { draft: null }, last, { pay, tender: 0, held: bill.held.slice(0, -1) });
    globalThis.ZarlenUndo?.clear('pos');
    // What was typed there was meant for another bill.
    $('#posDisc')?.removeAttribute('aria-invalid');
    $(`#${ENDED}`)?.remove();
    // Its change is another customer's.
    callIfThere('hideCounterSaleDone');
    shell.posAll();
  }

  for (const button of ['#posHoldBtn', '#posHold2', '#posRecall']) {
    $(button)?.addEventListener('click', () => {
      shell.tap();
      if (button === '#posRecall') recallBill();
      else holdBill();
    });
  }
  listen(platform.page, 'zarlen:tenant-reset', () => {
    reading = undefined;
    selling = undefined;
    nextSaleId = undefined;
    keeper.release();
    $(`#${ENDED}`)?.remove();
  });
  listen(platform.page, 'zarlen:book-ready', () => void showKept());

  return {
    holdBill,
    recallBill,
    keepOpenBill: keepSoon,
    areBillsKept: keeper.isKept,
    takeSaleId() {
      const id = saleIdOfBill();
      nextSaleId = undefined;
      return id;
    },
    async keepBillOfSale(saleId) {
      // Where there is no book on disk that the next visit could ask, it must not find the bill.
      if (!callIfThere('bookSessionOnly')) selling = billOfSale(saleId);
      await Promise.race([keep(), platform.timers.wait(LONGEST_KEEP_MS)]);
    },
    forgetBillOfSale() {
      if (!selling) return;
      selling = undefined;
      keepSoon();
    },
    keepBillItems(change) {
      const goods = [bill, ...bill.held].flatMap(({ cart }) =>
        cart.map((line) => ({ line, item: shell.item(line.c) ?? { c: line.c } })),
      );
      const result = change();
      const moved = goods.filter(({ line, item }) => item.c !== line.c);
      for (const { line, item } of moved) line.c = item.c;
      findMeant();
      if (moved.length === 0) return result;
      globalThis.ZarlenUndo?.clear('pos');
      void keeper.keep();
      return result;
    },
  };
}

const isHeldBill = (value: Partial<KeptBill> | null): value is KeptBill =>
  Array.isArray(value?.cart) && value.cart.every(({ c, q }) => typeof c === 'string' && typeof q === 'string');
