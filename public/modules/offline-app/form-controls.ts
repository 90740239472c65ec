import type { ShellGround } from './context.ts';
import type { KernelFunctions } from './kernel.ts';

/** Reading and serving the controls of a form, in few words. */
export function formControls({ $, $$, tap }: Pick<ShellGround, '$' | '$$'> & Pick<KernelFunctions, 'tap'>) {
  return {
    /** The work gets the button, to show that it is busy. */
    onTap(selector: string, work: (button: HTMLButtonElement) => unknown): void {
      for (const button of $$<HTMLButtonElement>(selector)) {
        button.addEventListener('click', () => {
          tap();
          work(button);
        });
      }
    },

    typed: (selector: string) => $<HTMLInputElement | HTMLSelectElement>(selector)?.value ?? '',

    fill(selector: string, value: string): void {
      for (const field of $$<HTMLInputElement>(selector)) field.value = value;
    },

    /** Chooses the one with this value, of a group of which one is chosen. */
    choose(name: string, value: string): void {
      for (const radio of $$<HTMLInputElement>(`input[name="${name}"]`)) radio.checked = radio.value === value;
    },

    isTicked: (selector: string) => $(selector)?.classList.contains('on') ?? false,

    tick(selector: string, on: boolean): void {
      const box = $(selector);
      box?.classList.toggle('on', on);
      box?.setAttribute('aria-checked', String(on));
    },
  };
}

/** What browsers say of a lost line is for programmers. */
const LOST_LINE = /^(failed to fetch|networkerror|network error|load failed)/i;

/** The failure as a sentence for the person. */
export function reasonOf(error: unknown, otherwise: string): string {
  if (!(error instanceof Error) || !error.message) return otherwise;
  return error instanceof TypeError && LOST_LINE.test(error.message) ? 'The server did not answer.' : error.message;
}

export const codeOf = (error: unknown): unknown =>
  error instanceof Object && 'code' in error ? error.code : undefined;
