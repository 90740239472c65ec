/*
 * Reads reports in real worker threads that run a small inline program, and checks what happens to
 * reads that never end. In that program a read of /endless blocks its thread for good, while the
 * /short reads are answered with '[]'. Each test opens its own reads, asks in the name of one or
 * several tenants, and closes them at the end.
 */
import { Worker } from 'node:worker_threads';
import { expect, test } from 'vitest';
import { type AskedApart, openBriefReads, openReadsApart } from '../../server/http/apart.ts';

/**
 * The endless loop also keeps the thread from sending or receiving, so begun has to go out before
 * it, and a stuck thread can only be ended from outside.
 */
const program = `const { parentPort } = require('node:worker_threads');
  parentPort.on('message', ({ id, asked }) => {
    parentPort.postMessage({ id, begun: true });
    while (asked.path === '/endless');
    parentPort.postMessage({ id, json: new TextEncoder().encode('[]') });
  });`;

test('a report that never ends is given up, and the others are read', async () => {
  const reads = openReadsApart([], () => new Worker(program, { eval: true }), 1500);
  // The id falls back to the path, so /short is asked for by a tenant with nothing else running.
  const read = (path: string, id = path) => reads.read({ path, tenant: { id } } as AskedApart);
  const endless = Array.from({ length: 3 }, (_, at) =>
    expect(read('/endless', `shop ${at}`)).rejects.toThrow('took too long'),
  );
  await Promise.all(endless);
  expect(String(await read('/short'))).toBe('[]');
  await reads.close();
});

test('however much one business asks for, another gets its report', async () => {
  const reads = openReadsApart([], () => new Worker(program, { eval: true }), 1500);
  const read = (path: string, id: string) => reads.read({ path, tenant: { id } } as AskedApart);
  // These are awaited only after the other tenant's read, which is therefore asked for while all
  // four are pending.
  const endless = Array.from({ length: 4 }, () => expect(read('/endless', 'one')).rejects.toThrow('took too long'));
  expect(String(await read('/short', 'other'))).toBe('[]');
  await Promise.all(endless);
  expect(String(await read('/short', 'one'))).toBe('[]');
  await reads.close();
});

test('what nobody waits for any more is not read', async () => {
  const reads = openReadsApart([], () => new Worker(program, { eval: true }), 1500);
  const left = reads.read({ path: '/endless', tenant: { id: 'one' } } as AskedApart, { isGone: () => true });
  await expect(left).rejects.toMatchObject({ code: 'ASKER_GONE' });
  await reads.close();
});

test('a sentence that is read without end is refused after a moment, and keeps no other from being read', async () => {
  // No time limit is passed here, unlike above.
  const reads = openBriefReads([], () => new Worker(program, { eval: true }));
  const read = (path: string, id: string) => reads.read({ path, tenant: { id } } as AskedApart);
  const endless = ['one', 'one', 'two'].map((id) =>
    expect(read('/endless', id)).rejects.toMatchObject({ status: 422, code: 'COMMAND_UNCLEAR' }),
  );
  expect(String(await read('/short', 'other'))).toBe('[]');
  await Promise.all(endless);
  await reads.close();
});
