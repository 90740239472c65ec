import { isRecord } from '../../packages/shared/record.ts';
import { settleWriteOffs } from '../ledger/money/write-offs.ts';
import { settleMoves } from '../ledger/stock/late-costs.ts';
import { passReviewed } from './command-reviews.ts';
import { WrittenJson } from './json.ts';
import { type Call, Reply } from './route.ts';
import { AcceptedMeanwhile, acceptedAnswer, bindAnswer, type Submission } from './submissions.ts';

/** What the transaction of a write needs of its call. */
export type WriteCall = Pick<Call, 'book' | 'tenant' | 'now' | 'today' | 'session' | 'headers' | 'warnings'>;

/** The one transaction of a write: what it changes, and the answer that a repeat gets. */
export function commit<T>(
  { book, headers, warnings, ...call }: WriteCall,
  submission: Submission | undefined,
  work: () => T,
): { value: T; answer: Reply } {
  return book.transaction(() => {
    // Another server may have worked on the very same until now.
    const known = submission && acceptedAnswer(book, submission);
    if (known) throw new AcceptedMeanwhile(known);
    const { commandReviewId } = headers;
    if (commandReviewId) passReviewed(book, commandReviewId, submission, call.now);
    const value = work();
    settleMoves({ book, ...call });
    settleWriteOffs({ book, ...call });
    const answer = replyOf(withWarnings(value, warnings));
    if (submission) bindAnswer(book, submission, { status: answer.status, answer: String(answer.body) }, call.now);
    return { value, answer };
  });
}

/** JSON, unless the handler says that it is something else. */
export function replyOf(value: unknown): Reply {
  const reply = value instanceof Reply ? value : new Reply(value);
  if (reply.headers['content-type']) return reply;
  return new Reply(reply.body instanceof WrittenJson ? reply.body.text : JSON.stringify(reply.body ?? {}), reply);
}

const withWarnings = (value: unknown, warnings: Call['warnings']): unknown =>
  warnings.length === 0 || value instanceof Reply || !isRecord(value) ? value : { ...value, warnings };
