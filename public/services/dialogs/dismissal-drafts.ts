import { definiteRefusal, wasNotSent } from '../../shared/api-error.ts';

/** What is known of one layer or page: what was typed there, and what it has sent. */
export interface Draft {
  /** Rises with each layer that opens; 0 for a page. */
  readonly order: number;
  /** Where the focus was when the layer opened. */
  readonly origin: Element | null;
  /** The fields as they were opened or saved last. */
  fields: string;
  isDirty: boolean;
  /** Dirty without a form, so only `clean` ends it. */
  isSticky: boolean;
  readonly forms: Set<HTMLFormElement>;
  /** Rises with each edit, so that a save doesn't clear what was typed while it ran. */
  edits: number;
  /** Writes on their way. */
  writes: number;
  /** Writes that failed without telling whether they arrived. */
  readonly doubts: Set<object>;
}

/** The attribute of a page that is asked about before it is left. */
const MARK = 'data-navigation-dirty';

export const createDraft = (element: Element, order = 0, origin: Element | null = null): Draft => ({
  order,
  origin,
  fields: fieldsOf(element),
  isDirty: false,
  isSticky: false,
  forms: new Set(),
  edits: 0,
  writes: 0,
  doubts: new Set(),
});

/** The values of all fields. Passwords and files are no draft. */
export function fieldsOf(element: Element): string {
  const fields = element.querySelectorAll<HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>(
    'input:not([type="password"], [type="file"]), textarea, select',
  );
  return JSON.stringify([...fields].map((field) => [field.id || field.name, enteredIn(field)]));
}

const enteredIn = (field: Element & { value: string }) =>
  field instanceof HTMLInputElement && /^(checkbox|radio)$/.test(field.type) ? field.checked : field.value;

export function touch(draft: Draft): void {
  draft.isDirty = true;
  draft.edits += 1;
}

export function touchPage(page: Element, draft: Draft, form: HTMLFormElement | undefined): void {
  page.setAttribute(MARK, '');
  touch(draft);
  if (form) draft.forms.add(form);
  else draft.isSticky = true;
}

/** Forgets what was typed. What was sent and has no answer yet still counts. */
export function forgetEdits(element: Element, draft: Draft | undefined): void {
  element.removeAttribute(MARK);
  if (!draft) return;
  draft.isDirty = false;
  draft.isSticky = false;
  draft.forms.clear();
}

export function clean(element: Element, draft: Draft | undefined): void {
  forgetEdits(element, draft);
  if (!draft) return;
  draft.doubts.clear();
  draft.fields = fieldsOf(element);
}

export const isMarked = (element: Element): boolean => element.hasAttribute(MARK);

export function removeMarks(): void {
  for (const page of document.querySelectorAll(`[${MARK}]`)) page.removeAttribute(MARK);
}

/** A form that was drawn anew or reset takes its edits with it. */
export function settleForms(page: Element, draft: Draft | undefined, reset?: EventTarget | null): void {
  if (!draft?.isDirty || draft.isSticky || draft.forms.size === 0) return;
  for (const form of draft.forms) if (form === reset || !page.contains(form)) draft.forms.delete(form);
  if (draft.forms.size === 0) forgetEdits(page, draft);
}

/** Runs a write and notes on the draft what became of it. */
export async function trackDraft<Result>(element: Element, draft: Draft, run: () => Promise<Result>): Promise<Result> {
  const { edits, doubts } = draft;
  const sent = fieldsOf(element);
  // What was in doubt before is what this write repeats; its answer settles that, and no other write's.
  const repeated = [...doubts];
  const settle = () => {
    for (const write of repeated) doubts.delete(write);
  };
  draft.writes += 1;
  try {
    const result = await run();
    settle();
    draft.fields = sent;
    if (draft.edits === edits) forgetEdits(element, draft);
    return result;
  } catch (error) {
    settle();
    const isSettled =
      definiteRefusal(error) ||
      wasNotSent(error) ||
      (error instanceof Object && 'settled' in error && error.settled === true);
    if (!isSettled) doubts.add({});
    throw error;
  } finally {
    draft.writes -= 1;
  }
}
