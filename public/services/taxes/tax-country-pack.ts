import { element } from '../../core/element.ts';
import { type Phrase, say, tell } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import {
  readTaxCodes,
  readTaxLocations,
  readTaxRates,
  type TaxLocationRevision,
} from '../answers/tax-settings-contract.ts';
import { getFromServer } from '../api.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { onLanguageChange } from '../i18n/merchant-i18n-redraw.ts';
import { locationOn, TAX_COUNTRY_CATALOGUE, type TaxCountryEntry } from './tax-country-catalogue.ts';
import { type CountryTaxes, countryTaxForm } from './tax-country-pack/form.ts';
import { stepSender } from './tax-country-pack/set-up.ts';
import { openTaxCard, pressing, type TaxCard } from './tax-settings-card.ts';

export { type CountryRuleState, countryRuleState } from './tax-country-pack/rule-state.ts';

/** Offers the taxes of the business's country, and sets them up and records their review in one save. */
export async function mountTaxCountryPack(
  host: HTMLElement | null,
  platform: Platform = browserPlatform(),
): Promise<void> {
  const card = host && openTaxCard(host, 'Country taxes', platform);
  if (card) await drawPack(host, card, platform);
}

async function drawPack(host: HTMLElement, card: TaxCard, platform: Platform): Promise<void> {
  const { page } = platform;
  const status = element('p', { role: 'status' });
  const area = element('div', { class: 'tax-form' }, status);
  const unticked = new Set<string>();
  /** Rises with every load: an older answer is for nobody. */
  let ticket = 0;
  let isSaving = false;
  let write = () => {};

  async function load(): Promise<void> {
    if (isSaving || !card.active()) return;
    ticket += 1;
    const own = ticket;
    const isLatest = () => card.active() && own === ticket;
    // What stands there keeps its place until the answer comes, and the page below it with it.
    area.inert = true;
    write = () => tell(status, 'Loading your country’s taxes…');
    write();
    try {
      const [locations, codes, rates] = await Promise.all(
        ['/tax/location', '/tax/codes', '/tax/rates'].map((path) => getFromServer(path, { signal: card.signal })),
      );
      if (!isLatest()) return;
      const location = locationToSetUp(readTaxLocations(locations), fiscalToday(platform.clock.now()));
      draw(location, { codes: readTaxCodes(codes), rates: readTaxRates(rates) });
    } catch (error) {
      if (!isLatest()) return;
      const message = reasonOf(error);
      write = () => tell(status, 'Country taxes are unavailable. Reconnect and retry.', message);
      write();
      area.replaceChildren(
        status,
        pressing('Retry', () => void load()),
      );
    } finally {
      if (isLatest()) area.inert = false;
    }
  }

  function draw(location: TaxLocationRevision | null, known: Pick<CountryTaxes, 'codes' | 'rates'>): void {
    const entry = TAX_COUNTRY_CATALOGUE[location?.country_code ?? ''];
    if (!location || !entry?.tax_name || location.registration_status !== 'registered') {
      area.replaceChildren(status);
      write = () => tell(status, noticeFor(location, entry));
      write();
      return;
    }
    const countryForm = countryTaxForm({
      card,
      platform,
      status,
      location,
      unticked,
      ...known,
      tax: entry.tax_name,
      // What is read anew says what is done: no earlier answer counts any more.
      send: stepSender(card, platform),
      busy(isBusy) {
        isSaving = isBusy;
      },
      saved() {
        isSaving = false;
        // The form disappears with the button that had the focus, so the card gets it.
        host.tabIndex = -1;
        host.focus({ preventScroll: true });
        send(page, 'zarlen:tax-rule-reviewed');
      },
    });
    area.replaceChildren(countryForm.form);
    write = countryForm.write;
    write();
  }

  // Another card may have changed what stands here.
  for (const event of ['zarlen:tax-location-changed', 'zarlen:tax-rule-reviewed'] as const) {
    listen(page, event, () => void load(), { signal: card.signal });
  }
  card.signal.addEventListener(
    'abort',
    onLanguageChange(page, () => write()),
  );
  host.append(area);
  await load();
}

/**
 * The one in force. Who registers from a later day on sets the taxes up before it: on that morning nothing can be sold without
 * them.
 */
function locationToSetUp(history: readonly TaxLocationRevision[], today: string): TaxLocationRevision | null {
  const present = locationOn(history, today);
  if (present?.registration_status === 'registered') return present;
  const planned = history.filter((row) => row.effective_from > today && row.registration_status === 'registered');
  const [next] = planned.sort((one, other) => one.effective_from.localeCompare(other.effective_from));
  return next ?? present;
}

/** Why there is nothing to set up, or nothing yet. */
function noticeFor(location: TaxLocationRevision | null, entry: TaxCountryEntry | undefined): Phrase {
  if (!location) {
    return 'Choose your business’s country in Tax location above. Only that country’s taxes are offered here.';
  }
  if (!entry) {
    return 'No suggested taxes are listed for this country. Add your own tax codes and rates below.';
  }
  if (entry.none) return entry.none;
  const tax = say(entry.tax_name ?? '');
  return location.registration_status === 'not_registered'
    ? [
        'Your business is recorded as not registered for {tax}, so it cannot charge it. If you have registered, change the registration in Tax location first.',
        { tax },
      ]
    : ['Confirm your {tax} registration in Tax location first.', { tax }];
}
