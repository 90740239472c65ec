/*
 * A request that failed for want of a password is repeated after the person has confirmed it. The
 * function under test asks only on STEP_UP_REQUIRED and only if the page offers DodevaVtepUp;
 * consent runs the repeat, and a no becomes a definite refusal.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { repeatAfterStepUp } from '../../../public/services/api/step-up.ts';
import { ApiError, definiteRefusal } from '../../../public/shared/api-error.ts';

const wanted = new ApiError('Confirm your password to continue.', { status: 403, code: 'STEP_UP_REQUIRED' });
const post = async () => {};
const again = vi.fn(async () => 'done');

afterEach(() => {
  vi.unstubAllGlobals();
  // The mock is shared by both tests, so its calls would otherwise be counted twice.
  again.mockClear();
});

test('a request goes out once more after the password, and is refused for good without it', async () => {
  const ask = vi.fn(async () => true);
  vi.stubGlobal('DodevaVtepUp', { ask });
  expect(await repeatAfterStepUp(wanted, post, again)).toBe('done');
  expect(ask).toHaveBeenCalledWith(post);

  ask.mockResolvedValue(false);
  const cancelled = await repeatAfterStepUp(wanted, post, again).catch((error) => error);
  expect(cancelled).toMatchObject({
    code: 'STEP_UP_CANCELLED',
    message: 'Not done: the password was not confirmed.',
  });
  expect(definiteRefusal(cancelled)).toBe(true);
  expect(again).toHaveBeenCalledTimes(1);
});

test('any other failure reaches the caller, and so does this one while nobody can ask', async () => {
  // Nothing is stubbed yet, so nobody can ask. toBe demands the very same error object, not a
  // similar one.
  await expect(repeatAfterStepUp(wanted, post, again)).rejects.toBe(wanted);
  vi.stubGlobal('DodevaVtepUp', { ask: async () => true });
  const other = new ApiError('No right to do this', { status: 403 });
  await expect(repeatAfterStepUp(other, post, again)).rejects.toBe(other);
  expect(again).not.toHaveBeenCalled();
});
