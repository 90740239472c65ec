import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { suspect } from './damaged-book.ts';
import { lastBookIn } from './last-book.ts';
import { endWorksOf } from './works.ts';

/** Where servers keep what nobody needs after their end. */
export const placesIn = (businesses: string): string => join(businesses, 'passing');

/**
 * Where a server keeps what nobody needs after its end: files on their way, and the note of the books that it has in use. Each that
 * shares the books has a place of its own.
 */
export const workplaceOf = (businesses: string, server: string): string => join(placesIn(businesses), server);

/** Stands in the names of works, and of books. */
const TENANT = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g;

/**
 * Clears up after a server that has ended. Whoever starts servers that share a folder calls it for each of them. `isSuspect`: it
 * ended by itself, so the books on which it was at work may be damaged.
 */
export function clearAfter(businesses: string, server: string, isSuspect: boolean): void {
  const place = workplaceOf(businesses, server);
  const suspectIn = (text: string) => {
    if (isSuspect) for (const [tenantId] of text.matchAll(TENANT)) suspect(join(businesses, `${tenantId}.sqlite`));
  };
  try {
    suspectIn(lastBookIn(join(place, 'last-book')));
    rmSync(place, { recursive: true, force: true });
    suspectIn(endWorksOf(placesIn(businesses), server).join());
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
