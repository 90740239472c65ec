import type { Page } from '../../components/page.ts';
import { busy } from '../../core/busy-button.ts';
import { part } from '../../core/part.ts';
import { showWrongField } from '../../core/wrong-field.ts';
import { reasonOf } from '../../shared/reason-of.ts';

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
      page.toast(reasonOf(error), 'error');
      showWrongField(form, error);
    } finally {
      isSaving = false;
      release();
    }
  });
}
