import { mkdtemp, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { Worker } from 'node:worker_threads';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { type AskedApart, openBriefReads, openReadsApart } from '../../server/http/apart.ts';
import { openSqlite } from '../../server/sqlite.ts';

const program = `const { parentPort } = require('node:worker_threads');
  parentPort.on('message', ({ id, asked }) => {
    parentPort.postMessage({ id, begun: true });
    while (asked.path === '/endless');
    parentPort.postMessage({ id, json: new TextEncoder().encode('[]') });
  });`;

test('a report that never ends is given up, and the others are read', async () => {
  const reads = openReadsApart([], () => new Worker(program, { eval: true }), 1500);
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
  const reads = openBriefReads([], () => new Worker(program, { eval: true }));
  const read = (path: string, id: string) => reads.read({ path, tenant: { id } } as AskedApart);
  const endless = ['one', 'one', 'two'].map((id) =>
    expect(read('/endless', id)).rejects.toMatchObject({ status: 422, code: 'COMMAND_UNCLEAR' }),
  );
  expect(String(await read('/short', 'other'))).toBe('[]');
  await Promise.all(endless);
  await reads.close();
});

/** Works without end: in many short statements, as over thousands of documents, or in long ones. */
const worker = `
  import { answerApart } from './server/http/apart.ts';
  const SOME = 'WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 9000000) SELECT SUM(i) FROM n';
  const handle = ({ book, params }) => {
    for (let at = 0; ; at++) params.isLong ? book.all(SOME) : book.run('INSERT INTO sold VALUES (?)', [at]);
  };
  answerApart([{ method: 'POST', path: '/sold', handle }]);`;

test('work that is ended in the middle leaves its book as it was, and the server running', async ({
  onTestFinished,
}) => {
  // Within the project, where the thread finds its packages.
  const folder = await mkdtemp(resolve('node_modules/.zarlen-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const [outfile, file] = [join(folder, 'worker.mjs'), join(folder, 'book.sqlite')];
  const bundled = { bundle: true, packages: 'external', platform: 'node', format: 'esm' } as const;
  await build({ stdin: { contents: worker, resolveDir: resolve('.') }, ...bundled, outfile });
  const book = openSqlite(file);
  onTestFinished(book.close);
  book.exec('CREATE TABLE sold (id INTEGER)');
  const write = { method: 'POST', dataDir: folder, headers: {} };
  // Within a statement the end of a thread is mostly that of the whole process.
  for (const isLong of [false, false, false, true]) {
    const writes = openReadsApart([], () => new Worker(outfile), 300);
    const asked = { path: '/sold', file, tenant: { id: 'one' }, params: { isLong }, write } as unknown as AskedApart;
    await expect(writes.read(asked)).rejects.toThrow('took too long');
    await writes.close();
    book.run('INSERT INTO sold VALUES (-1)');
  }
  expect(book.get('SELECT COUNT(*) AS others FROM sold WHERE id >= 0')).toEqual({ others: 0 });
});
