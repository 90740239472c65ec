import type { LocalBook } from '../../../packages/database/open-book.ts';
import type { SyncOperation, SyncResult } from '../../../packages/sync/wire.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { type UploadedBatch, uploadBatch } from '../outbox-upload.ts';
import { UPLOADS_HELD } from '../unconfirmed-saves.ts';
import { Transfer } from './transfer.ts';

export interface PushStatus {
  status: SyncPushManager['status'];
  retryAt: number | null;
  offline: boolean;
  /** Operations that wait, the refused ones too. */
  outboxCount: number;
  /** Of the last run: those that the server has now, and those that stayed in the queue. */
  operationsPushed: number;
  operationsFailed: number;
  percent: number;
  error: string | null;
}

/** Uploads what waits in the queue of one open book, a batch at a time, each operation once a run. */
export class SyncPushManager extends Transfer<'pushing', PushStatus> {
  operationsPushed = 0;
  operationsFailed = 0;
  /** The server's answers to the operations of this run, by their status. */
  answers: Partial<Record<SyncResult['status'], number>> = {};
  #waitingAtStart = 0;
  readonly #book: LocalBook;

  constructor(platform: Platform, book: LocalBook) {
    super(platform, 'pushing');
    this.#book = book;
  }

  /** Ends when all that waits was tried. What fails leaves the queue as it was, except for the batches before. */
  startPush(): Promise<void> {
    return this.run(() => this.#uploadAll());
  }

  countOutbox(): number {
    return this.#book.pendingCount();
  }

  getStatus(): PushStatus {
    const { status, retryAt, offline, operationsPushed, operationsFailed, lastError } = this;
    const done = (operationsPushed + operationsFailed) / this.#waitingAtStart;
    return {
      status,
      retryAt,
      offline,
      outboxCount: this.countOutbox(),
      operationsPushed,
      operationsFailed,
      percent: this.#waitingAtStart ? Math.min(100, Math.round(done * 100)) : 0,
      error: lastError?.message ?? null,
    };
  }

  async #uploadAll(): Promise<void> {
    Object.assign(this, { operationsPushed: 0, operationsFailed: 0, answers: {} });
    this.#waitingAtStart = this.countOutbox();
    if (this.#waitingAtStart === 0) return;
    this.progress();

    const tried = new Set<string>();
    const send = (operations: SyncOperation[]) => this.#send(operations);
    while (!this.offline) {
      const batch = await uploadBatch(this.#book, send, { tried });
      if (batch.held) throw new ApiError(UPLOADS_HELD, { code: 'UPLOADS_HELD' });
      if (isEmpty(batch)) return;
      this.operationsPushed += batch.uploaded - (batch.dropped ?? 0);
      this.operationsFailed += batch.reasons.length;
      this.progress();
      await this.platform.timers.wait(BETWEEN_BATCHES_MS);
      this.verifyOwner();
    }
    this.isCutShort = true;
  }

  /** Halves what the server finds too large, so that one such operation stays behind alone. */
  async #send(operations: SyncOperation[]): Promise<SyncResult[]> {
    try {
      const { results } = await this.retry(() => pushRaw(operations));
      for (const { status } of results) this.answers[status] = (this.answers[status] ?? 0) + 1;
      return results;
    } catch (error) {
      const isTooLarge = error instanceof ApiError && error.status === 413;
      if (!isTooLarge) throw error;
      const [only] = operations;
      if (only && operations.length === 1) return [{ op_id: only.op_id, status: 'rejected', reason: error.message }];
      const half = Math.ceil(operations.length / 2);
      return [...(await this.#send(operations.slice(0, half))), ...(await this.#send(operations.slice(half)))];
    }
  }
}

const BETWEEN_BATCHES_MS = 50;

const isEmpty = ({ uploaded, reasons }: UploadedBatch) => uploaded + reasons.length === 0;

/** The uploader alone knows the session, the device's id on the server and which of the server's books this one follows. */
async function pushRaw(operations: SyncOperation[]) {
  const uploader = globalThis.ZarlenUploader;
  if (!uploader?.isAuthenticated()) {
    throw new ApiError('Not authenticated; sign in to sync', { status: 401, code: 'AUTH_REQUIRED' });
  }
  return uploader.pushRaw(operations);
}
