/*
 * Applies the theme and the screen language, and moves their controls to a page that the person
 * may open. A theme choice goes into the shared `S.theme`, is painted from there and then
 * persisted; a change of the device's colour scheme repaints only while the choice is `system`.
 * The language list is rebuilt from the translation service at installation and on each language
 * change. Installing attaches the listeners but paints no theme: that waits for a call of `paint`.
 */
import { languageChoices } from '../../../services/i18n/language-choices.ts';
import { listen } from '../../../shared/events.ts';
import type { LanguageCode } from '../../../shared/languages.ts';
import type { BusinessSettings } from '../../../shared/shell-records.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Theme and screen language. */
export interface AppearanceFunctions {
  /** Paints `S.theme` and remembers it on this device. */
  paint(): void;
  chooseTheme(theme: BusinessSettings['theme']): void;
  renderSettingsLanguage(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends AppearanceFunctions {}
}

/**
 * Has no entry for `system`, so the theme must be resolved to light or dark before the lookup.
 */
const PAGE_COLOURS = { light: '#F4F7F2', dark: '#080809' };

/** How much of the application speaks each language. */
const LANGUAGE_SCOPE: Readonly<Record<LanguageCode, string>> = {
  en: '',
  ur: 'Urdu covers every screen; right-to-left layout.',
  sd: 'Sindhi: partial. Untranslated text stays in English.',
  pa: 'Punjabi (Shahmukhi): partial. Untranslated text stays in English.',
  ps: 'Pashto: partial. Untranslated text stays in English.',
  ar: 'Arabic covers every screen; right-to-left layout.',
};

/** The choices that are the person's own, not the business's. */
const PERSONAL = ['[name="thm"]', '#settingsLanguage', '#settingsInterface'];

export function installAppearance(shell: Shell): AppearanceFunctions {
  const { $, $$, S, platform } = shell;
  const { choose } = formControls(shell);
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const languages = $<HTMLSelectElement>('#settingsLanguage');

  function paint(): void {
    const isSystem = S.theme === 'system';
    const system = dark.matches ? 'dark' : 'light';
    // With `system` chosen on a dark device, the page gets `dark`, while storage and the radio
    // buttons keep `system`. Storing the resolved theme would lose the choice to follow the
    // device.
    const theme = S.theme === 'system' ? system : S.theme;
    document.documentElement.dataset.theme = theme;
    platform.storage.local.write(localKeys.theme, isSystem ? 'system' : theme);
    document.querySelector('meta[name="theme-color"]')?.setAttribute('content', PAGE_COLOURS[theme]);
    choose('thm', S.theme);
  }

  function chooseTheme(theme: BusinessSettings['theme']): void {
    S.theme = theme;
    paint();
    shell.persist();
  }

  for (const radio of $$<HTMLInputElement>('[name="thm"]')) {
    radio.addEventListener('change', () => {
      shell.tap();
      chooseTheme(radio.value as BusinessSettings['theme']);
    });
  }
  dark.addEventListener('change', () => {
    if (S.theme === 'system') paint();
  });

  function renderSettingsLanguage(): void {
    if (!languages) return;
    const i18n = globalThis.ZarlenI18n;
    // Without the translation service the list stays as it is, but disabled; a later call enables
    // it again.
    languages.disabled = !i18n;
    if (!i18n) return;
    languages.replaceChildren(...languageChoices(i18n));
    const scope = $('#settingsLanguageScope');
    if (scope) scope.textContent = LANGUAGE_SCOPE[i18n.language()];
  }

  languages?.addEventListener('change', () => {
    shell.tap();
    globalThis.ZarlenI18n?.setLanguage(languages.value);
    renderSettingsLanguage();
  });
  listen(platform.page, 'zarlen:language-change', renderSettingsLanguage);
  renderSettingsLanguage();

  /** Who may not open the settings of the business finds their own on Sync & Backup. */
  function placePersonalChoices(): void {
    const blocks = PERSONAL.map((control) => $(control)?.closest('.set')).filter((block) => block != null);
    // The first block found stands for all of them, as they are moved together.
    const isAtHome = blocks[0]?.closest('#p-settings') != null;
    const belongsHome = shell.mayOpen('settings');
    if (isAtHome === belongsHome) return;
    // Inserting elements that are already in the page moves them, so their listeners and current
    // values survive.
    if (belongsHome) $('#panelSvc')?.after(...blocks);
    else $('#p-sync')?.append(...blocks);
  }
  listen(platform.page, 'zarlen:tenant-active', placePersonalChoices);

  return { paint, chooseTheme, renderSettingsLanguage };
}
