import { type PersonsPlace, personsPlace } from '../../../core/persons-place.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import { isNarrow } from '../../../core/widths.ts';
import { problemPhrase } from '../../../services/tax-review-policy.ts';
import { exceeded } from '../../../services/till/shell-pos/payment.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { posMoney } from '../../../services/till/shell-pos-money.ts';
import type { Quote } from '../../../services/values/shell-calc.ts';
import type { BlockedSale } from '../../../shared/counter-state.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/** What Complete Sale tests. The first thing that stands against the bill is told, and ends the press. */
export interface SaleChecks {
  /** What the bill comes to, once it can be priced and is paid as the screen says; null when it isn't. */
  readyBill(): Quote | null;
  /** The device book hasn't yet got from the server by what it sells. */
  lackRules(): boolean;
  /** The customer may owe the bill, the person may sell it, and the books take it today. They read the device book. */
  mayBeSold(quote: Quote): boolean;
}

const NO_CONTROLS = 'The sales settings are missing on this device. Connect and open the app again. Your bill is kept.';

const refusals = new WeakMap<Shell, Phrase>();

/** With the next press the last refusal is over: beside the receipt it would say that the sale isn't posted. */
export function withdrawRefusal(shell: Shell): void {
  const refusal = refusals.get(shell);
  if (refusal) shell.withdraw(refusal);
  refusals.delete(shell);
}

/** Says why the bill isn't sold. What stands beside the button already is pointed at: said once more, it would cover itself. */
function refuseFrom(place: PersonsPlace, shell: Shell, phrase: Phrase): false {
  const warnings = shell.$('#posPayWarn');
  if (warnings?.textContent?.includes(say(phrase))) place.leadTo(warnings);
  else {
    shell.toast(phrase);
    refusals.set(shell, phrase);
  }
  return false;
}

const notPosted = (reason: string): Phrase => ['Sale was not posted: {reason}', { reason }];

export const refusePosting = (shell: Shell, reason: string): false =>
  refuseFrom(personsPlace(), shell, notPosted(reason));

/** `pressedAt`: where the person was when they pressed. A press may wait, and they type the cash meanwhile. */
export function createSaleChecks(shell: Shell, pressedAt: () => PersonsPlace): SaleChecks {
  const { $, S, COUNTER_STATE: bill } = shell;
  const refuse = (phrase: Phrase) => refuseFrom(pressedAt(), shell, phrase);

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
    // Draws the new total, and tells the person that it has changed.
    shell.posAll();
    return false;
  }

  function isPaid({ totalMinor }: Quote): boolean {
    const handed = shell.posTenderMinor();
    if (bill.pay !== 'cash' || (handed !== null && handed >= totalMinor)) return true;
    shell.posPayWarnOnly();
    // On a phone the focus goes to the buttons with usual amounts: in the field it would open the keyboard, which covers them.
    const question = isNarrow() ? '#posQuickCash > button' : '#posTender';
    pressedAt().leadTo($(bill.tender ? '#posPayWarn' : question));
    return false;
  }

  function mayBeOwed({ totalMinor }: Quote): boolean {
    if (bill.pay !== 'account') return true;
    try {
      const credit = shell.posCreditState(totalMinor);
      const refusal = posMoney.refusal(credit, shell.isCounterRole());
      if (refusal) return refuse(refusal);
      if (credit.over) shell.toast(exceeded(credit, shell.posMoney));
      return true;
    } catch (error) {
      return refuse(reasonOf(error, 'It isn’t known what this customer owes. Take payment, or try again online'));
    }
  }

  function isAllowed(quote: Quote): boolean {
    const refusal = shell.counterSaleRefusal(quote);
    if (refusal) return refuse(notPosted(say(refusal)));
    const isKnown = bill.cart.every(({ c }) => isOnServer(shell.item(c)));
    return isKnown || refuse(notPosted(shell.saleRefusalText('product-not-yet-on-server')));
  }

  function mayBePostedToday(): boolean {
    const problem = periodProblem(shell) ?? shell.counterTaxProblem();
    bill.blockedSale = problem && { cart: shell.posCartKey(), problem };
    if (!problem) return true;
    // Somebody may have settled the problem on another device. With the new rules, the next press sells.
    if (S.online) attempt(() => shell.callIfThere('learnServerTaxRate'));
    shell.posPayWarnOnly();
    return refuse(problemPhrase(problem));
  }

  return {
    readyBill,
    lackRules: () => periodProblem(shell)?.code === 'OFFLINE_DATA_UNAVAILABLE',
    mayBeSold: (quote) => mayBeOwed(quote) && isAllowed(quote) && mayBePostedToday(),
  };
}

/** What the fiscal periods have against a sale today. */
function periodProblem(shell: Shell): BlockedSale['problem'] | null {
  const controls = globalThis.__ZarlenOfflineSales;
  if (!controls) return { code: 'SALE_PERIOD_REFUSED', message: NO_CONTROLS };
  try {
    controls.checkPeriod(shell.isoToday());
    return null;
  } catch (error) {
    return { code: String(codeOf(error) ?? 'SALE_PERIOD_REFUSED'), message: reasonOf(error, NO_CONTROLS) };
  }
}
