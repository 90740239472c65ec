import { keyValueStore } from '../platform/key-value-store.ts';
import { localKeys } from '../shared/storage-keys.ts';
import { state } from './state.ts';

const storage = keyValueStore(() => localStorage);

/** Paints the page as it was chosen on this device, or else as the business asks for, or else as the start painted it. */
export function applyTheme(): void {
  const chosen = storage.read(localKeys.themePreference);
  if (chosen) paint(chosen === 'dark');
  else paint(state.settings.dark_mode === '1' || isDeviceDark());
}

function paint(dark: boolean): void {
  document.documentElement.dataset.theme = dark ? 'dark' : 'light';
  document.body.classList.toggle('dark', dark);
}

function isDeviceDark(): boolean {
  const chosen = storage.read(localKeys.theme);
  return chosen === 'dark' || (chosen !== 'light' && matchMedia('(prefers-color-scheme: dark)').matches);
}

/**
 * Changes the theme at once, and then in the settings of the business. Without the right to change those, or without a
 * connection, the choice holds only on this device.
 */
export async function setTheme(dark: boolean): Promise<void> {
  const dark_mode = dark ? '1' : '0';
  state.settings.dark_mode = dark_mode;
  storage.write(localKeys.themePreference, dark ? 'dark' : 'light');
  paint(dark);
  try {
    await globalThis.ZarlenHttpClient?.put('/settings', { dark_mode });
  } catch {
    // The theme is on the screen already.
  }
}
