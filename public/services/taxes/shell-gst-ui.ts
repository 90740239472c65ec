import type { ItemTax } from '../../../packages/accounting-core/item-tax.ts';
import { countryOf } from '../../../packages/shared/countries.ts';
import { html } from '../../core/markup.ts';
import { type Phrase, say, tell } from '../../core/phrases.ts';
import { writeList } from '../../core/write-list.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { idleTurn } from '../../platform/when-idle.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import { mountSettingsPanels } from './shell-gst-ui-panels.ts';

/** A registered business sells nothing at a rate that nobody has checked. */
export const REVIEW_MISSING =
  'Taxed goods can’t be sold until the review of this rate is recorded under “Tax rule sources and review”.';

interface GstNeeds {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  readonly S: ShellSettings;
  bizSub(): void;
  countryGstRates(): number[];
  posAll(): void;
  taxCountryToday(): string | null;
  taxNameToday(): string;
  taxOf(item: { t: 1 }): ItemTax;
  tillUI(): void;
}

declare global {
  /** Draws the tax section of the settings page and the cards around it. */
  var DodevaVhellGstUI: ShellFunctionModule<GstNeeds, () => void> | undefined;
  var __ZarlenTaxCatalogueLoading: boolean | undefined;
}

const gstModule = shellFunctionModule(
  {
    $: true,
    S: true,
    bizSub: true,
    countryGstRates: true,
    posAll: true,
    taxCountryToday: true,
    taxNameToday: true,
    taxOf: true,
    tillUI: true,
  },
  (needs: GstNeeds) =>
    function gstUI(): void {
      const { $ } = needs;
      // The till names no country's tax, so it isn't drawn again with the catalogue.
      void loadCatalogue(() => $('#gstChips') && drawSection(needs));
      drawSection(needs);
      if ($('#posGrid')) needs.posAll();
    },
);

function drawSection(needs: GstNeeds): void {
  const { $, S } = needs;
  needs.bizSub();
  const screen = $('#p-settings.on');
  if (screen) mountSettingsPanels(screen, S);
  // Every visit draws them. Of a business that goes nothing may stay where nobody looks.
  if (screen || !globalThis.ZarlenTenantSession?.context()) {
    drawTitles(needs);
    drawRates(needs);
    drawPriceMode(needs);
    drawNote(needs);
  }
  needs.tillUI();
}

export const installGstUI = () => publish('DodevaVhellGstUI', gstModule);

/** Nobody needs it before there is a business, whose country it explains. */
async function loadCatalogue(drawAgain: () => void): Promise<void> {
  if (globalThis.__ZarlenTaxCatalogue || globalThis.__ZarlenTaxCatalogueLoading) return;
  if (!globalThis.ZarlenTenantSession?.context()) return;
  globalThis.__ZarlenTaxCatalogueLoading = true;
  try {
    // Whoever has just entered the PIN waits for the till.
    await idleTurn(browserPlatform().timers);
    const catalogue = await import('./tax-country-catalogue.ts');
    // WebKit may hand over a module that it hasn't run yet. It runs it when it is asked again.
    if (!catalogue.TAX_COUNTRY_CATALOGUE) return;
    globalThis.__ZarlenTaxCatalogue = catalogue;
    drawAgain();
  } catch {
    // The usual choices stand there meanwhile, and the next drawing tries again.
  } finally {
    globalThis.__ZarlenTaxCatalogueLoading = false;
  }
}

/** The page is there before anybody knows in which country the business is. */
function drawTitles({ $, taxCountryToday }: GstNeeds): void {
  const tax = countryOf(taxCountryToday()).salesTax;
  tell($('#taxTitle'), tax ? `Tax & ${tax}` : 'Tax');
  tell($('#taxRateLabel'), tax ? `Default ${tax} rate` : 'Tax rate');
}

function drawRates({ $, S, countryGstRates }: GstNeeds): void {
  const chips = $('#gstChips');
  const custom = $('#gstCustomWrap');
  const field = $<HTMLInputElement>('#gstCustom');
  if (!chips || !custom || !field) return;
  const rates = countryGstRates();
  const isCustom = custom.dataset.open !== undefined || !rates.includes(S.gst);
  const chip = (value: string | number, label: string, isOn: boolean) =>
    html`<button type="button" class="chip${isOn ? ' on' : ''}" aria-pressed="${isOn}" data-gst="${value}">${label}</button>`;
  const usual = rates.map((rate) => chip(rate, `${rate}%`, !isCustom && rate === S.gst));
  writeList(chips, [...usual, chip('custom', 'Custom', isCustom)]);
  custom.classList.toggle('hide', !isCustom);
  // What somebody is typing stays.
  if (isCustom && document.activeElement !== field) field.value = String(S.gst);
}

function drawPriceMode({ $, S, taxNameToday, taxOf }: GstNeeds): void {
  const tax = taxNameToday();
  const { mode } = taxOf({ t: 1 });
  const isInForce = mode === null || (mode === 'exclusive') === S.taxExcl;
  const meaning: Phrase = S.taxExcl
    ? ['{tax} is added on top of the listed price', { tax: say(tax) }]
    : ['Your prices have {tax} in them', { tax: say(tax) }];
  tell($('#taxModeT'), S.taxExcl ? 'Prices exclude tax' : 'Prices include tax');
  tell($('#taxModeS'), isInForce ? meaning : 'Takes effect with the next tax rate that you set');
}

function drawNote({ $, S }: GstNeeds): void {
  const note = $('#gstNote');
  const rate = `${S.gst}%`;
  const meaning = S.taxZero
    ? 'Standard-rated items are taxed at {rate}, zero-rated items stay at 0%. Changing this applies to new documents only — posted entries keep the rate they were billed at.'
    : 'Standard-rated items are taxed at {rate}; every item is taxed at the default rate. Changing this applies to new documents only — posted entries keep the rate they were billed at.';
  const waits = S.gstUnsent ? 'The server does not have this rate yet.' : S.taxReviewBlocked && REVIEW_MISSING;
  tell(note, [meaning, { rate }], ...(waits ? [waits] : []));
  const line = note?.firstElementChild;
  const at = line?.textContent.indexOf(rate) ?? -1;
  if (!line || at < 0) return;
  const bold = document.createElement('b');
  bold.textContent = rate;
  line.replaceChildren(line.textContent.slice(0, at), bold, line.textContent.slice(at + rate.length));
}
