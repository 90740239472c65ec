/*
 * Pins down how the fake platform behaves, since other tests lean on it: its clock and timers,
 * storage that can refuse, ids, locks shared between tabs, and a network that answers from a
 * table. Time moves only when a test advances it.
 */
import 'fake-indexeddb/auto';
import { describe, expect, test } from 'vitest';
import { connectionLost } from '../fakes/network.ts';
import { indexedDisk } from '../fakes/phone-disk.ts';
import { fakePlatform } from '../fakes/platform.ts';

describe('time', () => {
  test('timers fire in order, and promises between them have their turn', async () => {
    const { timers, clock, advance } = fakePlatform();
    const start = clock.now();
    const seen: string[] = [];
    const note = (what: string) => seen.push(`${what} ${clock.now() - start}`);
    const stop = timers.every(400, () => note('every'));
    timers.after(1000, () => note('last'));
    void timers.wait(500).then(async () => {
      note('waited');
      // This wait begins inside a promise at 500 ms and must end at 600. That works only if
      // advance lets promises run between timers; otherwise it would start too late.
      await timers.wait(100);
      note('waited again');
      // Stops the repeating timer at 600 ms, before its second turn at 800, so 'every' is seen
      // once.
      stop();
    });

    await advance(5000);

    expect(seen).toEqual(['every 400', 'waited 500', 'waited again 600', 'last 1000']);
    expect(clock.now() - start).toBe(5000);
  });

  test('a time limit does not run out while the browser is still answering', async () => {
    const { timers, advance } = fakePlatform();
    const saved = indexedDisk('time').set('key', 'abc');
    const ended = Promise.race([saved.then(() => 'saved'), timers.wait(5000).then(() => 'too late')]);
    // The disk answers in real time while the clock jumps far past the 5000 ms limit. The save
    // must win all the same, so advance has to wait for it.
    await advance(60_000);
    expect(await ended).toBe('saved');
  });

  test('a wait that was called off fails at once', async () => {
    const { timers } = fakePlatform();
    const controller = new AbortController();
    const wait = timers.wait(1000, controller.signal);
    controller.abort(new Error('The page was left'));
    await expect(wait).rejects.toThrow('The page was left');
  });
});

test('a storage tells "there is nothing" from "I may not say"', () => {
  const { local } = fakePlatform().storage;
  local.write('kept', '{"a":1}');
  // With writes refused, reading still works: null means nothing is kept there, and write reports
  // false where mustWrite throws.
  local.refuses = 'writes';
  expect([local.read('kept'), local.read('none'), local.write('new', '1')]).toEqual(['{"a":1}', null, false]);
  expect(() => local.mustWrite('new', '1')).toThrow('quota');
  local.refuses = 'everything';
  // Here undefined means that storage would not answer. readJson gives undefined for an absent key
  // as well, so only read can tell the two apart.
  expect([local.read('kept'), local.readJson('kept'), local.keys()]).toEqual([undefined, undefined, undefined]);
  local.refuses = 'nothing';
  expect([local.readJson('kept'), local.readJson('none'), local.keys()]).toEqual([{ a: 1 }, undefined, ['kept']]);
});

test('ids are random UUIDs of version 4', () => {
  const { random } = fakePlatform();
  const ids = Array.from({ length: 500 }, () => random.uuid());
  expect(new Set(ids).size).toBe(500);
  for (const id of ids) expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
});

test('a lock is held by one tab, and the next in line gets it', async () => {
  const first = fakePlatform();
  const second = first.otherTab();
  const release = await first.locks.take('book');
  expect(await second.locks.take('book')).toBeNull();
  const waiting = second.locks.wait('book');
  release?.();
  // Releasing twice must do no harm: by now the lock may belong to the second tab, and freeing it
  // again would let the last take succeed.
  release?.();
  await waiting;
  expect(await first.locks.take('book')).toBeNull();
});

test('the network answers from its table, is cut and comes back', async () => {
  const { network, page, settle } = fakePlatform();
  const status = async (path: string) => (await network.fetch(path)).status;
  // Replies are used up in order and the last one stays: 503 first, then 200, and 200 again after
  // the connection is restored. The query is ignored when a path is looked up.
  network.answer('GET /api/sales', { status: 503 }, { body: [] });
  network.answer('DELETE /api/sales', { status: 204 });
  network.answer('POST /api/sales', () => {
    throw connectionLost();
  });
  expect([await status('/api/sales'), await status('/api/sales?limit=1'), await status('/api/none')]).toEqual([
    503, 200, 404,
  ]);
  expect((await network.fetch('/api/sales', { method: 'DELETE' })).status).toBe(204);
  await expect(network.fetch('/api/sales', { method: 'POST', body: '{"id":"a"}' })).rejects.toThrow(TypeError);
  expect(network.requests.at(-1)).toMatchObject({ method: 'POST', body: { id: 'a' } });

  const heard: string[] = [];
  for (const name of ['online', 'offline']) page.window.addEventListener(name, () => heard.push(name));
  // This answer never comes, so only the cut can end the request.
  network.answer('GET /api/slow', () => new Promise(() => {}));
  // The expectation is attached before the cut, so the rejection has a handler from the start.
  const underWay = expect(network.fetch('/api/slow')).rejects.toThrow('Failed to fetch');
  await settle();
  network.cut();
  await underWay;
  await expect(network.fetch('/api/sales')).rejects.toThrow('Failed to fetch');
  network.restore();
  expect([await status('/api/sales'), heard]).toEqual([200, ['offline', 'online']]);
});
