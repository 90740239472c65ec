import { describe, endDescription } from '../../core/described-by.ts';
import { element } from '../../core/element.ts';
import { say } from '../../core/phrases.ts';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const CONTROLS = ':is(input, select, textarea)';

/**
 * What a form misses stands below its fields, as what it refuses later does: the browser's own bubbles are in its language, name
 * one field at a time and are gone with the next touch.
 */
export function installEmptyFields(): void {
  document.addEventListener('invalid', tellBelow, { capture: true });
  // Before whoever reads the field, and may find something else wrong with it.
  for (const event of ['input', 'change']) {
    document.addEventListener(event, ({ target }) => clear(target), true);
    document.addEventListener(event, ({ target }) => clearFilled(target));
  }
}

function tellBelow(event: Event): void {
  const field = event.target;
  if (!(field instanceof HTMLElement) || !field.matches(CONTROLS)) return;
  event.preventDefault();
  const control = field as Control;
  if (firstOf(control) !== control) return;
  const note = showProblem(control, say(problemOf(control)));
  missed.add(control);
  if (control.form && control.form.querySelector(`${CONTROLS}:invalid`) !== control) return;
  // Of several, only the one to which the person is led is read out: the others say no name.
  note.setAttribute('role', 'alert');
  control.focus();
}

/** Says below a field what is wrong with it, until it is changed or `clearProblem` is told. */
export function showProblem(control: HTMLElement, problem: string): HTMLElement {
  clearProblem(control);
  last += 1;
  const id = `refused-${last}`;
  const note = element('small', { id }, problem);
  (control.closest('.f, .fld, .check') ?? control.parentElement)?.append(note);
  control.setAttribute('aria-invalid', 'true');
  describe(control, id);
  notes.set(control, note);
  return note;
}

export function clearProblem(control: HTMLElement): void {
  control.setAttribute('aria-invalid', 'false');
  missed.delete(control);
  const note = notes.get(control);
  if (!note) return;
  notes.delete(control);
  endDescription(control, note.id);
  note.remove();
}

let last = 0;
const notes = new WeakMap<EventTarget, HTMLElement>();
/** What the browser itself missed, and not what a form refused later. */
const missed = new WeakSet<Element>();

/** Of radio buttons, the first one stands for the whole group. */
const firstOf = (field: Control): Element =>
  (field.type === 'radio' && field.form?.querySelector(`[type="radio"][name="${CSS.escape(field.name)}"]`)) || field;

function clear(changed: EventTarget | null): void {
  if (!(changed instanceof HTMLElement) || !changed.matches(CONTROLS)) return;
  const field = firstOf(changed as Control);
  if (notes.has(field) && field instanceof HTMLElement) clearProblem(field);
}

/** One field may fill others, such as a tax code its rate. */
function clearFilled(changed: EventTarget | null): void {
  if (!(changed instanceof HTMLElement) || !changed.matches(CONTROLS)) return;
  for (const field of (changed as Control).form?.querySelectorAll<Control>('[aria-invalid="true"]:valid') ?? [])
    if (missed.has(field)) clearProblem(field);
}

function problemOf({ validity, validationMessage, type }: Control): string {
  if (!validity.valueMissing) return validationMessage;
  if (type === 'checkbox') return 'Tick this box to go on.';
  return type.startsWith('select') || type === 'radio' ? 'Choose one.' : 'Fill this in.';
}
