import { taxReviewProblem } from '../../../../packages/accounting-core/tax-review.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { problemPhrase } from '../../../services/tax-review-policy.ts';
import { PAYS, TOO_LITTLE_CASH } from '../../../services/till/shell-pos/payment.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { mostDiscount } from '../../../services/values/shell-calc.ts';
import type { BlockedSale } from '../../../shared/counter-state.ts';
import type { Shell } from '../context.ts';
import { createTaxVisit } from './tax-visit.ts';

/** Why a bill can't be sold, and the warnings beside Complete Sale that say so before it is pressed. */
export interface CounterRefusalFunctions {
  /** Why the bill can't be paid the chosen way; null when it can. */
  counterPaymentRefusal(): string | null;
  /** What is wrong with the typed discount; null when nothing is. */
  counterDiscountRefusal(): string | null;
  /** The tax codes of the bill, each once. */
  counterTaxCodes(): string[];
  /** What the tax rules have against posting under these codes today; null when nothing. */
  taxProblemOf(codes: readonly string[]): Problem | null;
  /** What the tax rules have against posting the bill today; null when nothing. */
  counterTaxProblem(): Problem | null;
  /** Markup of what the tax rules have against the bill, or of why the last press was refused; empty when nothing. */
  counterTaxWarnHtml(): string;
  /** Markup of the way to the tax reviews, if they settle the problem. */
  counterTaxAction(problem: Problem): string;
  /** Leads to the tax rules. Once they are settled the person is back at the bill, or `goOn` does what fits. */
  openTaxReviews(goOn?: () => void): void;
  /** Call it after the tax rules were learned: it shows what is still to settle, then the bill that waited for it. */
  goOnWithBill(): void;
  /** Writes only the warnings beside Complete Sale. */
  posPayWarnOnly(): void;
  /** The goods, customer, way to pay and discount of the bill as one text. It differs once the bill was changed. */
  posCartKey(): string;
}

declare module '../context.ts' {
  interface ShellFunctions extends CounterRefusalFunctions {}
}

type Problem = BlockedSale['problem'];

const SHORT =
  'Enter all the cash that was given. Does the rest come later? Choose "Credit customer" and who it is. The bill is kept.';
const REST_LATER =
  'Does the rest come later? Tap "On A/c" and complete the sale. Then write what came now under "Receive" at this customer.';

/** Problems that a person settles where the tax rules are reviewed. */
const SETTLED_BY_REVIEW = ['TAX_RULE_REVIEW_REQUIRED', 'TAX_LOCATION_UNCONFIGURED', 'TAX_RULE_RATE_CHANGED'];

export function installCounterRefusals(shell: Shell): CounterRefusalFunctions {
  const { $, COUNTER_STATE: bill } = shell;

  const posCartKey = () =>
    JSON.stringify([bill.cart.map(({ c, q }) => [c, q]), bill.pay, bill.cust, String(bill.disc)]);

  function counterPaymentRefusal(): string | null {
    if (bill.pay === 'account') {
      return bill.cmode === 'credit' ? null : 'Select a customer before selling on account';
    }
    if (PAYS.some(({ key }) => key === bill.pay)) return null;
    return 'This Counter supports Cash or On A/c. Use New Sale for a bank transfer.';
  }

  function counterDiscountRefusal(): string | null {
    const field = $<HTMLInputElement>('#posDisc');
    if (!field) return null;
    const discount = shell.exactMoneyText(field.value);
    if (discount instanceof Error) return `Correct the bill discount: ${discount.message}`;
    if (discount === 0n) return null;
    const quote = attempt(() => shell.calc()) ?? attempt(() => shell.calc(bill.cart, 0));
    const isTooMuch = quote !== undefined && discount > mostDiscount(quote);
    return isTooMuch ? 'Correct the bill discount: it cannot exceed the subtotal.' : null;
  }

  function counterTaxCodes(): string[] {
    const items = bill.cart.flatMap(({ c }) => shell.item(c) ?? []);
    return [...new Set(items.map((item) => shell.taxOf(item).code))];
  }

  function taxProblemOf(codes: readonly string[]): Problem | null {
    const { locations, rates } = shell.taxRules();
    return taxReviewProblem(locations, rates, shell.isoToday(), codes);
  }

  const counterTaxProblem = () => (bill.cart.length > 0 ? taxProblemOf(counterTaxCodes()) : null);

  function shownProblem(): Problem | null {
    const { locations, rates } = shell.taxRules();
    const kept = bill.blockedSale;
    if (!locations || !rates) return kept?.cart === posCartKey() ? kept.problem : null;
    const problem = counterTaxProblem();
    if (!problem && kept?.problem.code.startsWith('TAX_')) bill.blockedSale = null;
    return problem;
  }

  function counterTaxAction({ code }: Problem): string {
    if (!SETTLED_BY_REVIEW.includes(code)) return '';
    if (!shell.mayOpen('settings')) return inMarkup('Ask the owner.').markup;
    return html`<button type="button" class="link" data-open-tax-reviews>${inMarkup('Open tax settings')}</button>`;
  }

  function counterTaxWarnHtml(): string {
    const problem = shownProblem();
    if (!problem) return '';
    return html`<b>${inMarkup('Sale cannot be posted yet.')}</b>
      <span data-problem="${problem.code}">${inMarkup(problemPhrase(problem))}</span> ${safeHtml(counterTaxAction(problem))}`;
  }

  function isShortOfCash(): boolean {
    if (bill.pay !== 'cash' || bill.cart.length === 0) return false;
    const [handed, quote] = [shell.posTenderMinor(), attempt(() => shell.calc())];
    return handed === null || (quote !== undefined && handed < quote.totalMinor);
  }

  const visit = createTaxVisit(shell);

  return {
    counterPaymentRefusal,
    counterDiscountRefusal,
    counterTaxCodes,
    taxProblemOf,
    counterTaxProblem,
    counterTaxWarnHtml,
    counterTaxAction,
    openTaxReviews: visit.open,
    goOnWithBill: visit.goOn,
    posCartKey,

    posPayWarnOnly() {
      const short = bill.cmode === 'credit' && bill.cust ? REST_LATER : SHORT;
      const sentences = [
        counterDiscountRefusal(),
        counterPaymentRefusal(),
        isShortOfCash() ? (bill.tender ? short : TOO_LITTLE_CASH) : null,
      ];
      const warnings = sentences.flatMap((sentence) => (sentence ? [inMarkup(sentence).markup] : []));
      shell.showCounterWarnings([counterTaxWarnHtml(), ...warnings]);
    },
  };
}
