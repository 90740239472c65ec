import { part } from '../../core/part.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { notifySettingsSave } from '../../services/api/settings-save-notice.ts';
import { whyNotSaved } from '../../services/forms/saved-form.ts';
import type { SettingsDesk } from './card.ts';

/** Markup of a setting that is on or off, and is saved as soon as it is switched. `saveAutomaticSetting` serves it. */
export const switchMarkup = ({ value }: SettingsDesk, setting: string, label: string, about: Phrase) =>
  html`<label class="check"><input type="checkbox" role="switch" data-settings-field="${setting}"
    ${safeHtml(value(setting) === '1' ? 'checked' : '')}>${inMarkup(label)}</label>
    <p class="muted">${inMarkup(about)}</p>`;

/** `saved` does what the switch does on this device. Only what the server keeps comes into effect. */
export function saveAutomaticSetting(
  desk: SettingsDesk,
  card: HTMLElement,
  setting: string,
  saved: (isOn: boolean) => void,
) {
  const control = part<HTMLInputElement>(card, `[data-settings-field="${setting}"]`);
  const isOn = () => desk.value(setting) === '1';
  control.addEventListener('change', async () => {
    control.disabled = true;
    try {
      await desk.save({ [setting]: control.checked ? '1' : '0' });
      saved(isOn());
    } catch (error) {
      if (!desk.page.active()) return;
      control.checked = isOn();
      notifySettingsSave(window, 'reverted', { [setting]: desk.value(setting) });
      desk.page.toast(whyNotSaved(error), 'error');
    } finally {
      control.disabled = false;
    }
  });
}
