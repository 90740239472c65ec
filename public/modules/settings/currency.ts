/*
 * Shows and saves how amounts are written, along with the invoice prefix and the fiscal year end,
 * and redraws a sample of the money format as the person types. The form is saved as a whole by
 * its button, while the language and dark mode stand outside it and take effect on their own. The
 * option labels and the live preview both go through `sampleOf`, so they agree with each other.
 * Tax rates are read before the markup is built, because the standard rate is shown in it.
 */
import { wordOptions } from '../../components/filters.ts';
import { type MoneyLook, moneyAs } from '../../core/fmt.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { applyTheme, html, safeHtml } from '../../core.ts';
import { keyValueStore } from '../../platform/key-value-store.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { languageChoices } from '../../services/i18n/language-choices.ts';
import { saleTaxPercent } from '../../services/pos-cart-values.ts';
import { moneyLookOf } from '../../services/settings/business-settings.ts';
import { listen } from '../../shared/events.ts';
import { YEAR_ENDS } from '../../shared/fiscal-periods.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import type { SettingsCard, SettingsDesk } from './card.ts';
import { sectionRead } from './desk.ts';
import { saveButton, settingField, textsOf } from './fields.ts';
import { serveSettings } from './form.ts';
import { saveAutomaticSetting, switchMarkup } from './switch.ts';

/**
 * The first of each pair is the stored value of `currency_format`; the second is a phrase whose
 * `{sample}` is filled in by `markupOf`.
 */
const FORMATS = [
  ['prefix_nospace', 'Symbol before number ({sample})'],
  ['prefix_space', 'Symbol with space ({sample})'],
  ['suffix', 'Symbol after number ({sample})'],
  ['code_suffix', 'ISO Code after number ({sample})'],
] as const;

/**
 * Matched by position to the `data-sample` places in the markup: the positive one first, then the
 * negative.
 */
const SAMPLES = ['1234.56', '-50.00'];

/** How amounts are written, how sales are numbered, and how the pages look. */
export const currencyCard: SettingsCard = {
  title: 'Currency & Regional Configuration',
  async open(desk) {
    // The answer is passed on unread. `standardRate` interprets it later and copes with one that
    // makes no sense.
    const rates = await sectionRead(desk.page, '/tax/rates', (answer) => answer);
    return {
      markup: markupOf(desk, rates),
      serve(card) {
        const form = part<HTMLFormElement>(card, 'form');
        const preview = () => updateCurrencyPreview(desk, form);
        form.addEventListener('input', preview);
        // Draws the preview once from the saved values, since the sample places are empty in the
        // markup and the listener waits for typing.
        preview();
        serveSettings(desk, form, 'Currency & regional preferences saved — applied across all reports & views');
        serveLanguage(card, desk.page.signal);
        // Searched in the whole card and not in the form, because the switch stands after the
        // closing form tag.
        saveAutomaticSetting(desk, card, 'dark_mode', (isDark) => {
          const theme = isDark ? 'dark' : 'light';
          // Written before either branch runs: `applyTheme` gets no argument, so the choice has to
          // be in place by then. Where the shell owns the page, the theme is handed to
          // `chooseTheme` instead.
          keyValueStore(() => localStorage).write(localKeys.themePreference, theme);
          if (globalThis.DodevaVhell?.owns) globalThis.ZarlenOpeningBooks?.chooseTheme?.(theme);
          else applyTheme();
        });
      },
    };
  },
};

function updateCurrencyPreview({ value }: SettingsDesk, form: HTMLFormElement): void {
  // Reads what is typed and not yet saved, while the currency code comes from the saved settings
  // because the form cannot change it.
  const typed = textsOf(new FormData(form));
  for (const [at, place] of [...form.querySelectorAll('[data-sample]')].entries()) {
    place.textContent = sampleOf(typed, SAMPLES[at] ?? '', value('functional_currency'));
  }
}

/** Written by what writes every amount, with the decimals that the currency has. */
function sampleOf(look: MoneyLook, sample: string, code: string): string {
  const shown = moneyAs(look, sample, code);
  // A dash means that the amount could not be written with its decimals, as for a currency that
  // has none. The sample is then tried without them: "1234.56" becomes "1234" and "-50.00" becomes
  // "-50".
  return shown === '—' ? moneyAs(look, sample.replace(/\.\d+$/, ''), code) : shown;
}

/** The language of the screens belongs to the device. */
function serveLanguage(card: HTMLElement, signal: AbortSignal): void {
  const choice = part<HTMLSelectElement>(card, '[data-language]');
  const i18n = globalThis.ZarlenI18n;
  // Without the language service the list stays empty and disabled, and the calls below do
  // nothing.
  choice.disabled = !i18n;
  // Replaces the options instead of adding to them, so drawing again after a language change
  // leaves no doubles.
  const draw = () => i18n && choice.replaceChildren(...languageChoices(i18n));
  // Bound to the signal of the page, because a listener on `window` would otherwise outlive the
  // card.
  listen(window, 'zarlen:language-change', draw, { signal });
  draw();
  choice.addEventListener('change', (event) => {
    // Nothing is left to save.
    event.stopPropagation();
    // Called straight away; the `zarlen:language-change` listener above redraws the list when that
    // event comes.
    i18n?.setLanguage(choice.value);
  });
}

function markupOf(desk: SettingsDesk, rates: unknown): string {
  const look = moneyLookOf(desk.now());
  // Falls back to `currency` while no functional currency is set.
  const code = desk.value('functional_currency') || desk.value('currency');
  // `suffix_space` and `suffix` look the same.
  const chosen = look.currency_format === 'suffix_space' ? 'suffix' : look.currency_format;
  const options = FORMATS.map(([format, label]) => {
    // Each option shows its own format with the other saved choices kept, so the spread has to
    // come before `currency_format`. The same values go into `data-i18n-values` as JSON, next to
    // the untranslated label.
    const values = { sample: sampleOf({ ...look, currency_format: format }, '1234.56', code) };
    return html`<option value="${format}" ${safeHtml(format === chosen ? 'selected' : '')}
      data-i18n-template="${label}" data-i18n-values="${JSON.stringify(values)}">${say([label, values])}</option>`;
  });
  // The functional currency and the tax rate have no `name`, so they are shown but never part of
  // the form data.
  return html`<form class="dialog">
    <label class="f">${inMarkup('Functional currency')}<input value="${code}" dir="ltr" readonly>
      <small class="hint">${inMarkup('Accounting currency is fixed for this ledger.')}</small></label>
    <div class="grid2">
      <label class="f">${inMarkup('Currency Symbol')}<input name="currency_symbol" maxlength="8" autocomplete="off" dir="auto"
        placeholder="${code}" value="${look.currency_symbol}">
        <small class="hint">${inMarkup('Empty: the code of the currency.')}</small></label>
      <label class="f">${inMarkup('Currency Display Format')}<select name="currency_format">${safeHtml(options.join(''))}</select></label>
    </div>
    <p class="note">${inMarkup('Live Currency Preview')} · ${inMarkup('Positive:')} <bdi data-sample></bdi> · ${inMarkup('Negative:')} <bdi data-sample></bdi></p>
    <p class="muted">${inMarkup('Holds on the pages of owners and accountants as soon as it is saved; other staff see the code of the currency.')}</p>
    <label class="f">${inMarkup('Default Sales Tax Rate (%)')}<input value="${standardRate(rates)}" dir="ltr" readonly>
      <small class="hint">${inMarkup('Follows the rate in force today. A new rate is recorded with its first day under Accounting & Taxes.')}</small></label>
    ${safeHtml(
      settingField(desk, 'invoice_prefix', 'Invoice Number Prefix', {
        max: 8,
        is: safeHtml('dir="ltr" placeholder="INV"'),
        about: 'For sales that are posted from now on. Each prefix counts from 000001; numbers that were given stay.',
      }),
    )}
    <label class="f">${inMarkup('Fiscal year end')}<select name="fiscal_year_end">${wordOptions(Object.keys(YEAR_ENDS), desk.value('fiscal_year_end'))}</select>
      <small class="hint">${inMarkup('The present year follows it, unless something in it was closed already.')}</small></label>
    ${safeHtml(saveButton('Save Currency & Regional Preferences'))}
  </form>
  <label class="f">${inMarkup('Language')}<select data-language></select>
    <small class="hint">${inMarkup('The language of the screens on this device. What you have entered stays as it is.')}</small></label>
  ${safeHtml(
    switchMarkup(
      desk,
      'dark_mode',
      'Dark mode',
      'On this device at once, and for staff who have not chosen themselves when they next open Zarlen.',
    ),
  )}`;
}

/**
 * Gives a dash when no rate can be worked out for today, so a bad answer about rates does not keep
 * the whole card from opening.
 */
function standardRate(rates: unknown): string {
  try {
    return saleTaxPercent(rates, fiscalToday());
  } catch {
    return '—';
  }
}
