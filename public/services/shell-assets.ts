/**
 * The whole document of the shell, and what it looks like, as texts. This script stands in the page before the ones that
 * need it, so that the sign-in screen is there while the application still loads.
 */
import daily from '../styles/shell/daily.css';
import shell from '../styles/shell/shell.css';
import { shellMarkup } from './shell-assets/markup.ts';

export interface ShellAssets {
  readonly html: string;
  readonly css: string;
  /** The phone layout and the daily pages. Follows `css`. */
  readonly dailyCss: string;
}

declare global {
  var DodevaVhellAssets: ShellAssets | undefined;
}

globalThis.DodevaVhellAssets = Object.freeze({
  html: shellMarkup(globalThis.ZarlenProductIdentity?.version),
  css: shell,
  dailyCss: daily,
});
