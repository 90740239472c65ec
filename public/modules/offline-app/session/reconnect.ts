import { busy } from '../../../core/busy-button.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { UPLOADS_HELD } from '../../../local/unconfirmed-saves.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { keptByPage } from '../../../services/offline/kept-by-page.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { send } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import { storeOpenSale } from '../../../shared/sale-draft.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { UploadRunResult } from '../../../shared/shell-queue.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import type { ShowInForm } from './second-step.ts';

/** The sheet that signs in again before an upload, and signing out. */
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
  const tellProgress = (message: string) => show(message, 'asks');

  /** Who came in by "Work offline", though there is a connection, only has to sign in. */
  const mayAsk = () => S.online || (S.offlineSession && reachesServer(platform));

  function pushNow(): void {
    const { pending, held } = shell.queueSnapshot();
    if (pending === null) {
      shell.toast(openingOr('Device queue unavailable. Check local storage before uploading.'));
    } else if (pending === 0) {
      if (held) shell.go('sync');
      shell.toast(held ? needsReview(held) : 'Nothing to upload');
    } else if (!mayAsk()) {
      shell.toast('You are offline — reconnect to upload');
    } else {
      askReconnect();
    }
  }

  // Confirm & upload

  async function confirmAndUpload(button: HTMLButtonElement): Promise<void> {
    const codeRow = $('#rcMfaRow');
    const code = $<HTMLInputElement>('#rcCode');
    if (!codeRow || !code || shell.sendCode(code, button, show)) return;
    const email = typed('#rcEmail').trim();
    const password = typed('#rcPass');
    const uploader = globalThis.ZarlenUploader;
    const problem = problemOf(email, password, uploader);
    show(problem);
    if (problem || !uploader) return;

    const done = busy(button, 'Confirming…');
    const left = { owner: businessOwner(), name: S.tenant, tenantId: activeTenant(), count: shell.pendingCount() };
    const unsent = countUnsent();
    try {
      await storeOpenSale();
      const askCode = shell.askCodeIn(codeRow, code, show, button, 'Verify code');
      const { shopName, role } = await uploader.signIn(email, password, { askCode });
      fill('#rcPass', '');
      codeRow.classList.add('hide');
      // Everybody else has the pages of the server before them by now.
      if (!fullBookAllowed(role)) return;
      if (left.owner.holds()) goOnline(email, shopName);
      else shell.enterShell();
      send(platform.page, 'zarlen:online-session-ready');
      tellChecking(shopName);
      const result = await shell.uploadNow(tellProgress);
      await shell.pullNow(tellProgress);
      shell.startAutoPull();
      shell.syncUI();
      const isElsewhere = left.tenantId !== activeTenant();
      if (isElsewhere && left.count !== 0) {
        show('');
        shell.notice(leftBehind(left.name, shell.bookSessionOnly()));
      } else {
        // The sign-in lets the device book sync, which may have sent them first.
        const sent = (unsent ?? 0) - (countUnsent() ?? unsent ?? 0);
        tellResult(result, Math.max(sent, result.applied + result.duplicate), shopName);
        shell.noteCounted();
      }
    } catch (error) {
      tellFailure(error);
    } finally {
      codeRow.classList.add('hide');
      done();
    }
  }

  /** The same person in the same business, whose shell is open already. */
  function goOnline(email: string, shopName: string): void {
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
    if (!session || !S.offlineSession) return !S.offlineSession;
    goOnline(person.email, session.shopName);
    send(platform.page, 'zarlen:online-session-ready');
    shell.startAutoPull();
    shell.callIfThere('openSyncStream');
    void shell.pullNow();
    return true;
  }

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
    // Whoever reads that the server refused a sale enters it again.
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

  /** Where it is seen: the sheet has gone when another person or business came in. */
  function warn(message: string): void {
    if ($('#reconnectSheet.on')) show(message);
    else shell.notice(message);
  }

  // Signing out

  async function signOut(): Promise<void> {
    shell.drawers(false, false);
    const isSaved = await saveBeforeLeaving();
    if (!(await mayLeave(isSaved && !shell.bookSessionOnly()))) return;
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

  async function saveBeforeLeaving(): Promise<boolean> {
    try {
      if (await shell.saveBooks()) return true;
      console.warn('[logout] local save failed');
    } catch (error) {
      console.warn('[logout] local save failed', reasonOf(error, String(error)));
    }
    return false;
  }

  /** Null when nobody knows. */
  function countUnsent(): number | null {
    const { pending, held } = shell.queueSnapshot();
    const inPage = keptByPage();
    if (pending !== null && held !== null) return pending + held + inPage;
    // The device book is open in another tab, or not at all: nothing of its queue goes with this page.
    if (globalThis.__ZARLEN_V6_LOCAL__) return null;
    const { ready, blocked, unsupported } = shell.syncBuckets();
    return ready.length + blocked.length + unsupported + inPage;
  }

  /** Asks whoever has work here that the server doesn't hold. `isKept`: it will still be on this device. */
  async function mayLeave(isKept: boolean): Promise<boolean> {
    // What nobody has opened is on the device as it was.
    const count = shell.bookIsOpen() ? countUnsent() : 0;
    const isClean = count === 0 || (count === null && isKept);
    const sentences: Phrase[] = isClean ? [] : [isKept ? unsentButKept(count ?? 0) : unsentAndLost(count)];
    // Only the server lets people in again, so one tap would end the day of a shop without a connection.
    if (!reachesServer(platform)) {
      sentences.push(
        'There is no connection. Until it returns, nobody can sign in again or open the books on this device.',
      );
    }
    if (sentences.length === 0) return true;
    const unsent = isKept ? 'Sign out with unsent records?' : 'Sign out and lose unsent records?';
    return confirm({
      title: say(isClean ? 'Sign out without a connection?' : unsent),
      message: sentences.map(say).join(' '),
      confirmText: say('Sign out'),
      danger: !isClean && !isKept,
    });
  }

  onTap('#rcGo', confirmAndUpload);
  for (const field of shell.$$('#rcEmail, #rcPass, #rcCode')) {
    field.addEventListener('keydown', ({ key, isComposing }) => {
      if (key === 'Enter' && !isComposing) $('#rcGo')?.click();
    });
  }
  onTap('#signOut', signOut);

  return { pushNow, askReconnect, resumeOnline };
}

const activeTenant = () => globalThis.ZarlenTenantSession?.context()?.tenantId;

/** What keeps the sheet from being sent. */
function problemOf(email: string, password: string, uploader: Uploader | undefined): string {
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
