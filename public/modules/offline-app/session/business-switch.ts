import { say } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { holdsDraft } from '../../../services/live-sale-review.ts';
import { keptByPage } from '../../../services/offline/kept-by-page.ts';
import { areBooksComing, deviceBookOpened } from '../../../shared/device-book.ts';
import { listen } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';
import { ROLE_LOST } from '../sync/post-documents.ts';

/** Going on in another business of the same person. */
export interface BusinessSwitchFunctions {
  /** Fails with a sentence for the person, and then nothing has changed. */
  switchBusiness(tenantId: string): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends BusinessSwitchFunctions {}
}

const STAYED_MS = 5_000;
const IN_HAND = '.overlay, dialog[open], .sheetwrap.on';

export function installBusinessSwitch(shell: Shell): BusinessSwitchFunctions {
  const { S, callIfThere, platform } = shell;
  const isEverythingSent = () => callIfThere('pendingCount') === 0;
  /** The role to whose pages the person is on the way, or would rather not go. */
  let followed: string | null = null;
  let hasLostRole = false;

  /** What the server refused goes with the page where the browser keeps no book. */
  async function mayLoseHeldRecords(): Promise<boolean> {
    const inBook = shell.bookSessionOnly() ? (callIfThere('queueSnapshot')?.held ?? 0) : 0;
    const held = inBook + keptByPage();
    if (held === 0) return true;
    return confirm({
      title: say('Leave these records behind?'),
      message: say(
        held === 1
          ? '1 record was not accepted by the server. This browser keeps it only until you leave this business.'
          : [
              '{count} records were not accepted by the server. This browser keeps them only until you leave this business.',
              { count: held },
            ],
      ),
      confirmText: say('Switch business'),
    });
  }

  async function switchBusiness(tenantId: string): Promise<void> {
    const uploader = globalThis.ZarlenUploader;
    const owner = businessOwner();
    if (shell.bookLocked() || !S.online || !uploader) {
      throw new Error('Unlock this book and reconnect before switching.');
    }
    // Right after the PIN nobody knows yet what waits.
    if (areBooksComing()) {
      shell.toast('Opening your books…');
      await deviceBookOpened();
      await callIfThere('documentsRead');
    }
    const isSent = isEverythingSent() || (await callIfThere('sendAll'));
    owner.verify();
    if (!isSent) {
      throw new Error(
        'Sync the pending records in this business before switching. If the queue is unavailable, reconnect and retry.',
      );
    }
    if (!(await mayLoseHeldRecords())) return;
    const keepsBook = fullBookAllowed(globalThis.ZarlenTenantSession?.context()?.role);
    if (keepsBook && !(await shell.saveBooks())) {
      throw new Error('The current book could not be saved. Switching was stopped.');
    }
    // A sale between the last look at the queue and the next pages would be in neither.
    const uncover = () => {
      shell.root.inert = false;
    };
    shell.root.inert = true;
    let reloads = false;
    try {
      if (!owner.holds() || !isEverythingSent()) {
        throw new Error('The book or pending queue changed. Review it before switching.');
      }
      // A reload would take it away, and it may be of the very business that opens now.
      const keepsWork = globalThis.ZarlenDB?.keepsUnsentWork() === true;
      reloads = !platform.phone && !keepsWork;
      await uploader.switchShop(tenantId, { reloads });
    } catch (error) {
      uncover();
      throw error;
    }
    if (reloads) {
      callIfThere('leaveUnasked');
      location.reload();
      // Whoever has told the browser to stay works on.
      platform.timers.after(STAYED_MS, uncover);
      return;
    }
    uncover();
    const email = uploader.session()?.email ?? '';
    S.user = { email, name: email.split('@')[0] ?? email };
    shell.enterShell();
  }

  /** Somebody has given the person another role, who goes on with its pages. For more rights nobody loses what is half entered. */
  async function followRole(): Promise<void> {
    const person = globalThis.ZarlenTenantSession?.context();
    const role = globalThis.ZarlenBusinessAccess?.snapshot()?.role;
    if (!S.authed || !person || !fullBookAllowed(person.role) || !role) return;
    if (role === person.role) {
      // What was refused meanwhile goes up as soon as the role is back.
      if (hasLostRole) callIfThere('autoUpload');
      hasLostRole = false;
      followed = null;
      return;
    }
    if (role === followed) return;
    const keepsBooks = fullBookAllowed(role);
    if (keepsBooks && (holdsDraft(platform.page) || document.querySelector(IN_HAND))) return;
    followed = role;
    try {
      await switchBusiness(person.tenantId);
    } catch {
      followed = null;
      if (keepsBooks || isEverythingSent()) return;
      hasLostRole = true;
      shell.toast(ROLE_LOST);
    }
  }
  // Who couldn't follow at once, with a form in hand or a sale to be sent, does when they come back to the page.
  for (const event of ['zarlen:capabilities-changed', 'focus'] as const) {
    listen(platform.page, event, () => void followRole());
  }

  return { switchBusiness };
}
