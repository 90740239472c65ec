/*
 * Lets a signed-in person turn two-step sign-in on or off from one sheet, and keeps the line about
 * its standing up to date. Opening the sheet settles the mode and writes it on the `#mfaGo`
 * button, and the confirmation goes by that mark. A confirmed change closes the sheet and draws
 * the standing afresh from the server. The last answer about the standing is shared by the opening
 * and the drawing, and null means that the server must be asked again.
 */
import { busy } from '../../../core/busy-button.ts';
import { fmt } from '../../../core/fmt.ts';
import { personsPlace } from '../../../core/persons-place.ts';
import { type Phrase, tell } from '../../../core/phrases.ts';
import { definiteRefusal } from '../../../shared/api-error.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { Fields, Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { ENTER_CODE, type ShowInForm } from './second-step.ts';

/** Turning two-step sign-in on and off. */
export interface TwoStepFunctions {
  /** Draws whether it is on. */
  mfaUI(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends TwoStepFunctions {}
}

const FEW_CODES = 3;
const CHECKING =
  'Checking… You may be asked for your password first; then enter the code showing at that moment if this one has changed.';
const REJECTED =
  'That code has changed or does not match. Enter the 6-digit code now showing in your authenticator app and press the button again.';
const CANCELLED =
  'Not turned on: your password was not confirmed. Two-step sign-in asks for it once before it changes.';

const CODES_MISSING = 'Two-step sign-in is on, but its recovery codes did not arrive. Issue new codes now.';
const UNKNOWN =
  'The server did not answer, and may have changed it all the same. Keep the entry in your authenticator app, and look here again when the connection is back.';

export function installTwoStep(shell: Shell): TwoStepFunctions {
  const { $, S, platform } = shell;
  const { onTap, typed, fill } = formControls(shell);
  const warn: ShowInForm = (message, asks) => shell.err('mfaWarn', message, asks);
  /** As the server said last; nothing while nobody has asked. */
  let state: Fields | null = null;

  // Whoever uses this page next must not get a sheet opened in the mode of the person before.
  onRelease(platform.page, 'session', () => {
    state = null;
  });
  onTap('#mfaToggle', openSheet);
  onTap('#mfaGo', confirm);

  async function openSheet(button: HTMLButtonElement): Promise<void> {
    const uploader = globalThis.ZarlenUploader;
    if (!uploader?.isAuthenticated()) return shell.toast('Sign in first');
    if (!S.online) return shell.toast('You need a connection to change two-step sign-in');
    const owner = businessOwner();
    const done = busy(button);
    try {
      // An answer kept from the last drawing saves a request here; the server is asked only when
      // nothing is kept.
      state ??= await uploader.mfaStatus();
      const isOn = state?.enabled === true;
      if (!isOn) showKey(await uploader.mfaSetup());
      owner.verify();
      showSheet(isOn);
    } catch (error) {
      shell.toast(reasonOf(error, 'Could not start two-step sign-in'));
    } finally {
      done();
    }
  }

  // Codes typed at an earlier opening are emptied here, and the sheet is opened last, once its
  // fields and button fit the mode.
  function showSheet(isOn: boolean): void {
    warn('');
    fill('#mfaCode, #mfaOffCode', '');
    $('#mfaOn')?.classList.toggle('hide', isOn);
    $('#mfaOff')?.classList.toggle('hide', !isOn);
    const button = $('#mfaGo');
    if (button) {
      button.dataset.mode = isOn ? 'off' : 'on';
      button.textContent = isOn ? 'Turn off' : 'Turn on';
    }
    shell.closeSheets();
    shell.sheet('#mfaSheet', true);
  }

  function showKey({ secret, issuer, account, otpauth_uri: address }: Fields): void {
    const write = (selector: string, text: string) => $(selector)?.replaceChildren(text);
    // Groups of four are easier to copy by hand: ABCDEFGHIJ becomes ABCD EFGH IJ. An empty key
    // matches nothing, so the result of the match is null and an empty text is written.
    write(
      '#mfaKey',
      String(secret ?? '')
        .match(/.{1,4}/g)
        ?.join(' ') ?? '',
    );
    write('#mfaAccount', `${issuer || 'Zarlen'} · ${account ?? ''}`);
    const link = $<HTMLAnchorElement>('#mfaLink');
    if (!link) return;
    // Only an address for an authenticator app becomes a link. Otherwise the old `href` goes too,
    // or the link could still carry the key of an earlier opening.
    const isForApp = typeof address === 'string' && address.startsWith('otpauth:');
    link.hidden = !isForApp;
    if (isForApp) link.href = address;
    else link.removeAttribute('href');
  }

  async function confirm(button: HTMLButtonElement): Promise<void> {
    const uploader = globalThis.ZarlenUploader;
    const isTurningOff = button.dataset.mode === 'off';
    const field = isTurningOff ? '#mfaOffCode' : '#mfaCode';
    const code = typed(field).trim();
    if (!code) return warn(ENTER_CODE, 'asks');
    if (!uploader) return;
    // Taken before the first request, so that an answer arriving after a change of business is not
    // shown to the next one.
    const owner = businessOwner();
    const place = personsPlace();
    const done = busy(button);
    warn(isTurningOff ? '' : CHECKING, 'asks');
    try {
      const codes = await change(uploader, isTurningOff, code);
      owner.verify();
      tellDone(isTurningOff, codes);
    } catch (error) {
      // This try, or one before it, may have succeeded without its answer.
      const now = await uploader.mfaStatus().catch(() => null);
      if (!owner.holds()) return;
      // If turning on failed here but the server now says enabled, the change did happen, and it
      // counts as done with no codes to show. Without a status `now?.enabled` is undefined, which
      // equals neither true nor false, so the failure is handled below.
      if (now?.enabled === !isTurningOff) return tellDone(isTurningOff, []);
      shell.sheet('#mfaSheet', true);
      // Neither the error nor the status tells the outcome. The kept state is dropped, so that the
      // next opening asks the server instead of trusting it.
      if (!now && !definiteRefusal(error)) {
        state = null;
        void mfaUI();
        return warn(UNKNOWN);
      }
      const reason = codeOf(error);
      if (reason === 'MFA_CODE_REJECTED') {
        fill(field, '');
        // The timer lets `done()` below run first, since nothing from here to the end of the
        // function waits.
        platform.timers.after(0, () => place.leadTo($(field)));
        warn(REJECTED);
      } else warn(reason === 'STEP_UP_CANCELLED' ? CANCELLED : reasonOf(error, 'That did not work. Try again.'));
    } finally {
      done();
    }
  }

  // An empty list is normal after turning off. After turning on it means that the codes were lost
  // with their answer, so the person is told to issue new ones.
  function tellDone(isOff: boolean, codes: readonly string[]): void {
    warn('');
    shell.sheet('#mfaSheet', false);
    shell.toast(isOff ? 'Two-step sign-in is off' : 'Two-step sign-in is on');
    if (codes.length > 0) shell.showRecoveryCodes(codes);
    else if (!isOff) {
      shell.notice(CODES_MISSING);
      shell.codesMayBeLost(S.user?.email ?? '');
    }
    void mfaUI();
    shell.codesUI();
  }

  async function mfaUI(): Promise<void> {
    const line = $('#mfaStat');
    const uploader = globalThis.ZarlenUploader;
    if (!line) return;
    if (!uploader?.isAuthenticated()) return tell(line, 'Sign in to check');
    const owner = businessOwner();
    try {
      const answer = await uploader.mfaStatus();
      // A late answer must not become the kept state of another business.
      if (!owner.holds()) return;
      state = answer;
    } catch {
      if (owner.holds()) tell(line, 'Could not reach the server');
      return;
    }
    tell(line, ...(state ? standing(state) : ['Could not reach the server']));
    const button = state && $('#mfaToggle');
    if (button) button.textContent = state?.enabled ? 'Turn off two-step sign-in' : 'Turn on two-step sign-in';
  }

  return { mfaUI: () => void mfaUI() };
}

/** Gives the new recovery codes, of which turning it off makes none. */
async function change(uploader: Uploader, isTurningOff: boolean, code: string): Promise<readonly string[]> {
  if (!isTurningOff) return uploader.mfaEnable(code);
  await uploader.mfaDisable(code);
  return [];
}

function standing({ enabled, enrolled_at: since, recovery_codes_remaining: left }: Fields): Phrase[] {
  if (!enabled) return ['Off — your password alone signs in'];
  // Through `String` a missing date, null included, becomes an invalid one; null given directly
  // would read as 1970. `toISOString` throws on an invalid date, hence the check before it.
  const date = new Date(String(since));
  // With 3 codes left both the count and the advice to issue new ones appear, with 4 only the
  // count, and without a number neither.
  const isCounted = typeof left === 'number' && Number.isFinite(left);
  return [
    Number.isNaN(date.getTime()) ? 'On —' : ['On since {date} —', { date: fmt.date(date.toISOString()) }],
    'signing in asks for a code from your authenticator app.',
    ...(isCounted ? [['{count} recovery codes left.', { count: left }] as const] : []),
    ...(isCounted && left <= FEW_CODES ? ['Issue new recovery codes soon.'] : []),
  ];
}
