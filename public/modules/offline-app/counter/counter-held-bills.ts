import { type HeldBill, nextBill } from '../../../shared/counter-state.ts';
import type { Shell } from '../context.ts';
import { followCodes } from './bill-codes.ts';
import { hideEnded } from './ended-sale.ts';
import { createKeptBills, openBill } from './kept-bills.ts';

/**
 * Parking one customer's bill to serve the next. The parked bills and the open one outlive the page and the session: whoever
 * comes back to this business finds them as they were.
 */
export interface HeldBillFunctions {
  /** Puts the bill aside. With an empty one, it brings back what waits. */
  holdBill(): void;
  /** Brings back the bill that was held last. */
  recallBill(): void;
  /** Call it when the person leaves the till: a customer who was chosen and bought nothing isn't the next one. */
  forgetBuyer(): void;
  /** The bill that the last visit left open may still come. */
  areBillsComing(): boolean;
  /** Keeps the open bill on disk, once it was drawn. Call it after every change of the bill. */
  keepOpenBill(): void;
  /** Whether all bills are on disk as they are now, so that the next visit finds them. */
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

export function installHeldBills(shell: Shell): HeldBillFunctions {
  const { $, COUNTER_STATE: bill, callIfThere } = shell;
  const kept = createKeptBills(shell, takeUp);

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
    bill.held = [...bill.held, openBill(shell)];
    Object.assign(bill, nextBill());
    globalThis.ZarlenUndo?.clear('pos');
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

  /** Puts the bill that was held last on the counter. */
  function takeUp(last: HeldBill): void {
    const pay = last.cmode === 'credit' ? last.pay : 'cash';
    Object.assign(bill, { draft: null }, last, { pay, tender: 0, held: bill.held.slice(0, -1) });
    globalThis.ZarlenUndo?.clear('pos');
    // What was typed there was meant for another bill.
    $('#posDisc')?.removeAttribute('aria-invalid');
    hideEnded(shell);
    // Its change is another customer's.
    callIfThere('hideCounterSaleDone');
    shell.posAll();
  }

  for (const button of ['#posHoldBtn', '#posHold2', '#posRecall']) {
    $(button)?.addEventListener('click', () => {
      shell.tap();
      shell.afterNewItem(button === '#posRecall' ? recallBill : holdBill);
    });
  }

  return {
    holdBill,
    recallBill,
    forgetBuyer() {
      if (bill.cart.length === 0 && !bill.saleReview) Object.assign(bill, { cmode: 'walkin', cust: null, pay: 'cash' });
    },
    areBillsComing: kept.areComing,
    keepOpenBill: kept.keepSoon,
    areBillsKept: kept.areKept,
    takeSaleId: kept.takeSaleId,
    keepBillOfSale: kept.keepBillOfSale,
    forgetBillOfSale: kept.forgetBillOfSale,
    keepBillItems(change) {
      const { result, isMoved } = followCodes(shell, change);
      if (!isMoved) return result;
      globalThis.ZarlenUndo?.clear('pos');
      kept.keep();
      return result;
    },
  };
}
