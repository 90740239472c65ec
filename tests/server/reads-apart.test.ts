import { Worker } from 'node:worker_threads';
import { expect, test } from 'vitest';
import { type AskedApart, openReadsApart } from '../../server/http/apart.ts';

const program = `const { parentPort } = require('node:worker_threads');
  parentPort.on('message', ({ id, asked }) => {
    while (asked.path === '/endless');
    parentPort.postMessage({ id, json: new TextEncoder().encode('[]') });
  });`;

test('a report that never ends is given up, and the others are read', async () => {
  const reads = openReadsApart([], () => new Worker(program, { eval: true }), 1500);
  const read = (path: string) => reads.read({ path } as AskedApart);
  const endless = Array.from({ length: 3 }, () => expect(read('/endless')).rejects.toThrow('took too long'));
  await Promise.all(endless);
  expect(String(await read('/short'))).toBe('[]');
  await reads.close();
});
