/*
 * Gives the markup of the first screen, with the sign-in pane in sight and the pane for a new
 * account under the hide class. Both panes are on the page together, so their field ids must
 * differ: those here begin with in, those of the other pane with u. The release is the only part
 * that changes from call to call.
 */
import { WORKS_OFFLINE } from '../session/offline-identity.ts';
import { icons } from './icons.ts';
import { lines } from './parts.ts';
import { codeRow, emailField, passwordField, publicPages } from './sign-in-fields.ts';
import { createAccountPane } from './sign-up.ts';

/** The screen on which everything begins. It is on the page before the scripts that serve it. */
export const signInScreen = (release: string) => `
  <div class="auth on" id="auth">
    <div class="auth-column">
      <header class="auth-head">
        <span class="logo" aria-hidden="true">ZL</span>
        ${lines('Zarlen', 'Offline-first accounting')}
        <select id="authLanguage" aria-label="Language" data-no-i18n><option>English</option></select>
        <button type="button" class="netpill" id="netPill"><i></i><span id="netLbl">Online</span></button>
      </header>
      <main class="auth-card" id="authCard">
        <div class="authtabs">
          <button type="button" class="authtab on" data-atab="in">Sign in</button>
          <button type="button" class="authtab" data-atab="up">Create account</button>
        </div>
        <div class="pane" id="paneIn">${signInPane}</div>
        <div class="hide" id="paneUp">${createAccountPane}</div>
      </main>
      <footer class="auth-foot">
        <p><span>Zarlen</span> <span data-no-i18n>${release}</span> <span>· Offline-first</span></p>
        <p>A PIN keeps your books on this device from other eyes · Every business is kept apart</p>
      </footer>
    </div>
  </div>`;

/**
 * Made once at load and read by signInScreen when it is called, which is why it may stand below
 * it. The row for the second step and the button for the last user start hidden. The error box is
 * there from the beginning, since a role of alert announces text that is put into it later. The
 * links in publicPages have no ids, so both panes can hold them.
 */
const signInPane = `
  <h1>Welcome back</h1>
  <p class="sub" id="inHint">Sign in to sync with your business on the server.</p>
  <div class="err" id="inErr" role="alert"></div>
  <button type="button" class="last-user hide" id="lastUser">
    <span class="av">${icons.users}</span>${lines('', '')}<span class="chev">›</span>
  </button>
  ${emailField('inEmail', 'autocomplete="username"')}
  ${passwordField('inPass', 'Password', 'autocomplete="current-password" placeholder="••••••••"')}
  ${codeRow('inMfaRow', 'inCode')}
  <button type="button" class="link forgot" id="forgot">Forgot password?</button>
  <button type="button" class="btn btn--primary btn--wide" id="btnSignIn">${icons.lock}<span>Sign in</span></button>
  <div class="or" data-i18n-auto>OR</div>
  <button type="button" class="offline-card" id="goOffline">
    ${icons.book}${lines('Work offline', WORKS_OFFLINE, { line: 'offlineLine' })}
  </button>
  ${publicPages}`;
