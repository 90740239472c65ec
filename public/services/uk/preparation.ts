/*
 * Runs the workspace in which a company prepares its accounts or its Corporation Tax for one
 * declared period. `start` reads the context, draws the period chooser and sets up the tabs, and
 * then `load` fetches the record of the chosen period. Every load goes through `show`, which keeps
 * the record or a sentence in `shown` and has the frame call `build` for the tab. The sections
 * draw from that shared state, and saving a form leads back to `load`. Since people can switch
 * period or tab while an answer is on its way, the code checks after waiting whether its result
 * still counts.
 */
import { element } from '../../core/element.ts';
import type { Question } from '../../core/questions.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isBoolean, isCount, isText } from '../answers/answer-reading.ts';
import { ukPreparationWritePath } from '../recovery/uk-preparation-result.ts';
import { savedTexts } from './accounts-fields.ts';
import { inWords } from './fields.ts';
import { exportButton } from './preparation-export.ts';
import { openPreparationForm } from './preparation-form.ts';
import { drawHistory } from './preparation-history.ts';
import { KINDS } from './preparation-kinds.ts';
import { scheduleWith } from './preparation-schedule.ts';
import { drawWorking } from './preparation-stages.ts';
import type { DeclaredPeriod, PreparationForm, PreparationRecord, PreparationTools } from './preparation-tools.ts';
import { openUKFrame, type UKNavigation } from './workspace-frame.ts';
import type { UKMount } from './workspace-ground.ts';
import { type PreparationKind, preparationWords } from './workspace-words.ts';

type Tab = 'edit' | 'working' | 'history';

const TABS: readonly (readonly [Tab, string])[] = [
  ['edit', 'Prepare evidence'],
  ['working', 'Retained working & actions'],
  ['history', 'Immutable history'],
];

const NO_PERIOD =
  'Declare the relevant legal accounting or CT period in UK Company first. No dates or nil figures have been invented.';
const LOADING = 'Loading the retained source-bound working…';

/** Prepares the statutory accounts or the Corporation Tax of a declared period, from reviewed evidence to its last stage. */
export async function mountUKPreparation(
  host: HTMLElement,
  { kind, ...mount }: UKMount & { readonly kind: PreparationKind },
): Promise<void> {
  // An own key is asked for, because a name such as `toString` would otherwise be found on the
  // prototype.
  if (!Object.hasOwn(KINDS, kind)) throw new Error('Choose an implemented UK preparation workspace.');
  const { prefix, family, periodField, offered, about, edit, draw, step, exports } = KINDS[kind];
  const words = preparationWords(kind);

  // Also tells whether the start got as far as its answer: while it is undefined, a reload starts
  // from the beginning.
  let context: Fields | undefined;
  let periods: readonly DeclaredPeriod[] = [];
  let chooser: HTMLSelectElement | undefined;
  let navigation: UKNavigation<Tab> | undefined;
  /** What the work area shows: a record, or a sentence in its place. */
  let shown: PreparationRecord | string = LOADING;
  // `build` catches what a section throws and leaves it here, so that `load` can still report it.
  let drawProblem: unknown;
  let loads = 0;

  const frame = openUKFrame(host, words, mount, {
    isOwnPath: (path) => path.startsWith(`${prefix}/`) && ukPreparationWritePath(path),
    async reload() {
      const problem = context ? await load() : await start();
      if (problem) throw problem;
    },
    locked(isLocked) {
      if (chooser) chooser.disabled = isLocked;
    },
  });
  const tools: PreparationTools = { ...frame, schedule: scheduleWith(() => tools, frame.platform) };
  // Works out the path at each call, so it follows the chooser. A caller that waits has to make
  // sure that the period hasn't changed.
  const casePath = () => `${prefix}/${family}/${encodeURIComponent(chooser?.value ?? '')}`;

  /** Reads what everything here begins with, and the record of the first period. Gives what went wrong with the record. */
  async function start(): Promise<unknown> {
    const answer = fieldsOf(await frame.get(`${prefix}/context`));
    periods = offered(answer).periods;
    context = answer;
    drawControls(answer);
    // This has to be set before the load, because `show` draws through it and would do nothing
    // without it.
    navigation = frame.navigate({ sections: TABS, build, mayLeave: frame.mayDrop });
    return load('edit');
  }

  function drawControls(answer: Fields): void {
    const choices = periods.map(({ id, label, start, end }) => [id, `${label} · ${start} to ${end}`] as const);
    frame.summary.replaceChildren(element('p', {}, about(answer)));
    const first = offered(answer).first;
    const control = frame.select(
      frame.summary,
      periodField,
      [['', 'Choose an explicitly declared period'], ...choices],
      first,
    );
    chooser = control;
    let { value: chosen } = control;
    control.addEventListener('change', async () => {
      const { value } = control;
      // The browser has already switched the chooser when this event arrives. It is set back while
      // the question is open, so that `casePath` still names the period on screen. Going from A to
      // B, the chooser shows A until the person agrees; if they decline, it stays there.
      control.value = chosen;
      if (!(await frame.mayDrop())) return;
      control.value = chosen = value;
      await load();
    });
    frame.summary.append(frame.button('Load latest retained working', loadLatest));
  }

  async function loadLatest(): Promise<void> {
    if (!(await frame.ask(LOAD_LATEST)) || !frame.active()) return;
    // Forgotten before the load, because the editor prefers unsaved entries to the saved draft.
    frame.forget(casePath());
    await load();
  }

  /** Gives what went wrong. An answer that a newer load has overtaken is dropped. */
  async function load(tab: Tab = navigation?.shown() ?? 'edit'): Promise<unknown> {
    // Each load takes a number, and only the highest one counts. If load 1 answers after load 2
    // has begun, it finds `loads` at 2 and draws nothing. The number is taken before the check for
    // a period, so clearing the chooser overtakes a pending load too.
    const turn = ++loads;
    const isLatest = () => turn === loads && frame.active();
    if (!chooser?.value) {
      frame.say('');
      await show(NO_PERIOD, tab);
      return undefined;
    }
    frame.say(LOADING);
    try {
      await show(LOADING, tab);
      const record = readRecord(await frame.get(casePath()));
      if (!isLatest()) return undefined;
      // No tab is named here: the person may have moved to another one while the record was read,
      // and stays there.
      await show(record);
      if (!isLatest()) return undefined;
      // `build` has already said that the working is unavailable. Going on would cover that with
      // the message of success.
      if (drawProblem) return drawProblem;
      frame.say(
        record.configured
          ? 'Retained working loaded. Check source currency, exceptions and review state.'
          : 'No draft has been saved for this declared period.',
      );
      return undefined;
    } catch (error) {
      if (!isLatest()) return undefined;
      await show(`Working unavailable. ${reasonOf(error)}`);
      frame.say(UNAVAILABLE);
      return error;
    }
  }

  async function show(next: PreparationRecord | string, tab: Tab = navigation?.shown() ?? 'edit'): Promise<void> {
    // Set before the tab is chosen, since `build` draws from it.
    shown = next;
    await navigation?.choose(tab);
  }

  async function build(tab: Tab, isShown: () => boolean): Promise<void> {
    // Cleared on each build, so that the failure of one tab isn't reported for the next.
    drawProblem = undefined;
    if (typeof shown === 'string') {
      frame.note(frame.work, shown);
      return;
    }
    try {
      await SECTIONS[tab](shown);
    } catch (error) {
      // A section may fail after the person has left its tab. Its error must not wipe what they
      // look at now.
      if (!isShown()) return;
      drawProblem = error;
      // Takes away what was drawn before the failure, so that no half of a working is left
      // standing.
      frame.work.replaceChildren();
      frame.note(frame.work, `Working unavailable. ${reasonOf(error)}`);
      frame.say(UNAVAILABLE);
    }
  }

  const SECTIONS: Readonly<Record<Tab, (record: PreparationRecord) => unknown>> = {
    edit(record) {
      const period = periods.find(({ id }) => id === chooser?.value);
      if (!period || !context) return;
      // Entries that didn't get through win over the saved draft, so a refused save loses no
      // typing.
      const saved = fieldsOf(unsavedAt('').data ?? record.payload.config);
      // The draft itself is saved at the case path, hence the empty suffix. The steps add their
      // own.
      const openForm = (label: string) => openStep(record, label, '');
      const outstanding = savedTexts(record.payload, 'blockers');
      return edit({ tools, context, period, saved, outstanding, get: frame.get, openForm });
    },
    working(record) {
      const parts = { tools, area: frame.work, context: fieldsOf(context), openStep, unsaved: unsavedAt };
      drawWorking(frame.work, record, {
        tools,
        draw,
        drawStep: () => step(record, parts),
        exports: () => exports.map((copy) => exportButton(frame, casePath(), copy)),
      });
    },
    history: () => drawHistory(frame, casePath()),
  };

  /** What was refused or is unconfirmed: its form begins with it. */
  const unsavedAt = (suffix: string): Fields => frame.unsaved(casePath() + suffix) ?? {};

  // The form gets the revision of the record it was drawn from, while `latest` reads the case
  // afresh, so that the two can be told apart.
  const openStep = ({ revision }: PreparationRecord, label: string, suffix: string): PreparationForm =>
    openPreparationForm(frame, {
      casePath: casePath(),
      suffix,
      label,
      revision,
      saved,
      latest: async () => readRecord(await frame.get(casePath())),
      begin: () => load(),
    });

  async function saved({ revision, stage }: Fields): Promise<void> {
    // The load says its own messages, so the confirmation comes after it. A failed readout is
    // mentioned beside the saved revision and doesn't undo it.
    const problem = await load('working');
    frame.say(
      `Saved online as revision ${revision} · ${inWords(stage)}.`,
      problem
        ? 'The latest readout is unavailable; the confirmed change remains saved.'
        : 'Filing remains unavailable.',
    );
  }

  await frame.start(words.title, start);
}

const UNAVAILABLE = 'Working unavailable. Missing figures were not replaced by zero.';

const LOAD_LATEST: Question = {
  title: 'Load latest saved evidence?',
  message:
    'This replaces the visible unsaved editor with the current server revision. Pending encrypted intent is kept.',
  confirmText: 'Load saved evidence',
};
/** Refuses an answer that claims more than a working. */
function readRecord(answer: unknown): PreparationRecord {
  const record = fieldsOf(answer);
  const { configured, revision, stage, current, current_error, current_working, payload } = record;
  // Both fields must be exactly false. An answer that leaves `filing_ready` out gives undefined,
  // which isn't false, and is refused as well.
  const isClaim = record.filing_ready !== false || record.external_submission_performed !== false;
  if (!isBoolean(configured) || !isCount(revision) || !isText(stage) || isClaim) {
    throw new Error('The retained working cannot be verified. Nothing was accepted.');
  }
  const { message } = fieldsOf(current_error);
  // Only the checked and known fields are passed on. A record counts as current unless the answer
  // says false, and an error without a text message is left out.
  return {
    configured,
    revision,
    stage,
    current: current !== false,
    payload: fieldsOf(payload),
    ...(isText(message) && { current_error: { message } }),
    ...(current_working ? { current_working: fieldsOf(current_working) } : {}),
  };
}
