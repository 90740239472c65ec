/*
 * Draws the card for a business's tax location: the recent revisions, a line of status and, for
 * those who may set taxes, a form for a new one. Countries and history are loaded together and
 * drawn from one answer. The newest revision fills the form, and its number is sent back with the
 * change. After a save the page is told by an event, and the card is thrown away and mounted anew
 * with the news of what the change brought. One status element serves loading, errors, advice and
 * the form's own messages.
 */
import { element } from '../../core/element.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import {
  type REGISTRATIONS,
  readTaxCountries,
  readTaxLocations,
  type TaxCountryRow,
  type TaxLocationChange,
  type TaxLocationRevision,
} from '../answers/tax-settings-contract.ts';
import { getFromServer } from '../api.ts';
import { fiscalToday } from '../fiscal-date.ts';
import {
  choice,
  factsOf,
  labeller,
  maySetTaxes,
  openTaxCard,
  pressing,
  sendOnSubmit,
  type TaxCard,
} from './tax-settings-card.ts';

const REGISTRATION_LABELS: Readonly<Record<(typeof REGISTRATIONS)[number], string>> = {
  unconfigured: 'Registration not confirmed',
  registered: 'Registered',
  not_registered: 'Not registered',
};

/**
 * Limits the list alone; the form still works from the first entry of the full history.
 */
const SHOWN_REVISIONS = 20;

/** Shows where the business is taxed, and lets an owner or admin record a change from a day on. */
export async function mountTaxLocation(
  host: HTMLElement | null,
  platform: Platform = browserPlatform(),
  /** What came of the change that was just saved. */
  outcome: readonly Phrase[] = [],
): Promise<void> {
  const card = host && openTaxCard(host, 'Tax location', platform);
  if (!card) return;
  // Mounting anew needs the old card disposed first. `news` becomes the `outcome` of the next
  // mount, so it outlives the elements that are replaced.
  const again = (news?: readonly Phrase[]) => {
    card.dispose();
    void mountTaxLocation(host, platform, news);
  };
  const status = element('p', { role: 'status' });
  tell(status, 'Loading tax location…');
  host.append(
    element(
      'p',
      { class: 'muted' },
      'Country selects the jurisdiction. Configure reviewed rates for your registration, supply and transaction date. Changing location keeps posted history and the fixed ledger currency. It ends the previous tax and withholding schedules; configure the new rules before deducting tax. Existing payments or future rules can require a later change date.',
    ),
    status,
  );
  try {
    const { signal } = card;
    // Both answers are needed before anything is drawn, so if either request fails the card shows
    // the error and a retry button.
    const [countries, locations] = await Promise.all([
      getFromServer('/tax/countries', { signal }),
      getFromServer('/tax/location', { signal }),
    ]);
    // The card may have been disposed while the requests ran. Drawing then would put a second list
    // and form into a host that another mount may be using.
    if (!card.active()) return;
    draw({ card, platform, host, status, again }, named(readTaxCountries(countries)), readTaxLocations(locations));
    // This comes after `draw`, which writes its own advice into the same element and would
    // otherwise replace the news.
    if (outcome.length > 0) tell(status, ...outcome);
  } catch (error) {
    if (!card.active()) return;
    const message = reasonOf(error);
    tell(status, 'Tax location unavailable. Reconnect and retry.', message);
    host.append(pressing('Retry', () => again()));
  }
}

/** By their names in the person's language, and in its order. */
function named(countries: readonly TaxCountryRow[]): readonly TaxCountryRow[] {
  const language = globalThis.ZarlenI18n?.language() ?? 'en';
  if (language === 'en') return countries;
  // With `fallback: 'none'` an unknown region gives undefined instead of its bare code, so the
  // name the server sent is kept.
  const names = new Intl.DisplayNames([language], { type: 'region', fallback: 'none' });
  return countries
    .map((country) => ({ ...country, name: names.of(country.code) ?? country.name }))
    .toSorted((one, other) => one.name.localeCompare(other.name, language));
}

interface Screen {
  readonly card: TaxCard;
  readonly platform: Platform;
  readonly host: HTMLElement;
  readonly status: HTMLElement;
  again(news?: readonly Phrase[]): void;
}

function draw(screen: Screen, countries: readonly TaxCountryRow[], history: readonly TaxLocationRevision[]): void {
  const { host, status } = screen;
  const nameOf = (code: string) => countries.find((country) => country.code === code)?.name ?? code;
  const rows = history
    .slice(0, SHOWN_REVISIONS)
    .map(({ country_code, subdivision, registration_status, effective_from, revision }) =>
      factsOf(
        'li',
        nameOf(country_code),
        subdivision || 'Jurisdiction unspecified',
        REGISTRATION_LABELS[registration_status],
        ['from {date}', { date: effective_from }],
        ['revision {revision}', { revision }],
      ),
    );
  // The list goes in while `status` still stands directly in the host; `changeForm` moves that
  // element into the form afterwards.
  if (rows.length > 0) status.before(element('ul', { class: 'tax-rows' }, ...rows));
  const mayChange = maySetTaxes();
  tell(
    status,
    history.length > 0
      ? 'Review the effective date before changing location.'
      : 'No country has been selected for this business. Existing history keeps its original rules.',
    ...(mayChange ? [] : ['Ask an owner or admin to change the tax location.']),
  );
  // The first entry is taken as the latest revision. With an empty history it is undefined, and
  // the form starts from a guessed country and revision 0.
  if (mayChange) host.append(changeForm(screen, countries, history[0]));
}

/** Where a business is that has never said it: by its time zone, or by its currency, which begins with its country's code. */
function likelyCountry(countries: readonly TaxCountryRow[]): string | undefined {
  const { timezone = '', currency = '' } = globalThis.__ZARLEN_ME__ ?? {};
  const isThere = ({ code }: TaxCountryRow) => {
    // Not every browser knows the zones of a country.
    const place: Intl.Locale & { getTimeZones?(): string[] | undefined } = new Intl.Locale(`und-${code}`);
    // Where the browser lacks `getTimeZones` this gives undefined, so no country matches by zone
    // and the guess falls back to the currency.
    return place.getTimeZones?.()?.includes(timezone);
  };
  // CAD gives CA, which is accepted at once if its zones include the person's. EUR gives EU; if
  // the list has no such code, the countries are searched by zone, and Europe/Paris leads to FR.
  const byCurrency = countries.find(({ code }) => code === currency.slice(0, 2));
  // Asking the browser for the zones of every country takes a phone half a second.
  return (byCurrency && isThere(byCurrency) ? byCurrency : (countries.find(isThere) ?? byCurrency))?.code;
}

function changeForm(
  { card, platform, status, again }: Screen,
  countries: readonly TaxCountryRow[],
  latest: TaxLocationRevision | undefined,
): HTMLFormElement {
  const labelled = labeller(platform);
  // The saved country comes before the guess. If neither exists, an empty choice is added below,
  // and as the field is required the person has to pick a country before the form can be sent.
  const own = latest?.country_code ?? likelyCountry(countries);
  const country = element(
    'select',
    { required: '' },
    ...(own ? [] : [choice('', 'Select country')]),
    ...countries.map(({ code, name }) => choice(code, name)),
  );
  // Set once the options exist, because a select takes on a value only if one of its options has
  // it.
  if (own) country.value = own;
  const registration = element(
    'select',
    { required: '' },
    ...Object.entries(REGISTRATION_LABELS).map(([value, label]) => choice(value, label)),
  );
  registration.value = latest?.registration_status ?? 'unconfigured';
  const today = fiscalToday(platform.clock.now());
  const fields = element(
    'fieldset',
    {},
    labelled('country_code', 'Tax country', country),
    labelled(
      'subdivision',
      'Province / emirate / tax jurisdiction',
      element('input', { maxlength: '100', value: latest?.subdivision ?? '' }),
    ),
    labelled('registration_status', 'Tax registration', registration),
    labelled('effective_from', 'Effective from', element('input', { type: 'date', required: '', value: today })),
    labelled('reason', 'Reason for change', element('input', { maxlength: '500', required: '' })),
    labelled(
      'confirmed',
      'I reviewed the location, registration and effective date',
      element('input', { type: 'checkbox', required: '' }),
    ),
  );
  const save = element('button', { class: 'btn btn--primary' }, 'Save tax location');
  // Appending `status` here moves it from the host into the form, so messages about saving appear
  // between the fields and the button.
  const form = element('form', { class: 'tax-form' }, fields, status, element('div', { class: 'toolbar' }, save));
  const reload = pressing('Reload location history', () => again());

  // Carries the findings from `prove`, which reads the server's answer, to `saved`, which hands
  // them to the next mount.
  let outcome: readonly Phrase[] = [];

  sendOnSubmit({
    card,
    platform,
    form,
    fields,
    save,
    status,
    path: '/tax/location',
    texts: {
      offline: 'Reconnect to review and save the tax location. This change is never queued offline.',
      saving: 'Saving reviewed tax location…',
      correct: 'Save corrected change',
      retry: 'Retry same change',
    },
    // The revision tells the server which state of the history the person was looking at; 0 stands
    // for no history. It stays that of the loaded card, so a change made elsewhere meanwhile is
    // met by reloading, not by sending again.
    read: (entered): TaxLocationChange => ({
      country_code: entered('country_code'),
      subdivision: entered('subdivision'),
      registration_status: entered('registration_status'),
      effective_from: entered('effective_from'),
      reason: entered('reason'),
      revision: latest?.revision ?? 0,
    }),
    // Known codes get advice on what to do next, and a stale location or a cancelled confirmation
    // replaces the server's message altogether. Any other code shows that message as it came.
    explain(message, code) {
      if (code === 'TAX_LOCATION_STALE') {
        return ['Another user changed this location. Reload and review the history before making a new change.'];
      }
      if (code === 'MFA_ENROLMENT_REQUIRED') {
        return [
          message,
          'Turn it on under Sync & Backup → Two-step sign-in, then press Retry same change. Your entries are kept; nothing was saved.',
        ];
      }
      if (code === 'STEP_UP_CANCELLED') {
        return [
          'Identity confirmation was cancelled; nothing was saved. Press Retry same change to confirm it is you.',
        ];
      }
      return [message];
    },
    // Once an attempt has ended, the person can also reload the history. It is the same button
    // each time, so repeated attempts move it instead of adding another.
    busy(isBusy) {
      if (!isBusy) save.after(reload);
    },
    prove(answer) {
      outcome = outcomeOf(answer);
    },
    // Other cards on the page learn of the change by this event; the tax rule reviews load their
    // list again on it. The outcome may be empty, and then the new card keeps its usual advice.
    saved() {
      send(platform.page, 'zarlen:tax-location-changed');
      again(outcome);
    },
  });
  return form;
}

/** What a change brings that its person may not have meant. */
function outcomeOf(answer: unknown): Phrase[] {
  // The answer's history goes through the same reader as the loaded one, and its first entry
  // supplies the day from which untaxed sales were counted.
  const { replaced_from: date, untaxed_sales: count, history } = fieldsOf(answer);
  const [latest] = readTaxLocations({ history });
  // Each warning appears only if it applies: a replaced date has to be text, and a count of 0 says
  // nothing. With neither, the list is empty.
  return [
    ...(typeof date === 'string'
      ? [['This replaces the change that began or was planned on {date}.', { date }] as const]
      : []),
    ...(latest && typeof count === 'number' && count > 0
      ? [
          [
            'Sales since {date} that were made without tax: {count}. If they are taxable, you owe the tax on them.',
            { date: latest.effective_from, count },
          ] as const,
        ]
      : []),
  ];
}
