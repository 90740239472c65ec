import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';

/** The number of the server's change from which the shell's lists go on. */
export interface PullPosition {
  pullCursor(): number;
  setPullCursor(position: number): void;
}

export function pullPosition({ PULL_STATE, platform: { storage } }: Shell): PullPosition {
  /** The position where the browser may keep no books: it ends with the sign-in, as they do. */
  let unwritten: { owner: OwnerSnapshot; position: number } | null = null;

  /** Null when none was written: the PIN that lets the device keep a book came after the pull. A 0 asks for all again. */
  function storedPosition(): number | null {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const written = tenantId && storage.local.read(businessKey(businessKeys.pullCursor, tenantId));
    return written === null ? null : Number(written) || 0;
  }

  function pullCursor(): number {
    const position = unwritten?.owner.holds() ? unwritten.position : storedPosition();
    // The book that was loaded may be older than what the device noted.
    return Math.min(position ?? Number.POSITIVE_INFINITY, PULL_STATE.bookCursor ?? position ?? 0);
  }

  function setPullCursor(position: number): void {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const mayBeWritten = tenantId && globalThis.ZarlenBookLock?.persistAllowed() !== false;
    unwritten = mayBeWritten ? null : { owner: businessOwner(), position };
    if (mayBeWritten) storage.local.write(businessKey(businessKeys.pullCursor, tenantId), String(position));
  }

  return { pullCursor, setPullCursor };
}
