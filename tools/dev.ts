import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { stat } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { list } from './build/files.ts';
import { build } from './build.ts';

const outDir = 'dist/dev';
let server: ChildProcess | undefined;

/** Builds and serves anew whenever a source changes; the open pages notice the new release and reload. */
export default async function main() {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.once(signal, () => stopServer().finally(() => process.exit()));
  }
  process.once('exit', () => server?.kill());
  for (let built = ''; ; await wait(300)) {
    const sources = await fingerprint();
    if (sources === built) continue;
    built = sources;
    await renew().catch((error) => {
      // What doesn't compile has been shown.
      if (!error.errors) console.error(error);
      console.error('Waiting for a change.');
    });
  }
}

async function renew() {
  const { serverChanged } = await build({ outDir, dev: true });
  if (server?.exitCode === null && !serverChanged) return;
  await stopServer();
  // In a group of its own, so that Ctrl+C reaches it once: through `stopServer`.
  server = spawn(process.execPath, [`${outDir}/server/main.js`], { stdio: 'inherit', detached: true });
}

async function stopServer() {
  if (server?.exitCode !== null || !server.kill()) return;
  await once(server, 'exit');
}

/** Changes with every source that is written, added or removed. Asking is cheap, and works on every kind of disk. */
async function fingerprint() {
  const seen: string[] = [];
  for (const folder of ['packages', 'public', 'server', 'texts', 'tools/dev']) {
    for (const path of await list(folder)) {
      const file = await stat(`${folder}/${path}`).catch(() => undefined);
      seen.push(`${path} ${file?.mtimeMs}`);
    }
  }
  return seen.join('\n');
}
