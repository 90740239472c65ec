/** What `Dismissal` asks the owner of a page or a layer (a dialog, sheet or drawer) before that is left. */
export interface DismissalOwner {
  close(): void;
  /** A write of the owner is on its way. */
  busy?(): boolean;
  /** The owner holds a submission whose result is still open. */
  uncertain?(): boolean;
  /** Whether nothing would be missed, though somebody has typed or tapped there. */
  isEmpty?(): boolean;
  /** Keeps the draft on its screen for this session. */
  retainDraft?(): unknown;
  /** Stores the draft for good. */
  saveDraft?(): unknown;
  /** False when the draft must not be thrown away. */
  canDiscard?(): boolean;
  discard?(): unknown;
}

/** Decides what Escape, Back, a tap outside and the ways of navigating do, and asks before typed work is lost. */
export interface Dismissal {
  /** Closes the layer, by default the top one. False when there was nothing to close. */
  dismiss(element?: Element): boolean;
  back(): boolean;
  traverseBack(): boolean;
  /**
   * True when the navigation waits for an answer: don't navigate now, `run` is called later if the person leaves. `isPage`: it
   * leads on to a page of the shell. `isForm`: it opens a form over the page that is shown. `isView`: the page shows something
   * else and keeps what was typed, so nobody is asked.
   */
  guardRoute(
    run: () => void,
    to?: { readonly isPage?: boolean; readonly isForm?: boolean; readonly isView?: boolean },
  ): boolean;
  refresh(): void;
  /** Leaving asks first while the write runs. */
  trackWrite<Result>(run: () => Promise<Result>): Promise<Result>;
  markDirty(element: Element, form?: HTMLFormElement): void;
  /** Call it after a confirmed save: nothing is left to ask about. `goesOn`: the next entry usually begins here at once. */
  markClean(element: Element, options?: { readonly goesOn?: boolean }): void;
  handoff<Result>(run: () => Result): Result;
  /** Gives back what undoes it. */
  register(element: Element, owner: DismissalOwner): () => void;
  /** The handler answers true when it went back itself. */
  setRouteBack(handler: () => unknown): void;
}

/** How the shell closes its own sheets and drawers. */
export interface ShellDismissal {
  close(sheet: HTMLElement): void;
  drawers(): void;
}

declare global {
  var ZarlenDismissal: Dismissal | undefined;
  var DodevaVhellDismissal: ShellDismissal | undefined;
}

/** The page can be left without a question: nothing in it still waits to be saved. */
export function markSaved(place: Element): void {
  const screen = place.closest('.page');
  if (screen) globalThis.ZarlenDismissal?.markClean(screen);
}
