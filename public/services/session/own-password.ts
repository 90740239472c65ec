/*
 * Builds the form for changing one's own password and handles its submission, as a card or in a
 * dialog. servePassword does what both have in common and leaves the request to the `change` it is
 * given; openOwnPassword passes one that also checks the owner and closes the dialog.
 */
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml, ui } from '../../core.ts';
import { send } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { PASSPHRASE_HINT } from '../../shared/passphrase.ts';
import { post } from '../api.ts';
import { serveForm } from '../forms/saved-form.ts';

/** The password of the person at the screen, whatever their role. The settings show the form as a card. */
export const passwordForm = (more = '') => html`<form class="dialog" id="changePasswordForm">
  <p class="muted">${inMarkup('Changes your own password at once. Devices that are signed in stay so.')}</p>
  <label class="f">${inMarkup('Current Password')}<input name="current_password" type="password" autocomplete="current-password" required></label>
  <label class="f">${inMarkup('New Password')}<input name="new_password" type="password" autocomplete="new-password" required>
    <small class="hint">${inMarkup(PASSPHRASE_HINT)}</small></label>
  <div class="answers">${safeHtml(more)}<button type="submit" class="btn btn--primary">${inMarkup('Change Password')}</button></div>
</form>`;

export function servePassword(
  place: Parameters<typeof serveForm>[0],
  form: HTMLFormElement,
  change: (path: '/auth/change-password', typed: object) => Promise<unknown>,
): void {
  // The order counts: if `change` rejects, there is no success message, no event, and the typed
  // passwords are not cleared.
  serveForm(place, form, async (typed) => {
    await change('/auth/change-password', Object.fromEntries(typed));
    place.toast('Password changed successfully');
    send(window, 'zarlen:passphrase-changed');
    form.reset();
  });
}

/** For everybody who has no settings page. */
export function openOwnPassword(): void {
  // Taken when the dialog opens, so that verify compares with the business of that moment and not
  // of the reply.
  const owner = businessOwner();
  const { el, close } = ui.modal(
    html`<h3>${inMarkup('Change Password')}</h3>
      ${safeHtml(passwordForm(html`<button type="button" class="btn btn--ghost" data-close>${inMarkup('Cancel')}</button>`))}`,
    { small: true },
  );
  // Closes only after the post and verify have passed; if either throws, the dialog stays open.
  // The message and the reset in servePassword follow the closing.
  servePassword(ui, part<HTMLFormElement>(el, 'form'), async (path, typed) => {
    await post(path, typed);
    owner.verify();
    close();
  });
  part(el, 'input').focus();
}
