import { existsSync } from 'node:fs';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { setTimeout } from 'node:timers/promises';
import type { Worker } from 'node:worker_threads';
import { LOCAL_SCHEMA_VERSION } from '../../../packages/database/migrations.ts';
import { COPY_AFTER, type CopyState } from '../../../packages/sync/copy.ts';
import { endThread } from '../../end-thread.ts';
import { isPutOff } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Businesses } from '../../store/businesses.ts';
import { needRoom } from '../../store/room.ts';
import type { LedgerCall } from '../feed.ts';
import { headOf } from '../feed.ts';
import { dataEpoch } from './epoch.ts';
import { type CopyOrder, makeCopy } from './make-copy.ts';

/** Sees to it that businesses with a long feed have a copy for new devices. */
export interface Copies {
  /** Told at each request, and looks now and then. Nobody waits for it. */
  renew(tenant: Pick<LedgerCall, 'book'> & { readonly id: string }): void;
  close(): Promise<void>;
}

export interface CopyTerms {
  /** How many changes the feed may be ahead of the copy before there is a new one. */
  readonly after?: number;
  /** Starts a thread that makes one. Without it they are made in this one. */
  readonly start?: (order: CopyOrder) => Worker;
}

const LOOK_EVERY_MS = 60_000;
/** After a failure a day goes by: what was in the way, such as a full disk, is mostly still there at the next look. */
const REST_MS = 86_400_000;

export function keepCopies(
  businesses: Businesses,
  now: () => number,
  { after = COPY_AFTER, start }: CopyTerms,
): Copies {
  const nextLook = new Map<string, number>();
  /** How far each feed was at the last look. */
  const heads = new Map<string, number>();
  /** The epoch that each book had when a look was last due. */
  const epochs = new Map<string, number>();
  let worker: Worker | undefined;
  let isClosed = false;
  /** One at a time: it takes a processor for as long as it lasts. */
  let work = Promise.resolve();

  async function look(tenantId: string): Promise<void> {
    const work = `copy ${tenantId}` as const;
    if (isClosed || !businesses.works.take(work)) return;
    let rest = 0;
    try {
      const path = businesses.copyOf(tenantId);
      const copy = await openCopy(businesses.openBusiness(tenantId), path);
      await copy?.file.close();
      // A copy that doesn't fit the book any more may hold what was erased there since.
      if (!copy) await rm(path, { force: true });
      await checkInterrupted(path);
      // Another book may have taken its place meanwhile.
      const tenant = businesses.openBusiness(tenantId);
      const { first } = tenant.book.get('SELECT MIN(seq) AS first FROM server_feed') ?? {};
      const upto = copy?.state.upto ?? Number(first) - 1;
      const head = headOf(tenant);
      // No till sells so fast: an import is going on, and a copy of half of it would have to be made again at once.
      const isImporting = head - (heads.get(tenantId) ?? head) > after / 2;
      heads.set(tenantId, head);
      if (isClosed || isImporting || head - upto < after) return;
      const { id, currency, timezone } = tenant;
      const order = { file: businesses.fileOf(id), copy: path, tenant: { id, currency, timezone } };
      needRoom(order.file, 2);
      await (start ? endOf(start(order), path) : makeCopy(order));
    } catch (error) {
      if (isPutOff(error)) return;
      rest = REST_MS;
      console.error(`The business ${tenantId} has no new copy for its devices:`, error);
    } finally {
      businesses.works.end(work, rest);
    }
  }

  async function endOf(thread: Worker, path: string): Promise<void> {
    worker = thread;
    try {
      await new Promise<void>((resolve, reject) => {
        thread.once('error', reject).once('exit', () => resolve());
      });
    } finally {
      // Stopped with the server, it leaves what it had begun.
      await clearWorkplace(path);
    }
  }

  return {
    renew({ id, book }) {
      const epoch = dataEpoch({ book });
      // Once a book begins anew, all its devices come for it within minutes, and the next look would be too late for them.
      if (epoch !== epochs.get(id)) heads.delete(id);
      else if (now() < (nextLook.get(id) ?? 0)) return;
      epochs.set(id, epoch);
      nextLook.set(id, now() + LOOK_EVERY_MS);
      work = work.then(() => look(id));
    },
    async close() {
      isClosed = true;
      if (worker) await endThread(worker);
      await work;
    },
  };
}

/** If the copy itself brought the server down, for want of memory for example, it must not do so after every start. */
async function checkInterrupted(path: string): Promise<void> {
  if (!existsSync(workplaceOf(path))) return;
  await clearWorkplace(path);
  throw new Error('The server ended while it was made.');
}

/** The folder in which a copy is made: there only meanwhile, or after a sudden end of the server. */
const workplaceOf = (path: string) => `${path}.making`;
/** What lies there may have gigabytes: whoever has asked would wait while the system lets go of them. */
const clearWorkplace = (path: string) => rm(workplaceOf(path), { recursive: true, force: true });

/** An open copy. The lists lie from `start` on, and the book from `book` on. Whoever asks for it closes the file. */
interface OpenCopy {
  readonly file: FileHandle;
  readonly state: CopyState;
  readonly start: number;
  readonly book: number;
}

/** A device waits so long for a copy that is being made: change by change, the book would take a slow line longer. */
const LONGEST_WAIT_MS = 60_000;

/** As `openCopy`, also one that is being made, where the feed is long. */
export async function awaitCopy({ businesses, tenant }: Pick<Call, 'businesses' | 'tenant'>) {
  const look = () => openCopy(businesses.openBusiness(tenant.id), businesses.copyOf(tenant.id));
  const { length } =
    tenant.book.get('SELECT (SELECT MAX(seq) FROM server_feed) - (SELECT MIN(seq) FROM server_feed) AS length') ?? {};
  const until = performance.now() + LONGEST_WAIT_MS;
  let copy = await look();
  if (Number(length) < COPY_AFTER) return copy;
  while (!copy && businesses.works.has(`copy ${tenant.id}`) && performance.now() < until) {
    await setTimeout(250);
    copy = await look();
  }
  // It may have been done between the two questions.
  return copy ?? look();
}

/** The copy that lies there, if the book has gone on from it: no reset, no restore, no release with other tables since. */
export async function openCopy({ book }: Pick<LedgerCall, 'book'>, path: string): Promise<OpenCopy | undefined> {
  const file = await open(path).catch(() => undefined);
  if (!file) return undefined;
  const { buffer } = await file.read(Buffer.alloc(1000), 0, 1000, 0);
  const start = buffer.indexOf('\n') + 1;
  const state = readState(buffer.toString('utf8', 0, start));
  if (state && isOfBook(book, state)) return { file, state, start, book: start + state.listsSize };
  await file.close();
  return undefined;
}

/** Reads the first line of a copy. Nothing for one that an earlier release made: its lists had no end, if it had any. */
function readState(line: string): (CopyState & { listsSize: number }) | undefined {
  try {
    const state = JSON.parse(line);
    return Number.isInteger(state.listsSize) ? state : undefined;
  } catch {
    return undefined;
  }
}

function isOfBook(book: LedgerCall['book'], { data_epoch, schema_version, upto, last_change }: CopyState): boolean {
  if (schema_version !== LOCAL_SCHEMA_VERSION || data_epoch !== dataEpoch({ book })) return false;
  const change = book.get(
    'SELECT op_id FROM server_feed WHERE seq = ? AND seq >= (SELECT erased_seq FROM server_ledger)',
    [upto],
  );
  return last_change === `${upto}:${change?.op_id}`;
}
