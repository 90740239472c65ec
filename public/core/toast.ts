import { html } from './markup.ts';
import { type Phrase, say } from './phrases.ts';

const SHOWN_MS = 3_200;
const FADE_MS = 300;
const LETTER_MS = 50;

/** How long a message stays: nobody reads a long one in the time of a short one. */
export const timeToRead = (message: string, least: number): number => Math.max(least, message.length * LETTER_MS);

/** "success", "error", "warn" and "info" have a colour of their own. */
export type ToastKind = 'success' | 'error' | 'warn' | 'info' | (string & {});

/** Says something for a moment, above everything else on the page. It blocks nothing and goes by itself. */
export function toast(phrase: Phrase, kind: ToastKind = 'success'): void {
  const message = say(phrase);
  const element = document.createElement('div');
  element.className = `toast toast--${kind}`;
  // Errors and warnings interrupt a screen reader; other messages wait for their turn.
  if (kind === 'error' || kind === 'warn') element.setAttribute('role', 'alert');
  element.innerHTML = html`<span class="toast__bar"></span><span>${message}</span>`;
  document.getElementById('toasts')?.append(element);
  requestAnimationFrame(() => element.classList.add('in'));
  setTimeout(
    () => {
      element.classList.remove('in');
      setTimeout(() => element.remove(), FADE_MS);
    },
    timeToRead(message, SHOWN_MS),
  );
}

/** Takes away a message that doesn't hold any more. */
export function withdrawToast(phrase: Phrase): void {
  const message = say(phrase);
  for (const shown of document.querySelectorAll('#toasts > .toast')) if (shown.textContent === message) shown.remove();
}
