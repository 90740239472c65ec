import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';

/** The number of the server's change from which the shell's lists go on. */
export interface PullPosition {
  pullCursor(): number;
  setPullCursor(position: number): void;
}

export function pullPosition({ PULL_STATE, platform: { storage } }: Shell): PullPosition {
  /** Where the browser may keep no books, the position is only remembered here. It goes with the sign-in, as the books do. */
  let unwritten: { owner: OwnerSnapshot; position: number } | null = null;

  /** Null if none was written, as before a PIN lets this device keep a book. That isn't 0, which asks for everything again. */
  function storedPosition(): number | null {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const written = tenantId && storage.local.read(businessKey(businessKeys.pullCursor, tenantId));
    return written === null ? null : Number(written) || 0;
  }

  function pullCursor(): number {
    const position = unwritten?.owner.holds() ? unwritten.position : storedPosition();
    // The lists may have been saved before this position was noted. Then they go on from their own, or they would miss changes.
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
