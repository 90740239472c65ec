import { onChosen } from '../core/on-chosen.ts';
import { type FindChoices, offerChoices, type SearchedChoice } from '../services/dialogs/narrow-choices.ts';

/**
 * Makes a line of whatever is chosen in a field above the lines, which then is ready for the next:
 *
 *   fields: recordChoice('add', 'Add product', products, { none: 'Choose a product…' }),
 *   …
 *   pickLines(part(form, '[name="add"]'), (id) => lines.add(lineOf(id)), offered(products), findAmong(dialog, 'products', products));
 */
export function pickLines(
  field: HTMLSelectElement,
  add: (id: string) => void,
  choices: readonly SearchedChoice[],
  find?: FindChoices,
): void {
  const search = document.querySelector<HTMLInputElement>(`[data-narrows="${field.id}"]`);
  const take = () => {
    const { value } = field;
    // What is found while somebody types isn't chosen yet.
    if (!value || document.activeElement === search) return;
    field.value = '';
    if (search) search.value = '';
    search?.dispatchEvent(new Event('input', { bubbles: true }));
    add(value);
  };
  offerChoices(field, choices, find);
  onChosen(field, take);
  search?.addEventListener('blur', take);
}
