import { element } from '../../core/element.ts';
import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import { showWrongField } from '../../core/wrong-field.ts';
import { NEVER_ARRIVED } from '../submission-recovery.ts';
import type { HeldForm, HeldRecord, Saved } from './held-form.ts';
import type { ReviewedRequest } from './held-submission.ts';

/** What a held form says while no request is held. */
export interface Moment {
  readonly sentences: readonly (Phrase | undefined)[];
  readonly isFailure?: boolean | undefined;
  /** Something was wrong in the fields when they were read: that is said until they change. */
  readonly isInvalid?: boolean;
  /** Nothing more can be sent from here. */
  readonly isOver?: boolean | undefined;
}

/** What the person sees of a held form: whether its fields can be changed, what its button does, and what it says. */
export interface HeldFormView {
  /** Shows the form as its fields and its request are now. */
  draw(): void;
  moment(): Moment;
  /** Sets what the form says from the next drawing on; without a moment, what it said at first. */
  turnTo(moment?: Moment): void;
  /** Leaves only the way out. */
  finish(sentences: readonly Phrase[], isFailure?: boolean): void;
  /** The posting is saved: says so, or closes the dialog. */
  conclude(saved: Saved): void;
  /** Call it at the end of every press: it shows what became of it, and leads to the field that was wrong. */
  showEnd(isTold: boolean, problem: unknown): void;
  focusFirst(): void;
}

/** Everything in the dialog above its end. */
const PARTS = ':scope > :not(.dialog__actions)';
/** Said of a request that never arrived, when sending it again would end in the same way. */
const DISCARD_FIRST = 'The server doesn’t have this entry. Drop it under Pending submissions, then enter it again.';
/** How every sentence calls the list of requests without an answer. */
const PENDING = 'Pending submissions';

export function heldFormView<Request extends ReviewedRequest>(
  modal: Modal,
  active: () => boolean,
  record: HeldRecord<Request>,
  form: HeldForm<Request>,
): HeldFormView {
  const { texts } = form;
  const sheet = part<HTMLFormElement>(modal.el, 'form');
  const fields = part<HTMLFieldSetElement>(sheet, '[data-review-fields]');
  const status = part(sheet, '[data-review-status]');
  const button = part<HTMLButtonElement>(sheet, '[data-review-submit]');
  const leave = part<HTMLButtonElement>(sheet, '[data-close]');
  // The button of that list lies behind this dialog. The list itself opens above it.
  const pending = element('button', { type: 'button', class: 'btn', hidden: '' }, PENDING);
  pending.addEventListener('click', () => document.getElementById('pendingSubmissions')?.click());
  button.before(pending);
  const atFirst: Moment = { sentences: [texts.idle] };
  let moment = atFirst;

  function draw(): void {
    if (!active()) return;
    const { busy, intent } = record;
    const { isOver = false } = moment;
    fields.disabled = busy || isOver || intent !== null;
    const isComputed = form.preview?.(sheet) ?? true;
    // What was sent can be sent again, whatever its figures are by now.
    button.disabled = busy || isOver || !(isComputed || intent);
    // While it is sent for the first time, there is nothing to retry.
    button.textContent = intent && (intent.uncertain || !busy) ? texts.retry : texts.send;
    // Whoever leaves now is told that the submission still needs a result.
    sheet.toggleAttribute('data-submission-retained', intent !== null);
    if (intent && busy) show([texts.saving], false);
    else if (intent?.failure === NEVER_ARRIVED) show([DISCARD_FIRST], true);
    else if (intent) show([intent.failure && texts.failed, intent.failure, texts.held], true);
    else show(moment.sentences, moment.isFailure);
  }

  function show(sentences: readonly (Phrase | undefined)[], isFailure = false): void {
    // What follows a failure may be the failure itself: that nobody knows what became of it.
    const said = [...new Set(sentences)].filter((sentence): sentence is Phrase => Boolean(sentence));
    // A screen reader says it again whenever it is written.
    if (status.dataset.said === JSON.stringify(said)) return;
    status.dataset.said = JSON.stringify(said);
    status.setAttribute('role', isFailure ? 'alert' : 'status');
    tell(status, ...said);
    pending.hidden = !said.flat().some((text) => String(text).includes(PENDING));
  }

  function finish(sentences: readonly Phrase[], isFailure = false): void {
    moment = { sentences, isFailure, isOver: true };
    button.hidden = true;
    leave.textContent = 'Close';
    // On a small screen the head of a long form is out of sight.
    leave.classList.remove('btn--ghost');
    button.after(leave);
  }

  return {
    draw,
    moment: () => moment,
    turnTo(next = atFirst) {
      moment = next;
    },
    finish,
    conclude({ text = '', link, notice, after }) {
      finish([text]);
      // After a reversal only the result stays. With the question, it would look as if the document were still to be taken back.
      if (form.danger) for (const one of sheet.querySelectorAll<HTMLElement>(PARTS)) one.hidden = true;
      if (notice) toast(notice);
      if (!text) modal.close();
      if (link) {
        const open = element('a', { class: 'btn btn--ghost', href: link.href }, link.text);
        // The page below may be open at this very address. Then a link changes nothing, and only the dialog has to go.
        open.addEventListener('click', () => location.hash === link.href && modal.close());
        button.after(open);
      }
      if (after) leave.textContent = 'Done';
    },
    showEnd(isTold, problem) {
      draw();
      // Nothing of it is a draft any more, so closing the dialog asks nothing.
      if (moment.isOver) globalThis.ZarlenDismissal?.markClean(modal.el);
      if (isTold) status.scrollIntoView({ block: 'nearest' });
      if (problem) showWrongField(sheet, problem);
      // A button that was switched off meanwhile has lost the focus.
      focusIfLost(button.disabled ? leave : button);
    },
    focusFirst() {
      const first =
        fields.querySelector<HTMLElement>('[autofocus]') ??
        fields.querySelector<HTMLElement>(':is(input, select, textarea):enabled:not([readonly])');
      (fields.disabled || !first ? leave : first).focus();
    },
  };
}
