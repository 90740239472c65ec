import type { Question } from '../../core/questions.ts';
import type { Platform } from '../../platform/platform.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { askInEnglish } from './ask-in-english.ts';
import { createUKChanges, type UKChanges, type UKReader } from './workspace-changes.ts';
import { openUKGround, type UKGround, type UKMount } from './workspace-ground.ts';
import { type UKServer, watchUKServer } from './workspace-server.ts';
import type { UKWords } from './workspace-words.ts';

/** What a workspace tells its frame. */
export interface UKParts extends UKReader {
  /** Whether a stored request of that path is one of this workspace. */
  isOwnPath(path: string): boolean;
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

/**
 * The frame of a UK workspace: its areas, who may still draw in them, and its one way of writing. A change that may have
 * been saved locks all forms until the server has told what became of it.
 */
export interface UKFrame
  extends UKGround,
    Pick<UKServer, 'get' | 'findPending' | 'pending' | 'unsaved' | 'forget'>,
    Pick<UKChanges, 'lock' | 'send'> {
  /** Looks for an open change, then reads for the first time. A workspace that can't be read says so and shows nothing. */
  start(title: string, read: () => Promise<unknown>): Promise<void>;
  /** Begins a view of the work area. What it gives is true while no other one has begun and the workspace is active. */
  begin(): () => boolean;
  /** Draws the buttons of the sections. */
  navigate<Key extends string>(sections: UKSections<Key>): UKNavigation<Key>;

  /** Asks in English. */
  ask(question: Question): Promise<boolean>;
  /** Asks whether what was typed may go. */
  askToLeave(): Promise<boolean>;
  /** Asks only if something was typed since the work area was drawn or saved. */
  mayDrop(): Promise<boolean>;
}

/** Draws the areas of a workspace into its host. Nothing is read yet. */
export function openUKFrame(host: HTMLElement, words: UKWords, mount: UKMount, parts: UKParts): UKFrame {
  const ground = openUKGround(host, words, mount);
  const server = watchUKServer(ground, parts.isOwnPath);
  const changes = createUKChanges(ground, server, parts);
  const { summary, navigation, work, active, say, isTyped } = ground;
  const { isBusy, lock, send } = changes;
  const { get, findPending, pending, unsaved, forget } = server;

  const askToLeave = () => askInEnglish(leaving(pending() !== null));
  const mayDrop = async () => !isTyped() || ((await askToLeave()) && active());
  // What the server refused stands here alone, too. An unconfirmed change is kept.
  mount.guard?.(async () => (pending() || !active() || (!isTyped() && !server.hasRefused()) ? true : askToLeave()));

  let turn = 0;
  function begin(): () => boolean {
    const own = ++turn;
    return () => own === turn && active();
  }

  function navigate<Key extends string>({ sections, build, mayLeave }: UKSections<Key>): UKNavigation<Key> {
    let shown: Key | null = null;
    const buttons = sections.map(([key, label]) => {
      const button = ground.button(label, async () => {
        if (isBusy() || !active() || (mayLeave && !(await mayLeave(key)))) return;
        if (!isBusy()) await choose(key);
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
      ground.drawn();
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

  return {
    ...ground,
    get,
    findPending,
    pending,
    unsaved,
    forget,
    lock,
    send,
    start,
    begin,
    navigate,
    ask: askInEnglish,
    askToLeave,
    mayDrop,
  };
}

const leaving = (isPending: boolean): Question => ({
  title: 'Leave these unsent edits?',
  message: isPending
    ? 'The original unconfirmed request remains encrypted for recovery. Any later unsent form edits will be discarded.'
    : 'Unsent form edits have not been confirmed online and will be discarded.',
  confirmText: 'Leave these edits',
  danger: true,
});

/** Today in the United Kingdom. */
export const londonToday = ({ clock }: Platform): string => fiscalToday(clock.now(), 'Europe/London');
