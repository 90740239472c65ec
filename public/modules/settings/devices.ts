/*
 * Shows this device's identity, what waits to be synced and the devices registered for the
 * account. The markup comes first with empty places, which are then filled from the global sync
 * manager. The queue text follows the manager's events, while the list of devices is fetched only
 * after a button was pressed.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { listen } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { SettingsCard } from './card.ts';

/** What waits on this device, and which devices the person has registered. */
export const devicesCard: SettingsCard = {
  title: 'Device Management & Sync Status',
  isForAll: true,
  open: ({ page }) => ({
    markup: markupOf(),
    serve(card) {
      // Looked up at each use, so a manager that is set after the card was drawn is still found.
      const manager = () => globalThis.syncStatusManager;
      // On the device of who works against the server nothing waits.
      const showQueue = () => {
        // The markup leaves this place out under hosted access, so finding none is normal.
        const queue = card.querySelector('[data-queue]');
        if (queue) queue.textContent = manager()?.getSyncStatusDisplay() ?? '';
      };
      /** Fails when the server doesn't answer. The list alone says so itself. */
      async function updateSyncStatus(): Promise<void> {
        // The status is fetched before the text is drawn, or the card would show the state from
        // before the request.
        await manager()?.getSyncStatus();
        showQueue();
        await showDevices(part(card, '[data-devices]'));
      }
      showQueue();
      listen(window, 'zarlen:sync-presented', showQueue, { signal: page.signal });
      serveActions(page, card, {
        async register() {
          await manager()?.registerDevice();
          page.toast('Device registered successfully');
          // The registration has succeeded by now. A failed refresh is only logged, so that it
          // doesn't pass for a failed registration.
          await updateSyncStatus().catch((error) => console.warn('[settings] sync status:', error));
        },
        async check() {
          // Not caught here, unlike after registering: the check is all that was asked for, so its
          // failure skips the toast and goes to the caller.
          await updateSyncStatus();
          page.toast('Sync status updated');
        },
      });
    },
  }),
};

async function showDevices(place: HTMLElement): Promise<void> {
  try {
    // No manager, no answer and an answer without devices all end as an empty list.
    const { devices = [] } = (await globalThis.syncStatusManager?.listDevices()) ?? {};
    if (devices.length === 0) return tell(place, 'No registered devices for this account.');
    const rows = devices.map(
      ({ device_id: id, platform, last_seen_at: seen }) => html`<li><b data-no-i18n>${id || 'Unknown'}</b>
        <small class="muted">${platform || 'web'} · ${inMarkup('Last seen:')} ${seen ? dateMarkup(seen) : inMarkup('Never')}</small></li>`,
    );
    // The rows went through html one by one, so they are joined as finished markup and not escaped
    // a second time.
    place.innerHTML = html`<h4 aria-level="3">${inMarkup('Registered Devices:')}</h4><ul class="tax-rows">${safeHtml(rows.join(''))}</ul>`;
  } catch (error) {
    tell(place, ['Device list unavailable: {reason}', { reason: reasonOf(error, 'server error') }]);
  }
}

function markupOf(): string {
  const { deviceId = '—', platform = '—' } = globalThis.syncStatusManager ?? {};
  return html`<p class="muted">${inMarkup('Your phones and computers, and when each was last in touch.')}</p>
    <dl class="record-fields">
      <div><dt>${inMarkup('Device ID')}</dt><dd data-no-i18n><code>${deviceId}</code></dd></div>
      <div><dt>${inMarkup('Platform')}</dt><dd data-no-i18n>${platform}</dd></div>
      ${safeHtml(isHostedAccess() ? '' : html`<div><dt>${inMarkup('Sync Status')}</dt><dd data-queue></dd></div>`)}
    </dl>
    <p class="muted">${inMarkup('A registered device stands in the list of your account from then on. It changes nothing in what is synced.')}</p>
    <p class="toolbar">${safeHtml(actionButton('register', 'Register Device') + actionButton('check', 'Check Sync Status'))}</p>
    <div data-devices></div>`;
}
