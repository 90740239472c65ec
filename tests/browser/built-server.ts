import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { inject, onTestFinished } from 'vitest';
import type { RunningServer, ServerOptions } from '../../server/start.ts';

/** The built server as people run it, in processes of its own. */
export async function serveBuilt({
  dataDir,
  port = 0,
}: Pick<ServerOptions, 'dataDir' | 'port'>): Promise<RunningServer & { clerks(): number[] }> {
  const env = { ...process.env, ZARLEN_PORT: String(port), ZARLEN_DATA: dataDir };
  const server = spawn(process.execPath, [resolve(inject('webRoot'), '../server/main.js')], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [line] = await once(server.stdout, 'data');
  return {
    url: String(/http:\/\/[^/]+/.exec(String(line))?.[0]),
    clerks: () => clerksOf(server),
    async close() {
      if (server.kill()) await once(server, 'exit');
    },
  };
}

/** The same for one test, with a data folder of its own. */
export async function startBuiltServer() {
  const dataDir = await mkdtemp(join(tmpdir(), 'zarlen-'));
  const server = await serveBuilt({ dataDir });
  onTestFinished(async () => {
    await server.close();
    await rm(dataDir, { recursive: true });
  });
  return server;
}

/** The processes that keep the books for it. */
const clerksOf = ({ pid }: ChildProcess) =>
  execFileSync('ps', ['-A', '-o', 'pid=,ppid='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number))
    .flatMap(([own = 0, parent]) => (parent === pid && own > 0 ? [own] : []));
