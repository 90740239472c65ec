/*
 * Sends one waiting change to the server and turns the result, good or bad, into the members to
 * alter on it. The method picks the sender, `confirmed` checks that the answer names the right
 * record, and every failure goes to `judge`, which tells waiting, review and conflict apart.
 * `sent` carries over from one sending to the next: once a sending may have reached the server it
 * stays true, until the server denies every key that was used.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError, definiteRefusal } from '../../shared/api-error.ts';
import type { HttpClient } from '../../shared/http-client.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { getFromServer, patchOnceToServer, postOnceToServer, putOnceToServer } from '../api.ts';
import type { OfflineCommand } from '../offline-commands.ts';
import { waitedSince, wasRefused } from '../submission-recovery.ts';
import { idInPath } from './offline-commands-routes.ts';
import { MOST_FAILURES, sendFailure } from './send-failure.ts';

/** What became of one sending, as the members of the change that it alters. */
export type Outcome = Partial<OfflineCommand> & { readonly state: OfflineCommand['state'] };

const SEND: Readonly<Record<string, HttpClient['postOnceToServer']>> = {
  POST: postOnceToServer,
  PUT: putOnceToServer,
  PATCH: patchOnceToServer,
};
/** The change is kept here until its outcome is known, and belongs to no open screen. */
const BACKGROUND = { navigationTracked: true, recoveryWrapped: true };

/**
 * The first of these with a truthy value wins, so an empty number falls through to the next name;
 * without one the number is null.
 */
const NUMBERS = ['bill_no', 'billNo', 'order_no', 'bill_number', 'billNumber'];

/** Sends the change once. Fails with nothing: whatever happens is an outcome. */
export async function sendCommand(command: OfflineCommand, now: () => string): Promise<Outcome> {
  const { method, path, body, key, kind, attempts } = command;
  const send = SEND[method];
  if (!send) return { state: 'review', error: 'This change cannot be sent.', attempts: attempts + 1 };
  try {
    const headers = waitedSince(command.created_at, Date.parse(now()));
    const answer = await send(path, body, key, { ...BACKGROUND, headers });
    // The clock is read again here, so the result carries the time of the answer and not that of
    // the sending.
    const result = confirmed(command, answer, now());
    if (result) return { state: 'done', error: null, result, attempts: attempts + 1, sent: true };
    const error = `The server did not confirm this ${kind}. Check its list before retrying.`;
    return { state: 'review', error, attempts: attempts + 1, sent: true };
  } catch (error) {
    return await judge(command, error);
  }
}

/** What the server says of the record, when the answer names the right one. */
function confirmed(command: OfflineCommand, answer: unknown, at: string): OfflineCommand['result'] {
  const fields = isRecord(answer) ? answer : {};
  const id = fields.id ?? fields.billId;
  if (typeof id !== 'string' || id === '') return null;
  // For `created` the id is compared with itself, so whichever non-empty id the server gives will
  // do. The other two need a match: a status change to a job counts only if the answer's id is the
  // one in its path.
  const expected = { document: command.body.id, target: idInPath(command.path), created: id }[command.confirm];
  if (id !== expected) return null;
  const number = NUMBERS.map((name) => fields[name]).find(Boolean) ?? null;
  const { total = null, version = null, revision = null, replayed } = fields;
  return { id, number, total, version, revision, replayed: replayed === true, at };
}

async function judge(command: OfflineCommand, error: unknown): Promise<Outcome> {
  const { status = undefined, code = '', body = undefined } = error instanceof ApiError ? error : {};
  const isRefusal = definiteRefusal(error);
  const mayBeIn = command.sent || !isRefusal;
  const failure = sendFailure(error);
  if (failure === 'later') return { state: 'queued', sent: mayBeIn };

  // Only from here on does a failure count. With one failure fewer than `MOST_FAILURES` on record,
  // the next fault reaches the limit and goes to review instead of back into the queue.
  const failures = command.failures + 1;
  if (failure === 'fault' && failures < MOST_FAILURES) return { state: 'queued', sent: mayBeIn, failures };

  const hasChanged = status === 409 && /_CHANGED$|STALE|VERSION_CONFLICT/.test(code);
  return {
    state: hasChanged ? 'conflict' : 'review',
    error: reasonOf(error, 'The server refused this change.'),
    counted: code === 'COUNTED_SINCE' ? body : undefined,
    attempts: command.attempts + 1,
    // A refusal alone says nothing about the sendings before it.
    sent: mayBeIn && !(isRefusal && (await neverArrived(command))),
  };
}

/** Whether the server says so of every sending. */
async function neverArrived({ method, path, body, key, previous_keys = [] }: OfflineCommand): Promise<boolean> {
  // Earlier sendings went out under other keys, so each is asked about; the first that isn't known
  // to be refused settles it.
  for (const sentUnder of [key, ...previous_keys]) {
    const request = { method, path, body, headers: { 'Idempotency-Key': sentUnder } };
    if (!(await wasRefused(request, getFromServer))) return false;
  }
  return true;
}
