/*
 * Offers one form for two tasks: with an account it edits that one, without an account it creates
 * one. The presence of the account decides the texts, the fields, the shape of the body and
 * whether it is put or posted. The fields are put together from small builders of markup, and
 * bodyOf reads them back by name, so a name has to change in both places together.
 */
import { wordOptions } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { enabledModules } from '../../services/session/enabled-modules.ts';
import { PASSPHRASE_HINT } from '../../shared/passphrase.ts';
import { fullBookAllowed } from '../../shared/roles.ts';
import { STAFF_ROLES, type StaffAccount } from './accounts.ts';

/**
 * Asks for what an account needs and saves it; without one, somebody new is taken on. Which role may be granted, and to
 * whom, the server decides.
 */
export function openAccountDialog(page: Page, account?: StaffAccount): void {
  const dialog = page.dialog();
  openRecordDialog(dialog, {
    isNew: !account,
    title: account ? 'Edit Staff Account' : 'Create Staff Account',
    submit: account ? 'Update User' : 'Create Account',
    fields: fieldsFor(account),
    bodyOf: (typed) => bodyOf(typed, account),
    save: (body) =>
      account ? dialog.put(`/users/${encodeURIComponent(account.id)}`, body) : dialog.post('/users', body),
    saved: account ? 'Saved' : 'Staff account created successfully',
    changed: page.redraw,
  });
}

function bodyOf(typed: FormData, account: StaffAccount | undefined): object {
  const username = String(typed.get('username') ?? '').trim();
  if (!username.includes('@')) {
    throw new WrongField('username', 'Enter the email address with which the person will sign in.');
  }
  // Taken as typed, without trimming, since blanks can belong to a password. An empty one spreads
  // to nothing below, so an edit that leaves the field blank sends no password at all.
  const password = String(typed.get('password') ?? '');
  // A checkbox that is off is missing from the form data, so its absence is sent as 0. The form
  // for somebody new has no switch, and its body no active field.
  return {
    username,
    role: typed.get('role'),
    ...(password && { password }),
    ...(account && { active: typed.has('active') ? 1 : 0 }),
  };
}

const fieldsFor = (account: StaffAccount | undefined) =>
  html`${safeHtml(account ? knownPerson(account) : newPerson)}
    <label class="f"><span>Role &amp; Permissions</span><select name="role">${wordOptions(ROLE_CHOICES, account?.role)}</select>${safeHtml(roleHint())}</label>
    ${safeHtml(account ? activeSwitch(account) : '')}`;

/** The names of the roles come from shops and workshops. */
const roleHint = () =>
  enabledModules()?.includes('restaurant')
    ? html`<small class="hint">${inMarkup('Waiters and kitchen staff work as employees: they take and prepare orders.')}</small>`
    : '';

/** People sign in with an email address. */
const usernameField = (attributes: string) =>
  html`<label class="f"><span>Email address *</span><input name="username" inputmode="email" autocapitalize="none" spellcheck="false" autocomplete="off" dir="ltr" data-no-voice ${safeHtml(attributes)}></label>`;

const passwordField = (label: string, attributes: string) =>
  html`<label class="f"><span>${label}</span><input type="password" name="password" autocomplete="new-password" placeholder="••••••••" ${safeHtml(attributes)}>
    <small class="hint">${inMarkup(PASSPHRASE_HINT)}</small></label>`;

/**
 * Built once, when the module loads, so both field builders have to be declared above it.
 */
const newPerson =
  usernameField('required placeholder="e.g. cashier1@example.com"') + passwordField('Password *', 'required');

/**
 * The name is readonly and not disabled: a disabled field is left out of the form data, and bodyOf
 * would then refuse the empty name.
 */
const knownPerson = ({ username }: StaffAccount) =>
  usernameField(html`readonly value="${username}"`) + passwordField('New Password (leave blank to keep existing)', '');

/**
 * Pairs of the value that is sent as role and the text that is read, in the order of STAFF_ROLES.
 */
const ROLE_CHOICES = [...STAFF_ROLES].map(([value, { choice }]) => [value, choice] as const);

/**
 * The note about entries left on a device appears only while the account is active and its role
 * passes fullBookAllowed. An account already switched off gets the switch alone.
 */
const activeSwitch = ({ isActive, role }: StaffAccount) =>
  html`<label class="check"><input type="checkbox" role="switch" name="active" ${safeHtml(isActive ? 'checked' : '')}><span>Account Status (Active)</span></label>
    ${isActive && fullBookAllowed(role) ? safeHtml(html`<p class="muted">${inMarkup(WAITS_ON_DEVICE)}</p>`) : ''}`;

const WAITS_ON_DEVICE =
  'Switched off, this person can no longer open the books. What they entered without a connection may still wait on their device: sign in there yourself, with its PIN, and it goes up.';
