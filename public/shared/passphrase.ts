export const SHORTEST_PASSPHRASE = 15;
type Shortest = typeof SHORTEST_PASSPHRASE;

// A text that people read stands as it is translated; its type holds it to the number.
export const PASSPHRASE_HINT = 'At least 15 characters' satisfies `At least ${Shortest} characters`;
export const PASSPHRASE_TOO_SHORT =
  'Choose a passphrase of at least 15 characters.' satisfies `Choose a passphrase of at least ${Shortest} characters.`;

/** Counts what a person sees as characters, also where one takes two places in memory. */
export const isLongPassphrase = (passphrase: string): boolean => [...passphrase].length >= SHORTEST_PASSPHRASE;
