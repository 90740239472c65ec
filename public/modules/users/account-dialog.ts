import type { Page } from '../../components/page.ts';
import { busy } from '../../core/busy-button.ts';
import { say } from '../../core/phrases.ts';
import { html, icons, safeHtml } from '../../core.ts';
import { definiteRefusal } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { STAFF_ROLES, type StaffAccount } from './accounts.ts';

const NEEDS_EMAIL = 'Enter the email address with which the person will sign in.';

/**
 * Asks for what an account needs and saves it; without one, somebody new is taken on. Which role may be granted, and to
 * whom, the server decides.
 */
export function openAccountDialog(page: Page, account: StaffAccount | undefined): void {
  let isSending = false;
  let mayDiffer = false;

  const dialog = page.dialog();
  const modal = dialog.open(dialogMarkup(account), {
    busy: () => isSending,
    onClose() {
      if (mayDiffer) void page.redraw();
    },
  });
  const form = modal.el.querySelector('form');
  const button = form?.querySelector<HTMLButtonElement>('[type="submit"]');
  const problem = form?.querySelector<HTMLElement>('.report-error');
  if (!form || !button || !problem) throw new Error('The dialog lacks its parts');

  const save = (body: object) =>
    account ? dialog.put(`/users/${encodeURIComponent(account.id)}`, body) : dialog.post('/users', body);

  /** A toast would lie over the button, and go before a long refusal is read. */
  const fail = (reason: string) => {
    problem.hidden = false;
    problem.textContent = say(reason);
  };

  const submit = async () => {
    if (isSending) return;
    const username = form.querySelector<HTMLInputElement>('[name="username"]');
    if (username && !username.value.includes('@')) {
      fail(NEEDS_EMAIL);
      return username.focus();
    }
    isSending = true;
    problem.hidden = true;
    const release = busy(button);
    try {
      await save(bodyOf(new FormData(form), account));
      page.toast(account ? 'User updated successfully' : 'Staff account created successfully');
      mayDiffer = true;
      modal.close();
    } catch (error) {
      // Without a clear no the account may have been saved.
      mayDiffer ||= !definiteRefusal(error);
      if (dialog.active()) fail(reasonOf(error));
    } finally {
      isSending = false;
      release();
    }
    if (dialog.active() && document.activeElement === document.body) button.focus({ preventScroll: true });
  };

  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void submit();
  });
  form.querySelector<HTMLElement>('input:not([readonly])')?.focus();
}

function bodyOf(fields: FormData, account: StaffAccount | undefined): object {
  const password = String(fields.get('password') ?? '');
  return {
    username: String(fields.get('username') ?? '').trim(),
    role: fields.get('role'),
    ...(password && { password }),
    ...(account && { active: fields.has('active') ? 1 : 0 }),
  };
}

function dialogMarkup(account: StaffAccount | undefined): string {
  return html`<form class="dialog" autocomplete="off">
    <h2>${safeHtml(account ? icons.edit : icons.plus)} <span>${account ? 'Edit Staff Account' : 'Create Staff Account'}</span></h2>
    ${safeHtml(account ? knownPerson(account) : newPerson)}
    <label class="f"><span>Role &amp; Permissions</span><select name="role">${safeHtml(choicesFor(account))}</select></label>
    ${safeHtml(account ? activeSwitch(account) : '')}
    <p class="report-error" role="alert" hidden></p>
    <div class="dialog__actions">
      <button type="button" class="btn btn--ghost" data-close>Cancel</button>
      <button type="submit" class="btn btn--primary">${safeHtml(account ? icons.check : icons.plus)}<span>${account ? 'Update User' : 'Create Account'}</span></button>
    </div>
  </form>`;
}

/** People sign in with an email address. */
const usernameField = (attributes: string) =>
  html`<label class="f"><span>Username *</span><input name="username" inputmode="email" autocapitalize="none" spellcheck="false" autocomplete="off" dir="ltr" data-no-voice ${safeHtml(attributes)}></label>`;

const passwordField = (label: string, attributes: string) =>
  html`<label class="f"><span>${label}</span><input type="password" name="password" autocomplete="new-password" placeholder="••••••••" ${safeHtml(attributes)}></label>`;

const newPerson =
  usernameField('required placeholder="e.g. cashier1@example.com"') + passwordField('Password *', 'required');

const knownPerson = ({ username }: StaffAccount) =>
  usernameField(html`readonly value="${username}"`) + passwordField('New Password (leave blank to keep existing)', '');

const choicesFor = (account: StaffAccount | undefined) =>
  [...STAFF_ROLES]
    .map(([value, { choice }]) => {
      const chosen = safeHtml(value === account?.role ? 'selected' : '');
      return html`<option value="${value}" data-i18n="${choice}" ${chosen}>${choice}</option>`;
    })
    .join('');

const activeSwitch = ({ isActive }: StaffAccount) =>
  html`<label class="check"><input type="checkbox" role="switch" name="active" ${safeHtml(isActive ? 'checked' : '')}><span>Account Status (Active)</span></label>`;
