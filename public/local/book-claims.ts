import { CodedError } from '../../packages/shared/coded-error.ts';
import type { Platform } from '../platform/platform.ts';
import type { BookFile } from './book-file.ts';

/** The sole right to write a business's stored book. */
export interface BookClaim {
  /** What this page still holds of the book and no storage does; newer than any stored image. */
  readonly unsaved: BookFile | null;
  /**
   * Lets others open the book once its last save has ended. An image given here stays in the page's memory, and keeps them
   * out, until its person returns.
   */
  release(unsaved: BookFile | null, lastSave?: Promise<unknown>): void;
}

export interface BookClaims {
  /** Fails when another tab has the book open, or this page keeps unsent work of another person in it. */
  claim(name: string, userId: string): Promise<BookClaim>;
  /** True while this page's memory is the only place of work that the server lacks. */
  keepsUnsentWork(): boolean;
}

/** Another tab that is just closing lets go within this time. */
const CLOSING_MS = 2_000;
const ASK_EVERY_MS = 100;

export function createBookClaims({ locks, timers }: Pick<Platform, 'locks' | 'timers'>): BookClaims {
  const kept = new Map<string, { userId: string; image: BookFile; saved: Promise<void>; unlock: () => void }>();
  /** What this page has closed, until the last save has ended: on a slow device that of a large book takes its time. */
  const closing = new Map<string, Promise<void>>();

  async function lock(name: string): Promise<() => void> {
    // Browsers without locks are those without a secure page: they can't seal a book, so they store none.
    if (!locks) return () => {};
    // Only the browser's answer says that there is another tab, and a busy device may be seconds late with it.
    for (let waited = 0; ; waited += ASK_EVERY_MS) {
      const unlock = await locks.take(name);
      if (unlock) return unlock;
      if (waited >= CLOSING_MS) throw openElsewhere();
      await timers.wait(ASK_EVERY_MS);
    }
  }

  return {
    keepsUnsentWork: () => kept.size > 0,
    async claim(name, userId) {
      const own = kept.get(name);
      if (own && own.userId !== userId) throw heldForAnother();
      kept.delete(name);
      await closing.get(name);
      const unlock = own?.unlock ?? (await lock(name));
      // A save that is still under way has to end first. Otherwise it would replace what is stored next.
      await own?.saved;
      return {
        unsaved: own?.image ?? null,
        release(unsaved, lastSave = Promise.resolve()) {
          const saved = lastSave.then(nothing, nothing);
          if (unsaved) kept.set(name, { userId, image: unsaved, saved, unlock });
          else closing.set(name, saved.then(unlock));
        },
      };
    },
  };
}

const nothing = () => {};

const openElsewhere = () =>
  new CodedError(
    'BOOK_OPEN_ELSEWHERE',
    'The books of this business are open in another tab or window. Close it, then try again.',
  );

const heldForAnother = () =>
  new CodedError(
    'BOOK_HELD_FOR_ANOTHER',
    'This page still holds work of another person that has not reached the server. Let that person sign in again to send it, or reload the page to give it up.',
  );
