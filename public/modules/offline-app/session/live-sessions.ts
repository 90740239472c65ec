/*
 * Tells the person how many other devices are signed in, ends those sessions and opens the change
 * of password. All three need a signed-in uploader and say so without one. After the other
 * sessions are ended, the count is asked from the server again instead of being set to zero here.
 */
import { busy } from '../../../core/busy-button.ts';
import { type Phrase, tell } from '../../../core/phrases.ts';
import { openOwnPassword } from '../../../services/session/own-password.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Where else the person is signed in, and the password for it. */
export interface LiveSessionFunctions {
  /** Draws how many other devices there are. */
  sessUI(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends LiveSessionFunctions {}
}

export function installLiveSessions(shell: Shell): LiveSessionFunctions {
  const { $ } = shell;
  const { onTap } = formControls(shell);

  onTap('#passChange', () => {
    if (!globalThis.ZarlenUploader?.isAuthenticated()) return shell.toast('Sign in first');
    openOwnPassword();
  });
  onTap('#sessEnd', async (button) => {
    const uploader = globalThis.ZarlenUploader;
    if (!uploader?.isAuthenticated()) return shell.toast('Sign in first');
    const done = busy(button);
    try {
      const ended = await uploader.endOtherSessions();
      shell.toast(ended === 0 ? 'No other device was signed in' : 'Signed out everywhere else');
      // Not awaited, so the button is free again before the new count has arrived.
      void sessUI();
    } catch (error) {
      shell.toast(reasonOf(error, 'That did not work. Try again.'));
    } finally {
      done();
    }
  });

  async function sessUI(): Promise<void> {
    const line = $('#sessStat');
    const uploader = globalThis.ZarlenUploader;
    if (!line) return;
    if (!uploader?.isAuthenticated()) return tell(line, 'Sign in to check');
    // Taken before the request and tested after it: when somebody else or another business has
    // come in meanwhile, the late answer must not be written into their line.
    const owner = businessOwner();
    // A failed request gives null, which leaves `others` undefined. It is told as an unreachable
    // server and not as "Only this device".
    const sessions = await uploader.liveSessions().catch(() => null);
    if (!owner.holds()) return;
    // The list holds this device too: three sessions, one of them current, make 2 others.
    const others = sessions?.filter(({ current }) => !current).length;
    tell(line, others === undefined ? 'Could not reach the server' : othersInWords(others));
  }

  return { sessUI: () => void sessUI() };
}

function othersInWords(count: number): Phrase {
  if (count === 0) return 'Only this device';
  return count === 1 ? '1 other device or browser' : ['{count} other devices or browsers', { count }];
}
