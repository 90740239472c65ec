/*
 * Puts a yes-or-no question above an open dialog and takes it back when that dialog ends; whatever
 * closes it other than the "yes" button counts as no.
 */
import { answerOf } from '../../core/answer-of.ts';
import { element } from '../../core/element.ts';
import type { OwnedDialog } from './owned-dialog.ts';

/** Asks above the dialog, and no longer than it stands. */
export async function agrees(
  { signal }: OwnedDialog,
  { title, question, yes }: { title: string; question: string; yes: HTMLElement },
): Promise<boolean> {
  // A signal that has already aborted fires no event, so the question would outlive its dialog.
  if (signal.aborted) return false;
  const dialog = element(
    'dialog',
    { role: 'alertdialog', 'aria-labelledby': 'recoveryQuestion', 'aria-describedby': 'recoveryQuestionText' },
    element(
      'form',
      { class: 'dialog', method: 'dialog' },
      element('h2', { id: 'recoveryQuestion' }, title),
      element('p', { id: 'recoveryQuestionText' }, question),
      element(
        'div',
        { class: 'dialog__actions' },
        element('button', { class: 'btn', value: '', autofocus: '' }, 'Cancel'),
        yes,
      ),
    ),
  );
  // Closing without a value leaves the answer empty, which is a no.
  const giveUp = () => dialog.close();
  signal.addEventListener('abort', giveUp, { once: true });
  const answer = await answerOf(dialog);
  signal.removeEventListener('abort', giveUp);
  // The button passed as `yes` must carry the value "yes".
  return answer === 'yes';
}
