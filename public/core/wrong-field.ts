import { reasonOf } from '../shared/reason-of.ts';

/** Refuses what was typed into one field, and leads back to it. */
export class WrongField extends Error {
  constructor(
    readonly field: string,
    sentence: string,
  ) {
    super(sentence);
  }
}

/** Reads what was typed into a field. What the reader refuses leads back there. */
export function checked<Value>(field: string, read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    throw new WrongField(field, reasonOf(error));
  }
}

/** Puts the focus into the field that an error speaks of, or else into one that is marked as wrong. */
export function showWrongField(form: HTMLFormElement, error: unknown): void {
  const named = error instanceof WrongField && form.elements.namedItem(error.field);
  const wrong = named || form.querySelector('[aria-invalid="true"]');
  if (wrong instanceof HTMLElement) wrong.focus();
}
