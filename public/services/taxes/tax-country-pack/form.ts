/*
 * Builds the form in which a person checks and saves the suggested taxes of one country. The plan
 * is worked out anew from the catalogue, the known codes and rates and the current field values,
 * both when the form is drawn and when it is submitted, so no copy of it can go stale. Submitting
 * drops the unticked rules, stops at the first problem, and otherwise locks the fields while the
 * set-up runs. Success is handed to the owner of the form, whereas a failure unlocks the fields
 * for another try. The caller has to run `write` once, because the form starts without its rows
 * and several texts.
 */
import type { TaxRateRow } from '../../../../packages/accounting-core/tax-review.ts';
import { element } from '../../../core/element.ts';
import { focusIfLost } from '../../../core/persons-place.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { TaxCodeRecord, TaxLocationRevision } from '../../answers/tax-settings-contract.ts';
import { fiscalToday } from '../../fiscal-date.ts';
import { SERVICE_TAX_CODE } from '../../tax-review-policy.ts';
import {
  countryTaxPlan,
  matchRegion,
  type PlannedTaxRule,
  percentPpm,
  TAX_COUNTRY_CATALOGUE,
  TAX_COUNTRY_CATALOGUE_CHECKED,
  type TaxCountryRegion,
} from '../tax-country-catalogue.ts';
import { announceSave, choice, factsOf, labeller, maySetTaxes, type TaxCard } from '../tax-settings-card.ts';
import { type CountryRuleState, countryRuleState, onlyRateOn } from './rule-state.ts';
import { type ReadyTaxRule, type SendStep, setUpTaxes } from './set-up.ts';

export interface CountryTaxes {
  readonly card: TaxCard;
  readonly platform: Platform;
  readonly status: HTMLElement;
  readonly location: TaxLocationRevision;
  /** What the country calls its sales tax. */
  readonly tax: string;
  readonly codes: readonly TaxCodeRecord[];
  readonly rates: readonly TaxRateRow[];
  /** The codes that the person doesn't want. */
  readonly unticked: Set<string>;
  readonly send: SendStep;
  /**
   * While this is true the owner doesn't reload, so the form can't be replaced in the middle of a
   * save.
   */
  busy(isBusy: boolean): void;
  /**
   * Runs after a successful save while the card is still active. The fields are still locked then,
   * so the owner has to end the busy state and replace the form.
   */
  saved(): void;
}

/**
 * A planned rule together with its state against the saved codes and rates on the chosen start
 * day.
 */
interface Offer extends CountryRuleState {
  readonly rule: PlannedTaxRule;
}

/** The form that sets up the taxes of a country. `write` says its texts in the language in force. */
export function countryTaxForm(screen: CountryTaxes): { form: HTMLFormElement; write(): void } {
  const { card, platform, status, location, codes, rates, unticked } = screen;
  const country = location.country_code;
  const regions = TAX_COUNTRY_CATALOGUE[country]?.regions ?? [];
  const mayWrite = maySetTaxes();
  const labelled = labeller(platform);
  const tick = () => element('input', { type: 'checkbox' });
  const today = fiscalToday(platform.clock.now());
  // The later of the two days: dates written as year-month-day sort correctly as text. With today
  // 2026-03-10 and a location from 2026-04-01, the form starts at 2026-04-01.
  const [, firstDay = today] = [today, location.effective_from].sort();

  const province = element(
    'select',
    {},
    choice('', 'Choose the province'),
    ...regions.map(({ key, label }) => choice(key, label)),
  );
  province.value = provinceOf(screen, firstDay)?.key ?? '';
  const ownRate = element('input', { inputmode: 'decimal', autocomplete: 'off' });
  const ownRateField = labelled('services_rate', 'Services rate (%)', ownRate);
  const offers = element('ul', { class: 'tax-rows' });
  // The form has `novalidate`, so `min` only limits the picker. `problemOf` checks the day again.
  const from = element('input', { type: 'date', value: firstDay, min: location.effective_from });
  const inclusive = tick();
  inclusive.checked = onlyRateOn(rates, 'STD', firstDay)?.mode === 'inclusive';
  const inclusiveLabel = element('span', {});
  const confirmed = tick();
  const intro = element('p', { class: 'muted' });
  const fields = element(
    'fieldset',
    {},
    intro,
    ...(regions.length > 0 ? [labelled('region', 'Province for sales tax on services', province), ownRateField] : []),
    offers,
    labelled('valid_from', 'Charge these rates from', from),
    labelled('inclusive', inclusiveLabel, inclusive),
    labelled('confirmed', 'I checked these rates and they apply to my business', confirmed),
  );
  const save = element('button', { class: 'btn btn--primary' });
  // Every problem is said beside the button, in the person's language.
  const form = element(
    'form',
    { class: 'tax-form', novalidate: '' },
    fields,
    status,
    mayWrite
      ? element('div', { class: 'toolbar' }, save)
      : element('p', {}, 'Ask an owner or admin to set up your country’s taxes.'),
  );
  // This also stops `submit`, which returns at once while the fields are disabled.
  fields.disabled = !mayWrite;

  // An emptied date falls back to the first day, so the rows can still show a state. `problemOf`
  // refuses the empty date on saving.
  const plan = (): Offer[] =>
    countryTaxPlan(country, {
      region: province.value,
      services_rate_percent: ownRate.value,
      servesMeals: globalThis.__ZARLEN_MODULES__?.includes('restaurant'),
    }).rules.map((rule) => ({
      rule,
      ...countryRuleState(rule, codes, rates, from.value || firstDay),
    }));

  function draw(): void {
    const planned = plan();
    // Shown only for a province whose listed rate is null. With no province chosen the lookup
    // gives undefined, which isn't null either, so the field stays hidden.
    ownRateField.hidden = regions.find(({ key }) => key === province.value)?.rate_percent !== null;
    offers.replaceChildren(...planned.map(rowOf));
    // Unticked rows count too: one rule that isn't done keeps the request to save.
    const isDone = planned.every(({ state }) => state === 'done');
    tell(
      status,
      isDone
        ? ['Your {tax} is set up and reviewed.', { tax: say(screen.tax) }]
        : 'Untick anything your business does not charge, then save.',
    );
  }

  function rowOf({ rule, state, text }: Offer): HTMLElement {
    const { code, name, rate_percent, purpose, reference, authority, blocked } = rule;
    const box = tick();
    // Rows are rebuilt on every draw, so the tick lives in the shared set and not in the box.
    box.checked = !unticked.has(code);
    box.addEventListener('change', () => (box.checked ? unticked.delete(code) : unticked.add(code)));
    const source = [reference, authority].flatMap((part) => (part ? [say(part)] : [])).join(', ');
    const about = factsOf(
      'span',
      text,
      purpose,
      ...(reference ? ([['Source: {source}', { source }]] satisfies Phrase[]) : []),
      ...(blocked ? [blocked] : []),
    );
    about.className = 'tax-about';
    const label = factsOf('span', name, ...(rate_percent === null ? [] : [`${rate_percent}%`]));
    // `problemOf` finds the row to focus by `data-state`.
    return element('li', { 'data-code': code, 'data-state': state }, labelled(code, label, box), about);
  }

  function write(): void {
    const tax = say(screen.tax);
    tell(intro, [
      '{tax} for {place}. These figures were checked against the laws named on {date}. Rates change in budgets: check each one applies to your business before you save. Saving records your review of each rate; it is not legal advice.',
      { tax, place: location.subdivision || say('your business'), date: TAX_COUNTRY_CATALOGUE_CHECKED },
    ]);
    tell(inclusiveLabel, ['My selling prices already include {tax}', { tax }]);
    tell(save, ['Set up {tax}', { tax }]);
    draw();
  }

  /** What stands in the way of saving, with the field that settles it. */
  function problemOf(wanted: readonly Offer[]): [text: Phrase, field: HTMLElement | null] | null {
    if (!from.value || from.value < location.effective_from) {
      const text = 'Choose a start date on or after {date}, when this tax location began.';
      return [[text, { date: location.effective_from }], from];
    }
    if (wanted.length === 0) return ['Tick at least one tax to set up.', offers.querySelector('input')];
    // Checked before conflicts, so a missing province or rate is settled first. In Pakistan
    // without a province, the services rule is blocked and the focus goes to the province; once
    // one is chosen, it goes to the rate.
    const unready = wanted.find(({ rule }) => !isReady(rule))?.rule;
    if (unready) {
      const text: Phrase = unready.blocked ?? ['Enter the rate for {name}.', { name: say(unready.name) }];
      return [text, province.value ? ownRate : province];
    }
    const conflict = wanted.find(({ state }) => state === 'conflict');
    // Only ticked rows are searched, because an unticked conflict doesn't hinder saving.
    if (conflict) return [conflict.text, offers.querySelector<HTMLElement>('[data-state="conflict"] input:checked')];
    if (!confirmed.checked) return ['Tick that you checked these rates before saving.', confirmed];
    if (!platform.network.online()) return ['Reconnect before setting up taxes. Nothing is queued offline.', save];
    return null;
  }

  function setBusy(isBusy: boolean): void {
    fields.disabled = isBusy;
    save.disabled = isBusy;
    screen.busy(isBusy);
  }

  async function submit(): Promise<void> {
    if (fields.disabled || !card.active()) return;
    const wanted = plan().filter(({ rule }) => !unticked.has(rule.code));
    const problem = problemOf(wanted);
    if (problem) {
      const [text, field] = problem;
      tell(status, text);
      field?.focus();
      return;
    }
    // Read before `setBusy`, since FormData leaves out the controls of a disabled fieldset.
    const values = Object.fromEntries(new FormData(form));
    // `problemOf` has already turned away unready rules; filtering by `isReady` again narrows
    // their type for `setUpTaxes`.
    const setUp = {
      card,
      codes,
      rates,
      send: screen.send,
      rules: wanted.map(({ rule }) => rule).filter(isReady),
      from: from.value,
      isInclusive: inclusive.checked,
      tell: (phrase: Phrase) => tell(status, phrase),
    };
    setBusy(true);
    try {
      await announceSave(screen, values, () => setUpTaxes(setUp));
    } catch (error) {
      // A card that is no longer active gets no message and no focus.
      if (card.active()) fail(error);
      return;
    }
    if (card.active()) screen.saved();
  }

  function fail(error: unknown): void {
    // Comes before the focus, because a disabled button can't take it.
    setBusy(false);
    focusIfLost(save);
    const isTooEarly = error instanceof ApiError && error.code === 'TAX_LOCATION_RATE_PERIOD';
    const reason = reasonOf(error);
    tell(
      status,
      isTooEarly ? 'A rate cannot start before your tax location changes. Choose a later start date.' : reason,
      'Nothing already saved is undone; save again to finish.',
    );
  }

  // These three fields change the plan. The rows are replaced but the fields are not, so typing a
  // rate keeps its focus. Each redraw also replaces an earlier problem in the status.
  province.addEventListener('change', draw);
  ownRate.addEventListener('input', draw);
  from.addEventListener('change', draw);
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void submit();
  });
  return { form, write };
}

/**
 * A rate such as "abc" has a text but no parts per million, so both are checked.
 */
const isReady = (rule: PlannedTaxRule): rule is ReadyTaxRule =>
  !rule.blocked && rule.rate_percent !== null && rule.rate_ppm !== null;

/** The province of the tax location; else the one whose rate was set up, which stands in the name of the code. */
function provinceOf({ location, codes, rates }: CountryTaxes, day: string): TaxCountryRegion | null {
  const { country_code, subdivision } = location;
  const code = codes.find((row) => row.code === SERVICE_TAX_CODE);
  // `provincialRule` puts the province in brackets behind the name, as in "Sales tax on services
  // (Punjab)". Without a code or a match this is null.
  const named = matchRegion(country_code, code?.name);
  // The name alone isn't enough: Punjab's 16% gives "160000", which must equal the saved rate of
  // that day. A missing province gives null, which never equals a text, so nothing is preselected
  // by accident.
  const isInForce = percentPpm(named?.rate_percent) === String(onlyRateOn(rates, SERVICE_TAX_CODE, day)?.rate_ppm);
  return matchRegion(country_code, subdivision) ?? (isInForce ? named : null);
}
