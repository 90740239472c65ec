/** Sets the theme before the first paint, so that no page flashes white in a dark shop. */
import type { localKeys } from '../shared/storage-keys.ts';

const THEME_KEY: typeof localKeys.theme = 'vq-theme';
const PAGE_COLOURS = { light: '#F4F7F2', dark: '#080809' };

function chosenTheme(): string | null {
  try {
    return localStorage.getItem(THEME_KEY);
  } catch {
    return null;
  }
}

function systemTheme(): 'light' | 'dark' {
  return globalThis.matchMedia?.('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
}

const chosen = chosenTheme();
const theme = chosen === 'light' || chosen === 'dark' ? chosen : systemTheme();

document.documentElement.setAttribute('data-theme', theme);
document.querySelector('meta[name="theme-color"]')?.setAttribute('content', PAGE_COLOURS[theme]);
