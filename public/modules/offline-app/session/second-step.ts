import { personsPlace } from '../../../core/persons-place.ts';
import type { Shell } from '../context.ts';

/** How a form shows what is wrong, or what it waits for. */
export type ShowInForm = (message: string, asks?: 'asks') => void;

/** The code that a sign-in may ask for after the password. The sign-in card and the reconnect sheet share it. */
export interface SecondStepFunctions {
  /** Makes the question for the second step of a sign-in. It answers an empty text when the person gave up. */
  askCodeIn(
    row: HTMLElement,
    input: HTMLInputElement,
    show: ShowInForm,
    button: HTMLButtonElement,
    label: string,
  ): (problem: string) => Promise<string>;
  /** False when no sign-in waits for the code of that field. */
  sendCode(input: HTMLInputElement, button: HTMLButtonElement, show: ShowInForm): boolean;
  abandonCode(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends SecondStepFunctions {}
}

export const ENTER_CODE = 'Enter the 6-digit code from your authenticator app.';

interface CodeWait {
  row: HTMLElement;
  input: HTMLInputElement;
  answer(code: string): void;
}

export function installSecondStep({ $$, platform }: Shell): SecondStepFunctions {
  /** The form that waits for a code. A page has one: a form that asks takes it from the other. */
  let waiting: CodeWait | null = null;

  function abandonCode(): void {
    const given = waiting;
    waiting = null;
    given?.row.classList.add('hide');
    given?.answer('');
  }

  // Another person or password has another code.
  for (const field of $$('#inEmail, #inPass, #rcEmail, #rcPass')) field.addEventListener('input', abandonCode);

  return {
    askCodeIn: (row, input, show, button, label) => (problem) => {
      abandonCode();
      row.classList.remove('hide');
      input.value = '';
      if (problem) show(problem);
      else show(ENTER_CODE, 'asks');
      button.disabled = false;
      button.textContent = label;
      const place = personsPlace();
      platform.timers.after(0, () => place.leadTo(input));
      return new Promise((answer) => {
        waiting = { row, input, answer };
      });
    },

    sendCode(input, button, show) {
      if (waiting?.input !== input) return false;
      const code = input.value.trim();
      if (!code) {
        show(ENTER_CODE, 'asks');
        return true;
      }
      const { answer } = waiting;
      waiting = null;
      button.disabled = true;
      button.textContent = 'Checking…';
      show('');
      answer(code);
      return true;
    },

    abandonCode,
  };
}
