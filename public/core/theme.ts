import { keyValueStore } from '../platform/key-value-store.ts';
import { localKeys } from '../shared/storage-keys.ts';
import { state } from './state.ts';

const storage = keyValueStore(() => localStorage);

/** Paints the page dark when the business or this device asks for it. */
export function applyTheme(): void {
  const dark = state.settings.dark_mode === '1' || storage.read(localKeys.themePreference) === 'dark';
  document.documentElement.dataset.theme = dark ? 'dark' : 'light';
  document.body.classList.toggle('dark', dark);
}

/**
 * Changes the theme at once and then tells the business's settings. Whoever may not change those, or has no connection,
 * keeps the choice on this device.
 */
export async function setTheme(dark: boolean): Promise<void> {
  const dark_mode = dark ? '1' : '0';
  state.settings.dark_mode = dark_mode;
  storage.write(localKeys.themePreference, dark ? 'dark' : 'light');
  applyTheme();
  try {
    await globalThis.ZarlenHttpClient?.put('/settings', { dark_mode });
  } catch {
    // The theme is on the screen already.
  }
}
