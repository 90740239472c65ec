/*
 * Shows the changes that were made offline and carries out what a person chooses for them. Each
 * drawing reads the stored commands again, keeps the wanted kinds and builds one markup string,
 * which replaces the panel's content only if it differs from the last. A button's name carries an
 * action and the local id of its command; one click listener takes that apart, runs the action and
 * draws again. Events on the window also cause a drawing, until the caller's signal is aborted.
 */
import { element } from '../core/element.ts';
import { html, safeHtml, type TrustedMarkup } from '../core/markup.ts';
import { inMarkup, say } from '../core/phrases.ts';
import { toast } from '../core/toast.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { listen, type PageEventName } from '../shared/events.ts';
import { reasonOf } from '../shared/reason-of.ts';
import {
  discardOfflineCommand,
  forgetOfflineCommand,
  listOfflineCommands,
  type OfflineCommand,
  replayOfflineCommands,
  retryOfflineCommand,
  settleOfflineConflict,
} from './offline-commands.ts';
import { confirmReviewedAction } from './owned-confirmation.ts';
import { askedOfCount } from './reviews/count-question.ts';
import { correctOffline } from './reviews/kept-form.ts';
import { savedTime } from './values/saved-time.ts';

export interface OfflineCommandsPanel {
  refresh(): Promise<void>;
}

/**
 * The going and coming of the network matter here because "Upload now" is disabled while offline.
 */
const REDRAWN_BY = [
  'zarlen:offline-commands',
  'zarlen:offline-commands-replayed',
  'online',
  'offline',
  // Another tab may have settled some.
  'focus',
] as const satisfies readonly (PageEventName | 'online' | 'offline' | 'focus')[];

/** Gives what opens the form of a change, if there is one. */
type FormOf = (command: OfflineCommand) => (() => void) | undefined;

/**
 * Adds the list "Changes made offline": what waits, what the server refused and why, what it confirmed. It shows only
 * while there is any of these kinds (of any kind without them), and ends with `signal`.
 */
export function mountOfflineCommands(
  host: Element,
  { kinds = [], open, signal }: { kinds?: readonly string[]; open?: FormOf; signal: AbortSignal },
): OfflineCommandsPanel {
  const { network } = browserPlatform();
  const panel = element('section', { class: 'card offline-changes', 'data-offline-commands': '', hidden: '' });
  // The commands of the latest reading, in which a pressed button's id is looked up.
  let shown: readonly OfflineCommand[] = [];
  // The string last written. It is kept because innerHTML read back from the page may be spelled
  // differently and would then look like a change.
  let markup = '';
  let drawing: Promise<void> | null = null;
  let isOutdated = false;

  /** What may be posted already must not be entered anew. */
  const formOf: FormOf = (command) => {
    const { state, sent, entry } = command;
    // Without an open function, or when it returns nothing for this command, there is no "Correct"
    // button.
    return state === 'review' && !sent && entry ? open?.(command) : undefined;
  };

  function refresh(): Promise<void> {
    // Calls made during a drawing share its promise and only set this flag, so the loop reads the
    // list once more. Five events in a row therefore don't start five readings side by side.
    isOutdated = true;
    drawing ??= drawUntilCurrent().finally(() => {
      drawing = null;
    });
    return drawing;
  }

  async function drawUntilCurrent(): Promise<void> {
    while (isOutdated) {
      // Cleared before the reading, not after it: a change that arrives while the list is being
      // read sets it again and isn't lost.
      isOutdated = false;
      if (signal.aborted) return;
      try {
        const own = await listOfflineCommands();
        shown = own.filter(({ kind }) => kinds.length === 0 || kinds.includes(kind));
        draw(shown.length > 0 ? panelOf(shown, network.online(), formOf) : '');
      } catch (error) {
        // A failed reading hides the panel and ends up in the console, so refresh doesn't reject
        // for it. The next event tries again.
        console.error('[offline-commands] The list could not be drawn', error);
        draw('');
      }
    }
  }

  /** Nothing that is read or pressed is drawn anew without need. */
  function draw(next: string): void {
    // An empty string stands for nothing to show.
    panel.hidden = next === '';
    if (next === markup) return;
    const focused = panel.contains(document.activeElement) ? document.activeElement : null;
    const name = focused?.getAttribute('name');
    panel.innerHTML = markup = next;
    if (name) panel.querySelector<HTMLElement>(`[name="${CSS.escape(name)}"]:enabled, button:enabled`)?.focus();
  }

  async function press(button: HTMLButtonElement): Promise<void> {
    // "retry 17" gives the action retry and the id 17. "upload" has no id, so its command stays
    // undefined.
    const [action = '', id] = button.name.split(' ');
    const command = shown.find(({ local_id }) => local_id === id);
    const form = command && formOf(command);
    // The form is asked for again at the press, by the same rule that decided on the button. This
    // action isn't in ACTIONS, so without a form the press ends below with nothing done.
    if (action === 'correct' && form) {
      correctOffline(command);
      return form();
    }
    const act = ACTIONS[action];
    if (!act) return;
    button.disabled = true;
    try {
      // The action can ask through the second argument whether the panel is still on the page,
      // which matters while a question is open.
      await act(command, () => panel.isConnected);
    } catch (error) {
      toast(reasonOf(error), 'error');
    }
    // Must come before the refresh: if the markup is unchanged, draw leaves this very button in
    // place, and it would stay disabled.
    button.disabled = false;
    // Also runs after a failure, as the action may have changed the stored state before it failed.
    await refresh();
  }

  // Listens on the panel, because its buttons are replaced with each new markup.
  panel.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest('button');
    if (button) void press(button);
  });
  for (const event of REDRAWN_BY) listen(window, event, () => void refresh(), { signal });
  host.append(panel);
  void refresh();
  return { refresh };
}

type Action = (command: OfflineCommand | undefined, isOpen: () => boolean) => Promise<unknown>;

/**
 * The keys are the first word of the button names that panelOf and rowOf write. A command that is
 * gone from the list arrives as undefined, and then the actions on a single command do nothing.
 */
const ACTIONS: Readonly<Record<string, Action>> = {
  upload: () => replayOfflineCommands(),
  retry: async (command) => command && retryOfflineCommand(command),
  'seen-by-count': async (command) => command && retryOfflineCommand(command, { keeps_count: true }),
  'since-count': async (command) => command && retryOfflineCommand(command, { keeps_count: false }),
  clear: async (command) => command && forgetOfflineCommand(command),
  theirs: async (command) => command && settleOfflineConflict(command, 'theirs'),
  // Asks first, since it overwrites what is on the server. Keeping the server's change runs
  // without a question.
  async mine(command, isOpen) {
    const message = 'Your offline change replaces what was changed on the server since.';
    const question = { title: say('Apply your change?'), confirmText: say('Apply mine') };
    if (!command || !(await confirmReviewedAction(isOpen, { ...question, message: about(command, message) }))) return;
    await settleOfflineConflict(command, 'mine');
  },
  async discard(command, isOpen) {
    // A sent command may have been posted although no answer came, so the person is told to check
    // instead of being told that nothing happened.
    const message = command?.sent
      ? 'The server may have posted it already: its answer was lost. It will not be sent again. Check its list.'
      : 'It was never posted, and it will not be sent.';
    const question = { title: say('Discard this change?'), confirmText: say('Discard'), danger: true };
    if (!command || !(await confirmReviewedAction(isOpen, { ...question, message: about(command, message) }))) return;
    await discardOfflineCommand(command);
  },
};

/** The parts of a label: the kind is a word of ours, the rest the person wrote. */
function partsOf({ label }: OfflineCommand): { kind: string; details: readonly string[] } {
  // "Expense · Tea · 500" gives the kind "Expense" and the details "Tea" and "500". Only the kind
  // is translated; the details are shown as written.
  const [kind = '', ...details] = label.split(' · ');
  return { kind, details };
}

function about(command: OfflineCommand, message: string): string {
  const { kind, details } = partsOf(command);
  return `${say(message)} ${[say(kind), ...details].join(' · ')}`;
}

function panelOf(commands: readonly OfflineCommand[], isOnline: boolean, formOf: FormOf): string {
  // Finished commands are in neither number, and conflicts count as needing review. One queued,
  // one in conflict and one done give 1 waiting and 1 to review.
  const waiting = commands.filter(({ state }) => state === 'queued').length;
  const review = commands.filter(({ state }) => state === 'review' || state === 'conflict').length;
  const count = (number: number, what: string) =>
    safeHtml(number > 0 ? html`<span class="num">${number}</span> ${inMarkup(what)}. ` : '');
  return html`<div class="card__head">
      <h3>${inMarkup('Changes made offline')}</h3>
      <button type="button" class="btn btn--sm" name="upload" ${waiting > 0 && isOnline ? '' : 'disabled'}>
        ${inMarkup('Upload now')}
      </button>
    </div>
    <p class="muted">
      ${count(waiting, 'waiting to upload')}${count(review, 'need review')}
      ${inMarkup('Each is posted by the server when it arrives, once, with the date it was made.')}
    </p>
    <ul class="offline-changes__list">${safeHtml(commands.map((command) => rowOf(command, formOf(command) !== undefined)).join(''))}</ul>`;
}

/**
 * Builds one list item. html returns a plain string, so finished pieces go through safeHtml before
 * they are put into the next template.
 */
function rowOf(command: OfflineCommand, hasForm: boolean): string {
  const { state, body, created_at, local_id, counted } = command;
  const { kind, details } = partsOf(command);
  const correct = [['correct', 'Correct']] as const;
  const button = (action: string, text: TrustedMarkup) =>
    html`<button type="button" class="btn btn--sm" name="${action} ${local_id}">${text}</button>`;
  // Once the question is answered, it goes out again by itself.
  const answers = counted ? askedOfCount(counted).answers : [];
  // While a count question is open, its answers take the place of "Retry", because each answer is
  // itself a retry that says whether the count included the change. "Correct" and "Discard" stay
  // where they apply.
  const buttons = [
    ...answers.map(({ keeps, text }) => button(keeps ? 'seen-by-count' : 'since-count', text)),
    ...[...(hasForm ? correct : []), ...BUTTONS[state]]
      .filter(([action]) => !counted || action !== 'retry')
      .map(([action, text]) => button(action, inMarkup(text))),
  ];
  return html`<li data-state="${state}" data-id="${body.id ?? ''}">
    <div class="offline-changes__what">
      <p>
        <b>${inMarkup(kind)}${safeHtml(details.map((detail) => html` · <bdi>${detail}</bdi>`).join(''))}</b>
        <span class="muted">· ${inMarkup('saved')} <time datetime="${created_at}">${savedTime(created_at)}</time></span>
      </p>
      ${stateOf(command)}
    </div>
    <div class="toolbar">${safeHtml(buttons.join(''))}</div>
  </li>`;
}

/**
 * Typed by state, so a new state doesn't compile until its buttons are chosen. An action name must
 * not contain a space, since press splits the name there, and it needs an entry in ACTIONS.
 */
const BUTTONS: Readonly<Record<OfflineCommand['state'], readonly (readonly [action: string, text: string])[]>> = {
  queued: [['discard', 'Discard']],
  review: [
    ['retry', 'Retry'],
    ['discard', 'Discard'],
  ],
  conflict: [
    ['mine', 'Apply mine'],
    ['theirs', "Keep the server's"],
  ],
  done: [['clear', 'Clear']],
};

function stateOf({ state, error, result }: OfflineCommand): TrustedMarkup {
  const reason = safeHtml(html`<bdi>${inMarkup(error ?? '')}</bdi>`);
  switch (state) {
    case 'done': {
      const number = result?.number ? html` · <bdi class="nowrap">${result.number}</bdi>` : '';
      // A replayed result means that the server had this command already, so the person learns
      // that the repeat made no second posting.
      const twice = result?.replayed ? html` · ${inMarkup('already on the server, not posted twice')}` : '';
      return safeHtml(html`<p class="muted">${inMarkup('Uploaded')}${safeHtml(number + twice)}</p>`);
    }
    case 'review':
      return safeHtml(
        html`<p class="offline-changes__problem" role="alert">${inMarkup('Needs review')}: ${reason}</p>`,
      );
    case 'conflict':
      return safeHtml(html`<p class="offline-changes__problem" role="alert">
        ${inMarkup('Changed on the server since this was edited offline')}: ${reason}
        ${inMarkup('Choose whose change to keep.')}
      </p>`);
    // Only queued commands come here.
    default:
      return safeHtml(html`<p class="muted">${inMarkup('Waiting to upload')}</p>`);
  }
}
