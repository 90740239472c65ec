import { busy } from '../../core/busy-button.ts';
import { tell } from '../../core/phrases.ts';
import { element } from '../../services/confirmation-dialog.ts';
import { listen } from '../../shared/events.ts';
import type { Shell } from './context.ts';

/**
 * Says above every page that the device's book did not open, for as long as it stays closed: without it nothing can be sold,
 * and nobody knows what waits. Mostly it is open in another tab, so coming back to this one is reason enough to try again.
 */
export function tellBookTrouble({ $, platform }: Shell): void {
  const { page } = platform;
  const reason = element('p', {});
  const retry = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Retry' }, 'Retry');
  const title = element('b', { 'data-i18n': 'The books cannot be opened' }, 'The books cannot be opened');
  const note = element('section', { class: 'note warn book-trouble', role: 'alert' }, title, reason, retry);

  async function openAgain(): Promise<void> {
    const done = busy(retry);
    await globalThis.__zarlenBootCanonicalDatabase?.();
    done();
  }

  retry.addEventListener('click', openAgain);
  listen(page, 'zarlen:book-error', () => {
    if (!globalThis.ZarlenTenantSession?.context()) return;
    const why = globalThis.__ZARLEN_CANONICAL_BOOT__?.reason ?? '';
    if (reason.textContent !== why) tell(reason, why);
    if (!note.isConnected) $('#main')?.prepend(note);
  });
  listen(page, 'visibilitychange', () => {
    if (note.isConnected && page.document.visibilityState === 'visible') void openAgain();
  });
  for (const event of ['zarlen:book-ready', 'zarlen:tenant-reset'] as const) listen(page, event, () => note.remove());
}
