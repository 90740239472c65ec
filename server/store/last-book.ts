import { closeSync, mkdirSync, openSync, readFileSync, rmSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';

/** Notes which books are in use, so that they are checked after a crash of the server. */
export interface LastBook {
  enter(tenantId: string): void;
  /** Notes the book that another thread reads meanwhile. */
  enterApart(tenantId: string): void;
  close(): void;
}

export function openLastBook(path: string): LastBook {
  let file: number | undefined;
  const current = ['', ''];
  const note = (place: 0 | 1) => (tenantId: string) => {
    if (tenantId === current[place]) return;
    current[place] = tenantId;
    try {
      file ??= openNote(path);
      writeSync(file, tenantId, place * tenantId.length);
    } catch {
      // On a full disk nothing is noted, but the books can still be read.
    }
  };
  return {
    enter: note(0),
    enterApart: note(1),
    close() {
      if (file !== undefined) closeSync(file);
      rmSync(path, { force: true });
    },
  };
}

function openNote(path: string): number {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  return openSync(path, 'w', 0o600);
}

/** The books that were in use when a server ended without being asked to. */
export function booksNotedIn(path: string): string[] {
  try {
    return readFileSync(path, 'utf8').match(/[0-9a-f-]{36}/g) ?? [];
  } catch {
    return [];
  }
}
