import { element } from '../../core/element.ts';
import { textFinder } from '../../shared/search-text.ts';
import { LONG_LIST, narrowingField, offerChoices, type SearchedChoice } from '../dialogs/narrow-choices.ts';
import type { PreparationTools } from './preparation-tools.ts';

/** A choice: its value, and the text that people read. */
type Choice = readonly [value: string, text: string];

export interface SeveralChoice {
  readonly control: HTMLSelectElement;
  /** The values that are chosen, in the order of the list. */
  read(): string[];
}

/** More would only cost time: nobody looks through them. */
const MOST = 200;

/**
 * A list of which several can be chosen, each by a press of its own. A long one has a search field; what is chosen stays in
 * sight whatever is searched. A choice without a value only says what the list is for.
 */
export function severalChoice(
  tools: PreparationTools,
  parent: HTMLElement,
  label: string,
  { choices, kept }: { readonly choices: readonly Choice[]; readonly kept: readonly Choice[] },
): SeveralChoice {
  const control = tools.select(parent, label, []);
  control.multiple = true;
  control.classList.add('uk-several');
  const offered = new Set(choices.map(([value]) => value));
  const all = [...choices, ...kept.filter(([value]) => !offered.has(value))];
  const read = () => [...control.options].filter(({ selected }) => selected).map(({ value }) => value);

  function show(typed: string, chosen = new Set(read())): void {
    const words = typed.trim().split(/\s+/).map(textFinder);
    const found = all.filter(([, text]) => words.every((holds) => holds(text)));
    const shown = new Set(found.slice(0, MOST));
    const options = all
      .filter((choice) => shown.has(choice) || chosen.has(choice[0]))
      .map(([value, text]) => {
        const option = element('option', { value, dir: 'auto' }, text);
        option.selected = chosen.has(value);
        option.disabled = value === '';
        return option;
      });
    control.replaceChildren(...options);
    if (found.length > MOST) control.append(moreOf(found.length - MOST));
  }

  show('', new Set(kept.map(([value]) => value)));
  searchAbove(control, label, all.length)?.addEventListener('input', ({ target }) => {
    if (target instanceof HTMLInputElement) show(target.value);
  });
  pressEach(control);
  return { control, read };
}

/**
 * Gives a drop-down its choices when somebody first comes to it: a page may have thousands of them, each with thousands of
 * choices. Until then it holds what it was drawn with. `count` tells whether a search field is of use.
 */
export function chooseLate(
  control: HTMLSelectElement,
  label: string,
  count: number,
  choices: () => readonly SearchedChoice[],
): void {
  for (const option of control.options) option.defaultSelected = option.selected;
  const search = searchAbove(control, label, count);
  const fill = () => {
    for (const field of [control, search]) {
      for (const event of FIRST_TOUCH) field?.removeEventListener(event, fill);
    }
    offerChoices(control, choices());
  };
  for (const field of [control, search]) {
    for (const event of FIRST_TOUCH) field?.addEventListener(event, fill);
  }
}

/** A pointer opens the list before the focus arrives. */
const FIRST_TOUCH = ['pointerdown', 'focus'] as const;

function searchAbove(control: HTMLSelectElement, label: string, count: number): HTMLInputElement | undefined {
  if (count <= LONG_LIST) return undefined;
  control.insertAdjacentHTML('beforebegin', narrowingField(control.id, `Search: ${label}`));
  const { previousElementSibling: field } = control;
  // These workspaces stay English.
  field?.removeAttribute('data-i18n-placeholder');
  return field instanceof HTMLInputElement ? field : undefined;
}

const moreOf = (count: number) => element('option', { disabled: '' }, `${count} more: search for them`);

/** Browsers drop what was chosen before at a plain press, and what is out of sight would go unseen. */
function pressEach(control: HTMLSelectElement): void {
  control.addEventListener('mousedown', (event) => {
    const { target: option } = event;
    if (!(option instanceof HTMLOptionElement) || option.disabled || event.button !== 0) return;
    event.preventDefault();
    const { scrollTop } = control;
    option.selected = !option.selected;
    control.focus({ preventScroll: true });
    control.scrollTop = scrollTop;
    for (const name of ['input', 'change']) control.dispatchEvent(new Event(name, { bubbles: true }));
  });
}
