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
