import { element } from '../../core/element.ts';
import { createModal } from '../../core/modal.ts';
import { confirm, type Question } from '../../core/questions.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import {
  getFromServer,
  postOnceToServer,
  putOnceToServer,
  recoverOriginalSubmission,
  referenceReadSource,
} from '../api/api.ts';
import { documentLease } from '../papers/document-delivery.ts';
import type { SubmissionIntent } from '../recovery/submission-intents.ts';
import { fiscalToday } from '../values/fiscal-date.ts';
import { createUKFields, type UKFields } from './fields.ts';
import { keepEnglish } from './keep-english.ts';
import type { UKWords } from './workspace-words.ts';

export type { UKChoices, UKEvidence, UKFields, UKReviewProof } from './fields.ts';

/** What whoever opens a UK workspace says about its life. */
export interface UKMount {
  readonly signal?: AbortSignal;
  readonly isCurrent?: () => boolean;
  readonly platform?: Platform;
  /** Given what to ask before the workspace is closed: whether what was typed may go. */
  guard?(mayClose: () => Promise<boolean>): void;
}

/** What a workspace tells its frame. */
export interface UKParts {
  /** Whether a stored request of that path is one of this workspace. */
  isOwnPath(path: string): boolean;
  /**
   * Reads the confirmed record anew and draws the section shown. `confirmed`: the answer that has just proved an earlier
   * change, for a workspace that can show it where the reading fails.
   */
  reload(confirmed?: Fields): unknown;
  /** Told whenever the forms are locked or freed, for what stands outside of them. */
  locked?(isLocked: boolean): void;
}

/** One change of a form. It goes out once; while its outcome is open, only the very same request does again. */
export interface UKWrite {
  readonly form: HTMLFormElement;
  readonly path: string;
  readonly method?: 'POST' | 'PUT';
  /** What is sent beside the `id`. Fails with a sentence for the person, and nothing is sent then. */
  read(): Fields;
  readonly question: Readonly<Pick<Question, 'title' | 'message' | 'confirmText'>>;
  /** Shows what was saved, and says so. What fails here doesn't undo the saving, and the person is told that. */
  saved(answer: Fields, sent: Fields): unknown;
  /** What is offered once somebody else has changed the record. */
  readonly stale?: UKComparison | UKAnew;
}

/** The person compares the latest record, and goes on from its revision with what they have typed. */
export interface UKComparison {
  latest(): Promise<{
    readonly revision: number;
    show(parent: HTMLElement): unknown;
    /** Makes it the revision of the next save. */
    use(): unknown;
  }>;
}

/** What the form shows has changed too, so it is drawn again. */
export interface UKAnew {
  readonly label: string;
  draw(): unknown;
}

export interface UKSections<Key extends string> {
  readonly sections: readonly (readonly [key: Key, label: string])[];
  /** Fills the work area, which is empty. `isShown` is false as soon as anything else is drawn there: ask after every wait. */
  build(key: Key, isShown: () => boolean): unknown;
  /** Asked before the person leaves the section by its buttons. */
  mayLeave?(next: Key): boolean | Promise<boolean>;
}

export interface UKNavigation<Key extends string> {
  /** Null before the first choice. */
  shown(): Key | null;
  /** Draws a section. The buttons do nothing while a change is being sent; the workspace itself may choose then. */
  choose(key: Key): Promise<void>;
}

export interface UKHistory {
  /** `after` is 0 for the first page. */
  path(after: number): string;
  /** Draws one record at the end of the parent. */
  row(parent: HTMLElement, row: Fields): unknown;
  readonly empty: string;
  /** The button for the next page. */
  readonly more: string;
  /** A further page couldn't be read. */
  readonly failed: string;
}

/**
 * The frame of a UK workspace: its areas, who may still draw in them, and its one way of writing. A change that may have
 * been saved locks all forms until the server has told what became of it.
 */
export interface UKFrame extends UKFields {
  readonly platform: Platform;
  /** Ends with the workspace. */
  readonly signal: AbortSignal;
  readonly summary: HTMLElement;
  readonly navigation: HTMLElement;
  readonly work: HTMLElement;

  /** False once the workspace has closed or the business has changed: nothing may be drawn or sent then. */
  active(): boolean;
  /** Begins a view of the work area. What it gives is true while no other one has begun and the workspace is active. */
  begin(): () => boolean;
  /** Reads from the server alone. Fails where the answer is older than a change that was confirmed here. */
  get(path: string): Promise<unknown>;
  /** Writes the status line. */
  say(...texts: readonly string[]): void;

  /** Looks for a change whose outcome is open. Belongs to the first reading. */
  findPending(): Promise<void>;
  /** Does that, then reads for the first time. A workspace that can't be read says so and shows nothing. */
  start(title: string, read: () => Promise<unknown>): Promise<void>;
  pending(): SubmissionIntent | null;
  /** The body of an unconfirmed change for that path, or of one that the server refused in the end: forms begin with it. */
  unsaved(path: string): Fields | undefined;
  /** The person gives up what was refused. */
  forget(path: string): void;
  /** Shows an unconfirmed change and locks the forms, or frees them. Belongs after whatever draws a form. */
  lock(): void;
  send(write: UKWrite): Promise<void>;
  /** Asks in English. */
  ask(question: Question): Promise<boolean>;
  /** Asks whether what was typed may go. */
  askToLeave(): Promise<boolean>;
  /** Asks only if something was typed since the work area was drawn or saved. Choices that record nothing are `data-no-draft`. */
  mayDrop(): Promise<boolean>;
  /** Nothing is typed in the work area: it was drawn anew. */
  drawn(): void;

  /** Draws the buttons of the sections. */
  navigate<Key extends string>(sections: UKSections<Key>): UKNavigation<Key>;
  /** Lists what was recorded, page by page. Fails with the first page. */
  history(parent: Element, history: UKHistory): Promise<void>;
}

const ANOTHER_FIRST =
  'This change was not sent. Your fields are retained. An earlier change is not confirmed; check it first.';
const REFUSED = 'The original request was refused. Its fields remain available for correction.';
const COMPARE_FIRST = 'Compare the latest server revision before saving. Your fields are retained.';
const LOCKS =
  'After 15 quiet minutes the book locks, and what is typed here and not saved is discarded. Save before you look for papers.';
const OLDER = 'Only an earlier revision than the one that was saved could be read.';
const COPY =
  'No connection. This is the copy kept on this device; changes can be recorded once the server can be reached.';

/** Draws the areas of a workspace into its host. Nothing is read yet. */
export function openUKFrame(host: HTMLElement, words: UKWords, mount: UKMount, parts: UKParts): UKFrame {
  const { platform = browserPlatform(), isCurrent = () => true } = mount;
  const life = new AbortController();
  const { signal } = life;
  const lease = documentLease(platform.page);
  const active = () => host.isConnected && !signal.aborted && lease() && isCurrent();

  const status = element(
    'p',
    { class: 'uk-status', role: 'status', 'aria-live': 'polite', [words.statusMark]: '' },
    words.loading,
  );
  const summary = element('section', { class: 'uk-summary' });
  const notice = element('div', { 'data-uk-pending': '' });
  const navigation = element('nav', { class: 'toolbar uk-sections', 'aria-label': words.sections });
  const work = element('div', { class: 'uk-work' });
  const areas = [summary, notice, navigation, work];

  let pending: SubmissionIntent | null = null;
  let isBusy = false;
  /** The last answer came from a copy on this device. */
  let isCopy = false;
  /** Something was typed that no server has. */
  let isTyped = false;
  let turn = 0;
  /** The revisions that the server has confirmed here, by the path of the change. */
  const confirmed = new Map<string, number>();
  /** What the server refused when it was checked: the only copy of what somebody typed. */
  const refused = new Map<string, Fields>();
  /** Forms that were drawn from a record which somebody else has changed. */
  const outdated = new WeakSet<HTMLFormElement>();

  const fields = createUKFields(platform, words, active);
  const say = (...texts: readonly string[]) => {
    status.textContent = texts.join(' ');
  };

  function begin(): () => boolean {
    const own = ++turn;
    return () => own === turn && active();
  }

  async function get(path: string): Promise<unknown> {
    if (!active()) throw new Error(words.reopen);
    const answer = await getFromServer(path, { signal });
    if (!active()) throw new Error('The business changed.');
    const revision = Number(fieldsOf(answer).revision);
    for (const [written, known] of confirmed) {
      if ((written === path || written.startsWith(`${path}/`)) && revision < known) throw new Error(OLDER);
    }
    isCopy = referenceReadSource(answer) === 'offline-copy';
    return answer;
  }

  // A change whose outcome is open

  async function findPending(): Promise<void> {
    const stored = (await globalThis.ZarlenSubmissionRecovery?.pendingSubmissions()) ?? [];
    if (active()) pending = stored.find(({ path }) => parts.isOwnPath(path)) ?? null;
  }

  /** After a failure, which it must not hide: without the store, what was known before still holds. */
  const lookAgain = () => findPending().catch(() => {});

  function lock(): void {
    notice.replaceChildren();
    if (pending) notice.append(element('p', {}, words.notice), fields.button(words.check, recover));
    else if (isCopy) notice.append(element('p', {}, COPY), fields.button('Read from the server again', readAgain));
    const isLocked = Boolean(pending) || isCopy;
    parts.locked?.(isLocked);
    for (const control of work.querySelectorAll<FormControl>('form :is(input, select, textarea, button)')) {
      if (words.submitChecks && isSubmit(control)) relabel(control, pending ? words.check : null);
      const checks = words.submitChecks && pending && isSubmit(control);
      const own = control.getAttribute(words.lockMark);
      if (isLocked && !checks) {
        // What is disabled while it reads is free again afterwards.
        const isOff = control.disabled && !control.hasAttribute('aria-busy');
        if (own === null) control.setAttribute(words.lockMark, String(isOff));
        control.disabled = true;
      } else if (own !== null) {
        control.disabled = own === 'true';
        control.removeAttribute(words.lockMark);
      }
    }
  }

  async function readAgain(): Promise<void> {
    if (isBusy || !active()) return;
    const release = hold();
    try {
      await parts.reload();
    } catch (error) {
      if (active()) say(reasonOf(error));
    } finally {
      release();
    }
  }

  async function recover(): Promise<void> {
    if (isBusy || !pending || !active()) return;
    const { path, method, body, headers, key } = pending;
    const release = hold();
    let answer: Fields | undefined;
    say(words.checking);
    try {
      const options = { method, body, headers, serverOnly: true, signal };
      answer = fieldsOf(await recoverOriginalSubmission(path, options));
      if (!active()) return;
      note(path, answer);
      await findPending();
      await parts.reload(answer);
      if (active()) say(words.found(revisionOf(answer)));
    } catch (error) {
      if (!active()) return;
      if (answer) {
        say(words.foundUnread(revisionOf(answer)), reasonOf(error));
        return;
      }
      await lookAgain();
      if (!active()) return;
      const isKept = pending?.key === key;
      if (!isKept) refused.set(path, fieldsOf(body));
      say(isKept ? words.stillOpen : REFUSED, reasonOf(error));
    } finally {
      release();
    }
  }

  function note(path: string, answer: Fields): void {
    pending = null;
    refused.delete(path);
    if (Number.isSafeInteger(answer.revision)) confirmed.set(path, Number(answer.revision));
  }

  // Sending

  /** While something is on its way, nothing of the workspace may be changed or left. Gives back what ends that. */
  function hold(): () => void {
    isBusy = true;
    const origin = document.activeElement;
    const buttons = [...work.querySelectorAll<FormControl>('form button')].filter(
      (button) => isSubmit(button) && !button.disabled,
    );
    for (const button of buttons) button.disabled = true;
    for (const area of areas) area.inert = true;
    return () => {
      isBusy = false;
      for (const button of buttons) button.disabled = false;
      for (const area of areas) area.inert = false;
      if (!active()) return;
      lock();
      if (document.activeElement !== document.body) return;
      const next = origin?.isConnected ? origin : navigation.querySelector('[aria-pressed="true"]');
      if (next instanceof HTMLElement) next.focus({ preventScroll: true });
    };
  }

  async function send(write: UKWrite): Promise<void> {
    if (isBusy || !active()) return;
    if (pending) return recover();
    const { form, path, method = 'POST', question, stale } = write;
    if (outdated.has(form)) {
      say(COMPARE_FIRST);
      return;
    }
    const release = hold();
    const id = platform.random.uuid();
    let answer: Fields | undefined;
    let isReading = false;
    try {
      if (form.querySelector('[data-hashing="true"]')) throw new Error(words.stillHashing);
      isReading = true;
      const body = { id, ...write.read() };
      isReading = false;
      if (!(await ask(question)) || !active()) return;
      say(words.sending);
      const once = method === 'PUT' ? putOnceToServer : postOnceToServer;
      answer = fieldsOf(await once(path, body, id, { signal }));
      if (!active()) return;
      note(path, answer);
      await findPending();
      await write.saved(answer, body);
      settle();
    } catch (error) {
      if (!active()) return;
      if (answer) {
        say(words.savedUnread(revisionOf(answer)), reasonOf(error));
        return;
      }
      await lookAgain();
      if (!active()) return;
      const isStale = codeOf(error) === words.staleCode;
      say(isReading ? (words.notRead ?? words.notSaved) : meaningOf(id, isStale), reasonOf(error));
      if (isStale && stale) offer(form, stale);
    } finally {
      release();
    }
  }

  function meaningOf(id: string, isStale: boolean): string {
    if (pending) return fieldsOf(pending.body).id === id ? words.held : ANOTHER_FIRST;
    return (isStale && words.stale) || words.notSaved;
  }

  /** Nothing that was typed is left to ask about. */
  function settle(): void {
    isTyped = false;
    const dialog = host.closest('.overlay');
    if (dialog && active()) globalThis.ZarlenDismissal?.markClean(dialog);
  }

  // Somebody else has changed the record

  function offer(form: HTMLFormElement, stale: UKComparison | UKAnew): void {
    form.querySelector('[data-uk-stale]')?.remove();
    const isComparison = 'latest' in stale;
    if (isComparison) outdated.add(form);
    const button: HTMLButtonElement = isComparison
      ? fields.button(words.compare, () => compare(form, stale, button))
      : fields.button(stale.label, () => active() && !isBusy && stale.draw());
    button.dataset.ukStale = '';
    form.append(button);
  }

  async function compare(form: HTMLFormElement, { latest }: UKComparison, button: HTMLButtonElement): Promise<void> {
    const isOpen = () => active() && form.isConnected;
    if (isBusy || button.disabled || !isOpen()) return;
    button.disabled = true;
    try {
      const { revision, show, use } = await latest();
      if (!isOpen()) return;
      const view = element('section', { class: 'uk-comparison' }, element('h4', {}, words.comparison));
      await show(view);
      const take = fields.button(`Use reviewed revision ${revision}`, () => {
        if (!isOpen()) return;
        outdated.delete(form);
        use();
        view.remove();
        button.remove();
        say(words.compared(revision));
      });
      view.append(take);
      form.querySelector('.uk-comparison')?.remove();
      form.prepend(view);
      take.focus();
    } catch (error) {
      if (isOpen()) say(words.notCompared, reasonOf(error));
    } finally {
      button.disabled = false;
    }
  }

  const askToLeave = () =>
    ask({
      title: 'Leave these unsent edits?',
      message: pending
        ? 'The original unconfirmed request remains encrypted for recovery. Any later unsent form edits will be discarded.'
        : 'Unsent form edits have not been confirmed online and will be discarded.',
      confirmText: 'Leave these edits',
      danger: true,
    });

  const mayDrop = async () => !isTyped || ((await askToLeave()) && active());

  // Sections

  function navigate<Key extends string>({ sections, build, mayLeave }: UKSections<Key>): UKNavigation<Key> {
    let shown: Key | null = null;
    const buttons = sections.map(([key, label]) => {
      const button = fields.button(label, async () => {
        if (isBusy || !active() || (mayLeave && !(await mayLeave(key)))) return;
        if (!isBusy) await choose(key);
      });
      button.setAttribute(words.sectionMark, key);
      button.setAttribute('aria-pressed', 'false');
      return button;
    });
    navigation.replaceChildren(...buttons);

    async function choose(key: Key): Promise<void> {
      if (!active()) return;
      shown = key;
      for (const button of buttons) {
        button.setAttribute('aria-pressed', String(button.getAttribute(words.sectionMark) === key));
      }
      const isShown = begin();
      work.replaceChildren();
      settle();
      try {
        await build(key, isShown);
      } catch (error) {
        if (isShown()) say('This section is unavailable.', reasonOf(error));
      }
      if (isShown()) lock();
    }
    return { shown: () => shown, choose };
  }

  async function start(title: string, read: () => Promise<unknown>): Promise<void> {
    try {
      await findPending();
      await read();
    } catch (error) {
      if (!active()) return;
      for (const area of [summary, navigation, work]) area.replaceChildren();
      say(`${title} unavailable.`, reasonOf(error));
      lock();
    }
  }

  async function history(parent: Element, { path, row, empty, more, failed }: UKHistory): Promise<void> {
    const list = element('div', { class: 'uk-history' });
    parent.append(list);

    async function load(after: number): Promise<void> {
      const { rows, next_revision: next } = fieldsOf(await get(path(after)));
      if (!isList(rows)) throw new Error('The history cannot be read.');
      if (!list.isConnected) return;
      for (const known of rows) row(list, fieldsOf(known));
      if (after === 0 && rows.length === 0) fields.note(list, empty);
      if (typeof next !== 'number') return;
      const button = fields.button(more, async () => {
        if (button.disabled) return;
        button.disabled = true;
        try {
          await load(next);
          button.remove();
        } catch (error) {
          if (active()) say(failed, reasonOf(error));
          button.disabled = false;
        }
      });
      list.append(button);
    }
    await load(0);
  }

  for (const event of ['input', 'change']) {
    work.addEventListener(event, ({ target }) => {
      if (target instanceof Element && target.closest('form:not([data-no-draft])')) isTyped = true;
    });
  }
  // What the server refused stands here alone, too. An unconfirmed change is kept.
  mount.guard?.(async () => (pending || !active() || (!isTyped && refused.size === 0) ? true : askToLeave()));

  host.setAttribute(...words.host);
  // These workspaces are in English whatever language the person reads.
  keepEnglish(host);
  const first = words.summaryFirst ? [summary, notice] : [notice, summary];
  host.replaceChildren(
    ...(words.title ? [element('h3', {}, words.title)] : []),
    ...[status, ...first, element('p', { class: 'muted' }, LOCKS), navigation, work],
    element('p', { class: 'muted' }, words.disclaimer),
  );
  onRelease(platform.page, 'document', end, { signal });
  mount.signal?.addEventListener('abort', () => life.abort(), { signal });
  if (mount.signal?.aborted) life.abort();

  function end(): void {
    life.abort();
    host.replaceChildren();
  }

  return {
    ...fields,
    platform,
    signal,
    summary,
    navigation,
    work,
    active,
    begin,
    get,
    say,
    findPending,
    start,
    lock,
    send,
    ask,
    askToLeave,
    mayDrop,
    navigate,
    history,
    drawn: settle,
    pending: () => pending,
    unsaved: (path) => (pending?.path === path ? fieldsOf(pending.body) : refused.get(path)),
    forget: (path) => void refused.delete(path),
  };
}

/** Today in the United Kingdom. */
export const londonToday = ({ clock }: Platform): string => fiscalToday(clock.now(), 'Europe/London');

const ask = (question: Question): Promise<boolean> =>
  confirm({ danger: false, ...question }, (markup, options) => {
    const modal = createModal(markup, options);
    keepEnglish(modal.el);
    return modal;
  });

type FormControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement | HTMLButtonElement;

const isSubmit = (control: FormControl): control is HTMLButtonElement =>
  control instanceof HTMLButtonElement && control.type === 'submit';

/** Null gives a button its own words back. */
function relabel(button: HTMLButtonElement, label: string | null): void {
  const own = button.dataset.ukOriginalLabel;
  if (label !== null) {
    button.dataset.ukOriginalLabel = own ?? button.textContent;
    button.textContent = label;
  } else if (own !== undefined) {
    button.textContent = own;
    delete button.dataset.ukOriginalLabel;
  }
}

/** A posted document's revision is that of its evidence. */
const revisionOf = ({ evidence, revision }: Fields): unknown => fieldsOf(evidence).revision ?? revision;
