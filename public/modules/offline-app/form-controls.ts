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
