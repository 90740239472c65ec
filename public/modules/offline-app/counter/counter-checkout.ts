import { showWork } from '../../../core/busy-button.ts';
import { personsPlace } from '../../../core/persons-place.ts';
import { awaitsBusiness } from '../../../local/goods-ahead.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import type { Quote } from '../../../services/values/shell-calc.ts';
import { isBookOpening, SAID_UNTIL_OPEN_MS } from '../../../shared/device-book.ts';
import type { SyncMarks } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { postBill, sellerSnapshot } from './post-bill.ts';
import { createSaleChecks, withdrawRefusal } from './sale-checks.ts';

const BOOK_OPENING = 'Your books are still opening. The sale is completed as soon as they are open.';
const STILL_SAVING =
  'A name or an item on this bill is still being saved. The sale is completed as soon as that is done.';
const OTHER_BILL = 'The bill has changed meanwhile. Check it, then complete the sale.';

const LONGEST_WAIT_MS = 5_000;
/** So long new records are awaited at most. What is said of it stays until then. */
const LONGEST_SAVING_MS = 10_000;
const STEP_MS = 50;
/** Mostly the receipt is there sooner, on a slow phone too. To show that it is under way would only put it off. */
const SHOWN_AFTER_MS = 400;

/** Complete Sale: tests the bill, names the first thing that stands against it, or posts it. */
export function installCounterCheckout(shell: Shell): Record<string, never> {
  const { $, S, COUNTER_STATE: bill, toast } = shell;
  const button = $('#posComplete');
  let place = personsPlace();
  const checks = createSaleChecks(shell, () => place);
  /** The last press, while it waits until the device book can post. */
  let waiting: object | undefined;

  button?.addEventListener('click', () => {
    shell.tap();
    place = personsPlace();
    withdrawRefusal(shell);
    const press = {};
    waiting = press;
    const { cart } = bill;
    shell.afterNewItem((isThere) => {
      // Why it isn't, stands beside it.
      if (waiting !== press || !isThere) return;
      waiting = undefined;
      const isSame = cart.every((line, at) => line === bill.cart[at]) && bill.cart.length <= cart.length + 1;
      // Each test asks for the total and the tax rules.
      if (isSame) shell.withReadCache(() => complete());
      else toast(OTHER_BILL);
    });
  });

  function complete(mayWait = true): void {
    // It is being sold. An earlier press that had to wait comes here, too.
    if (bill.saleReview) return;
    const quote = checks.readyBill();
    if (!quote) return;
    // What follows is read from the device book.
    if (mayWait && (isBookOpening() || isComing() || newOnBill(shell).length > 0)) return void completeLater(quote);
    if (!checks.mayBeSold(quote)) return;
    if (shell.callIfThere('mayOfferPin') && !isOnline()) return void offerPinFirst();
    if (shell.billNeedsServer()) shell.sellByServer(quote, bill.draft?.id);
    else sellHere(quote);
  }

  function sellHere(quote: Quote): void {
    const posting = postBill(shell, quote);
    const stopTimer = shell.platform.timers.after(SHOWN_AFTER_MS, () => button && showWork(button, posting));
    void posting.finally(stopTimer);
  }

  const isOnline = () => S.online && reachesServer(shell.platform);
  /** On a slow line the goods of a new page are there long before the business and the tax rules by which its book sells. */
  const isComing = () => isOnline() && (checks.lackRules() || lacksBusiness() || !shell.hasSeries());

  /**
   * Completes the sale once the device book can post it. The goods are at the till before that is open, and on a new device
   * before it has the business; whoever was saved a moment ago comes into it last.
   */
  async function completeLater({ totalMinor }: Quote): Promise<void> {
    const { clock, timers } = shell.platform;
    const { cart } = bill;
    const key = shell.posCartKey();
    const seller = sellerSnapshot(shell);
    const isTheirs = () => seller.holds() && !shell.bookLocked();
    /** Meanwhile the person may change the bill, or ring up the same for the next customer. */
    const isWanted = () => isTheirs() && bill.cart === cart && shell.posCartKey() === key;
    const press = {};
    waiting = press;
    if (isBookOpening() || isComing()) toast(BOOK_OPENING, SAID_UNTIL_OPEN_MS);
    // After failed attempts, the next one by itself may be a minute away.
    if (isOnline() && checks.lackRules()) attempt(() => shell.callIfThere('learnServerTaxRate'));
    // The server answers with the epoch of its books, and with the till's own series.
    if (isOnline() && !shell.hasSeries()) globalThis.ZarlenUploader?.serverEpoch().catch(() => {});
    while (isBookOpening() && isWanted()) await timers.wait(STEP_MS);
    const end = clock.elapsed() + LONGEST_WAIT_MS;
    while (isComing() && isWanted() && clock.elapsed() < end) await timers.wait(STEP_MS);
    // A bad line may have swallowed the answer: from now on it is asked for anew.
    if (isComing()) globalThis.ZarlenUploader?.forgetKeptReads();
    shell.withdraw(BOOK_OPENING);
    const coming = isWanted() ? newOnBill(shell) : [];
    if (coming.length > 0) {
      toast(STILL_SAVING, LONGEST_SAVING_MS);
      await shell.sendFirst(...coming);
      shell.withdraw(STILL_SAVING);
    }
    if (waiting !== press || !isTheirs()) return;
    waiting = undefined;
    // The download may have changed a price.
    const isSame = isWanted() && attempt(() => shell.calc().totalMinor) === totalMinor;
    if (isSame) shell.withReadCache(() => complete(isBookOpening()));
    else if (bill.cart.length > 0) toast(OTHER_BILL);
  }

  /** Offers a PIN, then goes on. A browser without one keeps the sale only while its page is open. */
  async function offerPinFirst(): Promise<void> {
    const seller = sellerSnapshot(shell);
    const cart = shell.posCartKey();
    await shell.offerPin();
    if (seller.holds() && !shell.bookLocked() && shell.posCartKey() === cart) shell.withReadCache(() => complete());
  }

  return {};
}

function lacksBusiness(): boolean {
  const { __ZARLEN_V6_LOCAL__: book } = globalThis;
  return book ? awaitsBusiness(book) : false;
}

/** What the bill names and the device book doesn't know yet: it was saved a moment ago, here or on another device. */
function newOnBill({ COUNTER_STATE: bill, cust, item, isOnItsWay }: Shell): SyncMarks[] {
  const customer = bill.pay === 'account' ? cust(bill.cust) : undefined;
  // Goods that the server told of are posted ahead of the book.
  const goods = bill.cart.flatMap(({ c }) => item(c) ?? []).filter(({ upto, asOf }) => !upto && !asOf);
  return [...(customer ? [customer] : []), ...goods].filter(isOnItsWay);
}
