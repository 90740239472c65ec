import { say } from '../../../core/phrases.ts';
import { UPLOADS_HELD } from '../../../local/unconfirmed-saves.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { UploadRunResult } from '../../../shared/shell-queue.ts';
import type { Shell } from '../context.ts';
import type { ShowInForm } from './second-step.ts';

/** What people read while they sign in again to upload, and of what became of it. */
export interface ReconnectNotices {
  tellProgress(message: string): void;
  /** Somebody has signed in, and the server's news come first. */
  tellChecking(shopName: string): void;
  /** `count`: how many records the server has got since the sheet was sent. */
  tellResult(result: UploadRunResult, count: number, shopName: string): void;
  tellFailure(error: unknown): void;
}

export function reconnectNotices(shell: Shell, show: ShowInForm): ReconnectNotices {
  const { $ } = shell;
  const tellProgress = (message: string) => show(message, 'asks');

  function tellChecking(shopName: string): void {
    const name = shopName || say('your business');
    tellProgress(say(['Signed in — checking {business} for updates…', { business: name }]));
    const line = $('#rcWarn span');
    const [before = '', ...after] = line?.textContent.split(name) ?? [];
    const bold = document.createElement('b');
    bold.textContent = name;
    line?.replaceChildren(before, bold, after.join(name));
  }

  function tellResult(result: UploadRunResult, count: number, shopName: string): void {
    const { rejected, failed, reasons, held, unanswered } = result;
    const refused = rejected + failed;
    // The records had no answer, and may be saved. Called "refused", a sale would be entered again.
    if (unanswered) {
      tellFailure(new Error(reasons[0]));
      return;
    }
    if (refused > 0) {
      const reason = say(reasons[0] ?? 'no reason given').replace(/[.۔]$/, '');
      const message = '{count} uploaded, {refused} refused: {reason}. The refused records stay on this device.';
      warn(say([message, { count, refused, reason }]));
      return;
    }
    if (held) {
      warn(say(UPLOADS_HELD));
      return;
    }
    show('');
    // While the records went up, the person may have gone on to another sheet.
    shell.sheet('#reconnectSheet', false);
    const business = shopName || say('your business');
    if (count === 1) shell.toast(['1 record uploaded to {business}', { business }]);
    else if (count > 0) shell.toast(['{count} records uploaded to {business}', { count, business }]);
    else if (shell.PULL_STATE.pullError) shell.toast('Nothing to upload. Updates could not be downloaded yet.');
    else shell.toast('Everything was already up to date');
  }

  function tellFailure(error: unknown): void {
    if (codeOf(error) === 'MFA_CANCELLED') {
      show('');
      return;
    }
    const reason = reasonOf(error, 'Upload failed.');
    warn(/stay on this device/.test(reason) ? say(reason) : `${say(reason)} ${say('Records stay on this device.')}`);
  }

  /** Says it in the sheet, or on the page: the sheet has gone when another person or business came in. */
  function warn(message: string): void {
    if ($('#reconnectSheet.on')) show(message);
    else shell.notice(message);
  }

  return { tellProgress, tellChecking, tellResult, tellFailure };
}
