/*
 * Uploads queued operations in batches and files them in the summary by what the server
 * acknowledged. push cuts the batches, pushBatch sets unreadable rows aside and files the results,
 * and sendBatch sends, retries after a pause or splits a batch that is too large. An answer must
 * pass reply, which accepts it only if its ids match the batch one to one. Batches go one after
 * another, and an outage ends the run with the rest listed as failed. push doesn't check intents
 * itself; that is left to its caller.
 */
import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import {
  type PushReply,
  type SummaryEntry,
  SYNC_RESULT_STATUSES,
  type SyncResult,
  type UploadSummary,
} from '../../../packages/sync/wire.ts';
import { refusalText } from '../../core/refusal-text.ts';
import { ApiError, gotNoAnswer } from '../../shared/api-error.ts';
import { publish } from '../../shared/publish.ts';
import { messageOf, reasonOf } from '../../shared/reason-of.ts';
import type { QueuedOperation } from '../../shared/uploader.ts';

/**
 * The rules of an upload, whoever sends it: what the server must be able to post, which answer proves what, and what is
 * sent again. Nothing counts as done without an acknowledgement of that very operation.
 */
export interface SyncUpload {
  /** The server's answer to a batch; fails unless it acknowledges each operation exactly once. */
  reply(batch: readonly QueuedOperation[], source: unknown): PushReply;
  /** Sends the operations in their order, batch after batch. */
  push(
    deps: UploadDependencies,
    operations: readonly QueuedOperation[],
    progress?: (done: number, total: number) => void,
  ): Promise<UploadSummary>;
  /**
   * Both may be left out: `since` is then 0 and `limit` 200. A limit of 0 is refused.
   */
  pullArguments(since?: unknown, limit?: unknown): { since: number; limit: number };
  /** The sale features that the server must know before it can post these operations. */
  requiredIntents(operations: readonly QueuedOperation[]): string[];
  /** Fails when the server's sync status lacks one of them. */
  assertIntents(operations: readonly QueuedOperation[], status: unknown): void;
}

export interface UploadDependencies {
  send(batch: readonly QueuedOperation[]): Promise<unknown>;
  /** False once the session that began the upload has gone. */
  current(): boolean;
  wait(ms: number): Promise<void>;
  /**
   * Counts operations, not bytes; push refuses anything but a whole number from 1 up before it
   * sends.
   */
  batchSize: number;
}

declare global {
  var DodevaVyncUpload: SyncUpload | undefined;
}

/**
 * One pause before each repeat, so the same batch is sent four times at most, with 7 seconds of
 * waiting in all. The halves of a split batch start again at the first pause.
 */
const RETRY_DELAYS_MS = [1_000, 2_000, 4_000];

/** Sending the same again would change nothing. */
const FINAL_CODES: ReadonlySet<unknown> = new Set([
  'SYNC_EVIDENCE_INVALID',
  'SESSION_CHANGED',
  'DATA_EPOCH_CHANGED',
  'STEP_UP_CANCELLED',
]);

/** Every server knows cash. */
const WAYS: Readonly<Record<Exclude<WayToPay, 'cash'>, string>> = { bank: 'bank_sale' };

type Intent = readonly [key: string, needs: (sale: Readonly<Record<string, unknown>>) => boolean];

/** What a new sale may carry, and the name under which the server says that it can post it. */
const INTENTS: readonly Intent[] = [
  ['sale_amounts_v2', (sale) => sale.calculation_version === 2],
  ...Object.entries(WAYS).map(([way, key]): Intent => [key, (sale) => sale.payment_method === way]),
  ['sale_receipts', (sale) => sale.settlement_version != null],
  ['service_sale', (sale) => Array.isArray(sale.service_items) && sale.service_items.length > 0],
  ['sale_headers', (sale) => Boolean(sale.due_date) || (typeof sale.notes === 'string' && sale.notes !== '')],
];

export const installSyncUpload = () =>
  publish('DodevaVyncUpload', { reply, push, pullArguments, requiredIntents, assertIntents });

export function requiredIntents(operations: readonly QueuedOperation[]): string[] {
  const keys = new Set<string>();
  for (const { entity_type, operation_type, payload } of operations) {
    if (entity_type !== 'sale' || operation_type !== 'CREATE') continue;
    const sale: unknown = typeof payload === 'string' ? JSON.parse(payload) : payload;
    if (!isRecord(sale)) continue;
    // A sale without a version passes, but no key in INTENTS stands for one other than 2, so it
    // has to fail here or it would go unnoticed.
    if (sale.calculation_version != null && sale.calculation_version !== 2) {
      throw upgradeRequired('This sale calculation version needs a supported app and accounts server.');
    }
    for (const [key, needs] of INTENTS) if (needs(sale)) keys.add(key);
  }
  return [...keys];
}

export function assertIntents(operations: readonly QueuedOperation[], status: unknown): void {
  const known = isRecord(status) && isRecord(status.financial_intents) ? status.financial_intents : {};
  // Only the number 1 counts as support; true or 2 does not. Operations that need nothing pass
  // whatever the status is, even null.
  if (requiredIntents(operations).every((key) => known[key] === 1)) return;
  throw upgradeRequired('The accounts server needs an update before it can synchronize this reviewed sale ticket.');
}

export function reply(batch: readonly QueuedOperation[], source: unknown): PushReply {
  if (!isRecord(source) || !Array.isArray(source.results)) {
    throw noEvidence('The server omitted upload acknowledgements; keep these records queued and retry.');
  }
  // Each acknowledgement takes its id out, so delete gives false for an unknown id and a repeated
  // one alike. For a batch of a and b, the answer a, a fails at its second row, and a alone leaves
  // b behind and fails after the loop.
  const awaited = new Set(batch.map((operation) => operation.op_id));
  const results = source.results.map((row: unknown): SyncResult => {
    if (!isRecord(row) || typeof row.op_id !== 'string' || !awaited.delete(row.op_id)) {
      throw noEvidence(
        'The server returned an unknown or duplicate upload acknowledgement; keep these records queued.',
      );
    }
    if (!isAcknowledgement(row)) {
      throw noEvidence('The upload acknowledgement is incomplete; keep these records queued.');
    }
    // An unknown status is no proof of success, yet the row does name its operation, so that one
    // alone is marked failed and the others keep their results.
    const status = SYNC_RESULT_STATUSES.find((known) => known === row.status);
    if (status) return { ...row, status };
    const reason = 'The upload acknowledgement status is unavailable; keep this record queued.';
    return { ...row, status: 'failed', reason };
  });
  if (awaited.size > 0) {
    throw noEvidence('The server did not acknowledge every submitted operation; keep these records queued and retry.');
  }
  const { server_seq } = source;
  if (server_seq != null && !isWholeNumber(server_seq)) {
    throw noEvidence('The server returned an invalid upload sequence; keep these records queued.');
  }
  return { ...source, results };
}

export async function push(
  deps: UploadDependencies,
  operations: readonly QueuedOperation[],
  progress?: (done: number, total: number) => void,
): Promise<UploadSummary> {
  // A repeated id makes the set smaller than the list: a, b, a gives 2 against 3. Acknowledgements
  // are matched by id alone, so two operations sharing one could not be told apart.
  const ids = new Set(operations.map((operation) => (isRecord(operation) ? operation.op_id : undefined)));
  if (ids.size !== operations.length || ![...ids].every((id) => typeof id === 'string' && id.trim() !== '')) {
    throw noEvidence('Queued uploads need distinct stable operation ids.');
  }
  if (!Number.isSafeInteger(deps.batchSize) || deps.batchSize < 1) throw new Error('Invalid upload batch size');

  const summary: UploadSummary = { applied: [], duplicate: [], rejected: [], failed: [], serverSeq: null };
  // With five operations, batches of two and an outage in the second batch, the fifth is listed as
  // failed without being sent, and progress reports 5 of 5 before the loop ends.
  for (let at = 0; at < operations.length; at += deps.batchSize) {
    const batch = operations.slice(at, at + deps.batchSize);
    const outage = await pushBatch(deps, batch, summary);
    // What comes later may build on these records, so it doesn't overtake them when the connection returns.
    const unsent = outage ? operations.slice(at + batch.length) : [];
    for (const operation of unsent) summary.failed.push(entryOf(operation, unknownOutcome(outage)));
    try {
      // A progress callback that throws must not stop the upload, so its error is only logged.
      progress?.(at + batch.length + unsent.length, operations.length);
    } catch (error) {
      console.error('[sync] Upload progress could not render', error);
    }
    if (outage) break;
  }
  return summary;
}

export function pullArguments(since?: unknown, limit?: unknown): { since: number; limit: number } {
  const size = wholeArgument(limit, 200, 'sync page size');
  if (size === 0) throw invalidArgument('sync page size');
  return { since: wholeArgument(since, 0, 'sync cursor'), limit: size };
}

/** Gives the failure of a batch that the server never answered. */
async function pushBatch(
  deps: UploadDependencies,
  batch: readonly QueuedOperation[],
  summary: UploadSummary,
): Promise<unknown> {
  const readable = batch.filter(isReadable);
  // One damaged row must not hold back its neighbours.
  for (const damaged of batch.filter((operation) => !isReadable(operation))) {
    summary.failed.push(entryOf(damaged, 'This entry can’t be read. It stays on this device.'));
  }
  if (readable.length === 0) return undefined;
  try {
    const { results, server_seq } = await sendBatch(deps, readable);
    for (const result of results) {
      if (result.status === 'error' || result.status === 'failed') {
        summary.failed.push(entryOf(result, result.reason || 'The server could not apply this operation.'));
      } else {
        summary[result.status].push(
          entryOf(result, refusalText({ error: result.reason, phrase: result.phrase }) ?? null),
        );
      }
    }
    // A reply without a sequence doesn't erase the one from an earlier batch.
    summary.serverSeq = server_seq ?? summary.serverSeq;
    return undefined;
  } catch (error) {
    for (const operation of readable) summary.failed.push(entryOf(operation, unknownOutcome(error)));
    if (statusOf(error) === 401) summary.authLost = true;
    // Handing the error back stops push, while undefined lets the next batch go. Where gotNoAnswer
    // says no, an error without a status still counts as an outage if isTransient agrees.
    const isOutage = gotNoAnswer(error) || (statusOf(error) === undefined && isTransient(error));
    return isOutage ? error : undefined;
  }
}

async function sendBatch(deps: UploadDependencies, batch: readonly QueuedOperation[], attempt = 0): Promise<PushReply> {
  const verify = (message: string) => {
    if (!deps.current()) throw new ApiError(message, { code: 'SESSION_CHANGED' });
  };
  // If the session has gone before the sending, nothing goes out; if it goes during it, the answer
  // is discarded. Both raise SESSION_CHANGED, a final code, so there is no retry under another
  // session.
  verify('Session changed; upload stays queued.');
  try {
    const answer = await deps.send(batch);
    verify('Session changed; discarded stale upload acknowledgements.');
    return reply(batch, answer);
  } catch (error) {
    // Size is looked at before any retry, because the same batch would be just as large after a
    // pause.
    if (statusOf(error) === 413) return sendHalves(deps, batch, error);
    const pause = RETRY_DELAYS_MS[attempt];
    if (pause === undefined || !isTransient(error)) throw error;
    await deps.wait(pause);
    return sendBatch(deps, batch, attempt + 1);
  }
}

/** The server takes no request of this size. */
async function sendHalves(
  deps: UploadDependencies,
  batch: readonly QueuedOperation[],
  refusal: unknown,
): Promise<PushReply> {
  const [only] = batch;
  // A single operation can't be split further, so it becomes a failed result of its own instead of
  // an error that would take the rest of the batch with it.
  if (only && batch.length === 1) {
    const { op_id, entity_id } = only;
    return { results: [{ op_id, entity_id, status: 'failed', reason: messageOf(refusal) }] };
  }
  // Five become three and two, so the parts shrink until the splitting ends. The first is finished
  // before the second starts, which keeps the order. If the second throws, the first reply goes
  // with it, and pushBatch lists the whole batch as failed.
  const middle = Math.ceil(batch.length / 2);
  const first = await sendBatch(deps, batch.slice(0, middle));
  const second = await sendBatch(deps, batch.slice(middle));
  return {
    results: [...first.results, ...second.results],
    server_seq: second.server_seq ?? first.server_seq ?? null,
  };
}

/**
 * An error without a status is worth another try, as are 429 and 500 to 599. A 409 isn't, nor is a
 * code in FINAL_CODES, whatever its status.
 */
function isTransient(error: unknown): boolean {
  if (!(error instanceof Object) || ('code' in error && FINAL_CODES.has(error.code))) return false;
  const status = statusOf(error);
  return status === undefined || status === 429 || (status >= 500 && status <= 599);
}

function isReadable({ payload }: QueuedOperation): boolean {
  if (typeof payload !== 'string') return true;
  try {
    JSON.parse(payload);
    return true;
  } catch {
    return false;
  }
}

function entryOf(
  { op_id, entity_id, dropped }: Pick<SyncResult, 'op_id' | 'entity_id' | 'dropped'>,
  reason: string | null,
): SummaryEntry {
  return { op_id, entity_id: entity_id ?? null, reason, ...(dropped === true && { dropped }) };
}

function wholeArgument(value: unknown, otherwise: number, name: string): number {
  // Only undefined takes the default; null is refused. '40' gives 40, but '040', '1.5' and '' fail
  // the pattern, stay text and are refused below, as is a number beyond the safe integers.
  if (value === undefined) return otherwise;
  const number = typeof value === 'string' && /^(0|[1-9]\d*)$/.test(value) ? Number(value) : value;
  if (!isWholeNumber(number)) throw invalidArgument(name);
  return number;
}

const isWholeNumber = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/** A row of the answer whose texts are texts; its status is still to be judged. */
function isAcknowledgement(row: Record<string, unknown>): row is Omit<SyncResult, 'status'> & { status?: unknown } {
  // An absent or null text is fine, but a number or an object makes reply refuse the whole answer.
  return [row.entity_id, row.reason].every((text) => text == null || typeof text === 'string');
}

const unknownOutcome = (error: unknown) =>
  reasonOf(error, 'It isn’t known whether this was uploaded. It is kept here.');

function statusOf(error: unknown): number | undefined {
  return error instanceof Object && 'status' in error && typeof error.status === 'number' ? error.status : undefined;
}

const noEvidence = (message: string) => new ApiError(message, { code: 'SYNC_EVIDENCE_INVALID' });

const invalidArgument = (name: string) => noEvidence(`Invalid ${name}; the download cursor was not changed.`);

const upgradeRequired = (reason: string) =>
  new ApiError(`${reason} The original ticket stays pending; no write was sent.`, {
    status: 409,
    code: 'SYNC_ENGINE_UPGRADE_REQUIRED',
  });
