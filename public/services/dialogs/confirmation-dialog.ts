import { withoutOverrides } from '../../shared/reading-order.ts';

/**
 * Asks above everything else on the page, other dialogs included, and gives the value of the button that closed the
 * dialog; without a button (Escape, the back gesture) that is empty text. The focus returns to where it was.
 */
export async function answerOf(dialog: HTMLDialogElement): Promise<string> {
  dialog.classList.add('overlay__panel', 'overlay__panel--small', 'confirmation');
  document.body.append(dialog);
  dialog.showModal();
  await new Promise((closed) => dialog.addEventListener('close', closed, { once: true }));
  dialog.remove();
  return dialog.returnValue;
}

/** Text goes in as text, wherever it came from. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  attributes: Readonly<Record<string, string>>,
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name);
  for (const [attribute, value] of Object.entries(attributes)) made.setAttribute(attribute, value);
  made.append(...content.map((part) => (typeof part === 'string' ? withoutOverrides(part) : part)));
  return made;
}
