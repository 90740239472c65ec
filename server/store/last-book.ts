import { closeSync, mkdirSync, openSync, readFileSync, rmSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';

/** Notes which book is in hand, so that it is checked after a crash of the server. */
export interface LastBook {
  enter(tenantId: string): void;
  close(): void;
}

export function openLastBook(path: string): LastBook {
  let file: number | undefined;
  let current = '';
  return {
    enter(tenantId) {
      if (tenantId === current) return;
      current = tenantId;
      try {
        file ??= openNote(path);
        writeSync(file, tenantId, 0);
      } catch {
        // On a full disk nothing is noted, but the books can still be read.
      }
    },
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

/** The book that was in hand when a server ended without being asked to. */
export function lastBookIn(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
