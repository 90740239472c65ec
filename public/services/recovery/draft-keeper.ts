import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import type { CommandStateId } from './command-drafts.ts';

/** Keeps something unfinished for the person and the business that are signed in, while it is still being changed. */
export interface DraftKeeper {
  /** What the last visit left; undefined when there is none. Until this was read, nothing is written over it. */
  load(): Promise<unknown>;
  /** Call it after every change. Ends when the draft is stored as it stands now, or can't be. */
  keep(): Promise<void>;
  /** Nothing would go with the page: the draft is stored as it stands now. */
  isKept(): boolean;
  /** Leaves what is stored as it is, until it is read again. */
  release(): void;
}

/** No JSON text. */
const NOBODY_KNOWS = '';

/** `read` gives the draft as it is now; undefined when there is none any more. */
export function createDraftKeeper(id: CommandStateId, read: () => unknown): DraftKeeper {
  /** For whom it was read. */
  let owner: OwnerSnapshot | undefined;
  /** What is stored, as text. */
  let stored: string | undefined;
  let saving: Promise<void> | undefined;

  /** One save at a time: what changes meanwhile is saved after it. */
  async function save(): Promise<void> {
    // All that one tap changes is one change.
    await Promise.resolve();
    while (owner?.holds()) {
      const draft = read();
      const text = JSON.stringify(draft);
      if (text === stored) break;
      stored = text;
      const drafts = globalThis.ZarlenCommandDrafts;
      try {
        await (draft === undefined ? drafts?.discardCommandState(id) : drafts?.saveCommandState(id, draft));
      } catch (error) {
        console.warn(`[drafts] ${id} could not be kept:`, error);
        // What lies there may be sold by now: the next change tries again.
        stored = NOBODY_KNOWS;
        if (JSON.stringify(read()) === text) break;
      }
    }
    // In the very turn of the last look: a change after it needs a save of its own.
    saving = undefined;
  }

  return {
    async load() {
      const reader = businessOwner();
      const draft = await globalThis.ZarlenCommandDrafts?.loadCommandState(id);
      stored = JSON.stringify(draft);
      owner = reader;
      return draft;
    },
    keep() {
      saving ??= save();
      return saving;
    },
    isKept: () => !saving && owner?.holds() === true && JSON.stringify(read()) === stored,
    release() {
      owner = undefined;
    },
  };
}
