/*
 * Shows a dialog with a form around the given fields and settles one promise with what the caller
 * reads from them, or with null when it is closed without submitting.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { createModal } from '../../../core/modal.ts';
import { inMarkup } from '../../../core/phrases.ts';

export const CANCELLED = 'Import cancelled: nothing was saved';

/** Asks before a list comes in, and gives what `read` finds in the fields. Null when the person doesn't go on. */
export function askBeforeImport<Answer>(
  title: string,
  fields: string,
  read: (form: HTMLElement) => Answer,
  ready?: (form: HTMLElement) => void,
): Promise<Answer | null> {
  const markup = html`<form class="dialog">
    <h3>${inMarkup(title)}</h3>
    ${safeHtml(fields)}
    <div class="dialog__actions">
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Cancel')}</button>
      <button class="btn btn--primary" type="submit">${inMarkup('Continue')}</button>
    </div>
  </form>`;
  return new Promise((resolve) => {
    const { el, close } = createModal(markup, { onClose: () => resolve(null) });
    ready?.(el);
    el.querySelector('form')?.addEventListener('submit', (event) => {
      event.preventDefault();
      // The answer is resolved before the dialog closes: closing may run `onClose`, whose null
      // would otherwise come first, and a promise keeps the first value it gets.
      resolve(read(el));
      close();
    });
    el.querySelector<HTMLElement>('[type="submit"]')?.focus();
  });
}
