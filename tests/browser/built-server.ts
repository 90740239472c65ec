import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { inject, onTestFinished } from 'vitest';

/** The built server as people run it, in processes of its own. */
export async function startBuiltServer() {
  const dataDir = await mkdtemp(join(tmpdir(), 'zarlen-'));
  const env = { ...process.env, ZARLEN_PORT: '0', ZARLEN_DATA: dataDir };
  const server = spawn(process.execPath, [resolve(inject('webRoot'), '../server/main.js')], { env, stdio: 'pipe' });
  onTestFinished(async () => {
    if (server.kill()) await once(server, 'exit');
    await rm(dataDir, { recursive: true });
  });
  const [line] = await once(server.stdout, 'data');
  return { url: String(/http:\/\/[^/]+/.exec(String(line))?.[0]), clerks: () => clerksOf(server) };
}

/** The processes that keep the books for it. */
const clerksOf = ({ pid }: ChildProcess) =>
  execFileSync('ps', ['-A', '-o', 'pid=,ppid='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number))
    .flatMap(([own = 0, parent]) => (parent === pid && own > 0 ? [own] : []));
