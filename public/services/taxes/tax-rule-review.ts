/*
 * Lists the tax or withholding rules of a chosen day and offers a form to record their review.
 * Every way to a new list goes through `loadRules`, which reads the day from the date field,
 * fetches a page and has `draw` rebuild the area below. The rules, the chosen rule, the drafts and
 * the saving flag live in the closure of `drawReviews` and so outlast each redraw. A ticket number
 * keeps late answers from replacing newer ones, and no load starts during a save. Other code
 * reaches a mounted card through `showRuleToReview`.
 */
import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { element } from '../../core/element.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { readTaxLocations } from '../answers/tax-settings-contract.ts';
import { getFromServer } from '../api.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { percentOf } from './shell-tax-state.ts';
import { countryUsesWithholding } from './tax-country-catalogue.ts';
import { type Drafts, reviewForm } from './tax-rule-review/form.ts';
import { type RuleKind, type RuleToReview, TAX_RULES, WITHHOLDING_RULES } from './tax-rule-review/kinds.ts';
import {
  factsOf,
  labeller,
  maySetTaxes,
  openTaxCard,
  pressing,
  readReviewPage,
  type TaxCard,
} from './tax-settings-card.ts';

/**
 * A state that is not listed here is shown by `rowOf` as 'Review not recorded'.
 */
const STATES: Readonly<Record<string, string>> = {
  recorded: 'Business review recorded',
  outdated: 'Rule changed — review again',
  disabled: 'Inactive / other jurisdiction',
};

const RULES_A_PAGE = 25;

/**
 * Lists the tax rules of a day, and records what the business checked one of them against. With `withholding`, those by which
 * it keeps tax back at the source, which are made and ended here too.
 */
export async function mountTaxRuleReviews(
  host: HTMLElement | null,
  { withholding = false }: { readonly withholding?: boolean } = {},
  platform: Platform = browserPlatform(),
): Promise<void> {
  const kind = withholding ? WITHHOLDING_RULES : TAX_RULES;
  const card = host && openTaxCard(host, kind.title, platform);
  if (card) await drawReviews(host, card, kind, platform);
}

/** How each card brings a rule before the person. */
const shows = new WeakMap<HTMLElement, (id: string, day: string) => Promise<void>>();

/** Offers a rule for its review. It may begin on another day than the one whose rules the card lists. */
export async function showRuleToReview(host: HTMLElement, id: string, firstDay: string): Promise<void> {
  // For a host whose card has not been drawn there is no entry, and the call does nothing.
  await shows.get(host)?.(id, firstDay);
}

async function drawReviews(host: HTMLElement, card: TaxCard, kind: RuleKind, platform: Platform): Promise<void> {
  const { signal } = card;
  // Each load builds a new form, so the drafts are kept out here and handed to every one of them.
  const drafts: Drafts = new Map();
  const isWithholding = kind === WITHHOLDING_RULES;
  let rules: readonly RuleToReview[] = [];
  /** Rises with every load and every change of the day: an older answer is for nobody. */
  let ticket = 0;
  let isSaving = false;
  let chosen: string | undefined;

  const date = element('input', { type: 'date', required: '', value: fiscalToday(platform.clock.now()) });
  const load = pressing('Load rules for date', () => void loadRules());
  const status = element('p', { role: 'status' });
  const area = element('div', { class: 'tax-form' });

  /** Without a form to stand in, the line stands above the list. */
  function clear(...phrases: readonly Phrase[]): void {
    area.replaceChildren();
    area.before(status);
    tell(status, ...phrases);
  }

  async function loadRules(cursor: string | null = null): Promise<void> {
    if (isSaving || !card.active()) return;
    ticket += 1;
    // If a load holds ticket 5 and the day is then changed, the ticket becomes 6. The answer to 5
    // is no longer the latest, so it neither draws nor touches the button.
    const own = ticket;
    const isLatest = () => card.active() && own === ticket;
    // Read before the wait, so that the form is built for the day that was asked for.
    const day = date.value;
    load.disabled = true;
    status.setAttribute('role', 'status');
    tell(status, 'Loading tax rules and review records…');
    try {
      // The location is fetched just for the first page of withholding rules. Tax rules are in use
      // everywhere, and a further page has the answer of the first behind it.
      const [page, isUsed] = await Promise.all([
        readReviewPage(card, kind, { day, limit: RULES_A_PAGE, cursor }),
        cursor || !isWithholding || usesWithholding(card, platform),
      ]);
      if (!isLatest()) return;
      // A cursor means a further page, which is added to the rows shown; without one the list
      // starts afresh.
      rules = cursor ? [...rules, ...page.rules] : page.rules;
      // After a change of the rate, the form offers what still waits for its review.
      if (rules.find(({ id }) => id === chosen)?.review_state === 'recorded') chosen = undefined;
      // Rules from before it moved there stay in reach.
      const isOffered = isUsed || rules.length > 0;
      choosing.hidden = !isOffered;
      tell(note, isOffered ? kind.note : NOT_USED);
      if (isOffered) draw(day, page.next);
      else clear();
    } catch (error) {
      if (isLatest()) clear('Tax review records unavailable.', reasonOf(error));
    } finally {
      // An overtaken load leaves the button alone, since a newer load or the change of day has
      // already set it.
      if (isLatest()) load.disabled = false;
    }
  }

  function draw(day: string, next: string | null): void {
    clear(rules.length > 0 ? 'Review the selected rule and its accounting mapping.' : kind.none);
    if (rules.length > 0) area.append(element('ul', { class: 'tax-rows' }, ...rules.map(rowOf)));
    if (next) area.append(pressing('Load more rules', () => void loadRules(next)));
    if (!maySetTaxes()) {
      area.append(element('p', {}, 'Ask an owner or admin to record or update a review.'));
      return;
    }
    const buttons = element('div', { class: 'toolbar' });
    if (isWithholding) {
      buttons.append(pressing('Add withholding rule', addRule));
      area.append(buttons);
    }
    // Disabled rules stay visible in the list but cannot be reviewed. Taking the first one apart
    // shows that the form gets at least one rule; without any, the button for adding a withholding
    // rule still stands.
    const [first, ...others] = rules.filter(({ review_state }) => review_state !== 'disabled');
    if (!first) return;
    const form = reviewForm({
      kind,
      card,
      platform,
      status,
      day,
      drafts,
      chosen,
      rules: [first, ...others],
      choose(id) {
        chosen = id;
      },
      busy(isBusy) {
        isSaving = isBusy;
        // The buttons are looked up at the time of the call, so the one for ending a period, added
        // after the form, is locked too.
        for (const control of [date, load, ...buttons.querySelectorAll('button')]) control.disabled = isBusy;
      },
      saved() {
        // Has to come before the event: this card listens to it as well, and `loadRules` returns
        // at once while a save is marked as running.
        isSaving = false;
        date.disabled = false;
        send(platform.page, 'zarlen:tax-rule-reviewed');
      },
    });
    area.append(form);
    if (isWithholding) buttons.append(pressing('End selected rule period', endRule));
  }

  async function addRule(): Promise<void> {
    const { openWithholdingRuleForm } = await import('./withholding-rule-form.ts');
    // Checked after the import, because a save may have begun or the card may have gone while the
    // module was loading.
    if (isSaving || !card.active()) return;
    openWithholdingRuleForm(card, platform, (added) => {
      // If no added rule is handed back, the choice and the day stay as they were and the list is
      // simply loaded again.
      chosen = added?.id ?? chosen;
      date.value = added?.valid_from ?? date.value;
      void loadRules();
    });
  }

  async function endRule(): Promise<void> {
    const { openWithholdingRuleEndForm } = await import('./withholding-rule-form.ts');
    // Looked up after the import, so it reflects the current list and choice. Without a match
    // nothing opens.
    const rule = rules.find(({ id }) => id === chosen);
    if (rule && !isSaving && card.active()) openWithholdingRuleEndForm(card, platform, rule, () => void loadRules());
  }

  date.addEventListener('change', () => {
    // Makes any running load outdated. That load will then not enable the button again, so it is
    // done on the next line.
    ticket += 1;
    load.disabled = false;
    clear('Load the rules for this date before reviewing.');
  });
  for (const event of ['zarlen:tax-location-changed', 'zarlen:tax-rule-reviewed'] as const) {
    listen(platform.page, event, () => void loadRules(), { signal });
  }
  shows.set(host, async (id, firstDay) => {
    if (isSaving || !card.active()) return;
    // Choice and day are set before the load, because `loadRules` reads the day and `draw` passes
    // the choice to the form.
    chosen = id;
    date.value = firstDay;
    const place = personsPlace();
    await loadRules();
    // Lets scripts focus the host without making it a stop for the Tab key.
    host.tabIndex = -1;
    host.scrollIntoView({ block: 'start' });
    place.leadTo(host, { preventScroll: true });
  });
  const note = element('p', { class: 'muted' });
  tell(note, kind.note);
  const choosing = element('div', { class: 'tax-day' }, labeller(platform)('date', 'Tax date to review', date), load);
  host.append(note, choosing, status, area);
  await loadRules();
}

const NOT_USED =
  'Withholding at source is not part of the tax set-up for your business’s country, so there is nothing to configure here.';

/** Whether tax is kept back at the source where the business is today. */
async function usesWithholding({ signal }: TaxCard, { clock }: Platform): Promise<boolean> {
  const history = readTaxLocations(await getFromServer('/tax/location', { signal }));
  const location = taxLocationOn(history, fiscalToday(clock.now()));
  // With no location on record for today, withholding counts as used and the rules stay on offer.
  // What counts is the present day, not the day chosen in the card.
  return !location || countryUsesWithholding(location.country_code);
}

const rowOf = ({ label, rate_ppm, review_state, review_required }: RuleToReview): HTMLElement =>
  factsOf(
    'li',
    ['{name}', { name: label }],
    `${percentOf(rate_ppm)}%`,
    STATES[review_state] ?? 'Review not recorded',
    ...(review_required ? ['required'] : []),
  );
