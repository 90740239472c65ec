import { asksForSignUp } from '../../../services/session/sign-up-link.ts';
import type { Shell } from '../context.ts';

/** Shows that the books are being opened, in place of the sign-in form; gives back what brings the form back. */
export function showRestoring({ $ }: Shell): () => void {
  const card = $('#authCard');
  // On a slow line somebody is typing by now, or reading what a new account asks for.
  if (!card || card.contains(document.activeElement) || asksForSignUp(globalThis.location)) return () => {};
  let note = $('#authRestoring');
  if (!note) {
    note = document.createElement('div');
    note.id = 'authRestoring';
    note.className = 'auth-restoring';
    note.setAttribute('role', 'status');
    note.innerHTML = '<i aria-hidden="true"></i><span data-i18n="Opening your books…">Opening your books…</span>';
    card.prepend(note);
  }
  note.hidden = false;
  card.classList.add('restoring');
  return () => {
    card.classList.remove('restoring');
    if (note) note.hidden = true;
  };
}
