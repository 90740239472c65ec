import { isRecord } from '../../../../packages/shared/record.ts';
import { COPY_PATH, LISTS_PATH } from '../../../../packages/sync/copy.ts';
import { MAX_PUSH_OPERATIONS, type SyncPullPage } from '../../../../packages/sync/wire.ts';
import { PART } from '../../../local/book-file.ts';
import { lastChange, noteUpload, openBook } from '../../../local/sync/last-change.ts';
import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import type { QueuedOperation, Uploader } from '../../../shared/uploader.ts';
import { assertIntents, pullArguments, push, reply, requiredIntents } from '../../api/sync-upload.ts';
import { readBeside } from '../../book/read-beside.ts';
import type { DeviceIds } from './device-ids.ts';
import { type DataEpoch, SYNC_DEADLINE_MS } from './epoch.ts';
import type { SharedReads } from './reads.ts';
import type { LiveSession } from './session.ts';
import type { Transport } from './transport.ts';

/** The one road of queued changes up to the server, and of its changes down. */
export type Sync = Pick<Uploader, 'handshake' | 'push' | 'pushRaw' | 'pull' | 'copy' | 'readyLists'>;

declare global {
  /** Deadline of a page of changes, in milliseconds; 60 seconds without it. */
  var __ZARLEN_PULL_TIMEOUT_MS: number | undefined;
}

const PULL_DEADLINE_MS = 60_000;
/** How long the ready-made copy may take. On a slower line the changes themselves are the better way: a sale needs only the first. */
const COPY_DEADLINE_MS = 120_000;

export function createSync(
  { clock, timers }: Pick<Platform, 'clock' | 'timers'>,
  live: LiveSession,
  { request }: Transport,
  { deviceId, noteSeen, replaceRefusedDeviceId }: DeviceIds,
  epoch: DataEpoch,
  reads: Pick<SharedReads, 'share'>,
): Sync {
  function requireSignIn(): void {
    if (!live.isAuthenticated()) throw new Error('Sign in before syncing.');
    live.requireOpenBusiness();
  }

  /** Tells whether the person and business that began an upload are still signed in. */
  function sameSession(): () => boolean {
    const { sessionEpoch } = live;
    return () => live.sessionEpoch === sessionEpoch && live.isAuthenticated();
  }

  async function upload(device: string, operations: readonly QueuedOperation[]): Promise<unknown> {
    const tenantId = live.session?.tenantId;
    const book = openBook(tenantId);
    const terms = { data_epoch: epoch.stored(), last_change: lastChange(tenantId), sent_at: clock.now() };
    const body = { device_id: device, ...terms, operations };
    const answer = await request('/api/sync/push', {
      method: 'POST',
      body,
      timeoutMs: SYNC_DEADLINE_MS,
      repeats: true,
    });
    noteUpload(book, answer);
    return answer;
  }

  async function sendBatch(operations: readonly QueuedOperation[], isCurrent: () => boolean): Promise<unknown> {
    epoch.requireCurrentBook();
    if (requiredIntents(operations).length > 0) assertIntents(operations, await request('/api/sync/status'));
    if (!isCurrent()) {
      const message = 'The business session changed before uploading. Original tickets stay pending.';
      throw new ApiError(message, { code: 'SESSION_CHANGED' });
    }
    const device = deviceId();
    try {
      return await upload(device, operations);
    } catch (error) {
      const isForeign =
        error instanceof ApiError && error.status === 403 && error.code === 'DEVICE_OWNED_BY_ANOTHER_USER';
      // The server has read no operation yet, so the whole batch may go up again.
      if (!isForeign || !replaceRefusedDeviceId(device)) throw error;
      await epoch.check(await epoch.askServer());
      return upload(deviceId(), operations);
    }
  }

  async function readFile(path: string): Promise<Blob | null> {
    requireSignIn();
    const address = `/api${path}?data_epoch=${await epoch.forDownload()}`;
    const file = await request(address, { asFile: true, timeoutMs: COPY_DEADLINE_MS });
    return file instanceof Blob && file.size > 0 ? file : null;
  }

  return {
    async handshake() {
      requireSignIn();
      epoch.requireCurrentBook();
      return epoch.check(await epoch.askServer());
    },

    async pushRaw(operations) {
      requireSignIn();
      if (!operations?.length) return { results: [] };
      if (operations.length > MAX_PUSH_OPERATIONS) {
        throw new Error(`Batch of ${operations.length} exceeds the server limit of ${MAX_PUSH_OPERATIONS}.`);
      }
      const batch = copyOf(operations);
      return reply(batch, await sendBatch(batch, sameSession()));
    },

    async push(operations, onProgress) {
      requireSignIn();
      const current = sameSession();
      const deps = {
        send: (batch: readonly QueuedOperation[]) => sendBatch(batch, current),
        current,
        wait: timers.wait,
        batchSize: MAX_PUSH_OPERATIONS,
      };
      return push(deps, copyOf(operations ?? []), onProgress);
    },

    async pull(from, size, own) {
      requireSignIn();
      const { since, limit } = pullArguments(from, size);
      const query = new URLSearchParams({
        since: String(since),
        limit: String(limit),
        data_epoch: String(await epoch.forDownload()),
      });
      const path = `/api/sync/pull?${query}`;
      const last = own ?? lastChange(live.session?.tenantId);
      const proof = last ? `&last_change=${encodeURIComponent(last)}` : '';
      const asked = Number(globalThis.__ZARLEN_PULL_TIMEOUT_MS);
      const timeoutMs = asked > 0 ? asked : PULL_DEADLINE_MS;
      // Two books of this device read the same feed, one a little behind the other.
      const page = await reads.share(
        own ? path + proof : path,
        () => request(path + proof, { timeoutMs, repeats: true }),
        isForBoth,
      );
      if (!isPullPage(page, since)) {
        throw new Error('The server returned an incomplete sync page; no records were applied.');
      }
      noteSeen(String(page.changes.at(-1)?.hlc));
      return page;
    },

    async copy() {
      const file = await readFile(COPY_PATH);
      return file && readBeside(file, PART);
    },
    readyLists: () => readFile(LISTS_PATH),
  };
}

/** What the caller does to its records from now on stays out of the upload. */
const copyOf = (operations: readonly QueuedOperation[]): QueuedOperation[] => JSON.parse(JSON.stringify(operations));

/** Changes only follow after a full page, so the other book gets the same. */
const isForBoth = (page: unknown) =>
  isRecord(page) && page.has_more === true && Boolean(globalThis.ZarlenDB?.db) && !globalThis.ZarlenDB?.pull?.takesCopy;

/** An incomplete page is no empty one: a missing cursor would hide every record of the server from this device. */
function isPullPage(page: unknown, since: number): page is SyncPullPage {
  if (!isRecord(page) || !Array.isArray(page.changes)) return false;
  const { cursor, head, has_more } = page;
  if (!Number.isSafeInteger(cursor) || !Number.isSafeInteger(head)) return false;
  const [at, end] = [Number(cursor), Number(head)];
  return since <= at && at <= end && has_more === at < end && !(has_more && at === since);
}
