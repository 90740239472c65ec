import type { Naming } from '../../packages/shared/text-lengths.ts';

export const SHORTEST_PASSPHRASE = 15;
/** A sentence that says so. */
export type SaysShortest = Naming<typeof SHORTEST_PASSPHRASE>;

export const PASSPHRASE_HINT = 'At least 15 characters' satisfies SaysShortest;
export const PASSPHRASE_TOO_SHORT = 'Choose a passphrase of at least 15 characters.' satisfies SaysShortest;

/** Counts what a person sees as characters, also where one takes two places in memory. */
export const isLongPassphrase = (passphrase: string): boolean => [...passphrase].length >= SHORTEST_PASSPHRASE;
