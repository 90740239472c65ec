import { isRecord } from '../../../packages/shared/record.ts';
import { type PersonsPlace, personsPlace } from '../../core/persons-place.ts';
import { say } from '../../core/phrases.ts';
import { secondPress } from '../../core/second-press.ts';
import { toast, withdrawToast } from '../../core/toast.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { clearStickyDocumentId, getV6OfflineCreate, stickyDocumentId } from '../../services/document-identity.ts';
import { validateCartReceipt } from '../../services/pos-cart-values.ts';
import {
  askHeld,
  type SubmissionResult,
  sendThrough,
  submitHeld,
  tellRefused,
} from '../../services/reviews/held-submission.ts';
import { hearScans } from '../../services/till/till-keys.ts';
import { ApiError } from '../../shared/api-error.ts';
import { listen } from '../../shared/events.ts';
import type { Transport } from '../../shared/http-client.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { Bill } from './bill.ts';
import type { Goods } from './goods.ts';
import { field, part, type TillPage } from './page.ts';
import type { CompletedSale } from './receipt.ts';
import {
  isSoldBefore,
  leavesSoldBill,
  needUnreversed,
  readSoldBefore,
  type SoldBefore,
  tellSaved,
} from './sold-before.ts';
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

/** What became of a press on the button. */
export interface SaleEnd {
  readonly place: PersonsPlace;
  readonly result: SubmissionResult;
  /** What went out. */
  readonly sent: PosSale | undefined;
  /** Why it was refused, where the till knows more than the server says. */
  readonly refusal?: string | undefined;
  /** What an earlier sending of the same bill became. */
  readonly before?: SoldBefore | undefined;
  /** What was scanned meanwhile. */
  readonly scanned: string[];
}

export type SaleStage =
  'validating' | 'sending' | 'response' | Exclude<SubmissionResult['end'], 'nothing'> | 'editing' | 'next';

const TAX_CHANGED = 'The tax rules have changed. Nothing was posted. Check the new total before you complete the sale.';

/** After these, a page that only stood still may be looked at again. */
const BACK = ['zarlen:route-change', 'zarlen:book-lock', 'hashchange'] as const;

/** The books have this very sale with other content. */
const isInBooks = ({ result, before }: SaleEnd) =>
  result.end === 'refused' && isSoldBefore(result) && !before?.isReversed;

const isTaxRefusal = (error: unknown) => error instanceof ApiError && /^(OFFLINE_)?TAX_/.test(error.code ?? '');

/** Makes one sale of the bill, however often its button is pressed. Gives back what presses it. */
export function bindCheckout(page: TillPage, bill: Bill, goods: Goods, form: CheckoutForm): () => void {
  const { review } = page;
  const complete = part<HTMLButtonElement>(page, '[data-complete]');
  const told = secondPress(browserPlatform());
  /** What was scanned while a sale was sent that isn't saved yet. It is the next customer's, whose bill begins once this one is empty. */
  const later: string[] = [];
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

  function accepts(answer: unknown, { body, preview }: PosSale): boolean {
    form.stage('response');
    validateCartReceipt(answer, body.id, preview.currency, body.sale_date, preview.total);
    return true;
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
    let sent: PosSale | undefined;
    let refusal: string | undefined;
    let before: SoldBefore | undefined;
    const owner = businessOwner();
    form.stage('validating');
    const result = await submitHeld<PosSale>({
      review,
      active: page.active,
      offline: getV6OfflineCreate() ? undefined : form.offline,
      build,
      ...(form.confirm && { confirm: form.confirm }),
      async send(ticket) {
        sent = ticket;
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
      accepts,
      unconfirmed: '',
    }).finally(() => closed.abort());
    await finish({ place, result, sent, refusal, before, scanned: early }, owner);
  }

  /** The bill is free, or the next begins, wherever the person is by now. */
  async function finish(end: SaleEnd, owner: OwnerSnapshot): Promise<void> {
    const { result, refusal } = end;
    const isSettled = result.end === 'saved' || result.end === 'refused' || result.end === 'approval';
    if (isSettled && !isInBooks(end)) clearStickyDocumentId(review);
    if (page.active()) return tellEnd(end);
    if (result.end === 'nothing' || !owner.holds()) return;
    // Nobody may sell it again, on whichever page the bill stands by now.
    if (result.end === 'saved' || result.end === 'approval') review.empty?.();
    if (result.end !== 'held') review.ended = end;
    review.refresh?.();
    // Perhaps they are here again, and have been told.
    if (!review.ended) return;
    if (result.end === 'saved') toast(tellSaved(result.answer));
    else if (result.end === 'refused') tellRefused('Sale', refusal ?? result.message);
  }

  /** Whoever comes back finds what became of the sale that was being saved when they left, or got no answer. */
  async function lookAgain(): Promise<void> {
    tellLeft();
    const { intent: sent } = review;
    if (!sent || !page.active()) return;
    const owner = businessOwner();
    const result = await askHeld({ review, accepts });
    if (result) await finish({ place: personsPlace(), result, sent, scanned: [] }, owner);
  }

  function tellLeft(): void {
    const { ended } = review;
    if (!ended || review.busy || !page.active()) return;
    review.ended = undefined;
    // The next sale has begun already.
    if (ended.result.end !== 'refused' && bill.ticket().cart.length > 0) return;
    void tellEnd({ ...ended, place: personsPlace() });
  }
  bill.follow(tellLeft);
  for (const event of BACK) {
    listen(window, event, () => browserPlatform().timers.after(0, lookAgain), { signal: page.signal });
  }
  browserPlatform().timers.after(0, lookAgain);

  async function tellEnd(end: SaleEnd): Promise<void> {
    const { place, result, sent, refusal, before, scanned } = end;
    const addScanned = () => {
      for (const code of scanned.splice(0)) void goods.addScanned(code);
    };
    form.stage(result.end === 'nothing' ? 'editing' : result.end);
    if (result.end === 'nothing') return addScanned();
    if (result.end === 'saved') {
      startNext(place, result.answer, sent);
      return addScanned();
    }
    if (result.end === 'approval') {
      // A manager has the sale now: with its goods still on the bill it would be sold twice.
      page.toast(result.message, 'info');
      startNext(place);
      return addScanned();
    }
    if (isInBooks(end) && before && (await leavesSoldBill(page, before))) {
      clearStickyDocumentId(review);
      form.stage('next');
      startNext(place);
      return addScanned();
    }
    if (!page.active()) return;
    // Somebody else may have sold them, or changed them.
    if (result.end === 'refused') void goods.refresh();
    const reason = (result.end === 'refused' && (refusal ?? (before && say(before.told)))) || result.message;
    failure = reason;
    page.toast(reason, 'error');
    bill.fail(reason);
    if (result.end === 'invalid') addScanned();
    else later.push(...scanned);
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

  complete.addEventListener('click', () => {
    const closed = new AbortController();
    void checkout(closed).finally(() => closed.abort());
  });
  return () => complete.click();
}
