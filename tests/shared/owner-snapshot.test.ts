/*
 * Tests the guard that ties a multi-step action to the session it began in: the snapshot keeps the
 * values read at the start and compares them with a new reading whenever holds or verify is
 * called.
 */
import { expect, test, vi } from 'vitest';
import { businessOwner, ownerSnapshot } from '../../public/shared/owner-snapshot.ts';

test('a step notices that a value, a record or their number has changed, and nothing else', () => {
  const record = { role: 'owner' };
  let values: unknown[] = [1, record, Number.NaN];
  const owner = ownerSnapshot(() => values);
  // A new array with the same members still holds, and NaN equals itself. A copied record does
  // not, since records are compared by identity.
  values = [1, record, Number.NaN];
  owner.verify();
  for (const changed of [
    [2, record, Number.NaN],
    [1, { ...record }, Number.NaN],
    [1, record],
  ]) {
    values = changed;
    expect(owner.holds()).toBe(false);
    expect(() => owner.verify()).toThrow(
      expect.objectContaining({
        code: 'API_SESSION_CHANGED',
        message: 'Session changed; reopen this action before continuing',
      }),
    );
  }
});

test('a step for a business ends with the sign-in, also when the same person signs in again', () => {
  let generation = 1;
  let token = 'a';
  vi.stubGlobal('ZarlenTenantSession', { generation: () => generation, context: () => null });
  const step = businessOwner();
  const withToken = businessOwner(() => [token]);
  // Only the step that was given the token as an extra value notices its change.
  token = 'b';
  expect([step.holds(), withToken.holds()]).toEqual([true, false]);
  generation = 2;
  expect(step.holds()).toBe(false);
  vi.unstubAllGlobals();
});
