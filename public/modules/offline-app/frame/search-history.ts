/*
 * Binds the shell's platform to the search navigation service, so that a caller passes its options
 * alone; the search box asks for it by name once its own code has loaded, and gets the navigation
 * back.
 */
import { installSearchNavigation } from '../../../services/search/search-navigation.ts';
import type { SearchNavigation, SearchNavigationOptions } from '../../../shared/search-navigation.ts';
import type { Shell } from '../context.ts';

/** The browser's Back and Forward between the shell's pages. */
export interface SearchHistoryFunctions {
  installSearchNavigation(options: SearchNavigationOptions): SearchNavigation;
}

declare module '../context.ts' {
  interface ShellFunctions extends SearchHistoryFunctions {}
}

export const installSearchHistory = ({ platform }: Shell): SearchHistoryFunctions => ({
  installSearchNavigation: (options) => installSearchNavigation(platform, options),
});
