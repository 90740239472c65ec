import { CodedError } from '../../../packages/shared/coded-error.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { isNarrow } from '../../core/widths.ts';
import { writeList, writeText } from '../../core/write-list.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { isPositiveDecimal, typedNumber } from '../../services/forms/exact-input.ts';
import { TREATMENT_NEEDED } from '../../services/taxes/tax-review-policy.ts';
import type { SaleBreakdown } from '../../services/till/exact-sale-total.ts';
import { hearLines } from '../../services/till/heard-line.ts';
import { cartChange, cartPaymentAmount, type TenderMethod } from '../../services/till/pos-cart-values.ts';
import { posMoney } from '../../services/till/shell-pos-money.ts';
import { cashChip, linesOf, showSaleKind } from '../../services/till/till-parts.ts';
import { clearStickyDocumentId } from '../../services/values/document-identity.ts';
import { amountMinor } from '../../services/values/financial-summary.ts';
import { addCalendarDays, fiscalToday } from '../../services/values/fiscal-date.ts';
import { pageMoney } from '../../shared/money.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { buyerName } from './customers.ts';
import { createLines, type Lines } from './lines.ts';
import { CREDIT_DAYS, field, part, type TillPage, taxSettingsLink, UNKNOWN } from './page.ts';
import {
  type CartLine,
  chargesTax,
  type OpenTicket,
  type PosTaxTerms,
  posTax,
  type TaxReads,
  ticketFigures,
} from './ticket.ts';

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
  /** True where money is expected and nobody has said how much there was: then the question for it has the focus. */
  asksForTender(): boolean;
  /** Calls this after each change of the bill. */
  follow(changed: () => void): void;
  /** Says why the sale wasn't completed, until something is changed. */
  fail(message: string): void;
  renderCart(): void;
}

/** What a form has beyond the fields of the till. */
export interface BillForm {
  /** What the button says, also while it works. */
  send(total: string): Phrase;
  readonly sending: string;
  /** How it writes amounts. */
  readonly money: typeof fmt.money;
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
  send: (total) => ['Complete Sale · {total}', { total }],
  sending: 'Complete Sale',
  money: fmt.amount,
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
  /** At the till, only who is a credit customer is asked for, and may owe. */
  const kinds = [...root.querySelectorAll<HTMLElement>('[data-cmode]')];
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
    writeText(root.querySelector('[data-buyer]'), buyerName(customer));
    tellLines(root, lines.all().length);
    const kept = review.intent;
    const day = kept?.body.sale_date ?? date.value;
    // The shop may have been registered on another day.
    showOnly('[data-taxed]', chargesTax(tax, day));
    try {
      const figures = kept?.preview ?? preview();
      const { currency, total } = figures;
      const given = kept?.ticket.tender ?? ticket().tender;
      const applied = kept?.body.amount_received ?? cartPaymentAmount(total, given, method, currency, day);
      const change = cartChange(total, given, currency, day);
      const money = (amount: string) => form.money(amount, currency, day);
      // Short cash goes on the account of whoever is chosen.
      const isOwed = method !== 'Credit' && change.hasTender && !change.covered && customer.value !== '';
      showOnly('[data-owed]', isOwed);
      showOnly('[data-change]', method === 'Cash' && !isOwed);
      // Its line stays once the money is there: whoever taps again must find the same buttons in the same places.
      showOnly('[data-how-much]', lines.all().length > 0 && method !== 'Credit');
      const isAsked = !change.hasTender && !change.covered;
      root.querySelector('[data-how-much]')?.setAttribute('aria-hidden', String(!isAsked));
      const minor = (amount: string) => amountMinor(amount, currency, day);
      const written = (amount: bigint) => money(pageMoney().format(amount, currency, day));
      const chips = posMoney.tenders(minor(total), pageMoney(), currency);
      // More than it costs is given in cash only.
      writeList(part(page, '[data-quick]'), chips.slice(0, method === 'Cash' ? undefined : 1).map(cashChip));
      if (!kept) tell(root.querySelector('[data-tax-name]'), taxName(posTax(ticket())));
      label(money(total));
      paint({
        subtotal: money(figures.subtotal),
        discount: `−${money(figures.discount)}`,
        taxable: written(minor(total) - minor(figures.tax)),
        tax: money(figures.tax),
        total: money(total),
        applied: money(applied),
        change: isOwed ? money('0') : posMoney.change(minor(total), minor(given), written),
        owed: money(figures.due),
      });
      showProblem(failure);
      complete.disabled = review.busy || lines.all().length === 0;
      form.drawn(true);
    } catch (error) {
      // Once that is settled, the refusal before it is over, too.
      failure = '';
      paint({});
      label(UNKNOWN);
      writeList(part(page, '[data-quick]'), []);
      showProblem(reasonOf(error), error instanceof CodedError ? error.code : '');
      complete.disabled = true;
      form.drawn(false);
    }
    for (const changed of followers) changed();
  }

  const showOnly = (selector: string, isShown: boolean) => {
    for (const only of root.querySelectorAll<HTMLElement>(selector)) only.hidden = !isShown;
  };

  function label(total: string): void {
    const { busy, intent } = review;
    const isKept = intent !== null && (intent.uncertain || !busy);
    write(complete, isKept ? 'Retry same sale' : busy ? form.sending : form.send(total));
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
    complete.setAttribute('aria-busy', String(busy));
    write(part(page, '[data-tender-label]'), method === 'Cash' ? 'Cash tendered' : 'Amount paid');
    root.toggleAttribute('data-submission-retained', isKept);
  }

  function choose(chosen: TenderMethod): void {
    method = chosen;
    for (const button of root.querySelectorAll<HTMLElement>('[data-method]')) {
      button.setAttribute('aria-pressed', String(button.dataset.method === chosen));
      button.classList.toggle('on', button.dataset.method === chosen);
    }
    const isCredit = chosen === 'Credit';
    showOnly('[data-credit]', isCredit);
    part(page, '[data-paid]').hidden = isCredit;
  }

  /** Whoever isn't asked for can't be the customer. */
  function sellAs(kind: 'walkin' | 'credit'): void {
    if (kinds.length === 0) return;
    showSaleKind(kinds, kind);
    showOnly('[data-buyers], [data-method="Credit"]', kind === 'credit');
    if (kind === 'credit') return;
    customer.value = awaitedCustomer = '';
    if (method === 'Credit') choose('Cash');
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
    // Whoever has an account buys on it, unless money was typed already.
    if (target === customer && kinds.length > 0 && !isPositiveDecimal(typedNumber(tender.value)))
      choose(customer.value ? 'Credit' : 'Cash');
    if (target === date) renderCart();
    else recalc();
  });

  // On a phone the bill lies below the goods.
  part(page, '[data-to-bill]').addEventListener('click', () => {
    part(page, '[data-bill]').scrollIntoView({ block: 'start' });
  });

  root.addEventListener('click', ({ target }) => {
    const button =
      target instanceof Element ? target.closest<HTMLElement>('[data-method], [data-tender], [data-cmode]') : null;
    if (!button || !isOpen()) return;
    const { method: way, tender: given, cmode } = button.dataset;
    forgetFailure();
    if (cmode) sellAs(cmode === 'credit' ? 'credit' : 'walkin');
    if (way) choose(way as TenderMethod);
    if (given) tender.value = given;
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
    sellAs(left.customerId ? 'credit' : 'walkin');
    awaitedCustomer = left.customerId;
    form.show(left);
  }

  function restoreCustomer(): void {
    if (awaitedCustomer) customer.value = awaitedCustomer;
    awaitedCustomer = '';
  }

  sellAs('walkin');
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
      sellAs('walkin');
      forgetFailure();
      renderCart();
    },
    asksForTender() {
      const { method: way, tender: given } = ticket();
      const isAsked = way !== 'Credit' && !isPositiveDecimal(given) && isPositiveDecimal(preview().total);
      // A finger taps what was given; on a phone the field would open the keyboard over it.
      if (isAsked) (isNarrow() ? part(page, '[data-quick] > button') : tender).focus();
      return isAsked;
    },
    follow: (changed) => void followers.push(changed),
    fail(message) {
      failure = message;
      recalc();
    },
    renderCart,
  };
}

function tellLines(root: HTMLElement, count: number): void {
  tell(root.querySelector('[data-lines]'), ...linesOf(count));
  writeText(root.querySelector('[data-count]'), count > 0 ? String(count) : '');
}

const taxName = ({ percent }: PosTaxTerms): Phrase => ['GST ({rate}% on taxable items)', { rate: percent }];

/** Only what is new: a screen reader says it again whenever it is written. */
function write(place: HTMLElement, text: Phrase): boolean {
  const said = typeof text === 'string' ? text : JSON.stringify(text);
  if ((place.dataset.said ?? '') === said) return false;
  place.dataset.said = said;
  if (text) tell(place, text);
  else place.replaceChildren();
  return true;
}
