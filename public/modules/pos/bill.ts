import { CodedError } from '../../../packages/shared/coded-error.ts';
import { tell } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { clearStickyDocumentId } from '../../services/document-identity.ts';
import { decimalString, typedNumber } from '../../services/exact-input.ts';
import { exactSaleTotal, type SaleBreakdown } from '../../services/exact-sale-total.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import { cartChange, cartPaymentAmount, type TenderMethod } from '../../services/pos-cart-values.ts';
import { TREATMENT_NEEDED } from '../../services/tax-review-policy.ts';
import { hearLines } from '../../services/till/heard-line.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { buyerName } from './customers.ts';
import { createLines, type Lines } from './lines.ts';
import { CREDIT_DAYS, field, part, type TillPage, taxSettingsLink, UNKNOWN } from './page.ts';
import { type CartLine, type OpenTicket, posTax, type TaxReads, ticketFigures } from './ticket.ts';

/** The current sale: its lines, its terms, and what it comes to. */
export interface Bill extends Pick<Lines, 'add' | 'stepLast' | 'restock'> {
  /** False while a sale is being sent or its outcome is open: then nothing may change. */
  isOpen(): boolean;
  ticket(): OpenTicket;
  /** What the bill comes to, or an error that says why nobody can say. */
  preview(): SaleBreakdown;
  setTax(tax: TaxReads): void;
  /** Chooses the customer of the bill that the till was left with, once the list is there. */
  restoreCustomer(): void;
  /** Makes it the one that the till was left with, its customer included. Belongs after the list of customers is there. */
  takeUp(left: OpenTicket): void;
  /** Puts these on it in place of what was there. */
  setLines(lines: readonly CartLine[]): void;
  /** An empty bill for the next customer; once the form is left, also one of the day and on the usual terms. */
  clear(isLeft?: boolean): void;
  /** Says why the sale wasn't completed, until something is changed. */
  fail(message: string): void;
  renderCart(): void;
}

/** What a form has beyond the fields of the till. */
export interface BillForm {
  /** What the button says, also while it works. */
  readonly send: string;
  readonly sending: string;
  /** Prices can be changed, too. */
  readonly hasRates: boolean;
  /** The rest of the ticket, as its fields have it. */
  read(): Partial<OpenTicket>;
  /** Writes that rest into its fields. */
  show(ticket: OpenTicket): void;
  /** Empties those fields. */
  readonly clear?: () => void;
  /** Back to the usual terms. With it, they and the day stay as they are from one sale to the next, until the form is left. */
  readonly forget?: () => void;
  /** Fails while nothing can be computed yet. */
  check(): void;
  /** After every computation. */
  drawn(isComputed: boolean): void;
}

const TILL: BillForm = {
  send: 'Complete Sale',
  sending: 'Complete Sale',
  hasRates: false,
  read: () => ({}),
  show() {},
  check() {},
  drawn() {},
};

const KEPT = 'It isn’t known whether this sale was saved. The bill is kept: tap Retry. Don’t enter it again.';
/** What the owner can settle where the tax rules are reviewed. */
const TAX_REVIEWS: ReadonlySet<string> = new Set([
  'TAX_RULE_REVIEW_REQUIRED',
  'TAX_LOCATION_UNCONFIGURED',
  'TAX_RULE_RATE_CHANGED',
]);

export function createBill(page: TillPage, form: BillForm = TILL): Bill {
  const { root, active, review } = page;
  const customer = part<HTMLSelectElement>(page, '[name="customer"]');
  const date = field(page, 'date');
  const due = field(page, 'due');
  const discount = field(page, 'discount');
  const tender = field(page, 'tender');
  const problem = part(page, '[data-problem]');
  const complete = part<HTMLButtonElement>(page, '[data-complete]');

  let method: TenderMethod = 'Cash';
  let tax: TaxReads = null;
  let failure = '';
  let today = date.value;
  /** Of the bill that the till was left with, until the list has come in which to choose them. */
  let awaitedCustomer = '';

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
      hear(name, qty, part(page, '[data-figure="total"]').textContent);
    },
  });
  const hear = hearLines(part(page, '[data-cart]'));

  const ticket = (): OpenTicket => ({
    cart: lines.all(),
    date: date.value,
    // What isn't shown isn't meant.
    dueDate: due.closest('[hidden]') ? '' : due.value,
    customerId: customer.value || awaitedCustomer,
    discount: typedNumber(discount.value),
    method,
    tender: method === 'Credit' ? '0' : typedNumber(tender.value) || '0',
    tax,
    notes: 'POS',
    ...form.read(),
  });
  const preview = () => {
    form.check();
    // Half a day reads as none, and the sale would be due at no time.
    if (due.validity.badInput && !due.closest('[hidden]')) throw new Error('Enter a valid calendar date.');
    return ticketFigures(ticket());
  };

  function renderCart(): void {
    if (!active()) return;
    lines.draw();
    recalc();
  }

  function recalc(): void {
    if (!active()) return;
    lockReviewedTicket();
    void review.keep?.();
    // The list may be out of sight.
    part(page, '[data-buyer]').textContent = buyerName(customer);
    const kept = review.intent;
    const day = kept?.body.sale_date ?? date.value;
    try {
      const figures = kept?.preview ?? preview();
      const { currency, total } = figures;
      const given = kept?.ticket.tender ?? ticket().tender;
      const applied = kept?.body.amount_received ?? cartPaymentAmount(total, given, method, currency, day);
      const change = cartChange(total, given, currency, day);
      const money = (amount: string) => fmt.money(amount, currency, day);
      // Short cash goes on the account of whoever is chosen.
      const isOwed = method !== 'Credit' && change.hasTender && !change.covered && customer.value !== '';
      for (const only of root.querySelectorAll<HTMLElement>('[data-owed]')) only.hidden = !isOwed;
      paint({
        subtotal: money(figures.subtotal),
        discount: `−${money(figures.discount)}`,
        tax: money(figures.tax),
        total: money(total),
        applied: money(applied),
        change: money(change.amount),
        owed: money(figures.due),
      });
      part(page, '[data-figure="change"]').classList.toggle('is-covered', change.covered && change.hasTender);
      showProblem(failure);
      complete.disabled = review.busy || lines.all().length === 0;
      form.drawn(true);
    } catch (error) {
      // Once that is settled, the refusal before it is over, too.
      failure = '';
      paint({});
      showProblem(reasonOf(error), error instanceof CodedError ? error.code : '');
      complete.disabled = true;
      form.drawn(false);
    }
  }

  function paint(figures: Readonly<Record<string, string>>): void {
    for (const place of root.querySelectorAll<HTMLElement>('[data-figure]')) {
      place.textContent = figures[place.dataset.figure ?? ''] ?? UNKNOWN;
    }
  }

  function showProblem(message: string, code = ''): void {
    if (!write(problem, message)) return;
    // Where it is asked for, it must be seen.
    if (code === TREATMENT_NEEDED) root.querySelector('details:has(#saleTreatment)')?.setAttribute('open', '');
    const isReview = TAX_REVIEWS.has(code);
    if (isReview) problem.dataset.code = code;
    else delete problem.dataset.code;
    const link = isReview ? taxSettingsLink('Open tax settings', 'btn') : '';
    problem.insertAdjacentHTML('beforeend', link && html` ${safeHtml(link)}`);
  }

  function lockReviewedTicket(): void {
    const { busy, intent } = review;
    for (const fields of root.querySelectorAll('fieldset')) fields.disabled = busy || intent !== null;
    // While a sale is sent for the first time, nothing is uncertain yet.
    const isKept = intent !== null && (intent.uncertain || !busy);
    const notice = part(page, '[data-retry]');
    notice.hidden = !isKept;
    write(notice, isKept ? KEPT : '');
    write(complete, isKept ? 'Retry same sale' : busy ? form.sending : form.send);
    complete.setAttribute('aria-busy', String(busy));
    write(part(page, '[data-tender-label]'), method === 'Cash' ? 'Cash tender' : 'Amount paid');
    root.toggleAttribute('data-submission-retained', isKept);
  }

  function choose(chosen: TenderMethod): void {
    method = chosen;
    for (const button of root.querySelectorAll<HTMLElement>('[data-method]')) {
      button.setAttribute('aria-pressed', String(button.dataset.method === chosen));
    }
    const isCredit = chosen === 'Credit';
    for (const only of root.querySelectorAll<HTMLElement>('[data-credit]')) only.hidden = !isCredit;
    part(page, '[data-paid]').hidden = isCredit;
  }

  function payExactly(): void {
    try {
      const { percent, taxContext, cart: taxed } = posTax(ticket());
      const amount = decimalString(typedNumber(discount.value));
      tender.value = exactSaleTotal(taxed, amount, percent, summaryCurrency(), date.value, taxContext);
      forgetFailure();
      recalc();
    } catch (error) {
      page.toast(reasonOf(error), 'error');
    }
  }

  function forgetFailure(): void {
    failure = '';
    for (const wrong of [tender, customer]) {
      wrong.removeAttribute('aria-invalid');
      wrong.removeAttribute('aria-describedby');
    }
  }

  root.addEventListener('input', ({ target }) => {
    if (!isOpen()) return;
    forgetFailure();
    if (target === date) renderCart();
    else recalc();
  });

  // On a phone the bill lies below the goods.
  part(page, '[data-to-bill]').addEventListener('click', () => {
    part(page, '[data-bill]').scrollIntoView({ block: 'start' });
  });

  root.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>('[data-method], [data-exact]') : null;
    if (!button || !isOpen()) return;
    if (button.dataset.exact !== undefined) return payExactly();
    forgetFailure();
    choose(button.dataset.method as TenderMethod);
    if (method === 'Credit') tender.value = '0';
    recalc();
  });

  function show(left: OpenTicket | undefined): void {
    if (!left?.cart.length) return;
    lines.replace(left.cart);
    date.value = left.date;
    if (left.dueDate) due.value = left.dueDate;
    discount.value = left.discount;
    tender.value = left.tender;
    choose(left.method);
    awaitedCustomer = left.customerId;
    form.show(left);
  }

  function restoreCustomer(): void {
    if (awaitedCustomer) customer.value = awaitedCustomer;
    awaitedCustomer = '';
  }

  show(review.intent?.ticket ?? review.openTicket?.());
  review.openTicket = () => ({ ...ticket(), date: date.value === today ? fiscalToday() : date.value });
  review.hasDraft = () => !review.intent && lines.all().length > 0;
  review.refresh = recalc;

  /** After midnight the date moves on, and the tax with it, unless somebody chose another one. */
  function followDay(): void {
    const now = fiscalToday();
    if (date.value !== today || today === now) return;
    today = now;
    date.value = now;
    date.dispatchEvent(new Event('input', { bubbles: true }));
  }

  return {
    add(line) {
      if (lines.all().length === 0) followDay();
      return lines.add(line);
    },
    stepLast: lines.stepLast,
    restock(goods) {
      if (!isOpen()) return;
      lines.restock(goods);
      recalc();
    },
    isOpen,
    ticket,
    preview,
    setTax(read) {
      tax = read;
      // Somebody may be typing in a line.
      recalc();
    },
    restoreCustomer,
    takeUp(left) {
      show(left);
      restoreCustomer();
      renderCart();
    },
    setLines(given) {
      lines.replace(given);
      renderCart();
    },
    clear(isLeft = false) {
      lines.replace([]);
      tender.value = '0';
      discount.value = '0';
      if (isLeft || !form.forget) {
        form.forget?.();
        date.value = today;
        date.dispatchEvent(new Event('input', { bubbles: true }));
      }
      followDay();
      form.clear?.();
      customer.value = awaitedCustomer = '';
      due.value = due.defaultValue && addCalendarDays(date.value, CREDIT_DAYS);
      choose('Cash');
      forgetFailure();
      renderCart();
    },
    fail(message) {
      failure = message;
      recalc();
    },
    renderCart,
  };
}

/** Only what is new: a screen reader says it again whenever it is written. */
function write(place: HTMLElement, text: string): boolean {
  if ((place.dataset.said ?? '') === text) return false;
  place.dataset.said = text;
  if (text) tell(place, text);
  else place.replaceChildren();
  return true;
}
