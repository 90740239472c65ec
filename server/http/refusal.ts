/** A request that the server declines: a sentence for the person, a code for the program, and what else the page needs. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  /** Further members of the answer, beside `error` and `code`. */
  readonly details: Readonly<Record<string, unknown>>;

  constructor(status: number, code: string, message: string, details: Readonly<Record<string, unknown>> = {}) {
    super(message);
    this.name = 'Refusal';
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

/** Ends the request with this refusal; in a write nothing stays written. */
export function refuse(
  status: number,
  code: string,
  message: string,
  details?: Readonly<Record<string, unknown>>,
): never {
  throw new Refusal(status, code, message, details);
}
