import { wordsOf } from '../../packages/shared/message-of.ts';

export { messageOf } from '../../packages/shared/message-of.ts';

/** The browsers' own messages for a lost connection, which only programmers understand. */
const LOST_LINE = /^(failed to fetch|networkerror|network error|load failed)/i;

/** A part of the application that is fetched at its first use. Each browser has words of its own for it. */
const LOST_PART = /dynamically imported module|importing a module script/i;

/** Answers without a word, mostly of something between the page and the server. Their numbers help nobody. */
const BARE_STATUS = /^(?:HTTP |Request failed \()(\d{3})\)?$/;
const TOO_MANY = 'Too many attempts. Wait a minute and try again.';
const NO_REASON = 'The server didn’t do this, and gave no reason. Try again in a moment.';

const NO_ANSWER = 'The server did not answer.';

/** Servers keep the parts of the last release, but not for ever. */
export const PART_NOT_LOADED =
  'This could not be opened. Check the connection, then reload the page: a newer version may be there.';

/** Messages of the offline engine about amounts and quantities, and plain sentences for them. */
const PLAINLY: readonly (readonly [said: RegExp, plain: string])[] = [
  [/ is past what this device (can hold|holds) exactly$/, 'This amount is too large. Was a barcode scanned into it?'],
  [/^Line \d+: quantity must be positive$/, 'Enter a quantity above zero.'],
  [
    /^Saved as a draft .* is registered pharmacy stock\./,
    'Medicine needs a connection: its lot and expiry date are checked first. This is kept here as a draft. Finish it once the internet is back.',
  ],
];

export const plainly = (sentence: string): string => PLAINLY.find(([said]) => said.test(sentence))?.[1] ?? sentence;

/** What went wrong, as a sentence for the person. `otherwise` is said where the failure has no words. */
export function reasonOf(error: unknown, otherwise = NO_ANSWER): string {
  if (error instanceof TypeError && LOST_PART.test(error.message)) return PART_NOT_LOADED;
  if (error instanceof TypeError && LOST_LINE.test(error.message)) return NO_ANSWER;
  const words = wordsOf(error);
  const [, status] = BARE_STATUS.exec(words ?? '') ?? [];
  if (status === '429') return TOO_MANY;
  if (status?.startsWith('4')) return NO_REASON;
  return words && !status ? plainly(words) : otherwise;
}

/** The name of the failure, for the program. */
export const codeOf = (error: unknown): unknown =>
  error instanceof Object && 'code' in error ? error.code : undefined;
