import { isRecord } from '../../../packages/shared/record.ts';
import { type PersonsPlace, personsPlace } from '../../core/persons-place.ts';
import { say } from '../../core/phrases.ts';
import { secondPress } from '../../core/second-press.ts';
import { withdrawToast } from '../../core/toast.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { clearStickyDocumentId, getV6OfflineCreate, stickyDocumentId } from '../../services/document-identity.ts';
import { validateCartReceipt } from '../../services/pos-cart-values.ts';
import {
  type SubmissionResult,
  sendThrough,
  submitHeld,
  tellAnswered,
  tellRefused,
} from '../../services/reviews/held-submission.ts';
import { hearScans } from '../../services/till/till-keys.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { Transport } from '../../shared/http-client.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { Bill } from './bill.ts';
import type { Goods } from './goods.ts';
import { field, part, type TillPage } from './page.ts';
import type { CompletedSale } from './receipt.ts';
import { isSoldBefore, leavesSoldBill, needUnreversed, readSoldBefore, type SoldBefore } from './sold-before.ts';
import { type PosSale, saleOf, tenderProblem } from './ticket.ts';

/** What a form does in its own way. */
export interface CheckoutForm {
  /** What is said on a device that can't sell without the server. */
  readonly offline: string;
  readonly transport: Transport;
  /** Prices the bill by the tax rules that the server has now; fails when they can't be read. */
  readTax(): Promise<void>;
  /** Asks the last question before the sale is sent. */
  confirm?: (sale: PosSale) => Promise<boolean>;
  /** What the person has said about this sale beside its bill. */
  said?: () => Partial<PosSale['body']>;
  /** Asks in the form what the server wants to know first. */
  refused?: (error: unknown) => void;
  /** Hears how far the sale is. */
  stage(reached: SaleStage): void;
  /** Says that the sale is saved. */
  showSaved(sale: CompletedSale): void;
}

export type SaleStage =
  'validating' | 'sending' | 'response' | Exclude<SubmissionResult['end'], 'nothing'> | 'editing' | 'next';

const TAX_CHANGED = 'The tax rules have changed. Nothing was posted. Check the new total before you complete the sale.';

const isTaxRefusal = (error: unknown) => error instanceof ApiError && /^(OFFLINE_)?TAX_/.test(error.code ?? '');

/** Makes one sale of the bill, however often its button is pressed. Gives back what presses it. */
export function bindCheckout(page: TillPage, bill: Bill, goods: Goods, form: CheckoutForm): () => void {
  const { review } = page;
  const complete = part<HTMLButtonElement>(page, '[data-complete]');
  const told = secondPress(browserPlatform());
  review.scanned ??= [];
  const { scanned: later } = review;
  /** The request that this page has sent itself, or asked about. */
  let known: PosSale | null = null;
  // What goes by way of a review has another key, and the book of a device may have the sale before the server.
  const givesUp = form.transport === page && isHostedAccess();
  // Whoever comes back finds what became of the sale that was on its way when they left.
  bill.follow(() => {
    if (review.busy || review.intent === known) return;
    known = review.intent;
    void tellAnswered({ review, active: page.active }, press, { givesUp });
  });
  bill.follow(() => {
    if (later.length === 0 || !bill.isOpen() || bill.ticket().cart.length > 0) return;
    for (const code of later.splice(0)) void goods.addScanned(code);
  });

  /** Why the last try failed. Beside "Sale complete" it would say that the sale isn't saved. */
  let failure = '';

  function build(): PosSale {
    const ticket = bill.ticket();
    const preview = bill.preview();
    const problem = tenderProblem(ticket, preview);
    if (problem) {
      const wrong = field(page, ticket.method === 'Credit' ? 'customer' : 'tender');
      wrong.setAttribute('aria-invalid', 'true');
      wrong.setAttribute('aria-describedby', part(page, '[data-problem]').id);
      throw new Error(problem);
    }
    const sale = saleOf(ticket, preview, stickyDocumentId(review));
    return { ...sale, body: { ...sale.body, ...form.said?.() } };
  }

  /**
   * Reads the tax rules, which somebody has changed while the till was open. Only the next press sends what the sale comes
   * to by them.
   */
  async function priceAnew(): Promise<string> {
    try {
      await form.readTax();
      bill.preview();
      return TAX_CHANGED;
    } catch (error) {
      return reasonOf(error);
    }
  }

  async function checkout(closed: AbortController): Promise<void> {
    if (!told.answers()) return;
    const place = personsPlace();
    withdrawToast(failure);
    const early: string[] = [];
    hearScans(document, (code) => early.push(code), closed);
    const addEarly = () => {
      closed.abort();
      for (const code of early.splice(0)) void goods.addScanned(code);
    };
    // Goods that were scanned a moment ago belong to this sale. The search has said why some don't get there.
    if (!review.intent && !(await goods.arrived())) {
      place.leadTo(goods.search);
      return addEarly();
    }
    const isAsTold = review.intent !== null || bill.followDay();
    if (complete.disabled) return addEarly();
    if (!isAsTold) {
      told.asked();
      bill.fail(TAX_CHANGED);
      return addEarly();
    }
    if (!review.intent && bill.asksForTender(place)) return addEarly();
    let sent: PosSale | undefined = review.intent ?? undefined;
    let refusal: string | undefined;
    let before: SoldBefore | undefined;
    form.stage('validating');
    const result = await submitHeld<PosSale>({
      review,
      active: page.active,
      offline: getV6OfflineCreate() ? undefined : form.offline,
      build,
      ...(form.confirm && { confirm: form.confirm }),
      async send(ticket) {
        sent = ticket;
        known = ticket;
        const { id } = ticket.body;
        const wasSent = review.sentId === id;
        review.sentId = id;
        form.stage('sending');
        // The next visit must know that it may be sold.
        await review.keep?.();
        try {
          const answer = await sendThrough(form.transport, ticket);
          if (wasSent) await needUnreversed(page, id);
          return answer;
        } catch (error) {
          form.refused?.(error);
          if (isTaxRefusal(error)) refusal = await priceAnew();
          if (isSoldBefore(error)) before = await readSoldBefore(page, id);
          // The next press sells the bill as it stands by now.
          if (refusal === TAX_CHANGED || before?.isReversed) told.asked();
          throw error;
        }
      },
      accepts(answer, { body, preview }) {
        form.stage('response');
        validateCartReceipt(answer, body.id, preview.currency, body.sale_date, preview.total);
        return true;
      },
      unconfirmed: '',
    }).finally(() => closed.abort());
    if (!page.active()) {
      later.push(...early);
      // The customer may still be there.
      if (result.end === 'refused' && review.intent?.outcome) tellRefused('Sale', result.message);
      return;
    }
    const isSettled = result.end === 'saved' || result.end === 'refused' || result.end === 'approval';
    const isInBooks = result.end === 'refused' && isSoldBefore(result) && !before?.isReversed;
    if (isSettled && !isInBooks) clearStickyDocumentId(review);
    form.stage(result.end === 'nothing' ? 'editing' : result.end);
    if (result.end === 'nothing') return addEarly();
    if (result.end === 'saved') {
      startNext(place, result.answer, sent);
      return addEarly();
    }
    if (result.end === 'approval') {
      // A manager has the sale now: with its goods still on the bill it would be sold twice.
      page.toast(result.message, 'info');
      startNext(place);
      return addEarly();
    }
    if (isInBooks && before && (await leavesSoldBill(page, before))) {
      clearStickyDocumentId(review);
      form.stage('next');
      startNext(place);
      return addEarly();
    }
    if (!page.active()) return;
    // Somebody else may have sold them, or changed them.
    if (result.end === 'refused') void goods.refresh();
    const reason = (result.end === 'refused' && (refusal ?? (before && say(before.told)))) || result.message;
    failure = reason;
    page.toast(reason, 'error');
    bill.fail(reason);
    if (result.end === 'invalid') addEarly();
    else later.push(...early);
    const wrong = page.root.querySelector<HTMLElement>('[aria-invalid="true"]');
    place.leadTo(wrong ?? complete);
  }

  function startNext(place: PersonsPlace, answer?: unknown, sale?: PosSale): void {
    goods.search.value = '';
    bill.clear();
    // Further down the goods would move with each line of the next bill, away from under the finger.
    for (let place: Element | null = page.root; place; place = place.parentElement) place.scrollTop = 0;
    // The dialog gives the focus back to it.
    place.leadTo(goods.search);
    if (isRecord(answer) && sale) form.showSaved({ page, answer, ticket: sale, scanned: goods.addTyped });
    goods.loadProducts().catch((error: unknown) => page.toast(reasonOf(error), 'error'));
  }

  function press(): void {
    const closed = new AbortController();
    void checkout(closed).finally(() => closed.abort());
  }
  complete.addEventListener('click', press);
  return () => complete.click();
}
