import type { LocalBook } from '../../packages/database/open-book.ts';
import type { QueueFacts, SyncBuckets } from './shell-queue.ts';
import type { TenantIdentity } from './tenant-identity.ts';

/** What is known of the sync at one moment. A count that can't be read is null. */
export interface SyncFacts {
  pending: number | null;
  held: number | null;
  online: boolean;
  authenticated: boolean;
  epochBlocked: boolean;
  rebuilding: boolean;
  active: boolean;
  failed: boolean;
  /** When a run that waits goes on, in milliseconds since 1970. */
  retryAt?: number | null;
  now?: number | null;
}

/** What people are told about the sync. */
export interface SyncPresentation {
  /** The one word that counts now, and its English label. */
  describe(facts: SyncFacts): { state: string; label: string };
  /** Counts what waits in the device book's queue and in the shell's lists. All null when one of them can't be read. */
  snapshot(
    readShell: () => SyncBuckets,
    book: LocalBook | null | undefined,
    person: Readonly<TenantIdentity> | null | undefined,
  ): QueueFacts;
  /** Repaints whenever the sync moves on; gives back what ends that. */
  bindRefresh(refresh: () => void): () => void;
}

declare global {
  var DodevaVyncPresentation: SyncPresentation | undefined;
}
