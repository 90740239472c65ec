/*
 * Pins the rules for sending: shared reads, announced saves, keyed writes and instructions that
 * need a confirmed review before anything is posted. The tests go through the client and judge it
 * by the requests that the fake network recorded and the events that the page heard. For
 * instructions the order matters: a review is created, then confirmed, and the write follows under
 * a key made from that review.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, vi } from 'vitest';
import { stampCreateBody } from '../../../public/services/document-identity.ts';
import { test } from './client.ts';

describe('settings and tax reads', () => {
  test('go out once for all who ask, and each gets a copy', async ({ page }) => {
    page.network.answer('GET /api/tax/rates', { body: [{ code: 'STD' }] });
    const impatient = new AbortController();
    // All three ask before an answer can arrive, and the last one carries a signal that is aborted
    // at once.
    const reads = [undefined, undefined, impatient.signal].map((signal) =>
      page.client.getFromServer('/tax/rates', signal && { signal }).catch((error: Error) => error.message),
    );
    impatient.abort();
    const [one, other, cancelled] = await Promise.all(reads);
    expect(page.network.requests).toHaveLength(1);
    expect(one).toEqual(other);
    // Equal but separate objects: a caller that changes its answer must not change what the other
    // one sees.
    expect(one).not.toBe(other);
    expect(page.client.referenceReadSource(one)).toBe('server');
    // The cancellation ends one caller's wait and leaves the shared request alone.
    expect(cancelled).toBe('Cancelled');
  });

  test('a write between two reads makes the second one ask again', async ({ page }) => {
    page.network.answer('GET /api/settings', { body: { currency: 'PKR' } });
    page.network.answer('PUT /api/settings', { body: {} });
    // The three start together without waiting for one another. If the second read joined the
    // first, it could return settings from before the write, so two GETs must go out.
    await Promise.all([
      page.client.getFromServer('/settings'),
      page.client.put('/settings', { dark_mode: '1' }),
      page.client.getFromServer('/settings'),
    ]);
    expect(page.network.requests.filter(({ method }) => method === 'GET')).toHaveLength(2);
  });
});

test('a save of the settings is told from its start to its end', async ({ page }) => {
  const heard = page.hear('zarlen:settings-save');
  page.network.answer('PUT /api/settings', { body: {} }, { status: 422 });
  await page.client.put('/settings', { dark_mode: '1' });
  await page.client.put('/settings', { dark_mode: '0' }).catch(() => {});
  const details = heard.map(({ detail }) => detail) as { phase: string; id: string; fields: string[] }[];
  expect(details.map(({ phase }) => phase)).toEqual(['saving', 'saved', 'saving', 'failed']);
  // Four events share two ids: the start and the end of a save belong together, and a listener can
  // pair them.
  expect(new Set(details.map(({ id }) => id)).size).toBe(2);
  expect(details[3]?.fields).toEqual(['dark_mode']);
});

test('a keyed write without its key is never sent', async ({ page }) => {
  // Taken off the client and called on their own, so these functions must work without this.
  const { postOnce, postOnceToServer, recoverOriginalSubmission } = page.client;
  await expect(postOnceToServer('/jobs', {}, '')).rejects.toThrow('A stable retry key is required');
  await expect(postOnce('/jobs', {}, '')).rejects.toThrow('postOnce needs an idempotency key');
  await expect(recoverOriginalSubmission('/sales', { method: 'POST' })).rejects.toThrow('Recover only a supported');
  expect(page.network.requests).toHaveLength(0);
});

test('a second payment like the first is another one, once the first is confirmed', async ({ page }) => {
  const sale = randomUUID();
  const path = `/sales/${sale}/pay`;
  // The first payment fails with 503, its retry succeeds, and a further payment succeeds too.
  page.network.answer(`POST /api${path}`, { status: 503 }, { body: {} }, { body: {} });
  const ids = [];
  for (const key of ['first', 'first', 'second']) {
    // The body starts with the id of the sale. Stamping has to replace it, or the payment would
    // pass for the sale itself.
    const body = { id: sale, amount: '5' };
    stampCreateBody(path, body);
    await page.client.postOnce(path, body, key).catch(() => {});
    ids.push(body.id);
  }
  // The retry keeps the id because the first attempt was never confirmed. The third body has the
  // same amount, but follows a confirmed payment and gets a new id.
  expect([ids[0] === ids[1], ids[1] === ids[2], ids.includes(sale)]).toEqual([true, false, false]);
});

test('advice about an accepted write reaches the screen', async ({ page }) => {
  const heard = page.hear('zarlen:server-warnings');
  page.network.answer('POST /api/notes', { body: { warnings: [] } }, { body: { warnings: [{ code: 'TWICE' }] } });
  await page.client.post('/notes', {});
  await page.client.post('/notes', {});
  // The first answer has an empty list of warnings and raises no event.
  expect(heard).toMatchObject([{ detail: [{ code: 'TWICE' }] }]);
});

describe('what an instruction led to', () => {
  const REVIEWS = 'POST /api/ai-entry/commands/reviews';
  // The client goes on from a review only if it says that the review itself posts nothing.
  const reviewed = (id: string) => ({ body: { id, posting_allowed: false } });
  const confirmed = (id: string) => ({ body: { id, confirmed: true } });
  const changed = { status: 409, body: { error: 'Edited', code: 'COMMAND_REVIEW_CHANGED' } };
  // Drops the empty part before the first slash and the api part: /api/expenses becomes expenses.
  const sent = (requests: readonly { path: string }[]) =>
    requests.map(({ path }) => path.split('/').slice(2).join('/'));

  test('is reviewed, confirmed and sent once; edited terms are reviewed anew', async ({ page }) => {
    page.network.answer(REVIEWS, reviewed('r1'), reviewed('r2'));
    // The first review is refused as changed, so the client must fetch a second and confirm that
    // one; the expense waits until then.
    page.network.answer(`${REVIEWS}/r1/confirm`, changed);
    page.network.answer(`${REVIEWS}/r2/confirm`, confirmed('r2'));
    page.network.answer('POST /api/expenses', { body: { entry_id: 'e1', status: 'posted' } });
    const heard = page.hear('zarlen:command-result');

    const transport = page.client.commandReviewTransport(null, { operation: 'expense' });
    // Both posts start on one transport. The second is turned away while the first is running, and
    // allSettled keeps its rejection from ending the test.
    const [, second] = await Promise.allSettled([transport.post('/expenses', {}), transport.post('/expenses', {})]);
    expect(second).toMatchObject({ reason: { message: 'This is being saved. Wait a moment.' } });
    expect(sent(page.network.requests)).toEqual([
      'ai-entry/commands/reviews',
      'ai-entry/commands/reviews/r1/confirm',
      'ai-entry/commands/reviews',
      'ai-entry/commands/reviews/r2/confirm',
      'expenses',
    ]);
    const headers = page.network.requests.at(-1)?.headers;
    // The key comes from the review that was confirmed, not from the abandoned r1, so a repeat of
    // the write is tied to the terms that were agreed.
    expect(headers?.get('idempotency-key')).toBe('command-r2');
    expect(headers?.get('x-command-review-id')).toBe('r2');
    expect(heard).toMatchObject([{ detail: { reviewId: 'r2', path: '/expenses', recordId: 'e1', status: 'posted' } }]);

    // Who waits for the outcome of the instruction knows it by its first review.
    await page.client.commandReviewTransport('r1', { operation: 'expense' }).post('/expenses', {});
    expect(heard.at(-1)).toMatchObject({ detail: { reviewId: 'r2', originReviewId: 'r1' } });

    // What waits for a manager is refused for the form, and a result for the instruction.
    page.network.answer('POST /api/expenses', { body: { pending_approval: true, approval_id: 'a1' } });
    const held = page.client.commandReviewTransport('r2', { operation: 'expense' }).post('/expenses', {});
    await expect(held).rejects.toMatchObject({ code: 'APPROVAL_REQUIRED' });
    // There is no entry yet, so the id of the approval, a1, takes the place of the record id.
    expect(heard.at(-1)).toMatchObject({ detail: { reviewId: 'r2', recordId: 'a1', status: 'pending_approval' } });
  });

  // Each row spoils one condition: the review may post by itself, the confirmation names r9
  // instead of r1, or the confirmed flag is absent. A good status is not enough in any of them.
  test.for([
    ['a review that would post', { body: { id: 'r1', posting_allowed: true } }, confirmed('r1')],
    ['a confirmation of another review', reviewed('r1'), confirmed('r9')],
    ['a confirmation that says nothing', reviewed('r1'), { body: { id: 'r1' } }],
  ] as const)('%s posts nothing', async ([, review, confirmation], { page }) => {
    page.network.answer(REVIEWS, review);
    page.network.answer(`${REVIEWS}/r1/confirm`, confirmation);
    const transport = page.client.commandReviewTransport(null, { operation: 'expense' });
    await expect(transport.post('/expenses', {})).rejects.toThrow(/not confirmed|No financial request was sent/);
    // The requests for review may go out; what must be absent is the expense.
    expect(sent(page.network.requests)).not.toContain('expenses');
  });

  test('waits for the connection with its draft', async ({ page }) => {
    vi.stubGlobal('networkManager', { isOnline: false });
    const transport = page.client.commandReviewTransport('r1');
    await expect(transport.put('/customers/1', {})).rejects.toThrow('What you entered is kept.');
    await expect(page.client.prepareCommand('/ai-entry/commands', {})).rejects.toThrow('Connect first.');
    // Both calls are refused before a review is even asked for.
    expect(page.network.requests).toHaveLength(0);
  });
});
