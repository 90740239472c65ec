/*
 * Asks the person one question in a dialog and resolves to whether they agreed. The main button
 * and the caller's watcher both close the dialog with the same agreed value, and the other ways
 * out close it without one. One module-wide variable holds the dialog now open, so that the next
 * question can close it.
 */
import { answerOf } from '../../core/answer-of.ts';
import { element } from '../../core/element.ts';
import { closeOnClick } from '../../core/modal.ts';
import { STRINGS } from './permissions-texts.ts';

interface PermissionQuestion {
  title: string;
  body: string;
  note?: string;
  primary: string;
  /** Is given a way to answer for the person, and gives back what stops it. */
  watch?: (agree: () => void) => () => void;
}

const AGREED = 'agreed';
let open: HTMLDialogElement | undefined;

/** True only when the person pressed the main button. A new question takes the place of an open one. */
export async function askForPermission({ title, body, note, primary, watch }: PermissionQuestion): Promise<boolean> {
  open?.close();
  const notNow = element('button', { type: 'button', class: 'btn', 'data-perm': 'secondary' }, STRINGS.notNow);
  const agree = element(
    'button',
    { type: 'button', class: 'btn btn--primary', 'data-perm': 'primary', autofocus: '' },
    primary,
  );
  const dialog = element(
    'dialog',
    { class: 'perm-dialog', 'aria-labelledby': 'permDialogTitle', 'aria-describedby': 'permDialogBody' },
    element(
      'div',
      { class: 'dialog' },
      element('h2', { id: 'permDialogTitle' }, title),
      element('p', { id: 'permDialogBody' }, body),
      ...(note ? [element('p', { class: 'perm-dialog-note' }, note)] : []),
      element('div', { class: 'perm-dialog-actions' }, notNow, agree),
    ),
  );
  agree.addEventListener('click', () => dialog.close(AGREED));
  notNow.addEventListener('click', () => dialog.close());
  closeOnClick(dialog, () => dialog.close());
  // Tab goes back and forth between the two buttons. With only two stops, Shift+Tab needs no case
  // of its own.
  dialog.addEventListener('keydown', (event) => {
    if (event.key !== 'Tab') return;
    event.preventDefault();
    (document.activeElement === notNow ? agree : notNow).focus();
  });

  open = dialog;
  const stop = watch?.(() => dialog.close(AGREED));
  const answer = await answerOf(dialog);
  stop?.();
  // A newer question may have stored its own dialog here by now. Clearing it regardless would
  // leave that one out of reach of the question after it.
  if (open === dialog) open = undefined;
  return answer === AGREED;
}
