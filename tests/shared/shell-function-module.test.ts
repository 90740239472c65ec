// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installRefreshSyncBadges } from '../../public/services/sync/shell-refresh-sync-badges.ts';
import { shellForwarder, shellFunctionModule } from '../../public/shared/shell-function-module.ts';

// The badge tests stub a global that would otherwise reach the next test.
afterEach(() => void vi.unstubAllGlobals());

test('a function of its own script works with the shell’s values of each call, and may change shared records', () => {
  // The keys of the first argument name what the function needs. The second argument gets those
  // values and returns the function itself.
  const module = shellFunctionModule(
    { toast: true, PULL_STATE: true, $: true, RATES: true },
    (needs: { toast(text: string): void; PULL_STATE: { count: number }; $: string; RATES: number[] }) =>
      function pull(this: unknown, ...given: unknown[]) {
        needs.PULL_STATE.count += needs.RATES.length;
        needs.toast('pulled');
        return [this, Object.keys(needs), given];
      },
  );
  // The names come back sorted, not in the order in which they were given.
  expect(module.names).toEqual(['$', 'PULL_STATE', 'RATES', 'toast']);
  expect(Object.isFrozen(module) && Object.isFrozen(module.names)).toBe(true);

  const shell = { toast: vi.fn(), PULL_STATE: { count: 0 }, $: 'finder', unused: 1 };
  // RATES is not in the shell object and comes from the third argument. The function sees only the
  // four names it asked for, so "unused" must not turn up in its needs.
  const owner = { pull: shellForwarder(() => module, shell, { RATES: [17, 0] }) };
  expect(owner.pull('a', 2)).toEqual([owner, ['$', 'PULL_STATE', 'RATES', 'toast'], ['a', 2]]);
  const later = vi.fn();
  // Replaced after the forwarder was made: the second call has to reach the new toast, so values
  // are read at each call and not once.
  shell.toast = later;
  owner.pull();
  // Each of the two calls adds the length of RATES, 2, to the shell's own object, which makes 4. A
  // copy of PULL_STATE would have left it at 0.
  expect([shell.PULL_STATE.count, later.mock.calls]).toEqual([4, [['pulled']]]);
});

test('a script that did not load fails where its function is called', () => {
  // Making the forwarder succeeds even without a module; only the call throws.
  expect(shellForwarder(() => undefined, {})).toThrow(expect.objectContaining({ code: 'SHELL_FUNCTION_MISSING' }));
});

test.each<[string, Record<string, string>, string]>([
  ['in the queue', { syncV6: '1', syncId: 'waits' }, 'Waiting to upload|p2'],
  ['failed to go', { syncV6: '1', syncId: 'failed' }, 'Not uploaded: no answer|p2'],
  ['refused and kept in the queue', { syncV6: '1', syncId: 'kept' }, 'Refused: closed for 31 Dec 2026|p3'],
  ['refused', { syncId: 'refused' }, 'Refused: unknown item|p3'],
  ['taken', { syncV6: '1', syncId: 'taken', syncType: 'sale' }, 'On the server|p4'],
  ['gone from the queue, not confirmed', { syncV6: '1', syncId: 'other', syncType: 'sale' }, 'Not known yet|p2'],
  ['of the older way, sent', { syncSy: '1', syncId: 'old' }, 'On the server|p4'],
  ['of the older way, not sent', { syncSy: '0', syncId: 'old' }, 'Waiting to upload|p2'],
])('the badge of a document that is %s', (_, facts, seen) => {
  // What the queue holds, by id. The text of "kept" starts as a refusal, which makes its badge a
  // refusal although it still waits, and its date is shown in words.
  const waiting = {
    waits: { attempts: 0, lastError: null },
    failed: { attempts: 1, lastError: 'no answer' },
    kept: { attempts: 1, lastError: 'Refused by the server: closed for 2026-12-31' },
  };
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', {
    identity: { tenantId: 'shop' },
    syncStatus: () => ({ waiting, refused: { refused: 'unknown item' } }),
    // The database knows only "taken" as synced. The id "other" is pending there and absent from
    // the queue, hence "Not known yet".
    raw: () => ({ get: (_sql: string, [, id]: string[]) => ({ sync_state: id === 'taken' ? 'synced' : 'pending' }) }),
  });
  expect(badge(facts)).toBe(seen);
});

test('where the queue can’t be read, the engine’s documents show no badge rather than a guess', () => {
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', {
    syncStatus() {
      throw new Error('closed');
    },
  });
  expect(badge({ syncV6: '1', syncId: 'waits' })).toBe('hidden');
  // A document of the older way carries its state in its own data, so it needs no queue.
  expect(badge({ syncSy: '1', syncId: 'old' })).toBe('On the server|p4');
});

/**
 * Draws one badge for the given data attributes and tells its text and last class, or "hidden".
 */
function badge(facts: Record<string, string>): string {
  // Nothing kept under this name may carry over from an earlier call.
  Reflect.deleteProperty(globalThis, 'DodevaVhellRefreshSyncBadges');
  const element = document.createElement('span');
  element.className = 'pill syncst';
  Object.assign(element.dataset, facts);
  document.body.replaceChildren(element);
  installRefreshSyncBadges().create({ syncWord: (text) => text })();
  return element.hidden ? 'hidden' : `${element.textContent}|${element.className.split(' ').at(-1)}`;
}
