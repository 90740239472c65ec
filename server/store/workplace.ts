import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { booksNotedIn } from './last-book.ts';
import { endWorksOf } from './works.ts';

/** The name of a server that has its data folder for itself. */
export const ALONE = 'alone';

/** Where servers keep what nobody needs after their end. */
export const placesIn = (businesses: string): string => join(businesses, 'passing');

/**
 * Where a server keeps what nobody needs after its end: files on their way, and the note of the books that it has in use. Each that
 * shares the books has a place of its own.
 */
export const workplaceOf = (businesses: string, server: string): string => join(placesIn(businesses), server);

/** Stands beside a book that may have ended a server: it is read through before anybody works with it. */
export const markOf = (book: string): string => `${book}.damaged`;

/**
 * Clears up after a server that has ended. Whoever starts servers that share a folder calls it for each of them. `isSuspect`: it
 * ended by itself, so the books that it had in use may be damaged.
 */
export function clearAfter(businesses: string, server: string, isSuspect: boolean): void {
  const place = workplaceOf(businesses, server);
  try {
    for (const tenantId of isSuspect ? booksNotedIn(join(place, 'last-book')) : []) {
      writeFileSync(markOf(join(businesses, `${tenantId}.sqlite`)), '');
    }
    rmSync(place, { recursive: true, force: true });
    endWorksOf(placesIn(businesses), server);
  } catch (error) {
    // On a disk that fails, the books can perhaps be read all the same.
    console.error(`What the server left in ${place} couldn't be cleared up:`, error);
  }
}

/** The same after all, when no server is at work. */
export function clearAfterAll(businesses: string): void {
  const places = placesIn(businesses);
  mkdirSync(places, { recursive: true });
  for (const server of readdirSync(places, { withFileTypes: true })) {
    if (server.isDirectory()) clearAfter(businesses, server.name, true);
  }
  rmSync(places, { recursive: true, force: true });
}
