import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openClerks } from '../../../server/door/clerks.ts';

/** A process that is asked at port 1, or one for which the system had no room. */
function process(pid: number | undefined) {
  const child = Object.assign(new EventEmitter(), { pid, connected: true, disconnect: () => child.emit('exit') });
  setImmediate(() => (pid ? child.emit('message', '1') : child.emit('error', new Error('no room for a process'))));
  return child as unknown as ChildProcess;
}

test('neither a process that the system refuses nor a request that can not be sent on stops the line', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  let started = 0;
  const start = () => {
    started += 1;
    if (started === 1) throw new Error('no memory for a process');
    return process(started === 2 ? undefined : started);
  };
  const clerks = openClerks({ start, clearAfter() {}, hear() {} });
  onTestFinished(clerks.close);
  const ask = (person: string, begin: () => void) =>
    new Promise<string>((resolve) => {
      const order = {
        ...{ business: 'shop', person, isWrite: true, what: 'sale', since: performance.now(), isGone: () => false },
        begin() {
          begin();
          clerks.done(order);
          resolve('done');
        },
        fail: () => resolve('failed'),
      };
      clerks.send(order);
    });
  const unsendable = () => {
    throw new Error('a header that no request may have');
  };
  const asked = [...Array(8).fill(unsendable), () => {}].map((begin, at) => ask(`${at}`, begin));
  expect(await Promise.all(asked)).toEqual([...Array(8).fill('failed'), 'done']);
});

test('a clerk that takes too long over something brief is ended, and the next request is given as long as any', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const start = () => {
    const child = process(1);
    return Object.assign(child, { kill: () => child.emit('exit') });
  };
  const clerks = openClerks({ start, clearAfter() {}, hear() {} });
  onTestFinished(clerks.close);
  const failed: string[] = [];
  const ask = (what: string, isBrief: boolean) => {
    const order = {
      ...{ business: 'shop', person: what, isWrite: false, what, since: performance.now(), isGone: () => false },
      begin: () => isBrief && setImmediate(() => clerks.keepBrief(order)),
      fail: () => failed.push(what),
    };
    clerks.send(order);
    return order;
  };
  const first = ask('brief', true);
  await vi.advanceTimersByTimeAsync(1000);
  clerks.done(first);
  ask('report', false);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(failed).toEqual([]);
  ask('endless', true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(failed).toEqual(['endless']);
});

/** The clerks of the smallest machine, and how long each errand has waited until it was begun. */
async function openSmallest() {
  vi.resetModules();
  vi.doMock('node:os', () => ({ availableParallelism: () => 1, totalmem: () => 2 * 1024 ** 3 }));
  onTestFinished(() => void vi.doUnmock('node:os'));
  const small = await import('../../../server/door/clerks.ts');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const clerks = small.openClerks({ start: () => process(1), clearAfter() {}, hear() {} });
  onTestFinished(clerks.close);
  const done: string[] = [];
  const waits: number[] = [];
  const ask = (what: string, ms: number, shop = 'shop', isLarge = false) => {
    const since = performance.now();
    const order = {
      ...{ business: shop, person: `owner of ${shop}`, isWrite: what === 'sale', what: `${what} of ${shop}`, since },
      ...{ isLarge, isGone: () => false },
      begin() {
        if (what === 'sale') waits.push(performance.now() - since);
        setTimeout(() => {
          done.push(what);
          clerks.done(order);
        }, ms);
      },
      fail: () => done.push(`no ${what}`),
    };
    clerks.send(order);
  };
  return { ask, done, waits };
}

test('on the smallest machine, too, nobody waits for their own backup, and after a quiet while it is made again', async () => {
  const { ask, done } = await openSmallest();
  for (const _ of [1, 2]) {
    ask('backup', 60_000);
    await vi.advanceTimersByTimeAsync(10_000);
    ask('sale', 50);
    await vi.advanceTimersByTimeAsync(20 * 60_000);
  }
  expect(done).toEqual(['sale', 'backup', 'sale', 'backup']);
});

test('however many shops bring back large books at once, a neighbour sells on, and each has its turn', async () => {
  const { ask, done, waits } = await openSmallest();
  await vi.advanceTimersByTimeAsync(1000);
  for (let shop = 0; shop < 8; shop += 1) ask('restore', 60_000, `shop ${shop}`, true);
  for (let sold = 0; sold < 30; sold += 1) {
    ask('sale', 50, 'neighbour');
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(waits).toHaveLength(30);
  expect(Math.max(...waits)).toBeLessThan(1000);
  await vi.advanceTimersByTimeAsync(8 * 60_000);
  expect(done.filter((what) => what !== 'sale')).toEqual(Array(8).fill('restore'));
});
