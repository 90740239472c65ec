/*
 * Runs the program as a process of its own and judges it from outside: by its output, its exit
 * code and its answers over HTTP. `start` gives each run a new temporary folder and clears up
 * after the test. Tests that send requests first wait for output, because the port is known only
 * from the address printed there.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';

/** `npm start` with a data folder below a new one, which also holds a file named `file`. */
async function start({ data = 'data', port = 0 } = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-start-'));
  await writeFile(join(folder, 'file'), '');
  // Port 0 lets the system choose a free one, so that runs don't get in each other's way.
  const env = { ...process.env, ZARLEN_PORT: String(port), ZARLEN_DATA: join(folder, data) };
  const program = spawn(process.execPath, ['tools/run.mjs', 'start'], { env, stdio: ['ignore', 'pipe', 'pipe'] });
  onTestFinished(async () => {
    // `exitCode` is also null after an end by a signal. Then `kill()` returns false, and nobody
    // waits for an `exit` that has already passed. The folder goes last, when the program no
    // longer uses it.
    if (program.exitCode === null && program.kill()) await once(program, 'exit');
    await rm(folder, { recursive: true });
  });
  return Object.assign(program, { data: join(folder, data) });
}

const addressIn = (output: unknown) => /http:\/\/[^/]+/.exec(String(output))?.[0];

test('it prints its address, serves, and stops when asked to', async () => {
  const program = await start();
  const [line] = await once(program.stdout, 'data');
  expect(await fetch(`${addressIn(line)}/app.html`).then((answer) => answer.text())).toContain(
    'Preparing your workspace',
  );
  program.kill('SIGINT');
  // Code and signal: the program ended by itself with 0. Had the signal ended it, this would be
  // `[null, 'SIGINT']`.
  expect(await once(program, 'exit')).toEqual([0, null]);
});

test('a damaged letter in one book is felt by nobody else, and that book is set aside', async () => {
  const program = await start();
  const [line] = await once(program.stdout, 'data');
  const signUp = async (name: string) => {
    const account = {
      email: `${name}@shop.example`,
      password: 'a long password for the test',
      shop_name: `${name} & sons`,
    };
    const headers = { 'content-type': 'application/json' };
    const body = JSON.stringify(account);
    const answer = await fetch(`${addressIn(line)}/api/auth/signup`, { method: 'POST', headers, body });
    const cookie = String(answer.headers.get('set-cookie'));
    const { user } = await answer.json();
    return {
      get: (path: string) => fetch(`${addressIn(line)}/api${path}`, { headers: { cookie } }),
      damage(change: string) {
        const book = openSqlite(join(program.data, 'businesses', `${user.tenant_id}.sqlite`));
        // The bytes are "A", "l" and FF, which UTF-8 never contains. SQLite's cast doesn't check
        // them, so the broken text lands in each row of the table.
        book.run(`${change} = CAST(x'416cff' AS TEXT)`);
        book.close();
      },
    };
  };
  const [ali, sana, zoya] = [await signUp('Ali'), await signUp('Sana'), await signUp('Zoya')];
  for (const [owner, change, path] of [
    [ali, 'UPDATE server_business SET name', '/auth/me'],
    [sana, 'UPDATE accounts SET name', '/backup'],
  ] as const) {
    expect((await owner.get(path)).status).toBe(200);
    owner.damage(change);
    // The order counts: the first request after the damage runs into it and is broken off, the
    // second finds the book already set aside.
    expect(await (await owner.get(path)).json()).toMatchObject({ code: 'BROKEN_OFF' });
    expect(await (await owner.get(path)).json()).toMatchObject({ code: 'BOOK_DAMAGED' });
    expect(await (await zoya.get('/auth/me')).json()).toMatchObject({ shop_name: 'Zoya & sons' });
  }
  // The message still quotes the readable beginning of the damaged name.
  expect(await (await ali.get('/auth/me')).json()).toMatchObject({ error: expect.stringContaining('"Al') });
});

test('what the person can mend is one sentence', async () => {
  const other = createServer().listen(0, '127.0.0.1');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  const { port } = other.address() as { port: number };

  // The port is held by the listener above, and no folder can be made below `file`, which is a
  // plain file. Without the `s` flag a dot matches no line break, so a stack trace would fail both
  // patterns.
  for (const [settings, sentence] of [
    [{ port }, /^.*port.*\.\n$/i],
    [{ data: 'file/data' }, /^.*folder.*\.\n$/i],
  ] as const) {
    const program = await start(settings);
    // Both are awaited together: `exit` can come before the end of the stream and would then be
    // missed.
    const [errors, [code]] = await Promise.all([text(program.stderr), once(program, 'exit')]);
    expect(errors).toMatch(sentence);
    expect(code).toBe(1);
  }
});
