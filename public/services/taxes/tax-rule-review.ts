import { element } from '../../core/element.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fiscalToday } from '../fiscal-date.ts';
import type { TaxRuleReviewRow } from '../values/tax-settings-contract.ts';
import { percentOf } from './shell-tax-state.ts';
import { type Drafts, reviewForm } from './tax-rule-review/form.ts';
import {
  factsOf,
  labeller,
  maySetTaxes,
  openTaxCard,
  pressing,
  readReviewPage,
  type TaxCard,
} from './tax-settings-card.ts';

const STATES: Readonly<Record<string, string>> = {
  recorded: 'Business review recorded',
  outdated: 'Rule changed — review again',
  disabled: 'Inactive / other jurisdiction',
};

const RULES_A_PAGE = 25;

/** Lists the tax rules of a day, and records what the business checked one of them against. */
export async function mountTaxRuleReviews(
  host: HTMLElement | null,
  platform: Platform = browserPlatform(),
): Promise<void> {
  const card = host && openTaxCard(host, 'Tax rule sources and review', platform);
  if (card) await drawReviews(host, card, platform);
}

async function drawReviews(host: HTMLElement, card: TaxCard, platform: Platform): Promise<void> {
  const { signal } = card;
  const drafts: Drafts = new Map();
  let rules: readonly TaxRuleReviewRow[] = [];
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
    const own = ticket;
    const isLatest = () => card.active() && own === ticket;
    const day = date.value;
    load.disabled = true;
    status.setAttribute('role', 'status');
    tell(status, 'Loading tax rules and review records…');
    try {
      const page = await readReviewPage(card, day, RULES_A_PAGE, cursor);
      if (!isLatest()) return;
      rules = cursor ? [...rules, ...page.rules] : page.rules;
      draw(day, page.next);
    } catch (error) {
      if (isLatest()) clear('Tax review records unavailable.', reasonOf(error));
    } finally {
      if (isLatest()) load.disabled = false;
    }
  }

  function draw(day: string, next: string | null): void {
    clear(
      rules.length > 0
        ? 'Review the selected rule and its accounting mapping.'
        : 'No rule covers this date. Configure an applicable rate in Tax settings first.',
    );
    if (rules.length > 0) area.append(element('ul', { class: 'tax-rows' }, ...rules.map(rowOf)));
    if (next) area.append(pressing('Load more rules', () => void loadRules(next)));
    if (!maySetTaxes()) {
      area.append(element('p', {}, 'Ask an owner or admin to record or update a review.'));
      return;
    }
    const [first, ...others] = rules.filter(({ review_state }) => review_state !== 'disabled');
    if (!first) return;
    const form = reviewForm({
      ...{ card, platform, status, day, drafts, chosen },
      rules: [first, ...others],
      choose(id) {
        chosen = id;
      },
      busy(isBusy) {
        isSaving = isBusy;
        date.disabled = isBusy;
        load.disabled = isBusy;
      },
      saved() {
        isSaving = false;
        date.disabled = false;
        send(platform.page, 'zarlen:tax-rule-reviewed');
      },
    });
    area.append(form);
  }

  date.addEventListener('change', () => {
    ticket += 1;
    load.disabled = false;
    clear('Load the rules for this date before reviewing.');
  });
  for (const event of ['zarlen:tax-location-changed', 'zarlen:tax-rule-reviewed'] as const) {
    listen(platform.page, event, () => void loadRules(), { signal });
  }
  host.append(
    element(
      'p',
      { class: 'muted' },
      'A recorded review ties your source and explanation to the exact rate, dates, jurisdiction and tax accounts. Registered businesses need this review before using a rule. An unregistered business also needs a review for supplier-charged tax recorded as purchase cost; it cannot collect output tax or claim that input tax. Source references are supplied by your business; independent legal validation remains unverified.',
    ),
    element('div', { class: 'tax-day' }, labeller(platform)('date', 'Tax date to review', date), load),
    status,
    area,
  );
  await loadRules();
}

const rowOf = ({ tax_code, rate_ppm, review_state, review_required }: TaxRuleReviewRow): HTMLElement =>
  factsOf(
    'li',
    tax_code,
    `${percentOf(rate_ppm)}%`,
    STATES[review_state] ?? 'Review not recorded',
    ...(review_required ? ['required'] : []),
  );
