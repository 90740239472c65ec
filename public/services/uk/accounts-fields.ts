import { element } from '../../core/element.ts';
import { fieldsOf, refuse } from '../answers/answer-reading.ts';
import { placeOf, type UKChoices } from './fields.ts';
import type { Fields, PreparationTools } from './preparation-tools.ts';

// What a saved draft holds, for the fields that begin with it

export const savedText = (record: Fields, key: string): string => {
  const { [key]: value } = record;
  return typeof value === 'string' ? value : '';
};

export const savedTexts = (record: Fields, key: string): string[] =>
  listIn(record, key).filter((value) => typeof value === 'string');

export const savedRows = (record: Fields, key: string): Fields[] => listIn(record, key).map(fieldsOf);

function listIn(record: Fields, key: string): readonly unknown[] {
  const { [key]: list } = record;
  return Array.isArray(list) ? list : [];
}

/** What stands in a field, without the blanks around it. */
export type TextReader = () => string;

export const typed = ({ value }: HTMLInputElement): string => value.trim();

/** A number of digits only, such as GBP pence. Nobody has to fill it in; whoever reads it says what it lacks. */
export function digitsField(
  tools: PreparationTools,
  parent: HTMLElement,
  label: string,
  value: unknown,
): HTMLInputElement {
  const control = tools.field(parent, label, 'text', value);
  control.inputMode = 'numeric';
  return control;
}

/** The browser itself refuses what is no whole count of pence, with a minus only where that is said. */
export function exactPence(control: HTMLInputElement, isSigned = false): HTMLInputElement {
  control.inputMode = isSigned ? 'text' : 'numeric';
  control.setAttribute('pattern', String.raw`\s*(?:0|${isSigned ? '-?' : ''}[1-9]\d{0,29})\s*`);
  control.title = 'Whole pence, without separators';
  return control;
}

/** One of the given keys. Where the saved one isn't among them, the first is chosen. */
export function choiceField<Key extends string>(
  tools: PreparationTools,
  parent: HTMLElement,
  label: string,
  choices: readonly (readonly [Key, string])[],
  value: unknown,
): { readonly control: HTMLSelectElement; read(): Key } {
  const control = tools.select(parent, label, choices, value);
  return {
    control,
    read: () => choices.find(([key]) => key === control.value)?.[0] ?? refuse(`Choose again: ${label}`),
  };
}

/**
 * A required choice, with nothing chosen at the start. What was saved and is no longer offered stays chosen, and is saved again as
 * it was.
 */
export function keptChoice(
  tools: PreparationTools,
  parent: Element,
  label: string,
  offered: UKChoices,
  saved: unknown,
): HTMLSelectElement {
  const kept = String(saved ?? '');
  const isGone = kept !== '' && !offered.some(([value]) => value === kept);
  const choices: UKChoices = [
    ['', 'Not assessed'],
    ...offered,
    ...(isGone ? [[kept, `Retained original: ${kept}`] as const] : []),
  ];
  return tools.select(parent, label, choices, kept, true);
}

/** Hidden controls are disabled too: what isn't asked never keeps the form from being sent. */
export function showIf(
  isShown: boolean,
  ...asked: readonly (HTMLFieldSetElement | HTMLSelectElement | HTMLInputElement)[]
): void {
  for (const one of asked) {
    one.disabled = !isShown;
    const area = one instanceof HTMLFieldSetElement ? one : placeOf(one);
    if (area) area.hidden = !isShown;
  }
}

export interface RowList<Reading> {
  /** Adds a row with a title and a button that takes it out again; `draw` fills it and gives its reader. */
  add(label: string, draw: (row: HTMLFieldSetElement) => () => Reading): void;
  /** The rows that are there, in their order. */
  read(): Reading[];
  readonly count: number;
}

/** Rows that people add and remove. A number is never used again: it may stand in somebody's notes. */
export function rowList<Reading>(
  tools: PreparationTools,
  parent: HTMLElement,
  { most, full, isNumbered = true, remove = (label) => `Remove ${label.toLowerCase()}` }: RowListOptions,
): RowList<Reading> {
  const list = element('div', { class: 'uk-fields' });
  parent.append(list);
  const readers = new Map<HTMLElement, () => Reading>();
  let number = 0;
  return {
    add(label, draw) {
      if (readers.size >= most) {
        full();
        return;
      }
      number += 1;
      const row = tools.section(list, isNumbered ? `${label} ${number}` : label);
      row.classList.add('uk-row');
      readers.set(row, draw(row));
      row.append(
        tools.button(remove(label), () => {
          readers.delete(row);
          row.remove();
          parent.querySelector<HTMLElement>(':scope > button')?.focus();
          parent.dispatchEvent(new Event('change', { bubbles: true }));
        }),
      );
    },
    read: () => Array.from(readers.values(), (read) => read()),
    get count() {
      return readers.size;
    },
  };
}

interface RowListOptions {
  readonly most: number;
  /** Says that there can't be another one. */
  readonly full: () => void;
  /** True where it isn't said. */
  readonly isNumbered?: boolean;
  readonly remove?: (label: string) => string;
}
