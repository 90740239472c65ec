import { fork } from 'node:child_process';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker, workerData } from 'node:worker_threads';
import { openDoor } from './door/door.ts';
import { endThread } from './end-thread.ts';
import { answerApart } from './http/apart.ts';
import { readSupport } from './http/support-settings.ts';
import { keepRunning, reportTo } from './keeper.ts';
import { takeBackupApart } from './ledger/backup/thread.ts';
import { ALL, listen } from './ledger/sync/listeners.ts';
import { makeCopy } from './ledger/sync/make-copy.ts';
import { migrationsOf, readFamilies, startServer } from './start.ts';
import { StartError } from './store/data-folder.ts';
import { renewBook } from './store/up-to-date.ts';

/** The built server as a program: settings in, one address out. */
const SERVE = 'serve';
const CLERK = 'clerk';
const READ = 'read';
const COPY = 'copy';
const RENEW = 'renew';
const BACKUP = 'backup';
/** A backup is read piece by piece; only a forged one takes more. */
const SOME_MEMORY = { maxOldGenerationSizeMb: 768 };
const program = fileURLToPath(import.meta.url);
const dataDir = resolve(process.env.ZARLEN_DATA || 'data');
const phoneOrigins = (process.env.ZARLEN_PHONE_ORIGINS ?? '').split(',').filter(Boolean);

// What is said may go to a file on a full disk; the books can still be read then.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

if (process.argv[2] === SERVE) await serve();
else if (process.argv[2] === READ) answerApart((await readFamilies()).flatMap((family) => family.default));
else if (process.argv[2] === COPY) await makeCopy(workerData);
else if (process.argv[2] === RENEW) renewBook(workerData, migrationsOf(await readFamilies()));
else if (process.argv[2] === BACKUP) await takeBackupApart(workerData, migrationsOf(await readFamilies()));
else if (process.argv[2] === CLERK) await workBehindDoor(String(process.argv[3]));
else if (process.env.ZARLEN_DOOR) await serveByDoor();
else keepRunning(program, SERVE);

async function serveByDoor() {
  try {
    const server = await openDoor({
      ...{ dataDir, phoneOrigins, support: readSupport(process.env) },
      webRoot: fileURLToPath(new URL('../public/', import.meta.url)),
      port: Number(process.env.ZARLEN_PORT || 4180),
      startClerk: (name) => fork(program, [CLERK, name]),
    });
    console.log(`Zarlen runs at ${server.url}/app.html`);
    for (const end of ['SIGINT', 'SIGTERM'] as const) {
      process.once(end, () => server.close().finally(() => process.exit(0)));
    }
  } catch (error) {
    if (!(error instanceof StartError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}

async function workBehindDoor(clerk: string) {
  // Whoever presses Ctrl+C asks the door, and the door asks its clerks.
  for (const end of ['SIGINT', 'SIGTERM'] as const) process.on(end, () => {});
  const server = await startServer({
    ...{ dataDir, phoneOrigins, clerk },
    renewingThread: (workerData) => new Worker(program, { argv: [RENEW], workerData }),
    copies: { start: (workerData) => new Worker(program, { argv: [COPY], workerData }) },
  });
  process.once('disconnect', () => server.close().finally(() => process.exit(0)));
  // It may be gone before this process has heard of it.
  const tellDoor = (message: unknown) =>
    process.send?.(message, undefined, undefined, (error) => error && process.exit(0));
  listen(ALL, (news, tenantId) => tellDoor({ news, tenantId }));
  tellDoor(new URL(server.url).port);
}

async function serve() {
  const { ZARLEN_PORT } = process.env;
  const threads = new Set<Worker>();
  process.on('worker', (thread) => {
    threads.add(thread);
    thread.once('exit', () => threads.delete(thread));
  });
  try {
    const server = await startServer({
      dataDir,
      webRoot: fileURLToPath(new URL('../public/', import.meta.url)),
      port: Number(ZARLEN_PORT || 4180),
      readingThread: () => new Worker(program, { argv: [READ] }),
      renewingThread: (workerData) => new Worker(program, { argv: [RENEW], workerData }),
      backupThread: (workerData) => new Worker(program, { argv: [BACKUP], workerData, resourceLimits: SOME_MEMORY }),
      copies: { start: (workerData) => new Worker(program, { argv: [COPY], workerData }) },
      support: readSupport(process.env),
      phoneOrigins,
    });
    const stop = async () => {
      await server.close();
      // A book that is being made ready, for example: it goes on with that after the next start.
      await Promise.all([...threads].map(endThread));
      process.exit(0);
    };
    // Asked to stop, or left alone, while it was starting.
    if (!process.connected) return stop();
    reportTo(process, new URL(server.url).port);
    console.log(`Zarlen runs at ${server.url}/app.html`);
    // The first when the process that watches over this one is asked to stop, or is gone.
    for (const end of ['disconnect', 'SIGINT', 'SIGTERM'] as const) process.once(end, stop);
  } catch (error) {
    if (!(error instanceof StartError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}
