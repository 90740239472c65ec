/*
 * Drives `openClerks` with child processes that are mere event emitters, so a process that starts,
 * fails or ends is one event. A request is an errand object: the clerks call `begin` when its turn
 * comes, the test reports its end with `clerks.done`, and `fail` is called for one that is given
 * up. The first two tests look at processes that break down or hang. The others measure waiting
 * times under fake timers, with clerks that `openSmallest` loads afresh for a machine of one
 * processor and 2 GiB.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ClerksErrand, openClerks } from '../../../server/door/clerks.ts';
import { STRANGERS } from '../../../server/door/lines.ts';

/** A process that is asked at port 1, or one for which the system had no room. */
function process(pid: number | undefined) {
  // `disconnect` emits 'exit' at once, as nothing real has to wind down when a test closes its
  // clerks.
  const child = Object.assign(new EventEmitter(), { pid, connected: true, disconnect: () => child.emit('exit') });
  // Put off by one turn of the event loop, so that the caller has the emitter in hand and can
  // listen before anything is emitted. An 'error' event without a listener would be thrown.
  setImmediate(() => (pid ? child.emit('message', '1') : child.emit('error', new Error('no room for a process'))));
  return child as unknown as ChildProcess;
}

test('neither a process that the system refuses nor a request that can not be sent on stops the line', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  let started = 0;
  // The first start throws, the second gives a process without a pid that soon emits 'error', and
  // from the third on the processes work.
  const start = () => {
    started += 1;
    if (started === 1) throw new Error('no memory for a process');
    return process(started === 2 ? undefined : started);
  };
  const clerks = openClerks({ start, clearAfter() {}, hear() {} });
  onTestFinished(clerks.close);
  // Resolves for a failure as well, so that `Promise.all` gives the outcome of each request
  // instead of rejecting at the first.
  const ask = (person: string, begin: () => void) =>
    new Promise<string>((resolve) => {
      const errand = {
        ...{ business: 'shop', person, isWrite: true, what: 'sale', since: performance.now(), isGone: () => false },
        // If the inner `begin` throws, neither `done` nor `resolve` is reached. Such a request
        // settles only when the clerks catch the error and call `fail`.
        begin() {
          begin();
          clerks.done(errand);
          resolve('done');
        },
        fail: () => resolve('failed'),
      };
      clerks.send(errand);
    });
  const unsendable = () => {
    throw new Error('a header that no request may have');
  };
  // Eight requests that throw come before one that works, each from a person of its own ('0' to
  // '8'). If they used up the clerks, the ninth would never settle and the test would time out.
  const asked = [...Array(8).fill(unsendable), () => {}].map((begin, at) => ask(`${at}`, begin));
  expect(await Promise.all(asked)).toEqual([...Array(8).fill('failed'), 'done']);
});

test('a clerk that takes too long over something brief is ended, and the next request is given as long as any', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const start = () => {
    const child = process(1);
    // A killed process has to emit 'exit' here, as the emitter has no system behind it that would
    // do so.
    return Object.assign(child, { kill: () => child.emit('exit') });
  };
  const clerks = openClerks({ start, clearAfter() {}, hear() {} });
  onTestFinished(clerks.close);
  const failed: string[] = [];
  const ask = (what: string, isBrief: boolean) => {
    const errand = {
      ...{ business: 'shop', person: what, isWrite: false, what, since: performance.now(), isGone: () => false },
      // `keepBrief` is called only after `begin` has returned, and only for what is said to be
      // brief. The report never gets that limit.
      begin: () => isBrief && setImmediate(() => clerks.keepBrief(errand)),
      fail: () => failed.push(what),
    };
    clerks.send(errand);
    return errand;
  };
  // The brief errand ends after one second. The report that follows runs for ten seconds without
  // failing, so the limit set for the first must not outlive it.
  const first = ask('brief', true);
  await vi.advanceTimersByTimeAsync(1000);
  clerks.done(first);
  ask('report', false);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(failed).toEqual([]);
  // Nothing ever calls `done` for this one, so only the limit can end it. The report has by then
  // been under way for twenty seconds and still must not be among the failed.
  ask('endless', true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(failed).toEqual(['endless']);
});

/** The clerks of the smallest machine, on a clock of their own. */
async function openSmallest() {
  // The module was already loaded at the top with the real `node:os`. Without the reset, the
  // import below would give that same instance and the mocked machine would have no effect.
  vi.resetModules();
  vi.doMock('node:os', () => ({ availableParallelism: () => 1, totalmem: () => 2 * 1024 ** 3 }));
  onTestFinished(() => void vi.doUnmock('node:os'));
  const small = await import('../../../server/door/clerks.ts');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const working: ChildProcess[] = [];
  const start = () => {
    const child = Object.assign(process(1), { kill: () => child.emit('exit') });
    // Kept in the order in which they were started, as `endOne` takes the oldest from the front.
    working.push(child);
    return child;
  };
  const clerks = small.openClerks({ start, clearAfter() {}, hear() {} });
  onTestFinished(clerks.close);
  /** Has something done that takes so long, and gives how long it was waited for. */
  const ask = (
    what: string,
    ms: number,
    { business = 'shop', person = `owner of ${business}`, ...terms }: Terms = {},
  ) =>
    new Promise<number>((resolve) => {
      const since = performance.now();
      const end = () => resolve(performance.now() - since);
      // Whether something writes is read from its name: 'sale', 'push' and 'step of a list' do,
      // while 'page', 'backup', 'restore' and 'sign in' count as reads.
      const isWrite = /sale|push|list/.test(what);
      const errand = {
        ...{ business, person, isWrite, what: `${what} of ${business}`, since, isGone: () => false, ...terms },
        begin() {
          // The work begins to count only at its turn, so the time that `ask` gives is the wait
          // plus `ms`: a sale of 50 ms that stood in line for 200 gives 250.
          setTimeout(() => {
            clerks.done(errand);
            end();
          }, ms);
        },
        fail: end,
      };
      clerks.send(errand);
    });
  return { ask, endOne: () => working.shift()?.emit('exit') };
}
type Terms = Partial<Pick<ClerksErrand, 'business' | 'person' | 'size'>>;
type Smallest = Awaited<ReturnType<typeof openSmallest>>;

test('on the smallest machine, too, nobody waits for their own backup, and after a quiet while it is made again', async () => {
  const { ask } = await openSmallest();
  const done: string[] = [];
  // The second round comes after twenty minutes of quiet. Both times the sale is asked for ten
  // seconds into a backup of sixty, and so has to be done first.
  for (const _ of [1, 2]) {
    ask('backup', 60_000).then(() => done.push('backup'));
    await vi.advanceTimersByTimeAsync(10_000);
    ask('sale', 50).then(() => done.push('sale'));
    await vi.advanceTimersByTimeAsync(20 * 60_000);
  }
  expect(done).toEqual(['sale', 'backup', 'sale', 'backup']);
});

/** So many businesses, of each of which so many requests are always under way, as long as they go on. */
const crowd =
  (businesses: number, each: number, what: string, ms: number, terms: Terms = {}) =>
  ({ ask }: Smallest, goesOn: () => boolean) => {
    // Each person asks again only when the last answer is there, so the number under way stays the
    // same. With 6 businesses and 10 each, 60 loops run, and the remainder of `at` deals them out
    // evenly. `terms` comes last, so that `robots` can put all of them under `STRANGERS`.
    const insist = async (business: string, person: string) => {
      while (goesOn()) await ask(what, ms, { business, person, ...terms });
    };
    for (let at = 0; at < businesses * each; at += 1) insist(`${what} ${at % businesses}`, `${at}`);
  };
/** So many networks, from each of which somebody tries one password after the other. */
const robots = (networks: number) => crowd(1, networks, 'sign in', 300, { business: STRANGERS });

test.each([
  ['six accounts keep ten short reads each waiting', crowd(6, 10, 'page', 15)],
  ['24 accounts keep forty short reads each waiting', crowd(24, 40, 'page', 15)],
  ['the staff of one business ask for ten backups', crowd(1, 10, 'backup', 7000, { size: 'large book' })],
  ['eight shops make their first backup', crowd(8, 1, 'backup', 7000, { size: 'large book' })],
  ['eight shops bring back large books', crowd(8, 1, 'restore', 60_000, { size: 'whole books' })],
  ['ten accounts push a hundred long entries each', crowd(10, 2, 'push', 5000, { size: 'much' })],
  ['twenty shops bring in long lists', crowd(20, 1, 'step of a list', 400, { size: 'much' })],
  ['robots at a hundred addresses try passwords', robots(100)],
  [
    'clerks end beside a flood',
    (clerks: Smallest, goesOn: () => boolean) => {
      crowd(24, 40, 'page', 15)(clerks, goesOn);
      setInterval(clerks.endOne, 2000);
    },
  ],
])('while %s, five shops sell on and somebody signs in', async (_what, begin) => {
  const clerks = await openSmallest();
  await vi.advanceTimersByTimeAsync(1000);
  let isOver = false;
  begin(clerks, () => !isOver);
  const waits: Promise<number>[] = [];
  for (let second = 0; second < 60; second += 1) {
    await vi.advanceTimersByTimeAsync(1000);
    // The promises are collected and not awaited here: the clock moves only when the test advances
    // it, so waiting for one would hang.
    for (let shop = 0; shop < 5; shop += 1) waits.push(clerks.ask('sale', 50, { business: `neighbour ${shop}` }));
    waits.push(clerks.ask('sign in', 300, { business: STRANGERS, person: `new here ${second}` }));
  }
  isOver = true;
  // Whatever still stands in line after the crowd has stopped gets ten minutes to finish, or
  // `Promise.all` would never resolve.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // The longest of 300 sales and 60 sign-ins counts, not the average, and the 300 ms that a
  // sign-in itself takes are included.
  expect(Math.max(...(await Promise.all(waits)))).toBeLessThan(2000);
});
