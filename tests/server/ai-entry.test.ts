/*
 * Checks two answers of the server's entry by speech and text: that no speech service is set up,
 * and what a typed instruction is read as. The first runs the browser's own capture code against
 * the test server, the second posts the text directly.
 */
import { afterEach, expect, vi } from 'vitest';
import { startCapture } from '../../public/services/commands/shell-qv-listen.ts';
import { fakePlatform } from '../fakes/platform.ts';
import { type Answer, test } from './harness.ts';

afterEach(() => {
  vi.unstubAllGlobals();
});

test('the server says that it writes no speech down', async ({ server }) => {
  const owner = await server.signUp();
  // The capture code finds its connection in this global, so its request goes through the
  // signed-in owner to the real server.
  vi.stubGlobal('ZarlenUploader', { get: (path: string) => owner.get(path) });
  const report = vi.fn();
  startCapture(fakePlatform(), 'external', 'en', report);
  // startCapture isn't awaited, and its report comes once the server has answered.
  await vi.waitFor(() => expect(report).toHaveBeenCalled());
  expect(report.mock.lastCall?.[2]).toEqual({ code: 'AI_NOT_CONFIGURED' });
});

test('an instruction names whoever may be meant, and chooses nobody', async ({ server }) => {
  const owner = await server.signUp();
  for (const name of ['Bilal Ahmed', 'Bilal Traders']) await owner.post('/customers', { name });
  const { draft } = await owner.post('/ai-entry/interpret', { text: 'received 5000 from Bilal' });
  expect(draft).toMatchObject({ kind: 'customer_receipt', amount: '5000', currency: 'PKR', payment_method: 'cash' });
  // Sorted, so that the test doesn't depend on the order of the candidates.
  expect(draft.party_candidates.map(({ name }: Answer) => name).sort()).toEqual(['Bilal Ahmed', 'Bilal Traders']);
  await expect(owner.post('/ai-entry/interpret', { text: 'good morning' })).rejects.toMatchObject({ status: 422 });
});
