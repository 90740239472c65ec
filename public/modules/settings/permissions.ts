/*
 * Shows the permissions that the application uses and asks the browser on request to keep the
 * stored books. The list is drawn by a global helper and ends with the page; the outcome of the
 * request appears as a note on the card and as a toast.
 */
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { atEnd } from '../../shared/at-end.ts';
import type { SettingsCard } from './card.ts';

/** What this device lets the application use. */
export const permissionsCard: SettingsCard = {
  title: 'App permissions',
  isForAll: true,
  open: ({ page }) => ({
    markup: html`<p class="muted">${inMarkup('Each is asked for only when you use the feature that needs it.')}</p>
      <div data-permissions></div>
      <p>${inMarkup('Storage Persistence')}
        <small class="hint">${inMarkup('Asks the browser to keep your books even when it runs out of space.')}</small></p>
      <div><button type="button" class="btn" data-persist>${inMarkup('Request / Check')}</button></div>
      <p class="note" role="status" data-outcome hidden></p>`,
    serve(card) {
      // The helper may be absent, and then the list stays empty and there is nothing to stop.
      const stop = globalThis.ZarlenPermissions?.renderSettings(part(card, '[data-permissions]'));
      if (stop) atEnd(page.signal, stop);
      const outcome = part(card, '[data-outcome]');
      part(card, '[data-persist]').addEventListener('click', async () => {
        const [message, kind] = await askToPersist();
        // Shown before its text is set, because screen readers don't announce changes in a hidden
        // status.
        outcome.hidden = false;
        tell(outcome, message);
        page.toast(message, kind);
      });
    },
  }),
};

async function askToPersist(): Promise<readonly [message: string, kind: 'success' | 'error' | 'warn']> {
  const { storage } = navigator;
  if (!storage?.persist)
    return ['This browser can’t promise to keep your books. Sync often, and keep a backup.', 'error'];
  // A rejected request counts as a refusal, so the person gets the warning instead of no outcome.
  const isGranted = await storage.persist().catch(() => false);
  return isGranted
    ? ['This device keeps your books.', 'success']
    : [
        'The browser may delete the books of this device when it runs out of space. Sync often, and keep a backup.',
        'warn',
      ];
}
