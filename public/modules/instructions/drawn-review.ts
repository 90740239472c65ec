/*
 * Draws a prepared review into the dialog: what was understood, a suggested entry, another
 * possible reading, the fields for editing and at most one action that leads on. `drawReview`
 * works on a copy of the command, which the editors change through a shared desk. A reported
 * change switches the drawn actions off until the server has prepared the command anew, and that
 * draws a fresh review in place of this one. The frame supplies the dialog's side: running one
 * task at a time, and telling whether this review still counts.
 */
import { element } from '../../core/element.ts';
import { html } from '../../core/markup.ts';
import { inMarkup, say as inWords, ownText, type Phrase, tell } from '../../core/phrases.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import type { Command } from '../../shared/instructions/command.ts';
import { applyCommandCorrection } from '../../shared/instructions/correct-command.ts';
import type { CommandReview, Selections } from '../../shared/instructions/review.ts';
import type { Adapter } from '../../shared/instructions/workflows.ts';
import { actionOf, type ReadyAction } from './actions.ts';
import { DRAFT_EDITORS } from './draft-editors.ts';
import type { ReviewDesk } from './review-desk.ts';
import { chosenIn, reviewMarkup } from './review-view.ts';
import { renderSuggestedEntry } from './suggested-entry.ts';

/** What the dialog does for the review that it shows. */
export interface ReviewFrame {
  /** Where the review stands, and where its one action does. */
  readonly view: HTMLElement;
  readonly footer: HTMLElement;
  /** False once another interpretation has begun. */
  isCurrent(): boolean;
  say(phrase: Phrase): void;
  /** Does one thing at a time; nothing while another is under way. Says why it failed. */
  work(said: Phrase, run: () => Promise<unknown>): Promise<void>;
  /** Has the server prepare the command, and draws the new review. */
  prepare(command: Command, selections: Selections): Promise<void>;
  /** Switches the controls on and off, as far as they may be pressed. */
  setControls(): void;
  /** Goes on elsewhere, with the dialog closed. */
  leave(action: ReadyAction): Promise<void>;
}

const CORRECTED: ReadonlySet<Adapter> = new Set(['payment', 'expense', 'prepaid', 'sale', 'purchase', 'bankmove']);

/** Shows a prepared review. `chosen` are the records with which it was prepared. */
export function drawReview(frame: ReviewFrame, review: CommandReview, chosen: Selections): void {
  const { view, footer, isCurrent, say, work, prepare } = frame;
  const { workflow, alternative, narration, currency } = review;
  const { adapter } = workflow;
  // A copy, so that `review.command` stays as the server prepared it while the editors write into
  // this one.
  const edited = structuredClone(review.command);

  const desk: ReviewDesk = {
    review,
    edited,
    // Nothing here takes the marks off again: they go with the buttons when a new review is drawn.
    // Until then `setControls` keeps marked buttons disabled, also after a task has ended.
    changed(said) {
      for (const area of [view, footer]) {
        for (const button of area.querySelectorAll<HTMLElement>(ACTION)) button.dataset.commandInvalid = 'true';
      }
      frame.setControls();
      validate.className = 'btn btn--primary';
      if (said) say(said);
    },
    prepareEdited: (said) => anew(said, edited, chosenIn(view)),
  };

  // `done` comes after `prepare`, because `drawReview` ends by saying a phrase of its own that
  // would replace it. If preparing fails, it isn't said.
  async function anew(said: Phrase, command: Command, selections: Selections, done?: Phrase): Promise<void> {
    if (!isCurrent()) return;
    await work(said, async () => {
      await prepare(command, selections);
      if (done && isCurrent()) say(done);
    });
  }

  const button = (label: Phrase, press: () => unknown, kind = 'btn') => {
    const made = element('button', { type: 'button', class: kind });
    tell(made, label);
    made.addEventListener('click', press);
    return made;
  };

  // With the adapter `party`, an operation that ends in `.update` is checked with the chosen
  // records; any other is checked with none.
  const isNewParty = adapter === 'party' && !review.command.operation.endsWith('.update');
  const validate = button('Check', () => {
    if (!isCurrent()) return;
    // Switches the actions off before asking, so the old ones can't be pressed if the check fails.
    // No phrase is given, since `anew` says one at once.
    desk.changed();
    void anew('Checking…', edited, isNewParty ? {} : chosenIn(view));
  });
  const understood = element('div', { class: 'dialog' });
  understood.innerHTML = reviewMarkup(review, chosen);
  understood.addEventListener('change', ({ target }) => {
    if (target instanceof HTMLSelectElement) {
      desk.changed('You changed something. Press Check to see whether it fits.');
    }
  });
  view.append(understood);
  const entry = review.suggested_entry;
  if (entry) renderSuggestedEntry(view, { entry, currency });
  if (alternative) {
    // Of the chosen records only `entity` goes along to the other reading; choices for anything
    // else are dropped.
    const entity = chosen.entity;
    // An operation without words of its own gets those of the refund.
    const [label, said] = ALTERNATIVES[alternative.operation] ?? ALTERNATIVES['customer.refund'];
    view.append(button(label, () => anew(said, alternative, entity ? { entity } : {})));
  }
  if (narration) {
    view.insertAdjacentHTML('beforeend', html`<p>${inMarkup('Narration:')} ${ownText(narration)}</p>`);
  }
  // Has to come before the marking loop further down, so that the editor's buttons are switched
  // off after a change, too.
  DRAFT_EDITORS[adapter]?.(view, desk);
  if (CORRECTED.has(adapter)) view.append(correctionBox());

  const ready = actionOf(review);
  if (ready) {
    const { label, about, isPlain, danger } = ready;
    const kind = danger ? 'btn--danger' : 'btn--primary';
    if (about) {
      view.insertAdjacentHTML('beforeend', html`<p role="status" data-command-balance>${inMarkup(about)}</p>`);
    }
    footer.append(button(label, () => void (isCurrent() && frame.leave(ready)), isPlain ? 'btn' : `btn ${kind}`));
  }
  // Runs before `validate` is put into the footer, so the buttons drawn so far are marked and
  // Check is not. That is why Check can still be pressed after a change has switched off the rest.
  for (const area of [view, footer]) {
    for (const made of area.querySelectorAll('button')) made.dataset.commandAction = '';
  }
  // Once something has changed, it is the way on.
  if (review.entities.length > 0 || DRAFT_EDITORS[adapter]) footer.prepend(validate);
  if (!ready) validate.className = 'btn btn--primary';
  say(review.status === 'ready' ? 'This fits. Nothing is saved yet.' : 'Something is missing. What you said is kept.');

  /** Puts the draft right in the person's own words. It is prepared again before it can go on. */
  function correctionBox(): HTMLElement {
    const box = element('div', { class: 'draft-terms__line' });
    box.innerHTML = html`<label class="f">${inMarkup('Correct this draft')}
      <input data-command-correction dir="auto" autocomplete="off" placeholder="${HINT}" data-i18n-placeholder="${HINT}"></label>`;
    const input = box.querySelector('input');
    const apply = () => {
      if (!input || !isCurrent()) return;
      const selections = chosenIn(view);
      // Starts from `edited`, so changes already made in the fields are part of it. An error is
      // only said, and the draft stays as it is; otherwise the corrected command and its
      // selections are prepared in place of the old ones.
      const result = applyCommandCorrection(input.value, { command: edited, selections, review, today: fiscalToday() });
      if ('error' in result) return say(result.error);
      const changes = result.applied.map(inWords).join(', ');
      const done = ['Corrected: {changes}. Nothing is saved yet.', { changes }] as const;
      return anew('Applying the correction…', result.command, result.selections, done);
    };
    input?.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      event.preventDefault();
      void apply();
    });
    box.append(button('Apply correction', apply));
    return box;
  }
}

/** What the same sentence may mean as well, with what is said meanwhile. */
const ALTERNATIVES: Readonly<Record<string, readonly [label: string, said: string]>> & {
  /**
   * Named apart from the other keys, so that by its type the fallback pair is known to exist.
   */
  readonly 'customer.refund': readonly [label: string, said: string];
} = {
  'customer.refund': ['Review as customer refund', 'Reviewing as a customer refund…'],
  'payroll.advance': ['Review as employee advance', 'Reviewing as an employee advance…'],
  'expense.create': ['Review as expense', 'Reviewing as an expense…'],
};

const ACTION = '[data-command-action]';
const HINT = 'e.g. 1500 nahi 2000 · naam Quvan hai · not cash, bank transfer · invoice 105 mein dalo · kal ki date';
