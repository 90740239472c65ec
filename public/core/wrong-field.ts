/** Refuses what was typed into one field, and leads back to it. */
export class WrongField extends Error {
  constructor(
    readonly field: string,
    sentence: string,
  ) {
    super(sentence);
  }
}

/** Puts the focus into the field that an error speaks of, if it speaks of one. */
export function showWrongField(form: HTMLFormElement, error: unknown): void {
  const wrong = error instanceof WrongField && form.elements.namedItem(error.field);
  if (wrong instanceof HTMLElement) wrong.focus();
}
