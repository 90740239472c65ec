import type { Phrase } from '../../core/phrases.ts';
import { refusalIn, WrongField } from '../../core/wrong-field.ts';
import { notifySettingsSave } from '../../services/api/settings-save-notice.ts';
import { serveForm } from '../../services/forms/saved-form.ts';
import type { SettingsDesk } from './card.ts';
import { textsOf } from './fields.ts';

/**
 * A form whose fields are settings of the business. Only what was changed in it is sent: somebody else may have changed the
 * others meanwhile. `more` gives what no field holds. A field that the server refuses holds up none of the others.
 */
export function serveSettings(
  desk: SettingsDesk,
  form: HTMLFormElement,
  saved: Phrase,
  more: () => Readonly<Record<string, string>> = () => ({}),
): void {
  const read = (): Record<string, string> => ({ ...textsOf(new FormData(form)), ...more() });
  let known = read();

  async function save(changes: Readonly<Record<string, string>>): Promise<void> {
    try {
      await desk.save(changes);
      known = { ...known, ...changes };
    } catch (error) {
      const refusal = refusalIn(form, error);
      const { [refusal instanceof WrongField ? refusal.field : '']: wrong, ...others } = changes;
      if (wrong === undefined || Object.keys(others).length === 0) throw refusal;
      await save(others);
      desk.page.toast('Everything else is saved.');
      throw refusal;
    }
  }

  serveForm(desk.page, form, async () => {
    const typed = read();
    const changes = Object.entries(typed).filter(([name, value]) => value !== known[name]);
    // What was typed and taken back is settled with the rest.
    const notice = notifySettingsSave(window, 'saving', typed);
    try {
      await save(Object.fromEntries(changes));
    } catch (error) {
      notifySettingsSave(window, 'failed', typed, notice);
      throw error;
    }
    notifySettingsSave(window, 'saved', typed, notice);
    desk.page.toast(saved);
  });
}
