/*
 * Checks the client for sync conflicts: its offline copy of the list, the wording of its errors,
 * and what it refuses before sending. Each test gets a fresh `ConflictAPI` built on the signed-in
 * page from the shared client module, whose fake network gives prepared answers and records the
 * requests.
 */
import { beforeEach, expect, vi } from 'vitest';
import { ConflictAPI } from '../../../public/services/api/conflict-api.ts';
import { connectionLost } from '../../fakes/network.ts';
import { test as base } from './client.ts';

const test = base.extend('conflicts', ({ page }) => new ConflictAPI(page));
const LIST = 'GET /api/sync/conflicts';

// Keeps expected failures from filling the test output.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));

test('the list opens from its copy when no server answers', async ({ conflicts, page }) => {
  const list = { conflicts: [], total: 0, limit: 50, offset: 0 };
  const kept = new Map<string, unknown>();
  let isShown = true;
  vi.stubGlobal('ZarlenOfflineCopies', {
    keepable: () => isShown,
    copyable: () => isShown,
    rememberCopy: async (path: string, data: unknown) => void kept.set(path, data),
    recallCopy: async (path: string) => (kept.has(path) ? { data: kept.get(path), saved_at: 'then' } : null),
    missingCopy: () => new Error('No copy'),
  });
  const heard = page.hear('zarlen:offline-copy');
  const unreachable = { status: 503, body: { error: 'Offline', code: 'SERVER_UNREACHABLE', offline: true } };
  // The answers are used in order: a good list, a 503 marked as offline, then a broken connection.
  // Both kinds of failure must lead to the copy.
  page.network.answer(LIST, { body: list }, unreachable, () => Promise.reject(connectionLost()));
  // This first call fills the copy that the next two are answered from.
  await conflicts.listConflicts();
  expect([await conflicts.listConflicts(), await conflicts.listConflicts()]).toEqual([list, list]);
  // The copy is kept under the path with its limit and offset, without '/api'. That is why a limit
  // of 10 finds no copy below.
  const path = '/sync/conflicts?limit=50&offset=0';
  // Exactly two events: the first, live answer must not announce a copy.
  expect(heard).toEqual(Array(2).fill({ name: 'zarlen:offline-copy', detail: { path, saved_at: 'then' } }));
  await expect(conflicts.listConflicts(10)).rejects.toThrow('No copy');
  isShown = false;
  // When no copy may be used, the connection's own error comes through, not 'No copy'.
  await expect(conflicts.listConflicts()).rejects.toThrow('Failed to fetch');
});

// The reason comes from the JSON `error`, or from the plain text cut to 120 of its 300 characters;
// an empty answer leaves just the status.
test.for([
  ['Failed to list conflicts: HTTP 403 — Not yours', Response.json({ error: 'Not yours' }, { status: 403 })],
  ['Failed to list conflicts: HTTP 502', new Response(null, { status: 502 })],
  [`Failed to list conflicts: HTTP 500 — ${'x'.repeat(120)}`, new Response('x'.repeat(300), { status: 500 })],
] as const)('a refusal reads "%s"', async ([message, answer], { conflicts, page }) => {
  page.network.answer(LIST, answer);
  await expect(conflicts.listConflicts()).rejects.toMatchObject({ message });
});

test('what can’t be right is refused before it is sent, and an id stays an id', async ({ conflicts, page }) => {
  const ids = (count: number) => Array.from({ length: count }, String);
  await expect(conflicts.bulkResolveConflicts(ids(1_001), 'accepted')).rejects.toThrow('more than 1000');
  await expect(conflicts.bulkResolveConflicts([], 'accepted')).rejects.toThrow('No conflicts to resolve');
  // The cast gets a value past the type checker, so that the check at run time is what refuses it.
  const retry = 'retry' as 'accepted';
  await expect(conflicts.bulkResolveConflicts(ids(1), retry)).rejects.toThrow('Invalid resolution: retry');
  // Proves that the three refusals happened before anything reached the network, which also makes
  // the next request number 0.
  expect(page.network.requests).toHaveLength(0);

  await expect(conflicts.getConflict('../../tenant/reset?x')).rejects.toThrow('Conflict not found');
  // Slashes and the question mark are encoded, so the id stays one segment of the path and can't
  // lead to another address or start a query.
  expect(page.network.requests[0]?.path).toBe('/api/sync/conflicts/..%2F..%2Ftenant%2Freset%3Fx');
});
