/** What browsers say of a lost line is for programmers. */
const LOST_LINE = /^(failed to fetch|networkerror|network error|load failed)/i;

const NO_ANSWER = 'The server did not answer.';

/** What went wrong, as a sentence for the person. The only home of an error's message: also for logs and records. */
export function reasonOf(error: unknown, otherwise = NO_ANSWER): string {
  const message = error instanceof Error ? error.message : '';
  return (error instanceof TypeError && LOST_LINE.test(message) ? NO_ANSWER : message) || otherwise;
}

/** The name of the failure, for the program. */
export const codeOf = (error: unknown): unknown =>
  error instanceof Object && 'code' in error ? error.code : undefined;
