import { element } from '../../core/element.ts';
import type { DismissalOwner } from '../../shared/dismissal.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** The question before typed work, or a write without a result, is left. */
export interface LeaveQuestion {
  readonly about: Element;
  readonly atStake: AtStake;
  /** What happens when the person leaves; the latest wish counts. */
  leave: Leave;
  /** As "Keep editing". While an answer is being carried out, only `isForced` closes it. */
  close(isForced?: boolean): void;
}

export type Leave = (isDraftKept: boolean) => void;

/** `sending`: a write is on its way. `open`: nobody knows yet what became of one. `draft`: something was typed. */
export type AtStake = 'sending' | 'open' | 'draft';

interface Asked {
  about: Element;
  atStake: AtStake;
  owner: DismissalOwner | undefined;
  leave: Leave;
  onClose(): void;
}

const OPEN_RESULT = 'What you sent may be saved all the same. Don’t enter it again before you know.';
const DRAFT = 'What you entered isn’t saved yet.';
const KEPT_DRAFT = 'What you entered stays on this page until you close the app.';

export function askBeforeLeaving({ about, atStake, owner, leave, onClose }: Asked): LeaveQuestion {
  let isWorking = false;
  const isDraft = atStake === 'draft';
  const message = element(
    'p',
    { id: 'dismiss-message' },
    isDraft ? (owner?.retainDraft ? KEPT_DRAFT : DRAFT) : OPEN_RESULT,
  );
  const buttons = element(
    'div',
    { class: 'dismiss-actions' },
    button('Keep editing', () => question.close()),
  );
  const dialog = element(
    'dialog',
    {
      class: 'dismiss-guard',
      'data-dismiss-guard': '',
      'aria-labelledby': 'dismiss-title',
      'aria-describedby': 'dismiss-message',
    },
    element('h2', { id: 'dismiss-title' }, isDraft ? 'Leave this draft?' : 'Not known yet whether it is saved'),
    message,
    buttons,
  );

  const question: LeaveQuestion = {
    about,
    atStake,
    leave,
    close(isForced = false) {
      if (!dialog.isConnected || (isWorking && !isForced)) return;
      // Gives the focus back as well.
      dialog.close();
      dialog.remove();
      onClose();
    },
  };

  function button(text: string, press: () => void): HTMLButtonElement {
    const made = element('button', { class: 'btn', type: 'button' }, text);
    made.addEventListener('click', press);
    return made;
  }

  /** A button that leaves after the owner has done its part. */
  function wayOut(text: string, prepare?: () => unknown, isDraftKept = false): HTMLButtonElement {
    return button(text, async () => {
      if (isWorking) return;
      setWorking(true);
      try {
        await prepare?.();
      } catch (error) {
        message.textContent = reasonOf(error);
        message.setAttribute('role', 'alert');
        setWorking(false);
        return;
      }
      // The business or the person may have gone meanwhile, and the question with them.
      if (!dialog.isConnected) return;
      question.close(true);
      question.leave(isDraftKept);
    });
  }

  function setWorking(isOn: boolean): void {
    isWorking = isOn;
    dialog.ariaBusy = isOn ? 'true' : null;
    for (const one of buttons.querySelectorAll('button')) one.disabled = isOn;
  }

  if (atStake === 'open') buttons.append(wayOut('Leave and keep recovery'));
  if (isDraft) {
    if (owner?.retainDraft) buttons.append(wayOut('Leave and keep draft', () => owner.retainDraft?.(), true));
    if (owner?.saveDraft) buttons.append(wayOut('Save draft', () => owner.saveDraft?.()));
    if (owner?.canDiscard?.() !== false) buttons.append(wayOut('Discard', () => owner?.discard?.()));
  }
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault();
    question.close();
  });
  document.body.append(dialog);
  dialog.showModal();
  return question;
}
