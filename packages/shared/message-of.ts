/** The failure's own words, for logs and records. */
export const messageOf = (error: unknown): string => wordsOf(error) || String(error);

/** Empty where it has none. Failures of a phone's services need not be errors. */
export const wordsOf = (error: unknown): string =>
  error instanceof Object && 'message' in error && error.message ? String(error.message) : '';
