import { record, text } from '../http/read.ts';
import { defineRoutes, post } from '../http/route.ts';
import { acceptedAnswer, giveUp, isInWork, refusedAnswer } from '../http/submissions.ts';

const question = record({
  key: text(200, { min: 1 }),
  method: text(10, { min: 1 }),
  path: text(2000, { min: 1 }),
  body: (content) => content,
});

/**
 * What became of a write whose answer was lost on its way. Everybody may ask about what they sent themselves; nobody
 * learns anything about the writes of others.
 */
export default defineRoutes(
  post(
    '/submission-status',
    { who: 'session', ownWrites: true, body: question },
    ({ body, book, headers, session, tenant, businesses }) => {
      const submission = { ...body, personId: session.personId, requestId: headers.requestId };
      const isOpen = isInWork(businesses.works, tenant.id, submission);
      const accepted = acceptedAnswer(book, submission);
      // A sending that is still in work may yet be accepted, whatever an earlier one was told.
      if (!accepted && isOpen) return { state: 'in_progress' };
      const answered = accepted ?? refusedAnswer(book, submission);
      if (!answered) return { state: 'missing' };
      return { state: 'completed', response_status: answered.status, response_body: JSON.parse(answered.answer) };
    },
  ),

  post(
    '/submission-status/give-up',
    { who: 'session', body: question },
    ({ body, book, now, session, tenant, businesses }) => {
      const submission = { ...body, personId: session.personId };
      if (isInWork(businesses.works, tenant.id, submission)) return { state: 'in_progress' };
      return { state: giveUp(book, submission, now) ? 'completed' : 'given_up' };
    },
  ),
);
