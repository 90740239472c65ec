/*
 * Builds a modal with one card for each stored request whose outcome is unknown, where a person
 * can ask the server about it or discard it. Both buttons pass through one runner, which locks
 * them, awaits the action and reads its result: a text ends the card, undefined leaves it as it
 * was, and a thrown error goes through the shared failure handling. Asking reconciles first, then
 * wants consent, then sends the stored request; discarding wants consent first. After most waits
 * the dialog handle is consulted again, because the dialog may have gone meanwhile.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { element } from '../../core/element.ts';
import { fmt } from '../../core/fmt.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import type { Platform } from '../../platform/platform.ts';
import { settleFailure } from '../../shared/api-error.ts';
import { send } from '../../shared/events.ts';
import type { OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { agrees } from '../dialogs/ask-above.ts';
import { type OwnedDialog, openOwnedDialog } from '../dialogs/owned-dialog.ts';
import { releaseRequest } from '../live-sale-review.ts';
import type { SubmissionIntent } from '../recovery/submission-intents.ts';
import { mayBeSentAgain, type ServerReadOptions, type SubmissionRecovery } from '../submission-recovery.ts';
import { askedOfCount } from './count-question.ts';
import { summaryOf } from './pending-submissions-summary.ts';

/** How the dialog reaches the server. */
export interface RecoveryTransport {
  get(path: string, options: ServerReadOptions & { signal: AbortSignal }): Promise<unknown>;
  /** Sends a stored request again by way of the recovery, and gives its proven answer. */
  send(path: string, body: unknown, headers: Readonly<Record<string, string>>, method: string): Promise<unknown>;
}

export interface PendingSubmissions {
  readonly platform: Platform;
  readonly recovery: SubmissionRecovery;
  readonly transport: RecoveryTransport;
  /**
   * The cards are built once from this list, so a request stored later doesn't appear in a dialog
   * that is already open.
   */
  readonly intents: readonly SubmissionIntent[];
  readonly owner: OwnerSnapshot;
  /** The button that has the focus again afterwards. */
  readonly invoker: HTMLElement;
}

/** Lists the requests of uncertain outcome, each to be cleared up with the server or discarded on this device. */
export function openPendingSubmissions(pending: PendingSubmissions): HTMLDialogElement {
  const { platform, intents, owner, invoker } = pending;
  // A fresh id for each opening, so that aria-labelledby can't point to the heading of another
  // dialog.
  const title = `recovery-${platform.random.uuid()}`;
  const close = element('button', { type: 'button', class: 'btn' }, 'Close');
  const list = element('div', { class: 'dialog' });
  const dialog = element(
    'dialog',
    { class: 'zarlen-search-record overlay__panel confirmation', 'aria-labelledby': title },
    element(
      'div',
      { class: 'dialog' },
      element('h2', { id: title }, 'Pending submissions'),
      element(
        'p',
        {},
        'The server gave no answer to these, so they may be saved already. Ask the server now: nothing is saved twice.',
      ),
      list,
      element('div', { class: 'dialog__actions' }, close),
    ),
  );
  // Has to come before the cards are built: each of them needs this handle for its liveness
  // checks, its abort signal and its questions.
  const shown = openOwnedDialog(platform.page, dialog, { owner, invoker });
  list.append(...intents.map((intent) => intentCard(intent, pending, shown, close)));
  close.addEventListener('click', shown.close);
  close.focus();
  return dialog;
}

function intentCard(
  intent: SubmissionIntent,
  { platform, recovery, transport }: PendingSubmissions,
  dialog: OwnedDialog,
  close: HTMLElement,
): HTMLElement {
  const status = element('p', { role: 'status' });
  const check = element('button', { type: 'button', class: 'btn btn--primary' }, 'Ask the server');
  const discard = element('button', { type: 'button', class: 'btn' }, 'Discard after checking records');
  const actions = element('div', { class: 'toolbar' }, check, discard);

  // Ends the card for good. The pressed button leaves the page together with the toolbar, so the
  // focus has to go to Close.
  function settle(outcome: string): void {
    status.textContent = outcome;
    actions.remove();
    close.focus();
  }

  /** Among the changes made offline, the same request can be sent again without harm. */
  const settleOffline = (refusal?: string) =>
    globalThis.ZarlenOfflineCommands?.settledElsewhere(intent, refusal).catch((error) =>
      console.warn('[recovery]', error),
    );

  /** Runs one action of this row at a time. What comes to its end after the dialog has gone shows nothing. */
  async function run(pressed: HTMLElement, action: () => Promise<string | undefined>): Promise<void> {
    if (!dialog.isCurrent()) return;
    // Both go off together, so that the same request can't be asked about and discarded at once.
    check.disabled = true;
    discard.disabled = true;
    try {
      const outcome = await action();
      // No outcome means that the person declined or the dialog went, so the request is still
      // pending and its offline copy stays. With an outcome the copy is settled even if the dialog
      // has gone, since only the drawing depends on the dialog.
      if (outcome) await settleOffline();
      if (outcome && dialog.isCurrent()) settle(outcome);
    } catch (error) {
      const message = reasonOf(error);
      const end = settleFailure(error, true);
      // A held request is still open, so its offline copy stays untouched. The message is handed
      // on only for a refusal; other ends settle the copy without one.
      if (end !== 'held') await settleOffline(end === 'refused' ? message : undefined);
      if (!dialog.isCurrent()) return;
      // The form is released only after a refusal, because && stops before the call otherwise. The
      // result then decides whether this card has to offer the answers itself.
      const isInForm = end === 'refused' && releaseRequest(platform.page, intent, { isSaved: false });
      // A held request keeps its buttons for another try. In the other cases settle takes the
      // toolbar away, and offerAnswers may bring it back with new buttons.
      if (end === 'held') status.textContent = message;
      else settle(message);
      // A form that still stands asks by itself.
      if (end === 'refused' && !isInForm && isRecord(error) && error.code === 'COUNTED_SINCE') offerAnswers(error.body);
    } finally {
      check.disabled = false;
      discard.disabled = false;
      // A disabled button loses the focus.
      focusIfLost(pressed);
    }
  }

  // The signal stands after the spread, so the dialog's own signal wins over one in the options.
  const ask = (path: string, options: ServerReadOptions) => transport.get(path, { ...options, signal: dialog.signal });

  async function recover(): Promise<string | undefined> {
    status.textContent = 'Checking server status…';
    const outcome = await recovery.reconcileSubmission(intent, ask);
    const submission = 'submission' in outcome ? outcome.submission : undefined;
    const isMissing = 'missing' in outcome || submission?.state === 'missing';
    // A completed submission passes, and so does a missing one that may be sent again. A missing
    // one that may not, or one in another state, stops here before anything is sent. An outcome
    // without a submission isn't held up by this check.
    if (submission && submission.state !== 'completed' && !(isMissing && mayBeSentAgain(intent))) {
      throw new Error(
        'Server outcome is unconfirmed. Keep this intent for authorized reconciliation; no new posting was sent.',
      );
    }
    // What the server has saved or refused already isn't sent again: nobody should read that it is still to be saved.
    const isAnswered = submission?.state === 'completed';
    // Whether the server has answered already changes only the words here. Agreement leads to the
    // same send below in both cases.
    const agreed = await agrees(dialog, {
      title: isMissing ? 'No saved result was found.' : 'The server record was found.',
      question: isAnswered ? 'See what became of it? Nothing is saved again.' : 'Save it now, just as you entered it?',
      yes: element(
        'button',
        { class: 'btn btn--primary', value: 'yes' },
        isAnswered ? 'See the outcome' : 'Save it now',
      ),
    });
    // Takes away the checking message, which would otherwise stand on after a refusal to go on.
    if (dialog.isCurrent()) status.textContent = '';
    if (!agreed || !dialog.isCurrent()) return undefined;
    // Path, body, headers and method go out exactly as they were stored, along with any
    // Idempotency-Key among the headers, so this is a repeat and not a new request.
    const answer = await transport.send(intent.path, intent.body, intent.headers, intent.method);
    send(platform.page, 'zarlen:request-recovered');
    return isRecord(answer) && answer.replayed === true ? 'Confirmed existing result; no new posting.' : 'Saved.';
  }

  /** Only the person knows what a stock count had seen of it. With the answer it is another request. */
  function offerAnswers(asked: unknown): void {
    const answers = askedOfCount(asked).answers.map(({ keeps, text }) => {
      const answer = element('button', { type: 'button', class: 'btn' });
      answer.innerHTML = text.markup;
      // Spreading false adds nothing, so a body that isn't a record leaves just keeps_count. It
      // comes last and replaces a value stored under that name.
      const body = { ...(isRecord(intent.body) && intent.body), keeps_count: keeps };
      // The changed body needs a key of its own. The key is made when the button is drawn and not
      // when it is pressed, so a second press of the same answer repeats the same request.
      const headers = { ...intent.headers, 'Idempotency-Key': `recovery-${platform.random.uuid()}` };
      answer.addEventListener('click', () =>
        run(answer, async () => {
          await transport.send(intent.path, body, headers, intent.method);
          send(platform.page, 'zarlen:request-recovered');
          return 'Saved.';
        }),
      );
      return answer;
    });
    // By now settle has taken the toolbar out of the card. It gets the answer buttons in place of
    // the old two and is put back below the status line.
    actions.replaceChildren(...answers);
    status.after(actions);
    answers[0]?.focus();
  }

  async function discardHere(): Promise<string | undefined> {
    const agreed = await agrees(dialog, {
      title: 'Discard this pending request on this device?',
      question: 'Check the saved records first: if it was saved, it stays saved; if it was not, nothing is sent.',
      yes: element('button', { class: 'btn btn--danger', value: 'yes' }, 'Discard'),
    });
    if (!agreed || !dialog.isCurrent()) return undefined;
    // It may still be on its way, and would be saved beside what is entered in its place.
    const isGivenUp = await recovery.giveUpSubmission(intent, ask);
    // If the request couldn't be given up, it is sent as stored to get its answer, and the local
    // copy isn't cleared here. A failure in either step goes to the catch in run, before the form
    // is released.
    if (!isGivenUp) await transport.send(intent.path, intent.body, intent.headers, intent.method);
    else await recovery.clearSubmission(intent.key, intent.digest);
    releaseRequest(platform.page, intent, { isSaved: !isGivenUp });
    // The button in the top bar counts again on 'zarlen:recovery-changed'.
    if (dialog.isCurrent()) send(platform.page, isGivenUp ? 'zarlen:recovery-changed' : 'zarlen:request-recovered');
    return isGivenUp
      ? 'Discarded on this device. No request was sent.'
      : 'This is in the books already. Do not enter it again.';
  }

  check.addEventListener('click', () => run(check, recover));
  discard.addEventListener('click', () => run(discard, discardHere));
  return element(
    'section',
    { class: 'card' },
    element('h3', {}, ...summaryLine(intent)),
    element(
      'details',
      {},
      element('summary', {}, 'Original request details'),
      element('pre', { class: 'request-text' }, detailsOf(intent)),
    ),
    status,
    actions,
  );
}

/** Words are marked for translation; figures, ids and times keep their own direction. */
function summaryLine(intent: SubmissionIntent): (Node | string)[] {
  // The stored time is formatted before the summary is made. Parts are parted by a dot and their
  // pieces by a space: [Sale] and [2, items] become "Sale · 2 items", with the 2 in a bdi element
  // and the words in spans.
  const created = fmt.moment(intent.created);
  return summaryOf({ ...intent, created }).flatMap((part, at) => [
    ...(at > 0 ? [' · '] : []),
    ...part.flatMap(({ text, isWord }, place) => [
      ...(place > 0 ? [' '] : []),
      isWord ? element('span', { 'data-i18n': text }, text) : element('bdi', { class: 'nowrap' }, text),
    ]),
  ]);
}

/**
 * Shows the time as stored, unlike the summary line. JSON.stringify gives undefined for an absent
 * body, hence the empty text.
 */
const detailsOf = ({ method, path, created, body }: SubmissionIntent) =>
  `${method} ${path} · ${created}\nOriginal reviewed request:\n${JSON.stringify(body, null, 2) ?? ''}`;
