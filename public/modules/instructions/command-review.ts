/*
 * Opens a dialog that has the server interpret an instruction and prepare the resulting command,
 * then draws the review with the actions it offers. An interpretation runs from the plan's next
 * instruction through two posts to `drawReview`; a correction made in the review goes back in at
 * the prepare step. This goes through `work`, which admits one task at a time and turns a thrown
 * error into a message. Each interpretation holds a copy of `revision`, compared after the
 * server's answers, so that an answer to changed words is dropped. `leave` closes the dialog once
 * the chosen action has opened.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { LONGEST_INSTRUCTION, type Naming } from '../../../packages/shared/text-lengths.ts';
import { anyPlace, type Dialog } from '../../components/page.ts';
import { addStyle } from '../../core/add-style.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { focusIfLost, personsPlace } from '../../core/persons-place.ts';
import { inMarkup, type Phrase, tell } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { getFromServer, prepareCommand } from '../../services/api.ts';
import type { OwnedTransport } from '../../services/view-workflow.ts';
import type { Command } from '../../shared/instructions/command.ts';
import {
  type CommandReview,
  type InterpretRequest,
  isNonPosting,
  type PrepareRequest,
  type Selections,
} from '../../shared/instructions/review.ts';
import { ownerSnapshot, signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import look from '../../styles/command-review.css';
import type { ReadyAction } from './actions.ts';
import { commandCatalogue } from './catalogue.ts';
import { drawReview } from './drawn-review.ts';
import { instructionPlan } from './instruction-plan.ts';
import { renderSuggestedEntry } from './suggested-entry.ts';

/**
 * Shows how the server understands an instruction, lets the person put it right, and hands it to the form or review that posts.
 * Nothing is recorded from here, and only what the server has prepared, exactly as it stands on the screen, can be handed on.
 */
export async function openAccountingCommandReview(original: string): Promise<Modal> {
  // Checked before anything opens, so a bad text gives a rejected promise and no dialog. A text of
  // exactly the longest length passes.
  if (typeof original !== 'string' || !original.trim() || original.length > LONGEST_INSTRUCTION) {
    throw new Error('Enter an instruction of at most 8,000 characters.' satisfies Naming<typeof LONGEST_INSTRUCTION>);
  }
  const dialog = beginDialog();
  addStyle(look);
  const { el, close } = dialog.open(markup());
  part(el, '.overlay__panel').classList.add('accounting-command-dialog');
  const words = part<HTMLTextAreaElement>(el, '[data-command-text]');
  const mode = part<HTMLSelectElement>(el, '[name="mode"]');
  const [provider, status, failure] = ['[data-provider]', '[role="status"]', '[role="alert"]'].map((name) =>
    part(el, name),
  ) as [HTMLElement, HTMLElement, HTMLElement];
  const [steps, view, recovery, footer] = ['[data-plan]', '[data-review]', '[data-recovery]', '[data-ready]'].map(
    (name) => part(el, name),
  ) as [HTMLElement, HTMLElement, HTMLElement, HTMLElement];
  const interpretButton = part<HTMLButtonElement>(el, '[data-interpret]');

  // Set before the first await, so a second press during a task finds it true. Such a call is
  // dropped, not queued.
  let isBusy = false;
  /** Rises with each interpretation: what belongs to an earlier one does nothing any more. */
  let revision = 0;
  // True once the server's command has been accepted. `fail` uses it to tell a failed preparation
  // from words that weren't understood.
  let isInterpreted = false;

  // Looks the controls up on each call, because their areas are redrawn. A control marked invalid
  // stays off even when nothing is running.
  function setControls(): void {
    interpretButton.disabled = isBusy;
    mode.disabled = isBusy;
    words.readOnly = isBusy;
    for (const area of [steps, view, recovery, footer]) {
      for (const control of area.querySelectorAll<HTMLButtonElement>('button, input, select, textarea')) {
        control.disabled = isBusy || control.dataset.commandInvalid === 'true';
      }
    }
  }

  async function work(said: Phrase, run: () => Promise<unknown>): Promise<void> {
    if (isBusy || !dialog.active()) return;
    // Taken before `setControls` disables the button, since a disabled element can lose the focus
    // and couldn't be found afterwards.
    const { activeElement: pressed } = document;
    isBusy = true;
    tell(failure);
    tell(status, said);
    setControls();
    try {
      await run();
    } catch (error) {
      fail(error);
    } finally {
      isBusy = false;
      if (dialog.active()) {
        setControls();
        // A button that was switched off or drawn anew has lost the focus.
        const next = [...footer.querySelectorAll<HTMLElement>('button:enabled')].at(-1) ?? interpretButton;
        focusIfLost(pressed instanceof HTMLElement && pressed.isConnected ? pressed : next);
      }
    }
  }

  function fail(error: unknown): void {
    if (!dialog.active()) return;
    const reason = reasonOf(error, 'That didn’t work. What you said is kept: try again.');
    // Once a command is there, a failure also appears where the review would stand, as an entry
    // with a warning and nothing else. One that is already drawn is left alone.
    if (isInterpreted && !view.querySelector('[data-suggested-entry]')) {
      const warnings = [`Account preparation failed: ${reason}`];
      renderSuggestedEntry(view, { entry: { warnings }, currency: '' });
    }
    tell(failure, reason);
    tell(status, plan.hasSeveral() ? OTHERS_KEPT : 'Nothing is saved yet.');
  }

  // Raising the number doesn't abort a running request: its answer may still arrive, but its
  // ticket no longer matches and it is ignored.
  function clear(): void {
    revision += 1;
    isInterpreted = false;
    empty();
    tell(failure);
    tell(status, 'Change the words and try again. Nothing is saved yet.');
  }

  function empty(): void {
    view.replaceChildren();
    footer.replaceChildren();
    interpretButton.hidden = false;
  }

  async function interpret(): Promise<void> {
    if (!words.value.trim()) return;
    await work('Reading…', async () => {
      revision += 1;
      const ticket = revision;
      empty();
      isInterpreted = false;
      const next = await plan.next(words.value);
      if (ticket !== revision || !dialog.active()) return;
      if ('refusal' in next) return tell(status, next.refusal);
      const request: InterpretRequest = {
        text: next.instruction,
        mode: mode.value === 'provider' ? 'provider' : 'deterministic',
      };
      const answer = await dialog.post('/ai-entry/commands', request);
      if (ticket !== revision) return;
      if (!isNonPosting(answer) || !isRecord(answer.command))
        throw new Error('That wasn’t understood. Say it in other words.');
      // Set after the check and before preparing: an answer without a command fails with a message
      // alone, a failed preparation with a warning in the review as well.
      isInterpreted = true;
      const given: unknown = answer.command;
      await prepare(given as Command, {}, ticket);
    });
  }

  // Empties nothing until a complete review has come, so an earlier one stays on the screen if the
  // request fails. The ticket is the interpretation's own: checking or correcting a draft doesn't
  // raise `revision`, so several preparations in a row, say all with ticket 3, stay current until
  // the words change or are read again.
  async function prepare(command: Command, selections: Selections, ticket: number): Promise<void> {
    const request: PrepareRequest = { command, selections };
    const review = await dialog.post('/ai-entry/commands/prepare', request);
    if (ticket !== revision) return;
    if (!isReview(review)) throw new Error('The server’s answer was incomplete. Try again.');
    plan.prepared(review);
    empty();
    const frame = {
      view,
      footer,
      work,
      setControls,
      leave,
      isCurrent: () => ticket === revision && dialog.active(),
      say: (phrase: Phrase) => tell(status, phrase),
      prepare: (next: Command, chosen: Selections) => prepare(next, chosen, ticket),
    };
    drawReview(frame, review, selections);
    // Hidden while the review offers buttons of its own. It comes back when the words are changed.
    interpretButton.hidden = footer.childElementCount > 0;
  }

  async function leave({ open, show, isAnswer }: ReadyAction): Promise<void> {
    const ticket = revision;
    const isCurrent = () => ticket === revision && dialog.active();
    await work('Opening…', async () => {
      // Awaited while the dialog is still open: if it throws, `work` shows the reason and the
      // instruction is still there to try again.
      await open?.(isCurrent);
      if (!isCurrent()) return;
      // Nothing of it is a draft any more: what was typed goes along.
      if (globalThis.ZarlenDismissal) globalThis.ZarlenDismissal.markClean(el);
      show?.();
      if (isAnswer) plan.answered();
      // Read after `show` and before `close`, so it is the element that the opened form has
      // focused, not whatever has the focus once the dialog is gone.
      const { activeElement: first } = document;
      const place = personsPlace();
      close();
      // The form that has opened keeps the focus.
      if (first instanceof HTMLElement && !el.contains(first)) place.leadTo(first, { preventScroll: true });
    });
  }

  words.value = original;
  // `fail`, `interpret`, `prepare` and `leave` read `plan`, a constant that can be used only from
  // here on. The first interpretation must therefore start below it.
  const plan = instructionPlan({
    host: steps,
    foot: recovery,
    active: dialog.active,
    clear,
    fail,
    work,
    setControls,
    reopen: openAccountingCommandReview,
    text: () => words.value,
    // Setting the value from code fires no input event, so the review is cleared by hand here.
    write(text) {
      words.value = text;
      clear();
    },
    say: (phrase) => tell(status, phrase),
  });
  words.addEventListener('input', () => {
    clear();
    plan.rewritten();
  });
  words.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.isComposing) return;
    event.preventDefault();
    void interpret();
  });
  mode.addEventListener('change', () => {
    clear();
    tell(provider, mode.value === 'provider' ? PROVIDER : LOCAL);
  });
  interpretButton.addEventListener('click', () => void interpret());
  // Not awaited, so the dialog can be used meanwhile. The second choice is added only on an
  // explicit `true`, and not to a dialog closed in the meantime.
  commandCatalogue()
    .get()
    .then(({ provider_available: isThere }) => {
      if (isThere === true && dialog.active()) {
        mode.insertAdjacentHTML('beforeend', option('provider', 'Let the server read it'));
        // Hidden until now, because there was only one choice.
        part(el, 'label[hidden]').hidden = false;
      }
    })
    // Without an answer this choice is missing, and nothing else.
    .catch(() => {});
  const place = personsPlace();
  requestAnimationFrame(() => {
    if (dialog.active()) place.leadTo(words, { preventScroll: true });
  });
  // Not awaited: the caller gets the dialog while the first reading is still under way. Errors in
  // the task are caught by `work`.
  void interpret();
  return { el, close };
}

/** It goes with the person, the business and the address, and its requests go with it. */
function beginDialog(): Dialog {
  const owner = ownerSnapshot(() => [location.hash, ...signedIn()]);
  // `dialog` is declared below, which works because these functions read it only when a request is
  // made. Each post gets a new request id, even when the same body is sent again.
  const calls: OwnedTransport = {
    get: (path) => getFromServer(path, { signal: dialog.signal }),
    post: (path, body) =>
      prepareCommand(path, body, { signal: dialog.signal, requestId: browserPlatform().random.uuid() }),
  };
  const dialog = anyPlace(calls, owner.holds).dialog();
  return dialog;
}

/**
 * Looks only at the non-posting mark and the two lists; the other fields are taken as the type
 * declares them.
 */
const isReview = (answer: unknown): answer is CommandReview & Record<string, unknown> =>
  isNonPosting(answer) && Array.isArray(answer.entities) && Array.isArray(answer.requirements);

const OTHERS_KEPT = 'Nothing more is saved now. What you saved before stays.';
const LOCAL = 'What you write is read here, and goes to nobody else.';
const PROVIDER = 'Your words, and nothing else, go to the service that your server uses for this.';

const option = (value: string, label: string) => html`<option value="${value}" data-i18n="${label}">${label}</option>`;

const markup = () => html`<div class="dialog" data-command-review>
  <div class="dialog__head">
    <h2>${inMarkup('Review instruction')}</h2>
    <button type="button" class="btn btn--ghost" data-close>${inMarkup('Cancel')}</button>
  </div>
  <label class="f">${inMarkup('Your instruction')}
    <textarea rows="4" maxlength="${LONGEST_INSTRUCTION}" dir="auto" data-no-voice data-command-text aria-label="Original accounting instruction"></textarea></label>
  <label class="f" hidden>${inMarkup('Interpretation')}<select name="mode">${safeHtml(option('deterministic', 'Local interpretation'))}</select></label>
  <p class="muted" data-provider>${inMarkup(LOCAL)}</p>
  <div class="dialog" data-plan></div>
  <div class="dialog" data-review></div>
  <div class="dialog" data-recovery></div>
  <div class="dialog__actions">
    <p role="status"></p>
    <p role="alert"></p>
    <button type="button" class="btn btn--primary" data-interpret>${inMarkup('Interpret')}</button>
    <span data-ready></span>
  </div>
</div>`;
