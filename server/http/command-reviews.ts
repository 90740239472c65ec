import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { Migration } from '../store/migrations.ts';
import { refuse } from './refusal.ts';
import { bodyDigest, type Submission } from './submissions.ts';

/** A request that the server saw before it was sent. Its write names it in `X-Command-Review-Id`. */
export interface CommandReview {
  readonly id: string;
  readonly operation: string;
  /** The person's request, without its content. */
  readonly method: string;
  readonly path: string;
  readonly body_digest: string;
  /** The key under which the confirmed request is sent; null until the person has confirmed it. */
  readonly submission_key: string | null;
  readonly posted_at: string | null;
  /** 1 for an instruction, whose request may still change. */
  readonly is_open: number;
}

/** Notes the very request that the person is about to confirm, and gives the id of its review. */
export function prepareReview(
  book: SqliteLike,
  { personId, method, path, body }: Omit<Submission, 'key'>,
  operation: string,
  now: Date,
): string {
  const id = uuidv7(now.getTime());
  book.run(
    `INSERT INTO server_command_reviews (id, person_id, operation, method, path, body_digest, prepared_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    [id, personId, operation, method, path, bodyDigest(body), now.toISOString()],
  );
  return id;
}

/** Begins the review of an instruction: which request comes of it is known once the person has confirmed it in its form. */
export function openReview(book: SqliteLike, personId: string, operation: string, now: Date): string {
  const id = uuidv7(now.getTime());
  book.run(
    `INSERT INTO server_command_reviews (id, person_id, operation, method, path, body_digest, prepared_at, is_open)
     VALUES (?, ?, ?, '', '', '', ?, 1)`,
    [id, personId, operation, now.toISOString()],
  );
  return id;
}

/** The person has confirmed exactly this request; it is sent under this key. A repeat after a lost answer changes nothing. */
export function confirmReview(book: SqliteLike, id: string, submission: Submission): void {
  bindOpen(book, findReview(book, id, submission.personId), submission);
  const review = reviewOf(book, id, submission);
  if (review.posted_at !== null && review.submission_key !== submission.key) refusePosted();
  book.run('UPDATE server_command_reviews SET submission_key = ? WHERE id = ?', [submission.key, id]);
}

/**
 * An instruction stands for the request that was confirmed last, for its terms may be edited in the form. Once one of them is
 * in the books no other of its kind comes after it; a further step, such as a payment, is reviewed by itself.
 */
function bindOpen(book: SqliteLike, review: CommandReview, { method, path, body }: Submission): void {
  if (review.is_open !== 1) return;
  if (review.posted_at === null) {
    book.run('UPDATE server_command_reviews SET method = ?, path = ?, body_digest = ? WHERE id = ?', [
      method,
      path,
      bodyDigest(body),
      review.id,
    ]);
  } else if (review.method === method && review.path === path && review.body_digest !== bodyDigest(body))
    refusePosted();
}

/**
 * The instruction is taken up anew: whatever was prepared or confirmed here can't be posted any more. False when it is posted
 * already.
 */
export function withdrawReview(book: SqliteLike, id: string, personId: string): boolean {
  const own = [id, personId];
  book.run('DELETE FROM server_command_reviews WHERE id = ? AND person_id = ? AND posted_at IS NULL', own);
  return !book.get('SELECT 1 FROM server_command_reviews WHERE id = ? AND person_id = ?', own);
}

/** Lets a confirmed write pass, once. Call it within the transaction of the write, so that a refused one may come again. */
export function passReviewed(book: SqliteLike, id: string, submission: Submission | undefined, now: Date): void {
  if (!submission) refuse(400, 'IDEMPOTENCY_KEY_REQUIRED', 'A reviewed request is sent under the key of its review.');
  const review = reviewOf(book, id, submission);
  if (review.submission_key !== submission.key) {
    refuse(409, 'COMMAND_REVIEW_UNCONFIRMED', 'This request was not confirmed. Review it again.');
  }
  if (review.posted_at !== null) refusePosted();
  book.run('UPDATE server_command_reviews SET posted_at = ? WHERE id = ?', [now.toISOString(), id]);
}

/** Finds a person's own review: nobody learns anything about those of others. */
export function findReview(book: SqliteLike, id: string, personId: string): CommandReview {
  const row = book.get('SELECT * FROM server_command_reviews WHERE id = ? AND person_id = ?', [id, personId]);
  if (!row)
    refuse(
      404,
      'COMMAND_REVIEW_UNKNOWN',
      'This review is not open any more. Check the saved records before you enter it again.',
    );
  return row as unknown as CommandReview;
}

function reviewOf(book: SqliteLike, id: string, { personId, method, path, body }: Submission): CommandReview {
  const review = findReview(book, id, personId);
  if (review.method === method && review.path === path && review.body_digest === bodyDigest(body)) return review;
  refuse(409, 'COMMAND_REVIEW_CHANGED', 'This request differs from the one that was reviewed. Review it again.');
}

const refusePosted = () =>
  refuse(409, 'COMMAND_REVIEW_POSTED', 'What was reviewed here is saved already. Nothing was posted again.');

export const reviewsMigrations: readonly Migration[] = [
  {
    id: '2026-12-26 command reviews',
    sql: `
      CREATE TABLE server_command_reviews (
        id TEXT PRIMARY KEY,
        person_id TEXT NOT NULL,
        operation TEXT NOT NULL,
        method TEXT NOT NULL,
        path TEXT NOT NULL,
        body_digest TEXT NOT NULL,
        prepared_at TEXT NOT NULL,
        submission_key TEXT,
        posted_at TEXT
      ) WITHOUT ROWID`,
  },
  {
    id: '2026-12-28 reviews of instructions',
    sql: 'ALTER TABLE server_command_reviews ADD COLUMN is_open INTEGER NOT NULL DEFAULT 0',
  },
];
