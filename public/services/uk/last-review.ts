/**
 * Many reviews of a year end rest on the same evidence. Gives what makes the button of a proof: while its fields are empty, it
 * fills them with those of the proof that was filled in last, to be looked at and changed.
 */
export function lastReviews() {
  let last: readonly string[] | undefined;
  /** Proofs that were drawn before there was anything to take over. */
  let waiting: (() => void)[] = [];

  return (
    fields: HTMLElement,
    makeButton: (label: string, press: () => void) => HTMLButtonElement,
  ): HTMLButtonElement => {
    const controls = [...fields.querySelectorAll<HTMLInputElement>('input:not([type=file])')];
    const button = makeButton('Same as the last review', () => {
      for (const [at, control] of controls.entries()) control.value = last?.[at] ?? '';
      controls[0]?.focus();
      fields.dispatchEvent(new Event('input', { bubbles: true }));
    });

    function update(): void {
      const typed = controls.map(({ value }) => value);
      if (typed.every(Boolean)) last = typed;
      button.hidden = !last || typed.some(Boolean);
      if (!last) return;
      const shown = waiting;
      waiting = [];
      for (const show of shown) show();
    }
    fields.addEventListener('input', update);
    update();
    if (!last) waiting.push(update);
    return button;
  };
}
