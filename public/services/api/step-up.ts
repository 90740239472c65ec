import { isRecord } from '../../../packages/shared/record.ts';
import { answerOf } from '../../core/answer-of.ts';
import { element } from '../../core/element.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { PageTargets } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';

/** Sends the proof through the caller's own transport and fails with the server's error. */
export type StepUpPost = (path: string, body: { password: string; code?: string }) => Promise<unknown>;

/** Asks for the password again before something that can't be undone. The server remembers the proof, the page nothing. */
export interface StepUp {
  /** True once the server took the proof, false when the person cancelled. Never fails. `reason` says what it is for. */
  ask(post: StepUpPost, reason?: string): Promise<boolean>;
}

declare global {
  var DodevaVtepUp: StepUp | undefined;
}

const ROUTE = '/auth/step-up';
const CONFIRMED = 'confirmed';

export function createStepUp({ page }: Pick<Platform, 'page'>): StepUp {
  let open: Promise<boolean> | null = null;
  return {
    ask(post, reason = 'This cannot be undone. Enter your password to continue.') {
      open ??= confirmPassword(page, post, reason).finally(() => {
        open = null;
      });
      return open;
    },
  };
}

export const installStepUp = (platform: Platform) => publish('DodevaVtepUp', createStepUp(platform));

/**
 * For every transport: a request that the server refused until the password is proved is sent once more after the
 * proof. Any other failure is passed on, and so is what `again` answers.
 */
export async function repeatAfterStepUp<Answer>(
  failure: unknown,
  post: StepUpPost,
  again: () => Promise<Answer>,
): Promise<Answer> {
  const stepUp = globalThis.DodevaVtepUp;
  if (!stepUp || !(failure instanceof ApiError) || failure.code !== 'STEP_UP_REQUIRED') throw failure;
  if (await stepUp.ask(post)) return again();
  // The status stays that of a refusal: nothing was written, so no form may wait for an outcome.
  const { status } = failure;
  throw new ApiError('Not done: the password was not confirmed.', { code: 'STEP_UP_CANCELLED', status });
}

async function confirmPassword(page: PageTargets, post: StepUpPost, reason: string): Promise<boolean> {
  const password = element('input', { type: 'password', autocomplete: 'current-password', required: '' });
  const code = element('input', {
    autocomplete: 'one-time-code',
    autocapitalize: 'off',
    spellcheck: 'false',
    'data-no-voice': '',
  });
  const codeRow = element(
    'label',
    { class: 'f', hidden: '' },
    element('span', {}, 'Code from your authenticator app, or a recovery code'),
    code,
  );
  const problem = element('p', { class: 'confirmation__problem', role: 'alert' });
  const cancel = element('button', { class: 'btn', type: 'button', id: 'stepUpCancel' }, 'Cancel');
  const confirm = element('button', { class: 'btn btn--primary' }, 'Confirm');
  const form = element(
    'form',
    { class: 'dialog' },
    element('h2', { id: 'stepUpTitle' }, 'Confirm it is you'),
    element('p', {}, reason),
    element('label', { class: 'f' }, element('span', {}, 'Password'), password),
    codeRow,
    problem,
    element('div', { class: 'dialog__actions' }, cancel, confirm),
  );
  // A typed code is no draft that somebody could want to keep.
  const marks = { 'data-step-up': '', 'data-no-draft': '', 'aria-labelledby': 'stepUpTitle' };
  const dialog = element('dialog', marks, form);

  function askForCode(): void {
    codeRow.hidden = false;
    code.required = true;
    code.focus();
  }

  function tryAgain(refusal: Record<string, unknown>): void {
    const wrong = codeRow.hidden ? password : code;
    wrong.value = '';
    wrong.focus();
    if (refusal.code !== 'STEP_UP_FAILED') {
      problem.textContent = String(refusal.message || 'Could not confirm. Try again.');
    } else {
      problem.textContent = codeRow.hidden
        ? 'Incorrect password. Try again.'
        : 'The password or code was not accepted. Try again.';
    }
  }

  cancel.addEventListener('click', () => dialog.close());
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    confirm.disabled = true;
    problem.textContent = '';
    try {
      await post(ROUTE, { password: password.value, ...(!codeRow.hidden && { code: code.value }) });
      if (dialog.open) dialog.close(CONFIRMED);
    } catch (error) {
      const refusal = isRecord(error) ? error : {};
      confirm.disabled = false;
      if (!dialog.open) return;
      if (refusal.code === 'MFA_CODE_REQUIRED') askForCode();
      else tryAgain(refusal);
    }
  });
  // A typed password never outlives the session for which it was asked.
  const stop = onRelease(page, 'identity', () => dialog.close());
  const answer = await answerOf(dialog);
  stop();
  return answer === CONFIRMED;
}
