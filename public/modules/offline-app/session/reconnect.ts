/*
 * Decides what a wish to upload leads to, and brings a shell that works offline back to the
 * server. The sheet's button signs in, uploads, pulls and then reports, in that order. A browser
 * whose session can still be restored takes a shorter way, without a password. Both ways set the
 * shell's state first and then send `zarlen:online-session-ready`, so that listeners find the
 * person signed in.
 */
import { busy } from '../../../core/busy-button.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { send } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { storeOpenSale } from '../../../shared/sale-draft.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { reconnectNotices } from './reconnect-notices.ts';
import type { ShowInForm } from './second-step.ts';
import { countUnsent } from './sign-out.ts';

/** The sheet that signs in again before an upload. */
export interface ReconnectFunctions {
  /** Upload now. */
  pushNow(): void;
  askReconnect(): void;
  /**
   * Who came in without a connection, in a browser that is still signed in, needn't sign in again when it is back. False
   * when they must.
   */
  resumeOnline(): Promise<boolean>;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReconnectFunctions {}
}

export function installReconnect(shell: Shell): ReconnectFunctions {
  const { $, S, platform } = shell;
  const { onTap, typed, fill } = formControls(shell);
  const askReconnect = shellForwarder(() => globalThis.DodevaVhellAskReconnect, shell);
  const show: ShowInForm = (message, asks) => shell.err('rcWarn', message, asks);
  const notices = reconnectNotices(shell, show);
  const { tellProgress } = notices;

  /** Who came in by "Work offline", though there is a connection, only has to sign in. */
  const mayAsk = () => S.online || (S.offlineSession && reachesServer(platform));

  function pushNow(): void {
    // A `pending` of null means that the queue could not be read. It is tested before 0, or an
    // unreadable queue would be reported as empty.
    const { pending, held } = shell.queueSnapshot();
    if (pending === null) {
      shell.toast(openingOr('Device queue unavailable. Check local storage before uploading.'));
    } else if (pending === 0) {
      // Held records count only when nothing else waits: with 0 pending and 2 held the sync page
      // opens, with 3 pending and 2 held the upload goes ahead.
      if (held) shell.go('sync');
      shell.toast(held ? needsReview(held) : 'Nothing to upload');
    } else if (!mayAsk()) {
      shell.toast('You are offline — reconnect to upload');
    } else {
      askReconnect();
    }
  }

  async function confirmAndUpload(button: HTMLButtonElement): Promise<void> {
    const codeRow = $('#rcMfaRow');
    const code = $<HTMLInputElement>('#rcCode');
    // The same button also sends the code of the second step. When `sendCode` takes the tap, this
    // run ends here and no second sign-in begins.
    if (!codeRow || !code || shell.sendCode(code, button, show)) return;
    const email = typed('#rcEmail').trim();
    const password = typed('#rcPass');
    const uploader = globalThis.ZarlenUploader;
    const problem = problemOf(email, password, uploader);
    show(problem);
    if (problem || !uploader) return;

    const done = busy(button, 'Confirming…');
    // Read before the sign-in, which may bring in another person or business. Afterwards these
    // values would describe the new one, and nobody could tell what was left behind.
    const left = { owner: businessOwner(), name: S.tenant, tenantId: activeTenant(), count: shell.pendingCount() };
    const unsent = countUnsent(shell);
    try {
      // Awaited before the sign-in as well, while the sale still belongs to the business that is
      // open.
      await storeOpenSale();
      const askCode = shell.askCodeIn(codeRow, code, show, button, 'Verify code');
      const { shopName, role } = await uploader.signIn(email, password, { askCode });
      // Emptied only once it was accepted; after a refusal it stays in the field to be corrected.
      fill('#rcPass', '');
      codeRow.classList.add('hide');
      // Everybody else has the pages of the server before them by now.
      if (!fullBookAllowed(role)) return;
      // The same person in the same business keeps the shell as it stands. For anybody else it is
      // entered anew.
      if (left.owner.holds()) goOnline(email, shopName);
      else shell.enterShell();
      send(platform.page, 'zarlen:online-session-ready');
      notices.tellChecking(shopName);
      const result = await shell.uploadNow(tellProgress);
      // The pull comes before the report, because `tellResult` reads the pull's error when nothing
      // was uploaded.
      await shell.pullNow(tellProgress);
      shell.startAutoPull();
      shell.syncUI();
      const isElsewhere = left.tenantId !== activeTenant();
      // The upload ran for the business that is open now, so its result says nothing about the
      // records of the one before. Any count but 0 is taken as something left there.
      if (isElsewhere && left.count !== 0) {
        show('');
        shell.notice(leftBehind(left.name, shell.bookSessionOnly()));
      } else {
        // The sign-in lets the device book sync, which may have sent them first.
        const sent = (unsent ?? 0) - (countUnsent(shell) ?? unsent ?? 0);
        // The larger figure is told. With 5 unsent before and 1 now, 4 have gone, even if this run
        // reports only 1 applied and 1 duplicate. Duplicates count because the server has them. If
        // either count is unavailable, `sent` is 0 or less and the run's own figure wins.
        notices.tellResult(result, Math.max(sent, result.applied + result.duplicate), shopName);
        shell.noteCounted();
      }
    } catch (error) {
      notices.tellFailure(error);
    } finally {
      // After a failure, too, the code field goes, and the next tap starts again with email and
      // password.
      codeRow.classList.add('hide');
      done();
    }
  }

  /** Goes on with the server where the same person's shell is open already, in the same business. */
  function goOnline(email: string, shopName: string): void {
    // The name known so far is kept, since this runs only for the person who was already at work.
    S.user = { email, name: S.user?.name || 'Owner' };
    S.authed = true;
    S.offlineSession = false;
    if (shopName) S.tenant = shopName;
    shell.setOnline(true);
    shell.syncUI();
  }

  async function resumeOnline(): Promise<boolean> {
    const person = globalThis.ZarlenTenantSession?.context();
    const session = person && (await globalThis.ZarlenUploader?.restoreFromServer(person));
    // The shell may have left its offline session during the wait. Then there is nothing to change
    // and the answer is true; it is false when the shell is still offline and no session came
    // back.
    if (!session || !S.offlineSession) return !S.offlineSession;
    goOnline(person.email, session.shopName);
    send(platform.page, 'zarlen:online-session-ready');
    shell.startAutoPull();
    shell.callIfThere('openSyncStream');
    // Not awaited: the caller learns at once that the shell is online, and the updates follow.
    void shell.pullNow();
    return true;
  }

  onTap('#rcGo', confirmAndUpload);
  for (const field of shell.$$('#rcEmail, #rcPass, #rcCode')) {
    field.addEventListener('keydown', ({ key, isComposing }) => {
      // An Enter that only confirms a word in an input method must not send the sheet. The click
      // takes the button's own path, so Enter works for the code as well.
      if (key === 'Enter' && !isComposing) $('#rcGo')?.click();
    });
  }

  return { pushNow, askReconnect, resumeOnline };
}

/**
 * Asked afresh at each call, because the answer before a sign-in can differ from the one after it.
 */
const activeTenant = () => globalThis.ZarlenTenantSession?.context()?.tenantId;

/** What keeps the sheet from being sent. */
function problemOf(email: string, password: string, uploader: Uploader | undefined): string {
  // Only an obvious slip is caught here; whether the email belongs to the business is for the
  // server to say. An empty text means that the sheet may be sent.
  if (!email.includes('@')) return 'Enter the email of a user who belongs to this business.';
  if (!password) return 'Enter your password to confirm the upload.';
  return uploader ? '' : 'The sync module did not load. Records stay on this device.';
}

const needsReview = (count: number): Phrase =>
  count === 1
    ? '1 held record needs review before upload'
    : ['{count} held records need review before upload', { count }];

/** What waits in a business is sent when somebody works there. */
export const leftBehind = (business: string, isPageOnly: boolean): Phrase => [
  isPageOnly
    ? 'The records of {business} are kept only while this page stays open. Sign in to that business to upload them.'
    : 'The records of {business} stay on this device. Sign in to that business to upload them.',
  { business },
];
