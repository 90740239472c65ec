/** The error with which an answer is refused, if it is. */
export function refusal(read: () => unknown): (Error & { code?: unknown }) | undefined {
  try {
    read();
    return undefined;
  } catch (error) {
    if (error instanceof Error) return error;
    throw error;
  }
}

/** A refusal and the exact sentence that the person reads. */
export type Refused = [sentence: string, read: () => unknown];
