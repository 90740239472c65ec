import { inEnglish, type Reason } from '../../public/shared/fill-message.ts';

/** A request that the server declines: a sentence for the person, a code for the program, and what else the page needs. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  /** Further members of the answer, beside `error` and `code`. */
  readonly details: Readonly<Record<string, unknown>>;

  constructor(status: number, code: string, reason: Reason, details: Readonly<Record<string, unknown>> = {}) {
    super(inEnglish(reason));
    this.name = 'Refusal';
    this.status = status;
    this.code = code;
    // A page knows the translation of the message, not of the sentence that its values made.
    this.details = typeof reason === 'string' ? details : { ...details, phrase: reason };
  }
}

const NOT_YET = 'BOOK_RENEWED';

/** Refuses a book for as long as something works on it. `sentence` has a place for how far that is. */
export function refuseForNow(sentence: string, done: number): never {
  refuse(503, NOT_YET, [sentence, { percent: Math.floor(done * 100) }]);
}

export const TOO_LARGE = new Refusal(413, 'BODY_TOO_LARGE', 'This is too much for one request.');

/** What keeps the book of a business from being opened, as one of the states in `texts/words.txt`. */
export const faultyBook = (code: string, state: string): Refusal =>
  new Refusal(503, code, [
    'The book of this business {state} on the server. Put its files back from a copy.',
    { state: [state] },
  ]);

/** While another thread or server writes to the book. */
export const BEING_WRITTEN = new Refusal(503, NOT_YET, 'This is being saved. Wait a moment.');

/** Whether a book only isn't ready yet, after an update or while a backup is brought back. Nothing has failed. */
export const isPutOff = (error: unknown): boolean =>
  (error instanceof Refusal && error.code === NOT_YET) || isBusy(error);

/** Whether a write gave up waiting for that of another server. */
export const isBusy = (error: unknown): boolean => (error as { code?: string }).code === 'SQLITE_BUSY';

/** Ends the request with this refusal; in a write nothing stays written. */
export function refuse(
  status: number,
  code: string,
  reason: Reason,
  details?: Readonly<Record<string, unknown>>,
): never {
  throw new Refusal(status, code, reason, details);
}
