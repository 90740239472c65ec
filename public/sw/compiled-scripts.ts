import { ask, receive } from './network.ts';
import { isScript, RELEASE_HEADER, references } from './release.ts';
import type { WorkerScope } from './scope.ts';
import type { Snapshot } from './snapshots.ts';

/**
 * What a worker stores while it is being installed, Chromium compiles whole, and pages start with that: it saves a cheap phone seconds
 * at each start. It does so for the server's own answer alone, not for a copy as the snapshot has it. Where that answer doesn't come,
 * the copy stays.
 */
export async function storeCompiled(scope: WorkerScope, { record, cache }: Snapshot, page: string): Promise<void> {
  for (const reference of references(page)) {
    const { href, pathname } = new URL(reference, scope.origin);
    if (!isScript(pathname)) continue;
    // Most often the page has just loaded it, and the browser still has it.
    const answer = await ask(scope, href);
    if (!answer.ok || answer.headers.get(RELEASE_HEADER) !== record.release) return;
    const whole = answer.clone();
    await receive(answer);
    await cache.put(href, whole);
  }
}
