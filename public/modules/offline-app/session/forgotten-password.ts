/*
 * Sets a new password with a recovery code, for somebody who can't sign in. One tap opens the
 * sheet and carries over the email typed in the sign-in form; the other sends email, code and new
 * password together and then opens the shell as that person. When the server refuses, the sheet
 * keeps what was typed, so that it can be corrected and sent again.
 */
import { busy } from '../../../core/busy-button.ts';
import { say } from '../../../core/phrases.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { showRestoring } from './opening-note.ts';

const NO_ANSWER =
  'The server did not answer. Your new password may hold all the same: try to sign in with it before you use another code.';

/** The way back in for somebody who has kept the recovery codes. */
export function installForgottenPassword(shell: Shell) {
  const { S } = shell;
  const { onTap, typed, fill } = formControls(shell);
  const warn = (message: string) => shell.err('fgWarn', message);

  onTap('#forgot', () => {
    shell.err('inErr', '');
    warn('');
    fill('#fgEmail', typed('#inEmail').trim());
    fill('#fgCode, #fgPass', '');
    shell.closeSheets();
    shell.sheet('#forgotSheet', true);
    // The email was filled in above, so the cursor goes straight to the code when there is one,
    // and to the email when it is empty.
    shell.$(typed('#fgEmail') ? '#fgCode' : '#fgEmail')?.focus();
  });

  onTap('#fgGo', async (button) => {
    const uploader = globalThis.ZarlenUploader;
    if (!uploader) return warn('The sync module did not load.');
    if (!S.online) return warn('You need a connection to set a new password.');
    warn('');
    const email = typed('#fgEmail').trim();
    const done = busy(button, 'Checking…');
    // The sheet goes when the code is accepted, some time before the books are open.
    const showForm = showRestoring(shell);
    try {
      const { shopName, remaining } = await uploader.recoverWithCode(email, typed('#fgCode').trim(), typed('#fgPass'));
      S.user = { email, name: email.replace(/@.*/s, '') };
      if (shopName) S.tenant = shopName;
      shell.rememberUser(email);
      // The password in the sign-in form goes as well: it was typed before the change.
      fill('#fgCode, #fgPass, #inPass', '');
      shell.closeSheets();
      shell.enterShell();
      shell.codesUI();
      shell.toast(
        remaining === 1
          ? 'Password changed · 1 recovery code left'
          : say(['Password changed · {count} recovery codes left', { count: remaining ?? 0 }]),
      );
    } catch (error) {
      // Without an answer nobody knows whether the password was changed, so this can't be told as
      // a refusal.
      warn(gotNoAnswer(error) ? NO_ANSWER : reasonOf(error, 'That did not work.'));
    } finally {
      // Runs after success and failure alike: otherwise the button would stay busy and the sign-in
      // form hidden.
      done();
      showForm();
    }
  });

  return {};
}
