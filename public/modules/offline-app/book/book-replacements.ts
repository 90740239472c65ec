import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { emptyLists, replaceLists } from './snapshot.ts';

/** Books that take the place of the one on this device. */
export interface BookReplacements {
  /** Gives up a copy that doesn't open and downloads the books again. Until they are there, the copy stays. */
  downloadBookAgain(onStatus?: (message: string) => void): Promise<boolean>;
  adoptRebuiltBook(staged: ShellBook, cursor: number): Promise<boolean>;
}

/** How far the book of the active business is. */
export interface BookState {
  isOpen: boolean;
  /** The stored copy stays until something has arrived to take its place. */
  isDownloading: boolean;
  /** The copy that was read is readable by anyone, and the lock seals by now. */
  sealAgain: boolean;
}

export function bookReplacements(shell: Shell, state: BookState, opened: () => void): BookReplacements {
  const { D, STORE_STATE, PULL_STATE } = shell;
  const owner = () => businessOwner(() => [STORE_STATE.STORE_KEY]);

  return {
    async downloadBookAgain(onStatus) {
      const key = STORE_STATE.STORE_KEY;
      const reader = owner();
      if (!key) return false;
      shell.setPullCursor(0);
      PULL_STATE.bookCursor = null;
      state.isOpen = true;
      state.isDownloading = true;
      await shell.pullNow(onStatus);
      if (!reader.holds()) return false;
      state.isDownloading = false;
      if (shell.pullCursor() === 0) {
        state.isOpen = false;
        return false;
      }
      if (shell.bookSessionOnly()) {
        // What is kept for the open page only has replaced nothing on the disk.
        await globalThis.ZarlenVault?.remove(key);
        if (!reader.holds()) return false;
      }
      opened();
      return shell.persistNow();
    },

    async adoptRebuiltBook(staged, cursor) {
      if (!STORE_STATE.STORE_KEY || shell.bookLocked() || !Number.isSafeInteger(cursor) || cursor < 0) return false;
      const adopter = owner();
      emptyLists(D);
      replaceLists(D, staged);
      PULL_STATE.bookCursor = cursor;
      state.isOpen = true;
      state.sealAgain = false;
      const saved = await shell.persistNow();
      if (!adopter.holds()) return false;
      if (saved) {
        shell.setPullCursor(cursor);
        shell.unmarkCleared();
      }
      shell.bookChanged();
      return saved;
    },
  };
}
