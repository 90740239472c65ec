import { type Phrase, tell } from '../../../core/phrases.ts';
import { MIN_PIN } from '../../../shared/book-lock.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

export type GateForm = 'unlock' | 'set' | 'offer' | 'error' | 'unreadable';

/** What the main button does. It acts on its own mode, which may have moved on since the form was shown. */
export type MainMode = 'unlock' | 'set' | 'retry' | 'discard' | 'discard-now';

/** The sheet in front of the book, in one of its forms. */
export interface PinForm {
  show(form: GateForm, detail?: string): void;
  close(): void;
  isShown(): boolean;
  refuse(message: string): void;
  /** Gives the main button another mode and text. */
  label(mode: MainMode, text: string): void;
  /** How often it has been shown: whoever waits finds out that it shows something else by now. */
  timesShown(): number;
}

interface Gate {
  title: string;
  /** How often the PIN is asked for. */
  fields: 0 | 1 | 2;
  main: readonly [mode: MainMode, label: string];
  second: readonly [mode: 'out' | 'cancel', label: string];
}

const GATES: Readonly<Record<GateForm, Gate>> = {
  unlock: { title: 'Enter your PIN', fields: 1, main: ['unlock', 'Unlock'], second: ['out', 'Sign out'] },
  set: { title: 'Set a PIN for this device', fields: 2, main: ['set', 'Set PIN'], second: ['cancel', 'Cancel'] },
  offer: { title: 'Set a PIN for this device', fields: 2, main: ['set', 'Set PIN'], second: ['cancel', 'Not now'] },
  error: { title: 'The books cannot be opened', fields: 0, main: ['retry', 'Retry'], second: ['out', 'Sign out'] },
  unreadable: {
    title: 'This copy of the books cannot be opened',
    fields: 0,
    main: ['discard', 'Discard this copy and download again'],
    second: ['out', 'Sign out'],
  },
};

export function createPinForm(shell: Shell): PinForm {
  const { $, S } = shell;
  const { fill } = formControls(shell);
  const sheet = $('#pinSheet');
  const isShown = () => sheet?.classList.contains('on') ?? false;
  const refuse = (message: string) => shell.err('pinErr', message);
  let timesShown = 0;

  function leadOf(form: GateForm, detail: string): Phrase {
    if (form === 'offer') {
      const message =
        'Then your sales are safe on this phone, even without a connection. Choose {count} digits or more. Without a PIN, keep this page open until your sales are sent.';
      return [message, { count: MIN_PIN }];
    }
    if (form === 'set') {
      const message =
        'Anyone opening the books on this device will need it. Use at least {count} characters; a longer PIN is much harder to guess.';
      return [message, { count: MIN_PIN }];
    }
    if (form !== 'unlock') return detail;
    if (!S.tenant) return 'The books for this business are locked on this device.';
    return ['The books for {business} are locked on this device.', { business: S.tenant }];
  }

  function label(selector: string, [mode, text]: readonly [string, string]): void {
    const button = $(selector);
    if (!button) return;
    button.dataset.mode = mode;
    tell(button, text);
  }

  return {
    show(form, detail = '') {
      timesShown += 1;
      const { title, fields, main, second } = GATES[form];
      const isChange = form === 'set' && globalThis.ZarlenBookLock?.status().mode === 'pin';
      tell($('#pinTitle'), isChange ? 'Change PIN' : title);
      tell($('#pinSub'), leadOf(form, detail));
      $('#pinIn')
        ?.closest('.fld')
        ?.classList.toggle('hide', fields === 0);
      $('#pinAgainF')?.classList.toggle('hide', fields < 2);
      $('#pinForgot')?.classList.toggle('hide', form !== 'unlock');
      label('#pinGo', main);
      label('#pinOut', second);
      fill('#pinIn, #pinIn2', '');
      refuse('');
      // Whoever is asked to set a PIN may go without one, and close the sheet.
      sheet?.toggleAttribute('data-may-close', second[0] === 'cancel');
      shell.sheet('#pinSheet', true);
      // At once, for the next keys may wait already. Never taken from somebody who is typing there.
      if (!sheet?.contains(document.activeElement)) $(fields === 0 ? '#pinGo' : '#pinIn')?.focus();
    },
    close: () => shell.sheet('#pinSheet', false),
    isShown,
    refuse,
    label: (mode, text) => label('#pinGo', [mode, text]),
    timesShown: () => timesShown,
  };
}
