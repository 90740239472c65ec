/*
 * Runs the card that stands before the shell: it offers the last person and business from local
 * storage, lists the languages and signs in through the uploader. One button serves a whole
 * sign-in, because a tap while a code is awaited answers the attempt that already runs. After a
 * success S.user and S.tenant are set and remembered on the device before enterShell opens the
 * shell. A failure goes through sentenceOf, which turns it into the line above the form.
 */
import { busy } from '../../../core/busy-button.ts';
import { element } from '../../../core/element.ts';
import { say } from '../../../core/phrases.ts';
import { prepareBook } from '../../../local/prepared-book.ts';
import { startSqlEngine } from '../../../local/sql-engine.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { SILENT_SERVER } from '../../../services/api/attempts.ts';
import { languageChoices } from '../../../services/i18n/language-choices.ts';
import { NO_WAY_IN, offlineIdentity } from '../../../services/session/offline-identity.ts';
import { showAuthTab } from '../../../services/session/sign-up-link.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { isLongPassphrase, SHORTEST_PASSPHRASE } from '../../../shared/passphrase.ts';
import { codeOf, messageOf, reasonOf } from '../../../shared/reason-of.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import type { ShowInForm } from './second-step.ts';

/** The card with which everything begins. */
export interface SignInFunctions {
  /**
   * Changing the tab also gives up a code that is awaited and clears the messages of both forms.
   */
  authTab(tab: 'in' | 'up'): void;
  /** Shows a refusal, or what the form waits for, above a form; an empty message clears it. */
  err(id: string, message: string, asks?: 'asks'): void;
  /** For somebody who was at work when the server ended the session. */
  tellSessionEnded(): void;
  /** Offers this person, and the business that is shown, at the next sign-in on this device. */
  rememberUser(email: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends SignInFunctions {}
}

/**
 * It points to Work offline, so sentenceOf picks it only when offlineIdentity finds somebody who
 * can get in that way.
 */
const UNREACHABLE = 'The server doesn’t answer. Try again in a moment, or choose Work offline below and sign in later.';

export function installSignIn(shell: Shell): SignInFunctions {
  const { $, $$, S, platform } = shell;
  const { local } = platform.storage;
  const { onTap, typed, fill } = formControls(shell);
  const show: ShowInForm = (message, asks) => err('inErr', message, asks);

  // A missing or empty stored name leaves the tenant as it is.
  S.tenant = local.read(localKeys.lastBusinessName) || S.tenant;
  showLastUser();
  // An address that already stands in the field is not overwritten.
  if (!typed('#inEmail')) fill('#inEmail', local.read(localKeys.lastEmail) ?? '');

  // What opens the books is large. On a slow line it comes while the password is typed, and so does a new device's first book.
  const card = $('#authCard');
  // Read once, at installation: the first sign-in stores an email, but this answer stays the same
  // until the page loads again.
  const isNewDevice = !local.read(localKeys.lastEmail);
  // Only a head start, so a failed load of the engine stays silent here.
  const fetchEngine = () => (isNewDevice ? prepareBook(platform) : void startSqlEngine().catch(() => {}));
  // A field that has the focus already sends no further focusin, so the load starts at once.
  // Otherwise the first focus starts it, and only that one.
  if (card?.contains(document.activeElement)) fetchEngine();
  else card?.addEventListener('focusin', fetchEngine, { once: true });

  const spoken = $<HTMLSelectElement>('#authLanguage');
  const offerLanguages = () => {
    const i18n = globalThis.ZarlenI18n;
    if (i18n) spoken?.replaceChildren(...languageChoices(i18n));
  };
  // ZarlenI18n may not be there yet. Then the list stays as it is until a language change fills
  // it.
  offerLanguages();
  listen(platform.page, 'zarlen:language-change', offerLanguages);
  spoken?.addEventListener('change', () => globalThis.ZarlenI18n?.setLanguage(spoken.value));

  for (const tab of $$('.authtab')) {
    tab.addEventListener('click', () => {
      shell.tap();
      authTab(tab.dataset.atab === 'up' ? 'up' : 'in');
    });
  }
  onTap('#lastUser', () => {
    fill('#inEmail', local.read(localKeys.lastEmail) ?? '');
    $('#inPass')?.focus();
  });
  onTap('[data-eye]', showOrHide);
  onTap('#btnSignIn', signIn);

  function authTab(tab: 'in' | 'up'): void {
    // The askCode of a running attempt gets an empty answer. Without it, that signIn would go on
    // waiting for a code nobody can see asked for.
    shell.abandonCode();
    showAuthTab(shell.root, tab);
    show('');
    err('upErr', '');
  }

  function err(id: string, message: string, asks?: 'asks'): void {
    globalThis.DodevaVhellSignup?.showError(shell, id, message, asks);
  }

  // Hides the row when no email is stored. It runs at installation and again from rememberUser, so
  // the row follows what storage holds.
  function showLastUser(): void {
    const email = local.read(localKeys.lastEmail);
    const row = $('#lastUser');
    row?.classList.toggle('hide', !email);
    if (!email || !row) return;
    // bdi keeps the direction of the address apart from the text around it, which matters in a
    // right-to-left language.
    row.querySelector('b')?.replaceChildren(element('bdi', {}, email));
    const name = local.read(localKeys.lastBusinessName);
    const business = name
      ? element('bdi', {}, name)
      : element('span', { 'data-i18n': 'Your business' }, 'Your business');
    const hint = element('span', { 'data-i18n': '· tap to sign in' }, '· tap to sign in');
    row.querySelector('small')?.replaceChildren(business, ' ', hint);
  }

  // The business name is taken from S.tenant, so callers set that first. Otherwise the email would
  // be stored beside the name of the business before.
  function rememberUser(email: string): void {
    local.write(localKeys.lastEmail, email);
    local.write(localKeys.lastBusinessName, S.tenant);
    showLastUser();
  }

  function showOrHide(eye: HTMLButtonElement): void {
    // The data-eye of the button holds the id of the field it uncovers, so one handler serves
    // several fields.
    const field = $<HTMLInputElement>(`#${eye.dataset.eye}`);
    if (!field) return;
    field.type = field.type === 'password' ? 'text' : 'password';
    eye.setAttribute('aria-label', field.type === 'password' ? 'Show password' : 'Hide password');
  }

  /** What keeps the form from being sent. */
  async function problemOf(email: string, password: string): Promise<string> {
    // The first problem wins, and the form is checked before the connection: a missing "@" is
    // reported offline, too.
    if (!email.includes('@')) return 'Enter a valid email address.';
    if (!password) return 'Enter your password.';
    if (S.online) return '';
    return (await offlineIdentity())
      ? 'You are offline. Reconnect to sign in, or choose Work offline below.'
      : NO_WAY_IN;
  }

  async function signIn(button: HTMLButtonElement): Promise<void> {
    const codeRow = $('#inMfaRow');
    const code = $<HTMLInputElement>('#inCode');
    // While a code is awaited for this field, sendCode takes the tap and answers true, even for an
    // empty code. Going on would start a second sign-in beside the one that waits.
    if (!codeRow || !code || shell.sendCode(code, button, show)) return;
    const email = typed('#inEmail').trim();
    const password = typed('#inPass');
    const uploader = globalThis.ZarlenUploader;
    const problem =
      (await problemOf(email, password)) ||
      (uploader ? '' : 'Signing in doesn’t work now. Choose Work offline and sign in later.');
    // With no problem this is an empty text, which clears the message of the last attempt.
    show(problem);
    if (problem || !uploader) return;

    const done = busy(button, 'Signing in…');
    try {
      // Each question shows the code row, enables the button again and waits for the next tap. An
      // empty answer means that the person gave up.
      const askCode = shell.askCodeIn(codeRow, code, show, button, 'Verify code');
      const { role, shopName, recoveryCodesRemaining } = await uploader.signIn(email, password, { askCode });
      S.user = { email, name: email.replace(/@.*/s, '') };
      // It has to come before rememberUser, which stores S.tenant.
      if (shopName) S.tenant = shopName;
      rememberUser(email);
      fill('#inPass', '');
      // Everybody else has the pages of the server before them by now.
      if (!fullBookAllowed(role)) return;
      // To let the person in takes as long again as what the answer has brought.
      await nextTurn();
      // Not awaited: enterShell opens the shell before its first pause, and the greeting need not
      // wait for the first pull. tellArrived takes the promise and reports the count later.
      const arriving = shell.enterShell();
      // Zero stands for a passphrase that is long enough. The field is empty by now, so the
      // constant from the start is used.
      globalThis.DodevaVhellSignup?.advisePassphrase(isLongPassphrase(password) ? SHORTEST_PASSPHRASE : 0);
      shell.toast(
        recoveryCodesRemaining === null
          ? say(['Signed in as {email}', { email }])
          : 'Signed in with a recovery code. Make a new sheet of codes under Sync & Backup.',
      );
      void tellArrived(arriving);
    } catch (error) {
      // An empty sentence, as after a code that was given up, only clears the line.
      show(await sentenceOf(error));
    } finally {
      // Runs after the early return for other roles and after errors as well, so neither the code
      // row nor the busy button is left behind.
      codeRow.classList.add('hide');
      done();
    }
  }

  async function tellArrived(arriving: Promise<number>): Promise<void> {
    const count = await arriving;
    // Zero covers an offline entry and a shell that was locked meanwhile, besides a pull that
    // brought nothing.
    if (count === 0) return;
    shell.toast(
      count === 1
        ? say('1 record downloaded from your business')
        : say(['{count} records downloaded from your business', { count }]),
    );
  }

  return {
    authTab,
    err,
    tellSessionEnded() {
      const ended = 'Please sign in again. What you entered is kept.';
      // Its upload often finds out. Nobody may ring it up again because the counter has gone.
      const sale = shell.callIfThere('saleJustDone');
      // saleJustDone may give no number. Then only the sentence about signing in again is shown.
      show(sale ? `${say(ended)} ${say(['Sale {number} was saved.', { number: sale }])}` : ended);
      // With the email in place only the password is missing.
      $(typed('#inEmail') ? '#inPass' : '#inEmail')?.focus();
    },
    rememberUser,
  };
}

async function sentenceOf(error: unknown): Promise<string> {
  const code = codeOf(error);
  if (code === 'MFA_CANCELLED') return '';
  const reason = reasonOf(error, 'Sign in failed. Check your email and password.');
  // A web page in the place of an answer comes from a network in between.
  const isUnreachable =
    code === 'API_PROTOCOL_ERROR' || gotNoAnswer(error) || /network unavailable|^HTTP 5\d\d$/i.test(messageOf(error));
  // The server did answer, so its own reason is more exact than a sentence about the connection.
  if (!isUnreachable) return reason;
  return (await offlineIdentity()) ? UNREACHABLE : SILENT_SERVER;
}
