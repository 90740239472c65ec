import { closeSync, openSync, readFileSync, rmSync, writeSync } from 'node:fs';

/** Notes which book was in use, so that a sudden end of the server can be laid to it. */
export interface LastBook {
  /** The one that was in use when the server ended without being asked to. */
  readonly before: string | undefined;
  enter(tenantId: string): void;
  close(): void;
}

export function openLastBook(path: string): LastBook {
  const before = readBefore(path);
  let file: number | undefined;
  let current = '';
  return {
    before,
    enter(tenantId) {
      if (tenantId === current) return;
      current = tenantId;
      try {
        file ??= openSync(path, 'w', 0o600);
        writeSync(file, tenantId, 0);
      } catch {
        // On a full disk the books can still be read.
      }
    },
    close() {
      if (file !== undefined) closeSync(file);
      rmSync(path, { force: true });
    },
  };
}

function readBefore(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}
