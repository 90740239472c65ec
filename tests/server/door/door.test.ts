import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openDoor } from '../../../server/door/door.ts';
import type { Held } from '../../../server/door/hold.ts';
import { startServer } from '../../../server/start.ts';
import { clientOf } from '../harness.ts';

/** What the door holds for somebody at this moment. */
const held = vi.hoisted(() => new Set<Held>());
vi.mock('../../../server/door/hold.ts', async (original) => {
  const { openHold } = await original<typeof import('../../../server/door/hold.ts')>();
  const counting = (...terms: Parameters<typeof openHold>) => {
    const hold = openHold(...terms);
    const take = async (...what: Parameters<typeof hold.take>) => {
      const one = await hold.take(...what);
      held.add(one);
      const drop = () => {
        held.delete(one);
        one.drop();
      };
      return { ...one, drop };
    };
    return { ...hold, take };
  };
  return { openHold: counting };
});

/** A door whose clerks work in this process. */
async function openHere() {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-'));
  const [webRoot, dataDir] = [join(folder, 'public'), join(folder, 'data')];
  await mkdir(webRoot);
  await writeFile(join(folder, 'release.json'), '{"release":"test"}');
  const startClerk = (name: string) => {
    const server = startServer({ dataDir, clerk: name, passwordCost: { log2: 8, parallel: 1 } });
    const child = Object.assign(new EventEmitter(), {
      ...{ pid: process.pid, connected: true },
      disconnect: async () => {
        await (await server).close();
        child.emit('exit');
      },
    });
    server.then(({ url }) => child.emit('message', new URL(url).port));
    return child as unknown as ChildProcess;
  };
  const door = await openDoor({ dataDir, webRoot, port: 0, phoneOrigins: [], site: {}, startClerk });
  onTestFinished(async () => {
    await door.close();
    await rm(folder, { recursive: true });
  });
  return { url: door.url, place: join(dataDir, 'businesses/passing/door') };
}

test('nothing that was refused, cut off or given up leaves an open file, a line or memory behind', async () => {
  const { url, place } = await openHere();
  const account = { email: 'owner@shop.example', password: 'a long password for the test' };
  const owner = clientOf(url, undefined, account);
  const { headers } = await owner.send('POST', '/auth/signup', { ...account, shop_name: 'Corner shop' });
  const cookie = headers.get('set-cookie')?.split(';')[0];
  const openFiles = async () => (await readdir('/proc/self/fd')).length;

  const long = 'x'.repeat(600_000);
  const rows = Array.from({ length: 1500 }, (_, at) => ({ name: `Customer ${at}` }));
  /** Sends a request whose line is cut after some milliseconds. */
  const cut = (path: string, length: number, content: string, ms: number) =>
    new Promise<void>((resolve) => {
      const line = connect(Number(new URL(url).port), '127.0.0.1').on('error', () => {});
      const head = [`POST /api${path} HTTP/1.1`, 'host: shop', `cookie: ${cookie}`, `content-length: ${length}`];
      line.write([...head, 'content-type: application/json', '', content].join('\r\n'));
      line.on('close', () => resolve());
      setTimeout(() => line.destroy(), ms);
    });
  const ways = [
    () => owner.send('POST', '/import/customers', long, { 'content-type': 'text/x' }),
    () => owner.send('POST', '/customers', '{"never closed'),
    () => cut('/customers', 5000, '{"half', 5),
    () => cut('/import/customers', 900_000, long, 20),
    () => cut('/customers', 12, '{"name":"A"}', 5),
    (at: number) => at % 500 || owner.post('/import/customers', { check_only: true, rows }),
  ];
  await Promise.all(ways.map((way) => way(0)));
  const before = await openFiles();
  for (const way of ways) {
    for (let at = 0; at < 1000; at += 20) await Promise.all(Array.from({ length: 20 }, (_, more) => way(at + more)));
  }
  await expect.poll(async () => [held.size, ...(await readdir(place))]).toEqual([0]);
  await expect.poll(openFiles).toBeLessThan(before + 100);
});
