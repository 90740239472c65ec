import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { hearScans } from '../../services/till/till-keys.ts';

/** So soon nobody has read what to hand back. */
const UNREAD_MS = 1000;

/**
 * How the dialog ends that says that a sale is saved: by its main button, or as soon as the next customer's first item is
 * scanned. Without `scanned` the next sale begins elsewhere.
 */
export function awaitNextSale({ el, close }: Modal, scanned?: (code: string) => void): void {
  keepFromImpatience(el);
  if (scanned) {
    hearScans(el, (code) => {
      close();
      scanned(code);
    });
  }
  part(el, '[data-close]').focus();
}

/** Who completed the sale once more while the server was answering must not close the change to return unread. */
function keepFromImpatience(el: HTMLElement): void {
  const shown = new AbortController();
  const stop = (event: MouseEvent) => {
    // Enter presses the button that has the focus: such a click has no place on the screen, and counts as none.
    const isByKey = event.detail === 0 && event.target instanceof Node && el.contains(event.target);
    if (event.target === el || isByKey) event.stopImmediatePropagation();
  };
  window.addEventListener('click', stop, { capture: true, signal: shown.signal });
  browserPlatform().timers.after(UNREAD_MS, () => shown.abort());
  // Something may lie on the key with which the sale was completed.
  el.addEventListener('keydown', (event) => {
    if (event.repeat && event.key === 'Enter') event.preventDefault();
  });
}
