/*
 * Leads a text of one or more instructions through interpretation, one instruction at a time. The
 * current group sits in one closure variable: `take` replaces it, hooks up its continuation and
 * redraws, while the picker and the returned methods read it. The desk calls `next` with the text
 * and gets back either the selected instruction or a refusal, then reports the outcome through
 * `prepared` or `answered`. Beside this run three buttons that keep, restore or discard a stored
 * copy of the group.
 */
import { element } from '../../core/element.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { installInstructionContinuation } from './continue-instructions.ts';
import {
  accountingInstructionGroup,
  discardInstructions,
  type InstructionGroup,
  type InstructionStep,
  instructionDependencyQuestion,
  isSavedStep,
  keepInstructions,
  keptInstructions,
  rememberInstructionNavigation,
  rememberInstructionReview,
  restoreInstructionSnapshot,
  selectRemaining,
  takeUpAgain,
  verifyInstructions,
} from './instruction-group.ts';
import type { InstructionDesk, InstructionPlan } from './review-desk.ts';

/** Leads through the instructions of a text, and lets the person find them again after a reload. */
export function instructionPlan(desk: InstructionDesk): InstructionPlan {
  const { host: picker, foot } = desk;
  const [note, recovery] = [element('p', { class: 'muted' }), element('div', { class: 'toolbar' })];
  tell(note, SEPARATE);
  foot.append(note, recovery);
  // Stays null until `next`, the keep button or the restore button calls `take`, so everything
  // that reads it has to allow for null.
  let group: InstructionGroup | null = null;

  function take(next: InstructionGroup): InstructionGroup {
    group = next;
    installInstructionContinuation(next, desk.reopen);
    draw();
    return next;
  }

  function draw(): void {
    // No group and a group of one part are treated alike: the note is hidden and the picker
    // emptied.
    const isOne = !group || group.parts.length < 2;
    note.hidden = isOne;
    picker.innerHTML = isOne || !group ? '' : stepsMarkup(group);
    // Comes after the markup is replaced, because the new select has to get the desk's present
    // enabled or disabled state.
    desk.setControls();
  }

  /** What the person does with the plan goes on also when it can't be kept. */
  const kept = (keeping: Promise<unknown>) =>
    keeping.catch((error) => warn('Instructions were not saved for reload: {reason}', error));

  // Storage can fail after the dialog has gone; the failure is then dropped.
  function warn(sentence: string, error: unknown): void {
    if (desk.active()) desk.fail(new Error(say([sentence, { reason: reasonOf(error) }])));
  }

  // Listens on the host, not on the select: `draw` replaces the select, and the change event
  // bubbles up from whichever one is there.
  picker.addEventListener('change', ({ target }) => {
    if (!group || !(target instanceof HTMLSelectElement)) return;
    group.selected = Number(target.value);
    // Not awaited, so the switch doesn't wait for storage. Without `recoveryEnabled` a mere
    // selection stores nothing.
    if (group.recoveryEnabled) void kept(keepInstructions(group));
    // The review on the screen belongs to the instruction selected before.
    desk.clear();
    draw();
    // `draw` has thrown away the select that had the focus, so keyboard users would lose their
    // place without this.
    picker.querySelector('select')?.focus();
  });

  // `run` returns the phrase to show on success, or undefined to end without a word. What it
  // throws goes to `desk.work`.
  const button = (label: string, said: Phrase, run: () => Promise<Phrase | undefined>) => {
    const made = element('button', { type: 'button', class: 'btn btn--ghost' });
    tell(made, label);
    made.addEventListener('click', () =>
      desk.work(said, async () => {
        const done = await run();
        if (!done || !desk.active()) return;
        desk.say(done);
        draw();
      }),
    );
    return made;
  };

  // Checks the snapshot before anything on the desk changes: if `verifyInstructions` rejects, the
  // present text and group stay. `desk.active()` is asked after each wait, since the dialog may
  // close meanwhile.
  const restore = button('Restore saved instructions', 'Restoring the saved instructions…', async () => {
    const snapshot = await keptInstructions();
    if (snapshot === undefined || !desk.active()) return;
    const restored = restoreInstructionSnapshot(snapshot);
    restored.recoveryEnabled = true;
    await verifyInstructions(restored);
    if (!desk.active()) return;
    selectRemaining(restored.original);
    desk.write(restored.original);
    take(restored);
    return RESTORED;
  });
  const discard = button('Discard saved instructions', 'Discarding the saved instructions…', async () => {
    await discardInstructions();
    // Otherwise the next change in the picker would store the discarded group again.
    if (group) group.recoveryEnabled = false;
    // Reached only once the discarding has succeeded; after a failure both buttons remain for
    // another try.
    restore.remove();
    discard.remove();
    return DISCARDED;
  });
  const keep = button('Keep instructions for reload', 'Keeping the instructions…', async () => {
    // Groups the text as it stands now and shows it before storing. The flag follows the storing,
    // so after a failure the group is still shown but later selections aren't stored.
    const shown = take(accountingInstructionGroup(desk.text()));
    await keepInstructions(shown);
    shown.recoveryEnabled = true;
    return KEPT;
  });
  recovery.append(keep);
  // The lookup runs beside the rest of the setup. Restore and discard appear only if it finds a
  // snapshot while the dialog is active; `setControls` then covers the late buttons.
  keptInstructions().then(
    (snapshot) => {
      if (snapshot === undefined || !desk.active()) return;
      recovery.append(restore, discard);
      desk.setControls();
    },
    (error) => warn('Saved instruction recovery is unavailable: {reason}', error),
  );
  draw();
  selectRemaining(desk.text());

  return {
    async next(text) {
      const shown = take(accountingInstructionGroup(text));
      // Read before the wait below, so that the step checked and the part returned are the same
      // one.
      const index = shown.selected;
      if (shown.parts.length > 1) {
        // The step is read again after this wait, because its progress decides the refusal. The
        // redraw shows the state it has by then.
        if (!isDone(shown.steps[index])) await takeUpAgain(shown, index);
        draw();
        const refusal = refusalOf(shown.steps[index]);
        if (refusal) return { refusal };
      }
      // Asked for a single instruction too, and last, so a refusal over the step's own progress
      // comes first.
      const question = instructionDependencyQuestion(shown, index);
      return question ? { refusal: question } : { instruction: shown.parts[index] ?? text };
    },
    hasSeveral: () => (group?.parts.length ?? 0) > 1,
    // Takes away only the markup. The group stays until `take` replaces it.
    rewritten: () => picker.replaceChildren(),
    prepared(review) {
      if (group) void kept(rememberInstructionReview(group, group.selected, review));
      draw();
    },
    // A report or ledger leaves no review to remember, only that the person went there.
    answered() {
      if (group) void kept(rememberInstructionNavigation(group, group.selected));
    },
  };
}

/**
 * A missing step counts as done, so `takeUpAgain` is never called for it; `refusalOf` lets it pass
 * as well.
 */
const isDone = (step: InstructionStep | undefined) => !step || isSavedStep(step) || step.progress === 'shown';

/**
 * The order matters: a saved step gets its own sentence before progress is looked at, and what is
 * neither open, saved nor shown counts as uncertain.
 */
function refusalOf(step: InstructionStep | undefined): string | undefined {
  if (!step || step.progress === 'open') return undefined;
  if (isSavedStep(step)) {
    return 'This instruction already has a saved response. Check the saved record. Start a new instruction to intentionally record another action.';
  }
  return step.progress === 'shown'
    ? 'This workspace was already requested. Check its current data or start a new instruction.'
    : 'It isn’t known whether this was saved before. Look before you enter it again.';
}

const SEPARATE = 'Each of these is saved by itself. Look at the first before you go on with what depends on it.';
const KEPT = 'Kept on this device for a day, for you alone. Nothing is saved in the books by that.';
const RESTORED =
  'Instructions restored. Saved responses were checked with the server; each remaining action still needs a fresh review and confirmation.';
const DISCARDED = 'Saved instructions discarded. Posted records and pending submissions are unchanged.';

function stepsMarkup({ parts, steps, selected }: InstructionGroup): string {
  // Values count from 0 and labels from 1: the option with value 1 reads "Instruction 2". The
  // change listener turns the value back into an index.
  const choices = steps.map(({ state }, index) => {
    const chosen = safeHtml(index === selected ? 'selected' : '');
    const text = say(['Instruction {number} · {state}', { number: index + 1, state: say(state) }]);
    return html`<option value="${index}" ${chosen}>${text}</option>`;
  });
  return html`<label class="f">${inMarkup('Instruction to review')}<select data-instruction>${safeHtml(choices.join(''))}</select></label>
    <p dir="auto" data-no-i18n>${parts[selected]}</p>`;
}
