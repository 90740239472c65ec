import { createModal } from '../core/modal.ts';
import { confirm, type Question } from '../core/questions.ts';
import { ownedViewModal } from './view-workflow.ts';

/**
 * The last question before anything is sent. True only when the person pressed the confirming button while their form
 * was still theirs.
 */
export async function confirmReviewedAction(
  active: () => boolean,
  { confirmText = 'Confirm', danger = false, ...question }: Question,
): Promise<boolean> {
  const confirmed = await confirm({ ...question, confirmText, danger }, (markup, { small, onClose }) =>
    ownedViewModal(
      active,
      window,
      (content, owned) =>
        createModal(content, {
          small,
          onClose() {
            owned.onClose();
            onClose();
          },
        }),
      markup,
    ),
  );
  return confirmed && active();
}
