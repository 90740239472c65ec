/*
 * Parks the bill on the counter in a list, newest last, and brings the newest back on request. The
 * list lives in the shared counter state and is written whole to the command drafts after each
 * change. Stored bills are read once and merged in before the first write, and a tenant reset
 * makes the next use read again.
 */
import { say } from '../../core/phrases.ts';
import { type HeldBill, nextBill } from '../../shared/counter-state.ts';
import { listen } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import type { Shell } from './context.ts';

/** Parking one customer's bill to serve the next. Parked bills outlive a reload: a locked book reloads the page. */
export interface HeldBillFunctions {
  holdBill(): void;
  /** Brings back the bill that was held last. */
  recallBill(): void;
  /** Holds what is on the counter without a word, before the page goes. */
  parkOpenBill(): Promise<void>;
}

declare module './context.ts' {
  interface ShellFunctions extends HeldBillFunctions {}
}

const KEPT_AS = 'counter-held-bills';

export function installHeldBills(shell: Shell): HeldBillFunctions {
  const { $, COUNTER_STATE: bill, callIfThere, platform } = shell;
  /** Reads the bills of the last visit, once for each business; undefined until then. */
  let reading: Promise<boolean> | undefined;

  async function read(): Promise<boolean> {
    const owner = businessOwner();
    try {
      const kept = await globalThis.ZarlenCommandDrafts?.loadCommandState(KEPT_AS);
      if (!owner.holds()) return false;
      // Stored bills go before those parked while the read was running, so the newest stays last
      // for recall.
      if (Array.isArray(kept)) bill.held = [...kept.filter(isHeldBill), ...bill.held];
      return true;
    } catch (error) {
      console.warn('[counter] held bills could not be read:', error);
      // Forgetting the failed read lets the next hold or recall try again.
      reading = undefined;
      return false;
    }
  }

  async function showKept(): Promise<void> {
    if (reading) return;
    reading = read();
    if (await reading) shell.posAll();
  }

  async function keep(): Promise<void> {
    const owner = businessOwner();
    // Joins a read that is under way or starts one, so the list written below includes the stored
    // bills.
    reading ??= read();
    // Bills that couldn't be read must not be written over.
    if (!(await reading) || !owner.holds()) return;
    try {
      await globalThis.ZarlenCommandDrafts?.saveCommandState(KEPT_AS, bill.held);
    } catch (error) {
      console.warn('[counter] held bills could not be kept:', error);
    }
  }

  function park(): void {
    const { cart, disc, cmode, cust, pay, bank } = bill;
    // The lines are copied, so a later change to a line object can't alter the parked bill.
    bill.held = [...bill.held, { cart: cart.map((line) => ({ ...line })), disc, cmode, cust, pay, bank }];
    Object.assign(bill, nextBill());
    globalThis.ZarlenUndo?.clear('pos');
  }

  function holdBill(): void {
    const refusal = callIfThere('counterDiscountRefusal') || callIfThere('counterPaymentRefusal');
    if (refusal || bill.cart.length === 0) {
      shell.toast(say(refusal || 'Nothing to hold'));
      return;
    }
    park();
    shell.posAll();
    void keep();
    shell.toast(say(['Bill held · {count} on hold', { count: bill.held.length }]));
  }

  function recallBill(): void {
    const last = bill.held.at(-1);
    if (!last || bill.cart.length > 0) {
      shell.toast(say(last ? 'Hold or clear the current bill before recalling another.' : 'No held bills'));
      return;
    }
    // Only a credit bill keeps its way of paying; any other comes back as cash, with nothing
    // tendered.
    const pay = last.cmode === 'credit' ? last.pay : 'cash';
    // The later fields win over those of the held bill. With three bills held, the third returns
    // and two stay.
    Object.assign(bill, last, { pay, tender: 0, held: bill.held.slice(0, -1) });
    globalThis.ZarlenUndo?.clear('pos');
    // What was typed there was meant for another bill.
    $('#posDisc')?.removeAttribute('aria-invalid');
    shell.posAll();
    void keep();
    shell.toast(say('Held bill recalled'));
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
  });
  listen(platform.page, 'zarlen:book-ready', () => void showKept());

  return {
    holdBill,
    recallBill,
    // Skips the refusals that stop a normal hold, and resolves only after the attempt to store, so
    // the caller can wait before leaving.
    async parkOpenBill() {
      if (bill.cart.length === 0 || bill.saleReview) return;
      park();
      shell.posAll();
      await keep();
    },
  };
}

/**
 * One line without a text code and quantity drops the whole stored bill.
 */
const isHeldBill = (value: Partial<HeldBill> | null): value is HeldBill =>
  Array.isArray(value?.cart) && value.cart.every(({ c, q }) => typeof c === 'string' && typeof q === 'string');
