import { element } from '../../core/element.ts';
import { say } from '../../core/phrases.ts';
import { isOffline } from '../../core/state.ts';
import { isOffered } from '../dialogs/narrow-choices.ts';

/** What stood in a field with a name. */
export interface EnteredField {
  name: string;
  value: string;
  /** The words of the choice, where the field is a list. */
  label: string | undefined;
  /** Nobody has typed the value: it stood there from the beginning. */
  isGiven?: boolean;
}

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const controlsOf = (form: HTMLFormElement) =>
  [...form.querySelectorAll<Control>('input[name], select[name], textarea[name]')].map((control) => ({
    control,
    list: control instanceof HTMLSelectElement ? control : undefined,
    box: control instanceof HTMLInputElement && /^(checkbox|radio)$/.test(control.type) ? control : undefined,
  }));

export const enteredIn = (form: HTMLFormElement): EnteredField[] =>
  controlsOf(form)
    .filter(({ box }) => !box || box.checked)
    .map(({ control, list, box }) => ({
      name: control.name,
      value: control.value,
      label: list?.selectedOptions[0]?.text,
      isGiven: !box && control.value === givenIn(control),
    }));

const givenIn = (control: Control): string | undefined =>
  control instanceof HTMLSelectElement
    ? ([...control.options].find((option) => option.defaultSelected) ?? control.options[0])?.value
    : control.defaultValue;

/** Fills a form with what was entered before. With `typedOnly`, what nobody had touched stays as the form gives it now. */
export function enterAgain(form: HTMLFormElement, entered: readonly EnteredField[], { typedOnly = false } = {}): void {
  // Lines of a table repeat their names.
  const left = [...entered];
  for (const { control, list, box } of controlsOf(form)) {
    const at = left.findIndex(({ name, value }) => name === control.name && (!box || value === box.value));
    const [before] = at < 0 ? [] : left.splice(at, 1);
    if (box) box.checked = before !== undefined;
    if (!before || box || (typedOnly && before.isGiven)) continue;
    const { value, label = value } = before;
    if (list && !isOffered(list, value)) list.add(goneChoice(list, value, label));
    control.value = value;
  }
}

/** What was chosen has gone from the list, such as a supplier who was archived meanwhile: whoever sends the form has to see it. */
function goneChoice(list: HTMLSelectElement, value: string, name: string): HTMLOptionElement {
  // A list that was kept for use offline lacks who is new.
  const isGone = list.matches('[data-records]') && !isOffline();
  // Only shown: the field goes on holding the name as it was.
  return element('option', { value, ...(isGone && { label: say(['{name} (no longer offered)', { name }]) }) }, name);
}
