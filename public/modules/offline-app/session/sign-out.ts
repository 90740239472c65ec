import { type Phrase, say } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { keptByPage } from '../../../services/offline/kept-by-page.ts';
import { NO_WAY_IN } from '../../../services/session/offline-identity.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Signing out: what is here is saved first, and nobody loses work without having been asked. */
export function installSignOut(shell: Shell): Record<string, never> {
  async function signOut(): Promise<void> {
    shell.drawers(false, false);
    // Right after the PIN nobody knows yet what waits.
    if ((await shell.callIfThere('documentsForTap')) === false) return;
    const isSaved = await saveBeforeLeaving(shell);
    if (!(await mayLeave(shell, isSaved && !shell.bookSessionOnly()))) return;
    shell.lockApp();
    shell.callIfThere('leaveUnasked');
    try {
      await globalThis.ZarlenUploader?.signOut();
    } catch (error) {
      // It is repeated, and until then the browser's cookie signs nobody in.
      console.warn('[logout] server revocation pending', reasonOf(error, String(error)));
    }
    globalThis.location.replace(globalThis.location.pathname);
  }

  formControls(shell).onTap('#signOut', signOut);
  return {};
}

async function saveBeforeLeaving(shell: Shell): Promise<boolean> {
  try {
    if (await shell.saveBooks()) return true;
    console.warn('[logout] local save failed');
  } catch (error) {
    console.warn('[logout] local save failed', reasonOf(error, String(error)));
  }
  return false;
}

/** How many records the server doesn't have. Null when nobody knows. */
export function countUnsent(shell: Shell): number | null {
  const { pending, held } = shell.queueSnapshot();
  const inPage = keptByPage();
  if (pending !== null && held !== null) return pending + held + inPage;
  // The device book is open in another tab, or not at all: nothing of its queue goes with this page.
  if (globalThis.__ZARLEN_V6_LOCAL__) return null;
  const { ready, blocked, unsupported } = shell.syncBuckets();
  return ready.length + blocked.length + unsupported + inPage;
}

/** Asks whoever has work here that the server doesn't hold. `isKept`: it will still be on this device. */
async function mayLeave(shell: Shell, isKept: boolean): Promise<boolean> {
  // What nobody has opened is on the device as it was.
  const count = shell.bookIsOpen() ? countUnsent(shell) : 0;
  const isClean = count === 0 || (count === null && isKept);
  const sentences: Phrase[] = isClean ? [] : [isKept ? unsentButKept(count ?? 0) : unsentAndLost(count)];
  // Only the server lets people in again, so one tap would end the day of a shop without a connection.
  if (!reachesServer(shell.platform)) sentences.push(NO_WAY_IN);
  if (sentences.length === 0) return true;
  const unsent = isKept ? 'Sign out with unsent records?' : 'Sign out and lose unsent records?';
  return confirm({
    title: say(isClean ? 'Sign out without a connection?' : unsent),
    message: sentences.map(say).join(' '),
    confirmText: say('Sign out'),
    danger: !isClean && !isKept,
  });
}

const unsentButKept = (count: number): Phrase =>
  count === 1
    ? '1 record has not reached the server. It stays on this device and can be uploaded after you sign in to this business again.'
    : [
        '{count} records have not reached the server. They stay on this device and can be uploaded after you sign in to this business again.',
        { count },
      ];

function unsentAndLost(count: number | null): Phrase {
  if (count === null) {
    return 'The books could not be kept on this device, and nobody can tell what has not reached the server. Signing out deletes it.';
  }
  return count === 1
    ? '1 record has not reached the server and cannot be kept on this device. Signing out deletes it.'
    : [
        '{count} records have not reached the server and cannot be kept on this device. Signing out deletes them.',
        { count },
      ];
}
