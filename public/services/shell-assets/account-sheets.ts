import { PASSPHRASE_HINT } from '../../shared/passphrase.ts';
import { answers, button, count, field, labelled, mainButton, note, sentence, sheet, sub, tick } from './parts.ts';
import { codeField, codeRow, emailField, passwordField } from './sign-in-fields.ts';

/** The sheets of the person's account and of the book's lock. They also show over the sign-in screen. */
export const accountSheets = () => [codes, twoStep, pin, forgottenPassword, reconnect].join('');

const codes = sheet(
  'codesSheet',
  { title: 'Save your recovery codes', mustAnswer: true },
  `${sentence(
    "These are the only way back into your books if you forget your password. They are shown <b>once</b> — write them down or save the file, and keep them with your shop's papers.",
  )}
  <div class="note warn">There is no way to see them again. If you lose them and forget your password, nobody can open your account.</div>
  <p class="sub" id="codesFor" data-no-i18n></p>
  <div class="codes" id="codesList" data-no-i18n></div>
  ${answers(button('Copy all', 'id="codesCopy"'), button('Save as file', 'id="codesSave"'))}
  ${tick('codesAck', 'I have saved these codes somewhere safe')}
  ${mainButton('Continue', 'id="codesDone"')}`,
);

const twoStep = sheet(
  'mfaSheet',
  { title: 'Two-step sign-in', titleId: 'mfaTitle' },
  `<div id="mfaOn">
    <p>After your password, signing in will also ask for a 6-digit code from an authenticator app on your phone, such as Google Authenticator or Microsoft Authenticator. Someone who learns your password still cannot open your books.</p>
    <p>In the app choose Add account, then Enter a setup key, and type this key:</p>
    <div class="setup-key" id="mfaKey" data-no-i18n></div>
    <p class="hint" id="mfaAccount" data-no-i18n></p>
    <p><a id="mfaLink" href="#">Open in an authenticator app on this phone</a></p>
    ${field(
      'mfaCode',
      'The 6-digit code the app now shows',
      'type="text" inputmode="numeric" autocomplete="one-time-code" maxlength="7" placeholder="123456" data-no-draft',
    )}
  </div>
  <div class="hide" id="mfaOff">
    <p>With it off, your password alone opens your books again. Enter the code your authenticator app shows now, or one of your recovery codes.</p>
    ${codeField('mfaOffCode')}
  </div>
  <div class="err" id="mfaWarn" role="alert"></div>
  ${answers(button('Cancel', 'data-close'), mainButton('Turn on', 'id="mfaGo" data-mode="on"'))}`,
);

const hiddenDigits = 'type="password" inputmode="numeric" autocomplete="off" data-no-draft';

const pin = sheet(
  'pinSheet',
  {
    title: 'Enter your PIN',
    titleId: 'pinTitle',
    lead: sub('The books on this device are locked.', 'pinSub'),
    mustAnswer: true,
  },
  `<div class="err" id="pinErr" role="alert"></div>
  ${field('pinIn', 'PIN', hiddenDigits)}
  <div class="hide" id="pinAgainF">${field('pinIn2', 'Enter the PIN again', hiddenDigits)}</div>
  ${mainButton('Unlock', 'id="pinGo"')}
  ${button('Forgot the PIN?', 'id="pinForgot"')}
  ${button('Sign out', 'id="pinOut"')}`,
);

const forgottenPassword = sheet(
  'forgotSheet',
  {
    title: 'Use a recovery code',
    lead: sub('Enter one of the codes you saved when the business was created. Each code works once.'),
  },
  `${emailField('fgEmail', 'autocomplete="username"')}
  ${field('fgCode', 'Recovery code', 'type="text" autocapitalize="characters" autocomplete="off" placeholder="XXXX-XXXX-XXXX-XXXX" data-no-draft')}
  ${passwordField('fgPass', 'New password', `autocomplete="new-password" placeholder="${PASSPHRASE_HINT}"`)}
  <div class="err" id="fgWarn" role="alert"></div>
  ${answers(button('Cancel', 'data-close'), mainButton('Set new password', 'id="fgGo"'))}`,
);

const reconnect = sheet(
  'reconnectSheet',
  {
    title: 'Confirm your business before uploading',
    lead: sub(
      'What you entered offline is uploaded to the business in which you sign in now. It can’t be moved to another one afterwards.',
    ),
  },
  `${count('rcPend', 'records created offline', '', 'rcSince')}
  ${note(
    `<p><span>These records were made under</span> <b id="rcBiz" data-no-i18n></b><span>. Sign in as a member of that business to upload them.</span></p>`,
  )}
  ${emailField('rcEmail', 'autocomplete="username"')}
  ${passwordField('rcPass', 'Password', 'autocomplete="current-password" placeholder="••••••••"')}
  ${codeRow('rcMfaRow', 'rcCode')}
  ${labelled(
    'rcDest',
    'Upload into business',
    '<output class="fixed" id="rcDest">They go to the business to which you belong.</output>',
  )}
  <div class="err" id="rcWarn" role="alert"></div>
  <div class="err" id="rcHeld" role="alert"></div>
  ${answers(button('Stay offline', 'data-close'), mainButton('Confirm & upload', 'id="rcGo"'))}`,
);
