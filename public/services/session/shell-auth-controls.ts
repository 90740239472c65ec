import { describe } from '../../core/described-by.ts';
import { publish } from '../../shared/publish.ts';

/** Makes the forms of the account work by keyboard alone, and ties their refusals to the fields. */
export interface AuthControls {
  /** Gives back what undoes it. A root that has it already is left as it is. */
  install(root: HTMLElement): () => void;
}

declare global {
  var DodevaVhellAuthControls: AuthControls | undefined;
}

/** Where a form says what is wrong, and the fields that it may mean. */
const REFUSALS = {
  inErr: '#inEmail, #inPass, #inCode',
  upErr: '#uName, #uEmail, #uPhone, #uPass, #uPass2, #uBiz',
  fgWarn: '#fgEmail, #fgCode, #fgPass',
  mfaWarn: '#mfaCode, #mfaOffCode',
  pinErr: '#pinIn, #pinIn2',
};

/** Enter in these fields presses that button. */
const ENTER: readonly (readonly [fields: string, button: string])[] = [
  ['#inEmail, #inPass, #inCode', '#btnSignIn'],
  ['#up1 input', '#up1 [data-step="2"]'],
  ['#up2 input', '#up2 [data-step="3"]'],
  ['#fgEmail, #fgCode, #fgPass', '#fgGo'],
  ['#mfaCode, #mfaOffCode', '#mfaGo'],
];

export function createAuthControls(): AuthControls {
  const installed = new WeakMap<HTMLElement, () => void>();

  function pressByEnter(event: KeyboardEvent): void {
    const { key, target, currentTarget: root } = event;
    if (key !== 'Enter' || event.defaultPrevented || event.isComposing) return;
    if (!(target instanceof Element) || !(root instanceof Element)) return;
    const [, button] = ENTER.find(([fields]) => target.matches(fields)) ?? [];
    if (!button) return;
    event.preventDefault();
    // A disabled button takes no click.
    root.querySelector<HTMLButtonElement>(button)?.click();
  }

  return {
    install(root) {
      const earlier = installed.get(root);
      if (earlier) return earlier;
      for (const [id, fields] of Object.entries(REFUSALS)) {
        const host = root.querySelector(`#${id}`);
        host?.setAttribute('role', 'alert');
        host?.setAttribute('aria-atomic', 'true');
        for (const field of root.querySelectorAll(fields)) describe(field, id);
      }
      root.addEventListener('keydown', pressByEnter);
      const dispose = () => {
        root.removeEventListener('keydown', pressByEnter);
        installed.delete(root);
      };
      installed.set(root, dispose);
      return dispose;
    },
  };
}

export const installAuthControls = () => publish('DodevaVhellAuthControls', createAuthControls());
