import type { Naming } from '../../packages/shared/text-lengths.ts';

/**
 * In how many characters people say why, at least: forms and server go by the same. This one holds where something is cancelled, given
 * up, opened again or taken back with all that came of it; elsewhere one character is enough.
 */
export const SHORTEST_REASON = 8;
/** Of what an auditor asks about: a line of the bank's that was matched by hand, a key that was revoked. */
export const SHORTEST_EXPLANATION = 10;
/** Of what a reviewer answers for: medicines, the figures of several businesses. */
export const SHORTEST_BASIS = 20;

/** Sentences that say so. */
export type SaysReason = Naming<typeof SHORTEST_REASON>;
export type SaysExplanation = Naming<typeof SHORTEST_EXPLANATION>;

export const REASON_TOO_SHORT = 'Give a reason of at least eight characters.' satisfies SaysReason;
export const CANCELLATION_TOO_SHORT = 'Give a cancellation reason of at least eight characters.' satisfies SaysReason;
export const CORRECTION_TOO_SHORT = 'Give a correction reason of at least eight characters.' satisfies SaysReason;

/** The field for it in a reviewed form. */
export const fullReason = (label = 'Reason', refusal: string = REASON_TOO_SHORT) => ({
  label,
  min: SHORTEST_REASON,
  max: 500,
  short: true,
  refusal,
});
