import { taxRulesOn } from '../../../../packages/accounting-core/tax-review.ts';
import { personsPlace } from '../../../core/persons-place.ts';
import type { BlockedSale } from '../../../shared/counter-state.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

/** The way from a bill that the tax rules refuse to the settings, and back once they are settled. */
export interface TaxVisit {
  /** Leads to the tax rules. `next` is what follows there instead of the bill. */
  open(next?: () => void): void;
  /** Call it after the tax rules were learned: it shows what is still to settle, then what follows. */
  goOn(): void;
}

/** So long the settings page draws its cards. */
const CARDS_AFTER_MS = 300;
const CARD_TRIES = 10;

export function createTaxVisit(shell: Shell): TaxVisit {
  const { $, root, COUNTER_STATE: bill, platform } = shell;
  /** The visit to the settings on which the refused bill is being settled. */
  let settlingOn: number | undefined;
  /** Something was recorded on that visit. */
  let hasSettled = false;
  /** What follows once nothing is left to settle; the bill when there is nothing else. */
  let after: (() => void) | undefined;

  function open(next?: () => void): void {
    after = next;
    // The bill waits here, as the refusal says: there is nothing to ask.
    const counter = $('#p-pos');
    if (counter) globalThis.ZarlenDismissal?.markClean(counter);
    const problem = problemToSettle();
    shell.go('settings');
    platform.timers.after(CARDS_AFTER_MS, () => {
      settlingOn = shell.routeRevision();
      hasSettled = false;
      showCards(problem);
    });
  }

  const problemToSettle = () => (after ? shell.taxProblemOf(['STD']) : shell.counterTaxProblem());

  /**
   * Shows the rules to review, which follow from the registration. A rate that the owner has set waits for its review alone:
   * the country's taxes would offer the usual one in its place.
   */
  function showCards(problem: BlockedSale['problem'] | null): void {
    const cards = ['#taxCountryHost', '#taxLocationHost'];
    const { taxCode, date = shell.isoToday() } = problem ?? {};
    if (taxCode && taxRulesOn(shell.taxRules().rates, taxCode, date).length === 1) cards.unshift('#taxRuleReviewHost');
    const isUnconfirmed = shell.taxRegistrationOn(shell.isoToday()) === 'unconfigured';
    showCard(shell, isUnconfirmed ? cards.reverse() : cards);
  }

  function goOn(): void {
    if (!hasSettled || settlingOn !== shell.routeRevision()) return;
    hasSettled = false;
    const problem = problemToSettle();
    if (problem) showCards(problem);
    else if (after) after();
    else if (bill.cart.length > 0) shell.go('pos');
  }

  for (const event of ['zarlen:tax-location-changed', 'zarlen:tax-rule-reviewed'] as const) {
    listen(platform.page, event, () => {
      hasSettled = true;
    });
  }
  root.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest('[data-open-tax-reviews]')) open();
  });

  return { open, goOn };
}

/** Opens the first card that has something to show. A slow connection is given time: a late card would push this one away. */
function showCard(shell: Shell, cards: readonly string[], place = personsPlace(), tries = CARD_TRIES): void {
  const { $, S, platform } = shell;
  const [wanted, other] = cards.map((id) => $(id));
  // Until it stands in its section, the page would close that over it.
  const isReading = wanted?.querySelector('[inert]') || other?.querySelector('[inert]');
  const areDrawn = wanted?.hasChildNodes() && other?.hasChildNodes() && wanted.closest('details') && !isReading;
  if (!areDrawn && S.online && tries > 0) {
    platform.timers.after(CARDS_AFTER_MS, () => showCard(shell, cards, place, tries - 1));
    return;
  }
  const card = wanted?.hasChildNodes() ? wanted : other;
  const section = card?.closest('details');
  if (section) section.open = true;
  card?.scrollIntoView({ block: 'start' });
  card?.setAttribute('tabindex', '-1');
  place.leadTo(card, { preventScroll: true });
}
