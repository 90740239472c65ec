/*
 * Takes a write through proposal, confirmation and posting, and tells the page the outcome as a
 * `zarlen:command-result` event. A transport keeps its review id and a busy flag between calls, so
 * a later write confirms the id it already has instead of proposing again. Each stage must succeed
 * before the next begins, and the owner is checked again after the waits. A transport with neither
 * a review nor an operation writes without these stages.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { type CommandResult, send } from '../../shared/events.ts';
import type { CommandReviewOptions, HttpClient, RequestOptions, Transport } from '../../shared/http-client.ts';
import { confirmCreated, stampBody } from './creates.ts';
import { captureOwner } from './exchange.ts';
import { reachesServer } from './network-manager.ts';

interface Collaborators {
  client: Pick<HttpClient, 'getFromServer' | 'postToServer' | 'postOnceToServer' | 'announceWarnings'>;
  request(path: string, options: RequestOptions): Promise<unknown>;
}

const KEY = 'Idempotency-Key';
const keyed = (key: string) => ({ headers: { [KEY]: key } });

const REVIEWS = '/ai-entry/commands/reviews';

/**
 * The road of what an instruction led to. The server first sees the very request as a review that posts nothing, then
 * hears that the person confirmed it, and only then gets it, once, under the review's key.
 */
export function createCommandReviews({ network, page }: Platform, { client, request }: Collaborators) {
  const offline = () => !reachesServer({ network });

  async function prepareCommand(
    path: string,
    body: unknown,
    { signal, requestId }: { signal?: AbortSignal; requestId?: string } = {},
  ): Promise<unknown> {
    // Only these two exact paths pass; a query or a trailing slash is refused before anything is
    // sent.
    if (path !== '/ai-entry/commands' && path !== '/ai-entry/commands/prepare') {
      throw new Error('Unsupported command read route');
    }
    if (offline()) throw new Error('Connect first. Nothing is saved yet.');
    return request(path, {
      method: 'POST',
      body,
      serverOnly: true,
      ...(signal && { signal }),
      ...(requestId && { headers: { 'X-Request-ID': requestId } }),
    });
  }

  function commandReviewTransport(
    given: string | null = null,
    { operation, source = 'command', beforePosting }: CommandReviewOptions = {},
  ): Transport {
    let reviewId = given;
    let busy = false;

    async function write(method: string, path: string, body?: unknown, key?: string): Promise<unknown> {
      // Decided before the busy and offline checks, so neither of them holds up a plain write.
      if (!reviewId && !operation) return writePlainly(method, path, body, key);
      if (busy) throw new Error('This is being saved. Wait a moment.');
      if (offline()) {
        throw new Error('Connect first. What you entered is kept. Nothing is saved yet.');
      }
      const verify = captureOwner();
      // Nothing is awaited between the check of `busy` and this line, so of two quick clicks only
      // one gets through.
      busy = true;
      try {
        // Stamped before the review, so that the body confirmed and the body posted are the same.
        if (method === 'POST') stampBody(path, body);
        const review = await confirm({ method, path, body }, key, verify);
        const answer = await request(path, {
          method,
          body,
          serverOnly: true,
          beforePosting,
          headers: { 'X-Command-Review-Id': review.id, 'Idempotency-Key': review.key },
        }).catch((error: unknown) => {
          // It waits for a manager: for the instruction that is a result.
          if (isRecord(error) && error.code === 'APPROVAL_REQUIRED') {
            const held = { id: error.approvalId, status: 'pending_approval' };
            // The approval's id stands in for a record id. The error still goes on to the caller,
            // who gets no answer to use.
            announceResult({ reviewId: review.id, originReviewId: given }, path, held);
          }
          throw error;
        });
        // If the owner changed during the wait, this throws before the creation is confirmed or
        // announced, although the server has already answered.
        verify();
        if (method === 'POST') confirmCreated(path, body);
        announceResult({ reviewId: review.id, originReviewId: given }, path, answer);
        return client.announceWarnings(answer);
      } finally {
        busy = false;
      }
    }

    function writePlainly(method: string, path: string, body: unknown, key?: string): Promise<unknown> {
      if (method !== 'POST') return request(path, { method, body, serverOnly: true, ...(key && keyed(key)) });
      const options = { beforePosting };
      return key ? client.postOnceToServer(path, body, key, options) : client.postToServer(path, body, options);
    }

    async function confirm(reviewed: Reviewed, key: string | undefined, verify: () => void) {
      let id = reviewId ?? (await propose(reviewed, verify));
      // A function, because `id` may change below. Without a caller's key, review 12 gives
      // `command-12`, and a new review 15 gives `command-15`; a caller's key stays the same for
      // both.
      const submission = () => ({ id, key: key || `command-${id}` });
      const ask = () =>
        request(`${REVIEWS}/${encodeURIComponent(id)}/confirm`, {
          method: 'POST',
          body: { ...reviewed, submission_key: submission().key },
          serverOnly: true,
        });
      const answer = await ask().catch(async (error: unknown) => {
        // The terms were edited after the instruction was reviewed: they are reviewed anew, once.
        if (!operation || !isRecord(error) || error.code !== 'COMMAND_REVIEW_CHANGED') throw error;
        id = await propose(reviewed, verify);
        return ask();
      });
      verify();
      // The confirmation must name this very review and say exactly `true`; otherwise `write`
      // never reaches its posting request.
      if (isRecord(answer) && answer.id === id && answer.confirmed === true) return submission();
      throw new Error('Explicit review confirmation is unavailable. No financial request was sent.');
    }

    async function propose(reviewed: Reviewed, verify: () => void): Promise<string> {
      const body = { operation, ...reviewed, source };
      const review = await request(REVIEWS, { method: 'POST', body, serverOnly: true });
      verify();
      // A missing `posting_allowed` is refused just like `true`.
      if (!isRecord(review) || !review.id || review.posting_allowed !== false) {
        throw new Error('The non-posting review was not confirmed.');
      }
      // Kept for the whole transport, and only once the review has passed the checks above.
      reviewId = String(review.id);
      return reviewId;
    }

    return {
      get: client.getFromServer,
      post: (path, body) => write('POST', path, body),
      postOnce: (path, body, key) => write('POST', path, body, key),
      // The key is the only thing taken from `options`, and only under this exact spelling.
      put: (path, body, options) => write('PUT', path, body, options?.headers?.[KEY]),
      patch: (path, body, options) => write('PATCH', path, body, options?.headers?.[KEY]),
      del: (path) => write('DELETE', path),
    };
  }

  function announceResult(
    reviews: Pick<CommandResult, 'reviewId' | 'originReviewId'>,
    path: string,
    answer: unknown,
  ): void {
    const { id, entry_id, entryId, invoiceId, billId, status } = isRecord(answer) ? answer : {};
    // The first id present wins: `{ entry_id: 5, billId: 9 }` is announced as "5". An answer that
    // is no record still sends the event, with null for both id and status.
    const recordId = id ?? entry_id ?? entryId ?? invoiceId ?? billId;
    send(page, 'zarlen:command-result', { ...reviews, path, recordId: textOf(recordId), status: textOf(status) });
  }

  return { prepareCommand, commandReviewTransport };
}

interface Reviewed {
  method: string;
  path: string;
  body?: unknown;
}

/**
 * Only undefined and null become null; 0 becomes "0".
 */
const textOf = (value: unknown) => (value === undefined || value === null ? null : String(value));
