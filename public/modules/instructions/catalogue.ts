/*
 * Fetches the server's command catalogue and keeps the answer for thirty seconds, tied to the
 * signed-in owner who asked. Callers within that time share one promise, even while the request is
 * still running. A change of owner, the expiry or a clear ends the entry, and the next call asks
 * the server again.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { getFromServer } from '../../services/api.ts';
import type { RequestOptions } from '../../shared/http-client.ts';
import type { CommandCatalogue } from '../../shared/instructions/review.ts';
import { ownerSnapshot, signedIn } from '../../shared/owner-snapshot.ts';
import { onRelease } from '../../shared/release-events.ts';

export interface CatalogueCache {
  get(): Promise<CommandCatalogue>;
  clear(): void;
}

type Read = (path: string, options: Pick<RequestOptions, 'signal'>) => Promise<unknown>;

const LIFE_MS = 30_000;

/** What the server can interpret, asked once in half a minute however many instructions somebody reviews. */
export function commandCatalogueCache(
  read: Read,
  identity: () => readonly unknown[],
  now: () => number = Date.now,
): Readonly<CatalogueCache> {
  interface Entry {
    readonly owner: ReturnType<typeof ownerSnapshot>;
    readonly over: AbortController;
    readonly expires: number;
    result: Promise<CommandCatalogue>;
  }
  let entry: Entry | null = null;

  function clear(): void {
    entry?.over.abort();
    entry = null;
  }

  async function ask({ owner, over }: Omit<Entry, 'result'>): Promise<CommandCatalogue> {
    const answer = await read('/ai-entry/commands', { signal: over.signal });
    // Needed after the wait as well: a read may resolve in spite of the abort, and the owner may
    // have changed meanwhile.
    if (over.signal.aborted || !owner.holds()) throw new Error('The command catalogue belongs to an earlier session.');
    if (isCatalogue(answer)) return answer;
    throw new Error('Command capabilities are unavailable.');
  }

  return Object.freeze({
    get() {
      if (entry?.owner.holds() && entry.expires > now()) return entry.result;
      clear();
      // The thirty seconds run from the start of the request, not from its answer.
      const begun = { owner: ownerSnapshot(identity), over: new AbortController(), expires: now() + LIFE_MS };
      const next: Entry = { ...begun, result: ask(begun) };
      entry = next;
      // Who asks after a failure asks the server.
      next.result.catch(() => {
        // A newer entry may have taken its place by now, and a late failure must not remove that
        // one. Callers still receive the rejection through result.
        if (entry === next) entry = null;
      });
      return next.result;
    },
    clear,
  });
}

const isCatalogue = (answer: unknown): answer is CommandCatalogue =>
  isRecord(answer) && answer.version === 1 && Array.isArray(answer.operations);

let shared: Readonly<CatalogueCache> | undefined;

/** The one of this page. */
export function commandCatalogue(): Readonly<CatalogueCache> {
  if (shared) return shared;
  shared = commandCatalogueCache(getFromServer, signedIn);
  // clear can be passed bare because it works on its closure and not on this.
  onRelease(window, 'document', shared.clear);
  return shared;
}
