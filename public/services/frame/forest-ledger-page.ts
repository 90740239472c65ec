import { PHONE } from '../../core/widths.ts';

/** What counts as a phone for everything that is shown differently on one. */
export const PHONE_SCREEN = `screen and ${PHONE}`;

/** Undefined on a platform without media conditions. */
export const mediaCondition = (query: string): MediaQueryList | undefined => globalThis.matchMedia?.(query);

/** Works on the whole page, after everything that waited for it earlier, as the shell did. */
export function whenParsed(work: () => void): void {
  if (globalThis.__zarlenDomPending ?? document.readyState === 'loading') {
    document.addEventListener('DOMContentLoaded', work, { once: true });
  } else {
    work();
  }
}
