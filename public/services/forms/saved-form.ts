import { busy } from '../../core/busy-button.ts';
import { part } from '../../core/part.ts';
import { personsPlace } from '../../core/persons-place.ts';
import type { Phrase } from '../../core/phrases.ts';
import type { ToastKind } from '../../core/toast.ts';
import { showWrongField } from '../../core/wrong-field.ts';
import { gotNoAnswer } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** Nothing that is saved like this waits for the connection by itself. */
export const whyNotSaved = (error: unknown) =>
  gotNoAnswer(error)
    ? 'The server gave no answer, so this may not be saved. Save it again when you are online.'
    : reasonOf(error);

/** What was typed is saved once at a time, and stays when that fails. `save` says itself what it did. */
export function serveForm(
  place: { toast(phrase: Phrase, kind?: ToastKind): void },
  form: HTMLFormElement,
  save: (typed: FormData) => Promise<unknown>,
): void {
  let isSaving = false;
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    if (isSaving) return;
    isSaving = true;
    const from = personsPlace();
    const typed = new FormData(form);
    const release = busy(part<HTMLButtonElement>(form, '[type="submit"]'));
    try {
      await save(typed);
    } catch (error) {
      place.toast(whyNotSaved(error), 'error');
      showWrongField(form, error, from);
    } finally {
      isSaving = false;
      release();
    }
  });
}
