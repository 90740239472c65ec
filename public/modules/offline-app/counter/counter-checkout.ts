import { type Phrase, say } from '../../../core/phrases.ts';
import { isNarrow } from '../../../core/widths.ts';
import { awaitsBusiness } from '../../../local/goods-ahead.ts';
import { holdUploads } from '../../../local/unconfirmed-saves.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { type CounterReceipt, counterPostedAmounts } from '../../../services/papers/shell-counter-receipt.ts';
import { NO_ZERO_RATE } from '../../../services/taxes/shell-tax-state.ts';
import { problemPhrase } from '../../../services/taxes/tax-review-policy.ts';
import type { PostedSale } from '../../../services/till/shell-confirm-counter-sale-storage.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { posMoney } from '../../../services/till/shell-pos-money.ts';
import type { Quote } from '../../../services/values/shell-calc.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isBookOpening } from '../../../shared/device-book.ts';
import type { SaleDraft } from '../../../shared/document-posting.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { ownerSnapshot } from '../../../shared/owner-snapshot.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { DocumentLine, Party, SyncMarks } from '../../../shared/shell-records.ts';
import type { AuthorityResult } from '../../../shared/write-through.ts';
import type { Shell } from '../context.ts';

declare module '../../../shared/document-posting.ts' {
  interface SaleDraft {
    roundingMinor?: string;
    /** It was rung up at the counter. */
    src?: 'pos';
  }
}

const NO_CONTROLS = 'The sales settings are missing on this device. Connect and open the app again. Your bill is kept.';
const OVER_LIMIT = "Over this customer's credit limit — allowed for a manager, and recorded";
const TOO_FEW =
  'only {quantity} of "{item}" in stock, less than this bill sells. Sell less of it, or receive the stock first.';

const BOOK_OPENING = 'Your books are still opening. The sale is completed as soon as they are open.';
const STILL_SAVING =
  'A name or an item on this bill is still being saved. The sale is completed as soon as that is done.';
const OTHER_BILL = 'The bill has changed meanwhile. Check it, then complete the sale.';

const LONGEST_WAIT_MS = 5_000;
const STEP_MS = 50;

/** Complete Sale: tests the bill, names the first thing that stands against it, or posts it. */
export function installCounterCheckout(shell: Shell): Record<string, never> {
  const { $, S, COUNTER_STATE: bill, toast } = shell;

  /** The last press, while it waits until the device book can post. */
  let waiting: object | undefined;

  $('#posComplete')?.addEventListener('click', () => {
    if (bill.saleReview) return;
    shell.tap();
    waiting = undefined;
    // Each test asks for the total and the tax rules.
    shell.withReadCache(() => complete());
  });

  const lacksBusiness = () => {
    const { __ZARLEN_V6_LOCAL__: book } = globalThis;
    return book ? awaitsBusiness(book) : false;
  };

  /** What the bill names and the device book doesn't know yet, as it was saved a moment ago, here or on another device. */
  function newOnBill(): SyncMarks[] {
    const customer = bill.pay === 'account' ? shell.cust(bill.cust) : undefined;
    // Goods that the server told of are posted ahead of the book.
    const goods = bill.cart.flatMap(({ c }) => shell.item(c) ?? []).filter(({ upto, asOf }) => !upto && !asOf);
    return [...(customer ? [customer] : []), ...goods].filter(shell.isOnItsWay);
  }

  /**
   * The goods are at the till before the device book is open, and on a new device before that has the business, without which
   * it posts nothing. Whoever was saved a moment ago comes into it last.
   */
  async function completeLater({ totalMinor }: Quote): Promise<void> {
    const { clock, timers } = shell.platform;
    const cart = shell.posCartKey();
    const owner = ownerSnapshot(personAndBusiness);
    const isTheirs = () => owner.holds() && !shell.bookLocked();
    const press = {};
    waiting = press;
    if (isBookOpening()) toast(BOOK_OPENING);
    while (isBookOpening() && isTheirs()) await timers.wait(STEP_MS);
    const end = clock.elapsed() + LONGEST_WAIT_MS;
    while (lacksBusiness() && clock.elapsed() < end) await timers.wait(STEP_MS);
    const coming = newOnBill();
    if (coming.length > 0) {
      toast(STILL_SAVING);
      await shell.sendFirst(...coming);
      shell.withdraw(STILL_SAVING);
    }
    if (waiting !== press || bill.saleReview || !isTheirs()) return;
    waiting = undefined;
    // Meanwhile the person may have changed the bill, and the download a price.
    const isSame = shell.posCartKey() === cart && attempt(() => shell.calc().totalMinor) === totalMinor;
    if (isSame) shell.withReadCache(() => complete(false));
    else if (bill.cart.length > 0) toast(OTHER_BILL);
  }

  function complete(mayWait = true): void {
    const quote = readyBill();
    if (!quote) return;
    // What follows is read from the device book.
    if (mayWait && (isBookOpening() || newOnBill().length > 0)) return void completeLater(quote);
    if (!mayBeOwed(quote) || !mayBeSold(quote) || !mayBePostedToday()) return;
    if (shell.callIfThere('mayOfferPin') && !(S.online && reachesServer(shell.platform))) return void offerPinFirst();
    if (shell.billNeedsServer()) shell.sellByServer(quote, bill.draft?.id);
    else if (mayWait && lacksBusiness()) void completeLater(quote);
    else void post(quote);
  }

  /** A browser without one keeps the sale only while its page is open. */
  async function offerPinFirst(): Promise<void> {
    const owner = ownerSnapshot(personAndBusiness);
    const cart = shell.posCartKey();
    await shell.offerPin();
    if (owner.holds() && !shell.bookLocked() && shell.posCartKey() === cart) shell.withReadCache(() => complete());
  }

  /** What stands beside the button already is pointed at: said once more, it would cover itself. */
  function refuse(phrase: Phrase): false {
    const warnings = $('#posPayWarn');
    if (warnings?.textContent?.includes(say(phrase))) warnings.focus();
    else toast(phrase);
    return false;
  }
  const refusePosting = (reason: string) => refuse(['Sale was not posted: {reason}', { reason }]);

  // What stands against the bill, in the order in which the person is told

  function readyBill(): Quote | null {
    const refusal = shell.counterPaymentRefusal() ?? shell.counterDiscountRefusal();
    if (refusal) {
      refuse(refusal);
      return null;
    }
    try {
      const quote = shell.calc();
      if (bill.cart.length > 0) return isAsTold(quote) && isPaid(quote) ? quote : null;
      refuse('Add at least one item');
    } catch (error) {
      refuse(reasonOf(error, 'The total can’t be worked out. Check the prices and the discount.'));
    }
    return null;
  }

  /** Another tax rate may have begun at midnight. The customer was told the total that stands on the screen. */
  function isAsTold({ totalMinor }: Quote): boolean {
    const [told, total] = [$('#posTotal')?.textContent, shell.posMoney(totalMinor)];
    if (!told || told === total) return true;
    // The screen says that it is another one.
    shell.posAll();
    return false;
  }

  function isPaid({ totalMinor }: Quote): boolean {
    const handed = shell.posTenderMinor();
    if (bill.pay !== 'cash' || (handed !== null && handed >= totalMinor)) return true;
    shell.posPayWarnOnly();
    // A finger taps what was given; on a phone the field would open the keyboard over it.
    if (bill.tender) $('#posPayWarn')?.focus();
    else $(isNarrow() ? '#posQuickCash > button' : '#posTender')?.focus();
    return false;
  }

  function mayBeOwed({ totalMinor }: Quote): boolean {
    if (bill.pay !== 'account') return true;
    try {
      const credit = shell.posCreditState(totalMinor);
      const refusal = posMoney.refusal(credit, shell.isCounterRole());
      if (refusal) return refuse(refusal);
      if (credit.over) toast(OVER_LIMIT);
      return true;
    } catch (error) {
      return refuse(reasonOf(error, 'It isn’t known what this customer owes. Take payment, or try again online'));
    }
  }

  function mayBeSold(quote: Quote): boolean {
    const refusal = shell.counterSaleRefusal(quote);
    if (refusal) return refusePosting(say(refusal));
    const isKnown = bill.cart.every(({ c }) => isOnServer(shell.item(c)));
    return isKnown || refusePosting(shell.saleRefusalText('product-not-yet-on-server'));
  }

  function mayBePostedToday(): boolean {
    const problem = periodProblem() ?? shell.counterTaxProblem();
    bill.blockedSale = problem && { cart: shell.posCartKey(), problem };
    if (!problem) return true;
    // It may have been settled on another device: then the next press sells.
    if (S.online) attempt(() => shell.callIfThere('learnServerTaxRate'));
    shell.posPayWarnOnly();
    return refuse(problemPhrase(problem));
  }

  function periodProblem() {
    const controls = globalThis.__ZarlenOfflineSales;
    if (!controls) return { code: 'SALE_PERIOD_REFUSED', message: NO_CONTROLS };
    try {
      controls.checkPeriod(shell.isoToday());
      return null;
    } catch (error) {
      return { code: String(codeOf(error) ?? 'SALE_PERIOD_REFUSED'), message: reasonOf(error, NO_CONTROLS) };
    }
  }

  /** The server wants a tax code of its own for what isn't taxed. */
  function itemWithoutTaxCode(): string | undefined {
    const needsCode = (shell.serverStdRate() ?? 0) > 0 && globalThis.__zarlenZeroTaxCode !== true;
    const items = needsCode ? bill.cart.flatMap(({ c }) => shell.item(c) ?? []) : [];
    return items.find((item) => shell.rateFor(item) === 0)?.n;
  }

  // Posting

  async function post(quote: Quote): Promise<void> {
    const no = shell.nextNo('inv', 'INV');
    const untaxed = itemWithoutTaxCode();
    if (untaxed !== undefined) return void refusePosting(say([NO_ZERO_RATE, { name: untaxed }]));

    const customer = (bill.pay === 'account' && shell.cust(bill.cust)) || null;
    // Also without the goods for which it was refused: the draft would be sold a second time.
    const uid = bill.draft?.id ?? shell.takeSaleId();
    const sale = { ...draftOf(no, quote, customer?.n, customer?.c), uid };
    const stock = shell.counterStockSnapshot(bill.cart);
    const prepared = {
      no,
      cart: bill.cart,
      receipt: receiptOf(no, quote, customer?.n ?? null),
      sale,
      lowerStock() {
        shell.applyCounterStockSnapshot(stock);
        return stock.flatMap(({ product }) => product ?? []);
      },
      owns: ownerSnapshot(personAndBusiness).holds,
      busy: false,
      isListed: false,
    };
    // On disk before the sale can be: a power cut between the two would leave a sale of which nobody is told.
    const begun = { no, id: uid };
    bill.saleReview = begun;
    await shell.keepBillOfSale(begun.id);
    if (bill.saleReview !== begun) return;
    bill.saleReview = null;
    if (!prepared.owns() || shell.bookLocked()) return;

    const answer = handOver(sale, customer);
    if (!answer.ok || !answer.id) {
      shell.forgetBillOfSale();
      // It may have been drawn while it had to stay as it was.
      shell.posAll();
      if (answer.draftSave) bill.draft = { id: begun.id };
      return sayRefusal(answer);
    }

    // It is sold. From here on nothing may fail before the counter knows it, or the bill would be sold again.
    const { id, result } = answer;
    const amounts = attempt(() => counterPostedAmounts(result, S.cur, exactAmount)) ?? null;
    Object.assign(sale, { v6: true, uid: id }, amounts?.fields);
    const review: PostedSale = { ...prepared, id, amounts };
    bill.saleReview = review;
    holdUploads('sale', id);
    // A phone may drop the page as soon as the customer has gone.
    await shell.callIfThere('keepUnsent');
    await shell.confirmCounterSaleStorage(review);
  }

  const exactAmount = (text: string) => shell.exactMoneyText(text, { required: true });

  function handOver(sale: SaleDraft, customer: Party | null): AuthorityResult {
    try {
      return shell.writeThroughSale(sale, customer);
    } catch (error) {
      // The engine answers and never fails: it was not asked.
      return { ok: false, reason: reasonOf(error, '') };
    }
  }

  async function sayRefusal(answer: AuthorityResult): Promise<void> {
    const owner = globalThis.ZarlenTenantSession?.context();
    // The reason is written anew once the bill has been kept as a draft.
    await answer.draftSave;
    if (globalThis.ZarlenTenantSession?.context() !== owner) return;
    const scarce = answer.reason === 'INSUFFICIENT_STOCK' && scarceItem();
    refusePosting(scarce ? say([TOO_FEW, scarce]) : shell.saleRefusalText(answer.reason));
  }

  /** What was sold elsewhere while the bill was on hold, or another till had it. */
  function scarceItem() {
    const { quantity, signedQuantity, quantityText } = documentMoney;
    for (const { c, q } of bill.cart) {
      const item = shell.item(c);
      const left = attempt(() => signedQuantity(item?.s));
      if (item && left !== undefined && quantity(q) > left) return { item: item.n, quantity: quantityText(left) };
    }
    return undefined;
  }

  /** A book that was closed and opened again is still theirs. */
  function personAndBusiness(): unknown[] {
    const { tenantId, userId } = globalThis.ZarlenTenantSession?.context() ?? {};
    return [tenantId, userId, S.cur];
  }

  function lines(): Required<Pick<DocumentLine, 'c' | 'n' | 'q' | 'r' | 'k'>>[] {
    return bill.cart.map(({ c, q }) => {
      const item = shell.item(c);
      return { c, n: item?.n ?? c, q, r: item?.p ?? '', k: item?.k ?? 0 };
    });
  }

  function draftOf(no: string, quote: Quote, party = 'Walk-in', cust?: string): SaleDraft {
    const items = bill.cart.flatMap(({ c }) => shell.item(c) ?? []);
    const standard = items.find((item) => shell.taxOf(item).code === 'STD');
    // The rate that is set on this device may still wait for the server.
    const rate = standard ? shell.rateFor(standard) : S.gst;
    return {
      ...(quote.calculationVersion && { calculationVersion: quote.calculationVersion }),
      no,
      ref: no,
      party,
      ...(cust && { cust }),
      dt: shell.isoToday(),
      due: shell.today(),
      amt: quote.total,
      tax: quote.tax,
      discountMinor: String(quote.discountMinor),
      roundingMinor: String(quote.roundingMinor),
      rate,
      mixed: items.some((item) => shell.rateFor(item) !== rate),
      res: 'sale',
      ln: lines(),
      src: 'pos',
      st: bill.pay === 'cash' ? 'Paid' : 'Open',
      fresh: true,
    };
  }

  function receiptOf(no: string, quote: Quote, party: string | null): CounterReceipt {
    const cash = bill.pay === 'cash';
    const { sub, disc, tax, total, totalMinor } = quote;
    return {
      no,
      date: shell.isoToday(),
      party,
      payName: cash ? 'Cash' : 'On account',
      currency: S.cur,
      lines: lines().map(({ n, q, r }, at) => ({
        name: n,
        qty: String(q),
        // Older books hold prices with commas, or as numbers.
        rate: shell.majorOf(shell.toMinor(r) ?? 0),
        amount: quote.lines[at]?.subtotal ?? '',
      })),
      sub,
      disc,
      tax,
      total,
      totalMinor,
      cash,
      tenderMinor: (cash && shell.posTenderMinor()) || 0n,
    };
  }

  return {};
}
