import type { Phrase } from '../../core/phrases.ts';
import { notifySettingsSave } from '../../services/api/settings-save-notice.ts';
import { serveForm } from '../../services/forms/saved-form.ts';
import type { SettingsDesk } from './card.ts';
import { textsOf } from './fields.ts';

/**
 * A form whose fields are settings of the business. Only what was changed in it is sent: somebody else may have changed the
 * others meanwhile. `more` gives what no field holds.
 */
export function serveSettings(
  desk: SettingsDesk,
  form: HTMLFormElement,
  saved: Phrase,
  more: () => Readonly<Record<string, string>> = () => ({}),
): void {
  const read = (): Record<string, string> => ({ ...textsOf(new FormData(form)), ...more() });
  let known = read();
  serveForm(desk.page, form, async () => {
    const typed = read();
    const changes = Object.entries(typed).filter(([name, value]) => value !== known[name]);
    // What was typed and taken back is settled with the rest.
    const notice = notifySettingsSave(window, 'saving', typed);
    try {
      await desk.save(Object.fromEntries(changes));
    } catch (error) {
      notifySettingsSave(window, 'failed', typed, notice);
      throw error;
    }
    notifySettingsSave(window, 'saved', typed, notice);
    known = typed;
    desk.page.toast(saved);
  });
}
