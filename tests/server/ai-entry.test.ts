import { afterEach, expect, vi } from 'vitest';
import { startCapture } from '../../public/services/commands/shell-qv-listen.ts';
import { fakePlatform } from '../fakes/platform.ts';
import { test } from './harness.ts';

afterEach(() => {
  vi.unstubAllGlobals();
});

test('the server says that it writes no speech down', async ({ server }) => {
  const owner = await server.signUp();
  vi.stubGlobal('ZarlenUploader', { get: (path: string) => owner.get(path) });
  const report = vi.fn();
  startCapture(fakePlatform(), 'external', 'en', report);
  await vi.waitFor(() => expect(report).toHaveBeenCalled());
  expect(report.mock.lastCall?.[2]).toEqual({ code: 'AI_NOT_CONFIGURED' });
});
