import { CodedError } from '../shared/coded-error.ts';

/** A refusal of the book or of one of its writers: nothing was written. */
export class OutboxError extends CodedError {
  override readonly name = 'OutboxError';
}
