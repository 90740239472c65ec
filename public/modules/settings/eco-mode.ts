/*
 * Offers a switch for Eco-Mode and, unless access is hosted, a button that syncs everything once.
 * The switch saves itself through the desk, and the status line changes after the server has
 * answered. The button runs the sync engine first and the shell's own upload second, then asks
 * whether entries still wait before it reports success.
 */
import { busy } from '../../core/busy-button.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { listen } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { SettingsCard, SettingsDesk } from './card.ts';
import { saveAutomaticSetting, switchMarkup } from './switch.ts';

const ON = 'Eco-Mode is on: the regular sync and animations are off. What is entered still goes out at once.';
const OFF = 'Eco-Mode is off: devices also sync every few minutes.';
const NOT_ALL = 'Synced, but some entries still wait on this device. Sync & Backup says why.';

/** Saves the batteries of the devices on long days away from a socket. */
export const ecoModeCard: SettingsCard = {
  title: 'Eco-Mode & Battery Saver',
  open: (desk) => ({
    markup: markupOf(desk),
    serve(card) {
      // The callback gets the value from the server's answer, not the position of the checkbox.
      saveAutomaticSetting(desk, card, 'eco_mode', (isOn) => {
        tell(part(card, '[data-eco]'), isOn ? ON : OFF);
        desk.page.toast(
          isOn
            ? 'Eco-Mode enabled: background syncs and animations are paused to save battery'
            : 'Eco-Mode disabled: Standard background sync resumed',
          'info',
        );
      });
      // The button is missing from the markup under hosted access, so there may be nothing to
      // serve.
      const button = card.querySelector<HTMLButtonElement>('[data-sync]');
      button?.addEventListener('click', () => void syncNow(desk, button));
    },
  }),
};

/** One pass up and down, whatever Eco-Mode says. It goes on when its person leaves the page. */
async function syncNow({ page }: SettingsDesk, button: HTMLButtonElement): Promise<void> {
  const sync = globalThis.ZarlenDB?.sync;
  if (!sync) return page.toast('The books aren’t open yet', 'error');
  // A pass that is already pulling is left to finish; no second one is started beside it.
  if (sync.pullManager.status === 'pulling') return page.toast('Sync already in progress', 'info');
  // Everything that can fail comes after this inside the try, so that the finally gives the button
  // back in any case.
  const release = busy(button, say('Syncing with cloud...'));
  // Not tied to the page's signal, because the sync outlives the page. The finally ends the
  // listening.
  const stop = listen(window, 'zarlen:sync:progress', ({ cursor, head, percent }) => {
    // While head is 0 there is no total to show, and the first label stays. Cursor 50, head 200
    // and percent 25 read as 50/200 (25%).
    if (head > 0) button.textContent = `${say('Syncing...')} ${cursor}/${head} (${percent}%)`;
  });
  try {
    await sync.triggerManualSync();
    // New customers, goods and accounts wait in the shell's own lists.
    const sent = await globalThis.ZarlenOpeningBooks?.uploadNow?.();
    // An upload without an answer doesn't throw by itself. Throwing here leads its first reason
    // into the same message as other failures.
    if (sent?.unanswered) throw new Error(sent.reasons[0]);
    // A pass can end without an error and still leave entries behind, so success is claimed only
    // after this look.
    if (isAnythingLeft()) page.toast(NOT_ALL, 'warn');
    else page.toast('Sync complete! Database up to date.');
  } catch (error) {
    page.toast(['Sync failed: {reason}', { reason: say(reasonOf(error)) }], 'error');
  } finally {
    stop();
    release();
  }
}

/** The server has refused something, or can't take it yet. */
function isAnythingLeft(): boolean {
  const { ZarlenOpeningBooks: shell, ZarlenTenantSession: session, __ZARLEN_V6_LOCAL__: book } = globalThis;
  if (!shell) return false;
  // The shell's buckets are read inside the callback, when the snapshot asks for them.
  const facts = globalThis.DodevaVyncPresentation?.snapshot(() => shell.syncBuckets(), book, session?.context());
  // Either one is enough: entries that are pending, or entries that are held.
  return Boolean(facts?.pending || facts?.held);
}

const markupOf = (desk: SettingsDesk) => html`${safeHtml(
  switchMarkup(
    desk,
    'eco_mode',
    'Enable Eco-Mode (Battery Preservation)',
    'For all devices of the business, each from its next contact with the server: the sync that runs every few minutes stops, and figures are shown without animation. Entries still go out at once, and changes come in.',
  ),
)}
  <p class="note" role="status" data-eco>${inMarkup(desk.value('eco_mode') === '1' ? ON : OFF)}</p>
  ${safeHtml(isHostedAccess() ? '' : BY_HAND())}`;

/** Who works against the server has nothing to sync. */
const BY_HAND = () => html`<h4 aria-level="3">${inMarkup('Sync once')}</h4>
  <p class="muted">${inMarkup('Sends and fetches everything now, also while Eco-Mode is on.')}</p>
  <div><button type="button" class="btn" data-sync>${inMarkup('Sync Everything Now')}</button></div>`;
