import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import type { LocalEntryKind } from '../../../services/ledger/local-journal-recovery.ts';
import type { Shell } from '../context.ts';
import { isEntryInBook } from './unconfirmed-entries.ts';

/** An entry made on this device whose saving nobody confirmed, while its panel offers it. */
interface UnconfirmedEntry {
  readonly kind: LocalEntryKind;
  readonly id: string;
  /** The panel still stands before the person whose entry it is. */
  isShown(): boolean;
  /** Saves the entry after all. False when the person said no. */
  saveNow(): Promise<boolean>;
  /** Goes on once the entry stands in the book. */
  showSaved(): void;
  tellFailure(error: unknown): void;
}

export const answersMarkup = (saveNow: string) => html`<div class="answers">
    <button type="button" class="btn" data-pending="retry">${inMarkup(saveNow)}</button>
    <button type="button" class="btn" data-pending="discard">${inMarkup('Drop it, if it was never saved')}</button>
  </div>`;

/** Lets the person save the entry of a panel or drop it, with the buttons of `answersMarkup`. */
export function serveAnswers(shell: Shell, panel: HTMLElement, entry: UnconfirmedEntry): void {
  const { kind, id, isShown, saveNow, showSaved, tellFailure } = entry;

  function serve(answer: string, work: () => Promise<void>): void {
    const button = shell.$<HTMLButtonElement>(`[data-pending="${answer}"]`, panel);
    button?.addEventListener('click', async () => {
      if (button.disabled || !isShown()) return;
      shell.tap();
      button.disabled = true;
      try {
        await work();
      } catch (error) {
        tellFailure(error);
      } finally {
        button.disabled = false;
      }
    });
  }

  serve('retry', async () => {
    if ((await saveNow()) && isShown()) showSaved();
  });
  serve('discard', async () => {
    await globalThis.ZarlenLocalJournalRecovery?.discardUnpostedLocalJournal({
      kind,
      current: isShown,
      exists: (entryId) => isEntryInBook(kind, entryId),
    });
    void shell.remindOfEntries();
    // It may have been stored since the panel was drawn.
    if (isEntryInBook(kind, id)) showSaved();
    else panel.remove();
  });
}
