import type { PageTargets } from '../../shared/events.ts';
import type { OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { onRelease } from '../../shared/release-events.ts';

/** A dialog that shows what belongs to one sign-in and one screen, and goes with them. */
export interface OwnedDialog {
  /** Aborts when the dialog goes, however that happens; give it to everything that the dialog waits for. */
  readonly signal: AbortSignal;
  /** Ask before every action and after every wait. */
  isCurrent(): boolean;
  /** Closes for the person, who finds the focus where it was before. */
  close(): void;
}

/** Shows the dialog above the page until it is closed, Escape is pressed, or the sign-in or the screen ends. */
export function openOwnedDialog(
  page: PageTargets,
  dialog: HTMLDialogElement,
  { owner, invoker }: { owner: OwnerSnapshot; invoker: HTMLElement },
): OwnedDialog {
  const open = new AbortController();
  const { signal } = open;

  function dispose(): void {
    if (signal.aborted) return;
    open.abort();
    dialog.close();
    dialog.remove();
  }

  function close(): void {
    if (signal.aborted) return;
    dispose();
    if (invoker.isConnected && invoker.getClientRects().length > 0) invoker.focus();
  }

  dialog.addEventListener('cancel', (event) => {
    event.preventDefault();
    close();
  });
  onRelease(page, 'screen', dispose, { signal });
  document.body.append(dialog);
  dialog.showModal();
  return { signal, isCurrent: () => !signal.aborted && dialog.isConnected && owner.holds(), close };
}
