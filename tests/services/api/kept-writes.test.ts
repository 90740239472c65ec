/*
 * Follows one expense whose answer is lost: the repeated post asks the server what became of the
 * first one and returns that result. The recovery runs on an in-memory IndexedDB, and the fake
 * network records both requests.
 */
import 'fake-indexeddb/auto';
import { expect, vi } from 'vitest';
import { createSubmissionRecovery } from '../../../public/services/submission-recovery.ts';
import { connectionLost } from '../../fakes/network.ts';
import { test } from './client.ts';

test('an expense whose answer was lost is found again, not posted again', async ({ page }) => {
  vi.stubGlobal('ZarlenSubmissionRecovery', createSubmissionRecovery(page));
  const leave = vi.fn((run: () => Promise<unknown>) => run());
  vi.stubGlobal('ZarlenDismissal', { trackWrite: leave });
  page.network.answer('POST /api/expenses', () => {
    throw connectionLost();
  });
  // The client writes the id into this object, so posting the same object again names the same
  // expense.
  const expense: { id?: string; amount: string } = { amount: '5.00' };
  await expect(page.client.post('/expenses', expense)).rejects.toMatchObject({ code: 'API_UNREACHABLE' });

  page.network.answer('POST /api/submission-status', ({ body }) => ({
    body: { state: 'completed', response_status: 201, response_body: { id: Object(body).body.id } },
  }));
  expect(await page.client.post('/expenses', expense)).toEqual({ id: expense.id, replayed: true });
  // One post and one status question are expected; a third request would mean the expense was
  // posted again.
  const [sent, question, ...more] = page.network.requests;
  expect(sent?.headers.get('idempotency-key')).toBe(`recovery-${expense.id}`);
  expect(question?.body).toMatchObject({ key: `recovery-${expense.id}`, path: '/expenses', body: expense });
  expect(more).toEqual([]);
  expect(leave).toHaveBeenCalledTimes(2);
});
