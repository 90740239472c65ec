type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** The fields of a form in their order, but for those that nobody types twice. */
export const typedFields = (form: Element): Field[] =>
  [...form.querySelectorAll<Field>('input[id], select[id], textarea[id]')].filter(
    ({ type }) => !['file', 'password', 'hidden'].includes(type),
  );

/** Enters a value as a person would. */
export function enter(field: Field, value: string | boolean): void {
  // An event of a field that didn't change could redraw the whole form.
  if (contentOf(field) === value) return;
  if (typeof value === 'string') field.value = value;
  else (field as HTMLInputElement).checked = value;
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}

const isSwitch = (field: Field): field is HTMLInputElement => field.type === 'checkbox' || field.type === 'radio';
export const contentOf = (field: Field): string | boolean => (isSwitch(field) ? field.checked : field.value);
