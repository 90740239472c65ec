import { element } from '../../core/element.ts';
import type { Question } from '../../core/questions.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf } from '../answers/answer-reading.ts';
import { postOnceToServer, putOnceToServer, recoverOriginalSubmission } from '../api.ts';
import { askInEnglish } from './ask-in-english.ts';
import { type FormControl, isSubmit, lockForms } from './lock-forms.ts';
import { type UKAnew, type UKComparison, watchStaleForms } from './stale-forms.ts';
import type { UKGround } from './workspace-ground.ts';
import type { UKServer } from './workspace-server.ts';

/** One change of a form. It goes out once; while its outcome is open, only the very same request does again. */
export interface UKWrite {
  readonly form: HTMLFormElement;
  readonly path: string;
  readonly method?: 'POST' | 'PUT';
  /** What is sent beside the `id`. Fails with a sentence for the person, and nothing is sent then. */
  read(): Fields;
  /** Absent where nothing was typed that could be wrong. */
  readonly question?: Readonly<Pick<Question, 'title' | 'message' | 'confirmText'>> | undefined;
  /** Shows what was saved, and says so. What fails here doesn't undo the saving, and the person is told that. */
  saved(answer: Fields, sent: Fields): unknown;
  /** What is offered once somebody else has changed the record. */
  readonly stale?: UKComparison | UKAnew;
}

/** What changes of a workspace ask of it. */
export interface UKReader {
  /**
   * Reads the confirmed record anew and draws the section shown. `confirmed`: the answer that has just proved an earlier
   * change, for a workspace that can show it where the reading fails.
   */
  reload(confirmed?: Fields): unknown;
  /** Told whenever the forms are locked or freed, for what stands outside of them. */
  locked?(isLocked: boolean): void;
}

/** The one way in which a UK workspace writes. */
export interface UKChanges {
  /** Something is being sent or checked: nothing of the workspace may be changed or left. */
  isBusy(): boolean;
  /** Shows an unconfirmed change and locks the forms, or frees them. Call it after whatever draws a form. */
  lock(): void;
  send(write: UKWrite): Promise<void>;
}

const ANOTHER_FIRST =
  'This change was not sent. Your fields are retained. An earlier change is not confirmed; check it first.';
const REFUSED = 'The original request was refused. Its fields remain available for correction.';
const COMPARE_FIRST = 'Compare the latest server revision before saving. Your fields are retained.';
const COPY =
  'No connection. This is the copy kept on this device; changes can be recorded once the server can be reached.';

export function createUKChanges(ground: UKGround, server: UKServer, reader: UKReader): UKChanges {
  const { words, signal, summary, notice, navigation, work, active, say, button } = ground;
  let isBusy = false;
  const staleForms = watchStaleForms(ground, () => isBusy);

  function lock(): void {
    const isPending = Boolean(server.pending());
    notice.replaceChildren();
    if (isPending) notice.append(element('p', {}, words.notice), button(words.check, recover));
    else if (server.isCopy()) notice.append(element('p', {}, COPY), button('Read from the server again', readAgain));
    const isLocked = isPending || server.isCopy();
    reader.locked?.(isLocked);
    lockForms(work, words, { isLocked, isPending });
  }

  /** Begins the time in which nothing may be changed or left. Gives back what ends it. */
  function hold(): () => void {
    isBusy = true;
    const origin = document.activeElement;
    const areas = [summary, notice, navigation, work];
    const buttons = [...work.querySelectorAll<FormControl>('form button')].filter(
      (control) => isSubmit(control) && !control.disabled,
    );
    for (const control of buttons) control.disabled = true;
    for (const area of areas) area.inert = true;
    return () => {
      isBusy = false;
      for (const control of buttons) control.disabled = false;
      for (const area of areas) area.inert = false;
      if (!active()) return;
      lock();
      if (document.activeElement !== document.body) return;
      const next = origin?.isConnected
        ? origin
        : (work.querySelector('[autofocus]') ?? navigation.querySelector('[aria-pressed="true"]'));
      if (next instanceof HTMLElement) next.focus({ preventScroll: true });
    };
  }

  async function readAgain(): Promise<void> {
    if (isBusy || !active()) return;
    const release = hold();
    try {
      await reader.reload();
    } catch (error) {
      if (active()) say(reasonOf(error));
    } finally {
      release();
    }
  }

  /** After a failure, which it must not hide: without the store, what was known before still holds. */
  const lookAgain = () => server.findPending().catch(() => {});

  /** Asks the server what became of the unconfirmed change, with the very same request. */
  async function recover(): Promise<void> {
    const pending = server.pending();
    if (isBusy || !pending || !active()) return;
    const { path, method, body, headers, key } = pending;
    const release = hold();
    let answer: Fields | undefined;
    say(words.checking);
    try {
      const options = { method, body, headers, serverOnly: true, signal };
      answer = fieldsOf(await recoverOriginalSubmission(path, options));
      if (!active()) return;
      server.confirm(path, answer);
      await server.findPending();
      await reader.reload(answer);
      if (active()) say(words.found(revisionOf(answer)));
    } catch (error) {
      if (!active()) return;
      if (answer) {
        say(words.foundUnread(revisionOf(answer)), reasonOf(error));
        return;
      }
      await lookAgain();
      if (!active()) return;
      const isKept = server.pending()?.key === key;
      if (!isKept) server.refuse(path, fieldsOf(body));
      say(isKept ? words.stillOpen : REFUSED, reasonOf(error));
    } finally {
      release();
    }
  }

  async function send(write: UKWrite): Promise<void> {
    if (isBusy || !active()) return;
    if (server.pending()) return recover();
    const { form, path, method = 'POST', question, stale } = write;
    if (staleForms.mustCompare(form)) {
      say(COMPARE_FIRST);
      return;
    }
    const release = hold();
    const id = ground.platform.random.uuid();
    let answer: Fields | undefined;
    let isReading = false;
    try {
      if (form.querySelector('[data-hashing="true"]')) throw new Error(words.stillHashing);
      isReading = true;
      const body = { id, ...write.read() };
      isReading = false;
      if ((question && !(await askInEnglish(question))) || !active()) return;
      say(words.sending);
      const once = method === 'PUT' ? putOnceToServer : postOnceToServer;
      answer = fieldsOf(await once(path, body, id, { signal }));
      if (!active()) return;
      server.confirm(path, answer);
      await server.findPending();
      await write.saved(answer, body);
      ground.drawn();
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
      if (isStale && stale) staleForms.offer(form, stale);
    } finally {
      release();
    }
  }

  /** What a failed sending means for the change with that id. */
  function meaningOf(id: string, isStale: boolean): string {
    const pending = server.pending();
    if (pending) return fieldsOf(pending.body).id === id ? words.held : ANOTHER_FIRST;
    return (isStale && words.stale) || words.notSaved;
  }

  return { isBusy: () => isBusy, lock, send };
}

/** A posted document's revision is that of its evidence. */
const revisionOf = ({ evidence, revision }: Fields): unknown => fieldsOf(evidence).revision ?? revision;
