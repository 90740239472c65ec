import type { Page } from '../../components/page.ts';
import { busy } from '../../core/busy-button.ts';
import { part } from '../../core/part.ts';
import type { Phrase } from '../../core/phrases.ts';
import { showWrongField } from '../../core/wrong-field.ts';
import { notifySettingsSave } from '../../services/api/settings-save-notice.ts';
import { gotNoAnswer } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { SettingsDesk } from './card.ts';
import { textsOf } from './fields.ts';

/** Nothing on this page waits for the connection by itself. */
export const whyNotSaved = (error: unknown) =>
  gotNoAnswer(error)
    ? 'The server gave no answer, so this may not be saved. Save it again when you are online.'
    : reasonOf(error);

/** A form in a card: what was typed is saved once at a time, and stays when that fails. `save` says itself what it did. */
export function serveForm(page: Page, form: HTMLFormElement, save: (typed: FormData) => Promise<unknown>): void {
  let isSaving = false;
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    if (isSaving) return;
    isSaving = true;
    const typed = new FormData(form);
    const release = busy(part<HTMLButtonElement>(form, '[type="submit"]'));
    try {
      await save(typed);
    } catch (error) {
      page.toast(whyNotSaved(error), 'error');
      showWrongField(form, error);
    } finally {
      isSaving = false;
      release();
    }
  });
}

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
