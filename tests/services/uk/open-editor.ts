/*
 * Runs an editor against the real field helpers and a fake platform, with the server replaced by
 * the answer function. The editor registers a reader through openForm, and the returned handle
 * calls whichever reader is registered at that moment. Tests steer it by label text, and end makes
 * the active check turn false for the tools as well.
 */
import { vi } from 'vitest';
import { createUKFields } from '../../../public/services/uk/fields.ts';
import { scheduleWith } from '../../../public/services/uk/preparation-schedule.ts';
import type { PreparationEditor, PreparationTools } from '../../../public/services/uk/preparation-tools.ts';
import { type PreparationKind, preparationWords } from '../../../public/services/uk/workspace-words.ts';
import { fakePlatform } from '../../fakes/platform.ts';

interface Opened extends Pick<PreparationEditor, 'context' | 'period'> {
  readonly kind: PreparationKind;
  readonly saved?: object;
  /** What the server answers. */
  readonly answer: (path: string) => unknown;
}

/** An editor of a year-end preparation in a form of its own, without its workspace. */
export function openEditor(
  edit: (editor: PreparationEditor) => unknown,
  { kind, saved = {}, answer, ...about }: Opened,
) {
  const el = document.createElement('form');
  document.body.replaceChildren(el);
  let read = (): object => ({});
  let isActive = true;
  // The question whether to leave is answered with false; a test can look at the calls or set
  // another answer.
  const ask = vi.fn(async () => false);
  const platform = fakePlatform();
  // The schedule gets a function that returns tools, because the constant has no value yet while
  // its own object is being built.
  const tools: PreparationTools = {
    ...createUKFields(platform, preparationWords(kind), () => isActive),
    platform,
    askToLeave: ask,
    active: () => isActive,
    schedule: scheduleWith(() => tools, platform),
  };
  const editor: PreparationEditor = {
    ...about,
    tools,
    saved: { ...saved },
    // Being async, this turns an error thrown by answer into a rejected promise, as a failed
    // request would be.
    get: async (path) => answer(path),
    openForm: () => ({
      el,
      fields: el,
      readBy(reader) {
        read = reader;
      },
      wait(reason) {
        // While the form waits, reading it throws the reason, until readBy puts a reader in its
        // place.
        read = () => {
          throw new Error(reason);
        };
      },
    }),
  };
  const control = (label: string) => {
    const found = [...el.querySelectorAll('label')].find(({ textContent }) => textContent === label);
    return document.getElementById(found?.htmlFor ?? '') as HTMLInputElement;
  };
  return {
    el,
    ask,
    control,
    drawn: edit(editor),
    // Looks the reader up at each call, since the editor may replace it after this object is made.
    read: () => read(),
    text: () => el.textContent,
    press: (label: string) => [...el.querySelectorAll('button')].find((one) => one.textContent === label)?.click(),
    /** The workspace closes. */
    end() {
      isActive = false;
    },
    async choose(label: string, value: string) {
      control(label).value = value;
      for (const event of ['input', 'change']) control(label).dispatchEvent(new Event(event, { bubbles: true }));
      // One timer turn lets promise callbacks that are already due run before the test goes on.
      await new Promise((done) => setTimeout(done));
    },
  };
}
