import type { UKWords } from './workspace-words.ts';

export type FormControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement | HTMLButtonElement;

interface FormLock {
  readonly isLocked: boolean;
  /** An earlier change is unconfirmed. In some workspaces the buttons that save check that one instead. */
  readonly isPending: boolean;
}

/** Locks or frees all forms of a work area. A control that was disabled for a reason of its own stays so afterwards. */
export function lockForms(work: HTMLElement, words: UKWords, { isLocked, isPending }: FormLock): void {
  for (const control of work.querySelectorAll<FormControl>('form :is(input, select, textarea, button)')) {
    if (words.submitChecks && isSubmit(control)) relabel(control, isPending ? words.check : null);
    const checks = words.submitChecks && isPending && isSubmit(control);
    const own = control.getAttribute(words.lockMark);
    if (isLocked && !checks) {
      // What is disabled while it reads is free again afterwards.
      const isOff = control.disabled && !control.hasAttribute('aria-busy');
      if (own === null) control.setAttribute(words.lockMark, String(isOff));
      control.disabled = true;
    } else if (own !== null) {
      control.disabled = own === 'true';
      control.removeAttribute(words.lockMark);
    }
  }
}

export const isSubmit = (control: FormControl): control is HTMLButtonElement =>
  control instanceof HTMLButtonElement && control.type === 'submit';

/** Null gives a button its own words back. */
function relabel(button: HTMLButtonElement, label: string | null): void {
  const own = button.dataset.ukOriginalLabel;
  if (label !== null) {
    button.dataset.ukOriginalLabel = own ?? button.textContent;
    button.textContent = label;
  } else if (own !== undefined) {
    button.textContent = own;
    delete button.dataset.ukOriginalLabel;
  }
}
