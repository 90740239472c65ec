const IS_SAFARI = /^Apple/.test(globalThis.navigator?.vendor);

/**
 * Has parts that stick to the edge of the screen painted whole. Safari paints only some of what changes in them while the page
 * around them grows: the till's button then reads "mplete Sale · 218,455.", or keeps an old figure. An unseen change of their
 * look, which moves nothing, is enough.
 */
export function paintWhole(...parts: readonly (Element | null | undefined)[]): void {
  // Other browsers would only paint more than has changed.
  if (!IS_SAFARI) return;
  for (const part of parts) {
    if (part instanceof HTMLElement) part.style.backgroundPositionX = part.style.backgroundPositionX ? '' : '1px';
  }
}
