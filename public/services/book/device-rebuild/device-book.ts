import type { BookAdapter } from '../../../../packages/database/open-book.ts';
import { SyncPullManager } from '../../../local/sync/pull-manager.ts';
import { Transfer } from '../../../local/sync/transfer.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import { detachBook } from '../../tenant-session.ts';
import { RebuildError, stop } from './rebuild-error.ts';

/** Taking the device book away, and downloading it anew. */

const MOVING =
  'The server books kept changing while this device downloaded them; tap Rebuild again when the shop is quieter';
const MAX_PASSES = 5;

/** Opens the book of the signed-in business, an empty one when there is none. */
export async function openDeviceBook(): Promise<void> {
  const boot = globalThis.__zarlenBootCanonicalDatabase;
  if (!boot) return stop('The accounting book cannot be opened on this page');
  const isOpen = await boot();
  if (isOpen && globalThis.__ZARLEN_V6_LOCAL__) return;
  stop(`The accounting book could not be opened: ${globalThis.__ZARLEN_CANONICAL_BOOT__?.reason || 'unknown reason'}`);
}

/**
 * The book that a rebuild replaces: the open one, or the stored one as it is when this release can't open it, because the server
 * went back to it from a later one. Null where there is none to read. `close` is for the second.
 */
export async function oldDeviceBook(): Promise<{ book: BookAdapter | null; close(): void }> {
  const device = globalThis.ZarlenDB;
  if (device?.db || globalThis.__ZARLEN_CANONICAL_BOOT__?.state !== 'failed') {
    return { book: device?.db ?? null, close() {} };
  }
  const book = (await device?.openAsItIs().catch(() => null)) ?? null;
  return { book, close: () => book?.close() };
}

/** Closes the device book and deletes its stored image, so that the next opening starts an empty one. */
export async function discardDeviceBook(old: BookAdapter | null, verify: () => void): Promise<void> {
  if (!old) return;
  if (!(await old.flush())) {
    stop(
      'The accounting book could not be saved on this device, so it was left open. Free some storage and try again.',
    );
  }
  await endTransfers();
  verify();
  detachBook();
  globalThis.__ZARLEN_CANONICAL_BOOT__ = { state: 'rebuilding', reason: null };
  // Closed first: work that still has the book would otherwise store it again.
  old.close();
  await old.discardStoredImage?.();
}

/** Lets the page under way get into the book that goes, and no other begin. */
async function endTransfers(): Promise<void> {
  const { pull, push } = globalThis.ZarlenDB ?? {};
  const transfers = [pull, push].filter((transfer) => transfer instanceof Transfer);
  for (const transfer of transfers) transfer.offline = true;
  await Promise.all(transfers.map((transfer) => transfer.settled()));
}

/** Downloads until the book has all that the server has, and gives the position that it reached. */
export async function pullToHead(
  uploader: Pick<Uploader, 'pull'>,
  verify: () => void,
  onProgress: (cursor: number, head: number) => void = () => {},
): Promise<number> {
  for (let pass = 1; pass <= MAX_PASSES; pass += 1) {
    await pullOnce(onProgress);
    verify();
    const cursor = globalThis.ZarlenDB?.db?.cursor() ?? 0;
    const next = await uploader.pull(cursor, 1);
    verify();
    if (!next.has_more && next.cursor <= cursor) return cursor;
  }
  return stop(MOVING, 'REBUILD_MOVING');
}

async function pullOnce(onProgress: (cursor: number, head: number) => void): Promise<void> {
  const pull = globalThis.ZarlenDB?.pull;
  if (!(pull instanceof SyncPullManager)) return stop('The accounting book has no download manager');
  const earlier = pull.onProgress;
  pull.onProgress = (status) => {
    try {
      earlier(status);
    } catch (error) {
      console.error('[rebuild] Progress could not be shown:', error);
    }
    if (status.head > 0) onProgress(status.cursor, status.head);
  };
  try {
    await pull.startPull();
  } catch (error) {
    const { message = String(error), code } = (error ?? {}) as { message?: string; code?: string };
    const reason = gotNoAnswer(error) ? 'the connection was lost' : message.replace(/\.$/, '');
    throw new RebuildError(
      `The accounting book could not download: ${reason}. Nothing was uploaded; tap Rebuild again.`,
      code || 'REBUILD_DOWNLOAD_FAILED',
    );
  } finally {
    pull.onProgress = earlier;
  }
  if (pull.lastError) stop(`The accounting book could not download: ${pull.lastError.message}`);
}
