import { CodedError } from '../../../packages/shared/coded-error.ts';
import { paintWhole } from '../../core/paint-whole.ts';
import type { PersonsPlace } from '../../core/persons-place.ts';
import { isNarrow } from '../../core/widths.ts';
import { writeText } from '../../core/write-list.ts';
import { clearStickyDocumentId } from '../../services/document-identity.ts';
import { isPositiveDecimal } from '../../services/exact-input.ts';
import type { SaleBreakdown } from '../../services/exact-sale-total.ts';
import { hearLines } from '../../services/till/heard-line.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { createBillFields, hearFields } from './bill-fields.ts';
import { type BillForm, TILL_FORM } from './bill-form.ts';
import { buyerName } from './customers.ts';
import {
  drawAwaited,
  drawFigures,
  drawLineCount,
  drawNoFigures,
  drawProblem,
  lockReviewedTicket,
} from './draw-bill.ts';
import { createLines, type Lines } from './lines.ts';
import { part, showOnly, type TillPage } from './page.ts';
import { type CartLine, chargesTax, type OpenTicket, posTax, type TaxReads, ticketFigures } from './ticket.ts';

/** The current sale: its lines, its terms, and what it comes to. */
export interface Bill extends Pick<Lines, 'add' | 'stepLast' | 'restock'> {
  /** False while a sale is being sent or its outcome is open: then nothing may change. */
  isOpen(): boolean;
  /** Tells that more goods are looked up for it, or that all are there. */
  awaitGoods(isMore: boolean): void;
  /** While it is held, only goods that were scanned before get on the bill, and nobody changes anything. */
  hold(isHeld: boolean): void;
  ticket(): OpenTicket;
  /** What the bill comes to, or an error that says why nobody can say. */
  preview(): SaleBreakdown;
  setTax(tax: TaxReads): void;
  /** Chooses the customer of the bill that the till was left with, once the list is there. */
  restoreCustomer(): void;
  /** Takes up the bill that the till was left with, its customer included. Call it once the list of customers is there. */
  takeUp(left: OpenTicket): void;
  /** Puts these lines on the bill in place of what was there. */
  setLines(lines: readonly CartLine[]): void;
  /** An empty bill for the next customer; once the form is left, also one of the day and on the usual terms. */
  clear(isLeft?: boolean): void;
  /** True where money is expected and nobody has said how much there was: then whoever waits is led to the question for it. */
  asksForTender(place: PersonsPlace): boolean;
  /** A bill that was begun before midnight is sold on the new day. False when it comes to another total there. */
  followDay(): boolean;
  /** Calls this after each change of the bill. */
  follow(changed: () => void): void;
  /** Says why the sale wasn't completed, until something is changed. */
  fail(message: string): void;
  renderCart(): void;
}

export function createBill(page: TillPage, form: BillForm = TILL_FORM): Bill {
  const { root, active, review } = page;
  const customer = part<HTMLSelectElement>(page, '[name="customer"]');
  const complete = part<HTMLButtonElement>(page, '[data-complete]');
  const fields = createBillFields(page, form);
  const { date, tender, buyer } = fields;

  let tax: TaxReads = null;
  let failure = '';
  let isHeld = false;
  let isAwaited = false;
  let isComputed = false;
  const followers: (() => void)[] = [];

  const isOpen = () => active() && !review.busy && !review.intent;
  const lines = createLines(page, {
    hasRates: form.hasRates,
    day: () => date.value,
    isOpen,
    changed({ name }, qty) {
      // Until then it is the same sale, also when its request was given up: the server may have it.
      if (lines.all().length === 0) clearStickyDocumentId(review);
      forgetFailure();
      renderCart();
      heard.tell(name, qty, part(page, '[data-figure="total"]').textContent);
    },
  });
  const heard = hearLines(part(page, '[data-cart]'));

  const ticket = (): OpenTicket => ({ cart: lines.all(), tax, ...fields.read() });
  const preview = (of = ticket()) => {
    form.check();
    fields.check();
    return ticketFigures(of);
  };
  /** What the bill comes to, whatever was paid. */
  const beforePayment = () => preview({ ...ticket(), tender: '0' });

  // Drawing

  function renderCart(): void {
    if (!active()) return;
    lines.draw();
    recalc();
  }

  function recalc(): void {
    if (!active()) return;
    lockReviewedTicket(page, buyer.method(), isHeld);
    void review.keep?.();
    // The list may be out of sight.
    writeText(root.querySelector('[data-buyer]'), buyerName(customer));
    drawLineCount(page, lines.all().length);
    const kept = review.intent;
    const day = kept?.body.sale_date ?? date.value;
    // The shop may have been registered on another day.
    showOnly(page, '[data-taxed]', chargesTax(tax, day));
    const draw = (figures: SaleBreakdown, given: string | undefined) =>
      drawFigures(page, form, {
        figures,
        day,
        method: buyer.method(),
        given,
        applied: kept?.body.amount_received,
        hasLines: lines.all().length > 0,
        hasCustomer: customer.value !== '',
        tax: kept ? undefined : posTax(ticket()),
      });
    isComputed = false;
    try {
      draw(kept?.preview ?? preview(), kept?.ticket.tender ?? ticket().tender);
      drawProblem(page, failure);
      form.drawn(true);
      isComputed = true;
    } catch (error) {
      // Once that is settled, the refusal before it is over, too. While the till opens, nothing is settled yet.
      if (tax) failure = '';
      try {
        draw(beforePayment(), undefined);
      } catch {
        drawNoFigures(page, form);
      }
      drawProblem(page, reasonOf(error), error instanceof CodedError ? error.code : '');
      form.drawn(false);
    }
    followGoods();
    paintWhole(complete.parentElement, part(page, '[data-paid]').parentElement);
    for (const changed of followers) changed();
  }

  /** Goods that are looked up belong to the sale, whose button waits for them: it may be pressed before the first is there. */
  function followGoods(): void {
    drawAwaited(page, isAwaited);
    const hasGoods = isAwaited || lines.all().length > 0;
    complete.disabled = !isComputed || review.busy || isHeld || !hasGoods;
  }

  function forgetFailure(): void {
    failure = '';
    for (const wrong of [tender, customer]) {
      wrong.removeAttribute('aria-invalid');
      wrong.removeAttribute('aria-describedby');
    }
  }

  hearFields(page, fields, {
    isOpen,
    total: beforePayment,
    changed(isOtherDay) {
      forgetFailure();
      if (isOtherDay) renderCart();
      else recalc();
    },
  });
  // On a phone the bill lies below the goods.
  part(page, '[data-to-bill]').addEventListener('click', () => {
    part(page, '[data-bill]').scrollIntoView({ block: 'start' });
  });

  // From one bill to the next

  function show(left: OpenTicket | undefined): void {
    if (!left?.cart.length) return;
    lines.replace(left.cart);
    fields.write(left);
  }

  buyer.sellAs('walkin');
  show(review.intent?.ticket ?? review.openTicket?.());
  review.openTicket = () => ({ ...ticket(), ...fields.daysToKeep() });
  review.hasDraft = () => !review.intent && lines.all().length > 0;
  review.refresh = recalc;

  return {
    add(line) {
      if (lines.all().length === 0) fields.followDay();
      return lines.add(line);
    },
    stepLast: lines.stepLast,
    restock(goods) {
      if (!isOpen()) return;
      lines.restock(goods);
      recalc();
    },
    isOpen,
    awaitGoods(isMore) {
      isAwaited = isMore;
      followGoods();
    },
    hold(held) {
      isHeld = held;
      recalc();
    },
    ticket,
    preview,
    setTax(read) {
      tax = read;
      // Somebody may be typing in a line.
      recalc();
    },
    restoreCustomer: buyer.restore,
    takeUp(left) {
      show(left);
      buyer.restore();
      renderCart();
    },
    setLines(given) {
      lines.replace(given);
      renderCart();
    },
    clear(isLeft = false) {
      lines.replace([]);
      fields.clear(isLeft);
      forgetFailure();
      renderCart();
    },
    asksForTender(place) {
      const { method, tender: given } = ticket();
      const isAsked = method !== 'Credit' && !isPositiveDecimal(given) && isPositiveDecimal(preview().total);
      // A finger taps what was given; on a phone the field would open the keyboard over it.
      if (isAsked) place.leadTo(isNarrow() ? part(page, '[data-quick] > button') : tender);
      return isAsked;
    },
    followDay() {
      const total = part(page, '[data-figure="total"]');
      const told = total.textContent;
      fields.followDay();
      return total.textContent === told;
    },
    follow: (changed) => void followers.push(changed),
    fail(message) {
      failure = message;
      recalc();
    },
    renderCart,
  };
}
