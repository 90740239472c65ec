import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';

/** `npm start` with a data folder below a new one, which also holds a file named `file`. */
async function start({ data = 'data', port = 0 } = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-start-'));
  await writeFile(join(folder, 'file'), '');
  const env = { ...process.env, ZARLEN_PORT: String(port), ZARLEN_DATA: join(folder, data) };
  const program = spawn(process.execPath, ['tools/run.mjs', 'start'], { env, stdio: ['ignore', 'pipe', 'pipe'] });
  onTestFinished(async () => {
    program.kill('SIGKILL');
    await rm(folder, { recursive: true });
  });
  return program;
}

test('it prints its address, serves, and stops when asked to', async () => {
  const program = await start();
  const [line] = await once(program.stdout, 'data');
  const address = /http:\S+/.exec(String(line))?.[0];
  expect(await fetch(`${address}`).then((answer) => answer.text())).toContain('Preparing your workspace');
  program.kill('SIGINT');
  expect(await once(program, 'exit')).toEqual([0, null]);
});

test('what the person can mend is one sentence', async () => {
  const other = createServer().listen(0, '127.0.0.1');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  const { port } = other.address() as { port: number };

  for (const [settings, sentence] of [
    [{ port }, /^.*port.*\.\n$/i],
    [{ data: 'file/data' }, /^.*folder.*\.\n$/i],
  ] as const) {
    const program = await start(settings);
    const [errors, [code]] = await Promise.all([text(program.stderr), once(program, 'exit')]);
    expect(errors).toMatch(sentence);
    expect(code).toBe(1);
  }
});
