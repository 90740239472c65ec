import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

export const KEY_LOST =
  'This device has lost the key of its books, so they can’t be opened. What was uploaded is safe on the server. Delete this copy, and the books are downloaded again; what was never uploaded from this device is lost.';
const UNKNOWN_FORM =
  'Another version of the app has written these books. Reload the page first. If that doesn’t help, delete this copy, and the books are downloaded again; what was never uploaded from this device is lost.';
const NOT_READ = 'The books saved on this device could not be read. Nothing was changed. Try again.';
const STILL_NOT_READ =
  'The books on this device can’t be read. Reload the page to try once more. If that doesn’t help, delete this copy, and the books are downloaded again; what was never uploaded from this device is lost.';

/** Tells the person why the saved books don't open, and what can be done. */
export interface UnreadBook {
  tell(error: unknown): void;
  /** The books were read. */
  forget(): void;
}

export function createUnreadBook(shell: Shell): UnreadBook {
  /** The book that could not be read at the last try. Its storage may be damaged for good. */
  let failed: string | null | undefined;

  return {
    tell(error) {
      console.warn('[store] vault read failed:', reasonOf(error, String(error)));
      const code = codeOf(error);
      const { STORE_KEY: key } = shell.STORE_STATE;
      // Another tab may have changed the PIN a moment ago. The copy is as good as before.
      if (shell.bookLocked()) shell.showPinGate('unlock');
      else if (code === 'BOOK_LOCKED' || code === 'BOOK_UNREADABLE') shell.showPinGate('unreadable', KEY_LOST);
      else if (code === 'BOOK_UNKNOWN') shell.showPinGate('unreadable', UNKNOWN_FORM);
      else if (code === 'BOOK_OPEN_ELSEWHERE') shell.showPinGate('error', reasonOf(error, NOT_READ));
      else if (failed === key) shell.showPinGate('unreadable', STILL_NOT_READ);
      else {
        failed = key;
        shell.showPinGate('error', NOT_READ);
      }
    },
    forget() {
      failed = undefined;
    },
  };
}
