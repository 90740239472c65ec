/** Disables a button while it works, and shows the label if there is one. Gives the function that restores the button. */
export function busy(button: HTMLButtonElement, label?: string): () => void {
  const content = label ? [...button.childNodes] : null;
  button.disabled = true;
  button.setAttribute('aria-busy', 'true');
  if (label) button.textContent = label;
  return () => {
    button.disabled = false;
    button.removeAttribute('aria-busy');
    if (content) button.replaceChildren(...content);
  };
}

/** Shows on a button that its work goes on, if it takes time. Disabled, the button would lose the focus. */
export function showWork(button: HTMLElement, work: unknown): void {
  if (!(work instanceof Promise)) return;
  button.ariaBusy = 'true';
  void work.finally(() => {
    button.ariaBusy = null;
  });
}
