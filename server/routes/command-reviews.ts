/*
 * Lets a signed-in person have a request reviewed before it is sent: prepare it, confirm it with a
 * submission key, withdraw it, or ask what became of it. The database carries the state from one
 * call to the next, and the later routes look a review up by its id together with the person of
 * the session.
 */
import { isRecord } from '../../packages/shared/record.ts';
import { checkAccess } from '../business/access.ts';
import {
  confirmReview,
  findReview,
  prepareReview,
  reviewsMigrations,
  withdrawReview,
} from '../http/command-reviews.ts';
import { oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { answerIn } from '../http/submissions.ts';

export const migrations = reviewsMigrations;

const request = {
  method: oneOf('POST', 'PUT', 'PATCH', 'DELETE'),
  path: text(2_000, { min: 1 }),
  // Taken as it comes: its shape depends on the route that the reviewed request is meant for.
  body: (content: unknown) => content,
};

/** An answer names the record that was made by one of these. */
const RECORD_IDS = ['id', 'entry_id', 'entryId', 'invoiceId', 'billId', 'approval_id'];

/**
 * Reviews of requests, for everybody who may send them. Nothing is posted here: the confirmed request is sent afterwards, and
 * `passReviewed` lets through only what was reviewed.
 */
export default defineRoutes(
  post(
    '/ai-entry/commands/reviews',
    { who: 'session', body: record({ operation: text(100, { min: 1 }), source: optional(text(40)), ...request }) },
    ({ body, book, now, role, session, tenant }) => {
      // The route itself is open to any session, so the right is checked against the method, path
      // and body under review. This comes first, so that a refused request leaves no review
      // behind.
      checkAccess(tenant, role, body.method, body.path, body.body);
      const id = prepareReview(book, { ...body, personId: session.personId }, body.operation, now);
      return { id, posting_allowed: false };
    },
  ),

  post(
    '/ai-entry/commands/reviews/:id/confirm',
    { who: 'session', body: record({ submission_key: text(200, { min: 1 }), ...request }) },
    ({ body, book, params: { id }, session }) => {
      // The request is sent once more in full, with the key under which it will be submitted.
      confirmReview(book, id, { ...body, personId: session.personId, key: body.submission_key });
      return { id, confirmed: true };
    },
  ),

  post('/ai-entry/commands/reviews/:id/withdraw', { who: 'session' }, ({ book, params: { id }, session }) => ({
    id,
    posting_allowed: false,
    withdrawn: withdrawReview(book, id, session.personId),
  })),

  // For an instruction that is taken up again: whether it led to anything yet.
  get('/ai-entry/commands/reviews/:id', { who: 'session' }, ({ book, params: { id }, session }) => {
    const { operation, method, path, submission_key: key, posted_at } = findReview(book, id, session.personId);
    // The key is null until the review is confirmed, and `key = NULL` matches no row in SQL, so an
    // unconfirmed review finds no answer.
    const made = book.get(
      'SELECT answer FROM server_submissions WHERE person_id = ? AND key = ? AND method = ? AND path = ?',
      [session.personId, key, method, path],
    );
    // Without a posting or a stored answer this becomes an empty object, so that the fields below
    // are simply missing instead of failing.
    const answer: unknown = posted_at === null || !made ? {} : JSON.parse(answerIn(made));
    const saved = isRecord(answer) ? answer : {};
    // A posting outweighs a confirmation: with `posted_at` set the state is 'saved', with a key
    // alone 'confirmed', with neither 'prepared'.
    return {
      id,
      operation,
      posting_allowed: false,
      state: posted_at !== null ? 'saved' : key !== null ? 'confirmed' : 'prepared',
      status: saved.pending_approval === true ? 'pending_approval' : (saved.status ?? null),
      record_ids: Object.fromEntries(RECORD_IDS.filter((name) => saved[name]).map((name) => [name, saved[name]])),
      can_resume: key === null,
    };
  }),
);
