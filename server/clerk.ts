import { fileURLToPath } from 'node:url';
import { isMainThread, Worker, workerData } from 'node:worker_threads';
import { readFamilies } from './families.ts';
import { ALL, listen } from './ledger/sync/listeners.ts';
import { makeCopy } from './ledger/sync/make-copy.ts';
import { DATA_FOLDER, PHONE_ORIGINS, sayWhatCanBeSaid } from './settings.ts';
import { migrationsOf, startServer } from './start.ts';
import { renewBook } from './store/up-to-date.ts';

/**
 * The program of a clerk, whom the door starts with a name: it has books open, and answers one request at a time. What takes minutes
 * without anybody waiting for it, it does in a thread.
 */
const [, , nameOrTask = ''] = process.argv;
const TASKS: Readonly<Record<string, () => unknown>> = {
  copy: () => makeCopy(workerData),
  renew: async () => renewBook(workerData, migrationsOf(await readFamilies())),
};

/** Ends this process after its door was killed. It has a thread of its own, for the first may be in a loop without end. */
const END_WITH_DOOR = `
  const { workerData: door } = require('node:worker_threads');
  setInterval(() => process.ppid === door || process.kill(process.pid, 'SIGKILL'), 1000);`;

sayWhatCanBeSaid();
if (isMainThread) await serve(nameOrTask);
else await TASKS[nameOrTask]?.();

async function serve(clerk: string): Promise<void> {
  new Worker(END_WITH_DOOR, { eval: true, workerData: process.ppid }).unref();
  // Whoever presses Ctrl+C asks the door, and the door asks its clerks.
  for (const end of ['SIGINT', 'SIGTERM'] as const) process.on(end, () => {});
  // It may be gone before this process has heard of it.
  const tellDoor = (message: unknown) =>
    process.send?.(message, undefined, undefined, (error) => error && process.exit(0));
  const thread = (task: string) => (workerData: unknown) =>
    new Worker(fileURLToPath(import.meta.url), { argv: [task], workerData });
  const server = await startServer({
    ...{ dataDir: DATA_FOLDER, phoneOrigins: PHONE_ORIGINS, clerk },
    renewingThread: thread('renew'),
    copies: { start: thread('copy') },
  });
  process.once('disconnect', () => server.close().finally(() => process.exit(0)));
  listen(ALL, (news, tenantId) => tellDoor({ news, tenantId }));
  tellDoor(new URL(server.url).port);
}
