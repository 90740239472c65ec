import type { Phrase } from '../../../core/phrases.ts';
import type { Shell } from '../context.ts';

/** What follows the saving of a record. */
interface SavedRecord {
  /** Said once the book is stored. A document that the server or the device book has already says so itself. */
  message?: Phrase | undefined;
  /** The page on which the record stands now. */
  page?: string | undefined;
  /** The form it was entered in, and its code, for who waits for it elsewhere. */
  added?: readonly [kind: string, code: string] | undefined;
}

/**
 * Ends the save of an entry form: keeps the record, sends it soon, shows it. Gives the answer of the save function. What this book
 * alone has is stored first, for a page may end as soon as its form has closed; whoever has gone on meanwhile stays there.
 */
export async function finishSave(shell: Shell, { message, page, added }: SavedRecord = {}): Promise<true> {
  shell.queue();
  if (message) {
    const isHere = shell.captureWriteView();
    // A browser without a PIN keeps none of it: only the server does.
    if (shell.callIfThere('bookSessionOnly')) await shell.callIfThere('sendNewRecords');
    await shell.saySaved(message);
    if (!isHere() || !shell.$('#formSheet.on')) return true;
  }
  if (added && shell.callIfThere('goBackWith', ...added)) {
    // The person is back in the form that needed this record.
  } else if (page) {
    // A form that is still open would hold its page back.
    shell.closeSheets();
    if (!shell.offers('hasScreen') || shell.hasScreen(page)) shell.go(page);
    // The form may have been opened from the account's drawer, which would go on covering the page.
    else shell.callIfThere('drawers', false, false);
  }
  return true;
}
