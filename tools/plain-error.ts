/** Ends a command with one sentence for the person, without a stack. */
export class PlainError extends Error {
  override name = 'PlainError';
}
