/** The screen kit: what nearly every page module imports. */
export { countUp, moneyCountUp } from './core/counters.ts';
export { debounce } from './core/debounce.ts';
export { downloadFile } from './core/download-file.ts';
export { fmt } from './core/fmt.ts';
export { hashParts } from './core/hash-parts.ts';
export { icons } from './core/icons.ts';
export { fileToDataUrl } from './core/images.ts';
export { esc, escAttr, html, safeHtml } from './core/markup.ts';
export { showServerWarnings } from './core/server-warnings.ts';
export { isAway, isOffline, state } from './core/state.ts';
export { applyTheme, setTheme } from './core/theme.ts';
export { ui } from './core/ui.ts';
