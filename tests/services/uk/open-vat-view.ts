/*
 * Gives the VAT forms a view that works without a server or a workspace. Answers are looked up by
 * path, messages are gathered in said, and a form that a view asks for leaves its write in a list.
 * The returned sends and posts read the latest write afresh, so they show the fields as they stand
 * at the call. Opening a view clears the page, which all views of a test file share.
 */
import { vi } from 'vitest';
import type { Fields } from '../../../public/services/answers/answer-reading.ts';
import { createUKFields } from '../../../public/services/uk/fields.ts';
import type { UKVATProfile, VatView, VatWrite } from '../../../public/services/uk/vat-view.ts';
import { VAT_WORDS } from '../../../public/services/uk/workspace-words.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const PROFILE: UKVATProfile = {
  configured: false,
  revision: 0,
  filing_ready: false,
  registration: { state: 'registered', identifier: null },
  treatments: ['unknown', 'standard_20'],
};

/** The forms on a page of their own: the server answers by path, and what a form would send is read from it. */
export function openView(
  answers: Readonly<Record<string, unknown>> = {},
  unsaved: Readonly<Record<string, Fields>> = {},
) {
  document.body.replaceChildren();
  const platform = fakePlatform();
  const writes: VatWrite[] = [];
  const said: string[] = [];
  let turn = 0;
  const view = {
    ...createUKFields(platform, VAT_WORDS, () => true),
    platform,
    profile: () => PROFILE,
    unsaved: (path: string) => unsaved[path],
    active: () => true,
    // Tells whether a piece of work is still the latest. After two calls turn is 2, so the check
    // from the first, holding 1, says false and late results can be dropped.
    begin() {
      const own = ++turn;
      return () => own === turn;
    },
    async get(path: string) {
      // The query is cut off, so one answer serves a path whatever its parameters are.
      const answer = answers[path.split('?')[0] ?? ''];
      // A path without an answer fails loudly, so a test must list what its form asks for.
      if (!answer) throw new Error(`No answer for ${path}`);
      return answer;
    },
    say: (...texts: string[]) => said.push(texts.join(' ')),
    lock: () => {},
    show: (...content: (Node | string)[]) => document.body.replaceChildren(...content),
    form(write: VatWrite) {
      writes.push(write);
      // Both elements are made detached; they can be found by label or press only once they are
      // put on the page.
      return { form: document.createElement('form'), save: document.createElement('button') };
    },
    choose: () => {},
    showSource: vi.fn(),
    showJournal: vi.fn(),
  } as unknown as VatView;

  const control = (label: string) => {
    const found = [...document.querySelectorAll('label')].find(({ textContent }) => textContent === label);
    return document.getElementById(found?.htmlFor ?? '') as HTMLInputElement;
  };
  return {
    view,
    said,
    control,
    enter(label: string, value: string): void {
      control(label).value = value;
      // The value is set by script, which fires nothing, so the change is announced by hand.
      control(label).dispatchEvent(new Event('change', { bubbles: true }));
    },
    press: (label: string) =>
      [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label)?.click(),
    // Reading may throw when the form is incomplete; before any form was asked for, the result is
    // an empty object.
    sends: (): Fields => writes.at(-1)?.read().data ?? {},
    /** The document that is posted with it. */
    posts: (): Fields => writes.at(-1)?.read().document ?? {},
    text: () => document.body.textContent,
  };
}
