import { html, safeHtml } from './markup.ts';
import { createModal, type Modal } from './modal.ts';
import { inMarkup, type Phrase } from './phrases.ts';
import { toast } from './toast.ts';

export interface Question {
  title?: string;
  message?: Phrase;
  confirmText?: string;
  /** Draws the confirming button as one that destroys something. */
  danger?: boolean;
}

export type OpenQuestion = (markup: string, options: { small: boolean; onClose: () => void }) => Modal;

/** True only when the person pressed the confirming button. `open` is for a dialog that belongs to somebody. */
export function confirm(
  { title = 'Are you sure?', message = '', confirmText = 'Delete', danger = true }: Question = {},
  open: OpenQuestion = createModal,
): Promise<boolean> {
  const markup = html`<div class="dialog">
    <h3>${title}</h3>
    ${safeHtml(message && html`<p class="question">${typeof message === 'string' ? message : inMarkup(message)}</p>`)}
    <div class="dialog__actions">
      <button type="button" class="btn btn--ghost" data-c="0">Cancel</button>
      <button type="button" class="btn ${danger ? 'btn--danger' : 'btn--primary'}" data-c="1">${confirmText}</button>
    </div>
  </div>`;
  // The Return key alone must not confirm something that destroys.
  return ask(markup, { focus: danger ? '[data-c="0"]' : '[data-c="1"]', otherwise: false, answer: () => true }, open);
}

export interface ReasonWords {
  /** What it is about. */
  message?: string;
  label?: string;
  hint?: string;
  confirmText?: string;
  max?: number;
}

/** The reason that the person typed, or null. */
export function reasonPrompt(
  title: string,
  {
    message = '',
    label = 'Reason for reversal',
    hint = 'Why is this being reversed?',
    confirmText = 'Reverse',
    max = 1000,
  }: ReasonWords = {},
): Promise<string | null> {
  const markup = html`<div class="dialog" data-no-draft>
    <h3>${title}</h3>
    ${safeHtml(message && html`<p class="question" data-no-i18n>${message}</p>`)}
    <label class="f">
      <span>${label}</span>
      <textarea rows="3" required maxlength="${max}" placeholder="${hint}"></textarea>
    </label>
    <div class="dialog__actions">
      <button type="button" class="btn btn--ghost" data-c="0">Cancel</button>
      <button type="button" class="btn btn--danger" data-c="1">${confirmText}</button>
    </div>
  </div>`;
  return ask<string | null>(markup, {
    focus: 'textarea',
    otherwise: null,
    answer(dialog) {
      const field = dialog.querySelector('textarea');
      const reason = field?.value.trim();
      if (reason) return reason;
      toast('A reason is required', 'warn');
      field?.focus();
      return undefined;
    },
  });
}

interface Asking<Answer> {
  /** The selector of the control that has the focus at first. */
  focus: string;
  /** The answer of everybody who closes the dialog in another way. */
  otherwise: Answer;
  /** What the confirming button answers; nothing while the dialog has to stay. */
  answer(dialog: HTMLElement): Answer | undefined;
}

function ask<Answer>(
  markup: string,
  { focus, otherwise, answer }: Asking<Answer>,
  open: OpenQuestion = createModal,
): Promise<Answer> {
  return new Promise((resolve) => {
    const { el, close } = open(markup, { small: true, onClose: () => resolve(otherwise) });
    describe(el);
    el.addEventListener('click', ({ target }) => {
      const choice = target instanceof Element && target.closest<HTMLElement>('[data-c]')?.dataset.c;
      if (!choice) return;
      const given = choice === '1' ? answer(el) : otherwise;
      if (given === undefined) return;
      resolve(given);
      close();
    });
    el.querySelector<HTMLElement>(focus)?.focus();
  });
}

/** Lets a screen reader read the message together with the title. */
function describe(dialog: HTMLElement): void {
  const [heading, message] = dialog.querySelectorAll('.dialog > :is(h3, p)');
  if (!heading || !message) return;
  message.id = `${heading.id}-message`;
  dialog.querySelector('[role="dialog"]')?.setAttribute('aria-describedby', message.id);
}
