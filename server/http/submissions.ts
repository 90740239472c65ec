import { deflateRawSync, inflateRawSync } from 'node:zlib';
import type { SqliteLike, SqlValue } from '../../packages/database/sqlite-like.ts';
import { GIVEN_UP } from '../../public/shared/api-error.ts';
import { digestOf } from '../store/secrets.ts';
import type { Work, Works } from '../store/works.ts';
import { type Refusal, refuse } from './refusal.ts';

/** A write as it is known by its `Idempotency-Key`. */
export interface Submission {
  readonly personId: string;
  readonly key: string;
  readonly method: string;
  /** The address as the screens write it: without `/api`. */
  readonly path: string;
  readonly body: unknown;
  /** The same for all sendings of what somebody has saved once. */
  readonly requestId?: string | undefined;
}

export interface Answered {
  readonly status: number;
  /** JSON text. */
  readonly answer: string;
}

/** A list has a line in its answer for each row, and all may be alike: a request of a few hundred bytes would leave a megabyte. */
const LONG = 16 * 1024;
export const keptAnswer = (answer: string): SqlValue => (answer.length > LONG ? deflateRawSync(answer) : answer);
export const answerIn = ({ answer }: Readonly<Record<string, unknown>>): string =>
  answer instanceof Uint8Array ? inflateRawSync(answer).toString() : String(answer);

/**
 * The answer of a write that was accepted under this key. A key is bound to an accepted write and to nothing else: a
 * refused one may come again under its key with a corrected body. Another body than the accepted one is refused.
 */
export function acceptedAnswer(book: SqliteLike, submission: Submission): Answered | undefined {
  const row = rowOf(book, 'server_submissions', submission);
  if (!row) return undefined;
  if (row.body_digest !== bodyDigest(submission.body)) {
    refuse(
      409,
      'IDEMPOTENCY_CONFLICT',
      'This request was accepted before with other content. Nothing was posted again.',
    );
  }
  return { status: Number(row.status), answer: answerIn(row) };
}

/** Ends a write, with nothing written, that was accepted since it began. The answer is that of the accepted one. */
export class AcceptedMeanwhile extends Error {
  readonly accepted: Answered;

  constructor(accepted: Answered) {
    super('This was accepted meanwhile.');
    this.accepted = accepted;
  }
}

/** Binds the key; call it in the transaction of the write. */
export function bindAnswer(book: SqliteLike, submission: Submission, accepted: Answered, now: Date): void {
  const { personId, key, method, path, body } = submission;
  book.run('INSERT INTO server_submissions VALUES (?, ?, ?, ?, ?, ?, ?, ?)', [
    personId,
    key,
    method,
    path,
    bodyDigest(body),
    accepted.status,
    keptAnswer(accepted.answer),
    now.toISOString(),
  ]);
}

/**
 * Somebody gives up a write whose answer never came, to enter it anew: what still is on its way is refused when it
 * arrives. Gives the answer of a write that was accepted before, which stays.
 */
export function giveUp(book: SqliteLike, submission: Submission, now: Date): Answered | undefined {
  const row = rowOf(book, 'server_submissions', submission);
  // Accepted with other content, the key takes this one never.
  if (row && row.body_digest !== bodyDigest(submission.body)) return undefined;
  if (row) return isGivenUp(row) ? undefined : { status: Number(row.status), answer: answerIn(row) };
  const error = 'This wasn’t saved. Save it once more if you want it after all.';
  bindAnswer(book, submission, { status: 409, answer: JSON.stringify({ error, code: GIVEN_UP }) }, now);
  return undefined;
}

const isGivenUp = (row: Record<string, unknown>) =>
  Number(row.status) === 409 && JSON.parse(answerIn(row)).code === GIVEN_UP;

/** Gives repeats a new answer, once a write that was held back is decided. `said` is a part of the old answer. */
export function answerAnew(
  book: SqliteLike,
  { personId, path, said }: Pick<Submission, 'personId' | 'path'> & { readonly said: string },
  { status, answer }: Answered,
): void {
  book.run(
    'UPDATE server_submissions SET status = ?, answer = ? WHERE person_id = ? AND path = ? AND instr(answer, ?)',
    [...[status, answer, personId, path, said]],
  );
}

/** A refusal as it is kept for repeats. */
export const refusedWith = ({ status, message, code, details }: Refusal): Answered => ({
  status,
  answer: JSON.stringify({ ...details, error: message, code }),
});

/** Enough for each person, who waits for the outcome of a few writes at a time. */
const REFUSALS_KEPT = 100;

/**
 * Remembers why a write was refused, for whoever never got the answer and asks. The key stays free: the same write may
 * come again and be accepted.
 */
export function noteRefusal(book: SqliteLike, submission: Submission, refusal: Refusal): void {
  const { personId, key, method, path, body, requestId = null } = submission;
  const { status, answer } = refusedWith(refusal);
  book.transaction(() => {
    book.run(
      `INSERT OR REPLACE INTO server_refusals (person_id, key, method, path, body_digest, status, answer, request_id)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      [personId, key, method, path, bodyDigest(body), status, answer, requestId],
    );
    book.run(
      `DELETE FROM server_refusals WHERE person_id = ?1 AND seq <=
         (SELECT seq FROM server_refusals WHERE person_id = ?1 ORDER BY seq DESC LIMIT 1 OFFSET ?2)`,
      [personId, REFUSALS_KEPT],
    );
  });
}

/** What the last sending of this write was answered, if that was a refusal. One of an earlier request says nothing about this one. */
export function refusedAnswer(book: SqliteLike, submission: Submission): Answered | undefined {
  const row = rowOf(book, 'server_refusals', submission);
  if (!row || row.body_digest !== bodyDigest(submission.body)) return undefined;
  if (submission.requestId && row.request_id !== submission.requestId) return undefined;
  return { status: Number(row.status), answer: String(row.answer) };
}

const rowOf = (
  book: SqliteLike,
  table: 'server_submissions' | 'server_refusals',
  { personId, key, method, path }: Submission,
) =>
  book.get(`SELECT * FROM ${table} WHERE person_id = ? AND key = ? AND method = ? AND path = ?`, [
    personId,
    key,
    method,
    path,
  ]);

/**
 * True while this write is being worked on: it is neither known nor unknown yet. To be asked before its answer is looked for, as it
 * may be done in between.
 */
export const isInWork = (works: Works, tenantId: string, submission: Submission): boolean =>
  works.has(workOf(tenantId, submission));

/** Refuses a repeat that comes while the first is still being worked on. */
export async function oneAtATime<T>(
  works: Works,
  tenantId: string,
  submission: Submission | undefined,
  work: () => Promise<T>,
): Promise<T> {
  if (!submission) return work();
  const own = workOf(tenantId, submission);
  if (!works.take(own)) {
    refuse(409, 'IDEMPOTENCY_IN_FLIGHT', 'This request is still being worked on. Wait for its answer.');
  }
  try {
    return await work();
  } finally {
    works.end(own);
  }
}

const workOf = (tenantId: string, { personId, key, method, path }: Submission): Work =>
  `write ${digestOf(tenantId, personId, key, method, path)}`;

/** A digest by which the same content is known, in whatever order its members come. */
export const bodyDigest = (body: unknown): string => digestOf(JSON.stringify(inOrder(body)) ?? '');

/** The members of every record by their names. */
function inOrder(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(inOrder);
  const members = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return Object.fromEntries(members.map(([name, member]) => [name, inOrder(member)]));
}
