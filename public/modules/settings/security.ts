import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { send } from '../../shared/events.ts';
import type { SettingsCard } from './card.ts';
import { serveForm } from './form.ts';

/** The password of the person at the screen, whatever their role. */
export const securityCard: SettingsCard = {
  title: 'Security & User Credentials',
  isForAll: true,
  open: ({ page }) => ({
    markup: html`<form class="dialog" id="changePasswordForm">
      <p class="muted">${inMarkup('Changes your own password at once. Devices that are signed in stay so.')}</p>
      <label class="f">${inMarkup('Current Password')}<input name="current_password" type="password" autocomplete="current-password" required></label>
      <label class="f">${inMarkup('New Password')}<input name="new_password" type="password" autocomplete="new-password" required>
        <small class="hint">${inMarkup('At least 15 characters')}</small></label>
      <div><button type="submit" class="btn btn--primary">${inMarkup('Change Password')}</button></div>
    </form>`,
    serve(card) {
      const form = part<HTMLFormElement>(card, 'form');
      serveForm(page, form, async (typed) => {
        await page.post('/auth/change-password', Object.fromEntries(typed));
        page.toast('Password changed successfully');
        send(window, 'zarlen:passphrase-changed');
        form.reset();
      });
    },
  }),
};
