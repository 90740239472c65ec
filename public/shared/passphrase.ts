const SHORTEST = 15;

export const PASSPHRASE_TOO_SHORT = 'Choose a passphrase of at least 15 characters.';

/** Counts what a person sees as characters, also where one takes two places in memory. */
export const isLongPassphrase = (passphrase: string): boolean => [...passphrase].length >= SHORTEST;
