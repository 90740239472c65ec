import { isRecord } from '../../../../packages/shared/record.ts';
import { refusalText } from '../../../core/refusal-text.ts';
import type { Platform } from '../../../platform/platform.ts';
import { ApiError, definiteRefusal } from '../../../shared/api-error.ts';

/** What the server made of the rows. */
export interface ImportReply {
  imported: number;
  created: number;
  updated: number;
  skipped: number;
  rejected: number;
  readonly refused: RefusedRow[];
  /** The numbers of the rows that say the same as something that another file has brought: they were left out. */
  readonly alike: number[];
  /** Why the import ended before its last row, if it did. */
  stopped?: ImportStop;
}

export interface RefusedRow {
  /** The number of the row among those that were sent, or in the file; null when the server doesn't say. */
  readonly row: number | null;
  readonly error: string;
  /** Whom or what the row is about. */
  readonly name?: string;
  /** What the row said. */
  readonly values?: object;
}

export interface ImportStop {
  /** The first row that has no answer, and how many have none. The person, or a failure, stopped them. */
  readonly from: number;
  readonly count: number;
  readonly error?: unknown;
  /** The rows that were on their way may have been imported. */
  readonly isUncertain: boolean;
}

/** Posts rows of a list. The server answers a repeat under the same id with its first answer. */
export type PostImportBatch = (
  path: string,
  rows: readonly object[],
  bodyKey?: string,
  importId?: string,
  /** Only tells what would become of them. */
  isCheck?: boolean,
) => Promise<object>;

export interface PartNeeds {
  /**
   * Sends rows. The server does nothing again for an id that it has answered, and gives the same answer.
   */
  post(rows: readonly object[], importId: string): Promise<object>;
  /** The import still belongs to the business and person who began it. */
  isCurrent(): boolean;
  /** Shows how far a long import is. */
  progress(total: number): ImportProgress;
}

export interface ImportProgress {
  isCancelled(): boolean;
  say(sent: number): void;
  done(): void;
}

/** So many rows go out at once. */
export const PART = 500;
/** Longer than the server takes for a part on a slow day. What has no answer by then is lost, and asked for again. */
const ANSWER_WITHIN_MS = 60_000;
const ASK_AGAIN_AFTER_MS = [2_000, 5_000];

/**
 * Sends the rows one part after the other, so that the page stays free and the person can stop. A part whose answer is lost
 * goes out again as it is.
 */
export async function postInParts(
  platform: Pick<Platform, 'timers' | 'random' | 'network'>,
  { post, isCurrent, progress }: PartNeeds,
  rows: readonly object[],
): Promise<ImportReply> {
  const reply: ImportReply = { imported: 0, created: 0, updated: 0, skipped: 0, rejected: 0, refused: [], alike: [] };
  const line = rows.length > PART ? progress(rows.length) : null;
  const isCancelled = () => line?.isCancelled() ?? false;
  const left = (answered: number) => ({ from: answered + 1, count: rows.length - answered });

  function send(part: readonly object[]): Promise<object> {
    const importId = platform.random.uuid();
    return askUntilAnswered(
      platform,
      () => post(part, importId),
      () => isCurrent() && !isCancelled(),
    );
  }

  try {
    for (let sent = 0; sent < rows.length; ) {
      if (isCancelled() || !isCurrent()) {
        reply.stopped = { ...left(sent), isUncertain: false };
        break;
      }
      line?.say(sent);
      const part = rows.slice(sent, sent + PART);
      const wasOnline = platform.network.online();
      try {
        const answer = await send(part);
        take(reply, answer, sent);
        sent += part.length;
      } catch (error) {
        reply.stopped = { ...left(sent), error, isUncertain: wasOnline && !definiteRefusal(error) };
        break;
      }
      line?.say(sent);
      if (line) await platform.timers.wait(0);
    }
  } finally {
    line?.done();
  }
  return reply;
}

/**
 * Sends the same request until it is answered, or there is nothing more to hope for. Only for what the server knows when it
 * comes again.
 */
export async function askUntilAnswered(
  { timers, network }: Pick<Platform, 'timers' | 'network'>,
  send: () => Promise<object>,
  isWanted: () => boolean,
): Promise<object> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await inTime(timers, send());
    } catch (error) {
      const wait = ASK_AGAIN_AFTER_MS[attempt];
      if (definiteRefusal(error) || wait === undefined || !network.online() || !isWanted()) throw error;
      await timers.wait(wait);
    }
  }
}

function inTime({ after }: Platform['timers'], answer: Promise<object>): Promise<object> {
  return new Promise((resolve, reject) => {
    const stop = after(ANSWER_WITHIN_MS, () => reject(new ApiError('The server did not answer in time.')));
    answer.then(resolve, reject).finally(stop);
  });
}

/** Adds what became of rows that were left out at first. `places` are theirs among all rows. */
export function addReply(reply: ImportReply, more: ImportReply, places: readonly number[]): void {
  const rowOf = (number: number | null) => (places[Number(number) - 1] ?? 0) + 1;
  for (const count of ['imported', 'created', 'updated', 'rejected'] as const) reply[count] += more[count];
  reply.skipped -= more.created + more.rejected;
  reply.refused.push(...more.refused.map((each) => ({ ...each, row: rowOf(each.row) })));
  if (more.stopped) reply.stopped = { ...more.stopped, from: rowOf(more.stopped.from) };
}

/** Adds the answer of a part that began after so many rows. */
function take(reply: ImportReply, answer: object, before: number): void {
  const { errors, results, ...counts } = answer as Readonly<Record<string, unknown>>;
  // Items answer with the refused rows, the other lists with one result for each row.
  const failed = listOf(results).filter(({ ok }) => ok === false);
  for (const { row, alike } of listOf(results)) if (alike === true) reply.alike.push(Number(row) + before);
  const refused = [...listOf(errors), ...failed].map(
    ({ row, error, message, phrase }): RefusedRow => ({
      row: typeof row === 'number' ? row + before : null,
      error: refusalText({ error: error || message, phrase }) ?? '',
    }),
  );
  const known = new Map(refused.map((each) => [each.row ?? each, each]));
  const imported = countOf(counts.imported);
  reply.refused.push(...known.values());
  reply.imported += imported;
  reply.created += counts.created === undefined ? imported : countOf(counts.created);
  reply.updated += countOf(counts.updated);
  reply.skipped += countOf(counts.skipped);
  reply.rejected += counts.rejected === undefined ? known.size : countOf(counts.rejected);
}

const listOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

const countOf = (value: unknown): number => (typeof value === 'number' && Number.isSafeInteger(value) ? value : 0);
