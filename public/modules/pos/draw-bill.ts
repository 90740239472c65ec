import type { TenderMethod } from '../../../packages/accounting-core/ways-to-pay.ts';
import { salesTaxIn } from '../../../packages/shared/countries.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { writeList, writeText } from '../../core/write-list.ts';
import { html, safeHtml, state } from '../../core.ts';
import type { SaleBreakdown } from '../../services/exact-sale-total.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { cartChange, cartPaymentAmount } from '../../services/pos-cart-values.ts';
import { TREATMENT_NEEDED } from '../../services/tax-review-policy.ts';
import { posMoney } from '../../services/till/shell-pos-money.ts';
import { cashChip, linesOf, taxOnGoods, tellSale } from '../../services/till/till-parts.ts';
import { pageMoney } from '../../shared/money.ts';
import { OTHER_RATE_CODE } from '../../shared/other-tax-rate.ts';
import type { BillForm } from './bill-form.ts';
import { buyerName } from './customers.ts';
import { part, showOnly, type TillPage, taxSettingsLink, UNKNOWN } from './page.ts';
import type { PosTaxTerms } from './ticket.ts';

/** What the figures beside the bill are drawn from. */
export interface ShownSale {
  readonly figures: SaleBreakdown;
  readonly day: string;
  readonly method: TenderMethod;
  /** The money handed over, as typed; undefined where that can't be what was paid. */
  readonly given: string | undefined;
  /** What of it goes to the bill; left out, it is worked out. */
  readonly applied: string | undefined;
  readonly hasLines: boolean;
  readonly hasCustomer: boolean;
  /** How the bill is taxed; left out, the tax keeps its name. */
  readonly tax: PosTaxTerms | undefined;
}

const KEPT = 'It isn’t known whether this sale was saved. The bill is kept: tap Retry. Don’t enter it again.';
/** What the owner can settle where the tax rules are reviewed. */
const TAX_REVIEWS: ReadonlySet<string> = new Set([
  'TAX_RULE_REVIEW_REQUIRED',
  'TAX_LOCATION_UNCONFIGURED',
  'TAX_RULE_RATE_CHANGED',
]);

/** Whether the bill waits for its outcome. While a sale is sent for the first time, nothing is uncertain yet. */
const isKept = ({ review: { busy, intent } }: TillPage): boolean => intent !== null && (intent.uncertain || !busy);

/** Closes the bill while it is held, its sale is sent or the outcome is open: nothing on it may change then. */
export function lockReviewedTicket(page: TillPage, method: TenderMethod, isHeld: boolean): void {
  const { root, review } = page;
  const { busy, intent } = review;
  for (const fields of root.querySelectorAll('fieldset')) fields.disabled = isHeld || busy || intent !== null;
  const notice = part(page, '[data-retry]');
  notice.hidden = !isKept(page);
  write(notice, isKept(page) ? KEPT : '');
  part(page, '[data-complete]').setAttribute('aria-busy', String(isHeld || busy));
  write(part(page, '[data-tender-label]'), method === 'Cash' ? 'Cash tendered' : 'Amount paid');
  root.toggleAttribute('data-submission-retained', isKept(page));
}

/** While goods are still looked up, nobody takes the total so far for what the customer has to pay. */
export function drawAwaited({ root }: TillPage, isMore: boolean): void {
  for (const total of root.querySelectorAll('[data-figure="total"]')) total.setAttribute('aria-busy', String(isMore));
  const exact = root.querySelector<HTMLButtonElement>('[data-quick] > button');
  if (exact) exact.disabled = isMore;
}

/** Draws what the bill comes to, what goes back, and the amounts to tap. Fails where something can't be computed. */
export function drawFigures(page: TillPage, form: BillForm, sale: ShownSale): void {
  const { root } = page;
  const { figures, day, method, given, hasLines, hasCustomer, tax } = sale;
  const { currency, total } = figures;
  const isKnown = given !== undefined;
  const applied = isKnown && (sale.applied ?? cartPaymentAmount(total, given, method, currency, day));
  const change = cartChange(total, given ?? '0', currency, day);
  const money = (amount: string) => form.money(amount, currency, day);
  // Short cash goes on the account of whoever is chosen.
  const isOwed = isKnown && method !== 'Credit' && change.hasTender && !change.covered && hasCustomer;
  showOnly(page, '[data-owed]', isOwed);
  showOnly(page, '[data-change]', method === 'Cash' && !isOwed);
  // Its line stays once the money is there: whoever taps again must find the same buttons in the same places.
  showOnly(page, '[data-how-much]', hasLines && method !== 'Credit');
  const isAsked = !change.hasTender && !change.covered;
  root.querySelector('[data-how-much]')?.setAttribute('aria-hidden', String(!isAsked));
  const minor = (amount: string) => amountMinor(amount, currency, day);
  const written = (amount: bigint) => money(pageMoney().format(amount, currency, day));
  const chips = posMoney.tenders(minor(total), pageMoney(), currency);
  // More than it costs is given in cash only.
  writeList(part(page, '[data-quick]'), chips.slice(0, method === 'Cash' ? undefined : 1).map(cashChip));
  if (tax)
    tell(root.querySelector('[data-tax-name]'), taxOnGoods(salesTaxIn(state.settings.country_code), tax.percent));
  label(page, form, money(total));
  paint(root, {
    subtotal: money(figures.subtotal),
    discount: money(`-${figures.discount}`),
    taxable: written(minor(total) - minor(figures.tax)),
    tax: money(figures.tax),
    total: money(total),
    applied: applied && money(applied),
    change: isKnown && (isOwed ? money('0') : posMoney.change(minor(total), minor(given), written)),
    owed: isKnown && money(figures.due),
  });
}

/** Draws that nobody can say what the bill comes to. */
export function drawNoFigures(page: TillPage, form: BillForm): void {
  paint(page.root, {});
  label(page, form, UNKNOWN);
  writeList(part(page, '[data-quick]'), []);
}

function label(page: TillPage, form: BillForm, total: string): void {
  const text = isKept(page) ? 'Retry same sale' : page.review.busy ? form.sending : form.send(total);
  tellSale(part(page, '[data-complete]'), text, form.namesBuyer && buyerName(part(page, '[name="customer"]')));
}

function paint(root: HTMLElement, figures: Readonly<Record<string, string | false>>): void {
  for (const place of root.querySelectorAll<HTMLElement>('[data-figure]')) {
    place.textContent = figures[place.dataset.figure ?? ''] || UNKNOWN;
  }
}

/** Says why the sale can't be completed, or wasn't. An empty message takes that away again. */
export function drawProblem(page: TillPage, message: string, code = ''): void {
  const place = part(page, '[data-problem]');
  if (!write(place, message)) return;
  // Where it is asked for, it must be seen.
  if (code === TREATMENT_NEEDED) page.root.querySelector('details:has(#saleTreatment)')?.setAttribute('open', '');
  // On a phone the bill lies below the goods, and the reason out of sight.
  if (code === OTHER_RATE_CODE) page.toast(message, 'warn');
  const isReview = TAX_REVIEWS.has(code);
  if (isReview) place.dataset.code = code;
  else delete place.dataset.code;
  const link = isReview ? taxSettingsLink('Open tax settings', 'btn') : '';
  place.insertAdjacentHTML('beforeend', link && html` ${safeHtml(link)}`);
}

export function drawLineCount({ root }: TillPage, count: number): void {
  tell(root.querySelector('[data-lines]'), ...linesOf(count));
  writeText(root.querySelector('[data-count]'), count > 0 ? String(count) : '');
}

/** Writes only what is new, and tells whether it was: a screen reader says a text again whenever it is written. */
function write(place: HTMLElement, text: Phrase): boolean {
  const said = typeof text === 'string' ? text : JSON.stringify(text);
  if ((place.dataset.said ?? '') === said) return false;
  place.dataset.said = said;
  if (text) tell(place, text);
  else place.replaceChildren();
  return true;
}
