import { icons } from './icons.ts';
import { field, labelled } from './parts.ts';

/** The fields with which people say who they are, the same wherever they stand. Nobody is asked to keep them as a draft. */

export const emailField = (id: string, attributes = '') =>
  field(
    id,
    'Email address',
    `type="email" inputmode="email" placeholder="name@example.com" data-no-draft ${attributes}`,
  );

/** With a button that shows what was typed. */
export const passwordField = (id: string, label: string, attributes: string) =>
  labelled(
    id,
    label,
    `<div class="secret">
      <input type="password" id="${id}" ${attributes}>
      <button type="button" class="icon-btn" data-eye="${id}" aria-label="Show password">${icons.eye}</button>
    </div>`,
  );

/** Takes the digits of an authenticator app, and also a recovery code, which has letters. */
export const codeField = (id: string) =>
  field(
    id,
    'Code from your authenticator app',
    `type="text" inputmode="text" autocapitalize="characters" autocorrect="off" spellcheck="false"
    autocomplete="one-time-code" maxlength="40" placeholder="123456 · ABCD-EFGH-…" data-no-draft`,
  );

/** Comes into sight when the server asks for the second step. */
export const codeRow = (rowId: string, fieldId: string) =>
  `<div class="hide" id="${rowId}">
    ${codeField(fieldId)}
    <p class="hint">Lost the phone? Enter one of your recovery codes instead.</p>
  </div>`;

/** Also who hasn't signed in yet may read them. */
export const publicPages = `
  <p class="auth-links">
    ${publicPage('terms', 'Read the terms')} · ${publicPage('privacy', 'Read the privacy policy')}
  </p>`;

function publicPage(name: string, text: string) {
  return `<a href="/${name}.html" target="_blank" rel="noopener">${text}</a>`;
}
