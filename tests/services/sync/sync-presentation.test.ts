/*
 * Checks three things the sync presentation does: it turns facts into one state and label, adds up
 * two queues, and repaints the screen when sync events arrive. Each table starts from a sound set
 * of values and spoils or changes a few, so a row shows what that change alone brings about.
 * Counting follows a strict rule: if any source can't be relied on, all the numbers become null
 * together.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { LocalBook, QueueSummary } from '../../../packages/database/open-book.ts';
import { createSyncPresentation } from '../../../public/services/sync/sync-presentation.ts';
import { putOff } from '../../../public/shared/put-off.ts';
import type { SyncBuckets } from '../../../public/shared/shell-queue.ts';
import type { SyncFacts } from '../../../public/shared/sync-presentation.ts';
import type { TenantIdentity } from '../../../public/shared/tenant-identity.ts';
import { fakePlatform } from '../../fakes/platform.ts';

afterEach(() => void vi.unstubAllGlobals());

const CALM: SyncFacts = {
  pending: 0,
  held: 0,
  online: true,
  authenticated: true,
  epochBlocked: false,
  rebuilding: false,
  active: false,
  failed: false,
  now: 1_000,
};

// The rows with several facts fix which one wins: rebuilding over recovery, recovery over an
// unreadable queue, that over being offline, and offline over signed out. A retry counts only
// while it lies ahead: with now at 1000, retryAt 900 is plain syncing and 2000 is retrying. Counts
// must be whole and not negative, so 1.5 and -1 make the queue unavailable.
test.each<[Partial<SyncFacts>, string, string]>([
  [{}, 'idle', 'No pending uploads'],
  [{ pending: 2 }, 'queued', 'Uploads waiting'],
  [{ pending: 2, failed: true }, 'failed', 'Sync failed'],
  [{ active: true, failed: true, retryAt: 900 }, 'syncing', 'Syncing'],
  [{ active: true, retryAt: 2_000 }, 'retrying', 'Retrying sync'],
  [{ active: true, held: 3 }, 'review', 'Needs review'],
  [{ held: 3, authenticated: false }, 'signed-out', 'Sign in to sync'],
  [{ authenticated: false, online: false }, 'offline', 'Working offline'],
  [{ pending: null, online: false }, 'unavailable', 'Queue unavailable'],
  [{ held: 1.5 }, 'unavailable', 'Queue unavailable'],
  [{ pending: -1 }, 'unavailable', 'Queue unavailable'],
  [{ pending: null, epochBlocked: true }, 'recovery', 'Recovery needed'],
  [{ rebuilding: true, epochBlocked: true }, 'rebuilding', 'Rebuilding device book'],
])('%j is told as "%s"', (facts, state, label) => {
  expect(createSyncPresentation(fakePlatform()).describe({ ...CALM, ...facts })).toEqual({ state, label });
});

test('while the sales of a large shop are being read, nobody is told that the queue is out of order', () => {
  const book = { invoices: [] };
  vi.stubGlobal('D', book);
  const label = () => createSyncPresentation(fakePlatform()).describe({ ...CALM, pending: null, online: false }).label;
  expect(label()).toBe('Queue unavailable');
  // The facts stay the same; only the invoices are now put off, and that alone changes the label.
  putOff(book, 'invoices', () => []);
  expect(label()).toBe('Opening your books…');
});

const owner = { tenantId: 'shop', userId: 'karim', role: 'owner' } as TenantIdentity;
/**
 * The kinds have to add up to pending, here 3 sales for 3, or the whole count is refused.
 */
const engine: QueueSummary = { pending: 3, held: 1, retrying: 1, byType: { sale: 3 } };
const party = { kind: 'party', sub: 'customer', e: { c: 'C1', n: 'Ali' } } as const;
const shell: SyncBuckets = { ready: [party, party], blocked: [{ e: {}, why: 'No name' }], unsupported: 0 };

function count(book: Partial<QueueSummary>, buckets: object = {}, person: Partial<TenantIdentity> = {}) {
  // The open book belongs to karim of this shop; the person passed to snapshot has to match it.
  const open = { identity: { tenantId: 'shop', userId: 'karim' }, queueSummary: () => ({ ...engine, ...book }) };
  return createSyncPresentation(fakePlatform()).snapshot(
    () => ({ ...shell, ...buckets }),
    open as unknown as LocalBook,
    { ...owner, ...person },
  );
}

test('both queues are counted as one', () => {
  // Pending is 3 + 2 ready records and held is 1 + 1 blocked; retrying comes from the engine
  // alone, and the two ready records add the party kind.
  expect(count({})).toEqual({ pending: 5, held: 2, retrying: 1, byType: { sale: 3, party: 2 } });
});

test.each<[string, ...Parameters<typeof count>]>([
  ['a cashier', {}, {}, { role: 'cashier' }],
  ['another person’s book', {}, {}, { userId: 'asma' }],
  ['kinds that don’t add up', { byType: { sale: 2 } }],
  ['more retries than operations', { retrying: 4 }],
  ['a count that isn’t one', { held: Number.NaN }],
  ['a record of no kind', {}, { ready: [{ kind: '' }] }],
  ['no list', {}, { blocked: undefined }],
  ['a shell that doesn’t answer', {}, { ready: null }],
])('a part is never told as the whole: %s', (_, ...given) => {
  // All four are null, even where one source was sound, so no partial sum can pass for the total.
  expect(count(...given)).toEqual({ pending: null, held: null, retrying: null, byType: null });
});

test('however much a sync tells, it is painted once a frame', async () => {
  const platform = fakePlatform();
  const refresh = vi.fn();
  const stop = createSyncPresentation(platform).bindRefresh(refresh);
  const tell = (name: string, times = 1) => {
    for (let at = 0; at < times; at += 1) platform.page.window.dispatchEvent(new Event(name));
  };
  tell('zarlen:sync:progress', 10);
  expect(refresh).not.toHaveBeenCalled();
  // One frame of 16 ms: the ten events before it share a single repaint.
  await platform.advance(16);
  expect(refresh).toHaveBeenCalledTimes(1);
  tell('zarlen:sync:progress');
  tell('zarlen:sync:complete');
  tell('zarlen:language-change');
  await platform.advance(16);
  expect(refresh).toHaveBeenCalledTimes(2);
  tell('zarlen:sync:progress');
  // Stopping also drops the repaint that the progress event has already asked for, not just later
  // events.
  stop();
  tell('zarlen:sync:error');
  await platform.advance(16);
  expect(refresh).toHaveBeenCalledTimes(2);
});
