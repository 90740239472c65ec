/** A button at work can't be pressed and says what it does. Gives back what puts it back as it was. */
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
