/*
 * Runs the offline queue against a fake network and an in-memory IndexedDB, from keeping a change
 * to its being posted, refused, corrected or discarded. Each test gets a queue fixture with a
 * fresh database and an unlocked book; replay then sends what is kept, and the lists, counts and
 * noted requests show the outcome. Much of it turns on whether a change may already have reached
 * the server, since that decides which key goes out again and whether the change may be dropped.
 * Several tests play a second tab or a reload by using an old copy of a change or a second queue
 * on the same page.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, describe, expect, vi } from 'vitest';
import { createBookLock } from '../../public/services/book/book-lock.ts';
import { createOfflineCommands, installOfflineCommands } from '../../public/services/offline/offline-commands-queue.ts';
import { offlineRoute } from '../../public/services/offline/offline-commands-routes.ts';
import type { OfflineChange, OfflineCommand, OfflineCommands } from '../../public/services/offline-commands.ts';
import type { BookLock } from '../../public/shared/book-lock.ts';
import { connectionLost, type FakeRequest } from '../fakes/network.ts';
import { test as base, type Page } from './api/client.ts';

/** Whether the person says that what they enter is another one. */
const isMeant = vi.hoisted(() => vi.fn(async () => false));
// Vitest moves this call above the imports, which is why isMeant is made with vi.hoisted. Unless a
// test says otherwise, the person answers no.
vi.mock('../../public/services/owned-confirmation.ts', () => ({ confirmReviewedAction: isMeant }));

const [ID, OTHER, THIRD] = [1, 2, 3].map((n) => `0190a1b2-0000-7000-8000-00000000000${n}`) as [string, string, string];
const SERVICE = `/services/${ID}`;

interface Queue extends OfflineCommands {
  page: Page;
  lock: BookLock;
  /** Label, state and reason of each change. */
  states(): Promise<unknown[]>;
}

/**
 * The order matters: the database, client and lock are in the globals before the queue is made,
 * and the business has its PIN, so changes can be sealed and stored from the start.
 */
const test = base.extend('queue', async ({ page }): Promise<Queue> => {
  // Clears the noted calls only; the answer no stays in place.
  isMeant.mockClear();
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('ZarlenHttpClient', page.client);
  const lock = createBookLock(page);
  vi.stubGlobal('ZarlenBookLock', lock);
  await lock.configure('shop');
  await lock.setPin('482916');
  const commands = createOfflineCommands(page);
  const states = async () => (await commands.list()).map(({ label, state, error }) => [label, state, error]);
  return { ...commands, page, lock, states };
});

/**
 * No key is given, so the document's own id becomes the key. That is why later tests expect ID,
 * OTHER and THIRD as keys.
 */
const purchase = (id: string, label = id): OfflineChange => ({ path: '/purchases', body: { id, total: '5' }, label });
const edit: OfflineChange = { method: 'PUT', path: SERVICE, key: 'k', body: { name: 'Repair', expected_version: 1 } };
/**
 * Repeats the document with its id, which is what makes the queue accept the answer as a
 * confirmation.
 */
const echo = ({ body }: FakeRequest) => ({ body: { ...(body as object), bill_no: 'PB-1' } });
const keysSent = ({ network }: Page) => network.requests.map(({ headers }) => headers.get('Idempotency-Key'));

// Each row is laid over a valid purchase. The second one keeps the purchase's lack of a method, so
// the service path alone isn't enough, and the third has only the id in capitals.
test.for<[string, Partial<OfflineChange>]>([
  ['cannot be kept offline', { path: '/sales' }],
  ['cannot be kept offline', { path: SERVICE }],
  ['cannot be kept offline', { ...edit, path: SERVICE.toUpperCase().replace('/SERVICES', '/services') }],
  ['Nothing to keep', { body: null }],
  ['document id is required', { body: {} }],
  ['no version on this device', { ...edit, body: { name: 'Repair' } }],
  ['stable key is required', { ...edit, key: '' }],
])('refuses with "%s"', async ([reason, change], { queue }) => {
  await expect(queue.keep({ ...purchase(ID), ...change })).rejects.toThrow(reason);
  expect(await queue.list()).toEqual([]);
});

test('a change is kept as it was made, sealed, once, and only while its business is open', async ({ queue }) => {
  const change = purchase(ID);
  // Both calls start before the body is altered in the same tick. The stored total stays 5, so the
  // body must be copied before anything is awaited, and the two calls must end in one entry.
  const twice = [queue.keep(change), queue.keep(change)];
  Object.assign(change.body as object, { total: '9' });
  const [first, second] = await Promise.all(twice);
  expect(second).toEqual(first);
  expect(await queue.list()).toEqual([first]);
  expect(first).toMatchObject({ kind: 'purchase', key: ID, body: { total: '5' }, state: 'queued' });

  // With the book locked, keeping fails loudly, while listing and replaying act as if the queue
  // were empty.
  queue.lock.lock();
  await expect(queue.keep(purchase(OTHER))).rejects.toMatchObject({ code: 'BOOK_LOCKED' });
  expect([await queue.list(), await queue.replay()]).toEqual([[], { done: 0, review: 0, waiting: 0 }]);
});

test('a purchase that the server may have is not kept a second time, but another one is', async ({ queue }) => {
  // A form's own submission without a known outcome. ID is this very entry, while OTHER has the
  // same terms under another id and is therefore asked about.
  const pending = [{ ...purchase(ID), digest: 'd', created: '2026-03-10T09:00:00.000Z' }];
  vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => pending });
  for (const id of [ID, OTHER]) {
    await expect(queue.keep(purchase(id)), id).rejects.toMatchObject({ code: 'SUBMISSION_PENDING' });
  }
  // Whoever has the very same entry before them isn’t asked whether it is another.
  expect(isMeant).toHaveBeenCalledOnce();
  isMeant.mockResolvedValueOnce(true);
  // OTHER uses up the single yes. THIRD is kept without a question, as the mock would have said no
  // and the count stays at two.
  for (const id of [OTHER, THIRD]) await queue.keep(purchase(id));
  expect(isMeant).toHaveBeenCalledTimes(2);
});

// The middle column is what the server knows about the key when it is asked after a refusal; the
// last one is what must be left. A recorded 422 proves that nothing was posted, whereas
// in_progress proves nothing.
test.for([
  ['was posted', { state: 'completed', response_status: 200, response_body: {} }, { state: 'done', sent: true }],
  ['never arrived', { state: 'completed', response_status: 422, response_body: {} }, { state: 'review', sent: false }],
  ['may have arrived', { state: 'in_progress' }, { state: 'review', sent: true }],
] as const)('what a form had sent goes out again as it was, and %s', async ([, known, left], { queue }) => {
  const { network } = queue.page;
  const sent = { ...purchase(ID), digest: 'd' };
  const clearSubmission = vi.fn(async () => undefined);
  vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => [sent], clearSubmission });
  // The key is the one under which the form sent it, so the server can recognise the repeat. With
  // sent set, a refusal alone doesn't settle the matter.
  await queue.keep({ ...purchase(ID), key: `recovery-${ID}`, sent: true });
  // It is listed here, so the next one is another.
  await queue.keep(purchase(OTHER));
  expect(isMeant).not.toHaveBeenCalled();
  network.answer(
    'POST /api/purchases',
    left.state === 'done' ? echo : { status: 422, body: { error: 'Closed' } },
    echo,
  );
  network.answer('POST /api/submission-status', { body: known });
  await queue.replay();
  expect(await queue.list()).toMatchObject([left, { state: 'done' }]);
  expect(keysSent(queue.page)[0]).toBe(`recovery-${ID}`);
  // The form's copy is cleared once the outcome is known. It stays when the purchase may still
  // have arrived, because it is then still needed.
  expect(clearSubmission).toHaveBeenCalledTimes(left.state === 'review' && left.sent ? 0 : 1);
});

describe('sending', () => {
  beforeEach<{ queue: Queue }>(async ({ queue }) => {
    for (const id of [ID, OTHER, THIRD]) await queue.keep(purchase(id));
  });

  test('a refused change waits for the person and lets the others pass', async ({ queue }) => {
    // The answers are given in this order, one for each request, and the last one goes on
    // answering after that.
    queue.page.network.answer(
      'POST /api/purchases',
      echo,
      { status: 422, body: { error: 'The period is closed' } },
      echo,
    );
    expect(await queue.replay()).toEqual({ done: 2, review: 1, waiting: 0 });
    expect(keysSent(queue.page)).toEqual([ID, OTHER, THIRD]);
    expect(await queue.states()).toEqual([
      [ID, 'done', null],
      [OTHER, 'review', 'The period is closed'],
      [THIRD, 'done', null],
    ]);

    const [, refused] = await queue.list();
    if (!refused) throw new Error('The refused change is gone');
    expect(refused.sent).toBe(false);
    expect(await queue.retry(refused)).toEqual({ done: 1, review: 0, waiting: 0 });
    // Keeping the same purchase again returns the entry that is there. Its old key has moved to
    // previous_keys, since the retry after a refusal went out under a new one.
    expect((await queue.keep(purchase(OTHER))).previous_keys).toEqual([OTHER]);
    // The panel of another tab still shows it as refused.
    await queue.retry(refused);
    // Three requests from the first pass and one from the retry. The outdated copy must not cause
    // a fifth.
    expect(queue.page.network.requests).toHaveLength(4);
  });

  test.for<[string, Parameters<Page['network']['answer']>[1]]>([
    ['no connection', () => Promise.reject(connectionLost())],
    ['a server that is down', { status: 503 }],
    ['too many calls', { status: 429, body: { error: 'Slow down' } }],
    ['the key in work', { status: 409, body: { error: 'Still worked on', code: 'IDEMPOTENCY_IN_FLIGHT' } }],
    ['a page of the hotel’s network', new Response('<h1>Welcome</h1>', { headers: { 'content-type': 'text/html' } })],
  ])('%s keeps all in their order, and nothing is sent behind it', async ([, answer], { queue }) => {
    queue.page.network.answer('POST /api/purchases', answer);
    // Only the change at which the pass stopped counts as waiting, although three are still
    // queued.
    expect(await queue.replay()).toEqual({ done: 0, review: 0, waiting: 1 });
    expect(keysSent(queue.page)).toEqual([ID]);
    // The first is marked as sent even without an answer, because its request may have arrived.
    // Its key stays the same, so sending it again can't post it twice.
    expect((await queue.list()).map(({ state, sent, key }) => [state, sent, key])).toEqual([
      ['queued', true, ID],
      ['queued', false, OTHER],
      ['queued', false, THIRD],
    ]);
  });

  test('a change at which the server always fails steps out of the way', async ({ queue }) => {
    queue.page.network.answer('POST /api/purchases', ({ body }) => {
      return (body as { id: string }).id === ID ? { status: 500 } : { body: body as object };
    });
    // Nine passes stop at the failing purchase. The tenth sets it aside for review and goes on to
    // the other two, so one broken change can't block the queue for good.
    for (let pass = 1; pass < 10; pass += 1) expect(await queue.replay()).toMatchObject({ waiting: 1 });
    expect(await queue.replay()).toEqual({ done: 2, review: 1, waiting: 0 });
  });

  test('an answer for another document is none', async ({ queue }) => {
    queue.page.network.answer('POST /api/purchases', { body: { id: 'another' } });
    // Unlike a lost connection, a wrong document doesn't stop the pass: all three are sent, and
    // all three go to review.
    expect(await queue.replay()).toMatchObject({ done: 0, review: 3 });
    expect((await queue.list())[0]?.error).toBe(
      'The server did not confirm this purchase. Check its list before retrying.',
    );
  });

  test('nothing goes to the business that was opened during the sending', async ({ queue }) => {
    queue.page.network.answer('POST /api/purchases', (request) => {
      // The sign-in happens while the first request is being answered. Even a proper answer then
      // doesn't count as done, and the remaining two aren't sent.
      queue.page.signIn('owner');
      return echo(request);
    });
    expect(await queue.replay()).toEqual({ done: 0, review: 0, waiting: 1 });
    expect(queue.page.network.requests).toHaveLength(1);
  });

  test('what was discarded during a pass is not sent, and who asks meanwhile gets a pass of their own', async ({
    queue,
  }) => {
    const [, second] = await queue.list();
    queue.page.network.answer('POST /api/purchases', async (request) => {
      // This runs again during the request for THIRD, when the second change is already gone, so
      // forgetting twice must do no harm.
      if (second) await queue.forget(second);
      return echo(request);
    });
    const [first, next] = await Promise.all([queue.replay(), queue.replay()]);
    // The first pass posts ID and THIRD. The second call waits for a pass of its own, which finds
    // nothing left, and so reports 0 instead of sharing the first result.
    expect([first.done, next.done]).toEqual([2, 0]);
    expect(keysSent(queue.page)).toEqual([ID, THIRD]);
  });

  test('what was posted while the person was asked is not discarded as if it never had been', async ({ queue }) => {
    // Taken before the sending, so all three copies say queued. forget must go by what is stored:
    // by then the first is posted, the second went out without an answer and only the third never
    // left.
    const asked = await queue.list();
    const discard = (at: number) => queue.forget(asked[at] as OfflineCommand);
    queue.page.network.answer('POST /api/purchases', echo, () => Promise.reject(connectionLost()));
    await queue.replay();
    await expect(discard(0)).rejects.toThrow('in the books already');
    await expect(discard(1)).rejects.toThrow('may be posted');
    await discard(2);
    expect((await queue.list()).map(({ state }) => state)).toEqual(['done', 'queued']);
  });
});

test('only its own key sends a record without an id again once it may have arrived', async ({ queue }) => {
  const { network } = queue.page;
  // The body has no id by which the server could spot a repeat, so the key alone prevents a second
  // project.
  await queue.keep({ path: '/projects', key: 'form', body: { name: 'Shop front' } });
  network.answer(
    'POST /api/projects',
    () => Promise.reject(connectionLost()),
    { status: 403, body: {} },
    { body: { id: 'p1' } },
  );
  await queue.replay();
  // The 403 answers the second attempt and says nothing about the first, which may have been
  // posted. The retry must therefore keep the key, unlike one after a plain refusal.
  expect(await queue.replay()).toMatchObject({ review: 1 });
  const [project] = await queue.list();
  if (project) await queue.retry(project);
  // Only the posts are compared, so that other calls, such as asking for a key's state, don't
  // disturb the list.
  const sent = network.requests.filter(({ path }) => path === '/api/projects');
  expect(sent.map(({ headers }) => headers.get('Idempotency-Key'))).toEqual(['form', 'form', 'form']);
  expect(await queue.counts()).toEqual({ queued: 0, review: 0, done: 1 });
});

test('after a reload, a correction that went out stands in the place of the refused change, and is posted once', async ({
  queue,
}) => {
  const { network } = queue.page;
  await queue.keep(purchase(ID));
  network.answer('POST /api/purchases', { status: 422, body: { error: 'The period is closed' } }, echo);
  await queue.replay();
  const { local_id } = (await queue.list())[0] as OfflineCommand;
  // This sends nothing itself: the two requests at the end are the refused one and the retry. It
  // puts OTHER in the refused change's entry and notes it as sent.
  await queue.correct(local_id, purchase(OTHER));
  // A second queue on the same page has nothing in memory, so what it lists must come from the
  // database.
  const reloaded = createOfflineCommands(queue.page);
  const [sent] = await reloaded.list();
  expect(sent).toMatchObject({ state: 'review', sent: true, body: { id: OTHER } });
  expect(await reloaded.retry(sent as OfflineCommand)).toMatchObject({ done: 1 });
  expect(network.requests.map(({ body }) => (body as { id: string }).id)).toEqual([ID, OTHER]);
});

test.for([
  ['with other terms', '6'],
  ['unchanged, because the period is open again', '5'],
])('what was refused and is saved offline once more, %s, is sent in its place', async ([, total], { queue }) => {
  const { network } = queue.page;
  await queue.keep(purchase(ID));
  const refusal = { status: 422, body: { error: 'The period is closed' } };
  // First no answer, then a refusal, then success. The two passes below use up the first two, and
  // the replay after the new save gets the third.
  network.answer('POST /api/purchases', () => Promise.reject(connectionLost()), refusal, echo);
  for (const _ of ['without an answer', 'refused']) await queue.replay();
  const corrected = { path: '/purchases', body: { id: ID, total }, label: 'Corrected' };
  await queue.keep(corrected);
  // One entry, not two: the new save takes over the refused entry, with its label, and wipes the
  // reason.
  expect(await queue.states()).toEqual([['Corrected', 'queued', null]]);
  expect(await queue.replay()).toMatchObject({ done: 1 });
  expect(network.requests.at(-1)?.body).toEqual(corrected.body);
  // Another tab still shows the form.
  await expect(queue.keep({ ...corrected, body: { id: ID, total: '7' } })).rejects.toThrow('in the books already');
});

test('a correction doesn’t take the place of a change that is on its way from another tab', async ({ queue }) => {
  await queue.keep(purchase(ID));
  queue.page.network.answer('POST /api/purchases', async (request) => {
    // Runs while the request with total 5 is on its way. If the save were accepted, this check
    // would fail inside the answer, and the pass wouldn't end with one done.
    await expect(queue.keep({ path: '/purchases', body: { id: ID, total: '6' } })).rejects.toThrow('isn’t known');
    return echo(request);
  });
  expect(await queue.replay()).toMatchObject({ done: 1 });
  expect(await queue.list()).toMatchObject([{ state: 'done', body: { total: '5' } }]);
});

test('a correction that got no answer is settled in both of its lists, whichever the person uses', async ({
  queue,
}) => {
  const { network } = queue.page;
  // The form's record of the same correction, under its own key. Whichever list settles it, the
  // other has to follow.
  const twin = { ...purchase(OTHER), method: 'POST', headers: {}, key: 'kept', digest: 'd', created: '' };
  const clearSubmission = vi.fn(async () => undefined);
  const pendingSubmissions = async () => [{ ...twin, body: { id: THIRD } }, twin];
  network.answer('POST /api/submission-status/give-up', { body: { state: 'given_up' } });
  for (const way of ['retry', 'discard', 'refused', 'saved'] as const) {
    // Clears what the previous way left behind while no recovery is present, and then offers an
    // empty one, so that the twin doesn't get in the way of keeping the purchase.
    vi.stubGlobal('ZarlenSubmissionRecovery', undefined);
    for (const one of await queue.list()) await queue.forget(one);
    vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => [] });
    await queue.keep(purchase(ID));
    network.answer('POST /api/purchases', { status: 422, body: { error: 'The period is closed' } }, echo);
    await queue.replay();
    await queue.correct((await queue.list())[0]?.local_id ?? '', purchase(OTHER));
    const [sent] = await queue.list();
    vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions, clearSubmission });
    if (way === 'retry' || way === 'discard') {
      await queue[way](sent as OfflineCommand);
      expect(clearSubmission.mock.calls).toEqual([['kept', 'd']]);
      clearSubmission.mockClear();
    } else {
      // With a reason, the correction returns to review as surely not posted. Without one it was
      // saved elsewhere, and the entry disappears.
      await queue.settledElsewhere(twin, way === 'refused' ? 'Closed' : undefined);
      const left = way === 'refused' ? [{ state: 'review', sent: false, error: 'Closed' }] : [];
      expect(await queue.list()).toMatchObject(left);
    }
  }
});

test('what may still be on its way is discarded only once the server refuses it', async ({ queue }) => {
  const { network } = queue.page;
  const giveUp = 'POST /api/submission-status/give-up';
  // Sends the last change into a dead connection and returns it as stored, that is queued but
  // marked as sent.
  const lose = async () => {
    network.answer('POST /api/purchases', () => Promise.reject(connectionLost()), echo);
    await queue.replay();
    return (await queue.list()).at(-1) as OfflineCommand;
  };
  await queue.keep(purchase(ID));
  // Without the server's word the change has to stay. Dropping it here could hide a purchase that
  // is posted after all.
  network.answer(giveUp, () => Promise.reject(connectionLost()));
  await expect(queue.discard(await lose())).rejects.toThrow('needs the internet');
  expect(await queue.counts()).toMatchObject({ queued: 1 });
  network.answer(giveUp, { body: { state: 'given_up' } });
  await queue.discard(await lose());
  expect(await queue.list()).toEqual([]);

  await queue.keep(purchase(OTHER));
  // The server had finished it already, so the discard fails and the entry turns to done instead
  // of vanishing.
  network.answer(giveUp, { body: { state: 'completed' } });
  await expect(queue.discard(await lose())).rejects.toThrow('in the books already');
  expect(await queue.list()).toMatchObject([{ state: 'done', body: { id: OTHER } }]);
});

test('a conflict ends with the change that the person chooses', async ({ queue }) => {
  const { network } = queue.page;
  // A 409 with this code is a conflict for the person to decide, whereas the 409 for a key still
  // in work merely waits.
  const stale = { status: 409, body: { error: 'Somebody else changed it', code: 'SERVICE_CHANGED' } };
  for (const choice of ['mine', 'theirs'] as const) {
    await queue.keep({ ...edit, key: choice });
    network.answer(`PUT /api${SERVICE}`, stale, { body: { id: ID } });
    await queue.replay();
    const conflict = (await queue.list()).at(-1);
    if (conflict?.state !== 'conflict') throw new Error('There is no conflict');
    await queue.settle(conflict, choice);
    // Settling a second time finds no open conflict and returns null, without another request.
    expect(await queue.settle(conflict, choice)).toBeNull();
  }
  // Choosing mine sends the edit again without expected_version, so it overrides the newer record.
  // Choosing theirs sends nothing more and removes the entry, which leaves one done.
  expect(network.requests.map(({ body }) => body)).toEqual([edit.body, { name: 'Repair' }, edit.body]);
  expect(await queue.counts()).toEqual({ queued: 0, review: 0, done: 1 });
});

test('a second edit of a record follows the first one, unless somebody else came between', async ({ queue }) => {
  const { network } = queue.page;
  const path = `/jobs/${ID}/status`;
  const step = (status: string, expected_revision: string) =>
    queue.keep({ method: 'PATCH', path, key: status, body: { status, expected_revision } });
  // The first two edits were made from the same revision, so the second must go out with the one
  // that the first answer returned. The third was based on another revision and is sent unchanged,
  // so that the server can notice the difference.
  await step('in_progress', 'seen');
  await step('completed', 'seen');
  await step('cancelled', 'seen by another tab');
  const answers = ['second', 'third', 'fourth'].map((revision) => ({ body: { id: ID, revision } }));
  network.answer(`PATCH /api${path}`, ...answers);
  expect(await queue.replay()).toMatchObject({ done: 3 });
  expect(network.requests.map(({ body }) => (body as { expected_revision: string }).expected_revision)).toEqual([
    ...['seen', 'second', 'seen by another tab'],
  ]);
});

test('a browser without a PIN keeps changes until one is set, and then on disk', async ({ queue }) => {
  // This business has no PIN yet. The session is moved to it as well, so that the lock and the
  // signed-in business agree.
  await queue.lock.configure('another');
  queue.page.signIn('owner');
  Object.assign(globalThis.ZarlenTenantSession?.context() ?? {}, { tenantId: 'another' });
  await queue.keep(purchase(ID));
  const reloaded = createOfflineCommands(queue.page);
  // The second queue sees nothing, which shows that the change is held by the first one's memory
  // and not by the database.
  expect([await queue.counts(), await reloaded.counts()]).toMatchObject([{ queued: 1 }, { queued: 0 }]);
  expect(queue.keptByPage()).toBe(1);
  queue.page.signOut();
  expect(queue.keptByPage(), 'after a session that ended by itself').toBe(1);
  // A change held in memory belongs to the session that made it and must not be counted for the
  // next person.
  expect(queue.keptByPage('another|next'), 'of whoever signs in after it').toBe(0);
  queue.page.signIn('owner');
  Object.assign(globalThis.ZarlenTenantSession?.context() ?? {}, { tenantId: 'another' });

  await queue.lock.setPin('482916');
  // The move to the database happens after setPin has returned, hence the polling. From then on
  // both queues see the same entry.
  await expect.poll(reloaded.counts).toMatchObject({ queued: 1 });
  expect(queue.keptByPage()).toBe(0);
  queue.page.network.answer('POST /api/purchases', echo);
  await queue.replay();
  expect([await queue.counts(), await reloaded.counts()]).toMatchObject([{ done: 1 }, { done: 1 }]);
});

test('changes go by themselves once the page is online, signed in and not offline by choice', async ({
  queue,
  page,
}) => {
  page.network.answer('POST /api/purchases', echo);
  let isOnline = false;
  vi.stubGlobal('ZarlenOpeningBooks', { isOnline: () => isOnline });
  installOfflineCommands(page);
  // The test calls no replay. Whatever reaches the network was sent by what installOfflineCommands
  // set up.
  await queue.keep(purchase(ID));
  // The network itself is up here, so only isOnline holds the change back, for a full 35 seconds.
  await page.advance(35_000);
  expect(page.network.requests).toHaveLength(0);

  isOnline = true;
  page.network.cut();
  page.network.restore();
  await page.advance(1_500);
  // The request may start only after the clock has been moved on, since reading the database takes
  // turns of its own.
  await expect.poll(() => page.network.requests.length).toBe(1);
});

test('each route says how its answer proves the change', () => {
  // An unknown route gives undefined, so a route that stops matching fails here as well.
  const confirms = (method: string, path: string) => offlineRoute(method, path)?.confirm;
  expect(confirms('POST', '/stock-adjustments')).toBe('document');
  expect(confirms('POST', '/job-cards')).toBe('created');
  expect(confirms('PATCH', `/appointments/${ID}/reschedule`)).toBe('target');
});
