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
