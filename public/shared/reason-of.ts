import { wordsOf } from '../../packages/shared/message-of.ts';

export { messageOf } from '../../packages/shared/message-of.ts';

/** What browsers say of a lost line is for programmers. */
const LOST_LINE = /^(failed to fetch|networkerror|network error|load failed)/i;

const NO_ANSWER = 'The server did not answer.';

/** What went wrong, as a sentence for the person. `otherwise` is said where the failure has no words. */
export const reasonOf = (error: unknown, otherwise = NO_ANSWER): string =>
  error instanceof TypeError && LOST_LINE.test(error.message) ? NO_ANSWER : wordsOf(error) || otherwise;

/** The name of the failure, for the program. */
export const codeOf = (error: unknown): unknown =>
  error instanceof Object && 'code' in error ? error.code : undefined;
